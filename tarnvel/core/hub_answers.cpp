/*
 * Turns the raw answers of a project wizard into checked `WizardAnswers`, or throws a refusal at
 * the first answer that does not fit. `check_answers` wraps the answers in an `Entry`, which
 * converts values and knows under which answer to report a fault, and hands it to one reader after
 * another. Answers left blank mostly keep the defaults of `WizardAnswers`. Two checks stand apart
 * and must be called separately: `unknown_answers` lists names that `check_answers` passes over,
 * and `check_business` compares the business data with what a pack requires.
 */
#include "tarnvel/core/hub_answers.h"

#include <algorithm>
#include <optional>
#include <set>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/packs.h"

namespace tarnvel::hub_answers {

namespace {

// The refusal in `read_id` spells this limit out in words, so change both together.
constexpr std::size_t LONGEST_ID = 40;

// Being `[[noreturn]]`, it lets callers go on as if the check had held: `Entry::number`
// dereferences its value right after such a call.
[[noreturn]] void refuse(std::string_view field, const std::string& text) {
  throw refusal(400, text, {{"field", field}});
}

/// A mapping of answers.
class Entry {
 public:
  /// `field` is the answer that holds the mapping; "" for all answers together.
  Entry(const Value& value, std::string_view field) : values_(&value.map()), field_(field) {
    if (value.is_map()) return;
    if (field_.empty()) refuse(field, "the answers must be a mapping");
    // Names the key that the example in the message shows: `url` for remote_repos, `path` for
    // repos and knowledge, `name` for the others.
    const std::string key = field_ == "remote_repos"                     ? "url"
                            : field_ == "repos" || field_ == "knowledge" ? "path"
                                                                         : "name";
    refuse(field, "an entry of " + field_ + " must be a mapping like { " + key + ": … }");
  }

  const Value& get(std::string_view key) const { return values_->get(key); }

  /// As spelled: a project may be called `no`.
  std::string text(std::string_view key) const { return as_text(key, get(key)); }

  // Blanks alone count as missing, but the answer is returned untrimmed; a caller that wants it
  // trimmed, like `read_name`, does so itself.
  std::string needed(std::string_view key) const {
    std::string answer = text(key);
    if (trim(answer).empty()) {
      refuse(field_of(key), field_.empty() ? std::string(key) + " is missing"
                                           : "an entry of " + field_ + " has no " + std::string(key));
    }
    return answer;
  }

  // A null item becomes "" and keeps its place in the list; for section aliases `check_word` then
  // refuses it.
  std::vector<std::string> texts(std::string_view key) const {
    std::vector<std::string> answers;
    for (const Value& item : list(key)) answers.push_back(as_text(key, item));
    return answers;
  }

  // The key becomes the field of each entry, so a bad `hours` is reported under "team", the answer
  // that holds it.
  std::vector<Entry> entries(std::string_view key) const {
    std::vector<Entry> entries;
    for (const Value& item : list(key)) entries.emplace_back(item, key);
    return entries;
  }

  // The fallback is for an absent key only. One that is present but null is judged by `truthy`.
  bool flag(std::string_view key, bool fallback) const {
    return values_->has(key) ? truthy(get(key)) : fallback;
  }

  // Empty when the answer is blank, so that the caller picks the default. Both bounds are allowed:
  // with 0 to 24, 24 passes and 24.5 is refused. The spelling is handed on along with the value.
  std::optional<config::Number> number(std::string_view key, double least, double most) const {
    const std::string spelling(trim(text(key)));
    if (spelling.empty()) return {};
    const std::optional<double> value = parse_finite(spelling);
    if (!value || *value < least || *value > most) {
      refuse(field_of(key), std::string(key) + " must be a number from " + short_number(least) + " to " +
                                short_number(most) + ", got " + literal(spelling));
    }
    return config::Number(*value, spelling);
  }

