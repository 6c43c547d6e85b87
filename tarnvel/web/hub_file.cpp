/*
 * Turns a requested path into a stored file and its media type, or throws a 404. The text is
 * checked segment by segment first, then the resolved path, so that a link counts by where it
 * leads.
 */
#include "tarnvel/web/hub_file.h"

#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/upload_name.h"

namespace tarnvel::files {

HubFile hub_file(const config::Config& cfg, std::string_view rel) {
  const auto is_plain = [](std::string_view segment) { return _safe_upload_name(segment).has_value(); };
  const bool plain =
      rel.starts_with(std::string(config::FILES_REL) + "/") && std::ranges::all_of(split(rel, "/"), is_plain);
  const fs::path file = plain ? resolve(cfg.root / rel) : fs::path();
  // `_files` is joined unresolved, so a link in its place fails here. A path that was not plain is
  // empty and no file.
  if (!is_file(file) || !below(file, resolve(cfg.cards) / cfg.files.filename()) ||
      !repository::stays_inside(cfg.root, file)) {
    throw refusal(404, "no such file: " + std::string(rel));
  }
  const std::string extension = suffix(split(rel, "/").back());
  if (!contains(guide::INLINE_IMAGE_EXT, extension)) return {file, "application/octet-stream"};
  return {file, extension == ".jpg" ? "image/jpeg" : "image/" + extension.substr(1), true};
}

}  // namespace tarnvel::files
