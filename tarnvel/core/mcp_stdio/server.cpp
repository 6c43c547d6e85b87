/*
 * Answers JSON-RPC requests, one a line, and runs tool calls through the program's own command
 * line. `serve` reads a line, `reply_to` parses it and wraps the outcome, `result_of` picks the
 * method, and `call_tool` checks the arguments before `call_door` runs the command and captures
 * what it prints. Problems travel up as exceptions, which `reply_to` turns into error replies, so
 * a bad request does not end the loop. `set_command_line` has to come before the first tool call.
 */
#include <iostream>
#include <streambuf>

#include "tarnvel/base/about.h"
#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/mcp_stdio.h"
#include "tarnvel/core/mcp_stdio/tools.h"

namespace tarnvel::mcp_stdio {

namespace {

CommandLine& command_line() {
  // Built at the first call, so it does not depend on the order in which static objects of the
  // program are set up.
  static CommandLine one;
  return one;
}

// The codes that JSON-RPC 2.0 reserves for these cases.
enum Code {
  PARSE_ERROR = -32700,
  INVALID_REQUEST = -32600,
  METHOD_NOT_FOUND = -32601,
  INVALID_PARAMS = -32602,
  INTERNAL_ERROR = -32603,
};

/// A request that is answered with an error.
class BadRequest : public Error {
 public:
  BadRequest(Code code, std::string message) : Error(std::move(message)), code_(code) {}

  Code code() const { return code_; }
  std::string_view type() const noexcept override { return "BadRequest"; }

 private:
  Code code_;
};

Map success(const Value& id, Map result) {
  return {{"jsonrpc", "2.0"}, {"id", id}, {"result", std::move(result)}};
}

Map failure(const Value& id, Code code, std::string_view message) {
  return {{"jsonrpc", "2.0"}, {"id", id}, {"error", Map{{"code", int{code}}, {"message", message}}}};
}

Map tool_result(std::string text, bool is_error) {
  Map result = {{"content", List{Map{{"type", "text"}, {"text", std::move(text)}}}}};
  // A command that fails is still a successful reply in JSON-RPC; the agent learns of the failure
  // from this member, which may be left out otherwise.
  if (is_error) result.set("isError", true);
  return result;
}

/// The member of that name, an empty one when it is left out.
const Map& object_in(const Map& map, std::string_view name) {
  const Value& value = map.get(name);
  // Null and other values that are not truthy pass as left out; a filled list or a text is
  // refused.
  if (truthy(value) && !value.is_map()) {
    throw BadRequest(INVALID_PARAMS, std::string(name) + " must be an object");
  }
  return value.map();
}

Map initialize(const Map& params) {
  const std::string asked = field_text(params.get("protocolVersion"));
  // A version not known here is answered with the first known one, and the client decides whether
  // it can go on with that.
  const bool known = contains(KNOWN_PROTOCOLS, asked);
  return {
      {"protocolVersion", known ? asked : KNOWN_PROTOCOLS.front()},
      {"capabilities", Map{{"tools", Map{}}}},
      {"serverInfo", Map{{"name", "dovrask"}, {"version", ENGINE_VERSION}}},
      {"instructions", INSTRUCTIONS},
  };
}

Map call_tool(const fs::path& hub, const Map& params) {
  const std::string name = field_text(params.get("name"));
  const Tool* tool = find_tool(name);
  if (!tool) {
    std::vector<std::string> names;
    for (const Tool& known : TOOLS) names.emplace_back(known.name);
    throw BadRequest(INVALID_PARAMS,
                     "unknown tool " + literal(name) + " — dovrask serves: " + join(names, ", "));
  }
  const Map& arguments = object_in(params, "arguments");
  std::vector<std::string> missing = required(*tool);
  // An argument of nothing but blanks counts as missing.
  std::erase_if(missing, [&](const std::string& key) { return !trimmed_text(arguments.get(key)).empty(); });
  if (!missing.empty()) {
    throw BadRequest(INVALID_PARAMS, name + ": missing argument(s) " + join(missing, ", "));
  }
  return call_door(hub, argv_of(*tool, arguments));
}

Map result_of(const fs::path& hub, const Map& request) {
  // Checked before the method, so a list as `params` gives INVALID_PARAMS even with an unknown
  // method.
  const Map& params = object_in(request, "params");
  const Value& method = request.get("method");
  if (method.text() == "initialize") return initialize(params);
  if (method.text() == "ping") return {};
  if (method.text() == "tools/list") return {{"tools", tool_rows()}};
  if (method.text() == "tools/call") return call_tool(hub, params);
  throw BadRequest(METHOD_NOT_FOUND, "method not found: " + literal(method));
}

/// Nothing for a blank line and a request without an `id`.
std::optional<Map> reply_to(const fs::path& hub, std::string_view line) {
  if (line.empty()) return std::nullopt;
  Value request;
  try {
    request = json_parse(line);
  } catch (const ParseError&) {
    // The `id` is null because none could be read from the line.
    return failure(nullptr, PARSE_ERROR, "parse error: the line is not JSON");
  }
  if (!request.is_map()) {
    return failure(nullptr, INVALID_REQUEST, "invalid request: expected a JSON object");
  }
  // `"id": null` gets an answer; without the member it is a notification, which is dropped before
  // anything runs, a tool call included.
  const Value* id = request.map().find("id");
  if (!id) return std::nullopt;
  try {
    return success(*id, result_of(hub, request.map()));
  } catch (const BadRequest& error) {
    return failure(*id, error.code(), error.message());
  } catch (const std::exception& error) {
    return failure(*id, INTERNAL_ERROR, "internal error: " + std::string(error.what()));
  }
}

/// Standard output as it was at the start. While this lives, `std::cout` leads to standard error instead: a
/// thread that a tool left behind may still print.
class ReplyChannel {
 public:
  ReplyChannel() : stream_(nullptr) {
    // Captures put themselves before the streams once, at the first; that has to come before the exchange.
    const Capture first;
    // The inner call fetches the buffer of standard error; the outer one puts it under `std::cout`
    // and returns the real output, which `stream_` keeps. Setting a buffer also clears the error
    // state that a stream without one starts in.
    stream_.rdbuf(std::cout.rdbuf(std::cerr.rdbuf()));
  }
  ~ReplyChannel() { std::cout.rdbuf(stream_.rdbuf()); }
  ReplyChannel(const ReplyChannel&) = delete;
  ReplyChannel& operator=(const ReplyChannel&) = delete;

