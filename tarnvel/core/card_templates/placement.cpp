#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_templates.h"

namespace tarnvel::playbooks {

std::string _slug(std::string_view title) { return slug(title, "misc"); }

std::string resolve_section(const Config& cfg, std::string_view section) {
  const std::string name = folded(section);
  const auto alias = cfg.section_aliases.find(name);
  const std::string& id = alias != cfg.section_aliases.end() ? alias->second : name;
  if (!cfg.sections.empty() && !contains(cfg.section_order, id)) {
    throw ValueError("unknown section '" + std::string(section) +
                     "' — defined: " + join(cfg.section_order, ", "));
  }
  if (!packs::is_visible_name(id))
    throw ValueError(literal(std::string(section)) + " is not a usable section name");
  return id;
}

std::string section_folder(const Config& cfg, std::string_view section) {
  // Spelled exactly so: on Windows and macOS the folder "web" answers to "WEB" too.
  const bool there = packs::is_visible_name(section) && is_dir(cfg.cards / section) &&
                     contains(list_names(cfg.cards), section);
  return there ? std::string(section) : resolve_section(cfg, section);
}

fs::path card_dir(const Config& cfg, std::string_view section, std::string_view story) {
  return cfg.cards / resolve_section(cfg, section) / _slug(story);
}

std::string _section_title(const Config& cfg, const std::string& section) {
  const auto title = cfg.section_titles.find(section);
  return title != cfg.section_titles.end() ? title->second : display_name(section);
}

}  // namespace tarnvel::playbooks
