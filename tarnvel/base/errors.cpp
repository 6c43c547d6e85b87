#include "tarnvel/base/errors.h"

#include <cerrno>
#include <system_error>

namespace tarnvel {

void throw_os_error(int code, std::string_view path) {
  std::string message = std::generic_category().message(code) + ": ";
  message += path;
  if (code == ENOENT) throw FileMissing(message, code);
  if (code == EEXIST) throw FileExists(message, code);
  throw OsError(message, code);
}

std::string_view error_type(const std::exception& error) noexcept {
  if (auto* own = dynamic_cast<const Error*>(&error)) return own->type();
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