 private:
  // At the top level the key itself is the field, as "port"; inside an entry it is the answer
  // around it, as "team" for `hours`.
  std::string field_of(std::string_view key) const { return field_.empty() ? std::string(key) : field_; }

  std::string as_text(std::string_view key, const Value& value) const {
    if (value.is_null()) return "";
    // Other kinds of value, such as a bare `no` read as a boolean, pass as long as their source
    // spelling is known. Without it there is no text to give back.
    if (!value.is_text() && !value.is_number() && value.source().empty()) {
      refuse(field_of(key), std::string(key) + " must be a text, got " + literal(value));
    }
    return source_text(value);
  }

  const List& list(std::string_view key) const {
    const Value& value = get(key);
    // Null is not refused, so a list may be left out.
    if (!value.is_null() && !value.is_list()) {
      refuse(field_of(key), std::string(key) + " must be a list, got " + literal(value));
    }
    return value.list();
  }

  // Points into the `Value` given to the constructor, which must outlive this entry and those made
  // by `entries`.
  const Map* values_;
  std::string field_;
};

/// What is written into the configuration without quotes.
void check_word(std::string_view field, std::string_view what, std::string_view word) {
  // An empty word is refused as well. The loop goes by characters, not bytes, and relies on
  // `next_char` to move `pos` on.
  bool plain = !word.empty();
  for (std::size_t pos = 0; pos < word.size();) {
    const char32_t c = next_char(word, pos);
    plain = plain && (is_word(c) || c == U'-');
  }
  if (!plain) {
    refuse(field, std::string(what) + " may hold letters, digits, hyphens and underscores only, got " +
                      literal(word));
  }
}

std::string read_id(const Entry& answers) {
  // Not trimmed: the id is checked and returned exactly as given.
  std::string id = answers.needed("id");
  if (!packs::is_id(id) || id.size() > LONGEST_ID) {
    refuse("id",
           "the project id must be 1 to 40 lower-case letters, digits and hyphens, and must not begin "
           "with a hyphen, got " +
               literal(id));
  }
  return id;
}

std::string read_name(const Entry& answers) {
  // Trimmed before the lines are counted, so that only a break inside the name matters.
  const std::string name(trim(answers.needed("name")));
  if (lines_unicode(name).size() > 1) refuse("name", "the project name must stand on one line");
  return name;
}

std::string read_hub_name(const Entry& answers) {
  std::string name = answers.text("hub_name");
  // An empty name is fine and is returned as such; one made of blanks only is refused.
  const bool usable = is_plain_name(name) && !trim(name).empty();
  if (!name.empty() && !usable) refuse("hub_name", literal(name) + " is not a plain folder name");
  return name;
}

std::string read_deadline(const Entry& answers) {
  const std::string deadline(trim(answers.text("deadline")));
  const std::optional<Date> date = parse_date(deadline);
  // Writing the parsed date back must give the same text, so a date that parses but is spelled
  // differently is refused. An empty deadline passes.
  if (!deadline.empty() && (!date || date_text(*date) != deadline)) {
    refuse("deadline", "the deadline must be a date like 2025-03-05, got " + literal(deadline));
  }
  return deadline;
}

Map read_business(const Entry& answers) {
  Map business;
  // Anything but a mapping, a missing answer included, gives empty business data without a
  // refusal.
  if (!answers.get("business").is_map()) return business;
  const Entry values(answers.get("business"), "business");
  for (const auto& [key, value] : answers.get("business").map()) {
    if (!key_ok(key)) refuse("business", literal(key) + " cannot be the name of business data");
    // A list stays a list, with its items turned into texts; any other value becomes a single
    // text. Faults inside are reported under "business", the field of `values`.
    business.set(key, value.is_list() ? Value(values.texts(key)) : Value(values.text(key)));
  }
  return business;
}

std::vector<config::Section> read_sections(const Entry& answers) {
  std::vector<config::Section> sections;
  std::set<std::string> names;
  for (const Entry& entry : answers.entries("sections")) {
    // Only the name is required; title and aliases may be left out.
    config::Section section{entry.needed("name"), entry.text("title"), entry.texts("aliases")};
    if (!packs::is_id(section.name)) {
      refuse("sections", "a section name must be made of lower-case letters, digits and hyphens, got " +
                             literal(section.name));
    }
    // Names made of titles are the same for C++ and C#.
    const std::string base = section.name;
    // Only a name that equals the slug of its title may be renumbered. If two titles both give
    // "c", the second section becomes "c-2" and a third "c-3".
    const bool from_title = slug(section.title) == base;
    for (int n = 2; from_title && names.contains(section.name); ++n)
      section.name = base + "-" + std::to_string(n);
    // After the renumbering only a name that did not come from its title can still clash. That
    // includes a name given as "c-2" when an earlier section was numbered to it.
    if (!names.insert(section.name).second) {
      refuse("sections", "the section " + literal(section.name) + " is listed twice");
    }
    for (const std::string& alias : section.aliases) check_word("sections", "section aliases", alias);
    sections.push_back(section);
  }
  return sections;
}

}  // namespace

WizardAnswers check_answers(const fs::path& base_dir, const Value& answers) {
  if (!base_dir.is_absolute()) {
    refuse("base_dir", "the folder for the hub must be an absolute path, got " + literal(base_dir.string()));
  }
  // The empty field makes each fault be reported under the answer's own name.
  const Entry all(answers, "");
  WizardAnswers a;
  a.id = read_id(all);
  a.name = read_name(all);
  a.hub_name = read_hub_name(all);
  // An empty answer keeps the default profile; the check below covers either.
  if (const std::string profile = all.text("profile"); !profile.empty()) a.profile = profile;
  check_word("profile", "the profile", a.profile);
  // `project_code` refuses an empty text, so a blank answer must not reach it and leaves `a.code`
  // as it was.
  if (const std::string code = all.text("code"); !trim(code).empty()) a.code = project_code(code);
  a.language = project_language(all.text("language"));
  a.description = all.text("description");
  a.pack = trim(all.text("pack"));
  a.business = read_business(all);
  for (const Entry& repo : all.entries("repos")) a.repos.push_back({repo.text("id"), repo.needed("path")});
  for (const Entry& repo : all.entries("remote_repos")) {
    // Read with `text`, not `needed`: a blank url drops the entry instead of refusing the answers.
    // The login data is cut out before the address is stored.
    const std::string url = repo.text("url");
    if (!trim(url).empty()) a.remote_repos.push_back(without_password(trim(url)));
  }
  for (const Entry& source : all.entries("knowledge")) {
    config::KnowledgeEntry entry{source.text("path"), source.text("kind"), source.text("pattern"),
                                 source.text("note")};
    // An entry without a path is dropped before its kind is looked at, so a bad kind there refuses
    // nothing.
    if (entry.path.empty()) continue;
    // Must come before `check_word`, which refuses an empty word.
    if (entry.kind.empty()) entry.kind = "other";
    check_word("knowledge", "the kind of a source", entry.kind);
    a.knowledge.push_back(std::move(entry));
  }
  for (const Entry& place : all.entries("environments")) {
    EnvironmentEntry entry{place.text("name"), place.text("url"), place.text("note")};
    // Without a name the whole entry goes, its url and note too.
    if (!entry.name.empty()) a.environments.push_back(std::move(entry));
  }
  a.sections = read_sections(all);
  a.deadline = read_deadline(all);
  for (const Entry& member : all.entries("team")) {
    // Blank hours mean 8, whereas an explicit 0 is kept.
    a.team.push_back({member.needed("name"), member.number("hours", 0, 24).value_or(8)});
  }
  a.flow_metrics = all.flag("flow_metrics", a.flow_metrics);
  a.port = static_cast<int>(all.number("port", 1024, 65'535).value_or(a.port));
  a.requirements_text = trim(all.text("requirements_text"));
  a.secrets_text = trim(all.text("secrets_text"));
  a.git_init = all.flag("git_init", a.git_init);
  return a;
}

std::vector<std::string> unknown_answers(const Value& answers) {
  // Must hold each name that `check_answers` reads: one added there but not here would be reported
  // as unknown. Names inside entries, like `hours`, are not looked at.
  constexpr std::string_view KNOWN[] = {"id",           "name",         "hub_name",    "profile",
                                        "code",         "language",     "description", "pack",
                                        "business",     "repos",        "sections",    "remote_repos",
                                        "knowledge",    "environments", "deadline",    "team",
                                        "flow_metrics", "port",         "git_init",    "requirements_text",
                                        "secrets_text"};
  std::vector<std::string> unknown;
  for (const auto& [name, answer] : answers.map()) {
    if (!contains(KNOWN, name)) unknown.push_back(name);
  }
  return unknown;
}

void check_business(const packs::Pack& pack, const Map& business) {
  // A pack without an intake asks for nothing.
  if (!pack.intake) return;
  // Gathered first, so that one refusal names all the missing answers at once.
  std::vector<std::string> missing;
  for (const packs::PackField& question : pack.intake->fields) {
    const Value& answer = business.get(question.id);
    // One item is enough for a list, even a blank one; a single answer must hold more than blanks.
    const bool given = answer.is_list() ? !answer.list().empty() : !trimmed_text(answer).empty();
    if (truthy(question.required) && !given) missing.push_back(question.id + " (" + question.label + ")");
  }
  if (missing.empty()) return;
  refuse("business", "the pack " + pack.id + " needs answers under business: " + join(missing, ", "));
}

std::string project_code(std::string_view text) {
  constexpr std::size_t LONGEST = 12;
  // Capitals are made before the check, so "ab-1" is accepted and returned as "AB-1".
  std::string code = upper(trim(text));
  const auto fits = [](char c) { return is_ascii_letter(c) || is_ascii_digit(c) || c == '-'; };
  // The test for emptiness must stay ahead of `code[0]`. Bytes may stand for characters here,
  // since a code with others than ASCII ones is refused anyway.
  if (code.empty() || code.size() > LONGEST || !is_ascii_letter(code[0]) ||
      !std::ranges::all_of(code, fits)) {
    refuse("code", "project code: 1-12 letters, digits or hyphens, starting with a letter");
  }
  return code;
}

std::string project_language(std::string_view text) {
  constexpr std::size_t LONGEST = 60;
  std::string language(trim(text));
  // An empty language passes and is returned as "".
  if (length(language) > LONGEST || lines_unicode(language).size() > 1) {
    refuse("language", "the language must be a name or a code like de, on one line");
  }
  return language;
}

std::string without_password(std::string_view address) {
  constexpr std::string_view SCHEME_END = "://";
  const std::size_t scheme = address.find(SCHEME_END);
  // Without a scheme the address comes back unchanged, even if it has an `@`.
  if (scheme == std::string_view::npos) return std::string(address);
  const std::size_t login = scheme + SCHEME_END.size();
  // The search ends where the path, query or fragment starts, so an `@` in there is not taken for
  // the end of the login. Taking the last `@` before that point covers a password that contains
  // one itself.
  const std::size_t host = address.substr(0, address.find_first_of("/?#", login)).rfind('@');
  // No `@`, or only one ahead of the scheme's end, means there is no login to cut.
  if (host == std::string_view::npos || host < login) return std::string(address);
  // On the web the user's name alone may be an access token.
  const bool web = lower(address).starts_with("http");
  // Off the web, git:pw@host after the scheme becomes git@host: the cut runs from the colon to the
  // `@`. In git@host:22 the first colon belongs to the port, so the minimum picks the `@` and
  // nothing is lost. On the web the user, the password and the `@` all go, leaving the host.
  const std::size_t kept = web ? login : std::min(address.find(':', login), host);
  return std::string(address.substr(0, kept)) + std::string(address.substr(web ? host + 1 : host));
}

}  // namespace tarnvel::hub_answers
