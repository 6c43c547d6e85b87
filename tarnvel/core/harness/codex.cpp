#include "tarnvel/core/harness/dialect.h"

namespace tarnvel::harness {
namespace {

using Kind = AgentEvent::Kind;

class Codex : public Dialect {
 public:
  /// All options stand before `resume`, which refuses some, and come every time: a resumed session does not
  /// keep its sandbox.
  std::vector<std::string> arguments(const Launch& launch) const override {
    std::vector<std::string> words = {"exec", "--json", "--skip-git-repo-check"};
    const auto add = [&](const char* option, const std::string& value) {
      words.insert(words.end(), {option, value});
    };
    if (!launch.cwd.empty()) add("-C", launch.cwd.string());
    add("-s", launch.write ? "workspace-write" : "read-only");
    if (!launch.model.empty()) words.push_back("--model=" + launch.model);
    if (!launch.effort.empty()) {
      // Few of its models know "max".
      add("-c", "model_reasoning_effort=\"" + (launch.effort == "max" ? "xhigh" : launch.effort) + "\"");
    }
    if (launch.write) {
      add("-c", "sandbox_workspace_write.network_access=true");
      for (const fs::path& folder : launch.dirs) add("--add-dir", folder.string());
    }
    if (!launch.resume.empty()) add("resume", launch.resume);
    words.push_back("-");
    return words;
  }

  std::string user_input(std::string_view text) const override { return std::string(text); }

  Reading read(const Value& record) override {
    const std::string& type = record.get("type").text();
    if (type == "thread.started") {
      session_id_ = record.get("thread_id").text();
      return {.events = {{.kind = Kind::SESSION, .session_id = session_id_}}};
    }
    if (type == "item.started") return item_started(record.get("item"));
    if (type == "item.completed") return item_completed(record.get("item"));
    if (type == "turn.completed") return result(last_message_, false);
    if (type == "turn.failed") return result(record.get("error").get("message").text(), true);
    if (type != "error") return {};
    last_error_ = record.get("message").text();
    return {.events = {{.kind = Kind::FAULT, .text = *last_error_}}};
  }

  Reading finish() override { return last_error_ && !has_result_ ? result(*last_error_, true) : Reading(); }

 private:
  static Reading item_started(const Value& item) {
    if (item.get("type").text() != "command_execution") return {};
    return {.events = {use(item, "Bash", {{"command", item.get("command")}})}};
  }

  Reading item_completed(const Value& item) {
    const std::string& type = item.get("type").text();
    Reading reading;
    if (type == "command_execution") {
      reading.events.push_back(done(item));
    } else if (type == "file_change") {
      for (const Value& change : item.get("changes").list()) {
        reading.events.push_back(use(item, "Edit", {{"file_path", change.get("path")}}));
        reading.events.push_back(done(item));
      }
    } else if (type == "reasoning") {
      reading.events.push_back({.kind = Kind::THINKING, .text = item.get("text").text()});
    } else if (type == "agent_message") {
      last_message_ = item.get("text").text();
      reading.events.push_back({.kind = Kind::TEXT, .text = last_message_});
    }
    return reading;
  }

  static AgentEvent use(const Value& item, const char* tool, Map input) {
    return {.kind = Kind::TOOL_USE,
            .tool_use_id = item.get("id").text(),
            .tool = tool,
            .input = std::move(input)};
  }

  static AgentEvent done(const Value& item) {
    return {.kind = Kind::TOOL_DONE,
            .tool_use_id = item.get("id").text(),
            .is_error = item.get("status").text() == "failed"};
  }

  Reading result(const std::string& text, bool is_error) {
    has_result_ = true;
    return {
        .events = {{.kind = Kind::RESULT, .text = text, .session_id = session_id_, .is_error = is_error}}};
  }

  std::string session_id_, last_message_;
  std::optional<std::string> last_error_;
  bool has_result_ = false;
};

}  // namespace

std::unique_ptr<Dialect> codex_dialect() { return std::make_unique<Codex>(); }

}  // namespace tarnvel::harness
