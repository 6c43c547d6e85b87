/*
 * Answers requests that come as lines of JSON by running the hooks of a MkDocs build. Control goes
 * from hooks_main through reply_to, which puts output or an error into the reply, to answer, which
 * picks the work by `do`. A pre-build writes the generated pages, changes a copy of the
 * configuration and sends back only the difference. Both hooks share one HubConfig, so pages can
 * reuse what was loaded last. The build's stamp passes from answer to page_markdown through the
 * process's environment.
 */
#include "tarnvel/site_hooks.h"

#include <algorithm>
#include <iostream>
#include <memory>
#include <optional>
#include <vector>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/content.h"
#include "tarnvel/core/links.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/engine.h"
#include "tarnvel/render/injections.h"
#include "tarnvel/site.h"
#include "tarnvel/site_programs.h"

namespace tarnvel::site_hooks {
namespace {

std::string variable(const char* name) { return std::string(trim(env(name))); }

std::string extra_setting(const Map& config, std::string_view name) {
  return folded(field_text(config.get("extra").get(name)));
}

// Where `[]` would add an empty entry, this throws: a pre-build without `docs_dir` is refused
// before anything is written.
Value& entry(Map& config, const std::string& name) {
  if (Value* found = config.find(name)) return *found;
  throw LookupError("the site's configuration has no " + name, name);
}

void add_once(Value& list, const std::string& path) {
  if (!contains(list.list(), Value(path))) list.push_back(path);
}

std::string skin_path(std::string_view name) { return std::string(site::SKIN_DIR) + "/" + std::string(name); }

void dress_theme(Map& theme) {
  theme.set("logo", skin_path("logo.png"));
  theme.set("font", false);
  if (!theme.get("palette").is_list()) return;
  // Material starts with the first palette. Stable: default, slate 1, odd, slate 2 become slate 1,
  // slate 2, default, odd, and another run changes nothing.
  std::ranges::stable_partition(theme["palette"].make_list(),
                                [](const Value& palette) { return palette.get("scheme").text() == "slate"; });
}

/// Loading the configuration, with its pack, is many times the work of rewriting a page.
class HubConfig {
 public:
  explicit HubConfig(const fs::path& hub) : hub_(hub), file_(hub / config::CONFIG_FILENAME) {}

  const config::Config& load() {
    // Dropped before anything can throw: with `text_` renewed, current would otherwise hand out
    // the old configuration for a broken file.
    cfg_.reset();
    // Read before the load: a write between the two then leaves older text here, and the next
    // current loads again instead of missing the change.
    text_ = read();
    return cfg_.emplace(config::load_config(hub_));
  }

  /// What was loaded last, while the file says the same.
  const config::Config& current() { return cfg_ && text_ && text_ == read() ? *cfg_ : load(); }

 private:
  // Two failed reads compare equal, so current also asks whether `text_` holds anything; a missing
  // file thus still ends in the error of `load_config`.
  std::optional<std::string> read() const {
    try {
      return read_bytes(file_);
    } catch (const OsError&) {
      return std::nullopt;  // `load_config` has the words for it
    }
  }

