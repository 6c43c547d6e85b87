#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/live_status.h"
#include "tarnvel/core/mcp_stdio.h"
#include "tarnvel/playbooks.h"
#include "tarnvel/redact.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/jobs.h"
#include "tarnvel/web/jobs/oversight.h"

namespace tarnvel::jobs {
namespace {

using harness::AgentAsk;
using harness::AgentEvent;
using harness::AgentReply;
using Kind = AgentEvent::Kind;

constexpr const char* INTRODUCTION =
    "You work on the Dovrask hub {hub}. Address it as `dovrask --project {pid} …` and hold the invariants of "
    "its AGENTS.md.";
constexpr const char* DISTRUSTED =
    "trust this folder first: {file} could start programs on this computer. When you know what it does, run "
    "`claude` once in {folder} and say yes";
constexpr const char* DEAF = "stopped — the agent does not read what it is told";
constexpr const char* FLOODED = "stopped — the agent flooded its output";

constexpr double BEAT_S = 1;
/// An agent that did not take its prompt has so long to end, and to say why.
constexpr double LAST_WORDS_S = 2;
constexpr std::size_t TOOL_LINE_CHARS = 120;
/// Far beyond any honest run; a chat keeps all that it is shown.
constexpr std::size_t SHOWN_MAX_BYTES = 32 << 20, SHOWN_MAX_EVENTS = 50'000;

/// The seconds that a run has worked: it stands still while a question is open and while the machine sleeps.
class WorkClock : public questions::Clock {
 public:
  double now() {
    const std::lock_guard lock(mutex_);
    return count();
  }
  void hold() override {
    const std::lock_guard lock(mutex_);
    count();
    ++holds_;
  }
  void release() override {
    const std::lock_guard lock(mutex_);
    count();
    --holds_;
  }

 private:
  double count() {
    const double passed = waking_seconds(seen_);
    if (holds_ == 0) worked_ += passed;
    return worked_;
  }

  std::mutex mutex_;
  double seen_ = mono_now(), worked_ = 0;
  int holds_ = 0;
};

std::string tool_line(const AgentEvent& event, const fs::path& hub) {
  std::string subject;
  for (const char* key : {"file_path", "notebook_path", "command", "pattern", "url", "description"}) {
    if (subject.empty()) subject = field_text(event.input.get(key));
  }
  subject = below(subject, hub).value_or(subject);
  return std::string(trim("▸ " + event.tool + " " + std::string(first(collapse(subject), TOOL_LINE_CHARS))));
}

/// What the text says before the data that it was asked for.
std::string words_before_data(const std::string& text) {
  static const Pattern DATA(R"(^[ \t]*(```\w*[ \t\r]*\n[ \t]*)?\{)", Pattern::MULTILINE);
  const auto data = DATA.search(text);
  return data ? text.substr(0, data->front().start) : text;
}

/// Follows one agent from its prompt to its end.
class Supervisor {
 public:
  Supervisor(const RunContext& context, const AgentAsk& ask, const OverseenAgent& agent)
      : context_(context), ask_(ask), agent_(agent), proc_(*agent.proc()) {}
  ~Supervisor() { questions::forget(context_.lane, context_.owner, &proc_); }

  AgentReply run(const std::string& prompt) {
    if (!harness::send_text(proc_, prompt)) deaf_since_ = clock_->now();
    if (context_.started) context_.started(agent_.proc());
    while (!harness::ended(proc_)) {
      const std::optional<AgentEvent> event = harness::next(proc_, BEAT_S);
      const auto live = event ? status_.on_event(*event) : status_.beat();
      if (live && context_.line) context_.line(*live, true, "");
      if (event) {
        handle(*event);
      } else {
        tell_fault();
      }
      if (stopped_for_.empty()) check_limits();
    }
    const bool ok = result_ && !result_->is_error && stopped_for_.empty();
    return {ok, result_ ? result_->text : "", session_id_, ok ? "" : failure()};
  }

 private:
  void handle(const AgentEvent& event) {
    last_sign_ = clock_->now();
    is_waiting_ = event.kind == Kind::WAITING;
    if (is_waiting_) return tell_("info", "⏳ waiting for what still runs: " + event.text, {});
    if (!event.session_id.empty()) session_id_ = event.session_id;
    if (event.kind == Kind::FAULT) {
      if (!is_faulty_) fault_ = event.text;
      return;
    }
    fault_.clear();
    is_faulty_ = false;
    if (event.kind == Kind::RESULT) {
      result_ = event;
      harness::close_input(proc_);
    } else if (stopped_for_ == FLOODED) {
      return;
    } else if (event.kind == Kind::QUESTION && ask_.questions) {
      questions::open(context_.lane, context_.owner, agent_.proc(), event,
                      {.on_event = tell_, .clock = clock_, .preface = std::exchange(preface_, {})});
    } else if (event.kind == Kind::QUESTION || event.kind == Kind::PERMISSION) {
      ++shown_events_;
      questions::deny_permission(proc_, event, tell_);
    } else if (event.kind == Kind::TEXT) {
      handle_text(event);
    } else if (event.kind == Kind::TOOL_USE && event.parent.empty()) {
      ++shown_events_;
      // What it said before its last step does not explain a question.
      preface_.clear();
      tell_("tool", tool_line(event, context_.hub), {{"tool", event.tool}});
    }
  }

