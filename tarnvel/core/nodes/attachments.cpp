/*
 * Stores uploaded files in the folder that belongs to a card key and, when they are added to an
 * existing card, logs them there. The whole batch is decoded and checked before the first folder
 * is made, so one bad entry refuses everything. store_files() takes no lock and registers what it
 * creates in the caller's NewFiles; the two functions that call it hold the hub's config lock and
 * call keep() after their last step that can fail.
 */
#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/nodes/shared.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/upload_name.h"

namespace tarnvel::nodes {

namespace {

/// Folders of the engine among a card's files.
constexpr std::array<std::string_view, 2> RESERVED = {"scope", "chapters"};

struct Upload {
  std::string name, bytes;
};

NodeError refuse(int status, std::string_view error) { return _refuse(status, error, "files"); }

std::vector<Upload> read_uploads(const Config& cfg, const Value& files) {
  if (files.list().empty() || !std::ranges::all_of(files.list(), &Value::is_map)) {
    throw refuse(400, "files must be a non-empty list of {name, content_b64}");
  }
  std::vector<Upload> uploads;
  for (const Value& file : files.list()) {
    const auto name = files::_safe_upload_name(file.get("name"));
    if (!name) {
      throw refuse(400,
                   "invalid file name — use one basename; paths, absolute names and traversal are forbidden");
    }
    auto bytes = base64_strict(file.get("content_b64").text());
    // An empty text is a valid, empty file. A missing value has to be told apart from it, which is
    // what is_text() does here.
    if (!bytes || !file.get("content_b64").is_text()) throw refuse(400, "invalid base64 content");
    // The cap applies to the decoded bytes: with 0.001 MB it is 1048.576, so 1048 bytes pass and
    // 1049 are refused.
    if (static_cast<double>(bytes->size()) > cfg.files_max_mb * 1024 * 1024) {
      throw refuse(413, "file exceeds files.max_mb cap (" + general(cfg.files_max_mb) + " MB)");
    }
    uploads.push_back({*name, std::move(*bytes)});
  }
  return uploads;
}

fs::path folder_of(const Config& cfg, std::string_view key) {
  const auto folder = cfg.files_of(key);
  // Hidden folders beside those of the cards are the engine's own.
  if (folder && !trim(key).starts_with('.')) return *folder;
  throw _refuse(400, literal(trim(key)) + " is not a usable card key", "key");
}

}  // namespace

std::vector<std::string> store_files(const Config& cfg, std::string_view key, const Value& files,
                                     NewFiles& made) {
  const std::vector<Upload> uploads = read_uploads(cfg, files);
  const fs::path folder = folder_of(cfg, key);
  // Links come into a hub with any commit.
  if (!is_inside(folder, cfg.cards) || !repository::stays_inside(cfg.root, folder))
    throw refuse(400, shown_path(folder, cfg.root) + " leads out of the hub");
  made.make_folders(folder);
  std::vector<std::string> stored;
  for (const auto& [name, bytes] : uploads) {
    // The last argument is the number to start with: a free `a.png` keeps its name, while `scope`
    // becomes `scope-2` even when no such folder exists yet. Comparing in lower case covers
    // `Scope` as well.
    const fs::path file = create_free(folder, name, bytes, contains(RESERVED, lower(name)) ? 2 : 1);
    made.add(file);
    stored.push_back(shown_path(file, cfg.root));
  }
  return stored;
}

std::vector<std::string> store_attachments(const Config& cfg, std::string_view key, const Value& files) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  NewFiles made;
  std::vector<std::string> stored = store_files(cfg, key, files, made);
  made.keep();
  return stored;
}

Map add_files(const Config& cfg, std::string_view key, const Value& files, const Author& author) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  // Looked up before anything is stored, so an unknown key is refused without leaving a folder
  // behind.
  const cards::CardRecord card = card_to_change(cfg, key).card;
  NewFiles made;
  List entries;
  std::vector<std::string> names;
  for (const std::string& stored : store_files(cfg, card.key, files, made)) {
    const auto [name, href] = request::attachment_link(stored, node_rel_dir(cfg, card.path));
    entries.push_back(Map{{"name", name}, {"rel", stored}, {"href", href}});
    names.push_back(name);
  }
  _stamp_log(
      card.path,
      "📎 " + std::to_string(names.size()) + " file(s) attached by " + author.actor + ": " + join(names, ", "),
      author.today);
  // Comes after the log entry, so that files do not stay behind unlogged when writing the card
  // fails.
  made.keep();
  return {{"key", card.key}, {"files", entries}, {"count", names.size()}};
}

}  // namespace tarnvel::nodes
