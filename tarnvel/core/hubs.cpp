#include "tarnvel/core/hubs.h"

#include <algorithm>
#include <iostream>
#include <iterator>
#include <set>

#include "tarnvel/base/entries.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::hubs {
namespace {

/// Folders of tools and build results, which hold no hubs.
constexpr std::string_view SKIP[] = {"__pycache__", "bin",      "build", "dist",   "env", "node_modules",
                                     "obj",         "packages", "site",  "target", "venv"};
/// The most subfolders that one search looks at.
constexpr int MAX_DIRS = 4000;
constexpr std::size_t CODE_MAX = 12;
constexpr std::size_t SHORT_GUID = 8;
constexpr std::string_view SEPARATORS = "/\\:";
constexpr double GIT_TIMEOUT = 10;  // seconds

bool is_hub(const fs::path& folder) { return is_file(folder / config::CONFIG_FILENAME); }

fs::path start_folder(const std::optional<fs::path>& start) { return resolve(start.value_or(".")); }

/// The folder and everything above it, nearest first.
std::vector<fs::path> upwards(fs::path folder) {
  std::vector<fs::path> chain = {folder};
  while (folder.has_relative_path()) chain.push_back(folder = folder.parent_path());
  return chain;
}

/// Whether somebody else has left the hub where we would come across it. Says so on standard error.
bool is_planted(const fs::path& hub) {
  const auto is_open = [](const fs::path& folder) {
    std::error_code error;
    const fs::perms rights = fs::status(folder, error).permissions();
    return !error && (rights & fs::perms::others_write) != fs::perms::none;
  };
  if (!is_of_another_user(hub / config::CONFIG_FILENAME) || std::ranges::none_of(upwards(hub), is_open) ||
      !registry::guid_of(hub).empty()) {
    return false;
  }
  std::cerr << "⚠ passed over, for another user has put it where everybody may write: " + path_text(hub) +
                   " — if you trust it, name it with --hub once\n";
  return true;
}

/// In the order of the folder listing; nothing when it cannot be read.
std::vector<fs::path> searchable_subfolders(const fs::path& folder) {
  std::vector<fs::path> found;
  try {
    for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
      const std::string name = entry.path().filename().string();
      if (name.starts_with('.') || contains(SKIP, name)) continue;
      std::error_code unreadable;  // a link that leads nowhere must not hide its neighbours
      if (entry.is_directory(unreadable)) found.push_back(entry.path());
    }
  } catch (const fs::filesystem_error&) {
    return {};
  }
  return found;
}

/// The project's first hub folder near `start`: from there upwards, at each step the subfolders and theirs.
std::optional<fs::path> from_filesystem(std::string_view pid, const fs::path& start) {
  int seen = 0;
  for (const fs::path& base : upwards(start)) {
    std::vector<fs::path> to_list = searchable_subfolders(base);
    to_list.insert(to_list.begin(), base);
    for (const fs::path& folder : to_list) {
      std::vector<fs::path> children = searchable_subfolders(folder);
      std::ranges::sort(children, [](const fs::path& a, const fs::path& b) { return path_less(a, b); });
      for (const fs::path& child : children) {
        if (++seen > MAX_DIRS) return {};
        if (is_hub(child) && project_id_of(child) == pid && !is_planted(child)) return child;
      }
    }
  }
  return {};
}

/// The folders of the project's registered hubs.
std::vector<fs::path> from_registry(std::string_view pid) {
  std::vector<fs::path> hits;
  for (const auto& [guid, entry] : registry::list_hubs()) {
    const fs::path folder = entry.get("path").text();
    if (project_id_of(folder) == pid) hits.push_back(folder);
  }
  return hits;
}

struct Checkout {
  fs::path main;       // the folder of the main work tree
  std::string prefix;  // from the top of the work tree to the asked folder, with a "/" at its end
};