  /// Only one that the agent does not get over at once, and not each time that it tries again.
  void tell_fault() {
    if (fault_.empty()) return;
    tell_("info", "⚠ " + std::exchange(fault_, {}), {});
    is_faulty_ = true;
  }

  void handle_text(const AgentEvent& event) {
    if (trim(event.text).empty()) return;
    ++shown_events_;
    shown_bytes_ += event.text.size();
    // One that may not write was asked for data.
    const std::string words = ask_.write ? event.text : words_before_data(event.text);
    // On one line nobody can tell code from words any more.
    if (context_.line) context_.line(no_code_ ? redact::strip_code(words).text : words, false, "");
    if (!event.parent.empty()) return;
    if (context_.event) context_.event("text", event.text, {});
    preface_ += event.text + "\n\n";
  }

  void check_limits() {
    const double now = clock_->now();
    // It has done its work, and what it has left running may be a server.
    if (is_waiting_ && now - last_sign_ > context_.waiting_limit) return harness::end(proc_);
    if (now - last_sign_ > context_.silence_limit) stopped_for_ = SILENT;
    if (now > context_.time_limit) stopped_for_ = TOO_LONG;
    if (!stopped_for_.empty()) return harness::stop(proc_);

    // These would not hear that they are to stop.
    if (deaf_since_ && now - *deaf_since_ > LAST_WORDS_S && harness::_alive(proc_)) stopped_for_ = DEAF;
    if (shown_bytes_ > SHOWN_MAX_BYTES || shown_events_ > SHOWN_MAX_EVENTS) stopped_for_ = FLOODED;
    if (!stopped_for_.empty()) harness::end(proc_);
  }

  std::string failure() const {
    if (!stopped_for_.empty()) return stopped_for_;
    if (agent_.was_stopped()) return STOPPED;
    const harness::Outcome outcome = harness::outcome(proc_);
    if (outcome.flooded) return FLOODED;
    if (result_ && !trim(result_->text).empty()) return result_->text;
    // Shells tell of a signal so. What the program complained of before has not ended it.
    if (const int signal = outcome.code - 128; signal > 0 && signal < 32)
      return "the agent was ended by signal " + std::to_string(signal);
    // One line of them alone cannot be told to be no code.
    const std::string_view errors = no_code_ ? "" : trim(outcome.errors);
    // A complaint may go on below its first line.
    const std::size_t headline = ("\n" + std::string(errors)).rfind("\nError");
    if (headline != std::string::npos) return std::string(errors.substr(headline));
    if (!errors.empty()) return std::string(trim(lines_any(errors).back()));
    if (!outcome.words.empty()) return outcome.words;
    return "the agent ended without an answer (exit " + std::to_string(outcome.code) + ")";
  }

  const RunContext& context_;
  const AgentAsk& ask_;
  const OverseenAgent& agent_;
  harness::Proc& proc_;
  const bool no_code_ = env_flag("TARNVEL_NO_CODE_QUOTES");
  const std::shared_ptr<WorkClock> clock_ = std::make_shared<WorkClock>();
  /// Also called on the threads that answer and expire questions.
  const questions::OnEvent tell_ = [this](const std::string& kind, const std::string& text,
                                          const Map& fields) {
    if (context_.line) context_.line(text, false, kind == "tool" ? fields.get("tool").text() : "");
    if (context_.event) context_.event(kind, text, fields);
  };

