/*
 * Runs the server inside the test process: a string of lines becomes standard input, and what
 * `serve` writes is captured from both output streams. The helpers build on each other, from
 * feeding lines, through capturing and splitting the replies, to cutting one reply down to the
 * part that differs. The fixture puts a stub in place of the command line that records the words
 * it gets, so tests see which command a tool would run without running it. Standard input, the
 * captured streams and the command line belong to the whole process, so tests within one process
 * cannot overlap.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <iostream>
#include <random>
#include <sstream>

#include "tarnvel/base/about.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/mcp_stdio.h"

namespace tarnvel::mcp_stdio {
namespace {

using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::StartsWith;

/// Standard input; whenever more of it is wanted, something is printed.
class Input : public std::stringbuf {
 public:
  using std::stringbuf::stringbuf;

 protected:
  // A string buffer calls this only once its readable part is used up, here at the end of the
  // lines. The print then happens while the server is reading, outside any command, and must not
  // get among the replies.
  int_type underflow() override {
    std::cout << "stray\n";
    return std::stringbuf::underflow();
  }
};

// `errors` also receives what is printed to std::cout outside a command, such as the "stray" of
// `Input`.
struct Output {
  std::string replies, errors;
};

void serve_lines(const std::string& lines) {
  Input input(lines);
  // Only the buffer is exchanged, so whatever reads std::cin now reads the given lines.
  std::streambuf* const console = std::cin.rdbuf(&input);
  std::cin.clear();
  serve("/hubs/shop");
  // std::cin outlives `input`, so it must have its old buffer back before this function returns.
  std::cin.rdbuf(console);
}

// GoogleTest redirects the file descriptors themselves, so output that bypasses std::cout is seen
// too. It allows one capture of a stream at a time, so calls of this cannot be nested.
Output output_for(const std::string& lines) {
  ::testing::internal::CaptureStdout();
  ::testing::internal::CaptureStderr();
  serve_lines(lines);
  return {::testing::internal::GetCapturedStdout(), ::testing::internal::GetCapturedStderr()};
}

std::vector<std::string> replies_to(const std::string& lines) {
  // The pieces from `lines_any` are views into this string. It needs a name to live until they
  // have been copied into the result.
  const std::string output = output_for(lines).replies;
  const std::vector<std::string_view> replies = lines_any(output);
  return {replies.begin(), replies.end()};
}

/// The one reply to a request with these members and the id 1, without what all replies share.
std::string reply_to(const std::string& members) {
  const auto replies = replies_to("{\"id\": 1, " + members + "}\n");
  // The text matches no expected reply, so a missing or additional reply fails the caller's
  // comparison instead of reading past the end.
  if (replies.size() != 1) return "not one reply";
  constexpr std::string_view START = R"({"jsonrpc": "2.0", "id": 1, )";
  EXPECT_THAT(replies[0], StartsWith(std::string(START)));
  // Cuts off the shared start and the closing brace: `{"jsonrpc": "2.0", "id": 1, "result": {}}`
  // becomes `"result": {}`.
  return replies[0].substr(START.size(), replies[0].size() - START.size() - 1);
}

// `arguments` is pasted in as raw JSON, so a test can also send what is not an object, such as
// `null` or a bare string.
std::string call(const std::string& tool, const std::string& arguments = "{}") {
  return reply_to(R"("method": "tools/call", "params": {"name": ")" + tool + R"(", "arguments": )" +
                  arguments + "}");
}

std::string refusal(const std::string& message) {
  return R"("error": {"code": -32602, "message": ")" + message + "\"}";
}

/// Commands that do what the tests want; `ran` holds the words of the last one.
class Server : public ::testing::Test {
 protected:
  Server() {
    set_command_line([this](const std::vector<std::string>& words) {
      // Recorded before the command runs, so the words are there even when it throws. Nothing
      // empties `ran` between calls, so an empty one at the end of a test proves that no call came
      // this far.
      ran = words;
      return command ? command() : 0;
    });
  }
  // The stub holds `this`, so it has to be withdrawn before the fixture is gone.
  ~Server() override { set_command_line(nullptr); }

  std::vector<std::string> ran;
  std::function<int()> command;
};

// Two prints take different ways: the command's own becomes the text of its reply, while the one
// made during reading goes to standard error, after the greeting.
TEST_F(Server, StandardOutputCarriesRepliesOnly) {
  command = [] {
    std::cout << "printed\n";
    return 0;
  };
  const Output output = output_for(R"({"id": 1, "method": "tools/call", "params": {"name": "whoami"}})");
  EXPECT_EQ(output.replies,
            R"({"jsonrpc": "2.0", "id": 1, "result": {"content": [{"type": "text", "text": "printed\n"}]}})"
            "\n");
  EXPECT_THAT(output.errors,
              StartsWith("dovrask mcp: serving hub /hubs/shop over stdio (protocol 2025-06-18)\nstray\n"));
}

// Entry 4 has several arguments, one of them with choices, and entry 9 has none, so both shapes of
// a schema are compared in full.
TEST_F(Server, ListsTheTools) {
  const Value reply = json_parse(replies_to(R"({"id": 1, "method": "tools/list"})").at(0));
  const List& tools = reply.get("result").get("tools").list();
  ASSERT_THAT(tools, SizeIs(10));
  EXPECT_EQ(json_line(tools[4].get("inputSchema")),
            R"json({"type": "object", "properties": {)json"
            R"json("key": {"type": "string", "description": "the technical card's key"}, )json"
            R"json("kind": {"type": "string", "description": )json"
            R"json("feature · fix · chore · analysis · docs (the hub's vocabulary)"}, )json"
            R"json("user_facing": {"type": "string", "enum": ["yes", "no"], "description": )json"
            R"json("does a user of the product see this change?"}}, )json"
            R"json("required": ["key", "kind", "user_facing"]})json");
  EXPECT_EQ(
      json_line(tools[9]),
      R"({"name": "whoami", "description": "The ONE identity door: the Dovrask handle this hub's changes )"
      R"(are attributed to (dovrask whoami).", "inputSchema": )"
      R"({"type": "object", "properties": {}, "required": []}})");
}

// A known protocol version is repeated to the client. An unknown one, a missing one or one that is
// not a text gets the newest: "2030-01-01" is answered with "2025-06-18".
TEST_F(Server, ShakesHands) {
  const std::string rest =
      R"(", "capabilities": {"tools": {}}, "serverInfo": {"name": "dovrask", "version": ")" +
      std::string(ENGINE_VERSION) + R"("}, "instructions": "Dovrask's doors over MCP: )";
  const struct {
    std::string params, version;
  } cases[] = {
      {"{}", "2025-06-18"},
      {R"({"protocolVersion": "2024-11-05"})", "2024-11-05"},
      {R"({"protocolVersion": "2030-01-01"})", "2025-06-18"},
      {R"({"protocolVersion": 5})", "2025-06-18"},
  };
  for (const auto& [params, version] : cases) {
    // Only the start is compared, since the instructions go on behind `rest`.
    EXPECT_THAT(reply_to(R"("method": "initialize", "params": )" + params),
                StartsWith(R"("result": {"protocolVersion": ")" + version + rest));
  }
}

// A request without an id is a notification and gets no reply, not even for `ping`, whereas an id
// of null is an id and is answered. Lines that cannot be read are answered with the id null.
TEST_F(Server, AnswersEachLineOrIsSilent) {
  const std::string not_json =
      R"({"jsonrpc": "2.0", "id": null, "error": {"code": -32700, "message": "parse error: the line is not JSON"}})";
  const std::string no_object =
      R"({"jsonrpc": "2.0", "id": null, "error": {"code": -32600, "message": "invalid request: expected a JSON object"}})";
  // The id is given as JSON text, so that any kind can be compared: a number of 30 digits keeps
  // them all, and 1.0 does not become 1.
  const auto pong = [](const std::string& id) {
    return R"({"jsonrpc": "2.0", "id": )" + id + R"(, "result": {}})";
  };
  // The zero byte needs the explicit length 3, or the string would end before it. The 100,000
  // brackets check that deep nesting ends in a parse error and not in an exhausted stack.
  const struct {
    std::string line, reply;  // empty: none
  } cases[] = {
      {"", ""},
      {" \t\r", ""},
      {R"({"jsonrpc": "2.0", "method": "notifications/initialized"})", ""},
      {R"({"result": {}, "method": "ping"})", ""},
      {"{", not_json},
      {"{} {}", not_json},
      {std::string("{}\0", 3), not_json},
      {"\xEF\xBB\xBF{}", not_json},
      {std::string(100'000, '['), not_json},
      {"[]", no_object},
      {"7", no_object},
      {"null", no_object},
      {R"({"id": null, "method": "ping"})", pong("null")},
      {R"({"id": "é\ud83d\"", "method": "ping"})", pong(R"("\u00e9\ud83d\"")")},
      {R"({"id": 123456789012345678901234567890, "method": "ping"})", pong("123456789012345678901234567890")},
      {R"({"id": {"b": 1.0, "a": []}, "method": "ping"})", pong(R"({"b": 1.0, "a": []})")},
      {"{\"id\": \"\xFF\", \"method\": \"ping\"}", pong(R"("\ufffd")")},
      {R"({"id": 1, "method": "ping", "params": []})", pong("1")},
      {R"({"id": 1, "method": "ping", "params": false})", pong("1")},
  };
  for (const auto& [line, reply] : cases) {
    // The ping behind each line shows that the server goes on after it. It also makes silence
    // countable: one reply means that the line got none, two that it was answered. As the ping has
    // no line end, the last line must be served without one.
    const std::vector<std::string> replies = replies_to(line + "\n{\"id\": 9, \"method\": \"ping\"}");
    ASSERT_THAT(replies, SizeIs(reply.empty() ? 1 : 2)) << line;
    EXPECT_EQ(replies[0], reply.empty() ? pong("9") : reply) << line;
    EXPECT_EQ(replies.back(), pong("9"));
  }
}

TEST_F(Server, RefusesBadRequests) {
  const auto unknown = [](const std::string& method) {
    return R"("error": {"code": -32601, "message": "method not found: )" + method + "\"}";
  };
  // Names of methods are matched with their case, and the message quotes what came: a name with an
  // apostrophe gets double quotes, and both a null and a missing method read None.
  EXPECT_EQ(reply_to(R"("method": "Ping")"), unknown("'Ping'"));
  EXPECT_EQ(reply_to(R"("method": "a'b\n")"), unknown(R"(\"a'b\\n\")"));
  EXPECT_EQ(reply_to(R"("method": null)"), unknown("None"));
  EXPECT_EQ(reply_to(R"("params": {})"), unknown("None"));
  EXPECT_EQ(reply_to(R"("method": 12)"), unknown("12"));
  // The method is unknown as well, so this fixes the order: params are checked first.
  EXPECT_EQ(reply_to(R"("method": "no such", "params": [1])"), refusal("params must be an object"));

  EXPECT_EQ(call("nope"),
            refusal("unknown tool 'nope' \\u2014 dovrask serves: resume, summary, card_context, card_start, "
                    "card_classify, build, knowledge_find, knowledge_budget, playbook, whoami"));
  EXPECT_EQ(call("card_context", "\"SHOP-1\""), refusal("arguments must be an object"));
  EXPECT_EQ(call("card_context", R"({"key": "   "})"), refusal("card_context: missing argument(s) key"));
  // 0 and false count as missing for a required argument, like blanks do. All missing names are
  // told at once.
  EXPECT_EQ(call("card_classify", R"({"key": 0, "kind": "fix", "user_facing": false})"),
            refusal("card_classify: missing argument(s) key, user_facing"));
  EXPECT_THAT(ran, IsEmpty());
}

// Values are trimmed at their ends only, so " how we  ship " stays one word with its inner blanks.
// "--take" and "maybe" go through as they are, for neither options nor choices are checked here.
// An argument that the tool does not have is ignored.
TEST_F(Server, RunsTheCommandsOfTools) {
  const struct {
    std::string tool, arguments;
    std::vector<std::string> words;
  } cases[] = {
      {"resume", "null", {"resume"}},
      {"resume", R"({"section": "  Backend "})", {"resume", "Backend"}},
      {"summary", R"({"section": "  "})", {"summary"}},
      {"summary", R"({"section": false})", {"summary"}},
      {"card_context", R"({"key": 5})", {"card", "context", "5"}},
      {"card_start", R"({"key": "--take"})", {"card", "start", "--take"}},
      {"card_classify",
       R"({"user_facing": "maybe", "kind": "fix", "key": " ABC-12 "})",
       {"card", "classify", "ABC-12", "--kind", "fix", "--user-facing", "maybe"}},
      {"build", R"({"key": "ABC-12"})", {"build"}},
      {"knowledge_find", R"({"query": " how we  ship "})", {"knowledge", "--find", "how we  ship"}},
      {"knowledge_budget", "{}", {"knowledge", "--budget"}},
      {"playbook", R"({"role": "progress"})", {"playbook", "progress"}},
      {"whoami", "[]", {"whoami"}},
  };
  // Taken by value, because the words in front of the command are added to the copy.
  for (auto [tool, arguments, words] : cases) {
    EXPECT_EQ(call(tool, arguments), R"("result": {"content": [{"type": "text", "text": ""}]})") << tool;
    words.insert(words.begin(), {"--hub", "/hubs/shop"});
    EXPECT_EQ(ran, words);
  }
}

TEST_F(Server, TellsHowACommandEnded) {
  const auto result = [](const std::string& text, const std::string& more = "") {
    return R"("result": {"content": [{"type": "text", "text": ")" + text + "\"}]" + more + "}";
  };
  const std::string error = R"(, "isError": true)";
  command = [] {
    std::cout << "one — ";
    std::cerr << "two\n";
    std::cout << "three";
    return 5;
  };
  // Both streams end up in one text in the order of printing. The returned 5 does not make it an
  // error; only certain exits by exception do, as the next cases show.
  EXPECT_EQ(call("build"), result("one \\u2014 two\\nthree"));
  command = []() -> int {
    std::cout << "done\n";
    throw ExitRequest(0);
  };
  // An exit request with 0 is a success, and what was printed before it is kept.
  EXPECT_EQ(call("build"), result("done\\n"));
  command = []() -> int { throw ExitRequest(2); };
  EXPECT_EQ(call("build"), result("", error));
  command = []() -> int {
    std::cout << "half\n";
    throw ExitRequest("no such card");
  };
  // The message of an exit request follows the printed text on a line of its own.
  EXPECT_EQ(call("build"), result("half\\nno such card\\n", error));

  const std::string internal = R"("error": {"code": -32603, "message": "internal error: )";
  command = []() -> int {
    std::cout << "dropped";
    throw std::runtime_error("out of luck");
  };
  // Any such other exception becomes a JSON-RPC error instead of a tool result, and the text
  // printed so far is lost.
  EXPECT_EQ(call("build"), internal + "out of luck\"}");
  set_command_line(nullptr);
  EXPECT_THAT(call("build"), StartsWith(internal));
}

// No tool's command starts with `mcp`, so the door is called directly. The refusal comes back as a
// result and is not thrown.
TEST_F(Server, DoesNotServeItself) {
  EXPECT_EQ(
      json_line(call_door("/hubs/shop", {"mcp", "config"})),
      R"({"content": [{"type": "text", "text": "refused: `mcp` cannot serve itself"}], "isError": true})");
  EXPECT_THAT(ran, IsEmpty());
}

// Every write to /dev/full fails for want of space. Two calls are sent but one run is expected:
// the server must stop at the first reply that it cannot deliver, before it runs a command whose
// outcome nobody would learn.
TEST_F(Server, EndsWhenItsRepliesGoNowhere) {
  int runs = 0;
  command = [&] { return ++runs; };
  const std::string line = R"({"id": 1, "method": "tools/call", "params": {"name": "build"}})";
  // Text still in the buffer would otherwise be flushed into /dev/full.
  std::fflush(stdout);
  const int console = dup(STDOUT_FILENO);
  const int full = open("/dev/full", O_WRONLY);
  dup2(full, STDOUT_FILENO);
  serve_lines(line + "\n" + line + "\n");
  // Restored before the expectation, so that a failure can be printed.
  dup2(console, STDOUT_FILENO);
  close(full);
  close(console);
  EXPECT_EQ(runs, 1);
}

// Sends 10,000 damaged requests through a single run of the server, so one line that ended it
// would cost all later replies. The test works out for itself how many replies are due.
TEST_F(Server, SurvivesSpoiledLines) {
  const std::string good[] = {
      R"({"jsonrpc": "2.0", "id": 7, "method": "tools/call", "params": {"name": "card_context", "arguments": {"key": "SHOP-1"}}})",
      R"({"jsonrpc": "2.0", "id": "ä", "method": "initialize", "params": {"protocolVersion": "2024-11-05"}})",
      R"({"jsonrpc": "2.0", "id": null, "method": "tools/list", "params": null})",
      R"({"jsonrpc": "2.0", "method": "notifications/cancelled", "params": {"requestId": 3}})",
  };
  // The fixed seed gives repeated runs of the same build the same lines.
  std::mt19937 random(20);
  const auto below = [&](std::size_t end) { return random() % end; };
  std::string lines;
  std::size_t due = 0;
  for (int i = 0; i < 10'000; ++i) {
    std::string line = good[below(std::size(good))];
    // One to four changes. An emptied line ends them early, since `below(0)` would divide by zero.
    for (std::size_t changes = 1 + below(4); changes > 0 && !line.empty(); --changes) {
      const std::size_t pos = below(line.size());
      switch (below(4)) {
        case 0:
          line[pos] = static_cast<char>(below(256));
          break;
        case 1:
          line.erase(pos, 1 + below(20));
          break;
        case 2:
          line.insert(pos, line.substr(below(line.size()), below(20)));
          break;
        default:
          line.insert(pos, 1, "{}[]\",:0\\"[below(9)]);
      }
    }
    // A line end put in by a change would split the line in two and spoil the count.
    std::erase(line, '\n');
    const std::string text = decode_lossy(line);
    if (!trim(text).empty()) {
      try {
        const Value request = json_parse(trim(text));
        // Adds 1 for anything but an object and for an object with an id, 0 for a notification.
        // Blank lines never get here.
        due += !request.is_map() || request.map().has("id");
      } catch (const ParseError&) {
        ++due;
      }
    }
    lines += line + "\n";
  }
  const std::vector<std::string> replies = replies_to(lines + R"({"id": "last", "method": "ping"})");
  EXPECT_EQ(replies.size(), due + 1);
  EXPECT_EQ(replies.back(), R"({"jsonrpc": "2.0", "id": "last", "result": {}})");
  for (const std::string& reply : replies) {
    const Value value = json_parse(reply);
    // For two truth values `!=` means exactly one: a reply has a result or an error, not both and
    // not neither.
    EXPECT_TRUE(value.get("result").is_map() != value.get("error").is_map()) << reply;
  }
}

}  // namespace
}  // namespace tarnvel::mcp_stdio
