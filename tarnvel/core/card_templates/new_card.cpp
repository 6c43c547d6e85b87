/*
 * Composes the Markdown of new cards. card_new settles section, key, folder and titles and then
 * goes one of two ways: card_text fills a fixed template, pack_card_text builds the card line by
 * line from a pack's card type. complete_draft later adds to an existing card what its type still
 * asks for, through the same field_value and sections_of, so that defaults and headings agree with
 * those of a new card. node_text fills the template of a business-level node and only returns the
 * text. Titles are needed twice, as YAML values and as bare text, hence the two maps of fill_card.
 */
#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/card_templates/texts.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::playbooks {

namespace {

/// Icons of the outer and the inner tier.
constexpr std::array<std::string_view, 2> NODE_ICONS = {"🧩", "📖"};

/// The parts of a card that carry the manager's words; empty or whole lines.
struct RequestBlocks {
  std::string rule, request, readback;
};

// NoRequest gives three empty texts, a RequestInput the manager's own words, and whatever else the
// variant holds the placeholders. The templates put the request and the reading back directly
// before a heading, so both must end with line breaks of their own, or the heading would run into
// their last line.
RequestBlocks request_blocks(const CardRequest& request) {
  if (std::holds_alternative<NoRequest>(request)) return {};
  RequestInput input = {request::REQUEST_PLACEHOLDER_BY, request::REQUEST_PLACEHOLDER_ON,
                        request::REQUEST_PLACEHOLDER_TEXT};
  if (const auto* given = std::get_if<RequestInput>(&request)) input = *given;
  return {std::string(REQUEST_BANNER_RULE),
          request::render_request_block(input.by, input.on, input.text, input.attachments, input.references) +
              "\n",
          std::string(request::READBACK_HEADING) + "\n\n" + request::READBACK_PLACEHOLDER + "\n\n"};
}

/// The key as it is stored; it also names the card's file.
std::string card_key(std::string_view given) {
  // Normalised before the check, so that the check sees what is stored: " k-1 " becomes K-1.
  // card_new lowers it again for the file name, k-1.md.
  const std::string key = upper(trim(given));
  if (!packs::is_visible_name(key)) throw ValueError(literal(given) + " is not a usable card key");
  return key;
}

/// What every new card says about itself, ready to be shown.
struct Titles {
  std::string key, epic, story, task, parent;
};

std::string hours_text(const Config& cfg, const CardOptions& options) {
  return options.hours.value_or(cfg.default_hours).text;
}

std::string card_text(const Config& cfg, const Titles& titles, const CardOptions& options) {
  std::string hierarchy;
  // Each line brings its line break, because {hier} stands on the same line as the task in the
  // templates. With neither type nor parent it vanishes without leaving an empty line in the YAML.
  if (!options.type_id.empty()) hierarchy += "  type: " + _yq(options.type_id) + "\n";
  if (!titles.parent.empty()) hierarchy += "  parent: " + _yq(titles.parent) + "\n";
  const RequestBlocks blocks = request_blocks(options.request);
  // Goes into both maps: the banner of the functional card mentions "status: To Do" below the
  // front matter, and fill_card turns that mention into a place as well.
  const std::string ready = _yq(cfg.status_entry("", options.type_id).name);
  return fill_card(options.functional ? FUNCTIONAL_CARD_TEMPLATE : CARD_TEMPLATE,
                   {{"key", _yq(titles.key)},
                    {"epic", _yq(titles.epic)},
                    {"story_y", _yq(titles.story)},
                    {"task_y", _yq(titles.task)},
                    {"own_type", _yq(cfg.task_type_default)},
                    {"own_status", ready},
                    {"layer", _yq(lower(trimmed_text(options.layer, "backend")))},
                    {"hours", hours_text(cfg, options)},
                    {"hier", hierarchy},
                    {"parent", within_quotes(titles.parent)}},
                   {{"key", titles.key},
                    {"epic", titles.epic},
                    {"story", titles.story},
                    {"task", titles.task},
                    {"own_status", ready},
                    {"request_rule", blocks.rule},
                    {"request_block", blocks.request},
                    {"readback_block", blocks.readback}});
}

std::string backlog_status(const Config& cfg, const packs::PackCardType& type) {
  const auto& statuses = type.statuses.empty() ? cfg.statuses : type.statuses;
  const auto backlog = std::ranges::find(statuses, "todo", &config::StatusEntry::stage);
  return backlog != statuses.end() ? backlog->name : "To Do";
}

std::string flow_list(const Value& items) {
  std::vector<std::string> texts;
  if (items.is_list()) {
    for (const Value& item : items.list()) texts.push_back(_yq(item));
  } else {
    // Anything but a list is read as text separated by commas. Blank pieces are dropped, so "a,
    // ,b" gives two items.
    const std::string text = field_text(items);
    for (const std::string_view item : split(text, ",")) {
      if (!trim(item).empty()) texts.push_back(_yq(trim(item)));
    }
  }
  return "[" + join(texts, ", ") + "]";
}

std::string field_value(const packs::PackField& field, const Map& values) {
  const Value* given = values.find(field.id);
  // Only a field that is absent gets the default. One given as null stays empty.
  const Value& value = given ? *given : field.default_value;
  return field.type == "tags" ? flow_list(value) : _yq(value.is_null() ? "" : value);
}

std::string checklist(const std::vector<std::string>& items) {
  std::string text;
  for (const std::string& item : items) text += "- [ ] " + item + "\n";
  return text;
}

/// The sections that cards of the type begin with: headings and what stands below them.
std::vector<std::pair<std::string, std::string>> sections_of(const packs::PackCardType& type) {
  std::vector<std::pair<std::string, std::string>> parts;
  // An empty list gives no heading at all, while a body section keeps its heading even when its
  // hint is empty. complete_draft looks for these same headings.
  if (!type.ready.empty()) parts.emplace_back("🟢 Ready when", checklist(type.ready));
  for (const packs::BodySection& part : type.body_sections)
    parts.emplace_back(part.title, section_hint(part));
  if (!type.done.empty()) parts.emplace_back("✅ Done when", checklist(type.done));
  return parts;
}

std::string section_text(const std::pair<std::string, std::string>& part) {
  return "## " + part.first + "\n\n" + part.second + "\n";
}

std::string pack_card_text(const Config& cfg, const Titles& titles, const CardOptions& options) {
  // Needs a card type; card_new comes here only when there is one. The options for functional
  // cards and requests have no effect on this path.
  const packs::PackCardType& type = *options.card_type;
  std::string text = "---\ncard:\n  key: " + _yq(titles.key) + "\n  story: " + _yq(titles.story) + "\n";
  if (!type.id.empty()) text += "  type: " + _yq(type.id) + "\n";
  text += "  task: " + _yq(titles.task) + "\n  summary: " + _yq(titles.task) + "\n";
  if (!titles.parent.empty()) text += "  parent: " + _yq(titles.parent) + "\n";
  text += "  dependsOn: []\n  status: " + _yq(backlog_status(cfg, type)) + "\n";
  text += "  assignee: \"\"\n  labels: []\n";
  for (const packs::PackField& field : type.fields) {
    text += "  " + field.id + ": " + field_value(field, options.field_values) + "\n";
  }
  // Hubs with another scheduling get neither of the two estimate lines.
  if (cfg.scheduling == "time") text += "  estimate: M\n  estimateHours: " + hours_text(cfg, options) + "\n";

  text += "---\n\n# [" + titles.key + "] " + titles.task + "\n\n";
  text += "> **" + titles.epic + "** › **" + titles.story + "**\n\n";
  for (const auto& part : sections_of(type)) text += section_text(part);
  return text + "## Progress log\n";
}

}  // namespace

