/*
 * Lists one folder of a named root as JSON, with folders and files apart. `_browse` reads the root
 * and path from the query, `root_named` turns the name into a base folder, and `add_entries`
 * checks the path against that base before it lists anything. At the top of the sources root,
 * `add_loose_sources` then adds files that lie elsewhere. Refusals are thrown as `StatusError` and
 * become the reply in `_browse`.
 */
#include <algorithm>
#include <map>

#include "tarnvel/base/files.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sources.h"
#include "tarnvel/web/api/web_files.h"

namespace tarnvel::web_files {
namespace {

using config::Config;

constexpr std::string_view SOURCES = "sources", REPO = "repo:", DIR = "dir:";

struct Root {
  fs::path base;    // empty when there is nothing to list, as of a repository that is not on this machine
  std::string rel;  // what the `rel` of its files begins with
};

StatusError refused(int status, const std::string& text) { return {status, {{"error", text}}}; }

Root root_named(const Config& cfg, const std::string& name) {
  if (name == SOURCES) {
    // If the folder leads out of the hub, the base stays empty and the listing comes out empty,
    // without an error.
    const fs::path folder = cfg.cards / sources::SOURCES_REL;
    // Links come into a hub with any commit.
    return {repository::stays_inside(cfg.root, folder) ? folder : fs::path(),
            "cards/" + std::string(sources::SOURCES_REL)};
  }
  const std::map<std::string, fs::path> roots = sources::roots(cfg);
  // The full name serves as prefix: file "src/a.txt" of root "repo:app" gets the `rel`
  // "repo:app/src/a.txt".
  if (const auto root = roots.find(name); root != roots.end()) return {root->second, name};
  if (name.starts_with(REPO)) throw refused(404, "unknown repo: " + name.substr(REPO.size()));
  if (name.starts_with(DIR)) throw refused(404, "unknown material root: " + name.substr(DIR.size()));
  throw refused(404, "unknown root: " + name);
}

Value file_json(const fs::path& file, const std::string& path, const std::string& rel) {
  const std::string name = file.filename().string();
  std::error_code error;
  // A file that vanishes after it was listed gives an error code here, not an exception, and is
  // shown with 0 bytes.
  const std::uintmax_t size = fs::file_size(file, error);
  return Map{{"name", name},
             {"path", path},
             {"rel", rel},
             {"kind", sources::_kind_of(name)},
             {"bytes", error ? 0 : size}};
}

void add_entries(const Root& root, const std::string& path, List& dirs, List& files) {
  // System calls end a path at a null character, so the folder opened could differ from the one
  // checked.
  if (contains(path, '\0')) throw refused(400, "unreadable path");
  const fs::path folder = root.base / path;
  std::error_code error;
  const bool is_there = fs::exists(fs::status(folder, error));
  if (!is_there && error == std::errc::too_many_symbolic_link_levels) throw refused(400, "unreadable path");
  // Joining an absolute path would drop the base, hence the test for a leading slash. It applies
  // to an empty base too, where there is nothing to compare the folder with.
  if (path.starts_with('/') || (!root.base.empty() && !is_inside(folder, root.base))) {
    throw refused(400, "path escapes the root");
  }
  if (root.base.empty()) return;

  std::vector<std::string> names = list_names(folder);
  // Sorts without regard to case; names that differ in case alone keep their order from
  // `list_names`.
  std::ranges::stable_sort(names, {}, lower);
  for (const std::string& name : names) {
    if (!sources::is_shown(name)) continue;
    const std::string entry = path.empty() ? name : path + "/" + name;
    if (is_dir(folder / name)) {
      dirs.push_back(Map{{"name", name}, {"path", entry}});
    } else if (is_file(folder / name)) {
      files.push_back(
          file_json(folder / name, entry, root.rel + "/" + fs::path(path_text(entry)).generic_string()));
    }
  }
}

/// Sources that were uploaded without a folder lie beside the sources folder, not in it.
void add_loose_sources(const Config& cfg, const Root& root, List& files) {
  for (const sources::SourceFile& source : sources::list_sources(cfg)) {
    // The added slash makes the prefix end at a folder name, so a neighbour whose name merely
    // begins alike is not taken for part of the root. Files inside the root are left to
    // `add_entries`.
    const bool loose = below(cfg.root / source.rel, cfg.files) && !source.rel.starts_with(root.rel + "/");
    const fs::path file = cfg.root / source.rel;
    if (loose && source.in_repo.empty() && source.dir_root.empty() && is_file(file)) {
      files.push_back(file_json(file, file.filename().string(), source.rel));
    }
  }
}

}  // namespace

void FilesAPI::_browse(const fs::path& hub, const server::Query& q) {
  const Config cfg = config::load_config(hub);
  const std::string name = field_text(server::query_value(q, "root"), SOURCES);
  // Backslashes become slashes before the checks, so a leading one is refused like a leading
  // slash.
  const std::string path = replace_all(trim(server::query_value(q, "path")), "\\", "/");
  List dirs, files;
  try {
    const Root root = root_named(cfg, name);
    add_entries(root, path, dirs, files);
    // Loose files have no folder in this root, so they appear at its top only.
    if (name == SOURCES && path.empty()) add_loose_sources(cfg, root, files);
  } catch (const StatusError& error) {
    return _json(error.payload(), error.status());
  }
  _json(Map{{"dirs", std::move(dirs)}, {"files", std::move(files)}});
}

}  // namespace tarnvel::web_files
