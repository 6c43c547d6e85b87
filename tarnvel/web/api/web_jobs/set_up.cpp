#include <mutex>

#include "tarnvel/base/text.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/core/section_list.h"
#include "tarnvel/web/api/web_jobs.h"

namespace tarnvel::web_jobs {
namespace {

/// Stores the request's `field` with `set`, and answers with what the hub holds now under the same name.
void set_field(server::HandlerHost& host, const fs::path& hub, const Map& req, const std::string& field,
               std::string (*set)(const fs::path&, std::string_view)) {
  try {
    const std::string stored = set(hub, field_text(req.get(field)));
    jobs::_rebuild_async(hub);
    host._json(Map{{"ok", true}, {field, stored}});
  } catch (const nodes::NodeError& error) {
    host._json(error.payload(), error.status());
  }
}

/// The section that a person means by `name`, or one that the hub is to get. Only where letters of the name
/// cannot stand in a folder's does its title tell one from others: "C#" is not "c".
std::string section_named(const config::Config& cfg, const std::string& name) {
  const std::string section = slug(name);
  if (scaffold::same_title(section, name)) return section;
  const std::string known = scaffold::known_section(cfg, name);
  return known.empty() ? scaffold::new_section_name(cfg, name) : known;
}

}  // namespace

void JobsAPI::_create_section(const fs::path& hub, const Map& req) {
  if (const std::string section = trimmed_text(req.get("rename")); !section.empty()) {
    const std::string title = trimmed_text(req.get("title"));
    if (title.empty()) return _refuse(400, "new label required", {{"field", "title"}});
    if (!scaffold::rename_section(hub, section, title))
      return _refuse(404, "unknown workstream " + literal(section), {{"field", "rename"}});
    jobs::_rebuild_async(hub);
    return _json(Map{{"ok", true}, {"section", section}, {"title", title}});
  }
  const std::string name = trimmed_text(req.get("name"));
  if (name.empty()) return _refuse(400, "section name required", {{"field", "name"}});
  const std::lock_guard lock(config::config_lock(hub));
  const config::Config cfg = config::load_config(hub);
  const std::string section = section_named(cfg, name), title(trim(field_text(req.get("title"), name)));
  const std::vector<std::string> added = scaffold::ensure_sections(hub, {{section, title, {}}});
  jobs::_rebuild_async(hub);
  _json(Map{{"ok", true}, {"section", section}, {"added", added}});
}

void JobsAPI::_set_projectcode(const fs::path& hub, const Map& req) {
  if (req.has("language")) return set_field(*this, hub, req, "language", nodes::set_language);
  set_field(*this, hub, req, "code", nodes::set_code);
}

void JobsAPI::_set_deadline(const fs::path& hub, const Map& req) {
  set_field(*this, hub, req, "deadline", nodes::set_deadline);
}

}  // namespace tarnvel::web_jobs
