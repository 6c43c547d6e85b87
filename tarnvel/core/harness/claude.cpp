#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/harness/dialect.h"
#include "tarnvel/core/identity.h"

namespace tarnvel::harness {
namespace {

using Kind = AgentEvent::Kind;
using Phase = AgentEvent::Phase;
using Words = std::vector<std::string>;

constexpr const char* ASK_TOOL = "AskUserQuestion";
constexpr const char* USUAL_MODEL = "default";
constexpr const char* STOP_SERVERS =
    "Stop the servers that you have started before you end: as long as one runs, you count as working.";
constexpr double MODELS_WAIT_S = 20;

const Words STREAMING = {"-p",          "--input-format", "stream-json", "--output-format",
                         "stream-json", "--verbose"};
const Words ALLOWED = {"Read",
                       "Glob",
                       "Grep",
                       "Bash(dovrask:*)",
                       "Bash(tarnvel:*)",
                       "Bash(git log:*)",
                       "Bash(git diff:*)",
                       "Bash(git show:*)",
                       "Bash(git status:*)",
                       "mcp__dovrask"};
/// An agent that cannot build or test cannot do the work.
const Words ALLOWED_TO_WRITE = {"Edit", "Write", "NotebookEdit", "Bash"};
/// Who enters the plan mode gets out of it only by a person's leave, and cannot work until then. What is put
/// off to a later time never comes, for the program ends with the work.
const Words DISALLOWED = {"Bash(git push --force:*)", "Bash(git push -f:*)",
                          // Behind "push" a "*" would take in the next command, too.
                          "Bash(git -C * push --force)", "Bash(git -C * push --force *)",
                          "Bash(git -C * push -f*)", "CronCreate", "ScheduleWakeup", "EnterPlanMode",
                          "ExitPlanMode"};
/// What would make the git commands above write files, or run others.
const Words DISALLOWED_TO_READ = {"Bash(git *--output*)", "Bash(git difftool:*)", "Bash(git * difftool*)"};

void append(Words& words, const Words& more) { words.insert(words.end(), more.begin(), more.end()); }

std::string escaped(std::string_view text, std::string_view characters) {
  std::string result;
  for (const char c : text) {
    if (contains(characters, c)) result += '\\';
    result += c;
  }
  return result;
}

std::string rule(const std::string& tool, std::string_view content) {
  return tool + "(" + escaped(content, "\\()") + ")";
}

/// Lets it edit the files below `folder`.
std::string edit_rule(const fs::path& folder) {
  std::string path = resolve(folder).generic_string();
  if (path.size() > 1 && path[1] == ':') path = "/" + lower(path.substr(0, 1)) + path.substr(2);
  // With one slash the path would count from the settings file. A "?" cannot be escaped: it stands for any
  // character.
  return rule("Edit", "/" + escaped(path, "\\*[]") + "/**");
}

/// Lets it read by `git -C <folder>`, however a shell may be told the folder.
Words git_rules(const fs::path& folder) {
  if (!identity::git_danger(folder).empty()) return {};
  const std::string path = folder.generic_string();
  Words spellings = {"'" + replace_all(path, "'", R"('\'')") + "'"}, rules;
  if (path.find_first_of("\"$`\\") == path.npos) spellings.push_back("\"" + path + "\"");
  if (path.find_first_of(" \t\r\n!\"#$&'()*;<>?[\\]^`{|}~") == path.npos) spellings.push_back(path);
  for (const std::string& spelled : spellings) {
    for (const char* command : {"log", "diff", "show", "status"}) {
      rules.push_back(rule("Bash", "git -C " + spelled + " " + command + ":*"));
    }
  }
  return rules;
}

Value control_request(Map request) {
  return Map{{"type", "control_request"}, {"request_id", "tarnvel-1"}, {"request", std::move(request)}};
}

Value control_response(std::string_view request_id, Map response) {
  return Map{{"type", "control_response"},
             {"response",
              Map{{"subtype", "success"}, {"request_id", request_id}, {"response", std::move(response)}}}};
}

std::optional<AgentEvent> partial_of(const Value& streamed) {
  AgentEvent event{.kind = Kind::PARTIAL, .index = static_cast<int>(streamed.get("index").integer())};
  const std::string& type = streamed.get("type").text();
  if (type == "content_block_start") {
    const Value& block = streamed.get("content_block");
    event.phase = Phase::START;
    event.block = block.get("type").text() == "redacted_thinking" ? "thinking" : block.get("type").text();
    event.tool = block.get("name").text();
  } else if (type == "content_block_delta") {
    event.phase = Phase::DELTA;
    for (const char* key : {"text", "thinking", "partial_json"}) {
      event.text += streamed.get("delta").get(key).text();
    }
  } else if (type == "content_block_stop") {
    event.phase = Phase::STOP;
  } else {
    return {};
  }
  return event;
}

std::optional<AgentEvent> said_or_used(const Value& block) {
  const std::string& type = block.get("type").text();
  if (type == "thinking" || type == "redacted_thinking") {
    return AgentEvent{.kind = Kind::THINKING, .text = block.get("thinking").text()};
  }
  if (type == "text") return AgentEvent{.kind = Kind::TEXT, .text = block.get("text").text()};
  // A question comes once more, as a request.
  if (type != "tool_use" || block.get("name").text() == ASK_TOOL) return {};
  return AgentEvent{.kind = Kind::TOOL_USE,
                    .tool_use_id = block.get("id").text(),
                    .tool = block.get("name").text(),
                    .input = block.get("input").map()};
}

std::optional<AgentEvent> tool_done(const Value& block) {
  if (block.get("type").text() != "tool_result") return {};
  return AgentEvent{.kind = Kind::TOOL_DONE,
                    .tool_use_id = block.get("tool_use_id").text(),
                    .is_error = truthy(block.get("is_error"))};
}

Reading read_request(const std::string& request_id, const Value& request) {
  const std::string& subtype = request.get("subtype").text();
  // An MCP server wants a form filled in, and would wait for ever.
  if (subtype == "elicitation") return {.reply = control_response(request_id, {{"action", "cancel"}})};
  if (subtype != "can_use_tool") return {};
  const std::string& tool = request.get("tool_name").text();
  return {.events = {{.kind = tool == ASK_TOOL ? Kind::QUESTION : Kind::PERMISSION,
                      .request_id = request_id,
                      .tool_use_id = request.get("tool_use_id").text(),
                      .tool = tool,
                      .input = request.get("input").map()}}};
}

/// Whether the program speaks in place of its model: the service has failed.
bool is_own_excuse(const Value& record) {
  return record.get("type").text() == "assistant" && truthy(record.get("error"));
}

std::string service_fault(const Value& retry) {
  const std::string status = field_text(retry.get("error_status"));
  return "Claude Code's service " +
         (status.empty() ? "cannot be reached"
                         : "answers " + status + ", " + replace_all(retry.get("error").text(), "_", " ")) +
         " — trying again";
}

/// What it says of a failed sign-in names a command that only its own window has.
std::string sign_in_text(const std::string& text) {
  return text.substr(0, text.find(" · ")) + ": run `claude` once in a terminal, and sign in there";
}

std::string result_text(const Value& record) {
  if (record.get("result").is_text()) {
    const std::string& text = record.get("result").text();
    const bool no_access =
        record.get("api_error").text() == "no_credential" || record.get("api_error_status").integer() == 401;
    return no_access ? sign_in_text(text) : text;
  }
  Words errors;
  for (const Value& error : record.get("errors").list()) errors.push_back(text_form(error));
  return join(errors, "\n");
}

Words model_names(const List& models) {
  constexpr std::string_view LONG_CONTEXT = "[1m]";
  Words names;
  for (const Value& model : models) {
    std::string name = model.get("value").text();
    if (name.ends_with(LONG_CONTEXT)) name.resize(name.size() - LONG_CONTEXT.size());
    if (name != USUAL_MODEL && is_picker(name) && !contains(names, name)) names.push_back(name);
  }
  return names;
}

/// The model that the person has set for work in that folder.
std::string usual_model(const fs::path& folder) {
  constexpr const char* VARIABLE = "ANTHROPIC_MODEL";
  const std::string own_folder = env("CLAUDE_CONFIG_DIR");
  const fs::path home = own_folder.empty() ? home_folder() / ".claude" : fs::path(own_folder);
  Words models, settings_models;
  for (const fs::path& file : {folder / ".claude" / "settings.local.json",
                               folder / ".claude" / "settings.json", home / "settings.json"}) {
    try {
      const Value settings = json_parse(read_bytes(file));
      models.push_back(settings.get("env").get(VARIABLE).text());
      settings_models.push_back(settings.get("model").text());
    } catch (const Error&) {
      continue;
    }
  }
  models.push_back(env(VARIABLE));
  append(models, settings_models);
  models.push_back(USUAL_MODEL);
  return *std::ranges::find_if(models, [](const std::string& name) { return !name.empty(); });
}

class Claude : public Dialect {
 public:
  Words arguments(const Launch& launch) const override {
    Words allowed = ALLOWED, disallowed = DISALLOWED, words = STREAMING, in_folders;
    append(allowed, launch.allow);
    for (const fs::path& folder : launch.editable) in_folders.push_back(edit_rule(folder));
    if (launch.write) {
      append(allowed, ALLOWED_TO_WRITE);
      append(words, {"--append-system-prompt", STOP_SERVERS});
    } else {
      append(disallowed, DISALLOWED_TO_READ);
      append(in_folders, git_rules(launch.cwd));
      for (const fs::path& folder : launch.dirs) append(in_folders, git_rules(folder));
    }
    if (!launch.questions) disallowed.push_back(ASK_TOOL);
    // It looks for the hub's own file only where it starts, which may be the folder around the hub.
    if (!launch.mcp_server.empty()) {
      append(words, {"--mcp-config", json_line(Map{{"mcpServers", Map{{"dovrask", launch.mcp_server}}}})});
    }
    if (!in_folders.empty()) {
      // The list of allowed tools would be cut at a comma behind a ")", and a folder's name may have both.
      const Map permissions{{"allow", List(in_folders.begin(), in_folders.end())}};
      append(words, {"--settings", json_line(Map{{"permissions", permissions}})});
    }

    append(words, {"--include-partial-messages", "--permission-prompt-tool", "stdio"});
    append(words, {"--permission-mode", launch.write ? "acceptEdits" : "default"});
    append(words, {"--allowedTools", join(allowed, ","), "--disallowedTools", join(disallowed, ",")});
    for (const fs::path& folder : launch.dirs) append(words, {"--add-dir", folder.string()});
    // A session that goes on would keep the model that it had.
    const std::string model =
        launch.resume.empty() || !launch.model.empty() ? launch.model : usual_model(launch.cwd);
    if (!model.empty()) words.push_back("--model=" + model);
    if (!launch.resume.empty()) words.push_back("--resume=" + launch.resume);
    return words;
  }

