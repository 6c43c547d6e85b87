// Sends arbitrary lines to the MCP server: every reply must be one line of JSON, whatever a tool prints.

#include <cstdint>
#include <iostream>
#include <sstream>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/mcp_stdio.h"
#include "tests/fuzz/expect.h"

namespace {

using namespace tarnvel;

/// Prints its words, on both streams, and fails now and then.
int echo(const std::vector<std::string>& words) {
  std::cout << join(words, "\n");
  std::cerr << words.back();
  if (words.back().size() % 3 == 1) throw ExitRequest(words.back());
  if (words.back().size() % 5 == 1) throw ValueError(words.back());
  return 0;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static std::stringbuf requests, replies, log;
  static const bool connected = [] {
    std::cin.rdbuf(&requests);
    std::cout.rdbuf(&replies);
    std::cerr.rdbuf(&log);
    mcp_stdio::set_command_line(echo);
    return true;
  }();
  static_cast<void>(connected);
  requests.str({reinterpret_cast<const char*>(data), size});
  replies.str("");
  log.str("");
  std::cin.clear();
  mcp_stdio::serve("/hub");

  const std::string answered = replies.str();
  for (const std::string_view line : lines_any(answered)) {
    const Value reply = json_parse(line);
    expect(reply.get("jsonrpc") == Value("2.0") && reply.map().has("id"), "a reply is JSON-RPC");
    expect(reply.map().has("result") != reply.map().has("error"), "it tells the outcome");
  }
  expect(answered.empty() || answered.ends_with('\n'), "a reply ends its line");
  expect(lines_any(answered).size() <= lines_lf({reinterpret_cast<const char*>(data), size}).size(),
         "no more replies than requests");
  return 0;
}
