#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/harness/dialect.h"

namespace tarnvel::harness {
namespace {

using Kind = AgentEvent::Kind;
using Phase = AgentEvent::Phase;
using Words = std::vector<std::string>;

constexpr const char* ASK_TOOL = "AskUserQuestion";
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
                       "Bash(git status:*)"};
/// An agent that cannot build or test cannot do the work.
const Words ALLOWED_TO_WRITE = {"Edit", "Write", "NotebookEdit", "Bash"};
const Words DISALLOWED = {"Bash(git push --force:*)", "Bash(git push -f:*)"};
/// What would make the git commands above write files, or run others.
const Words DISALLOWED_TO_READ = {"Bash(git *--output*)", "Bash(git difftool:*)"};

void append(Words& words, const Words& more) { words.insert(words.end(), more.begin(), more.end()); }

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

std::string result_text(const Value& record) {
  if (record.get("result").is_text()) return record.get("result").text();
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
    if (name != "default" && is_picker(name) && !contains(names, name)) names.push_back(name);
  }
  return names;
}

class Claude : public Dialect {
 public:
  Words arguments(const Launch& launch) const override {
    Words allowed = ALLOWED, disallowed = DISALLOWED, words = STREAMING;
    append(allowed, launch.allow);
    if (launch.write) append(allowed, ALLOWED_TO_WRITE);
    if (!launch.write) append(disallowed, DISALLOWED_TO_READ);
    if (!launch.questions) disallowed.push_back(ASK_TOOL);

    append(words, {"--include-partial-messages", "--permission-prompt-tool", "stdio"});
    append(words, {"--permission-mode", launch.write ? "acceptEdits" : "default"});
    append(words, {"--allowedTools", join(allowed, ","), "--disallowedTools", join(disallowed, ",")});
    for (const fs::path& folder : launch.dirs) append(words, {"--add-dir", folder.string()});
    if (!launch.model.empty()) words.push_back("--model=" + launch.model);
    if (!launch.resume.empty()) words.push_back("--resume=" + launch.resume);
    return words;
  }

  Environment variables(const Launch& launch) const override {
    if (launch.effort.empty()) return {};
    // An inherited one would outrank `--effort`.
    return {{"CLAUDE_CODE_EFFORT_LEVEL", launch.effort}};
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
    } else if (type == "system" && record.get("subtype").text() == "init") {
      has_session_ = true;
      add(AgentEvent{.kind = Kind::SESSION, .session_id = record.get("session_id").text()});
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
      reading.more_turns = record.get("queued_turn_count").integer() > 0;
    }
    for (AgentEvent& event : reading.events) event.parent = record.get("parent_tool_use_id").text();
    return reading;
  }

  Words models(const fs::path& exe) const override {
    Words argv = {exe.string()};
    append(argv, STREAMING);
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
  bool has_session_ = false;
};

}  // namespace

std::unique_ptr<Dialect> claude_dialect() { return std::make_unique<Claude>(); }

std::optional<std::string> edit_rule(const fs::path& folder) {
  std::string path = resolve(folder).generic_string();
  if (path.find_first_of("(),*?[\\") != std::string::npos) return {};
  if (path.size() > 1 && path[1] == ':') path = "/" + lower(path.substr(0, 1)) + path.substr(2);
  // With one slash the path would count from the settings file.
  return "Edit(/" + path + "/**)";
}

Value deny_message(std::string_view request_id, std::string_view text) {
  return control_response(request_id, {{"behavior", "deny"}, {"message", text}});
}

Value answer_message(std::string_view question_id, const List& questions, const Map& norm) {
  return control_response(question_id, {{"behavior", "allow"},
                                        {"updatedInput", Map{{"questions", questions}, {"answers", norm}}}});
}

}  // namespace tarnvel::harness
