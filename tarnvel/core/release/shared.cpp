/*
 * Holds the ground shared by release and guide code: checked folders, a one-time reading of the
 * hub's cards, the grounds on which cards drop out, and the steps around a publication. Paths go
 * through own_folder or files_folder, which throw rather than return a folder that must not be
 * used. HubCards splits cards into members and drafts, and LeftOut and classify_card then judge
 * single cards against a release. For a publication, require_settled has to run before anything is
 * written, and share_changes after.
 */
#include "tarnvel/core/release/shared.h"

#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/hub_commit.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/shipped.h"

namespace tarnvel::release {

fs::path own_folder(const Config& cfg, const fs::path& folder) {
  if (!repository::stays_inside(cfg.root, folder))
    throw ReleaseError(shown_path(folder, cfg.root) + " leads out of the hub");
  return folder;
}

fs::path release_folder(const Config& cfg, std::string_view tag) {
  // The tag is checked before it becomes part of a path, and the finished path is then checked for
  // links.
  return own_folder(cfg, cfg.root / RELEASES_DIR / valid_tag(tag));
}

fs::path files_folder(const Config& cfg, std::string_view key) {
  if (const auto folder = cfg.files_of(key)) return *folder;
  throw ReleaseError(literal(trim(key)) + " is not a usable card key");
}

// The link test is needed as well, because a link to a regular file can pass for a file.
bool is_own_file(const fs::path& path) { return is_file(path) && !is_link(path); }

std::vector<std::string> chapters_in(const fs::path& folder) {
  std::vector<std::string> slugs;
  for (const std::string& name : list_names(folder)) {
    if (name.ends_with(".md") && name != INDEX_PAGE && is_plain_name(name) && is_own_file(folder / name)) {
      // Only the last extension goes: "first.steps.md" gives "first.steps", and adding ".md" leads
      // back to the file.
      slugs.push_back(fs::path(name).stem().string());
    }
  }
  return slugs;
}

HubCards::HubCards(const Config& cfg) {
  // A hub without a cards folder gives an empty reading, not an error.
  if (!is_dir(cfg.cards)) return;
  for (cards::SectionCards& section : cards::collect(cfg)) {
    hierarchy::name_stories(cfg, section);
    for (CardRecord& card : section.cards) {
      // Its file keeps the name from before the status was renamed.
      if (!card.status.empty()) card.status = cfg.status_name(card.status, card.type);
      std::string key = upper(card.key);
      if (contains(OUTPUTS, card.type)) {
        // The first card with a key wins, here and among the members; later duplicates are
        // dropped.
        drafts_.try_emplace(std::move(key), std::move(card));
      } else if (places_.try_emplace(std::move(key), members_.size()).second) {
        // The map holds this card's index, taken just before the push. A pointer would break when
        // the vector grows; an index does not.
        members_.push_back({std::move(card), section.section});
      }
    }
  }
}

const Member* HubCards::member(const std::string& key) const {
  const auto place = places_.find(key);
  // The pointer leads into this object's own vector, so it must not outlive the HubCards.
  return place != places_.end() ? &members_[place->second] : nullptr;
}

const CardRecord* HubCards::draft(const std::string& key) const {
  const auto found = drafts_.find(key);
  return found != drafts_.end() ? &found->second : nullptr;
}

LeftOut::LeftOut(const Config& cfg, const Release& release) : cfg_(cfg), release_(release) {
  for (const Release& other : list_releases(cfg)) {
    // What was published before this release was made was known to whoever took the card in.
    if (other.tag != release.tag && other.published && other.published->on >= release.created.on)
      rivals_.push_back(other.tag);
  }
}

std::string LeftOut::reason(const CardRecord& card) const {
  // The order matters: a card asked for by key is let through before its lane or a rival release
  // is looked at.
  if (contains(release_.wanted, upper(card.key))) return "";
  // An empty status falls back to the bucket, so the text still says where the card stands.
  if (!contains(release_.lanes, card.bucket)) return field_text(card.status, card.bucket) + " — not finished";
  const auto rival =
      std::ranges::find_if(rivals_, [&](const std::string& tag) { return contains(card.releasedIn, tag); });
  // Both must hold: a rival's tag on the card and is_released. The first rival in list order is
  // the one named.
  if (rival == rivals_.end() || !shipped::is_released(cfg_, card)) return "";
  return "released in " + *rival + " meanwhile";
}

change_class::ChangeClassification classify_card(const Config& cfg, const Release& release, CardRecord card) {
  // The card is a copy, so the decision's values do not reach the caller's card. An empty field in
  // the decision keeps the card's own value: a decision on the kind alone leaves userFacing as it
  // was.
  const auto decision = std::ranges::find(release.decisions, upper(card.key), &Decision::key);
  if (decision != release.decisions.end()) {
    if (!decision->kind.empty()) card.changeClass = decision->kind;
    if (!decision->user_facing.empty()) card.userFacing = decision->user_facing;
  }
  return change_class::classify(card, &cfg);
}

std::vector<fs::path> draft_files(const Config& cfg, const CardRecord& card) {
  std::vector<fs::path> files = {card.path, card.path.parent_path() / config::TRACKER_FILENAME,
                                 cfg.root / config::CONFIG_FILENAME};
  // With an error code the walk does not throw: a missing folder adds nothing, and a failure
  // midway ends the walk with the files found so far.
  std::error_code error;
  fs::recursive_directory_iterator entry(files_folder(cfg, card.key), error);
  for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
    if (is_own_file(entry->path())) files.push_back(entry->path());
  }
  return files;
}

void require_settled(const Config& cfg, const std::vector<fs::path>& cards, const PublishOptions& options) {
  // Checked even without a push, whereas the repository's obstacle matters only when changes are
  // to be shared.
  parallel_for(cards.size(), [&](std::size_t i) { merges::require_chosen(cards[i]); });
  const std::string obstacle = options.push ? merges::obstacle(cfg.root) : "";
  if (!obstacle.empty()) throw ReleaseError("nothing was published: " + obstacle);
}

Value share_changes(const Config& cfg, const std::vector<fs::path>& files, const std::string& message,
                    const PublishOptions& options) {
  if (!options.push) return {};
  return hub_commit::share(cfg.root, files, message);
}

}  // namespace tarnvel::release
