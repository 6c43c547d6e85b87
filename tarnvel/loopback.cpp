#include "tarnvel/loopback.h"

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"

namespace tarnvel::loopback {

namespace {

std::int64_t number(const Value& member) { return truthy(member) ? to_int(member) : 0; }

}  // namespace

void publish(const fs::path& file, int port, const std::string& token) {
  const Map record = {
      {"port", port}, {"pid", own_pid()}, {"token", token}, {"started_at", utc_micros(wall_now())}};
  try {
    make_folders(file.parent_path());
    write_private(file, json_line_ascii(record));
  } catch (const OsError&) {
    // Whoever looks for us finds nobody, and manages without us.
  }
}

std::optional<Record> read_record(const fs::path& file) {
  constexpr int LAST_PORT = 65535;
  try {
    const Value record = json_parse(read_bytes(file));
    const std::int64_t port = number(record.get("port")), pid = number(record.get("pid"));
    if (port <= 0 || port > LAST_PORT || !pid_alive(pid)) return std::nullopt;
    return Record{static_cast<int>(port), pid, field_text(record.get("token"))};
  } catch (const Error&) {
    return std::nullopt;
  }
}

std::string address(int port) { return "http://127.0.0.1:" + std::to_string(port) + "/"; }

std::string_view bare_query(std::string_view query) {
  while (query.starts_with('?')) query.remove_prefix(1);
  return query;
}

std::optional<Map> post(const Record& record, std::string_view path, const Map& body, double timeout) {
  if (record.token.empty()) return std::nullopt;
  try {
    const HttpResponse reply =
        http_request("POST", address(record.port) + std::string(path),
                     {{"Content-Type", "application/json"}, {TOKEN_HEADER, record.token}},
                     json_line_ascii(body), {timeout, timeout});
    if (reply.status / 100 != 2) return std::nullopt;
    const Value answer = json_parse(reply.body.empty() ? "{}" : reply.body);
    return answer.is_map() ? std::optional(answer.map()) : std::nullopt;
  } catch (const Error&) {
    return std::nullopt;
  }
}

bool has_token(const HttpExchange& request, const std::string& token) {
  const std::string sent = request.header(TOKEN_HEADER);
  if (sent.size() != token.size()) return false;
  // Without an early end, so that the time it takes tells nothing.
  int difference = 0;
  for (std::size_t i = 0; i < token.size(); ++i) difference |= sent[i] ^ token[i];
  return difference == 0;
}

}  // namespace tarnvel::loopback
