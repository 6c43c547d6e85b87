/*
 * Makes and renews the drafts of release notes and user guides, which are cards in the
 * Communications section. note_of or guide_of gathers the release's cards into a Draft, draft_text
 * fills the template with them, and write_draft stores the result beside a digest of its text.
 * renew_draft uses that digest to tell an untouched draft, which is written anew, from an edited
 * one, in which the table rows and the writer's material alone are replaced. Both writers take the
 * config lock first and the card's lock second. The guide functions at the end run through the
 * same steps with another key, type and template.
 */
#include <map>
#include <mutex>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/hub_commit.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/release/shared.h"
#include "tarnvel/core/section_list.h"

namespace tarnvel::release {
namespace {

const config::Section COMMUNICATIONS = {"communications", "📣 Communications", {}};
/// In place of the usual one, which would send agents here to plan cards.
constexpr std::string_view TRACKER_TEXT = R"(# 📣 Communications — Progress (team tracker)

The drafts of release notes and user guides lie here. A person accepts them, then publishes them on the board.

## Changelog (newest first — append one line at top)
)";
constexpr std::string_view EPIC = "Releases";
// The opening words have to stay in step with the MATERIAL pattern in with_cards_of, which finds
// the block by them when a draft is renewed.
constexpr std::string_view OUTLINE_TEXT =
    "<!-- Material for the writer, by story. This comment is never published.\n{stories}-->";

/// A card of the release, as the writer of a draft gets to know it.
struct Item {
  std::string key;
  CardRecord card;
  change_class::ChangeClassification kind;
  // Empty at first; the parallel pass in items_of fills it in.
  std::string summary;
};

std::vector<Item> items_of(const Config& cfg, const Release& release) {
  const HubCards cards(cfg);
  std::vector<Item> items;
  // A key without a card in the hub is passed over, so there can be fewer items than included
  // keys.
  for (const std::string& key : release.included_keys()) {
    const Member* member = cards.member(key);
    if (member) items.push_back({key, member->card, classify_card(cfg, release, member->card), ""});
  }
  // The vector has its full size before the threads start and each task writes to its own index,
  // so no element moves under another thread.
  parallel_for(items.size(), [&](std::size_t i) { items[i].summary = nodes::summary_of(items[i].card); });
  return items;
}

// Leaves out what is empty or goes without saying: S-1 with no kind, user_facing "no", bucket
// "done", task "Add cart" and no summary becomes "- S-1 · not user-facing · Add cart".
std::string outline_line(const Item& item) {
  std::string line = "- " + item.key;
  if (!item.kind.kind.empty()) line += " · " + item.kind.kind;
  if (item.kind.user_facing == "no") line += " · not user-facing";
  if (item.card.bucket != "done") line += " · " + item.card.status + ", not accepted yet";
  line += " · " + item.card.task;
  if (!item.summary.empty() && item.summary != item.card.task) line += " — " + item.summary;
  // inline_text also escapes comment marks, since a closing one in a task or summary would end the
  // comment around the outline and let the rest be published.
  return inline_text(line) + "\n";
}

std::string outline(const std::vector<Item>& items) {
  Map stories;  // title → lines, in the order in which they first appear
  for (const Item& item : items) stories[item.card.story].push_back(outline_line(item));
  std::string text;
  for (const auto& [story, lines] : stories) {
    text += "\nStory: " + inline_text(story) + "\n";
    for (const Value& line : lines.list()) text += line.text();
  }
  // Every story block begins with a newline, which sets it off by a blank line from what stands
  // above; the fallback begins the same way.
  return fill(OUTLINE_TEXT, {{"stories", text.empty() ? "\nNo card.\n" : text}});
}

/// What differs between the draft of a note and that of a guide.
struct Draft {
  std::string key;
  // Views, so they must refer to text that outlives the draft, such as the constants that note_of
  // and guide_of pass.
  std::string_view type, text;
  std::vector<Item> items;
  // The default lets note_of and guide_of give the first four members and append the rows
  // afterwards, when the items are known.
  std::vector<std::string> trace_rows = {};
};

// The template gets two sets of values that share some names but not their escaping: the title and
// language pass through the quoting helpers in the first set, while the second has the title as
// inline text. A release without a title goes by its tag.
std::string draft_text(const Config& cfg, const Release& release, const Draft& draft,
                       const std::string& actor) {
  const std::string title = collapse(release.title.empty() ? release.tag : release.title);
  return playbooks::fill_card(draft.text,
                              {{"key", draft.key},
                               {"epic", std::string(EPIC)},
                               {"title", playbooks::_yq(title)},
                               {"title_raw", playbooks::within_quotes(title)},
                               {"tag", release.tag},
                               {"language", playbooks::_yq(cfg.language)},
                               {"own_status", playbooks::_yq(cfg.status_entry("", draft.type).name)},
                               {"deploy", release.deploy_date ? date_text(*release.deploy_date) : R"("")"}},
                              {{"title_raw", inline_text(title)},
                               {"tag", release.tag},
                               {"language", language_name(cfg)},
                               {"pid", cfg.project_id},
                               {"date_line", date_line(release.tag, release.deploy_date)},
                               {"trace_rows", join(draft.trace_rows, "\n")},
                               {"outline", outline(draft.items)},
                               {"today", date_text(cfg.today())},
                               {"actor", inline_text(actor)}});
}

/// The draft's file: that of its card, when it is to be written anew, else a free one.
fs::path draft_file(const Config& cfg, const Draft& draft, bool reset) {
  const auto [card, section] = nodes::find_card(cfg, draft.key);
  // Without a card the name comes from the key in lower case, so REL-V1 goes to rel-v1.md in the
  // Communications folder.
  const fs::path file = card ? card->path : cfg.cards / COMMUNICATIONS.name / (lower(draft.key) + ".md");
  const std::string shown = shown_path(file, cfg.root);
  // Somebody's own card may bear the same key; its type tells it from a draft, and it is refused
  // even with reset.
  if (card && card->type != draft.type) {
    throw ReleaseError("a card " + draft.key + " exists that is no draft (" + shown +
                       ") — choose another tag");
  }
  // A draft whose front matter is broken is no card, and still holds somebody's words.
  if (tarnvel::exists(file) && !(card && reset)) throw ReleaseError("the draft exists: " + shown);
  own_folder(cfg, file.parent_path());
  return file;
}

/// Holds the digest of the text that a draft was made with.
fs::path fingerprint_file(const Config& cfg, std::string_view key) {
  // The leading dot keeps the file out of guide::card_files, which skips such names.
  return files_folder(cfg, key) / ".drafted";
}

fs::path write_draft(const Config& cfg, const Release& release, const Draft& draft, const std::string& actor,
                     bool reset) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  // Comes before the section and tracker are set up, so that a refused draft leaves neither
  // behind.
  const fs::path file = draft_file(cfg, draft, reset);
  // In a hub that declares no sections, a first one would shut out new cards from all the others.
  if (!cfg.sections.empty() && !contains(cfg.section_order, COMMUNICATIONS.name)) {
    const fs::path tracker = own_folder(cfg, cfg.cards / COMMUNICATIONS.name) / config::TRACKER_FILENAME;
    make_folders(tracker.parent_path());
    // Written when missing alone, so that the entries of an existing tracker survive.
    if (!is_file(tracker)) write_own(tracker, TRACKER_TEXT);
    scaffold::ensure_sections(cfg.root, {COMMUNICATIONS});
  }
  make_folders(file.parent_path());
  // The same decoded string is written and hashed, because the digest has to match what
  // renew_draft later reads from the file.
  const std::string text = decode_lossy(draft_text(cfg, release, draft, actor));
  const auto card_lock = locks::lock_card(file);
  write_own(file, text);
  // The digest follows the text. If writing it fails, an older digest or none remains, and the
  // next renewal merges into the draft instead of overwriting it.
  const fs::path fingerprint = fingerprint_file(cfg, draft.key);
  make_folders(own_folder(cfg, fingerprint.parent_path()));
  write_own(fingerprint, sha256_hex(text) + "\n");
  return file;
}

