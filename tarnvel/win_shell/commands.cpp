/*
 * Carries commands both ways over loopback. The client side finds a running shell through its
 * record file and posts to it; the server side checks the request, parses the body and passes it
 * to `Shell::handle`. The word that `handle` returns goes back as "how", which is all the client
 * reads.
 */
#include "tarnvel/base/json.h"
#include "tarnvel/win_shell.h"
#include "tarnvel/win_shell/shell.h"

namespace tarnvel::win_shell {

namespace {

void reply(HttpExchange& request, int status, const std::string& body = "") {
  request.reply(
      status, {{"Content-Type", "application/json"}, {"Content-Length", std::to_string(body.size())}}, body);
}

}  // namespace

std::optional<loopback::Record> shell_record() { return loopback::read_record(shell_file()); }

std::string shell_request(const Map& command, double timeout) {
  const std::optional<loopback::Record> record = shell_record();
  if (!record) return "";
  // A failed post becomes an empty map, so it gives the same "" as a shell that did nothing.
  return field_text(loopback::post(*record, "cmd", command, timeout).value_or(Map()).get("how"));
}

void serve_commands(Shell& shell, HttpExchange& request) {
  if (request.method() != "POST") return reply(request, 501);
  if (request.target() != "/cmd" || !loopback::has_token(request, shell.token())) return reply(request, 403);

  Value command;
  try {
    if (!request.body().empty()) command = json_parse_any(request.body());
  } catch (const ValueError&) {
    return reply(request, 400);
  }
  const std::string how = shell.handle(command);
  reply(request, 200, json_line(Map{{"ok", !how.empty()}, {"how", how}}));
}

}  // namespace tarnvel::win_shell
