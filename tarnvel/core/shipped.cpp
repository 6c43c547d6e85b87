/*
 * Selects cards by lane, section or key, sorts them into dated, undated and already released ones,
 * and gives the result as JSON or as text. shipped() drives it: select_rows() filters the
 * collected records and has make_row() read each chosen card's file again for further fields, in
 * parallel; shipped() then puts the rows into their lists and sorts them. The to_json() functions
 * and print_shipped() only read that result. Whether a card is released is decided in
 * read_extras(), for the rows as well as for is_released().
 */
#include "tarnvel/core/shipped.h"

#include <algorithm>
#include <iostream>
#include <set>
#include <tuple>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/cards.h"

namespace tarnvel::shipped {
namespace {

using cards::CardRecord;

/// The texts of a list, the keys of a mapping or a single text, without blank ones. Numbers keep their
/// spelling: release 1.10 is not 1.1.
std::vector<std::string> texts_of(const Value& v) {
  std::vector<std::string> texts;
  const auto add = [&](std::string_view text) {
    if (!trim(text).empty()) texts.emplace_back(trim(text));
  };
  // The three steps all run on the same value and rely on the accessors of the other kinds giving
  // nothing. Of a mapping only the keys are kept.
  add(v.text());
  for (const Value& item : v.list()) add(item.is_number() ? source_text(item) : text_form(item));
  for (const auto& [key, value] : v.map()) add(key);
  return texts;
}

/// Whether the log tells of a move out of the finished lanes after that release.
bool reopened_since(const config::Config& cfg, std::string_view text, const std::string& tag) {
  // Searches from the end, so only what follows the last release under this tag counts. The " by "
  // after the tag keeps 1.1 from matching a line about 1.10.
  const std::size_t release = text.rfind(" — released in " + tag + " by ");
  // A tag without such a line in the log leaves nothing to compare with, and the card counts as
  // not reopened.
  if (release == std::string_view::npos) return false;
  // Only the target of a move matters: going from one of the `LANES` to another does not reopen a
  // card.
  return std::ranges::any_of(cards::flip_history(cfg, text.substr(release)),
                             [](const cards::Flip& move) { return !contains(LANES, move.second); });
}

/// Empty for a file that no longer reads as a card: its record is listed all the same.
Extras read_extras(const config::Config& cfg, const fs::path& path) {
  Value fields;
  std::string text;
  try {
    text = read_text(path);
    if (const auto front = front_matter(text)) fields = yaml_load(front->yaml);
  } catch (const Error&) {
    // With no fields, all texts and lists below come out empty, and so `released` is false. Only
    // `Error` is caught; other exceptions go on to the caller.
    fields = {};
  }
  const Value& card = fields.get("card");
  // Filled by position, so the order here has to match the order of the members in `Extras`.
  Extras extras = {trimmed_text(card.get("summary")), trimmed_text(card.get("layer")),
                   trimmed_text(card.get("epic")),    texts_of(card.get("components")),
                   texts_of(card.get("entities")),    texts_of(card.get("releasedIn")),
                   texts_of(card.get("documentedIn"))};
  // The check for an empty list has to come first, as `back()` needs an entry. Only the last tag
  // counts: a card released in 1.0, reopened and released again in 1.1 is released.
  extras.released = !extras.releasedIn.empty() && !reopened_since(cfg, text, extras.releasedIn.back());
  return extras;
}

// Runs on several threads at once for different cards, so it may only read `cfg` and the record
// and write to its own row.
ShippedRow make_row(const config::Config& cfg, const std::string& section, const CardRecord& card,
                    bool classify) {
  ShippedRow row;
  row.key = card.key;
  row.section = section;
  row.section_title = cfg.section_title_or_name(section);
  row.story = card.story;
  row.task = card.task;
  row.status = card.status;
  row.bucket = card.bucket;
  row.assignee = card.assignee;
  row.est = card.est;
  row.spent = card.spent;
  row.finish = card.finish;
  row.card = shown_path(card.path, cfg.root);
  row.parent = card.parent;
  row.changeClass = card.changeClass;
  row.userFacing = card.userFacing;
  row.extras = read_extras(cfg, card.path);
  // Stays unset unless it was asked for, and to_json() then leaves out the four keys that come
  // from it.
  if (classify) row.classification = change_class::classify(card, &cfg);
  return row;
}

std::set<std::string> picked_keys(const Query& query) {
  std::set<std::string> picked;
  // Brings keys into one form, so " shop-7" and "SHOP-7" become a single entry. Records are
  // compared with it exactly.
  for (const std::string& key : query.keys) picked.insert(upper(trim(key)));
  // A blank key must go: a set with only "" in it would count as a choice and match no card,
  // instead of meaning all cards.
  picked.erase("");
  return picked;
}

/// The rows of all picked cards or, without any, of all cards in the lanes.
std::vector<ShippedRow> select_rows(const config::Config& cfg, const Query& query,
                                    const std::set<std::string>& picked,
                                    const std::vector<std::string>& lanes) {
  // Picked keys replace the lanes, so such a card may stand in any bucket, but nodes are left out.
  // Unscheduled cards are skipped in both cases.
  const auto selected = [&](const CardRecord& card) {
    if (card.unscheduled) return false;
    if (!picked.empty()) return !card.node && picked.contains(card.key);
    return contains(lanes, card.bucket);
  };

  const cards::Sections sections = cards::collect(cfg);
  // Holds pointers into `sections`, which must therefore stay alive and unchanged until the rows
  // are made.
  std::vector<std::pair<const std::string*, const CardRecord*>> found;
  for (const cards::SectionCards& section : sections) {
    // The choice of sections applies to picked keys too: a card in another section is not found.
    if (!query.sections.empty() && !contains(query.sections, section.section)) continue;
    for (const CardRecord& card : section.cards) {
      if (selected(card)) found.emplace_back(&section.section, &card);
    }
  }
  // Has its full size before the threads start, so each index writes to its own element without a
  // lock and the order does not depend on which thread ends first.
  std::vector<ShippedRow> rows(found.size());
  parallel_for(found.size(), [&](std::size_t i) {
    rows[i] = make_row(cfg, *found[i].first, *found[i].second, query.classify);
  });
  return rows;
}

/// Rows without a finish date come first.
void sort_rows(std::vector<ShippedRow>& rows) {
  std::stable_sort(rows.begin(), rows.end(), [](const ShippedRow& a, const ShippedRow& b) {
    // Cards of the same day are ordered by key as text, so SHOP-10 comes before SHOP-9.
    return std::tie(a.finish, a.key) < std::tie(b.finish, b.key);
  });
}

List json_rows(const std::vector<ShippedRow>& rows) {
  List list;
  for (const ShippedRow& row : rows) list.push_back(to_json(row));
  return list;
}

std::string scope_text(const ShippedResult& result) {
  if (result.since && result.until)
    return "window " + date_text(*result.since) + " → " + date_text(*result.until);
  if (result.since) return "since " + date_text(*result.since);
  if (result.until) return "until " + date_text(*result.until);
  return "all time";
}

// Always shows one decimal: 3 and 2.5 give "3.0h est / 2.5h spent".
std::string hours(double est, double spent) {
  return fixed(est, 1) + "h est / " + fixed(spent, 1) + "h spent";
}

/// Cards picked by key may stand in any bucket.
std::string_view mark_of(std::string_view bucket) {
  const auto lane = std::ranges::find(LANES, bucket);
  // The position in `LANES` is the index into `LANE_MARK`, so both have to keep the same order and
  // length.
  return lane == LANES.end() ? "•" : LANE_MARK[lane - LANES.begin()];
}

void print_row(std::ostream& out, const ShippedRow& row) {
  // Needs a row with a finish date, which is read unchecked. print_shipped() passes only those of
  // `result.rows`, where shipped() puts no others.
  out << "   " << date_text(*row.finish) << "  " << mark_of(row.bucket) << ' ' << row.key << "  ["
      << field_text(row.extras.layer, "?") << "]  " << field_text(row.status, row.bucket) << "  @"
      << field_text(row.assignee, "unassigned") << "  " << hours(row.est, row.spent) << '\n';
  out << "      task: " << field_text(row.task, "(untitled)") << '\n';
  if (!row.extras.summary.empty() && row.extras.summary != row.task) {
    out << "      summary: " << row.extras.summary << '\n';
  }
  if (!row.extras.components.empty()) {
    out << "      components: " << join(row.extras.components, ", ") << '\n';
  }
  out << "      card: " << row.card << '\n';
}

}  // namespace

bool is_released(const config::Config& cfg, const CardRecord& card) {
  // Asks the record first, so the file is read only for a card that names a release; the file's
  // log then tells whether it was reopened.
  return !card.releasedIn.empty() && read_extras(cfg, card.path).released;
}

std::vector<std::string> lanes_of(std::string_view lane) {
  const std::string word = folded(lane);
  if (lane.empty() || word == "all") return {LANES.begin(), LANES.end()};
  // Any other word is passed on unchecked as the only lane; shipped() drops it if it is not one of
  // `LANES`.
  return {word};
}

Value to_json(const ShippedRow& row) {
  Map json{{"key", row.key},
           {"section", row.section},
           {"section_title", row.section_title},
           {"story", row.story},
           {"task", row.task},
           {"status", row.status},
           {"bucket", row.bucket},
           {"assignee", row.assignee},
           {"est", row.est},
           {"spent", row.spent},
           {"finish", date_or_null(row.finish)},
           {"card", row.card},
           {"parent", row.parent},
           {"changeClass", row.changeClass},
           {"userFacing", row.userFacing},
           {"summary", row.extras.summary},
           {"layer", row.extras.layer},
           {"epic", row.extras.epic},
           {"components", row.extras.components},
           {"entities", row.extras.entities},
           {"releasedIn", row.extras.releasedIn},
           {"documentedIn", row.extras.documentedIn}};
  // These keys hold what was worked out by the classification, next to `changeClass` and
  // `userFacing`, which are the card's own values.
  if (row.classification) {
    json.set("change_kind", row.classification->kind);
    json.set("user_facing", row.classification->user_facing);
    json.set("derived", row.classification->derived);
    json.set("reason", row.classification->reason);
  }
  return json;
}

Value to_json(const ShippedResult& result) {
  // `count` covers the dated rows only; the undated ones have their own list.
  return Map{{"since", date_or_null(result.since)},
             {"until", date_or_null(result.until)},
             {"lanes", result.lanes},
             {"count", result.rows.size()},
             {"rows", json_rows(result.rows)},
             {"undated", json_rows(result.undated)}};
}

ShippedResult shipped(const config::Config& cfg, const Query& query) {
  ShippedResult result;
  result.sections = cfg.section_titles;
  result.since = query.since;
  result.until = query.until;
  std::copy_if(query.lanes.begin(), query.lanes.end(), std::back_inserter(result.lanes),
               [](const std::string& lane) { return contains(LANES, lane); });
  // When no known lane is left, whether none was given or none was recognised, all of them are
  // taken.
  if (result.lanes.empty()) result.lanes.assign(LANES.begin(), LANES.end());
  // An empty list differs from none: once it exists, released cards are moved into it, and without
  // it they are treated like the others.
  if (query.exclude_released) result.released.emplace();

  const std::set<std::string> picked = picked_keys(query);
  for (ShippedRow& row : select_rows(cfg, query, picked, result.lanes)) {
    // The order of the cases decides: a released card without a date goes to `released`, not to
    // `undated`. The window is only asked for dated rows.
    if (result.released && row.extras.released) {
      result.released->push_back(std::move(row));
    } else if (!row.finish) {
      result.undated.push_back(std::move(row));
    } else if (!picked.empty() || ((!query.since || *row.finish >= *query.since) &&
                                   (!query.until || *row.finish <= *query.until))) {
      // Both ends of the window belong to it, so a card finished on the day of `since` or `until`
      // is in. Picked cards skip the window, and other rows outside it appear in no list.
      result.rows.push_back(std::move(row));
    }
  }
  sort_rows(result.rows);
  sort_rows(result.undated);
  if (result.released) sort_rows(*result.released);
  return result;
}

void print_shipped(const config::Config& cfg, const ShippedResult& result) {
  std::ostream& out = std::cout;
  double est = 0, spent = 0;
  int pending = 0;
  std::vector<std::vector<const ShippedRow*>> blocks;  // by section, in order of first appearance
  for (const ShippedRow& row : result.rows) {
    est += row.est;
    spent += row.spent;
    if (row.bucket == "totest") ++pending;
    // Rows are sorted by date, so those of one section need not be neighbours and the block has to
    // be searched for. `front()` is valid because a new block gets its first row right away.
    auto block = std::find_if(blocks.begin(), blocks.end(),
                              [&](const auto& rows) { return rows.front()->section == row.section; });
    // Inserting may move the vector's storage, so the iterator that `emplace` returns has to
    // replace the old one.
    if (block == blocks.end()) block = blocks.emplace(block);
    block->push_back(&row);
  }
  out << "== SHIPPED — " << cfg.project_name << " · " << scope_text(result) << " · lanes "
      << join(result.lanes, "+") << '\n';
  out << "   " << result.rows.size() << " card(s) · " << hours(est, spent);
  if (pending > 0) out << " · " << pending << " pending manager acceptance";
  out << '\n';
  if (result.rows.empty()) {
    out << "   nothing shipped in this window — widen --since or check --lane\n";
  }

  for (const auto& block : blocks) {
    const ShippedRow& first = *block.front();
    out << "\n== " << first.section_title << " (" << first.section << ") — " << block.size() << " card(s)\n";
    for (const ShippedRow* row : block) print_row(out, *row);
  }

  // Undated rows are in neither the count nor the hours above, and they are listed even when no
  // dated row was found.
  if (result.undated.empty()) return;
  out << "\n== UNDATED — " << result.undated.size()
      << " card(s) in lane with no dated finish in the Progress log\n"
         "   (cannot be windowed — ask whether each belongs in this release)\n";
  for (const ShippedRow& row : result.undated) {
    out << "   " << mark_of(row.bucket) << ' ' << row.key << "  " << field_text(row.status, row.bucket)
        << "  " << row.card << '\n';
  }
}

}  // namespace tarnvel::shipped
