/*
 * Renders the answers for a new hub as YAML text by filling the placeholders of one template. The
 * helpers build the text of one block each, with its own indentation and line ends, so an empty
 * string makes a block vanish without a trace. Where a key has to stand regardless, they give an
 * empty list or default numbers instead. Paths are made relative to the hub before they are
 * quoted. No state is kept between calls, and a needed answer that is empty ends the rendering
 * with an exception.
 */
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/section_list.h"
#include "tarnvel/scaffold.h"
#include "tarnvel/scaffold/texts.h"

namespace tarnvel::scaffold {

namespace {

/// `LookupError` for an answer that is needed.
void require(std::string_view key, std::string_view answer) {
  // Only an empty answer is refused; one made of blanks passes. The key is handed over once more
  // by itself, besides the message.
  if (answer.empty()) throw LookupError("a hub needs the answer " + std::string(key), std::string(key));
}

/// `<lead><value>` and a line end; nothing without a value.
std::string optional_line(std::string_view lead, const std::string& value) {
  return value.empty() ? "" : std::string(lead) + _yaml_str(value) + "\n";
}

/// `, <key>: <value>` inside braces; nothing without a value.
std::string optional_item(std::string_view key, const std::string& value) {
  // The comma leads, so this can only follow an item that is there in any case, such as `kind` or
  // `name`.
  return value.empty() ? "" : ", " + std::string(key) + ": " + _yaml_str(value);
}

std::string pack_block(const std::string& pin) {
  // The pin goes out unquoted, in the form `web@3`. Without one the key is left out, and
  // render_config_yaml writes the hub's own lifecycle instead.
  if (pin.empty()) return "";
  return "\npack: " + pin + "   # template pack, pinned (spec §6) — statuses/card types come from it\n";
}

std::string business_block(const Map& business) {
  bool any = false;
  std::string lines;
  for (const auto& [key, value] : business) {
    std::vector<std::string> items;
    for (const Value& item : value.list()) items.push_back(_yaml_qstr(item));
    const bool is_list = value.is_list();
    // One answer with content is enough to have them all written, blank ones too: with `size`
    // blank and `goals` holding one item, both lines appear. A list counts by having items,
    // anything else by text that is more than blanks.
    any = any || (is_list ? !items.empty() : !trim(text_form(value)).empty());
    lines += "  " + key + ": " + (is_list ? "[" + join(items, ", ") + "]" : _yaml_qstr(value)) + "\n";
  }
  if (!any) return "";
  return "\nbusiness:   # captured at hub creation from the pack intake questionnaire\n"
         "            # — master data your agent reads first\n" +
         lines;
}

std::string code_repos_block(const std::vector<config::CodeRepo>& repos, const std::optional<fs::path>& hub) {
  if (repos.empty()) {
    return "  code_repos: []   # grounding gate — the tech lead lists the source repos here\n";
  }
  std::string block = R"(  code_repos:
  # Paths are relative to this hub — keep them that way so the committed
  # value stays correct on every clone (an absolute path is machine-local).
)";
  for (const config::CodeRepo& repo : repos) {
    require("path", repo.path);
    const std::string folder = fs::path(path_text(repo.path)).filename().string();
    // An entry without an id gets its folder's name in lower case, so `/src/Shop` becomes `shop`.
    block += "    - { id: " + _yaml_str(repo.id.empty() ? lower(folder) : repo.id) +
             ", path: " + _yaml_str(_hub_yaml_path(hub, repo.path)) + " }\n";
  }
  return block;
}

std::string remote_repos_block(const std::vector<std::string>& urls) {
  std::string lines;
  for (const std::string& url : urls) {
    if (!trim(url).empty()) lines += "    - { url: " + _yaml_str(trim(url)) + " }\n";
  }
  // The heading is added only now, when it is known that an entry follows. Alone, the key would
  // read as null in YAML, not as an empty list.
  if (lines.empty()) return "";
  return "  remote_repos:   # online Git URLs, stored for later analysis (realignment D4 — the agent clones "
         "later)\n" +
         lines;
}

std::string knowledge_block(const std::vector<config::KnowledgeEntry>& sources,
                            const std::optional<fs::path>& hub) {
  std::string lines;
  for (const config::KnowledgeEntry& source : sources) {
    // A source without a path is passed over, whereas code_repos_block raises an error for a
    // repository without one.
    if (source.path.empty()) continue;
    lines += "  - { path: " + _yaml_str(_hub_yaml_path(hub, source.path)) +
             ", kind: " + field_text(source.kind, "other") + optional_item("pattern", source.pattern) +
             optional_item("note", source.note) + " }\n";
  }
  if (lines.empty()) return "";
  return R"(knowledge:   # existing material discovery reads FIRST (fewer interview questions)
             # a path may be a FILE or a DIRECTORY (dirs are enumerated by
             # `tarnvel knowledge`; default pattern "*.md", "**/" recurses)
             # Paths are relative to this hub — keep them that way so the
             # committed value stays correct on every clone.
)" + lines +
         "\n";
}

