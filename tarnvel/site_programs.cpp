#include "tarnvel/site_programs.h"

#include <algorithm>
#include <array>
#include <set>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/scaffold.h"

namespace tarnvel::site_programs {
namespace {

constexpr std::string_view SETTINGS = "mkdocs.yml", HOOK = "tools/tarnvel_hook.py";
constexpr std::string_view PAGES = "cards", SITE = "site";
/// Others print their settings into scripts, or load some from the internet.
constexpr std::string_view THEME = "material";

/// Settings that run, load and overwrite nothing as long as they are plain text.
constexpr std::array<std::string_view, 19> HARMLESS = {
    "site_name", "site_description", "site_author", "site_url",
    "repo_url",  "repo_name",        "edit_uri",    "copyright",
    "docs_dir",  "site_dir",         "dev_addr",    "theme",
    "hooks",     "plugins",          "extra",       "markdown_extensions",
    "nav",       "validation",       "strict"};
/// They are escaped before the theme prints them.
constexpr std::array<std::string_view, 2> ESCAPED = {"site_name", "site_description"};
/// Of the markdown extensions those that read no other files.
constexpr std::array<std::string_view, 16> EXTENSIONS = {
    "abbr",        "admonition", "attr_list",    "codehilite", "def_list", "extra",
    "fenced_code", "footnotes",  "legacy_attrs", "md_in_html", "meta",     "nl2br",
    "sane_lists",  "smarty",     "tables",       "toc"};
constexpr std::array<std::string_view, 15> PYMDOWNX = {
    "arithmatex", "betterem", "caret",        "details",   "extra",       "highlight", "inlinehilite", "keys",
    "magiclink",  "mark",     "smartsymbols", "striphtml", "superfences", "tasklist",  "tilde"};

/// The theme prints most settings as they are: nothing that a browser would take for more than text.
bool is_plain_text(std::string_view text) {
  static const Pattern ACTIVE(R"([<>"\x00-\x1F\x7F]|&#?\w+;|^ *(javascript|vbscript|data):)",
                              Pattern::CASELESS);
  return !ACTIVE.contains(text);
}

bool is_plain(const Value& value) {
  return is_plain_text(value.text()) &&
         std::ranges::all_of(value.list(), [](const Value& item) { return is_plain(item); }) &&
         std::ranges::all_of(value.map(), [](const auto& entry) {
           return is_plain_text(entry.first) && is_plain(entry.second);
         });
}

/// Of plugins or extensions, which stand in a list or a map, some with settings of their own.
std::vector<std::string> names_in(const Value& value) {
  std::vector<std::string> names;
  for (const auto& [name, settings] : value.map()) names.push_back(name);
  for (const Value& item : value.list()) {
    if (item.is_map())
      std::ranges::move(names_in(item), std::back_inserter(names));
    else
      names.push_back(text_form(item));
  }
  return names;
}

bool is_known_extension(std::string_view name) {
  constexpr std::string_view FAMILY = "pymdownx.";
  return name.starts_with(FAMILY) ? contains(PYMDOWNX, name.substr(FAMILY.size()))
                                  : contains(EXTENSIONS, name);
}

/// Whether a hub with these settings runs nothing but us, and looks like one that we have made.
bool runs_only_us(const fs::path& hub, const Map& settings) {
  const auto plain = [](const auto& entry) {
    return contains(ESCAPED, entry.first) || (contains(HARMLESS, entry.first) && is_plain(entry.second));
  };
  const std::vector<std::string> plugins = names_in(settings.get("plugins"));
  const std::vector<std::string> extensions = names_in(settings.get("markdown_extensions"));
  const std::vector<std::string> extra = names_in(settings.get("extra"));
  return std::ranges::all_of(settings, plain) && settings.get("docs_dir").text() == PAGES &&
         field_text(settings.get("site_dir"), SITE) == SITE &&
         settings.get("theme").get("name").text() == THEME &&
         !settings.get("theme").map().has("custom_dir") &&
         std::ranges::all_of(plugins, [](const std::string& name) { return name == "search"; }) &&
         std::ranges::all_of(extensions, is_known_extension) &&
         std::ranges::all_of(extra, [](const std::string& name) { return name.starts_with("tarnvel_"); }) &&
         settings.get("hooks") == Value(List{HOOK}) && scaffold::is_own_hook(hub / HOOK);
}

/// What to look through for the names of files: also settings with tags, by which Python makes objects.
Value readable(const std::string& text) {
  static const Pattern TAG(R"(![\w!:./-]+)");
  try {
    return yaml_load(TAG.replace(text, [](const auto&) { return ""; }));
  } catch (const ValueError&) {
    return text;
  }
}

/// The files of the hub that could run: its settings, what they name, and the Python beside it.
class ProgramFiles {
 public:
  explicit ProgramFiles(const fs::path& hub) : hub_(hub) {
    add_python(hub);
    // Settings can take in those of another file.
    std::set<fs::path> read;
    for (fs::path file = hub / SETTINGS; is_file(file) && read.insert(file).second;) {
      add(file);
      const Value settings = readable(read_text(file, {.lossy = true}));
      add_named(settings);
      file = normalized(file.parent_path() / settings.get("INHERIT").text());
    }
  }

