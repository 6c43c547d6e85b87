#pragma once

#include <string>
#include <string_view>

#include "tarnvel/base/paths.h"
#include "tarnvel/core/config.h"

/// Which stored files the server hands out.
namespace tarnvel::files {

struct HubFile {
  fs::path path;
  std::string type;  // its media type
  /// An image that cannot carry script, and may be shown in a page; everything else is a download.
  bool is_inline = false;
};

/// The file below `cards/_files` that `rel`, which may come from anyone, names from the hub on. `StatusError`
/// 404 for any other text, for the engine's own files there, and for a link that leads out of that folder.
HubFile hub_file(const config::Config& cfg, std::string_view rel);

}  // namespace tarnvel::files