std::optional<Checkout> checkout_around(fs::path folder) {
  while (!is_dir(folder) && folder.has_relative_path()) folder = folder.parent_path();
  const auto answer = identity::git_output(
      {"rev-parse", "--git-common-dir", "--show-toplevel", "--show-prefix"}, folder, GIT_TIMEOUT);
  if (!answer) return {};
  const std::vector<std::string_view> lines = lines_lf(*answer);
  if (lines.size() < 3) return {};
  const fs::path common = resolve(folder / lines[0]);
  // That of a submodule lies in the repository around it.
  const bool has_main = common.filename() == ".git";
  return Checkout{has_main ? common.parent_path() : resolve(lines[1]), std::string(lines[2])};
}

/// Whether the folder may lie in a linked work tree, where `.git` is a file. Far quicker than to ask git.
bool is_linked(const fs::path& folder) { return is_file(repository::top_folder(folder) / ".git"); }

/// The folder's place in the main work tree.
fs::path main_place(const fs::path& folder) {
  const std::optional<Checkout> checkout = checkout_around(folder);
  return checkout ? resolve(checkout->main / checkout->prefix) : folder;
}

/// The same hub in the main work tree. In a linked one lies a copy, on the branch of somebody's work.
fs::path own_hub(const fs::path& hub, std::string_view pid) {
  const fs::path own = main_place(hub);
  return is_hub(own) && project_id_of(own) == pid ? own : hub;
}

/// The hubs that a person at `start` can mean.
std::set<fs::path> choose(const std::set<fs::path>& hubs, std::string_view pid, const fs::path& start) {
  std::set<fs::path> own, nearby;
  for (const fs::path& hub : hubs) own.insert(own_hub(hub, pid));
  if (const auto top = own.size() > 1 ? main_checkout(start) : std::nullopt) {
    std::ranges::copy_if(own, std::inserter(nearby, nearby.end()),
                         [&](const fs::path& hub) { return is_inside(hub, *top); });
  }
  return nearby.size() == 1 ? nearby : own;
}

/// Whether a line of `project: {id: shop, …}` gives that id.
bool names_id(std::string_view line, std::string_view pid) {
  constexpr std::string_view KEY = "id:", BEFORE = " \t{,", AFTER = ",}#";
  for (std::size_t at = line.find(KEY); at != line.npos; at = line.find(KEY, at + 1)) {
    if (at == 0 || BEFORE.find(line[at - 1]) == BEFORE.npos) continue;
    std::string_view id = line.substr(at + KEY.size());
    id = trim(id.substr(0, id.find_first_of(AFTER)));
    const bool quoted = id.size() > 1 && id.front() == id.back() && (id[0] == '\'' || id[0] == '"');
    if (trim(quoted ? id.substr(1, id.size() - 2) : id) == pid) return true;
  }
  return false;
}

/// Whether a configuration that is no YAML belongs to the project, in either version when git has merged two.
bool declares(std::string_view text, std::string_view pid) {
  constexpr std::string_view NO_KEY = "#<=>|";
  bool in_project = false;
  for (const std::string_view line : lines_any(text)) {
    if (line.empty() || NO_KEY.find(line[0]) != NO_KEY.npos) continue;
    if (line[0] != ' ') in_project = line.starts_with("project:");
    if (in_project && names_id(line, pid)) return true;
  }
  return false;
}

/// Whether its configuration is the project's and no YAML.
bool is_unreadable(const fs::path& hub, std::string_view pid) {
  try {
    const std::string text = read_bytes(hub / config::CONFIG_FILENAME);
    if (!declares(text, pid)) return false;
    yaml_load(decode_strict(text));
    return false;
  } catch (const OsError&) {
    return false;
  } catch (const Error&) {
    return true;
  }
}

std::string no_hub_message(std::string_view pid, const fs::path& start) {
  std::set<std::string> known;
  for (const auto& [guid, entry] : registry::list_hubs()) {
    std::optional<std::string> id = project_id_of(entry.get("path").text());
    if (id && !id->empty()) known.insert(*std::move(id));
  }
  const std::string hint = known.empty() ? "no hubs are registered on this machine yet"
                                         : "registered projects: " + join({known.begin(), known.end()}, ", ");
  return "no hub found for project " + literal(pid) + ", searched the registry and the tree around " +
         start.string() + " -- " + hint + ". Use --hub PATH once and it will be remembered.";
}