  std::vector<std::string> names() const { return {names_.begin(), names_.end()}; }

  std::string digest() const {
    std::string all = path_text(hub_);
    for (const std::string& name : names_) {
      std::string bytes;
      try {
        bytes = read_bytes(hub_ / name);
      } catch (const OsError&) {
        // What cannot be read cannot run.
      }
      all += '\0' + name + '\0' + sha256_hex(bytes);
    }
    return sha256_hex(all);
  }

 private:
  void add(const fs::path& file) { names_.insert(relative_path(file, hub_)); }

  void add_python(const fs::path& folder) {
    for (const std::string& name : list_names(folder)) {
      const fs::path path = folder / name;
      if (contains(std::array<std::string_view, 4>{".py", ".pyc", ".pyd", ".so"}, suffix(name))) {
        add(path);
      } else if (folder != hub_ && holds_programs(path) && is_dir(path) && !is_link(path)) {
        add_python(path);  // the hub's own folder may hold all code of the project
      }
    }
  }

  void add_named(const Value& value) {
    add_named(value.text());
    for (const Value& item : value.list()) add_named(item);
    for (const auto& [name, entry] : value.map()) {
      add_named(name);
      add_named(entry);
    }
  }

  void add_named(const std::string& name) {
    if (name.empty() || name.find('\0') != name.npos) return;
    for (const fs::path& folder : {hub_, hub_ / PAGES}) {
      const fs::path path = normalized(folder / name);
      if (is_file(path) && suffix(name) != ".md") {
        add(path);
        if (suffix(name) == ".py") add_python(path.parent_path());
      } else if (is_dir(path) && holds_programs(path)) {
        add_all_below(path);
      }
    }
  }

  /// Pages change every day, and are no programs.
  bool holds_programs(const fs::path& folder) const {
    const std::string place = below(folder, hub_).value_or("");
    return !place.empty() &&
           !contains(std::array{PAGES, SITE, std::string_view("docs"), std::string_view(".git")},
                     std::string_view(place).substr(0, place.find('/')));
  }

  void add_all_below(const fs::path& folder) {
    std::error_code error;
    for (fs::recursive_directory_iterator file(folder, error), end; !error && file != end;
         file.increment(error)) {
      if (is_file(file->path())) add(file->path());
    }
  }

  const fs::path hub_;
  std::set<std::string> names_;
};

/// What we have checked is what MkDocs reads, and the hook is our own file: whatever stands beside the hub's
/// could be taken for a part of it.
fs::path write_checked(const fs::path& hub, Map settings) {
  repository::require_inside(hub, hub / SITE);  // MkDocs empties it
  settings.set("docs_dir", path_text(hub / PAGES));
  settings.set("site_dir", path_text(hub / SITE));
  settings.set("hooks", List{path_text(resolve(data_folder() / "python/tarnvel/hook.py"))});
  const fs::path folder = registry::registry_folder();
  private_folder(folder);
  const fs::path file = folder / ("site-" + sha256_hex(path_text(hub)).substr(0, 16) + ".yml");
  write_if_changed(file, json_pretty(settings));
  return file;
}

fs::path agreements() { return registry::registry_folder() / "site-programs"; }

std::string agreed_digests() { return is_file(agreements()) ? read_text(agreements(), {.lossy = true}) : ""; }

}  // namespace

NotAgreed::NotAgreed(std::vector<std::string> files, std::string digest)
    : RuntimeError(
          "the dashboard site of this hub would run programs that came with it (" + join(files, ", ") +
          "). A person has to agree first: press \"Dashboards\" on the board, or build the site in a "
          "terminal"),
      files_(std::move(files)),
      digest_(std::move(digest)) {}

fs::path settings_file(const fs::path& given) {
  const fs::path hub = resolve(given);
  const std::string text = read_text(hub / SETTINGS, {.lossy = true});
  try {
    const Value settings = yaml_load(text);
    if (runs_only_us(hub, settings.map())) return write_checked(hub, settings.map());
  } catch (const ParseError&) {
    // Python's tags, for one, are none of ours.
  }
  if (env_flag(AGREED_ENV)) return hub / SETTINGS;
  const ProgramFiles files(hub);
  const std::string digest = files.digest();
  if (!contains(lines_any(agreed_digests()), digest)) throw NotAgreed(files.names(), digest);
  return hub / SETTINGS;
}

void agree(std::string_view digest) {
  private_folder(registry::registry_folder());
  write_private(agreements(), agreed_digests() + std::string(digest) + "\n");
}

}  // namespace tarnvel::site_programs
