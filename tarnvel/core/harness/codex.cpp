/*
 * Starts Codex through `codex exec --json` and turns the records it prints into the events that
 * the harness knows. `arguments` depends on the launch alone, while `read` takes the records in
 * their order and remembers the session id, the last message and the last error. The closing
 * result is put together from that memory, since the record that ends a good turn is not asked for
 * any text. `finish` belongs after the last `read`: it makes a result from the remembered error
 * only if none has been given.
 */
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/harness/dialect.h"

namespace tarnvel::harness {
namespace {

using Kind = AgentEvent::Kind;

/// A text or a list of texts as TOML.
std::string toml(const Value& value) { return json_line(value); }

/// The command behind `/bin/bash -c '…'`, in which every command comes.
std::string plain_command(const std::string& command) {
  // Takes any folders before the shell's name, and `-c` as well as `-lc`: `/bin/bash -c ls` and
  // `zsh -lc ls` both give `ls`.
  static const Pattern SHELL(R"(/?(?:[^/ ]*/)*(?:ba|z|da)?sh -l?c )");
  const auto shell = SHELL.match_at(command);
  if (!shell) return command;
  std::string plain;
  char quote = 0;
  // `quote` is the quote that is open, or 0. Only the same character closes it, so `"echo 'a b'"`
  // loses the outer pair and keeps the inner one.
  for (std::size_t i = group_text(command, *shell, 0).size(); i < command.size(); ++i) {
    const char c = command[i];
    if (quote ? c == quote : c == '\'' || c == '"') {
      quote = quote ? 0 : c;
    } else if (c == '\\' && quote != '\'' && i + 1 < command.size()) {
      // Between single quotes a backslash is an ordinary character; elsewhere it yields to the one
      // behind it, so `\$HOME` gives `$HOME`. One at the very end has nothing behind it and stays.
      plain += command[++i];
    } else {
      plain += c;
    }
  }
  return plain;
}

std::string explained(const std::string& error) {
  const bool no_access = error.find("401 Unauthorized") != std::string::npos;
  return no_access ? "Codex is not signed in: run `codex login` in a terminal" : error;
}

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
    // A login shell would set the PATH anew, without our program.
    add("-c", "allow_login_shell=false");
    if (!launch.mcp_server.empty()) {
      // The server is one inline TOML table in a single argument, like
      // `{command="x",args=["a"],…}`.
      add("-c", "mcp_servers.dovrask={command=" + toml(launch.mcp_server.get("command")) + ",args=" +
                    toml(launch.mcp_server.get("args")) + R"(,default_tools_approval_mode="approve"})");
    }
    // `write` goes first: with it, `editable` is not looked at. A launch with neither may only
    // read.
    if (launch.write || launch.editable.empty()) {
      add("-s", launch.write ? "workspace-write" : "read-only");
    } else {
      std::vector<std::string> folders;
      for (const fs::path& folder : launch.editable) {
        // A quoted path as the key, so that its dots and slashes do not split it: `/hub/cards`
        // gives `"/hub/cards"="write"`.
        folders.push_back(toml(resolve(folder).string()) + R"(="write")");
      }
      add("-c", R"(default_permissions="hub")");
      add("-c", R"(permissions.hub.extends=":read-only")");
      add("-c", "permissions.hub.filesystem={" + join(folders, ",") + "}");
    }
    if (!launch.model.empty()) words.push_back("--model=" + launch.model);
    if (!launch.effort.empty()) {
      // Few of its models know "max".
      add("-c", "model_reasoning_effort=\"" + (launch.effort == "max" ? "xhigh" : launch.effort) + "\"");
    }
    if (launch.write) {
      add("-c", "sandbox_workspace_write.network_access=true");
      for (const auto& folders : {launch.dirs, launch.git_dirs}) {
        for (const fs::path& folder : folders) add("--add-dir", folder.string());
      }
    }
    if (!launch.resume.empty()) add("resume", launch.resume);
    // Makes Codex read the prompt from its input, which is why `user_input` hands on the bare text
    // and no record.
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
    // The answer came earlier, as an `agent_message`; without one the result's text is empty.
    if (type == "turn.completed") return result(last_message_, false);
    if (type == "turn.failed") return result(explained(record.get("error").get("message").text()), true);
    if (type != "error") return {};
    // Kept for `finish` even when it is only about reconnecting, in case the output ends there.
    last_error_ = explained(record.get("message").text());
    // Any other one ends the turn, and comes once more as its result.
    if (!last_error_->starts_with("Reconnecting")) return {};
    return {.events = {{.kind = Kind::FAULT, .text = *last_error_}}};
  }

  Reading finish() override { return last_error_ && !has_result_ ? result(*last_error_, true) : Reading(); }

 private:
  static Reading item_started(const Value& item) {
    const std::string& type = item.get("type").text();
    if (type == "command_execution") {
      return {.events = {use(item, "Bash", {{"command", plain_command(item.get("command").text())}})}};
    }
    if (type != "mcp_tool_call") return {};
    const std::string tool = "mcp__" + item.get("server").text() + "__" + item.get("tool").text();
    return {.events = {use(item, tool, item.get("arguments").map())}};
  }

  // A file change is reported only here, so each path gets its use and its end together. Two paths
  // give four events, all with the item's one id.
  Reading item_completed(const Value& item) {
    const std::string& type = item.get("type").text();
    Reading reading;
    if (type == "command_execution" || type == "mcp_tool_call") {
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

  static AgentEvent use(const Value& item, const std::string& tool, Map input) {
    return {.kind = Kind::TOOL_USE,
            .tool_use_id = item.get("id").text(),
            .tool = tool,
            .input = std::move(input)};
  }

  static AgentEvent done(const Value& item) {
    // Only the status "failed" counts as an error; a missing one does not.
    return {.kind = Kind::TOOL_DONE,
            .tool_use_id = item.get("id").text(),
            .is_error = item.get("status").text() == "failed"};
  }

  // Every result has to be made here, as `has_result_` keeps `finish` from adding a second one.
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