/// Whether nobody has touched the draft since it was made.
bool is_as_drafted(const Config& cfg, const Draft& draft, const std::string& text) {
  const fs::path fingerprint = fingerprint_file(cfg, draft.key);
  // trim drops the newline that write_draft puts after the digest. A draft without a fingerprint
  // counts as touched, which is the careful answer.
  return is_own_file(fingerprint) && trim(read_bytes(fingerprint)) == sha256_hex(text);
}

/// The fresh rows of a draft's table. What a writer has filled in beside the same card stays.
std::string merged_rows(std::string_view old, const std::string& fresh) {
  // Between the card and what is to be filled in stands the story, which may have got another name.
  static const Pattern ROW(R"(^(\|.*? \|)(.* \|)(.*\|).*\n)", Pattern::MULTILINE);
  // Keys and values are views into old. If a card has two rows, the later one counts.
  std::map<std::string_view, std::string_view> filled_in;
  for (const Pattern::Match& row : ROW.all(old)) filled_in[group_text(old, row, 1)] = group_text(old, row, 3);
  return ROW.replace(fresh, [&](const auto& row) {
    const auto known = filled_in.find(group_text(fresh, row, 1));
    // A fresh last cell that is empty is one for the writer to fill in. Where it holds text, as a
    // story does in the table of a note, the fresh row is taken whole.
    if (known == filled_in.end() || group_text(fresh, row, 3) != " |")
      return std::string(group_text(fresh, row, 0));
    // With the story renamed to Basket, the fresh "| S-1 | Basket | |" and the old row above give
    // "| S-1 | Basket | Chapter 2 |".
    return std::string(known->first).append(group_text(fresh, row, 2)).append(known->second) + "\n";
  });
}