  Environment variables(const Launch& launch) const override {
    Environment variables;
    // Work in the background ends in turns of its own: a long build may have them, but an answer that is read
    // is the last turn's.
    variables[launch.write ? "CLAUDE_CODE_EMIT_SESSION_STATE_EVENTS"
                           : "CLAUDE_CODE_DISABLE_BACKGROUND_TASKS"] = "1";
    // An inherited one would outrank `--effort`.
    if (!launch.effort.empty()) variables["CLAUDE_CODE_EFFORT_LEVEL"] = launch.effort;
    return variables;
  }

  std::string user_input(std::string_view text) const override {
    const List content = {Map{{"type", "text"}, {"text", text}}};
    return json_line(Map{{"type", "user"},
                         {"session_id", ""},
                         {"parent_tool_use_id", nullptr},
                         {"message", Map{{"role", "user"}, {"content", content}}}});
  }

  std::optional<Value> interrupt() const override {
    return control_request({{"subtype", "interrupt"}, {"cancel_queued", true}});
  }

  Reading read(const Value& record) override {
    Reading reading;
    // It comes once more, as the result.
    if (is_own_excuse(record)) return reading;
    const auto add = [&](std::optional<AgentEvent> event) {
      if (event) reading.events.push_back(std::move(*event));
    };
    const std::string& type = record.get("type").text();
    if (type == "stream_event") {
      add(partial_of(record.get("event")));
    } else if (type == "assistant" || type == "user") {
      for (const Value& block : record.get("message").get("content").list()) {
        add(type == "user" ? tool_done(block) : said_or_used(block));
      }
    } else if (type == "system") {
      reading = read_state(record);
    } else if (type == "control_request") {
      reading = read_request(field_text(record.get("request_id")), record.get("request"));
    } else if (type == "control_cancel_request") {
      reading.withdrawn = field_text(record.get("request_id"));
    } else if (type == "result") {
      // A session that cannot be resumed ends at once, under a new id that leads nowhere.
      add(AgentEvent{.kind = Kind::RESULT,
                     .text = result_text(record),
                     .session_id = has_session_ ? record.get("session_id").text() : "",
                     .is_error = truthy(record.get("is_error"))});
      reading.more_turns = is_busy_ || record.get("queued_turn_count").integer() > 0;
    }
    for (AgentEvent& event : reading.events) event.parent = record.get("parent_tool_use_id").text();
    return reading;
  }