// An optional section with the hint "Risks" gets the line about deleting it and then <Risks>; a
// required one without a hint gets nothing. is_unwritten compares with what this returns now, so
// after a change of wording, untouched sections of older cards count as written.
std::string section_hint(const packs::BodySection& section) {
  std::string hint;
  if (!section.required) hint += "_Optional — delete this section if unused._\n";
  if (!trim(section.hint).empty()) hint += "<" + std::string(trim(section.hint)) + ">\n";
  return hint;
}

// Ids match regardless of case. The pointer leads into the configuration's pack, so it must not
// outlive that; it is null without a pack or a match.
const packs::PackCardType* card_type_of(const Config& cfg, std::string_view id) {
  if (!cfg.pack) return nullptr;
  const auto& types = cfg.pack->card_types;
  const auto type = std::ranges::find(types, folded(id), [](const auto& known) { return folded(known.id); });
  return type != types.end() ? &*type : nullptr;
}

fs::path card_new(const Config& cfg, std::string_view key, std::string_view section, std::string_view story,
                  const CardOptions& options) {
  const auto& chosen = options.card_dir_override;
  // With a folder prescribed, the section may also be an existing folder that the configuration
  // does not list; otherwise it has to resolve by the stricter rule that card_dir applies too.
  const std::string section_id = chosen ? section_folder(cfg, section) : resolve_section(cfg, section);
  const std::string stored_key = card_key(key);
  const fs::path folder = chosen ? *chosen : card_dir(cfg, section, story);
  const fs::path file = folder / (lower(stored_key) + ".md");
  const Titles titles = {stored_key, cfg.section_title_or_display_name(section_id),
                         trimmed_text(story, "General"), trimmed_text(options.task, stored_key),
                         upper(trim(options.parent))};
  // Rendered before any folder is made, so an unusable key or section throws without leaving an
  // empty folder behind.
  const std::string text =
      options.card_type ? pack_card_text(cfg, titles, options) : card_text(cfg, titles, options);
  make_folders(folder);
  try {
    // Creating fails if the file is there, so an existing card is not overwritten. The error is
    // thrown anew to name the path.
    create_new(file, well_formed(text));
  } catch (const FileExists&) {
    throw FileExists(path_text(file) + " already exists");
  }
  return file;
}