/// The draft with the table and the writer's material of a fresh one.
std::string with_cards_of(const std::string& fresh, const std::string& text) {
  // What stands before \K, the heading, the column names and the separator, is needed to find the
  // table but is not replaced. The rows may be none, so that an empty table can gain some.
  static const Pattern ROWS(R"(^## 📋 Traceability.*\n\s*\|.*\n\|[-: |]+\n\K(?:\|.*\n)*)", Pattern::MULTILINE);
  static const Pattern MATERIAL(R"(<!-- Material for the writer[\s\S]*?-->)");
  const auto found = [&](const Pattern& pattern) {
    const std::vector<Pattern::Match> matches = pattern.all(fresh);
    return std::string(matches.empty() ? "" : group_text(fresh, matches[0], 0));
  };
  const std::string rows = found(ROWS), material = found(MATERIAL);
  const std::string renewed =
      ROWS.replace(text, [&](const auto& match) { return merged_rows(group_text(text, match, 0), rows); });
  // A writer who has deleted the material does not get it back, as there is nothing to replace.
  return MATERIAL.replace(renewed, [&](const auto&) { return material; });
}

fs::path renew_draft(const Config& cfg, const Release& release, const Draft& draft,
                     const std::string& actor) {
  // write_draft takes this lock and the card's again while they are held here, so both have to
  // allow that to the same thread.
  const std::lock_guard lock(config::config_lock(cfg.root));
  const fs::path file = draft_file(cfg, draft, true);
  const auto card_lock = locks::lock_card(file);
  // Read under the card's lock, so that the text which is compared and merged is the one that gets
  // replaced.
  const std::string text = read_text(file);
  if (is_as_drafted(cfg, draft, text)) return write_draft(cfg, release, draft, actor, true);
  // The fingerprint is not renewed here, or the next renewal would take the merged text for an
  // untouched draft and overwrite the writer's words.
  write_own(file, with_cards_of(decode_lossy(draft_text(cfg, release, draft, actor)), text));
  return file;
}

Draft note_of(const Config& cfg, const Release& release) {
  // guide_of makes no such demand, so a guide can still be drafted or renewed after the release is
  // published.
  if (release.status == PUBLISHED) {
    throw ReleaseError("release " + release.tag + " is published — start a new tag");
  }
  Draft note = {note_key(release.tag), NOTE_TYPE, playbooks::RELEASE_NOTE_TEMPLATE, items_of(cfg, release)};
  for (const Item& item : note.items) {
    note.trace_rows.push_back(table_row({item.key, item.card.status, item.card.story}));
  }
  return note;
}

Draft guide_of(const Config& cfg, const Release& release) {
  Draft guide = {guide::guide_key(release.tag), guide::GUIDE_TYPE, playbooks::USER_GUIDE_TEMPLATE,
                 items_of(cfg, release)};
  // A card needs a plain "yes" to come into the guide; one with an empty or other value is left
  // out.
  std::erase_if(guide.items, [](const Item& item) { return item.kind.user_facing != "yes"; });
  // The empty third cell is the writer's, and merged_rows carries over what was put there.
  for (const Item& item : guide.items) guide.trace_rows.push_back(table_row({item.key, item.card.story, ""}));
  return guide;
}

}  // namespace