  Words models(const fs::path& exe) const override {
    Words argv = {exe.string()};
    append(argv, STREAMING);
    // Nothing of the folder that we happen to run in.
    append(argv, {"--setting-sources", "user"});
    RunOptions options;
    options.env = agent_environment();
    const auto child = std::make_shared<Child>(argv, options);
    const Timer patience(MODELS_WAIT_S, [child] { child->end_tree(); });
    child->write_line(json_line(control_request({{"subtype", "initialize"}})));

    Words names;
    while (auto line = child->read_line()) {
      const Value record = record_of(std::move(*line));
      if (record.get("type").text() != "control_response") continue;
      names = model_names(record.get("response").get("response").get("models").list());
      break;
    }
    child->end_tree();
    return names;
  }

 private:
  Reading read_state(const Value& record) {
    const std::string& subtype = record.get("subtype").text();
    if (subtype == "init") {
      has_session_ = true;
      return {.events = {{.kind = Kind::SESSION, .session_id = record.get("session_id").text()}}};
    }
    if (subtype == "api_retry") return {.events = {{.kind = Kind::FAULT, .text = service_fault(record)}}};
    if (subtype == "background_tasks_changed") {
      left_running_.clear();
      for (const Value& task : record.get("tasks").list()) {
        left_running_.push_back(task.get("description").text());
      }
    }
    if (subtype != "session_state_changed") return {};
    is_busy_ = record.get("state").text() != "idle";
    if (is_busy_) return {};
    if (left_running_.empty()) return {.more_turns = false};
    // Their end begins a turn.
    return {.events = {{.kind = Kind::WAITING, .text = join(left_running_, ", ")}}, .more_turns = true};
  }

  bool has_session_ = false;
  bool is_busy_ = false;  // also while only its helpers work
  Words left_running_;    // in the background
};

}  // namespace

std::unique_ptr<Dialect> claude_dialect() { return std::make_unique<Claude>(); }

Value deny_message(std::string_view request_id, std::string_view text) {
  return control_response(request_id, {{"behavior", "deny"}, {"message", text}});
}

Value answer_message(std::string_view question_id, const List& questions, const Map& norm) {
  return control_response(question_id, {{"behavior", "allow"},
                                        {"updatedInput", Map{{"questions", questions}, {"answers", norm}}}});
}

}  // namespace tarnvel::harness
