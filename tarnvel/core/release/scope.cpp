/*
 * Works out which cards a release holds, and reports that choice, the list of releases and a text
 * search over published pages as rows. The function gather turns a scope into a Release for both
 * new_release and preview_release; where the scope names no dates, default_period continues from
 * earlier published releases. The functions scope_json and list_with_state each read the cards
 * once into a HubCards and take their lookups from it. Keys enter include and wanted upper-cased,
 * and the later lookups rely on that.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/release/shared.h"
#include "tarnvel/core/shipped.h"

namespace tarnvel::release {
namespace {

constexpr std::string_view DEFAULT_REASON = "unticked on the board";
// One limit for a whole search, not for each page. Release pages are read first, so they can use
// up all hundred hits before a chapter is opened.
constexpr std::size_t MOST_HITS = 100;

Release gather(const Config& cfg, const Scope& scope) {
  // One given end is enough to set the default aside: a scope with only `until` keeps an open
  // start.
  const Period period = scope.since || scope.until ? Period{scope.since, scope.until} : default_period(cfg);
  const shipped::ShippedResult found = shipped::shipped(cfg, {.since = period.since,
                                                              .until = period.until,
                                                              .lanes = scope.lanes,
                                                              .keys = scope.keys,
                                                              .exclude_released = true});
  Release release;
  release.title = scope.title;
  release.since = period.since;
  release.until = period.until;
  release.lanes = found.lanes;
  release.deploy_date = scope.deploy_date;
  release.created = {scope.actor, date_text(cfg.today())};

  // A key enters include once, at its first appearance, so a card found in both rows and undated
  // is not listed twice.
  std::set<std::string> seen;
  const auto take = [&](const std::vector<shipped::ShippedRow>& rows) {
    for (const shipped::ShippedRow& row : rows) {
      if (seen.insert(upper(row.key)).second) release.include.push_back(upper(row.key));
    }
  };
  take(found.rows);
  // Blank keys pick nothing, and then `undated` holds every card without a date.
  if (std::ranges::any_of(scope.keys, [](const std::string& key) { return !trim(key).empty(); })) {
    take(found.undated);
    for (const auto* rows : {&found.rows, &found.undated}) {
      // Cards picked by key from outside the release's lanes go into wanted. LeftOut::reason lets
      // those through, where it would otherwise call them not finished.
      for (const shipped::ShippedRow& row : *rows)
        if (!contains(release.lanes, row.bucket)) release.wanted.push_back(upper(row.key));
    }
    // A release picked by key covers no stretch of time. With both ends empty, default_period
    // passes it over, so it cannot move the start of the next release.
    release.since = release.until = std::nullopt;
  }
  return release;
}

Map scope_row(const Config& cfg, const Release& release, const Member& member, bool included,
              const std::string& exclude_reason = "", const std::string& left_out = "") {
  const CardRecord& card = member.card;
  const change_class::ChangeClassification kind = classify_card(cfg, release, card);
  return {{"key", upper(card.key)},
          {"section", member.section},
          {"section_title", cfg.section_title_or_name(member.section)},
          {"story", card.story},
          {"task", card.task},
          {"status", card.status},
          {"bucket", card.bucket},
          {"finish", date_or_null(card.finish)},
          {"change_kind", kind.kind},
          {"user_facing", kind.user_facing},
          {"derived", kind.derived},
          {"reason", kind.reason},
          {"included", included},
          {"exclude_reason", exclude_reason},
          {"left_out", left_out}};
}

List included_rows(const Config& cfg, const Release& release, const HubCards& cards) {
  // When two exclusions name the same key, the later reason wins.
  std::unordered_map<std::string, std::string> reasons;
  for (const Exclusion& entry : release.exclude) reasons[entry.key] = entry.reason;
  const Member nobody = Member();
  const LeftOut left_out(cfg, release);
  // The list gets its full size first, so that each parallel step writes only its own slot: no
  // lock is needed and the order of include is kept.
  List rows(release.include.size());
  parallel_for(rows.size(), [&](std::size_t i) {
    const std::string& key = release.include[i];
    const Member* member = cards.member(key);
    const auto excluded = reasons.find(key);
    const bool included = excluded == reasons.end();
    // Only a card that exists, is not excluded and still waits for publication can be left out
    // later; for the others the text stays empty.
    const bool awaited = member && included && release.status != PUBLISHED;
    Map row = scope_row(cfg, release, member ? *member : nobody, included, included ? "" : excluded->second,
                        awaited ? left_out.reason(member->card) : "");
    // The row was built from an empty Member, so the key and a visible task text are put in here.
    // A vanished card thus still shows up in the list.
    if (!member) row.merge({{"key", key}, {"task", "— card not found"}});
    rows[i] = std::move(row);
  });
  return rows;
}

/// Finished cards that no period can catch, for they do not say when.
List undated_rows(const Config& cfg, const Release& release, const HubCards& cards) {
  List rows;
  if (release.status == PUBLISHED) return rows;
  // Built from include without regard to exclusions, so a listed card that someone excluded is not
  // offered a second time as undated.
  const std::set<std::string> held(release.include.begin(), release.include.end());
  for (const Member& member : cards.members()) {
    const CardRecord& card = member.card;
    if (!card.finish && !card.unscheduled && contains(release.lanes, card.bucket) &&
        !held.contains(upper(card.key)) && !shipped::is_released(cfg, card)) {
      rows.push_back(scope_row(cfg, release, member, false));
    }
  }
  return rows;
}

Value draft_state(const CardRecord* card) {
  // The result is null without a draft, which tells "no draft yet" apart from a draft with empty
  // fields.
  if (!card) return {};
  return Map{{"key", card->key}, {"status", card->status}, {"bucket", card->bucket}};
}

/// Adds the lines of a page that hold all words.
void search_page(const Config& cfg, const fs::path& page, const std::string& tag,
                 const std::vector<std::string_view>& words, List& hits) {
  if (hits.size() >= MOST_HITS || !is_own_file(page)) return;
  const std::string text = read_text(page, {.lossy = true});
  const std::string title = title_of(text, tag.empty() ? page.stem().string() : tag);
  std::string heading;
  int number = 0;
  for (const std::string_view line : lines_lf(text)) {
    ++number;
    // Set before the line is matched, so a hit on a heading line reports that heading itself.
    // Deeper headings such as "### Setup" do not match and leave the last "## " heading in force.
    if (line.starts_with("## ")) heading = trim(line.substr(2));
    const std::string searched = lower(line);
    // Words match anywhere in the line, so "port" also finds "export". They must arrive in lower
    // case, as the line is lowered here.
    const auto holds = [&](std::string_view word) { return searched.find(word) != std::string::npos; };
    if (hits.size() >= MOST_HITS || !std::ranges::all_of(words, holds)) continue;
    hits.push_back(Map{{"tag", tag},
                       {"title", title},
                       {"heading", heading},
                       {"line", number},
                       {"text", trim(line)},
                       {"path", shown_path(page, cfg.root)}});
  }
}

}  // namespace

Release new_release(const Config& cfg, std::string_view given, const Scope& scope) {
  const std::string tag = valid_tag(given);
  // They would share their draft cards, and on most machines their folder.
  for (const std::string& other : list_names(cfg.root / RELEASES_DIR)) {
    // With "v1.2" on disk, "V1.2" is refused too. A folder without a release file does not block
    // the tag.
    if (lower(other) == lower(tag) && tarnvel::exists(release_path(cfg, other))) {
      throw ReleaseError("release " + other + " exists");
    }
  }
  Release release = gather(cfg, scope);
  release.tag = tag;
  if (release.title.empty()) release.title = tag;
  return release;
}

// The tag stays empty, by which scope_json knows that there are no drafts to look up.
Release preview_release(const Config& cfg, const Scope& scope, const Value& exclude) {
  Release release = gather(cfg, scope);
  exclude_entries(release, exclude, scope.actor);
  return release;
}

bool exclude_entries(Release& release, const Value& entries, std::string_view actor) {
  bool changed = false;
  // Entries without a key are skipped. The `|=` still calls exclude_key after an earlier change,
  // so all the others are applied, and the result tells whether at least one made a difference.
  for (const Value& entry : entries.list()) {
    if (!truthy(entry.get("key"))) continue;
    changed |= release.exclude_key(text_form(entry.get("key")),
                                   field_text(entry.get("reason"), DEFAULT_REASON), actor);
  }
  return changed;
}

Value Period::to_json() const { return Map{{"since", date_or_null(since)}, {"until", date_or_null(until)}}; }

Period default_period(const Config& cfg) {
  // An empty start means open. It stays so until a release below qualifies, since an empty
  // optional compares less than any date.
  Period period = {std::nullopt, cfg.today()};
  for (const Release& release : list_releases(cfg)) {
    // A release without a period, or without the "done" lane, may have left finished cards behind,
    // so it must not move the start.
    const bool took_all = (release.since || release.until) && contains(release.lanes, "done");
    if (release.status != PUBLISHED || !took_all) continue;
    // Cards were gathered on the day the release was made, whatever later end its period names. That day
    // counts for both releases, so that work finished in its evening does not fall between them.
    std::optional<Date> last_day = parse_date(release.created.on);
    // The earlier of the two days counts. Made on 10 May with an end of 31 May, the release gives
    // 10 May; with an end of 7 May it gives 7 May. If the creation day cannot be parsed, the end
    // stands in for it.
    if (release.until && (!last_day || release.until < last_day)) last_day = release.until;
    period.since = std::max(period.since, last_day);
  }
  return period;
}

Map scope_json(const Config& cfg, const Release& release) {
  const HubCards cards(cfg);
  const bool tagged = !release.tag.empty();
  Value period = Period{release.since, release.until}.to_json();
  period["lanes"] = release.lanes;
  // The count covers only included keys, while rows also lists the excluded ones, so the two can
  // differ.
  return {{"tag", release.tag},
          {"title", release.title},
          {"status", release.status},
          {"deploy_date", date_or_null(release.deploy_date)},
          {"period", period},
          {"rows", included_rows(cfg, release, cards)},
          {"undated", undated_rows(cfg, release, cards)},
          {"count", release.included_keys().size()},
          {"note", tagged ? draft_state(cards.draft(note_key(release.tag))) : Value()},
          {"guide", tagged ? draft_state(cards.draft(guide::guide_key(release.tag))) : Value()}};
}

List list_with_state(const Config& cfg) {
  const std::vector<Release> releases = list_releases(cfg);
  // Returns before the cards are read, which spares that work in a hub without releases.
  if (releases.empty()) return {};
  const HubCards cards(cfg);
  List rows;
  for (const Release& release : releases) {
    Map row = {{"kind", NOTE_TYPE},
               {"tag", release.tag},
               {"title", release.title},
               {"status", release.status},
               {"deploy_date", date_or_null(release.deploy_date)},
               {"count", release.included_keys().size()},
               {"card", draft_state(cards.draft(note_key(release.tag)))},
               {"path", std::string(RELEASES_DIR) + "/" + release.tag}};
    // Copied, not moved, because the guide's row below is made by changing this one.
    rows.push_back(row);

    const CardRecord* card = cards.draft(guide::guide_key(release.tag));
    if (!card) continue;
    // Tag, title, deploy date and count carry over from the note's row. The guide counts as
    // published once its card lists this tag in documentedIn, whatever the release's own status
    // is.
    row.merge({{"kind", guide::GUIDE_TYPE},
               {"status", contains(card->documentedIn, release.tag) ? PUBLISHED : "draft"},
               {"card", draft_state(card)},
               {"path", guide::GUIDE_DIR}});
    rows.push_back(std::move(row));
  }
  return rows;
}

List search_releases(const Config& cfg, std::string_view q) {
  const std::string asked = lower(q);
  // The words are views into `asked`, which must therefore live until the search ends.
  const std::vector<std::string_view> words = split_space(asked);
  List hits;
  // Without this, a blank query would match every line, since all_of is true for no words.
  if (words.empty()) return hits;
  for (const Release& release : list_releases(cfg)) {
    if (release.status != PUBLISHED) continue;
    search_page(cfg, release_folder(cfg, release.tag) / INDEX_PAGE, release.tag, words, hits);
  }
  const fs::path chapters = own_folder(cfg, cfg.root / guide::GUIDE_DIR);
  for (const std::string& slug : chapters_in(chapters)) {
    search_page(cfg, chapters / (slug + ".md"), "", words, hits);
  }
  return hits;
}

}  // namespace tarnvel::release
