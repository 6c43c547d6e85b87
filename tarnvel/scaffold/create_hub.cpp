/*
 * Creates a hub in three stages: checks that may refuse, the writing of its files, and a setup
 * whose failures are only reported. create_hub works on its own copy of the answers, which the
 * pack and the search for code complete before the configuration is rendered from them. One NewHub
 * travels through the stages and collects what was written, moved aside or failed. Later, when a
 * hub's statuses change, the retelling functions bring the line about them in the cards page up to
 * date, using the same replacement that creation uses.
 */
#include <algorithm>
#include <optional>

#include "tarnvel/base/console.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/section_list.h"
#include "tarnvel/core/sources.h"
#include "tarnvel/playbooks.h"
#include "tarnvel/scaffold.h"
#include "tarnvel/scaffold/texts.h"

namespace tarnvel::scaffold {

namespace {

constexpr double GIT_TIMEOUT = 60;  // seconds
// Both paths serve twice: write_files writes there, and retell_lifecycle and holds_code recognise
// the files by them later.
constexpr char ABOUT[] = "cards/about.md", HOOK[] = "tools/tarnvel_hook.py";

// OWNER leads to write_private and is used for the file with credentials.
enum class Readers { ALL, OWNER };

/// Below other lines a byte-order mark would belong to the first word.
std::string bytes_without_mark(const fs::path& file) {
  std::string bytes = read_bytes(file);
  // The mark takes three bytes in UTF-8.
  if (bytes.starts_with("\uFEFF")) bytes.erase(0, 3);
  return bytes;
}

/// Writes files of the new hub and remembers them in `result`.
class Writer {
 public:
  Writer(const fs::path& hub, NewHub& result) : hub_(hub), result_(result) {}

  void write(const fs::path& rel, const std::string& text, Readers readers = Readers::ALL) {
    const fs::path file = hub_ / rel;
    // A file whose whole content recurs in the new text loses nothing and is simply overwritten.
    // That covers an empty file, and a `.gitignore` whose old lines gitignore_text has taken over.
    // Anything else is moved aside first.
    if (is_file(file) && text.find(bytes_without_mark(file)) == std::string::npos) keep(rel);
    make_folders(file.parent_path());
    // A link has to go before the writing, or the text would land in the file it points to.
    if (is_link(file)) remove_tree(file);
    readers == Readers::OWNER ? write_private(file, text) : write_text(file, text);
    // Noted only after the writing has succeeded, with the separators of the platform.
    result_.created.push_back(fs::path(rel).make_preferred().string());
  }

  /// Reports the file that was written first as the last one.
  void list_first_last() { std::ranges::rotate(result_.created, result_.created.begin() + 1); }

 private:
  /// People's own file gives way, but no word is lost.
  void keep(const fs::path& rel) {
    // The first file in the way chooses the folder, and later ones join it through
    // `result_.replaced`. If `replaced` and `replaced-2` exist from earlier, it becomes
    // `replaced-3`.
    if (result_.replaced.empty()) {
      fs::path folder = hub_ / "replaced";
      for (int n = 2; tarnvel::exists(folder); ++n) folder = hub_ / ("replaced-" + std::to_string(n));
      result_.replaced = folder.string();
    }
    // The path below the hub is kept, so files of the same name from different folders do not
    // collide: `cards/about.md` goes to `replaced/cards/about.md`.
    const fs::path kept = result_.replaced / rel;
    make_folders(kept.parent_path());
    const std::error_code failed = rename_entry(hub_ / rel, kept);
    // Has to throw: write would otherwise go on and overwrite the file that could not be moved.
    if (failed) throw_os_error(failed.value(), kept.string());
  }