std::string ambiguous_message(std::string_view pid, const std::vector<fs::path>& hits) {
  std::string text =
      "project " + literal(pid) + " is ambiguous -- " + std::to_string(hits.size()) + " hubs declare it:";
  for (const fs::path& hit : hits) text += "\n  " + hit.string();
  return text + "\nPass --hub PATH to say which one.";
}

std::string_view short_guid(std::string_view guid) { return first(trim(guid), SHORT_GUID); }

/// Guids come from outside: one that could lead to another folder names none.
bool is_folder_name(std::string_view guid) { return is_plain_name(guid, Style::WINDOWS); }

}  // namespace

std::optional<std::string> project_id_of(const fs::path& hub) {
  try {
    const Value document = yaml_load(read_text(hub / config::CONFIG_FILENAME));
    const Value& id = document.get("project").get("id");
    if (!truthy(id)) return {};
    return std::string(trim(text_form(id)));
  } catch (const Error&) {
    return {};
  }
}

std::optional<fs::path> nearest_hub(const std::optional<fs::path>& start) {
  for (const fs::path& folder : upwards(start_folder(start))) {
    if (is_hub(folder) && !is_planted(folder)) return folder;
  }
  return {};
}

fs::path resolve_project(std::string_view pid, const std::optional<fs::path>& start) {
  pid = trim(pid);
  if (pid.empty()) throw ExitRequest("--project needs a project id (e.g. --project vantor)");
  const fs::path from = start_folder(start);
  // The agent of a cloud job may stand in the code, and that in a person's clone.
  if (registry::is_runners()) {
    if (const std::vector<fs::path> own = from_registry(pid); !own.empty()) return own.front();
  }
  for (const fs::path& folder : upwards(from)) {
    if (is_hub(folder) && project_id_of(folder) == pid && !is_planted(folder)) return folder;
  }

  const std::vector<fs::path> hits = from_registry(pid);
  std::set<fs::path> distinct;
  for (const fs::path& hit : hits) distinct.insert(resolve(hit));
  if (distinct.size() > 1) distinct = choose(distinct, pid, from);
  if (distinct.size() > 1) throw ExitRequest(ambiguous_message(pid, hits));
  if (!hits.empty()) return *distinct.begin();

  const std::optional<fs::path> found = from_filesystem(pid, from);
  if (!found) throw ExitRequest(no_hub_message(pid, from));
  const fs::path hub = own_hub(resolve(*found), pid);
  try {
    registry::register_hub(hub);
  } catch (const OsError&) {
    // The next call searches again.
  }
  return hub;
}

std::optional<fs::path> unreadable_hub(std::string_view pid, const std::optional<fs::path>& start) {
  pid = trim(pid);
  if (registry::is_runners()) {
    for (const auto& [guid, entry] : registry::list_hubs()) {
      if (is_unreadable(entry.get("path").text(), pid)) return entry.get("path").text();
    }
    return {};
  }
  for (const fs::path& folder : upwards(start_folder(start))) {
    std::vector<fs::path> near = searchable_subfolders(folder);
    near.insert(near.begin(), folder);
    std::erase_if(near, [](const fs::path& hub) { return !is_hub(hub); });
    const auto readable =
        std::ranges::find_if(near, [&](const fs::path& hub) { return project_id_of(hub) == pid; });
    if (readable != near.end()) {
      // Who stands in a copy means that one; beside a copy the hub itself is meant.
      const fs::path hub = *readable == folder || !is_linked(folder) ? *readable : main_place(*readable);
      if (is_unreadable(hub, pid)) return hub;
      if (*readable == folder || !registry::guid_of(hub).empty()) return {};
      break;  // a registered one comes before what merely lies nearby
    }
    const auto found =
        std::ranges::find_if(near, [&](const fs::path& hub) { return is_unreadable(hub, pid); });
    if (found != near.end()) return *found;
  }
  for (const auto& [guid, entry] : registry::list_hubs()) {
    const fs::path hub = entry.get("path").text();
    if (is_unreadable(hub, pid)) return hub;
  }
  return {};
}

