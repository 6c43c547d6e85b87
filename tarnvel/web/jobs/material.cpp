/*
 * Sorts the attachments of a request into the lists of a Scope, and enters files as knowledge in a
 * hub's config. _scope_of looks each name up in a Material built from that config, and
 * Scope::brief later joins the lists with the requirement.
 */
#include <algorithm>
#include <map>
#include <set>

#include "tarnvel/base/console.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/discovery.h"
#include "tarnvel/core/sources.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::jobs {
namespace {

/// What the names of attachments can stand for in a hub.
struct Material {
  std::map<std::string, fs::path> roots;
  std::set<std::string> sources;

  /// Nothing for an unknown root, and for a file that does not lie in it.
  std::optional<fs::path> file_in_root(const std::string& rel) const {
    // "app/src/a.c" becomes the root "app" and the path "src/a.c".
    const std::size_t slash = rel.find('/');
    const auto root = roots.find(rel.substr(0, slash));
    if (slash == rel.npos || root == roots.end() || root->second.empty() || contains(rel, '\0')) return {};
    // Resolved first, so that "app/../x" is judged by where it ends. An absolute rest, as in
    // "app//x", replaces the root and fails the same check.
    const fs::path file = resolve(root->second / rel.substr(slash + 1));
    return is_inside(file, root->second) && tarnvel::exists(file) ? std::optional(file) : std::nullopt;
  }
};

// On an error it returns what was gathered so far, so a broken config does not fail the request.
Material material_of(const fs::path& hub) {
  Material material;
  try {
    const config::Config cfg = config::load_config(hub);
    material.roots = sources::roots(cfg);
    for (const sources::SourceFile& file : sources::list_sources(cfg)) material.sources.insert(file.rel);
  } catch (const std::exception& error) {
    swallowed("The material of " + hub.string() + " could not be listed", error);
  }
  return material;
}

}  // namespace

// Dropped names are not passed on.
discovery::Brief Scope::brief(const std::string& requirement) const {
  return {requirement, source_paths, uploaded_rels, source_rels};
}

Scope _scope_of(const fs::path& hub, const Value& req) {
  Scope scope;
  const List& attachments = req.get("attachments").list();
  const Material material = attachments.empty() ? Material() : material_of(hub);
  for (const Value& attachment : attachments) {
    const std::string rel = field_text(attachment);
    if (rel.empty()) continue;
    // Comes before the lookup, so a root named "docs" is never consulted.
    if (rel.starts_with("docs/")) {
      scope.dropped.push_back(rel);
    } else if (const auto file = material.file_in_root(rel)) {
      // A file in a root wins over a listed source; a name that is neither counts as uploaded.
      scope.source_paths.push_back(file->string());
    } else {
      (material.sources.contains(rel) ? scope.source_rels : scope.uploaded_rels).push_back(rel);
    }
  }
  return scope;
}

void _add_knowledge_line(const fs::path& hub, const std::string& path, const std::string& kind,
                         const std::string& note) {
  // Both sides are resolved, so different spellings of one path count as the same entry.
  const fs::path source = resolve(expand_home(path));
  const auto names_it = [&](const config::KnowledgeEntry& entry) {
    return resolve(hub / expand_home(entry.path)) == source;
  };
  // Returning the text unchanged adds no second entry. For /w/app/a.md and the hub /w/hub, the
  // path written is ../app/a.md.
  config::edit_config(hub, [&](const std::string& text) {
    if (std::ranges::any_of(config::load_config(hub).knowledge, names_it)) return text;
    return config::add_item(text, "knowledge",
                            "{ path: " + config::yaml_item(relative_path(source, resolve(hub))) +
                                ", kind: " + config::yaml_item(kind) +
                                (note.empty() ? "" : ", note: " + config::yaml_item(note)) + " }");
  });
}

}  // namespace tarnvel::jobs
