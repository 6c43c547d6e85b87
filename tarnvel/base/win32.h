#pragma once

#include <windows.h>

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

/// What the sources that end in _win32.cpp share. No other source includes it.
namespace tarnvel {

/// Between our UTF-8 and the system's UTF-16; what is broken becomes U+FFFD.
std::wstring wide(std::string_view text);
std::string narrow(std::wstring_view text);

/// The `errno` value that means the same as the error of Windows or its sockets.
int error_number(DWORD error = GetLastError());
/// `throw_os_error` for the call that has just failed.
[[noreturn]] void throw_last_error(std::string_view what);

/// A handle of the kernel, closed with the object. Takes both of the system's ways to say "none".
class Handle {
 public:
  Handle() = default;
  explicit Handle(HANDLE handle) : handle_(handle == INVALID_HANDLE_VALUE ? nullptr : handle) {}
  ~Handle() { close(); }
  Handle(Handle&& other) noexcept : handle_(other.release()) {}
  Handle& operator=(Handle&& other) noexcept {
    if (this != &other) {
      close();
      handle_ = other.release();
    }
    return *this;
  }

  HANDLE get() const { return handle_; }
  explicit operator bool() const { return handle_ != nullptr; }
  HANDLE release() { return std::exchange(handle_, nullptr); }
  void close() {
    if (handle_) CloseHandle(release());
  }

 private:
  HANDLE handle_ = nullptr;
};

/// The security identifier of the process's user as text ("S-1-5-…"); "" when we may not know it.
std::string user_of(HANDLE process);

/// The system counts 100 nanoseconds from 1601.
inline constexpr std::int64_t TICKS_TO_1970 = 116'444'736'000'000'000;

inline std::chrono::nanoseconds since_1970(FILETIME time) {
  const std::int64_t ticks = static_cast<std::int64_t>(time.dwHighDateTime) << 32 | time.dwLowDateTime;
  return std::chrono::nanoseconds(100 * (ticks - TICKS_TO_1970));
}

/// The text of a call that fills a buffer and returns the length, or the size that it needs when that is too
/// small. "" when it fails.
template <typename Call>
std::wstring text_from(const Call& call) {
  std::wstring text(MAX_PATH, L'\0');
  while (true) {
    const DWORD length = call(text.data(), static_cast<DWORD>(text.size()));
    if (length < text.size()) return text.substr(0, length);
    text.resize(2 * length);
  }
}

}  // namespace tarnvel
