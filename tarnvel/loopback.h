#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/base/http.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// How a process tells its user's other processes where it listens on 127.0.0.1, and how they ask it.
namespace tarnvel::loopback {

inline constexpr char TOKEN_HEADER[] = "X-Tarnvel-Token";

struct Record {
  int port = 0;
  std::int64_t pid = 0;
  std::string token;

  bool operator==(const Record&) const = default;
};

/// Writes this process's record, its folder included, for the owner's eyes only. A failure is silent: the
/// process then cannot be found, but works.
void publish(const fs::path& file, int port, const std::string& token);
/// Nothing unless the file reads and names a port and a process that is alive.
std::optional<Record> read_record(const fs::path& file);

/// `http://127.0.0.1:<port>/`
std::string address(int port);
/// The query of an address without the "?" before it, however many.
std::string_view bare_query(std::string_view query);
/// Posts `body` to the path below `address`, with the token. The JSON object of a successful reply;
/// nothing for any other outcome. A record without a token is not asked.
std::optional<Map> post(const Record& record, std::string_view path, const Map& body, double timeout);
/// Whether the request carries the token.
bool has_token(const HttpExchange& request, const std::string& token);

}  // namespace tarnvel::loopback
