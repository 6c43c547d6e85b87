#include "tarnvel/site.h"

#include <algorithm>
#include <unordered_map>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/render/common.h"
#include "tarnvel/site_programs.h"

namespace tarnvel::site {
namespace {

using cards::CardRecord;
using config::Config;

constexpr char CHART_JS[] = "chart.min.js";
constexpr char TOKENS_CSS[] = "tokens.css";
constexpr std::array<const char*, 2> PAGE_SCRIPTS = {"daily-efficiency.js", "review.js"};
/// So many ports are tried for a served site.
constexpr int PORTS = 100;
/// Seconds that MkDocs has to clean up.
constexpr double GRACE = 5;

constexpr char ASSETS_IGNORED[] =
    "/.gitignore\n/skin/\n/chart.min.js\n/daily-efficiency.js\n/review.js\n/tokens.css\n";

/// Where a file that the pages load was installed.
fs::path packaged(const fs::path& name) {
  const fs::path file = data_folder() / (name == TOKENS_CSS ? "ui" : "site") / name;
  // In the source tree the library lies where the system's package put it.
  return name == CHART_JS && !is_file(file) ? TARNVEL_CHART_JS : file;
}

/// The theme prints titles as they are, also into attributes.
Value nav_entry(std::string_view title, Value target) {
  Map entry;
  entry.set(escape_attribute(collapse(title)), std::move(target));
  return entry;
}

void add_page(List& nav, const Config& cfg, std::string_view title, const std::string& page) {
  if (is_file(cfg.cards / page)) nav.push_back(nav_entry(title, page));
}

void add_group(List& nav, std::string_view title, List entries) {
  if (!entries.empty()) nav.push_back(nav_entry(title, std::move(entries)));
}

/// The entries of one section, in which each of its cards stands once.
class SectionNav {
 public:
  SectionNav(const Config& cfg, const cards::SectionCards& section) : cfg_(cfg), section_(section) {
    for (const CardRecord& card : section.cards) unplaced_[card.key].push_back(&card);
  }

  List build() {
    List nav;
    add_page(nav, cfg_, "Dashboard", section_.section + "/_dashboard.md");
    add_page(nav, cfg_, "Tracker", section_.section + "/" + std::string(config::TRACKER_FILENAME));
    const auto tree = hierarchy::build_section(cfg_, section_.section, section_.cards);
    std::unordered_map<std::string_view, const hierarchy::StoryEntry*> stories;
    for (const hierarchy::StoryEntry& story : tree.stories) stories[story.id] = &story;

    // With a single tier each node is an epic and a story at once.
    if (cfg_.hierarchy.size() != 1) {
      for (const hierarchy::EpicEntry& epic : tree.epics) {
        List entries;
        add_card(entries, epic.key);
        for (const std::string& id : epic.stories) add_story(entries, *stories.extract(id).mapped());
        add_group(nav, epic.title, std::move(entries));
      }
    }
    for (const hierarchy::StoryEntry& story : tree.stories) {
      if (stories.contains(story.id)) add_story(nav, story);
    }
    for (const CardRecord& card : section_.cards) add_card(nav, card.key);
    return nav;
  }

 private:
  void add_story(List& nav, const hierarchy::StoryEntry& story) {
    List entries;
    for (const std::string& key : story.keys) add_card(entries, key);
    add_group(nav, story.title, std::move(entries));
  }

  /// The next card with that key, if one is left.
  void add_card(List& nav, const std::string& key) {
    auto& left = unplaced_.at(key);
    if (left.empty()) return;
    const CardRecord& card = *left.front();
    left.erase(left.begin());
    nav.push_back(
        nav_entry(card.task.empty() ? key : key + " · " + card.task, shown_path(card.path, cfg_.cards)));
  }