std::vector<fs::path> hubs_below(const fs::path& repository) {
  const std::string files =
      identity::git_output({"--no-literal-pathspecs", "ls-files", "-z", "--cached", "--others",
                            "--exclude-standard", "--", "*" + std::string(config::CONFIG_FILENAME)},
                           repository, GIT_TIMEOUT)
          .value_or("");
  std::vector<fs::path> hubs;
  for (const std::string_view file : split(files, std::string_view("\0", 1))) {
    if (file.ends_with("/" + std::string(config::CONFIG_FILENAME))) {
      hubs.push_back(fs::path(file).parent_path());
    }
  }
  const auto depth = [](const fs::path& hub) { return std::distance(hub.begin(), hub.end()); };
  std::ranges::stable_sort(hubs, {}, depth);
  const auto deeper = [&](const fs::path& hub) { return depth(hub) > depth(hubs[0]); };
  hubs.erase(std::ranges::find_if(hubs, deeper), hubs.end());
  for (fs::path& hub : hubs) hub = repository / hub;
  return hubs;
}

std::optional<fs::path> main_checkout(const fs::path& path) {
  const std::optional<Checkout> checkout = checkout_around(path);
  return checkout ? std::optional(checkout->main) : std::nullopt;
}

std::vector<fs::path> retire_other_listings(std::string_view pid, const fs::path& dest,
                                            const std::function<bool(const fs::path&)>& may_go) {
  const fs::path kept = resolve(dest);
  std::vector<fs::path> removed;
  for (const auto& [guid, entry] : registry::list_hubs()) {
    const fs::path folder = entry.get("path").text();
    if (resolve(folder) == kept || project_id_of(folder) != pid || (may_go && !may_go(folder))) continue;
    registry::unregister(guid);
    removed.push_back(folder);
  }
  return removed;
}

std::string clone_folder_name(const config::Config& cfg, std::string_view guid) {
  std::string_view raw = trim(cfg.project_code);
  if (raw.empty()) raw = cfg.project_id;
  std::string code = upper(raw);
  std::erase_if(code, [](char c) { return !is_ascii_letter(c) && !is_ascii_digit(c); });
  code.resize(std::min(code.size(), CODE_MAX));
  if (code.empty()) code = "HUB";

  std::string name(trim(guid));
  std::erase_if(name, [](char c) { return SEPARATORS.find(c) != std::string_view::npos; });
  return code + "-" + std::string(short_guid(name));
}

bool folder_matches_guid(std::string_view name, std::string_view guid) {
  guid = trim(guid);
  if (!is_folder_name(guid)) return false;
  const std::string ending = "-" + std::string(short_guid(guid));
  return name == guid || (name.size() > ending.size() && name.ends_with(ending));
}

std::optional<fs::path> find_working_copy_folder(const fs::path& root, std::string_view guid) {
  if (!is_folder_name(trim(guid))) return {};
  const fs::path direct = root / guid;
  if (is_hub(direct)) return direct;
  for (const std::string& name : list_names(root)) {
    if (folder_matches_guid(name, guid) && is_hub(root / name)) return root / name;
  }
  return {};
}

std::pair<fs::path, std::string> rename_to_readable(const fs::path& dest, const config::Config& cfg,
                                                    std::string_view guid) {
  const fs::path folder = path_text(dest);
  const fs::path target = folder.parent_path() / clone_folder_name(cfg, guid);
  if (!path_less(folder, target) && !path_less(target, folder)) return {dest, ""};

  const std::string kept = "kept " + folder.filename().string() + " — ";
  if (tarnvel::exists(target)) return {dest, kept + target.string() + " already exists"};
  const std::error_code error = rename_entry(folder, target);
  if (error) {
    return {dest, kept + "could not rename to " + target.filename().string() + " (" + error.message() + ")"};
  }
  return {target, "→ " + target.string() + " (the readable folder: <CODE>-<guid8>)"};
}

}  // namespace tarnvel::hubs
