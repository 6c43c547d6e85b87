/*
 * Replaces a card's whole body or single `## ` sections of it. Both entry points take the card's
 * lock, read the file, build the complete new text in memory and pass it to `write_checked`, which
 * guards the Request, adds the log entry and writes. Section edits are first turned into a plan,
 * so one bad entry ends the call before the file is touched. After the write the lock goes, then
 * `saved` is called, and only then is a person's edit judged for its scope.
 */
#include <algorithm>
#include <utility>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::mutate {
namespace {

using replan_watch::ScopeJudgement;
using replan_watch::SectionChange;
using sections::CardSection;

FrontMatter front_matter_of(const fs::path& card, std::string_view text) {
  const auto parts = front_matter(text);
  if (!parts) throw ValueError(path_text(card.filename()) + " has no frontmatter");
  return *parts;
}

bool is_human(const BodyOptions& options) { return options.actor_kind == "human"; }

// The text as it was written, log entry included, so a caller can hash it without reading the file
// again.
struct Written {
  std::string text;
  bool request_edited;
};

/// Writes the new text with its log entry, unless an agent would change the Request, or a merge stays open.
Written write_checked(const fs::path& card, const std::string& old_text, std::string new_text,
                      const std::string& log, const BodyOptions& options) {
  // Compared before the log entry is added, so the entry itself cannot count as a change of the
  // Request.
  const bool request_edited = request::request_changed(old_text, new_text);
  // Just the exact kind "human" passes; an empty or unknown kind is treated as an agent.
  if (request_edited && !is_human(options)) {
    throw request::RequestLocked(
        "the 📝 Request section is the manager's verbatim words — agents may not edit it (" +
        (options.actor.empty() ? options.actor_kind : options.actor) + ")");
  }
  merges::require_chosen(card, new_text);
  // Depends on the old text: a card that still has an unchosen merge is not converted, and its new
  // text goes on as `require_chosen` saw it.
  if (merges::unchosen(old_text).empty()) new_text = merges::as_words(std::move(new_text));
  // Without a `log_request` a changed Request is logged with the ordinary `log`.
  const bool log_as_request = request_edited && !options.log_request.empty();
  new_text = _with_log(std::move(new_text), log_as_request ? options.log_request : log, options.today);
  const auto write = [&] { write_own(card, new_text); };
  if (request_edited) {
    const auto section = request::request_section(new_text), before = request::request_section(old_text);
    // The write is handed over as a function, because the note about the edit and the file must go
    // together: when the note fails, the card stays as it was. A Request that the edit removed is
    // passed as nothing, one that was not there before as an empty text.
    request::note_human_edit(card, section ? std::optional(section->block) : std::nullopt,
                             before ? before->block : "", write);
  } else {
    write();
  }
  return {std::move(new_text), request_edited};
}

/// The judge's view of a person's edit. The edit is saved already, so a judge that fails is only reported.
std::optional<ScopeJudgement> scope_hook(const fs::path& card, const std::vector<SectionChange>& changed,
                                         const std::string& actor, std::optional<Date> today) {
  try {
    return replan_watch::after_human_edit(card, changed, {.actor = actor, .today = today});
  } catch (const std::exception& error) {
    swallowed("replan-watch judge failed on " + path_text(card.filename()), error);
    return std::nullopt;
  }
}

/// One edit as its editor asks for it.
struct SectionEdit {
  std::string heading, base_sha, text;
};

SectionEdit read_entry(const Value& entry) {
  if (!entry.is_map()) throw ValueError("malformed section entry");
  const Value& text = entry.get("text");
  // An entry may come from anyone, so its type is checked after the conversion: a `text` of 1 is
  // refused below and not written as "1". An empty `text` is allowed and clears the section; an
  // empty heading or fingerprint is not.
  SectionEdit edit{sections::normalize_heading(field_text(entry.get("heading"))),
                   folded(field_text(entry.get("base_sha"))), well_formed(text.text())};
  if (edit.heading.empty() || edit.base_sha.empty() || !text.is_text()) {
    throw ValueError("malformed section entry — heading, base_sha and text are required");
  }
  return edit;
}

// `section` points into the list of current sections, which must outlive the plan. Two edits mean
// the same section when these pointers are equal.
struct PlannedEdit {
  const CardSection* section;
  std::string text;
};

[[noreturn]] void refuse(const std::string& heading, const std::string& error, const Map& extras = {}) {
  Map payload{{"ok", false}, {"heading", heading}, {"error", error}};
  payload.merge(extras);
  throw sections::SectionError(409, payload);
}

/// Finds the section that an edit means and checks it against what the editor saw.
PlannedEdit plan_edit(SectionEdit edit, const std::vector<CardSection>& current) {
  // The checks go from the heading to the owner to the fingerprint, so an engine-owned section is
  // refused even when the editor saw its latest state.
  const std::string& heading = edit.heading;
  const CardSection* section = sections::find_section(current, heading);
  if (!section) {
    List headings;
    for (const auto& s : current) headings.push_back(s.heading);
    refuse(heading, "no section " + heading + " on this card", {{"sections", headings}});
  }
  if (!section->writable) refuse(heading, heading + " is engine-owned — only the engine appends there");
  if (section->sha != edit.base_sha) {
    // Carries the section as it is now with its fingerprint, so the editor can merge and send the
    // edit again without another read.
    throw sections::StaleSection(
        409, {{"ok", false},
              {"heading", heading},
              {"stale", true},
              {"error", heading + " changed since you opened it — reload the section and merge"},
              {"current", section->block},
              {"sha", section->sha}});
  }
  return {section, std::move(edit.text)};
}

/// The edits that change something, in document order.
std::vector<PlannedEdit> checked_edits(const Value& edits, const std::vector<CardSection>& current) {
  std::vector<PlannedEdit> plan;
  for (const Value& entry : edits.list()) {
    PlannedEdit edit = plan_edit(read_entry(entry), current);
    // The plan holds only edits with an effect. An entry that repeats the present text is dropped,
    // and a second one for the same section may still follow it.
    if (std::ranges::find(plan, edit.section, &PlannedEdit::section) != plan.end()) {
      throw ValueError("section " + sections::normalize_heading(edit.section->heading) + " listed twice");
    }
    // Both sides are compared in canonical form, so "\n- step  \n" equals a section that holds "-
    // step".
    if (sections::inner_text(edit.section->block) != sections::canonical_text(edit.text)) {
      plan.push_back(std::move(edit));
    }
  }
  // Callers may list sections in any order, but the copy loop in `edit_sections` only moves
  // forward through the body.
  std::ranges::sort(plan, {}, [](const PlannedEdit& edit) { return edit.section->start; });
  return plan;
}

std::string section_log(const std::vector<std::string>& titles, const std::string& who,
                        const std::string& surface) {
  // Two titles edited by "human" without a surface give "✏ 2 sections edited by human: ✅
  // Acceptance · Plan".
  return "✏ " + std::to_string(titles.size()) + (titles.size() == 1 ? " section" : " sections") +
         " edited by " + who + (surface.empty() ? "" : " (" + surface + ")") + ": " + join(titles, " · ");
}

}  // namespace

