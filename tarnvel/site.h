#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// The dashboard site: runs MkDocs, and gives it the navigation and the browser files. Any thread.
namespace tarnvel::site {

/// Environment variables by which whoever starts MkDocs speaks to the hooks.
inline constexpr char BOARD_URL_ENV[] = "TARNVEL_BOARD_URL";
inline constexpr char STAMP_ENV[] = "TARNVEL_SITE_STAMP";
inline constexpr char SKIN_ENV[] = "TARNVEL_SITE_SKIN";
/// Set when MkDocs is to end with its standard input.
inline constexpr char ATTENDED_ENV[] = "TARNVEL_SITE_ATTENDED";
/// The hub, when we have started MkDocs and it is to run nothing that nobody has agreed to.
inline constexpr char HUB_ENV[] = "TARNVEL_SITE_HUB";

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
/// This minute, as a stamp.
std::string stamp();

struct SiteOptions {
  std::string board_url;  // empty: no links to the board
  std::string stamp;      // when the build began, as it is to be shown; each later build renews it
  bool shell = false;     // the board's look, unless our own environment names a skin
  int port = 0;           // to serve on; 0: the hub's
};

struct SiteCommand {
  std::vector<std::string> argv;
  RunOptions options;
};
/// How to start MkDocs on the hub; `mode` is "build" or "serve". `RuntimeError` without MkDocs or without a
/// `mkdocs.yml`; what `load_config` and `site_programs::settings_file` throw passes.
SiteCommand site_command(const fs::path& hub, std::string_view mode, const SiteOptions& options = {});
/// Builds the site into the hub's folder `site`: whether that worked, and what MkDocs said. Throws as
/// `site_command`.
std::pair<bool, std::string> build_site(const fs::path& hub, const SiteOptions& options = {});

/// MkDocs, serving a hub on this machine. It ends with this object, and with our process however that ends.
class ServedSite {
 public:
  /// On the hub's port, or one above it when that is taken or known for another hub's site. Throws as
  /// `site_command`; `OsError` when no port is free.
  explicit ServedSite(const fs::path& hub, SiteOptions options = {});
  ~ServedSite();

  const std::string& url() const { return url_; }
  /// The next line that people should know of, among them the address; nothing when MkDocs has ended. For one
  /// thread, which has to go on reading.
  std::optional<std::string> read_line();
  /// Set when the reading thread has heard that the site is there.
  const Event& served() const { return served_; }
  /// Lets MkDocs clean up; its exit status.
  int end();

 private:
  struct Port;
  std::unique_ptr<Port> port_;
  std::string url_, note_;
  std::unique_ptr<Child> mkdocs_;
  bool in_progress_line_ = false;
  Event served_;
};

/// Copies the pages' scripts and colours into `<docs_dir>/assets` where they differ, and keeps them out of
/// git. The paths of those that every page has to load. `OsError` when that fails.
std::vector<std::string> install_assets(const fs::path& docs_dir);
/// Whether the file is one of those, or of the skin, as we have it.
bool is_asset(const fs::path& file);
/// Whether the folder holds a site that was built here.
bool is_own_site(const fs::path& site_dir);
/// `RuntimeError` when the folder holds anything else: MkDocs empties it.
void require_own_site(const fs::path& site_dir);
/// Leaves a target with the same bytes untouched: `mkdocs serve` builds again after every write.
void copy_changed(const fs::path& source, const fs::path& target);

}  // namespace tarnvel::site
