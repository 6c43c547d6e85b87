/*
 * Publishes a release: writes the note's page with its images, stamps the cards, and marks the
 * release as published. publish_rows first makes its checks under the config lock, then calls
 * write_page and stamp_cards, whose files it collects for one shared change. Cards that do not
 * qualify are excluded from the release with a reason. The release is saved after all other files,
 * and sharing starts once the lock is free.
 */
#include <algorithm>
#include <iterator>
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/release/shared.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::release {
namespace {

/// Sections of the draft that are for the team alone.
constexpr std::array<std::string_view, 2> PRIVATE_SECTIONS = {"📋 Traceability", "Progress log"};

/// What readers get of a note's body.
std::string public_text(const std::string& body, const Release& release) {
  // \K and the lookahead keep the underscores around the line out of the match, so the date line
  // stays in italics.
  static const Pattern DATE_LINE(R"(^_\KRelease [^ ]+ · (?:not scheduled|\d{4}-\d\d-\d\d)(?=_[ \t]*$))",
                                 Pattern::MULTILINE);
  std::string text = without_comments(body);
  const std::vector<sections::CardSection> parts = sections::split_sections(text);
  // Runs from the last section to the first, because erasing one shifts the offsets of those
  // behind it.
  for (auto part = parts.rbegin(); part != parts.rend(); ++part) {
    const std::string heading = sections::normalize_heading(part->heading);
    // A beginning is enough, so a private section is dropped even when its heading goes on with
    // more words.
    const auto begins = [&](std::string_view name) { return heading.starts_with(name); };
    if (std::ranges::any_of(PRIVATE_SECTIONS, begins)) text.erase(part->start, part->end - part->start);
  }
  text = DATE_LINE.replace(text, [&](const auto&) { return date_line(release.tag, release.deploy_date); });
  return std::string(trim_blank_lines(text)) + "\n";
}

/// Writes the note's page with its images beside it; the files.
std::vector<fs::path> write_page(const Config& cfg, const Release& release, const CardRecord& note) {
  const fs::path from = note.path.parent_path(), to = release_folder(cfg, release.tag);
  const std::string text = public_text(body_of(note.path), release);
  // Throws before anything is written, so a note with a hint or an unflagged image leaves no
  // half-made page.
  guide::publishable(cfg, note.key, text, from);

  std::vector<fs::path> files = {to / INDEX_PAGE};
  const std::string page = relink_images(text, [&](const std::string& path) {
    // An image used twice is copied once, as copy_into finds the same bytes there, but it is
    // listed in files twice.
    files.push_back(copy_into(to, normalized(from / path)));
    return files.back().filename().string();
  });
  write_own(to / INDEX_PAGE, page);
  return files;
}

/// What the publication did with a card of the release.
struct Outcome {
  std::string key;
  fs::path path;
  std::string left_out;  // why; "" for a card that is in the release
  bool stamped = false;  // for the first time
};

std::vector<Outcome> stamp_cards(const Config& cfg, const Release& release, const HubCards& cards,
                                 const std::string& actor) {
  std::vector<Outcome> outcomes;
  for (const std::string& key : release.included_keys()) {
    if (const Member* member = cards.member(key)) outcomes.push_back({key, member->card.path, "", false});
  }
  const LeftOut left_out(cfg, release);
  const std::string log = "released in " + release.tag + " by " + actor;
  // The disk takes its time for each of them.
  parallel_for(outcomes.size(), [&](std::size_t i) {
    // Each worker changes its own outcome, while cards and left_out are read by several threads at
    // once and must allow that.
    Outcome& card = outcomes[i];
    card.left_out = left_out.reason(cards.member(card.key)->card);
    if (card.left_out.empty())
      card.stamped = mutate::stamp_released(card.path, release.tag, log, cfg.today());
  });
  return outcomes;
}

}  // namespace

Map publish_rows(const Config& cfg, std::string_view tag, const PublishOptions& options) {
  std::unique_lock lock(config::config_lock(cfg.root));
  Release release = Release::load(cfg, tag);
  if (release.status == PUBLISHED) throw ReleaseError("release " + release.tag + " is published already");
  const HubCards cards(cfg);
  // Points into cards, which therefore has to live until the note is no longer needed.
  const CardRecord* note = cards.draft(note_key(release.tag));
  if (!note) throw ReleaseError("release " + release.tag + " has no note — write it first");
  require_accepted(*note, "note");
  std::vector<fs::path> to_change = {note->path};
  // Which cards will be left out is not known yet, so all that are found have to be settled.
  for (const std::string& key : release.included_keys()) {
    if (const Member* member = cards.member(key)) to_change.push_back(member->card.path);
  }
  require_settled(cfg, to_change, options);

  // The date given now goes before the planned one, and today is the last resort. It must be set
  // before write_page, which puts it into the page's date line.
  release.deploy_date = options.deploy_date.value_or(release.deploy_date.value_or(cfg.today()));
  std::vector<fs::path> files = write_page(cfg, release, *note);
  // Others are to see the note's card accepted, with its images.
  std::ranges::move(draft_files(cfg, *note), std::back_inserter(files));
  std::vector<std::string> stamped, left_out;
  for (const Outcome& card : stamp_cards(cfg, release, cards, options.actor)) {
    if (!card.left_out.empty()) {
      // Takes effect on disk with the save below, along with the new status.
      release.exclude_key(card.key, card.left_out, options.actor);
      left_out.push_back(card.key);
      continue;
    }
    if (card.stamped) stamped.push_back(card.key);
    // A card stamped by an earlier attempt that failed is not reported as stamped, but its file is
    // still shared.
    files.push_back(card.path);
  }
  // Last, so that a publication which failed on the way can be repeated.
  release.status = PUBLISHED;
  release.published = Stamp{options.actor, date_text(cfg.today())};
  release.save(cfg);
  files.push_back(release_path(cfg, release.tag));
  // share_changes, called in the return statement, runs without the lock, so others need not wait
  // for it.
  lock.unlock();

  return {{"ok", true},
          {"published", true},
          {"tag", release.tag},
          {"path", std::string(RELEASES_DIR) + "/" + release.tag},
          {"stamped", stamped},
          {"left_out", left_out},
          {"deploy_date", date_or_null(release.deploy_date)},
          {"push", share_changes(cfg, files, "release " + release.tag, options)}};
}

}  // namespace tarnvel::release