  /// False when nobody reads any more.
  bool write(const Map& reply) {
    // Flushed at once, since the client waits for this line before it goes on.
    stream_ << json_line_ascii(reply) << '\n' << std::flush;
    return stream_.good();
  }

 private:
  std::ostream stream_;
};

}  // namespace

void set_command_line(CommandLine run) { command_line() = std::move(run); }

void serve(const fs::path& hub) {
  // Comes before anything is printed and lives as long as the loop, so that no stray output gets
  // between the replies.
  ReplyChannel replies;
  std::cerr << "dovrask mcp: serving hub " << hub.string() << " over stdio (protocol "
            << KNOWN_PROTOCOLS.front() << ")" << std::endl;
  for (std::string line; std::getline(std::cin, line);) {
    // The trimmed view points into a temporary that lasts until the end of this statement, long
    // enough for `reply_to`. Trimming also removes the `\r` of a Windows line end.
    const std::optional<Map> reply = reply_to(hub, trim(decode_lossy(std::move(line))));
    if (reply && !replies.write(*reply)) return;
  }
}

Map call_door(const fs::path& hub, const std::vector<std::string>& argv) {
  // A second server would read the requests of this one from the same input.
  if (!argv.empty() && argv.front() == "mcp") return tool_result("refused: `mcp` cannot serve itself", true);
  // Passes through here and reaches the client as an internal error.
  if (!command_line()) throw RuntimeError("the command line is not there");
  std::vector<std::string> words = {"--hub", hub.string()};
  words.insert(words.end(), argv.begin(), argv.end());

  // Has to outlive the command and the handler below, which both read from it.
  const Capture output;
  try {
    command_line()(words);
  } catch (const ExitRequest& exit) {
    // The parting text comes after what was printed before it; a code other than 0 marks the
    // result as an error.
    const std::string farewell = exit.text.empty() ? "" : exit.text + "\n";
    return tool_result(output.text() + farewell, exit.code != 0);
  }
  return tool_result(output.text(), false);
}

}  // namespace tarnvel::mcp_stdio