  const Config& cfg_;
  const cards::SectionCards& section_;
  std::unordered_map<std::string_view, common::Cards> unplaced_;
};

/// Python takes what lies in its working folder for its own libraries.
fs::path harmless_folder() { return data_folder() / "python"; }

std::vector<std::string> mkdocs_program() {
  if (const auto mkdocs = which("mkdocs")) return {mkdocs->string()};
  if (run({"python3", "-c", "import mkdocs"}, {.cwd = harmless_folder()}).ok())
    return {"python3", "-m", "mkdocs"};
  throw RuntimeError("MkDocs is not installed — install mkdocs and mkdocs-material, then run this again");
}

Environment mkdocs_environment(const fs::path& hub, const SiteOptions& options) {
  Environment variables = environment();
  const std::string others = env("PYTHONPATH");
  variables["PYTHONPATH"] = harmless_folder().string() + (others.empty() ? "" : PATH_SEPARATOR + others);
  variables[HUB_ENV] = path_text(resolve(hub));
  variables["PYTHONDONTWRITEBYTECODE"] = "1";
  variables["TARNVEL_ENGINE"] = own_program().string();
  if (!options.board_url.empty()) variables[BOARD_URL_ENV] = options.board_url;
  if (!options.stamp.empty()) variables[STAMP_ENV] = options.stamp;
  if (options.shell && env(SKIN_ENV).empty()) variables[SKIN_ENV] = SKIN_SHELL;
  return variables;
}

bool says(std::string_view line, std::string_view words) { return line.find(words) != line.npos; }

/// Whether the line only tells of progress, and its text. MkDocs colours its words for a terminal, whoever
/// reads them.
std::pair<bool, std::string> progress_and_text(std::string_view line) {
  static const Pattern COLOUR("\x1B\\[[0-9;]*m"), LEVEL("^[A-Z]+ +-  ");
  const auto nothing = [](const auto&) { return ""; };
  const std::string plain = COLOUR.replace(line, nothing);
  // Older releases do not know a setting of our `mkdocs.yml` that newer ones need; and after an error it is
  // no news that the build was aborted.
  const bool idle = plain.starts_with("INFO ") || says(plain, "Config value 'validation': Unrecognised") ||
                    plain.starts_with("Aborted with a BuildError");
  return {idle, std::string(trim_right(LEVEL.replace(plain, nothing)))};
}

}  // namespace

Value hierarchy_nav(const Config& cfg) {
  List nav;
  add_page(nav, cfg, "Progress", "index.md");
  if (!common::is_checklist(cfg)) {
    add_page(nav, cfg, "Efficiency", "efficiency.md");
    add_page(nav, cfg, "Daily efficiency", "daily-efficiency.md");
  }
  if (cfg.flow_metrics) add_page(nav, cfg, "Flow intelligence", "flow.md");
  add_page(nav, cfg, "Roadmap", "roadmap.md");
  add_page(nav, cfg, "How the cards work", "about.md");
  for (const cards::SectionCards& section : cards::collect(cfg)) {
    add_group(nav, cfg.section_title_or_display_name(section.section), SectionNav(cfg, section).build());
  }
  return nav;
}

std::string back_link_md(std::string_view url, std::string_view stamp) {
  const std::string built = stamp.empty() ? "" : " · <small>built " + escape_html(stamp) + "</small>";
  return R"(<p><a class="tarnvel-board" href=")" + escape_html(url) + "\">⬅ Board</a>" + built + "</p>\n\n";
}

std::string stamp() { return format_time(to_local(wall_now()), "%Y-%m-%d %H:%M"); }

SiteCommand site_command(const fs::path& hub, std::string_view mode, const SiteOptions& options) {
  if (!is_file(hub / "mkdocs.yml")) throw RuntimeError("this hub has no mkdocs.yml");
  const int port = options.port > 0 ? options.port : config::load_config(hub).port;
  const std::string address = "127.0.0.1:" + std::to_string(port);
  SiteCommand command{mkdocs_program(), {}};
  const fs::path settings = site_programs::settings_file(hub);
  // Never `--strict`: older releases warn about settings that newer ones need.
  if (mode == "serve") {
    command.argv.insert(command.argv.end(), {"serve", "-f", settings.string(), "-a", address});
  } else {
    command.argv.insert(command.argv.end(), {"build", "-q", "-f", settings.string()});
  }
  // What a person has agreed to may look for its files from the hub.
  command.options.cwd = is_inside(settings, hub) ? hub : harmless_folder();
  command.options.env = mkdocs_environment(hub, options);
  return command;
}

std::pair<bool, std::string> build_site(const fs::path& hub, const SiteOptions& options) {
  const SiteCommand command = site_command(hub, "build", options);
  const RunResult result = run(command.argv, command.options);
  return {result.ok(), decode_lossy(result.out + result.err + result.error)};
}

