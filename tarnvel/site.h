#pragma once

#include <array>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// The dashboard site: runs MkDocs, and gives it the navigation and the browser files. Any thread.
namespace tarnvel::site {

/// Environment variables by which whoever starts MkDocs speaks to the hooks.
inline constexpr char BOARD_URL_ENV[] = "TARNVEL_BOARD_URL";
inline constexpr char STAMP_ENV[] = "TARNVEL_SITE_STAMP";
inline constexpr char SKIN_ENV[] = "TARNVEL_SITE_SKIN";

/// Values of `tarnvel_skin` and `tarnvel_nav` under `extra` in `mkdocs.yml`.
inline constexpr std::string_view SKIN_SHELL = "shell";
inline constexpr std::string_view NAV_HIERARCHY = "hierarchy";

/// Below the cards folder.
inline constexpr std::string_view SKIN_DIR = "assets/skin";
inline constexpr std::array<std::string_view, 3> SKIN_FILES = {"site-skin.css", "site-skin.js", "logo.png"};

/// MkDocs' `nav` with the dashboards first, then every card below its section, epic and story; only pages
/// that exist. `OsError` when the cards folder cannot be listed.
Value hierarchy_nav(const config::Config& cfg);
/// What stands on top of every page while the board runs; `stamp` may be empty. Ends with an empty line.
std::string back_link_md(std::string_view url, std::string_view stamp);

struct SiteOptions {
  std::string board_url;  // empty: no links to the board
  std::string stamp;      // when the board started the build, as it is to be shown
  bool shell = false;     // the board's look, unless our own environment names a skin
};

struct SiteCommand {
  std::vector<std::string> argv;
  RunOptions options;
};
/// How to start MkDocs on the hub; `mode` is "build" or "serve". `RuntimeError` without MkDocs or without a
/// `mkdocs.yml`; what `load_config` throws passes.
SiteCommand site_command(const fs::path& hub, std::string_view mode, const SiteOptions& options = {});
/// Builds the site into the hub's folder `site`: whether that worked, and what MkDocs said. Throws as
/// `site_command`.
std::pair<bool, std::string> build_site(const fs::path& hub, const SiteOptions& options = {});

/// Copies the pages' scripts and colours into `<docs_dir>/assets` where they differ, and keeps them out of
/// git. The paths of those that every page has to load. `OsError` when that fails.
std::vector<std::string> install_assets(const fs::path& docs_dir);
/// Leaves a target with the same bytes untouched: `mkdocs serve` builds again after every write.
void _copy_changed(const fs::path& source, const fs::path& target);

}  // namespace tarnvel::site