  fs::path hub_;
  // Must outlive the writer. write_files takes the writer by value, and the copy still fills the
  // same result.
  NewHub& result_;
};

/// Pins the chosen pack in the answers and takes over its sections.
std::optional<packs::Pack> use_pack(WizardAnswers& a) {
  const std::string_view ref = trim(a.pack);
  if (ref.empty()) return {};
  packs::Pack pack = packs::load_pack(ref);
  // Comes before the first change to the answers, so a refusal leaves them as they were.
  hub_answers::check_business(pack, a.business);
  // A pack `web` of version 3 is pinned as `web@3`.
  a.pack_pin = pack.id + "@" + std::to_string(pack.version);
  // A pack with sections replaces those of the answers altogether; one without leaves them
  // standing.
  if (!pack.sections.empty()) a.sections.clear();
  for (const packs::SectionBlueprint& section : pack.sections) {
    a.sections.push_back({section.name, section.title, section.aliases});
  }
  return pack;
}

/// Whether a file of that name is code. People keep documents, pictures and archives beside what every hub
/// has.
bool is_code(std::string_view name) {
  // Endings that do not count as code even when _kind_of answers "other" for them.
  constexpr std::string_view OTHERS[] = {".html",  ".htm",  ".epub", ".eml", ".msg", ".log",
                                         ".ini",   ".env",  ".db",   ".lnk", ".url", ".code-workspace",
                                         ".zip",   ".7z",   ".rar",  ".tar", ".gz",  ".tgz",
                                         ".mp3",   ".m4a",  ".wav",  ".mp4", ".mov", ".avi",
                                         ".tif",   ".tiff", ".heic", ".psd", ".ai",  ".fig",
                                         ".drawio"};
  const std::string ending = suffix(name), kind = sources::_kind_of(name);
  // "Minutes 3.11.2026" and "Letter to Mr. Hall" have none.
  const bool has_ending = std::ranges::any_of(ending, is_ascii_letter) && !contains(ending, ' ');
  // `.sql` counts as code whatever kind it is given.
  return has_ending && !contains(OTHERS, ending) && (kind == "other" || ending == ".sql");
}

/// Whether somebody's code lies in the folder that becomes a hub, outside repositories of its own.
bool holds_code(const fs::path& hub) {
  // With an error code instead of exceptions, a folder that does not exist yet just skips the
  // loop.
  std::error_code error;
  fs::recursive_directory_iterator entry(hub, fs::directory_options::skip_permission_denied, error);
  for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
    const std::string path = shown_path(entry->path(), hub), name = entry->path().filename().string();
    const bool is_hubs = contains(repository::HUB_PATHS, path) || path == repository::SITE || path == HOOK;
    if (is_hubs || name.starts_with('.') || repository::is_top(entry->path())) {
      // Keeps the walk out of the hub's own folders, hidden ones and nested repositories. For a
      // plain file it changes nothing, and the file is passed over.
      entry.disable_recursion_pending();
    } else if (is_code(name) && is_file(entry->path())) {
      return true;
    }
  }
  // A walk that broke off in an existing folder counts as having found code, so the folder is
  // rather listed once too often. A folder that is not there holds none.
  return error && is_dir(hub);  // nobody knows
}

/// Lists the hub's own folder as code where that is so. What shares the hub keeps them apart by this list;
/// later on nobody could tell whose a file is.
void list_code_around(const fs::path& hub, WizardAnswers& a) {
  const auto top = repository::nearest_top(hub);
  // A listed folder settles the matter only if it lies in the hub and belongs to the same
  // repository as the hub. A nested repository says nothing about the files around it.
  const bool is_listed = std::ranges::any_of(a.repos, [&](const config::CodeRepo& repo) {
    return is_dir(repo.path) && is_inside(repo.path, hub) && repository::nearest_top(repo.path) == top;
  });
  // The walk through the folder is made only when no answer settles it. The id stays empty, so the
  // configuration gets the folder's name in lower case.
  if (!is_listed && holds_code(hub)) a.repos.push_back({"", resolve(hub).string()});
}

std::string mkdocs_text(const WizardAnswers& a, bool scheduled) {
  return fill(MKDOCS_TEMPLATE,
              {{"site_name", _yaml_str(a.name + " — Implementation Cards")},
               {"site_description", _yaml_str("Tarnvel implementation-card dashboards for " + a.name)},
               {"port", std::to_string(a.port)},
               {"eff_nav", std::string(scheduled ? MKDOCS_EFF_NAV : "")},
               {"flow_nav", std::string(a.flow_metrics ? MKDOCS_FLOW_NAV : "")}},
              true);
}

/// What people kept out of git, secrets perhaps, stays out.
std::string gitignore_text(const fs::path& hub) {
  const fs::path file = hub / ".gitignore";
  const std::string old = is_file(file) && is_inside(file, hub) ? bytes_without_mark(file) : "";
  // Text that already holds the template is returned unchanged, so it does not grow when a hub is
  // made in the same folder again.
  if (old.find(GITIGNORE_TEMPLATE) != std::string::npos) return old;
  // The old lines come last because in git the last matching pattern decides. Having them whole in
  // the result also keeps Writer::write from moving the old file aside.
  return std::string(GITIGNORE_TEMPLATE) + (old.empty() ? "" : "\n" + old);
}

/// Whether the text holds nothing but names of statuses that the hub has or had, with arrows and commas
/// between.
bool tells_statuses(std::string_view text, const config::Config& before, const config::Config& now) {
  const auto is_status = [&](std::string_view name) {
    return config::find_status(now.status_table, name) || config::find_status(before.status_table, name) ||
           (now.pack && config::find_status(now.pack->statuses, name));
  };
  return std::ranges::all_of(split(replace_all(text, "→", ","), ","), is_status);
}

/// The page about the cards with the hub's own statuses in the line that tells them. What somebody has
/// written there stays.
std::string with_lifecycle(std::string_view about, const config::Config& before, const config::Config& now) {
  // The words around the bold parts are only looked at, not matched, so they survive the
  // replacement. `\r?` lets lines with Windows line ends match too.
  static const Pattern LINE(R"((?<=^Lifecycle: )\*\*(.+)\*\* \(\+ \*\*(.*)\*\*(?= when the manager\r?$))",
                            Pattern::MULTILINE);
  std::vector<std::string> lifecycle, rework;
  for (const config::StatusEntry& entry : now.status_table) {
    (entry.stage == "revise" ? rework : lifecycle).push_back(entry.name);
  }
  return LINE.replace(about, [&](const Pattern::Match& match) {
    const std::string_view line = group_text(about, match, 0);
    const bool is_ours = ABOUT_TEMPLATE.find(line) != std::string_view::npos ||
                         (tells_statuses(group_text(about, match, 1), before, now) &&
                          tells_statuses(group_text(about, match, 2), before, now));
    return is_ours ? "**" + join(lifecycle, " → ") + "** (+ **" + join(rework, ", ") + "**"
                   : std::string(line);
  });
}

void write_files(Writer files, const fs::path& hub, const WizardAnswers& a, bool scheduled) {
  const Fields name = {{"name", a.name}};
  // Rendered before the first file is written, because a missing answer throws here and must leave
  // the folder untouched.
  const std::string configuration = render_config_yaml(a, hub);
  // However far we get, the credentials are never offered to git.
  files.write(".gitignore", gitignore_text(hub));
  files.write(config::CONFIG_FILENAME, configuration);
  // Read back from the file just written, since the page about the cards needs the status table
  // that the configuration results in.
  const config::Config cfg = config::load_config(hub);
  files.write(ABOUT, with_lifecycle(fill(ABOUT_TEMPLATE, name), cfg, cfg));
  files.write("cards/roadmap.md", fill(ROADMAP_TEMPLATE, name));
  for (const config::Section& section : a.sections) {
    files.write("cards/" + section.name + "/" + std::string(config::TRACKER_FILENAME), tracker_text(section));
  }
  files.write("docs/README.md", fill(DOCS_README, name));
  if (const std::string text(trim(a.requirements_text)); !text.empty()) {
    files.write("docs/requirements-inbox.md", fill(REQUIREMENTS_INBOX, {{"name", a.name}, {"text", text}}));
  }
  if (const std::string text(trim(a.secrets_text)); !text.empty()) {
    files.write("tarnvel.secrets.env", std::string(SECRETS_HEADER) + text + "\n", Readers::OWNER);
  }
  files.write(HOOK, std::string(HOOK_TEMPLATE));
  files.write("mkdocs.yml", mkdocs_text(a, scheduled));
  // `.gitignore` had to be written first but is reported last, which puts the configuration at the
  // head of the list.
  files.list_first_last();
}

void take_in_knowledge(const fs::path& hub, const std::vector<config::KnowledgeEntry>& sources,
                       NewHub& result) {
  std::vector<std::string> paths;
  for (const config::KnowledgeEntry& source : sources) {
    if (!source.path.empty())
      (tarnvel::exists(source.path) ? paths : result.not_found).push_back(source.path);
  }
  // Missing sources are already noted by now, so they stay in the result even if taking in the
  // others throws; `ingested` is then still 0.
  if (!paths.empty()) result.ingested = static_cast<int>(sources::ingest(hub, paths).size());
}

void init_repository(const fs::path& hub) {
  const auto git = identity::_git({"init"}, hub, GIT_TIMEOUT);
  if (!git) throw OsError("git could not be started, or did not end");
  // Git's own error output becomes the message, which set_up passes on in `git_init`.
  if (git->returncode != 0) throw ProcessError(std::string(trim(decode_lossy(git->err))));
}

/// What goes wrong does not stop the making of the hub.
void set_up(const fs::path& hub, const WizardAnswers& a, NewHub& result) {
  // Each step has its own handler, so a failure in one does not keep the next from running.
  try {
    take_in_knowledge(hub, a.knowledge, result);
  } catch (const std::exception& error) {
    swallowed("taking in the knowledge sources", error);
  }
  // A hub within an existing repository gets none of its own, and `git_init` stays empty then, as
  // it does when git was not asked for.
  if (a.git_init && !playbooks::find_repo_root(hub)) {
    try {
      init_repository(hub);
      result.git_init = "initialized";
    } catch (const std::exception& error) {
      result.git_init = "failed: " + error_text(error) + " (run `git init` in " + result.hub + " manually)";
    }
  }
  try {
    for (const fs::path& skill : playbooks::install_skills(config::load_config(hub))) {
      result.skills.push_back(skill.string());
    }
  } catch (const std::exception& error) {
    result.skills_error =
        error_text(error) + " (run `tarnvel agent install --hub " + result.hub + "` manually)";
  }
  try {
    // On failure `guid` keeps its empty string, and the hub is usable without it.
    result.guid = registry::register_hub(hub);
  } catch (const std::exception& error) {
    swallowed("listing the hub on this machine", error);
  }
}

}  // namespace