std::string environments_block(const std::vector<hub_answers::EnvironmentEntry>& environments) {
  std::string lines;
  for (const auto& [name, url, note] : environments) {
    // The name is what makes an entry; address and note are optional and bring their own commas.
    if (name.empty()) continue;
    lines +=
        "  - { name: " + _yaml_str(name) + optional_item("url", url) + optional_item("note", note) + " }\n";
  }
  if (lines.empty()) return "";
  return "environments:   # NON-SECRET env info (secrets -> tarnvel.secrets.env, gitignored)\n" + lines +
         "\n";
}

std::string sections_block(const std::vector<config::Section>& sections) {
  if (sections.empty()) return "  []   # defined after agent discovery (L1)\n";
  std::string block;
  for (const config::Section& section : sections) {
    require("name", section.name);
    // An entry may run over several lines. Four blanks put the later ones under the first key
    // after the dash: "name: a", "title: b" becomes "  - name: a", "    title: b".
    block += "  - " + replace_all(section_entry(section), "\n", "\n    ") + "\n";
  }
  return block;
}

std::string team_block(const std::vector<hub_answers::TeamMember>& team) {
  if (team.empty()) {
    return "  team_devs: 1          # set in Settings later\n"
           "  hours_per_dev_day: 8  # set in Settings later\n";
  }
  double hours = 0;
  std::string members;
  for (const auto& [name, daily] : team) {
    require("name", name);
    hours += daily;
    // The hours are written as the answer spelled them; their numeric value serves only the sum.
    members += "    - { name: " + _yaml_str(name) + ", hours_per_day: " + daily.text + " }\n";
  }
  // The team is not empty here, so the division holds. Members with 8 and 4 hours sum to 12, which
  // gives team_devs 2 and a mean of 6. Rounding can move the product of the two away from the true
  // sum.
  const double mean = round_even(hours / static_cast<double>(team.size()));
  return "  team_devs: " + std::to_string(team.size()) + "\n  hours_per_dev_day: " + short_number(mean) +
         "\n  team:   # informational (engine capacity = team_devs × hours_per_dev_day)\n" + members;
}

// Comment lines only: the configuration then has no `lifecycle` key that would override the pack's
// statuses.
constexpr std::string_view PACK_LIFECYCLE =
    R"(# lifecycle: (omitted) — statuses come from the pinned pack; a hub
# lifecycle: block here would override it (spec §5.3)
)";
constexpr std::string_view OWN_LIFECYCLE = R"(lifecycle:
  synonyms:
    done: [done, closed, complete, completed]
    totest: ["to test", totest, testing, "ready for test", "in review"]
    revise: [revise, revision, rejected, rework]
    inprog: ["in progress", in-progress, doing, wip]
  default_progress: { todo: 0, inprog: 50, totest: 90, revise: 60, done: 100 }
)";

}  // namespace

std::string _yaml_qstr(const Value& value) { return config_quoted(text_form(value)); }

std::string _hub_yaml_path(const std::optional<fs::path>& hub, const std::string& raw) {
  // Both sides are resolved first, so a relative answer and an absolute hub can be compared. When
  // no relative path comes out, the answer stays as it was given.
  return hub ? relative(resolve(raw).string(), resolve(*hub).string()).value_or(raw) : raw;
}

std::string render_config_yaml(const WizardAnswers& a, const std::optional<fs::path>& hub) {
  // These two are checked before any block is built. The list below is then evaluated from top to
  // bottom, so of several missing answers the one in the earliest block is reported: a
  // repository's path before a section's name, and that before a member's.
  require("id", a.id);
  require("name", a.name);
  return fill(CONFIG_TEMPLATE,
              {{"today", date_text(today())},
               // It is looked up as YAML reads it: `no` and `007` need quotes to stay what they are.
               {"id", yaml_scalar(a.id, Place::BLOCK, ReadAs::SAME)},
               {"name", _yaml_str(a.name)},
               {"profile", field_text(a.profile, "software")},
               {"code", optional_line("  code: ", upper(trim(a.code)))},
               {"language", optional_line("  language: ", a.language)},
               {"description", optional_line("  description: ", a.description)},
               {"pack", pack_block(a.pack_pin)},
               {"business", business_block(a.business)},
               {"code_repos", code_repos_block(a.repos, hub)},
               {"remote_repos", remote_repos_block(a.remote_repos)},
               {"knowledge", knowledge_block(a.knowledge, hub)},
               {"environments", environments_block(a.environments)},
               {"sections", sections_block(a.sections)},
               {"deadline", trim(a.deadline).empty() ? "" : "  deadline: " + a.deadline + "\n"},
               {"team", team_block(a.team)},
               {"lifecycle", std::string(a.pack_pin.empty() ? OWN_LIFECYCLE : PACK_LIFECYCLE)},
               {"global_title", _yaml_str(a.name + " Build Progress")},
               {"flow_metrics", a.flow_metrics ? "true" : "false"},
               {"port", std::to_string(a.port)}});
}

}  // namespace tarnvel::scaffold