BodyEditResult edit_body(const fs::path& card, std::string_view body, const BodyOptions& options) {
  std::string content = fold_newlines(well_formed(std::string(body)));
  // For a text of nothing but line breaks the search gives `npos`, and `npos + 1` wraps to 0, so
  // everything is erased and the blank check below catches it. Blanks within the first line stay.
  content.erase(content.find_last_not_of('\n') + 1);
  content.erase(0, content.find_first_not_of('\n'));
  if (trim(content).empty()) throw ValueError("empty body — refusing to wipe the card");

  auto lock = locks::lock_card(card);
  const fs::path file = resolve(card);
  const std::string old_text = read_text(file);
  const FrontMatter parts = front_matter_of(card, old_text);
  // One past the YAML lies on the closing fence, and the next line break ends its line. The front
  // matter is thus kept byte for byte. If the file ends at the fence, the search gives `npos` and
  // `substr` takes the whole text.
  const std::size_t fence = parts.yaml_start + parts.yaml.size() + 1;
  const std::string head = old_text.substr(0, old_text.find('\n', fence));
  const std::string new_body = "\n" + content + "\n";
  const Written written = write_checked(file, old_text, head + "\n" + new_body, options.log, options);
  lock.unlock();  // the judge reads the whole hub
  if (options.saved) options.saved();

  BodyEditResult result;
  result.requestEdited = written.request_edited;
  if (is_human(options)) {
    // The new body is compared without its log entry, so the judge does not see that entry as a
    // change.
    const auto changed =
        replan_watch::changed_sections(std::string_view(old_text).substr(parts.end), new_body);
    result.scope =
        scope_hook(card, changed, options.actor.empty() ? "manager" : options.actor, options.today);
  }
  return result;
}

SectionEditResult edit_sections(const fs::path& card, const Value& edits, const BodyOptions& options) {
  // Anything that is not a list gives an empty one here, so a mapping is refused with the same
  // words.
  if (edits.list().empty()) throw ValueError("sections must be a non-empty list");
  auto lock = locks::lock_card(card);
  const fs::path file = resolve(card);
  const std::string old_text = read_text(file);
  const std::size_t body_start = front_matter_of(card, old_text).end;
  const std::string body = old_text.substr(body_start);
  const std::vector<CardSection> current = sections::split_sections(body);
  if (current.empty()) {
    throw sections::SectionError(409, {{"ok", false},
                                       {"heading", nullptr},
                                       {"error", "this card has no ## sections — use the body editor"}});
  }

  SectionEditResult result;
  std::string new_text = old_text.substr(0, body_start);
  // How far the old body has been taken over. Each round copies the untouched text up to the next
  // section, puts in the new block and jumps past the old one; the rest follows after the loop.
  std::size_t copied = 0;
  for (const auto& [section, text] : checked_edits(edits, current)) {
    const std::string block = sections::render_block(section->heading, text, section == &current.back());
    new_text += body.substr(copied, section->start - copied) + block;
    copied = section->end;
    result.applied.push_back(sections::short_title(section->heading));
    result.changed.push_back({section->heading, section->block, block});
  }
  new_text += body.substr(copied);

  // When no edit has an effect there is no write, no log entry and no judgement, and the result
  // describes the file as it was read.
  std::string final_text = old_text;
  if (!result.changed.empty()) {
    std::string who = options.actor.empty() ? options.actor_kind : options.actor;
    if (who.empty()) who = "manager";
    const std::string log =
        options.log.empty() ? section_log(result.applied, who, options.surface) : options.log;
    Written written = write_checked(file, old_text, std::move(new_text), log, options);
    lock.unlock();  // the judge reads the whole hub
    if (options.saved) options.saved();
    result.requestEdited = written.request_edited;
    final_text = std::move(written.text);
    if (is_human(options)) result.scope = scope_hook(card, result.changed, who, options.today);
    // The judge has written to the card too.
    if (result.scope && result.scope->tier != "cosmetic") final_text = read_text(card);
  }
  // The fingerprint and the section map come from the same text, so an editor can base its next
  // edit on both.
  result.sha = sha256_hex(final_text);
  const auto parts = front_matter(final_text);
  result.sections = sections::section_map(std::string_view(final_text).substr(parts ? parts->end : 0));
  return result;
}

}  // namespace tarnvel::mutate