/// MkDocs takes its port only after the first build: until then the lock keeps our other sites off it.
struct ServedSite::Port {
  explicit Port(int port) : number(port), lock(file_of(port, ".lock"), 0) { HttpServer(port, {}); }

  static fs::path file_of(int port, std::string_view ending) {
    return registry::registry_folder() / ("site-" + std::to_string(port) + std::string(ending));
  }

  /// The hub's own from earlier days, if it can be had: tabs and bookmarks outlast the server, and those of
  /// another hub must not find this one.
  static std::unique_ptr<Port> free_for(const fs::path& hub, int first) {
    private_folder(registry::registry_folder());
    const std::string name = path_text(resolve(hub));
    for (const bool even_anothers : {false, true}) {
      for (int port = first; port < first + PORTS; ++port) {
        const fs::path owner = file_of(port, ".hub");
        if (!even_anothers && is_file(owner) && read_bytes(owner) != name) continue;
        try {
          auto found = std::make_unique<Port>(port);
          write_private(owner, name);
          return found;
        } catch (const OsError&) {
          // taken
        }
      }
    }
    throw OsError("no port from " + std::to_string(first) + " on is free for the dashboard site");
  }

  const int number;
  const FileLock lock;
};

ServedSite::ServedSite(const fs::path& hub, SiteOptions options) {
  const int wanted = config::load_config(hub).port;
  port_ = Port::free_for(hub, wanted);
  options.port = port_->number;
  url_ = "http://127.0.0.1:" + std::to_string(port_->number) + "/";
  if (port_->number != wanted) note_ = " (port " + std::to_string(wanted) + " is taken)";
  SiteCommand command = site_command(hub, "serve", options);
  command.options.env->insert_or_assign(ATTENDED_ENV, "1");
  mkdocs_ = std::make_unique<Child>(command.argv, command.options, true);
}

ServedSite::~ServedSite() { end(); }

std::optional<std::string> ServedSite::read_line() {
  while (const std::optional<std::string> raw = mkdocs_->read_line()) {
    const auto [progress, line] = progress_and_text(*raw);
    if (progress && says(line, "Serving on http")) {
      served_.set();
      return "✔ dashboard site on " + url_ + note_;
    }
    // Messages may go on with indented lines: one lists every page that is not in the menu.
    in_progress_line_ = progress || (in_progress_line_ && line.starts_with(' '));
    if (!in_progress_line_ && !line.empty()) return line;
  }
  port_.reset();
  return std::nullopt;
}

int ServedSite::end() {
  mkdocs_->close_input();
  if (const std::optional<int> status = mkdocs_->wait(GRACE)) return *status;
  mkdocs_->end_tree();
  return mkdocs_->wait().value_or(1);
}

std::vector<std::string> install_assets(const fs::path& docs_dir) {
  const fs::path to = docs_dir / "assets";
  make_folders(to);
  if (!tarnvel::exists(to / ".gitignore")) write_own(to / ".gitignore", ASSETS_IGNORED);
  for (const char* name : {CHART_JS, TOKENS_CSS}) copy_changed(packaged(name), to / name);
  std::vector<std::string> loaded;
  for (const std::string script : PAGE_SCRIPTS) {
    copy_changed(packaged(script), to / script);
    loaded.push_back("assets/" + script);
  }
  return loaded;
}

bool is_asset(const fs::path& file) {
  const fs::path ours = packaged(file.filename());
  return is_file(ours) && is_file(file) && read_bytes(ours) == read_bytes(file);
}

bool is_own_site(const fs::path& site_dir) { return is_file(site_dir / "assets" / PAGE_SCRIPTS[0]); }

void require_own_site(const fs::path& site_dir) {
  const auto is_shown = [](const std::string& name) { return !name.starts_with('.'); };
  if (is_own_site(site_dir) || std::ranges::none_of(list_names(site_dir), is_shown)) return;
  throw RuntimeError("the dashboard site would replace what lies in " + path_text(site_dir) +
                     ", and that is no such site: move it, or name another `site_dir` in mkdocs.yml");
}

void copy_changed(const fs::path& source, const fs::path& target) {
  const std::string bytes = read_bytes(source);
  if (!is_file(target) || read_bytes(target) != bytes) write_own(target, bytes, Flush::NO);
}

}  // namespace tarnvel::site
