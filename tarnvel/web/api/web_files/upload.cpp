/*
 * Takes one file as base64, writes it below the hub's cards folder and records it. _upload_file
 * settles name, folder, encoding and size before store touches the disk, so a request refused for
 * one of these leaves no trace. folder_of gives the usual place and replaced_copy may override it
 * with that of a listed document. Once stored, the file is noted in the inbox or in the list of
 * sources, depending on the lane, and a rebuild is asked for.
 */
#include <mutex>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sources.h"
#include "tarnvel/core/upload_name.h"
#include "tarnvel/web/api/web_files.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::web_files {
namespace {

using config::Config;

constexpr std::string_view INVALID_DIR =
    "invalid dir — relative folder segments only; traversal, drive letters and reserved names are forbidden";

// Counts in floating point, as limits may be fractions: 0.5 MB is 524288 bytes. Exactly that many
// pass, 524289 do not.
bool exceeds(const std::string& bytes, double megabytes) {
  return static_cast<double>(bytes.size()) > megabytes * 1024 * 1024;
}

/// Where the file is to lie; nothing for a `dir` that is refused.
std::optional<fs::path> folder_of(const Config& cfg, const Value& dir) {
  // Backslashes become slashes before the split, so " /x\y//" yields the segments x and y, and
  // each is judged by itself.
  const std::string text = replace_all(trimmed_text(dir), "\\", "/");
  fs::path segments;
  for (const std::string_view segment : split(text, "/")) {
    if (segment.empty()) continue;
    if (!files::_safe_upload_name(segment)) return std::nullopt;
    segments /= segment;
  }
  // Without a segment the file lies directly in the files folder; with one, below the sources.
  const fs::path base = segments.empty() ? cfg.files : cfg.cards / sources::SOURCES_REL;
  const fs::path folder = segments.empty() ? base : base / segments;
  // Links come into a hub with any commit.
  const fs::path limit = resolve(cfg.cards) / base.lexically_relative(cfg.cards);
  // The limit follows links up to the cards folder and keeps the rest as spelt, so a link further
  // down that leads elsewhere puts the resolved folder outside it. The second test covers a cards
  // folder that itself leads out of the hub.
  if (!below(resolve(folder), limit) || !repository::stays_inside(cfg.root, limit)) return std::nullopt;
  return folder;
}

/// Whether the name belongs to a folder that lies, or may come to lie, beside the uploaded files: that of the
/// sources, or of a card's files. No new card gets a key that a file has.
bool is_folder_name(const Config& cfg, const std::string& name) {
  // Cards are looked up just for names of no known kind: "ts-12" meets the card TS-12,
  // "minutes-12" meets none.
  return lower(name) == fs::path(sources::SOURCES_REL).filename() ||
         (sources::_kind_of(name) == "other" && nodes::find_card(cfg, name).first);
}

/// The copy of a listed document that the upload is a newer version of; nothing when there is none.
std::optional<fs::path> replaced_copy(const Config& cfg, const std::string& name, const Value& replaces) {
  const fs::path copies = cfg.cards / sources::SOURCES_REL;
  if (!repository::stays_inside(cfg.root, copies)) return std::nullopt;
  for (const sources::SourceFile& source : sources::list_sources(cfg)) {
    const fs::path file = cfg.root / source.rel;
    // The request's path is compared with the listed ones and not used to build a path, so
    // "sources/../a.txt" matches nothing. The name must agree too, and documents listed from
    // outside the copies folder are left alone.
    if (source.rel == replaces.text() && source.exists && file.filename() == name && is_inside(file, copies))
      return file;
  }
  return std::nullopt;
}

/// False when something has that name already and is to stay.
bool store(const Config& cfg, const fs::path& file, const std::string& bytes, bool overwrite) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  make_folders(file.parent_path());
  try {
    // Relies on create_new to throw when the name is taken, instead of looking first and writing
    // later.
    overwrite ? write_own(file, bytes) : create_new(file, bytes);
    return true;
  } catch (const FileExists&) {
    return false;
  }
}

}  // namespace

void FilesAPI::_upload_file(const fs::path& hub, const Map& req) {
  const Config cfg = config::load_config(hub);
  const std::optional<std::string> name = files::_safe_upload_name(req.get("name"));
  if (!name)
    return _refuse(400,
                   "invalid file name — use one basename; paths, absolute names and traversal are forbidden",
                   {{"field", "name"}});
  const std::optional<fs::path> folder = folder_of(cfg, req.get("dir"));
  if (!folder) return _refuse(400, INVALID_DIR, {{"field", "dir"}});
  // Folders of cards and of the sources lie in the files folder itself, so names can clash there
  // and not in a subfolder.
  if (*folder == cfg.files && is_folder_name(cfg, *name)) {
    return _refuse(400, "a file cannot be called " + *name + " here, for a folder is — give it another name",
                   {{"field", "name"}});
  }
  if (!req.get("content_b64").is_text())
    return _refuse(400, "content_b64 must be a base64 string", {{"field", "content_b64"}});
  const std::optional<std::string> bytes = base64_strict(req.get("content_b64").text());
  if (!bytes) return _refuse(400, "invalid base64 content", {{"field", "content_b64"}});
  // Measured after decoding, so the third that base64 adds does not count.
  if (exceeds(*bytes, cfg.files_max_mb)) {
    return _refuse(413, "file exceeds files.max_mb cap (" + general(cfg.files_max_mb) + " MB)",
                   {{"field", "content_b64"}});
  }
  const std::optional<fs::path> replaced =
      req.has("replaces") ? replaced_copy(cfg, *name, req.get("replaces")) : std::nullopt;
  // A copy that is found wins over the folder given by `dir`.
  const fs::path file = replaced.value_or(*folder / *name);
  // Replacing a listed copy implies overwriting. Otherwise overwrite must be a real boolean; the
  // text "true" does not count.
  if (!store(cfg, file, *bytes, replaced || req.get("overwrite").boolean())) {
    return _refuse(409, "file already exists — pass overwrite: true to replace it", {{"field", "name"}});
  }

  const std::string rel = shown_path(file, cfg.root), actor = server::actor_of(req);
  Map reply{{"ok", true}, {"name", *name}, {"rel", rel}, {"size", bytes->size()}};
  if (trimmed_text(req.get("lane")) == "request") {
    const std::string note = trimmed_text(req.get("note"));
    const std::string link = "[" + *name + "](" + rel + ")";
    mutate::append_inbox(hub, "📝 request via the ingest door: " + link + (note.empty() ? "" : " — " + note),
                         actor);
    reply.merge({{"intake", true}, {"actor", actor}});
  } else {
    // The file is already on disk here, so a failure to list it is printed and the upload still
    // answers ok.
    try {
      sources::register_source(hub, file, field_text(req.get("note")), field_text(req.get("kind")));
    } catch (const std::exception& error) {
      swallowed(rel + " is stored, but not listed as a source", error);
    }
    reply.set("actor", actor);
    // Just a hint in the reply: files between the two limits are stored all the same.
    if (exceeds(*bytes, cfg.files_warn_mb)) {
      reply.set("warning", "file exceeds files.warn_mb (" + general(cfg.files_warn_mb) + " MB)");
    }
  }
  jobs::_rebuild_async(hub);
  _json(std::move(reply));
}

}  // namespace tarnvel::web_files
