#pragma once

#include <functional>
#include <iosfwd>
#include <string>
#include <string_view>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// What MkDocs calls during a build. `config` is its configuration, as far as the hooks read and change it.
namespace tarnvel::site_hooks {

/// Both read `tarnvel.yml` and the environment afresh at every call, and let errors pass. A change in the
/// pack's own files counts from the next build on. One call at a time.
struct Hooks {
  /// Builds the generated pages; then sets `nav`, the skin and the board's address as they are asked for.
  std::function<void(Map& config)> on_pre_build;
  /// The markdown of a page as the site shows it; `page` holds its front matter as `meta`.
  std::function<std::string(std::string_view markdown, const Value& page)> on_page_markdown;
};
Hooks make_hooks(const fs::path& hub_dir);

/// A line that holds nothing but an image whose source ends in `#w=400` becomes HTML with that width.
std::string image_width_html(std::string_view markdown);

/// Whether the environment or `extra` asks for the board's look.
bool _skin_on(const Map& config);
/// Copies the skin's files and names them in `config`. Where they are not to be had, it prints a warning and
/// changes nothing.
void _apply_skin(Map& config, const fs::path& docs_dir);

/// Our end of the bridge from MkDocs, `python/tarnvel/site_hooks.py`: answers each line of JSON with one,
/// until the input ends; then 0. What the hooks print, and their errors, are part of the answers.
int hooks_main(const fs::path& hub, std::istream& in, std::ostream& out);

}  // namespace tarnvel::site_hooks
