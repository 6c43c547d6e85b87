/*
 * Keeps the record of a release in a JSON file inside a folder named after its tag, and carries
 * decisions about single cards back to those cards. Loading checks the tag, parses the file and
 * builds a Release, whose editing methods then change memory only. Saving writes the file first
 * and the cards after it, guided by two sets of unsaved keys that add_key and decide fill. Card
 * keys are trimmed and put in upper case on the way in, so later comparisons are plain string
 * equality.
 */
#include <algorithm>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/release/shared.h"
#include "tarnvel/core/upload_name.h"

namespace tarnvel::release {
namespace {

constexpr std::string_view RELEASE_FILE = "release.json";
/// Leaves room for "GUIDE-" in a card key of 40 characters.
constexpr std::size_t LONGEST_TAG = 32;

// The tag becomes a folder name, so more than its characters is tested. A leading dot or hyphen
// and any ".." are refused here, while "nul" passes the character tests and is left to the last
// check.
bool is_tag(std::string_view tag) {
  const auto is_alnum = [](char c) { return is_ascii_letter(c) || is_ascii_digit(c); };
  return !tag.empty() && tag.size() <= LONGEST_TAG && is_alnum(tag[0]) &&
         std::ranges::all_of(tag, [&](char c) { return is_alnum(c) || c == '-' || c == '_' || c == '.'; }) &&
         tag.find("..") == std::string_view::npos && files::_safe_upload_name(tag);
}

std::string stored_key(std::string_view key) { return upper(trim(key)); }

Value to_json(const Stamp& stamp) { return Map{{"by", stamp.by}, {"on", stamp.on}}; }
Stamp read_stamp(const Value& v) { return {field_text(v.get("by")), field_text(v.get("on"))}; }

// A part that was not decided is left out of the JSON instead of being written as an empty string.
Value to_json(const Decision& decision) {
  Map json;
  if (!decision.kind.empty()) json.set("kind", decision.kind);
  if (!decision.user_facing.empty()) json.set("user_facing", decision.user_facing);
  json.merge({{"by", decision.by}, {"on", decision.on}});
  return json;
}

Release read_release(const std::string& folder_name, const Value& fields) {
  Release release;
  // Where folders ignore letter case, the file knows how the tag is spelled.
  const std::string& written = fields.get("tag").text();
  // The spelling in the file counts only if it differs from the folder name in nothing but letter
  // case. Otherwise the folder name wins, so a copied folder does not pass for the release it was
  // copied from.
  release.tag = is_tag(written) && lower(written) == lower(folder_name) ? written : folder_name;
  release.title = field_text(fields.get("title"), release.tag);
  release.status = field_text(fields.get("status"), release.status);
  release.since = parse_date(fields.get("since").text());
  release.until = parse_date(fields.get("until").text());
  for (const Value& lane : fields.get("lanes").list()) release.lanes.push_back(text_form(lane));
  release.deploy_date = parse_date(fields.get("deploy_date").text());
  for (const Value& key : fields.get("include").list()) release.include.push_back(stored_key(text_form(key)));
  for (const Value& key : fields.get("wanted").list()) release.wanted.push_back(stored_key(text_form(key)));
  for (const Value& entry : fields.get("exclude").list()) {
    const Stamp stamp = read_stamp(entry);
    release.exclude.push_back(
        {stored_key(field_text(entry.get("key"))), field_text(entry.get("reason")), stamp.by, stamp.on});
  }
  for (const auto& [key, entry] : fields.get("decisions").map()) {
    const Stamp stamp = read_stamp(entry);
    release.decisions.push_back({stored_key(key), field_text(entry.get("kind")),
                                 field_text(entry.get("user_facing")), stamp.by, stamp.on});
  }
  release.created = read_stamp(fields.get("created"));
  // An unpublished release has null here, as to_dict writes it, and published then stays unset.
  if (fields.get("published").is_map()) release.published = read_stamp(fields.get("published"));
  return release;
}

void write_to_card(const Config& cfg, const std::string& tag, const Decision& decision,
                   const CardRecord& card) {
  Map changes;
  // Only real differences are collected. A decision that the card already agrees with causes no
  // edit and no log line.
  if (!decision.kind.empty() && decision.kind != card.changeClass) changes.set("changeClass", decision.kind);
  if (!decision.user_facing.empty() &&
      decision.user_facing != change_class::valid_user_facing(card.userFacing)) {
    changes.set("userFacing", decision.user_facing);
  }
  if (changes.empty() || card.node) return;
  mutate::edit_card(card.path, changes,
                    {.log = "classified for release " + tag + " by " + decision.by,
                     .today = cfg.today(),
                     .valid_change_kinds = change_class::kinds_of(&cfg)});
}

// Orders by day of creation, then by tag with numbers compared as numbers: of two releases made on
// one day, v10 comes before v9.
bool is_newer(const Release& a, const Release& b) {
  if (a.created.on != b.created.on) return a.created.on > b.created.on;
  return NaturalKey(a.tag).compare(NaturalKey(b.tag)) > 0;
}

}  // namespace

std::string valid_tag(std::string_view tag) {
  if (!is_tag(trim(tag))) {
    throw ReleaseError("bad release tag " + literal(tag) +
                       " — use letters, digits, dots, hyphens and underscores");
  }
  return std::string(trim(tag));
}

fs::path release_path(const Config& cfg, std::string_view tag) {
  return release_folder(cfg, tag) / RELEASE_FILE;
}

Release Release::load(const Config& cfg, std::string_view tag) {
  const std::string name = valid_tag(tag);
  const fs::path file = release_path(cfg, name);
  if (!tarnvel::exists(file)) throw ReleaseError("unknown release " + name);
  // Stays null if the file is not an own file or does not parse, so both cases end in the same
  // refusal as JSON without a "release" map.
  Value document;
  try {
    if (is_own_file(file)) document = json_parse_any(read_bytes(file));
  } catch (const Error&) {
    // refused below
  }
  if (!document.get("release").is_map()) {
    throw ReleaseError(shown_path(file, cfg.root) + ": not a release file");
  }
  return read_release(name, document.get("release"));
}

// Returns whether the text of the release file changed. Edits made to cards do not count.
bool Release::save(const Config& cfg) {
  std::optional<HubCards> cards;
  // Opened only if there are keys to look up. Both uses of the pointer below depend on one of the
  // two sets being filled.
  if (!unsaved_decisions_.empty() || !unsaved_additions_.empty()) cards.emplace(cfg);
  if (!unsaved_additions_.empty()) {
    const LeftOut left_out(cfg, *this);
    for (const std::string& key : unsaved_additions_) {
      const Member* member = cards->member(key);
      // Only a card that would otherwise be left out is noted as wanted. This must happen before
      // to_dict runs, or the file would lack the key.
      if (member && !left_out.reason(member->card).empty()) wanted.push_back(key);
    }
  }
  const fs::path file = release_path(cfg, tag);
  const std::string text = json_pretty(to_dict()) + "\n";
  const bool is_new = !is_own_file(file) || read_bytes(file) != text;
  make_folders(file.parent_path());
  if (is_new) write_own(file, text);
  unsaved_additions_.clear();

  // The cards come after the file, and the set is cleared only after the loop. If an edit throws,
  // the next save goes through the same decisions again and skips cards that already agree.
  for (const Decision& decision : decisions) {
    if (!unsaved_decisions_.contains(decision.key)) continue;
    if (const Member* member = cards->member(decision.key)) write_to_card(cfg, tag, decision, member->card);
  }
  unsaved_decisions_.clear();
  return is_new;
}

Value Release::to_dict() const {
  List exclusions;
  for (const Exclusion& entry : exclude) {
    exclusions.push_back(
        Map{{"key", entry.key}, {"reason", entry.reason}, {"by", entry.by}, {"on", entry.on}});
  }
  Map decided;
  for (const Decision& decision : decisions) decided.set(decision.key, to_json(decision));
  return Map{{"release", Map{{"tag", tag},
                             {"title", title.empty() ? tag : title},
                             {"status", status},
                             {"since", date_or_null(since)},
                             {"until", date_or_null(until)},
                             {"lanes", lanes},
                             {"deploy_date", date_or_null(deploy_date)},
                             {"include", include},
                             {"wanted", wanted},
                             {"exclude", exclusions},
                             {"decisions", decided},
                             {"created", to_json(created)},
                             {"published", published ? to_json(*published) : Value()}}}};
}

std::set<std::string> Release::excluded_keys() const {
  std::set<std::string> keys;
  for (const Exclusion& entry : exclude) keys.insert(entry.key);
  return keys;
}

// Excluded keys stay in include and are filtered out here, so lifting an exclusion puts a card
// back in its old place.
std::vector<std::string> Release::included_keys() const {
  const std::set<std::string> excluded = excluded_keys();
  std::vector<std::string> keys = include;
  std::erase_if(keys, [&](const std::string& key) { return excluded.contains(key); });
  return keys;
}

// Returns whether anything changed. For a key that is in both lists it drops the exclusion and
// returns true; a second call returns false.
bool Release::include_key(std::string_view given) {
  const std::string key = stored_key(given);
  if (key.empty()) return false;
  const bool was_excluded = std::erase_if(exclude, [&](const Exclusion& e) { return e.key == key; }) > 0;
  if (contains(include, key)) return was_excluded;
  include.push_back(key);
  return true;
}

// Unlike include_key, this remembers that the card was named on purpose. It can return false and
// still lead save to change the file, through wanted.
bool Release::add_key(std::string_view given) {
  unsaved_additions_.insert(stored_key(given));
  return include_key(given);
}

// Refuses a key that is not included or is excluded already, so the first reason and actor stand.
bool Release::exclude_key(std::string_view given, std::string_view reason, std::string_view actor) {
  const std::string key = stored_key(given);
  if (!contains(include, key) || std::ranges::find(exclude, key, &Exclusion::key) != exclude.end()) {
    return false;
  }
  exclude.push_back({key, std::string(reason), std::string(actor), date_text(today())});
  return true;
}

void Release::decide(std::string_view given, std::string_view actor, const Choice& choice,
                     const Config& cfg) {
  const std::string key = stored_key(given);
  const auto earlier = std::ranges::find(decisions, key, &Decision::key);
  // Works on a copy. A refused choice throws before anything is stored, and a call that sets only
  // one part keeps the other from the earlier decision.
  Decision decision = earlier != decisions.end() ? *earlier : Decision();
  if (choice.kind) {
    decision.kind = change_class::valid_kind(*choice.kind, &cfg);
    if (decision.kind.empty())
      throw ReleaseError(literal(*choice.kind) + " is not a change kind of this hub");
  }
  if (choice.user_facing) {
    decision.user_facing = change_class::valid_user_facing(*choice.user_facing);
    if (decision.user_facing.empty()) throw ReleaseError("user-facing is yes or no");
  }
  decision.key = key;
  decision.by = actor;
  decision.on = date_text(cfg.today());
  (earlier != decisions.end() ? *earlier : decisions.emplace_back()) = std::move(decision);
  unsaved_decisions_.insert(key);
}

std::vector<Release> list_releases(const Config& cfg) {
  std::vector<Release> releases;
  for (const std::string& name : list_names(cfg.root / RELEASES_DIR)) {
    // Folders without a usable tag or a release file are passed over silently; a release file that
    // cannot be loaded is reported and skipped.
    if (!is_tag(name) || !tarnvel::exists(cfg.root / RELEASES_DIR / name / RELEASE_FILE)) continue;
    try {
      releases.push_back(Release::load(cfg, name));
    } catch (const ReleaseError& error) {
      swallowed("release " + name + " is left out", error);
    }
  }
  std::ranges::stable_sort(releases, is_newer);
  return releases;
}

}  // namespace tarnvel::release