Value NewHub::to_json() const {
  Map json = {{"hub", hub},
              {"hub_name", hub_name},
              {"created", created},
              {"skills", skills},
              {"skills_error", skills_error},
              {"git_init", git_init},
              {"guid", guid},
              {"pack", pack},
              {"ingested", ingested}};
  // Both keys are absent when there is nothing to tell, so readers must not count on them.
  if (!replaced.empty()) json.set("replaced", replaced);
  if (!not_found.empty()) json.set("notFound", not_found);
  return json;
}

NewHub create_hub(const fs::path& base_dir, WizardAnswers a) {
  NewHub result;
  // Id `shop` gives the folder `SHOPProject`. An empty id gets through here but is refused by
  // render_config_yaml, still before anything is written.
  result.hub_name = a.hub_name.empty() ? upper(a.id) + "Project" : a.hub_name;
  const fs::path hub = base_dir / result.hub_name;
  result.hub = hub.string();
  const fs::path config_file = hub / config::CONFIG_FILENAME;
  // The configuration file is what marks a hub; a folder with other files in it is accepted.
  if (tarnvel::exists(config_file)) throw FileExists(config_file.string() + " already exists");

  const std::optional<packs::Pack> pack = use_pack(a);
  result.pack = a.pack_pin;
  // Has to follow use_pack, which may have exchanged the sections. Each name becomes a folder
  // below `cards`.
  for (const config::Section& section : a.sections) check_section_name(section.name);
  // The files go into these folders, and through a link they would end up outside the hub.
  for (const char* folder : {"cards", "docs", "tools"}) {
    if (repository::stays_inside(hub, hub / folder)) continue;
    throw ValueError(path_text(hub / folder) + " is a link that leads out of the repository — remove it");
  }

  // Must precede write_files: the configuration is rendered from the list this may extend, and the
  // search should see only what people had there before.
  list_code_around(hub, a);
  // Without a pack the hub counts as scheduled; only a pack that says "none" turns it off.
  write_files(Writer(hub, result), hub, a, !pack || pack->scheduling != "none");
  set_up(hub, a, result);
  return result;
}

bool is_own_hook(const fs::path& file) {
  // The text has never changed. Whoever changes it has to know this one for ever.
  return is_file(file) && read_text(file, {.lossy = true}) == HOOK_TEMPLATE;
}

void retell_lifecycle(const config::Config& before, const config::Config& now) {
  const fs::path about = now.root / ABOUT;
  try {
    if (!is_file(about) || !repository::may_change(now.root, about)) return;
    // Carriage returns are kept so that writing the page back changes nothing but the one line.
    const std::string text = read_text(about, {.keep_cr = true}), told = with_lifecycle(text, before, now);
    // An unchanged page is not written again.
    if (told != text) write_text(about, told);
  } catch (const std::exception& error) {
    swallowed(path_text(about) + " may still name earlier statuses", error);
  }
}

void retell_statuses(const config::Config& before, const config::Config& now) {
  // Goes first because it does not throw; the page is then up to date even if refreshing the
  // skills fails.
  retell_lifecycle(before, now);
  playbooks::refresh_skills(before, now);
}

}  // namespace tarnvel::scaffold
