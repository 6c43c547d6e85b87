#include <algorithm>
#include <locale>

#include "tarnvel/base/win32.h"

namespace tarnvel {

std::wstring wide(std::string_view text) {
  std::wstring out(text.size(), L'\0');
  const int size = static_cast<int>(text.size());
  out.resize(static_cast<std::size_t>(MultiByteToWideChar(CP_UTF8, 0, text.data(), size, out.data(), size)));
  return out;
}

std::string narrow(std::wstring_view text) {
  std::string out(3 * text.size(), '\0');
  const int size = static_cast<int>(text.size());
  out.resize(static_cast<std::size_t>(
      WideCharToMultiByte(CP_UTF8, 0, text.data(), size, out.data(), 3 * size, nullptr, nullptr)));
  return out;
}

}  // namespace tarnvel

/// GCC 12's `fs::path` widens a `std::string` byte by byte, which breaks every name that is not ASCII. The
/// linker puts this function in the place of the one that it does so with, `codecvt<wchar_t, char>::do_in`.
extern "C" std::codecvt_base::result __wrap__ZNKSt7codecvtIwciE5do_inERiPKcS3_RS3_PwS5_RS5_(
    const void* /*self*/, std::mbstate_t& /*state*/, const char* from, const char* from_end,
    const char*& from_next, wchar_t* to, wchar_t* to_end, wchar_t*& to_next) {
  const std::wstring text = tarnvel::wide({from, from_end});
  const bool fits = std::ssize(text) <= to_end - to;
  from_next = fits ? from_end : from;
  to_next = fits ? std::copy(text.begin(), text.end(), to) : to;
  return fits ? std::codecvt_base::ok : std::codecvt_base::partial;
}
