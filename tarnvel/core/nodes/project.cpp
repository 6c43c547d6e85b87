#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/nodes.h"

namespace tarnvel::nodes {

namespace {

void set_entry(const fs::path& hub, std::string_view block, const std::string& key,
               const std::optional<std::string>& item) {
  try {
    config::edit_config(hub,
                        [&](const std::string& text) { return config::set_entry(text, block, key, item); });
  } catch (const config::ConfigError& error) {
    throw _refuse(400, error.what(), key);
  }
}

bool is_code(std::string_view code) {
  constexpr std::size_t LONGEST = 12;
  return !code.empty() && code.size() <= LONGEST && is_ascii_letter(code[0]) &&
         std::ranges::all_of(code,
                             [](char c) { return is_ascii_letter(c) || is_ascii_digit(c) || c == '-'; });
}

}  // namespace

std::string set_code(const fs::path& hub, std::string_view text) {
  const std::string code = upper(trim(text));
  if (!is_code(code)) {
    throw _refuse(400, "project code: 1-12 letters, digits or hyphens, starting with a letter", "code");
  }
  set_entry(hub, "project", "code", config::yaml_item(code));
  return code;
}

std::string set_deadline(const fs::path& hub, std::string_view text) {
  const std::string deadline(trim(text));
  const auto day = parse_date(deadline);
  if (!deadline.empty() && (!day || date_text(*day) != deadline)) {
    throw _refuse(400, "deadline must be a date like 2025-06-30", "deadline");
  }
  set_entry(hub, "schedule", "deadline", day ? std::optional(deadline) : std::nullopt);
  return deadline;
}

}  // namespace tarnvel::nodes
