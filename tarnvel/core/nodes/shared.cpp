/*
 * Builds refusals, finds the card that a request wants to change, and undoes files and folders
 * when a call fails. `NewFiles` records what was made, and its destructor removes whatever `keep`
 * has not cleared from the list.
 */
#include "tarnvel/core/nodes/shared.h"

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/merges.h"

namespace tarnvel::nodes {

NodeError _refuse(int status, std::string_view error, std::string_view field) {
  return {status, refusal_payload(error, {{"field", field}})};
}

Located card_to_change(const Config& cfg, std::string_view key, std::string_view field) {
  auto [card, section] = find_card(cfg, key);
  if (!card) throw _refuse(404, "unknown card " + std::string(trim(key)), field);
  merges::require_chosen(card->path);
  return {std::move(*card), std::move(section)};
}

Located node_to_change(const Config& cfg, std::string_view key, std::string_view field) {
  Located found = card_to_change(cfg, key, field);
  if (!found.card.node) throw _refuse(409, upper(found.card.key) + " is not a Story/Epic node", field);
  return found;
}

NewFiles::~NewFiles() {
  std::error_code ignored;  // a folder that others have used meanwhile stays
  // Goes backwards so that files go before the folders that hold them; `fs::remove` does not
  // delete a folder with something in it.
  for (auto path = made_.rbegin(); path != made_.rend(); ++path) fs::remove(*path, ignored);
}

void NewFiles::make_folders(const fs::path& folder) {
  std::vector<fs::path> missing;
  for (fs::path at = folder; !tarnvel::exists(at); at = at.parent_path()) missing.push_back(at);
  // Recorded outermost first, and before they are made, so that a failure halfway is undone too;
  // removing a path that does not exist is no error.
  made_.insert(made_.end(), missing.rbegin(), missing.rend());
  tarnvel::make_folders(folder);
}

void NewFiles::create(const fs::path& file, std::string_view bytes) {
  // Recorded after it succeeds: if the name is taken this throws, and the file of somebody else
  // stays off the list.
  create_new(file, bytes);
  made_.push_back(file);
}

}  // namespace tarnvel::nodes