void complete_draft(const Config& cfg, const fs::path& card, std::string_view type_id,
                    std::string_view signed_by) {
  const packs::PackCardType* type = card_type_of(cfg, type_id);
  if (!type) return;
  // Taken before reading and held until the function returns, so that what is written rests on the
  // text that was read.
  const auto lock = locks::lock_card(card);
  const fs::path file = resolve(card);
  const std::string text = read_text(file);
  const auto front = front_matter(text);
  if (!front) return;

  const Map block = mutate::load_front_matter(front->yaml).value_or(Map()).get("card").map();
  Map missing;
  std::vector<std::string> values;
  for (const packs::PackField& field : type->fields) {
    // Presence counts, not content: a field that someone left empty keeps its empty value.
    if (block.has(field.id)) continue;
    missing.set(field.id, field_value(field, {}));
    // Only defaults that say something are worth a log entry; empty ones are still added to the
    // front matter.
    if (truthy(field.default_value)) values.push_back(field.id + "=" + text_form(field.default_value));
  }
  const std::string_view body = std::string_view(text).substr(front->end);
  const std::vector<sections::CardSection> present = sections::split_sections(body);
  std::string added;
  std::vector<std::string> headings;
  for (const auto& part : sections_of(*type)) {
    if (sections::find_section(present, sections::normalize_heading(part.first))) continue;
    added += section_text(part);
    headings.push_back(sections::short_title(part.first));
  }
  // A complete card is not rewritten and gets no log entry.
  if (missing.empty() && added.empty()) return;
  // New sections go before the first section that is not writable, or to the end if there is none.
  // The position counts from the start of the body, not of the file.
  const auto log = std::ranges::find(present, false, &sections::CardSection::writable);
  const std::size_t place = log != present.end() ? log->start : body.size();
  const std::size_t yaml_end = front->yaml_start + front->yaml.size();
  // Five pieces in file order: what precedes the YAML, the YAML with the missing fields, the rest
  // of the front matter, the body up to the insertion point, and the body after it. All offsets
  // refer to the text as read, so the log entries can only follow afterwards.
  std::string completed = text.substr(0, front->yaml_start) +
                          mutate::_set_mapping_values(front->yaml, "card", missing) +
                          text.substr(yaml_end, front->end - yaml_end) + std::string(body.substr(0, place)) +
                          added + std::string(body.substr(place));
  // The signature follows directly, so signed_by has to bring its own separator.
  const auto log_entry = [&](const std::string& what, const std::string& more = "") {
    completed = mutate::_with_log(completed, what + std::string(signed_by) + more, cfg.today());
  };
  if (!values.empty()) log_entry(join(values, ", "));
  if (!headings.empty()) log_entry("sections added", ": " + join(headings, " · "));
  write_own(file, completed);
}

