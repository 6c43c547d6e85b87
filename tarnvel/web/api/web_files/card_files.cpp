/*
 * Adds files to a card, deletes one again and flags an image as clean. _card_files finds the card
 * under the hub's config lock, then passes the request to remove_card_file or store_card_files,
 * which also write a line to the card's log when they change something. A refusal thrown as
 * NodeError becomes the reply. On success the lock ends first, then a rebuild is asked for and the
 * answer sent.
 */
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/core/release.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/upload_name.h"
#include "tarnvel/web/api/web_files.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::web_files {
namespace {

// Compares the part from the last dot on, in lower case, so "a.PNG" passes as ".png". A name
// without a dot is refused, and so is an empty one, shown as "(unnamed)".
void check_inline_image(const std::string& name) {
  const std::size_t dot = name.rfind('.');
  if (dot != name.npos && contains(guide::INLINE_IMAGE_EXT, lower(name.substr(dot)))) return;
  std::vector<std::string> kinds;
  // The listed extensions carry their dot; the message shows ".png" as "png".
  for (const std::string_view extension : guide::INLINE_IMAGE_EXT) kinds.emplace_back(extension.substr(1));
  throw nodes::_refuse(400,
                       (name.empty() ? "(unnamed)" : name) + " is not an inline image — only " +
                           join(kinds, " · ") +
                           " can be pasted into a card (svg stays a download-only attachment)",
                       "files");
}

/// Deletes a card's file, unless a text of the card leads to it. Whether it did.
bool remove_card_file(const config::Config& cfg, const cards::CardRecord& card, const Value& given,
                      const std::string& actor) {
  // A refused name, a card without a folder, a missing file and a folder that leads out of the hub
  // all count as "not removed": the caller still answers ok, with removed false.
  const std::optional<std::string> name = files::_safe_upload_name(given);
  const std::optional<fs::path> folder = cfg.files_of(card.key);
  if (!name || !folder || !is_file(*folder / *name) || !repository::stays_inside(cfg.root, *folder))
    return false;
  const std::string rel = shown_path(*folder / *name, cfg.root);
  // The same relative form that store_card_files returns as href. With the parentheses around it,
  // the search is for a whole link target, such as "(../_files/k-1/seen.png)".
  const std::string href = request::attachment_link(rel, nodes::node_rel_dir(cfg, card.path)).second;
  if (read_text(card.path).find("(" + href + ")") != std::string::npos) return false;
  if (!remove_tree(*folder / *name)) throw OsError("cannot delete: " + rel);
  // Logged after the delete, so a failed one leaves no line that claims a removal.
  nodes::_stamp_log(card.path, "🖼 image removed by " + actor + ": " + *name, cfg.today());
  return true;
}

}  // namespace

void FilesAPI::_card_files(const fs::path& hub, const std::string& key, const Map& req) {
  const config::Config cfg = config::load_config(hub);
  Map out;
  try {
    // Held from the lookup to the last write, so the card that was found is the one changed.
    const std::lock_guard lock(config::config_lock(hub));
    const std::optional<cards::CardRecord> card = nodes::find_card(cfg, key).first;
    if (!card) return _refuse(404, "unknown card " + key);
    merges::require_chosen(card->path);
    if (req.has("remove")) {
      out = Map{{"ok", true},
                {"removed", remove_card_file(cfg, *card, req.get("remove"), server::actor_of(req))}};
    } else {
      out = store_card_files(cfg, *card, req, server::actor_of(req), cfg.today());
    }
  } catch (const nodes::NodeError& error) {
    return _json(error.payload(), error.status());
  }
  jobs::_rebuild_async(hub);
  _json(std::move(out));
}

void FilesAPI::_files_clean(const fs::path& hub, const Map& req) {
  const config::Config cfg = config::load_config(hub);
  // Leaving `on` out sets the flag; an explicit null counts as off.
  const bool on = !req.has("on") || truthy(req.get("on"));
  Map out;
  try {
    out = guide::set_clean(cfg, field_text(req.get("key")), field_text(req.get("name")), on,
                           server::actor_of(req), cfg.today());
  } catch (const release::ReleaseError& error) {
    return _refuse(400, error.message());
  }
  // A flag that already stood as asked changes no page, so no rebuild is started.
  if (truthy(out.get("changed"))) jobs::_rebuild_async(hub);
  _json(merge_ok(out));
}

Map store_card_files(const config::Config& cfg, const cards::CardRecord& card, const Map& req,
                     const std::string& actor, std::optional<Date> today) {
  const Value& files = req.get("files");
  if (files.list().empty())
    throw nodes::_refuse(400, "files must be a non-empty list of {name, content_b64}", "files");
  const bool pasted = truthy(req.get("images_only"));
  if (pasted) {
    // Every name is checked before anything is stored: with "a.png" and "b.svg" neither file is
    // kept.
    for (const Value& file : files.list()) check_inline_image(field_text(file.get("name")));
  }

  List stored;
  std::vector<std::string> names;
  for (const std::string& rel : nodes::store_attachments(cfg, card.key, files)) {
    const auto [name, href] = request::attachment_link(rel, nodes::node_rel_dir(cfg, card.path));
    stored.push_back(Map{{"name", name}, {"rel", rel}, {"href", href}});
    names.push_back(name);
  }
  const std::string count = std::to_string(stored.size());
  const std::string what = pasted ? "🖼 " + count + " image(s) added" : "📎 " + count + " file(s) attached";
  // A blank actor is logged as "manager".
  nodes::_stamp_log(card.path, what + " by " + trimmed_text(actor, "manager") + ": " + join(names, ", "),
                    today.value_or(cfg.today()));
  return {{"ok", true}, {"key", card.key}, {"files", stored}, {"count", stored.size()}};
}

}  // namespace tarnvel::web_files