  const fs::path hub_, file_;
  std::optional<std::string> text_;
  std::optional<config::Config> cfg_;
};

void pre_build(const config::Config& cfg, Map& config) {
  // Has to come before the nav, which lists only pages that exist, among them generated ones such
  // as `a/_dashboard.md`.
  engine::build(cfg);
  if (extra_setting(config, "tarnvel_nav") == site::NAV_HIERARCHY)
    config.set("nav", site::hierarchy_nav(cfg));
  if (_skin_on(config)) {
    const fs::path docs_dir = entry(config, "docs_dir").text();
    if (repository::may_change(cfg.root, docs_dir / site::SKIN_DIR)) _apply_skin(config, docs_dir);
  }
  const std::string url = variable(site::BOARD_URL_ENV);
  if (!url.empty()) config["extra"]["tarnvel_board_url"] = url;
}

/// Of the files that MkDocs has found, those that stay out of the site.
List foreign_files(const fs::path& hub, const fs::path& docs_dir, const List& paths) {
  std::vector<fs::path> files;
  for (const Value& path : paths) files.emplace_back(path.text());
  const config::Config cfg = config::load_config(hub);
  std::vector<fs::path> foreign = links::foreign_files(cfg, docs_dir, files);
  std::erase_if(foreign, site::is_asset);  // git ignores ours, too
  if (!foreign.empty()) std::cout << "⚠ " << links::told(cfg, foreign) << "\n";
  List names;
  for (const fs::path& file : foreign) names.push_back(file.string());
  return names;
}

std::string page_markdown(const config::Config& cfg, std::string_view markdown, const Value& page) {
  const std::string out = image_width_html(injections::transform_page(cfg, markdown, page.get("meta")));
  const std::string url = variable(site::BOARD_URL_ENV);
  return url.empty() ? out : site::back_link_md(url, variable(site::STAMP_ENV)) + out;
}

/// MkDocs' values reach us as plain JSON, so only what we changed may go back.
Map changes(const Map& before, const Map& after) {
  // Only the five names below are compared: a hook that changes another setting has to add it
  // here, or the bridge never hears of it.
  Map changed;
  for (const char* name : {"nav", "extra", "theme"}) {
    if (after.get(name) == before.get(name)) continue;
    changed.set(name, after.get(name));
    // Of a map only changed keys go back: a theme that had `font: false` already and gets a logo
    // yields just the logo. A list such as `nav` goes back whole.
    for (const auto& [key, old] : before.get(name).map()) {
      if (after.get(name).get(key) == old) changed[name].make_map().erase(key);
    }
  }
  for (const char* name : {"extra_css", "extra_javascript"}) {
    for (const Value& path : after.get(name).list()) {
      if (!contains(before.get(name).list(), path)) changed[name].push_back(path);
    }
  }
  return changed;
}

Map answer(const fs::path& hub, const Hooks& hooks, const Value& message) {
  const std::string& task = message.get("do").text();
  const auto rewrite = [&](const Value& page) {
    return hooks.on_page_markdown(page.get("markdown").text(), page);
  };
  if (task == "page") return {{"markdown", rewrite(message)}};
  if (task == "pages") {
    Map reply{{"markdown", List()}};
    for (const Value& page : message.get("pages").list()) reply["markdown"].push_back(rewrite(page));
    return reply;
  }
  if (task == "links") {
    return {{"foreign", foreign_files(hub, message.get("docs_dir").text(), message.get("paths").list())}};
  }
  // settings_file checks anew: when a hub has since brought programs of its own, it throws, or
  // gives another path than the checked copy. An empty answer means no change.
  if (task == "settings") {
    // A pull may have changed them since MkDocs was started.
    if (site_programs::settings_file(hub) == fs::path(message.get("file").text())) return {};
    throw RuntimeError("the site's programs have changed: open the dashboards again");
  }
  if (task == "visitor") {
    return {{"foreign", is_foreign_caller(static_cast<int>(message.get("from").integer()),
                                          static_cast<int>(message.get("to").integer()))}};
  }
  if (task != "pre_build") throw ValueError("there is no hook " + literal(message.get("do")));

  // Who started MkDocs cannot know when it builds again.
  if (!variable(site::STAMP_ENV).empty()) set_env(site::STAMP_ENV, site::stamp());
  Map config = message.map();
  const fs::path docs_dir = entry(config, "docs_dir").text();
  // These checks stand before on_pre_build, which writes pages below `docs_dir`: a build refused
  // here has written nothing.
  site::require_own_site(message.get("site_dir").text());
  if (links::is_foreign(config::load_config(hub), docs_dir))
    throw RuntimeError(path_text(docs_dir) + " is a link to what the team does not share");
  hooks.on_pre_build(config);
  if (repository::may_change(hub, docs_dir / "assets")) {
    for (const std::string& script : site::install_assets(docs_dir))
      add_once(config["extra_javascript"], script);
  }
  Map reply = changes(message.map(), config);
  const config::Config cfg = config::load_config(hub);
  reply.set("script", injections::readmode_script(cfg));
  if (!cfg.language.empty()) reply.set("language", cfg.language);
  return reply;
}

Map reply_to(const fs::path& hub, const Hooks& hooks, std::string_view line) {
  try {
    // Catches what the hooks print, which would break up the replies where both go to standard
    // output; it is gone again before hooks_main writes.
    const Capture printed;
    const Map result = answer(hub, hooks, json_parse(line));
    // Has to outlive `lines`, which are views into it.
    const std::string text = printed.text();
    const std::vector<std::string_view> lines = lines_any(text);
    Map reply{{"ok", true}, {"print", List(lines.begin(), lines.end())}};
    reply.merge(result);
    return reply;
  } catch (const std::exception& error) {
    return refusal_payload(error_text(error));
  }
}

}  // namespace

// current hands out a reference into the shared cache, and a load destroys what it points to;
// hence one call at a time, across copies of these hooks too.
Hooks make_hooks(const fs::path& hub_dir) {
  const auto cfg = std::make_shared<HubConfig>(hub_dir);
  return {[cfg](Map& config) { pre_build(cfg->load(), config); },
          [cfg](std::string_view markdown, const Value& page) {
            return page_markdown(cfg->current(), markdown, page);
          }};
}

std::string image_width_html(std::string_view markdown) {
  if (markdown.find("#w=") == markdown.npos) return std::string(markdown);
  // Groups: indentation, alt text, source, width. The source holds no blank or closing bracket and
  // digits must end it, so `a.png#w=4px` stays markdown.
  static const Pattern IMAGE_WIDTH_RE(
      R"(^([ \t]*)!\[([^\]\n]*)\]\(([^)\t-\r\x1C-\x1F\x85\p{Z}]+)#w=(\d+)\)[ \t]*$)", Pattern::MULTILINE);
  return IMAGE_WIDTH_RE.replace(markdown, [&](const Pattern::Match& match) {
    const auto group = [&](std::size_t number) { return escape_html(group_text(markdown, match, number)); };
    return group(1) + "<img alt=\"" + group(2) + "\" src=\"" + group(3) + "\" width=\"" + group(4) + "\">";
  });
}

// Either is enough: another value in the environment does not switch off `shell` under `extra`.
bool _skin_on(const Map& config) {
  return folded(env(site::SKIN_ENV)) == site::SKIN_SHELL ||
         extra_setting(config, "tarnvel_skin") == site::SKIN_SHELL;
}

void _apply_skin(Map& config, const fs::path& docs_dir) {
  // All files are looked up before the first is copied, so that a missing one leaves neither half
  // a skin nor entries for it.
  std::vector<fs::path> packaged;
  try {
    for (const auto name : site::SKIN_FILES)
      packaged.push_back(content::service().ui_file(std::string(name)));
  } catch (const content::ContentUnavailable& error) {
    std::cout << "⚠ the site is built without the shell skin — " << error.what() << "\n";
    return;
  }
  make_folders(docs_dir / site::SKIN_DIR);
  for (std::size_t i = 0; i < packaged.size(); ++i) {
    site::copy_changed(packaged[i], docs_dir / skin_path(site::SKIN_FILES[i]));
  }
  // The names here and in dress_theme have to be among SKIN_FILES, or pages ask for files that
  // nobody copies.
  add_once(entry(config, "extra_css"), skin_path("site-skin.css"));
  add_once(entry(config, "extra_javascript"), skin_path("site-skin.js"));
  if (config.get("theme").is_map()) dress_theme(config["theme"].make_map());
}

int hooks_main(const fs::path& hub, std::istream& in, std::ostream& out) {
  const Hooks hooks = make_hooks(hub);
  for (std::string line; std::getline(in, line);) {
    const std::string reply = json_line_ascii(reply_to(hub, hooks, line));
    // `endl` also flushes: an asker that waits for this reply before sending its next line would
    // otherwise wait for ever.
    out << reply << std::endl;
  }
  return 0;
}

}  // namespace tarnvel::site_hooks
