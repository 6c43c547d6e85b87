/*
 * Decides whether the name of an uploaded file can be used as it stands: one failed test gives
 * nothing, and a name is never repaired. UTF-8 is checked before holds_control decodes the
 * characters.
 */
#include "tarnvel/core/upload_name.h"

#include <array>
#include <string_view>

#include "tarnvel/base/text.h"

namespace tarnvel::files {

namespace {

constexpr std::size_t LONGEST = 255;  // bytes

bool holds_control(std::string_view name) {
  for (std::size_t at = 0; at < name.size();) {
    if (is_control(next_char(name, at))) return true;
  }
  return false;
}

bool blank_or_dot(char c) { return c == ' ' || c == '.'; }

/// Windows opens the device for these, whatever the extension.
bool names_a_device(std::string_view name) {
  constexpr std::array<std::string_view, 4> DEVICES = {"CON", "PRN", "AUX", "NUL"};
  // Cuts at the first dot and drops the blanks before it, so "aux .tar.gz" gives AUX.
  const std::string stem = upper(trim_right(name.substr(0, name.find('.'))));
  // Exactly four characters with a digit from 1 to 9: lpt9 is a device, COM0 and com10 are not.
  const bool port = stem.size() == 4 && (stem.starts_with("COM") || stem.starts_with("LPT"));
  return contains(DEVICES, stem) || (port && stem[3] >= '1' && stem[3] <= '9');
}

}  // namespace

std::optional<std::string> _safe_upload_name(const Value& raw) {
  const std::string& name = raw.text();
  const bool safe = !name.empty() && name.size() <= LONGEST && valid_utf8(name) &&
                    name.find_first_of("/\\:<>\"|?*") == std::string::npos && !holds_control(name) &&
                    !blank_or_dot(name.front()) && !blank_or_dot(name.back()) && !names_a_device(name);
  return safe ? std::optional(name) : std::nullopt;
}

}  // namespace tarnvel::files
