/*
 * Puts together pieces of prompt text, where verbatim and listed give an empty string for empty
 * input so that callers can append them unconditionally, and widens what an agent may read.
 */
#include "tarnvel/core/prompt_parts.h"

#include "tarnvel/base/text.h"

namespace tarnvel::prompt_parts {

std::string verbatim(std::string_view what, std::string_view words) {
  if (trim(words).empty()) return "";
  const std::string name(what);
  return "\n----- " + name + " -----\n" + std::string(words) + "\n----- end of " + name + " -----\n";
}

std::string listed(std::string_view heading, const std::vector<std::string>& items) {
  // join sets dashes only between items, so the first one is written here.
  return items.empty() ? "" : "\n" + std::string(heading) + "\n- " + join(items, "\n- ") + "\n";
}

std::string in_language(const config::Config& cfg, std::string_view model) {
  const std::string language = collapse(cfg.language);
  return "in the language " + (language.empty() ? "of " + std::string(model) : "\"" + language + "\"");
}

std::string business(const config::Config& cfg) {
  return listed("About the business; ask for none of it again:", cfg.business);
}

void let_read(harness::AgentAsk& ask, const fs::path& hub, const fs::path& material) {
  // A file is let in through its parent folder; folders inside the hub or already listed are not
  // added.
  const fs::path folder = is_dir(material) ? material : material.parent_path();
  if (!is_inside(folder, hub) && !contains(ask.dirs, folder)) ask.dirs.push_back(folder);
}

}  // namespace tarnvel::prompt_parts