  live_status::LiveStatus status_;
  std::string preface_, session_id_, stopped_for_;
  std::string fault_;       // not told yet
  bool is_faulty_ = false;  // one was told, and nothing else has happened since
  std::optional<AgentEvent> result_;
  bool is_waiting_ = false;  // for what it has left running
  double last_sign_ = 0;
  std::optional<double> deaf_since_;
  std::size_t shown_bytes_ = 0, shown_events_ = 0;
};

std::vector<fs::path> git_folders(const harness::Launch& launch) {
  std::vector<fs::path> folders = launch.dirs, found;
  folders.push_back(launch.cwd);
  for (const fs::path& folder : folders) {
    // A linked work tree has one of its own, and needs the repository's, too.
    for (const fs::path& git : {checkout::git_folder(folder), checkout::common_git_folder(folder)}) {
      if (!git.empty() && !contains(found, resolve(git))) found.push_back(resolve(git));
    }
  }
  return found;
}

harness::Launch launch_of(const RunContext& context, const AgentAsk& ask, const std::string& runtime,
                          const config::Config& cfg) {
  harness::Launch launch = {.cwd = workdir(context.hub),
                            .model = harness::model_of(runtime),
                            .effort = context.effort,
                            .resume = context.resume,
                            .write = ask.write,
                            .questions = ask.questions,
                            .allow = playbooks::run_skill_grants(context.hub),
                            .dirs = {context.hub},
                            .editable = context.editable,
                            .mcp_server = mcp_stdio::mcp_server_entry(cfg.project_id)};
  for (const config::CodeRepo& repo : cfg.code_repos) {
    if (is_dir(repo.path)) launch.dirs.push_back(repo.path);
  }
  // Work trees inside the hub's repository lie there, and git's own folder.
  const std::optional<fs::path> top = hubs::main_checkout(context.hub);
  if (top && !is_inside(*top, launch.cwd) && !contains(launch.dirs, *top)) launch.dirs.push_back(*top);
  if (ask.write) launch.git_dirs = git_folders(launch);
  launch.dirs.insert(launch.dirs.end(), ask.dirs.begin(), ask.dirs.end());
  return launch;
}

/// A program that we start asks nobody whether it may run what a clone has brought along.
void require_trust(const fs::path& hub, harness::Launch& launch) {
  const fs::path top = playbooks::mcp_json_path(hub).parent_path(), skills = playbooks::skills_root(hub);
  std::vector<fs::path> folders = {top, resolve(launch.cwd)};
  while (folders.back() != folders.back().parent_path()) folders.push_back(folders.back().parent_path());
  const auto require = [](const fs::path& folder, const std::optional<fs::path>& file) {
    // What lies at home is the person's own.
    if (!file || resolve(folder) == resolve(home_folder()) || harness::is_trusted(folder)) return;
    throw RuntimeError(fill(DISTRUSTED, {{"file", file->string()}, {"folder", folder.string()}}));
  };
  for (const fs::path& folder : folders) require(folder, playbooks::foreign_file(folder));
  // It takes helpers from the further folders, too, and their skills run commands unasked.
  for (const fs::path& folder : launch.dirs) {
    const fs::path helpers = folder / ".claude/agents";
    if (!list_names(helpers).empty()) require(folder, helpers);
  }
  if (harness::is_trusted(top)) return;
  // The name of a skill that is missing there would stand for one that lies deeper.
  std::erase_if(launch.allow, [&](const std::string& rule) {
    const std::size_t name = rule.find('(') + 1;
    return !is_dir(skills / rule.substr(name, rule.find_first_of(":)", name) - name));
  });
}

std::string prompt_of(const RunContext& context, const AgentAsk& ask, const config::Config& cfg) {
  if (!context.resume.empty()) return ask.prompt;
  std::string prompt = fill(INTRODUCTION, {{"hub", context.hub.string()}, {"pid", cfg.project_id}}) + "\n\n";
  if (ask.questions) prompt.append(questions::RULE).append("\n\n");
  return prompt + ask.prompt;
}

}  // namespace

AgentReply run_agent(const RunContext& context, const AgentAsk& wanted) {
  try {
    // An agent runs git wherever it likes.
    if (std::string danger = identity::git_danger(context.hub); !danger.empty()) return {.error = danger};
    const std::string chosen = harness::usable_runtime(field_text(context.runtime, harness::DEFAULT_ID));
    const harness::Runtime& runtime = harness::get(chosen);
    const config::Config cfg = config::load_config(context.hub);
    AgentAsk ask = wanted;
    ask.questions = ask.questions && runtime.asks_questions;
    harness::Launch launch = launch_of(context, ask, chosen, cfg);
    launch.exe = runtime.id == harness::DEFAULT_ID ? context.exe : runtime.resolve_exe();
    if (launch.exe.empty()) return {.error = runtime.label + " was not found on this machine"};
    if (runtime.id == harness::DEFAULT_ID) require_trust(context.hub, launch);

    const OverseenAgent agent(runtime.id, launch);
    return Supervisor(context, ask, agent).run(prompt_of(context, ask, cfg));
  } catch (const std::exception& error) {
    return {.error = error.what()};
  }
}

fs::path workdir(const fs::path& hub) {
  return knowledge::_project_meta(hub).get("profile").text() == "product" ? hub : hub.parent_path();
}

}  // namespace tarnvel::jobs
