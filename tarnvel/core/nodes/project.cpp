/*
 * Stores a project's code, language and deadline in the hub's configuration. The setters check the
 * text first, so a refused one changes nothing, then write through `set_entry` and return what was
 * stored. A blank deadline, or a text that its check turns into an empty one, is passed on as no
 * value.
 */
#include "tarnvel/base/text.h"
#include "tarnvel/core/hub_answers.h"
#include "tarnvel/core/nodes.h"

namespace tarnvel::nodes {

namespace {

void set_entry(const fs::path& hub, std::string_view block, const std::string& key,
               const std::optional<std::string>& item) {
  try {
    // The edit is a function from the old text to the new one; a `ConfigError` on the way becomes
    // a 400 that names the key as its field.
    config::edit_config(hub,
                        [&](const std::string& text) { return config::set_entry(text, block, key, item); });
  } catch (const config::ConfigError& error) {
    throw _refuse(400, error.what(), key);
  }
}

/// Stores what `check` makes of a text, or nothing for a blank one.
std::string set_checked(const fs::path& hub, const std::string& key, std::string_view text,
                        std::string (*check)(std::string_view)) {
  std::string stored;
  try {
    stored = check(text);
  } catch (const StatusError& error) {
    // Status and payload pass unchanged; the type becomes the one that `_refuse` gives too.
    throw NodeError(error.status(), error.payload());
  }
  set_entry(hub, "project", key, stored.empty() ? std::nullopt : std::optional(config::yaml_item(stored)));
  return stored;
}

}  // namespace

std::string set_code(const fs::path& hub, std::string_view text) {
  return set_checked(hub, "code", text, hub_answers::project_code);
}

std::string set_language(const fs::path& hub, std::string_view text) {
  return set_checked(hub, "language", text, hub_answers::project_language);
}

std::string set_deadline(const fs::path& hub, std::string_view text) {
  const std::string deadline(trim(text));
  const auto day = parse_date(deadline);
  // The date has to come back from `date_text` exactly as it was typed, so a looser spelling that
  // `parse_date` might read is refused, and one form is stored.
  if (!deadline.empty() && (!day || date_text(*day) != deadline)) {
    throw _refuse(400, "deadline must be a date like 2025-06-30", "deadline");
  }
  set_entry(hub, "schedule", "deadline", day ? std::optional(deadline) : std::nullopt);
  return deadline;
}

}  // namespace tarnvel::nodes
