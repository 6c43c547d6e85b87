/*
 * Turns a card file into a record, or into the reason why it has none. The way leads from the text
 * through its front matter and YAML to the `card` block, and a step that fails ends it with a skip
 * reason or, for a file that does not look like a card, with an empty result. The block is read
 * before the log, because the finish date depends on the bucket, which in turn depends on the
 * type. The body is cut into lines once, and the readings of the log share them.
 */
#include "tarnvel/core/cards/record.h"

#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/request.h"

namespace tarnvel::cards {

// `fill` puts the values in place of the names in braces. The first text also serves for broken
// fences, unfinished merges and files that are not UTF-8.
const char* const SKIP_NOT_YAML = "frontmatter is not YAML: {error}";
const char* const SKIP_NO_CARD_BLOCK = "no card: block — top-level keys: {keys} (indent them under card:)";
const char* const SKIP_NO_KEY = "card: block without key";

namespace {

std::vector<std::string> keys_of(const Value& map) {
  std::vector<std::string> keys;
  for (const auto& [key, value] : map.map()) keys.push_back(key);
  return keys;
}

/// The items of a list, the keys of a mapping, or the value itself as the only one.
std::vector<std::string> items_of(const Value& v, std::string (*text_of)(const Value&)) {
  if (v.is_map()) return keys_of(v);
  // A single text is never split: "K-2, K-3" stays one item.
  if (!v.is_list()) return {text_of(v)};
  std::vector<std::string> items;
  for (const Value& item : v.list()) items.push_back(text_of(item));
  return items;
}

void drop_blank_and_trim(std::vector<std::string>& texts) {
  for (std::string& text : texts) text = trim(text);
  std::erase(texts, "");
}

std::vector<std::string> labels_of(const Value& v) {
  // A bare number or a mapping gives no labels. Within a list a number is kept, but null, 0 and
  // blank items fall away: [' a ', ~, 0, 3] gives "a" and "3".
  if (!v.is_text() && !v.is_list()) return {};
  std::vector<std::string> labels = items_of(v, [](const Value& item) { return field_text(item); });
  drop_blank_and_trim(labels);
  return labels;
}

/// Release tags: 1.10 is another release than 1.1.
std::vector<std::string> tags_of(const Value& v) {
  // Stands before the test for truth and before any trimming, so a single text is kept as written:
  // 'v1 ' keeps its blank and '' gives one empty tag.
  if (v.is_text()) return {v.text()};
  if (!truthy(v)) return {};
  std::vector<std::string> tags =
      items_of(v, [](const Value& item) { return item.is_number() ? source_text(item) : text_form(item); });
  drop_blank_and_trim(tags);
  return tags;
}

std::vector<std::string> deps_of(const Value& v) {
  return truthy(v) ? items_of(v, text_form) : std::vector<std::string>();
}

std::optional<int> percent_of(const Value& v) {
  const std::string printed = text_form(v);
  // A view into `printed`, which therefore has to be a variable of its own. "40 %" is cut to "40 "
  // before it is parsed; 40.5 and true give nothing, and the caller falls back to the status.
  std::string_view text = trim(printed);
  while (text.ends_with('%')) text.remove_suffix(1);
  const auto percent = parse_int(text);
  if (!percent) return std::nullopt;
  // Clamped while still 64 bits wide, so that a huge number cannot overflow the int.
  return static_cast<int>(std::clamp<std::int64_t>(*percent, 0, 100));
}

std::optional<double> hours_of(const Value& v) { return parse_finite(text_form(v)); }

std::optional<Date> date_of(const Value& v) { return parse_date(trimmed_text(v)); }

void read_estimate(const Config& cfg, const Value& block, CardRecord& card) {
  if (const auto hours = hours_of(block.get("estimateHours"))) {
    card.est = clamp(*hours, cfg.est_min, cfg.est_max);
    card.estimated = true;
    return;
  }
  // Reached when the hours are missing or unreadable, such as "3h". A size is found in either
  // case, "s" as S; its hours are not clamped, and the card does not count as estimated.
  const auto size = cfg.tshirt_hours.find(upper(trimmed_text(block.get("estimate"))));
  card.est = size != cfg.tshirt_hours.end() ? size->second : cfg.default_hours;
}

/// Bucket, progress and hours of a card whose type is read already.
void read_work(const Config& cfg, const Value& block, CardRecord& card) {
  const Value& status = block.get("status");
  // A type with a status table of its own takes stage and progress from there, so the same status
  // name may mean another bucket than in the lifecycle of the hub.
  const bool own_table = !card.type.empty() && cfg.type_tables.contains(card.type);
  card.bucket = own_table ? cfg.status_entry(status, card.type).stage : norm_status(cfg, status);
  const bool done = card.bucket == "done";
  // A done card is at 100 whatever it says. Otherwise a readable number wins over the progress of
  // the status, and a written 0 is such a number, not a missing one.
  const auto progress = done ? 100 : percent_of(block.get("progress"));
  card.progress = progress ? *progress : cfg.status_progress(status, own_table ? card.type : "");
  read_estimate(cfg, block, card);
  card.spent = std::max(0.0, hours_of(block.get("spentHours")).value_or(0));
  // The hours spent play no part: 8 hours at 35 percent leave 5.2.
  card.remaining = done ? 0 : card.est * (1 - card.progress / 100.0);
}

/// Type, bucket, progress and hours, which depend on one another.
void read_state(const Config& cfg, const Value& block, CardRecord& card) {
  card.status = trimmed_text(block.get("status"));
  card.type = trimmed_text(block.get("type"));
  const auto type_in = [&](const auto& types) { return !card.type.empty() && types.contains(card.type); };
  card.node = type_in(cfg.hierarchy_types);
  card.unscheduled = !card.node && type_in(cfg.unscheduled_types);
  if (card.node) {
    card.bucket = "todo";
  } else {
    read_work(cfg, block, card);
  }
}

/// People write 1,5 hours, and the deadline as it stands in their calendar.
std::vector<std::string> unread_values(const Value& block, bool node) {
  std::vector<std::string> unread;
  const auto check = [&](std::string_view key, const auto& read, std::string_view expected) {
    const Value& value = block.get(key);
    // Missing and blank values are no complaint, nor are those that the reader clamps: 150 percent
    // reads as 100 and is not listed.
    if (!trimmed_text(value).empty() && !read(value))
      unread.push_back(std::string(key) + " " + literal(source_text(value)) + " is no " +
                       std::string(expected));
  };
  if (!node) {
    for (const std::string_view key : {"estimateHours", "spentHours"})
      check(key, hours_of, "number like 1.5");
    check("progress", percent_of, "number from 0 to 100");
  }
  for (const std::string_view key : {"deadline", "finishedOn"}) check(key, date_of, "date like 2025-03-05");
  return unread;
}

CardRecord make_record(const Config& cfg, const StatusNames& names, const Value& block, std::string_view body,
                       const fs::path& path) {
  CardRecord card;
  card.key = text_form(block.get("key"));
  card.story = field_text(block.get("story"));
  card.task = field_text(block.get("task"));
  card.labels = labels_of(block.get("labels"));
  card.priority = trimmed_text(block.get("priority"));
  card.priorityRank = cfg.priority_rank(card.priority);
  card.issueType = trimmed_text(block.get("issueType"));
  card.changeClass = trimmed_text(block.get("changeClass"));
  card.userFacing = trimmed_text(block.get("userFacing"));
  card.layer = trimmed_text(block.get("layer"));
  card.releasedIn = tags_of(block.get("releasedIn"));
  card.documentedIn = tags_of(block.get("documentedIn"));
  read_state(cfg, block, card);
  card.parent = upper(trimmed_text(block.get("parent")));
  card.scope = folded(field_text(block.get("scope")));
  card.grounding = folded(field_text(block.get("grounding"))) == "functional" ? "functional" : "technical";
  card.assignee = trimmed_text(block.get("assignee"));
  card.deps = deps_of(block.get("dependsOn"));

  const Lines lines = lines_unicode(body);
  const std::vector<LogLine> log = log_lines(lines);
  card.dod = dod_count(lines);
  card.history = flip_history(names, log);
  card.finish = date_of(block.get("finishedOn"));
  // A finishedOn that can be read wins over the log. The bucket must be set by now, since it
  // decides which moves finish the card.
  if (!card.finish) card.finish = finish_date(names, log, card.bucket);
  card.deadline = date_of(block.get("deadline"));
  card.requestBy = request::request_author(body);
  card.lastActivity = last_log_date(log);
  card.unread = unread_values(block, card.node);
  card.path = path;
  return card;
}

/// The front matter below as many empty lines as stand above it, so that errors name the lines of the file.
std::string yaml_of(std::string_view text, const FrontMatter& front) {
  const std::string_view above = text.substr(0, front.yaml_start);
  return std::string(std::count(above.begin(), above.end(), '\n'), '\n').append(front.yaml);
}

std::string not_yaml(std::string_view error) { return fill(SKIP_NOT_YAML, {{"error", std::string(error)}}); }

/// A merge that nobody has finished says more than where the marks of git confuse a reader. Git is not asked:
/// a hub is read every few seconds.
std::string not_yaml(std::string_view text, const ParseError& error) {
  const std::string unchosen = merges::unchosen(text);
  return not_yaml(unchosen.empty() ? lines_unicode(error.message()).front() : unchosen);
}

/// Editors put a byte-order mark or an empty line above the first fence, and people delete the second one:
/// such a card would vanish without a word, too.
std::string broken_fences(std::string_view text) {
  // An empty answer means that the file is not reported at all. Only a line beginning with "card:"
  // below the first line makes it worth a reason.
  if (text.find("\ncard:") == std::string_view::npos) return "";
  if (const std::string unchosen = merges::unchosen(text); !unchosen.empty()) return not_yaml(unchosen);
  // The byte-order mark takes three bytes in UTF-8.
  if (text.starts_with("\uFEFF")) text.remove_prefix(3);
  if (!trim(text).starts_with("---")) return "";
  return not_yaml("it must begin in the very first line, without a byte-order mark, and end with a line ---");
}

/// A file that is not UTF-8 would vanish without a word if it was not listed as skipped.
CardFile undecodable(const fs::path& path) {
  // Read a second time, with the bad bytes tolerated, only to see whether there is front matter;
  // without it the file is passed over in silence.
  const std::string text = read_text(path, {.lossy = true});
  return {{}, front_matter(text) ? not_yaml("not valid UTF-8") : ""};
}

CardFile read(const Config& cfg, const StatusNames& names, const fs::path& path) {
  std::string text;
  try {
    text = read_text(path);
  } catch (const DecodeError&) {
    return undecodable(path);
  }
  const auto front = front_matter(text);
  if (!front) return {{}, broken_fences(text)};

  Value fields;
  try {
    fields = yaml_load(yaml_of(text, *front));
  } catch (const ParseError& error) {
    return {{}, not_yaml(text, error)};
  }
  const Value& block = fields.get("card");
  if (!block.is_map()) {
    const std::vector<std::string> keys = keys_of(fields);
    return {{}, fill(SKIP_NO_CARD_BLOCK, {{"keys", keys.empty() ? "(none)" : join(keys, ", ")}})};
  }
  // Both an empty key and the number 0 count as none.
  if (!truthy(block.get("key"))) return {{}, SKIP_NO_KEY};

  CardRecord card = make_record(cfg, names, block, std::string_view(text).substr(front->end), path);
  // Taken last, because it is moved out of `fields`, from which the block was read. Evidence that
  // is no mapping, such as a list, ends up empty and does not cost the card.
  if (Value* evidence = fields.make_map().find("evidence")) card.evidence = std::move(evidence->make_map());
  return {std::move(card), ""};
}

}  // namespace

CardFile read_card(const Config& cfg, const StatusNames& names, const fs::path& path) {
  try {
    return read(cfg, names, path);
  } catch (const OsError&) {
    // A missing file or a directory gives neither a record nor a reason.
    return {};
  }
}

// Prepares the status names anew on every call; whoever reads many files keeps one StatusNames and
// calls read_card.
std::optional<CardRecord> parse_card(const Config& cfg, const fs::path& path) {
  return read_card(cfg, StatusNames(cfg), path).card;
}

// Fills only the type and what read_work derives; whether the type is a node is not asked.
CardRecord work_of(const Config& cfg, const Value& block) {
  CardRecord card;
  card.type = trimmed_text(block.get("type"));
  read_work(cfg, block, card);
  return card;
}

std::string norm_status(const Config& cfg, const Value& raw) {
  const auto bucket = cfg.status_lookup.find(folded(field_text(raw)));
  return bucket != cfg.status_lookup.end() ? bucket->second : "todo";
}

Value to_json(const CardRecord& card) {
  List history;
  for (const auto& [day, stage] : card.history) history.push_back(List{date_text(day), stage});
  return Map{
      {"key", card.key},
      {"story", card.story},
      {"task", card.task},
      {"labels", card.labels},
      {"priority", card.priority},
      {"priorityRank", card.priorityRank},
      {"issueType", card.issueType},
      {"changeClass", card.changeClass},
      {"userFacing", card.userFacing},
      {"layer", card.layer},
      {"releasedIn", card.releasedIn},
      {"documentedIn", card.documentedIn},
      {"status", card.status},
      {"type", card.type},
      {"node", card.node},
      {"unscheduled", card.unscheduled},
      {"parent", card.parent},
      {"scope", card.scope},
      {"grounding", card.grounding},
      {"bucket", card.bucket},
      {"progress", card.progress},
      {"assignee", card.assignee},
      {"est", card.est},
      {"estimated", card.estimated},
      {"spent", card.spent},
      {"remaining", card.remaining},
      {"deps", card.deps},
      {"evidence", card.evidence},
      {"dod", Map{{"done", card.dod.done}, {"total", card.dod.total}}},
      {"history", std::move(history)},
      {"finish", date_or_null(card.finish)},
      {"deadline", date_or_null(card.deadline)},
      {"requestBy", or_null(card.requestBy)},
      {"lastActivity", date_or_null(card.lastActivity)},
      {"path", path_text(card.path)},
  };
}

}  // namespace tarnvel::cards