std::string node_text(const Config& cfg, std::string_view key, const std::string& section,
                      std::string_view type_id, std::string_view title, std::string_view parent,
                      const CardRequest& request) {
  const auto& tiers = cfg.hierarchy;
  const auto tier = std::ranges::find(tiers, type_id, &config::Tier::type);
  // A type outside the hierarchy counts as the outermost tier. With two tiers, index 0 names the
  // nodes of the second as children, while index 1 has no tier below it (2 < 2 fails) and speaks
  // of technical cards.
  const std::size_t index = tier != tiers.end() ? static_cast<std::size_t>(tier - tiers.begin()) : 0;
  const std::string children =
      index + 1 < tiers.size() ? cfg.tier_label(tiers[index + 1].type) + " nodes" : "technical cards";

  // Decides which of two banners appears: the rule about the manager's words or the note about the
  // agent, never both. The request block is then empty, but the reading back is still fetched
  // below.
  const bool by_agent = std::holds_alternative<NoRequest>(request);
  const std::string epic = cfg.section_title_or_display_name(section);
  RequestBlocks blocks = request_blocks(request);
  // An agent tells there what it plans.
  if (by_agent) blocks.readback = request_blocks({}).readback;
  // The key goes in as given, whereas the parent is trimmed and put in capitals here. No
  // own_status is passed, since this template has no "status: To Do"; whoever adds one must pass
  // it.
  return fill_card(NODE_TEMPLATE,
                   {{"key", _yq(key)},
                    {"type", _yq(type_id)},
                    {"parent", within_quotes(upper(trim(parent)))},
                    {"epic", _yq(epic)},
                    {"story_y", _yq(title)},
                    {"task_y", _yq(title)}},
                   {{"key", std::string(key)},
                    {"epic", epic},
                    {"task", std::string(title)},
                    {"icon", std::string(NODE_ICONS[std::min<std::size_t>(index, 1)])},
                    {"tier_label_upper", upper(cfg.tier_label(type_id))},
                    {"children_word", children},
                    {"request_rule", blocks.rule},
                    {"request_block", blocks.request},
                    {"readback_block", blocks.readback},
                    {"agent_note", std::string(by_agent ? AGENT_AUTHORED_NOTE : "")}});
}

std::string _yq(const Value& value) {
  // Only text can be misread this way; a real number or boolean is meant to come back as such and
  // needs no quotes.
  const std::string text = text_form(value);
  // A title such as "no" or "007" would come back as another text.
  const bool misread = value.is_text() && plain_ok(text, Place::BLOCK, ReadAs::SPELLED) &&
                       !plain_ok(text, Place::BLOCK, ReadAs::SAME);
  return misread ? yaml_quote(text) : card_scalar(text);
}

// For places that already stand inside double quotes in a template. An empty parent gives nothing,
// so the line keeps its empty pair of quotes.
std::string within_quotes(std::string_view text) {
  const std::string quoted = yaml_quote(text);
  return quoted.substr(1, quoted.size() - 2);
}

std::string fill_card(std::string_view card, const Fields& yaml, const Fields& plain) {
  // What hubs may call otherwise.
  const std::string text = replace_all(replace_all(card, "status: To Do", "status: {own_status}"),
                                       "issueType: Task", "issueType: {own_type}");
  // Measured after the replacements, which change the length. The card must have front matter, as
  // the result is used without a check.
  const std::size_t body = front_matter(text)->end;
  return fill(text.substr(0, body), yaml) + fill(text.substr(body), plain);
}

}  // namespace tarnvel::playbooks
