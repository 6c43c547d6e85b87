/*
 * Turns `errno` values into typed exceptions and exceptions into text for people. The reason comes
 * first, then the path, and the number travels along in the exception.
 */
#include "tarnvel/base/errors.h"

#include <cerrno>
#include <system_error>

namespace tarnvel {

namespace {

/// The C library of Windows has no words for what goes wrong in a network.
std::string reason(int code) {
  switch (code) {
    case EADDRINUSE:
      return "Address already in use";
    case ECONNABORTED:
      return "Software caused connection abort";
    case ECONNREFUSED:
      return "Connection refused";
    case ECONNRESET:
      return "Connection reset by peer";
    case EHOSTUNREACH:
      return "No route to host";
    case ENETUNREACH:
      return "Network is unreachable";
    case ETIMEDOUT:
      return "Connection timed out";
    default:
      return std::generic_category().message(code);
  }
}

}  // namespace

void throw_os_error(int code, std::string_view path) {
  std::string message = reason(code) + ": ";
  message += path;
  // These two codes have types of their own, so callers can catch them apart; both are still
  // caught as `OsError`.
  if (code == ENOENT) throw FileMissing(message, code);
  if (code == EEXIST) throw FileExists(message, code);
  throw OsError(message, code);
}

std::string_view error_type(const std::exception& error) noexcept {
  if (auto* own = dynamic_cast<const Error*>(&error)) return own->type();
  // `std::filesystem::filesystem_error` derives from this one, so it is reported like our own
  // system errors.
  if (dynamic_cast<const std::system_error*>(&error)) return "OsError";
  return "RuntimeError";
}

std::string error_text(const std::exception& error) {
  std::string text(error_type(error));
  std::string_view message = error.what();
  if (!message.empty()) text.append(": ").append(message);
  return text;
}

}  // namespace tarnvel