// A card of another type counts as none here, whereas draft_file refuses to go on with it.
std::optional<CardRecord> draft_card(const Config& cfg, const std::string& key, std::string_view type) {
  std::optional<CardRecord> card = nodes::find_card(cfg, key).first;
  return card && card->type == type ? card : std::nullopt;
}

void require_accepted(const CardRecord& card, std::string_view what) {
  if (card.bucket == "done") return;
  throw ReleaseError("the " + std::string(what) + " " + card.key + " is " +
                     field_text(card.status, card.bucket) + " — accept it first");
}

std::string body_of(const fs::path& card) {
  const std::string text = read_text(card);
  const auto front = front_matter(text);
  return text.substr(front ? front->end : 0);
}

// The last matching entry in the body is the current wish. The closing underscore is optional and
// outside the second group, so "Shorter intro_" yields "Shorter intro". The value is null without
// a card, outside the "revise" bucket or when no entry matches.
Value rework_wish(const std::optional<CardRecord>& card) {
  static const Pattern ENTRY(R"(^- _(\d{4}-\d\d-\d\d) — (.*?)_?[ \t]*$)", Pattern::MULTILINE);
  if (!card || card->bucket != "revise") return {};
  const std::string body = body_of(card->path);
  const std::vector<Pattern::Match> entries = ENTRY.all(body);
  if (entries.empty()) return {};
  return Map{{"on", group_text(body, entries.back(), 1)}, {"text", group_text(body, entries.back(), 2)}};
}

std::string language_name(const Config& cfg) {
  const std::string name = inline_text(cfg.language);
  return name.empty() ? "that of the cards" : name;
}

// The wording has to fit DATE_LINE in publish.cpp, which finds this line in the note and puts the
// final date in.
std::string date_line(const std::string& tag, const std::optional<Date>& deploy_date) {
  return "Release " + tag + " · " + (deploy_date ? date_text(*deploy_date) : "not scheduled");
}

std::string note_key(std::string_view tag) { return "REL-" + upper(valid_tag(tag)); }

std::optional<CardRecord> note_card(const Config& cfg, std::string_view tag) {
  return draft_card(cfg, note_key(tag), NOTE_TYPE);
}

Value revise_note(const Config& cfg, std::string_view tag) { return rework_wish(note_card(cfg, tag)); }

// note_of runs before write_draft takes the config lock, so the cards are gathered outside it.
fs::path draft(const Config& cfg, const Release& release, const std::string& actor, bool reset) {
  return write_draft(cfg, release, note_of(cfg, release), actor, reset);
}

fs::path renew(const Config& cfg, const Release& release, const std::string& actor) {
  return renew_draft(cfg, release, note_of(cfg, release), actor);
}

std::string share_draft(const Config& cfg, const CardRecord& draft, std::string_view tag) {
  std::vector<fs::path> files = draft_files(cfg, draft);
  // The release's own file goes into the same commit as the draft's files.
  files.push_back(release_path(cfg, tag));
  return hub_commit::share(cfg.root, files, draft.key + ": written for release " + std::string(tag));
}

}  // namespace tarnvel::release

namespace tarnvel::guide {

using namespace release;

std::string guide_key(std::string_view tag) { return "GUIDE-" + upper(valid_tag(tag)); }

std::optional<CardRecord> guide_card(const Config& cfg, std::string_view tag) {
  return draft_card(cfg, guide_key(tag), GUIDE_TYPE);
}

Value revise_guide(const Config& cfg, std::string_view tag) { return rework_wish(guide_card(cfg, tag)); }

// write_draft and guide_of stand in the unnamed namespace of release and are reached through the
// using directive, so this function has to stay in the same source file.
fs::path draft(const Config& cfg, const Release& release, const std::string& actor, bool reset) {
  return write_draft(cfg, release, guide_of(cfg, release), actor, reset);
}

fs::path renew(const Config& cfg, const Release& release, const std::string& actor) {
  return renew_draft(cfg, release, guide_of(cfg, release), actor);
}

}  // namespace tarnvel::guide
