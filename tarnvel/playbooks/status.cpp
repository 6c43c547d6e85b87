/*
 * Reads the state of a hub's generated skills and of three companion files, and renders it as JSON
 * or as text. skills_status makes one row for each expected skill in both roots, adds the rows up,
 * then judges the three files. The finished SkillsStatus is the only input of to_json,
 * status_verdict and format_skills_status, so both outputs can show the same snapshot. File states
 * travel as plain strings that several functions here compare literally, so a renamed state must
 * change in all of them.
 */
#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

constexpr std::string_view HAND_WRITTEN = "hand-written (no Dovrask marker — never touched)";
constexpr std::string_view UNREADABLE = "unreadable (not a JSON object — never touched)";
/// The state of a file that is never written, wherever its link leads.
constexpr std::string_view LINKED = "linked";

// Returns early for an absent or hand-written file, which leaves shape, version, behind and ahead
// as a new row has them.
SkillRow skill_row(const fs::path& root, const std::string& name, std::string_view pid) {
  SkillRow row;
  row.name = name;
  const auto text = generated_text(root / name / SKILL_FILE);
  if (!text) return row;
  row.present = true;
  const auto marker = marker_of(*text);
  // A marker of another project counts as hand-written too: such a file is present, but its
  // version is not compared, so it can't make the hub outdated.
  row.hand_written = !marker || marker->project != pid;
  if (row.hand_written) return row;
  row.shape = marker->shape;
  row.version = marker->version;
  row.behind = marker->version < SKILLS_VERSION;
  row.ahead = marker->version > SKILLS_VERSION;
  return row;
}

std::vector<SkillRow> root_rows(const fs::path& root, std::string_view pid) {
  std::vector<SkillRow> rows;
  for (const std::string& name : expected_skill_names(pid)) rows.push_back(skill_row(root, name, pid));
  return rows;
}

// Adds to the totals without resetting them, so a second call with other rows continues the first.
// Each bool adds 0 or 1, and a row without a value for behind adds 0.
void count(const std::vector<SkillRow>& rows, SkillsStatus& status) {
  for (const SkillRow& row : rows) {
    status.present += row.present;
    status.missing += !row.present;
    status.hand_written += row.hand_written;
    status.behind += row.behind.value_or(false);
    // The first version found is compared with itself and so starts the minimum: versions 4, 2, 3
    // give 4, 2, 2. Without any version, oldest stays as it was.
    if (row.version) status.oldest = std::min(*row.version, status.oldest.value_or(*row.version));
  }
}

// The states that count as work for an install. Linked, hand-written and unreadable files fall
// outside, so they don't keep the hub from being ok.
bool to_be_written(std::string_view state) { return state == "missing" || state == "behind"; }

List rows_to_json(const std::vector<SkillRow>& rows) {
  List list;
  for (const SkillRow& row : rows) {
    list.push_back(Map{{"name", row.name},
                       {"present", row.present},
                       {"hand_written", row.hand_written},
                       {"shape", or_null(row.shape)},
                       {"version", or_null(row.version)},
                       {"behind", or_null(row.behind)},
                       {"ahead", or_null(row.ahead)}});
  }
  return list;
}

std::string row_text(const SkillRow& row) {
  if (!row.present) return "missing";
  if (row.hand_written) return std::string(HAND_WRITTEN);
  return "v" + std::to_string(row.version.value_or(1)) + " " + row.shape.value_or("") +
         (row.behind.value_or(false) ? " — behind" : " — up to date");
}

// Overrides the text of a linked file. The text functions below don't know that state and would
// answer "missing" for it.
std::string linked_or(std::string text, std::string_view state) {
  return state == LINKED ? "linked out of the repository — left as is" : text;
}

std::string agents_md_text(std::string_view state) {
  if (state == "generated") return "generated (agents-md v" + std::to_string(AGENTS_MD_VERSION) + ")";
  return std::string(state == "hand-written" ? HAND_WRITTEN : "missing");
}

std::string settings_text(const SkillsStatus& status) {
  if (status.settings == "ok") {
    return "ok (every generated skill + `Bash(tarnvel:*)` allowed — no question asked)";
  }
  if (status.settings == "behind") {
    return "behind (" + std::to_string(status.settings_missing_rules) + " permission rule(s) missing)";
  }
  return std::string(status.settings == "unreadable" ? UNREADABLE : "missing");
}

std::string mcp_json_text(std::string_view state) {
  if (state == "ok") return "ok (the dovrask MCP server entry is current)";
  if (state == "behind") return "behind (the dovrask entry is absent or stale)";
  return std::string(state == "unreadable" ? UNREADABLE : "missing");
}

// Names twins and files, but not the skills missing from the first root, which show in the total
// alone: one such skill, two twins and no AGENTS.md read as "4 missing (2 .agents/skills twin(s),
// AGENTS.md)".
std::string missing_things(const SkillsStatus& status) {
  std::vector<std::string> things;
  if (status.missing_twins) {
    things.push_back(std::to_string(status.missing_twins) + " .agents/skills twin(s)");
  }
  if (status.agents_md == "missing") things.emplace_back("AGENTS.md");
  if (to_be_written(status.settings)) things.emplace_back("settings.json");
  if (to_be_written(status.mcp_json)) things.emplace_back(".mcp.json");
  return things.empty() ? "" : " (" + join(things, ", ") + ")";
}

}  // namespace

Value to_json(const SkillsStatus& status) {
  return Map{{"skills", rows_to_json(status.skills)},
             {"agents", rows_to_json(status.agents)},
             {"agents_md", status.agents_md},
             {"settings", status.settings},
             {"mcp_json", status.mcp_json},
             {"settings_missing_rules", status.settings_missing_rules},
             {"behind", status.behind},
             {"missing", status.missing},
             {"present", status.present},
             {"missing_twins", status.missing_twins},
             {"hand_written", status.hand_written},
             {"oldest", or_null(status.oldest)},
             {"expected", status.expected},
             {"ok", status.ok}};
}

SkillsStatus skills_status(const fs::path& hub, const Config* cfg) {
  const std::string pid = cfg ? cfg->project_id : config::load_config(hub).project_id;
  SkillsStatus status;
  status.skills = root_rows(skills_root(hub), pid);
  status.agents = root_rows(agents_root(hub), pid);
  // The state is worked out before this call and then replaced when the file's path leaves the
  // hub.
  const auto state_of = [&](const fs::path& file, std::string state) {
    return repository::stays_inside(hub, file) ? state : std::string(LINKED);
  };
  status.agents_md = state_of(agents_md_path(hub), agents_md_state(hub, pid));
  status.settings = state_of(settings_path(hub), settings_state(hub, pid));
  status.mcp_json = state_of(mcp_json_path(hub), mcp_json_state(hub, pid));
  status.settings_missing_rules = static_cast<int>(settings_missing_rules(hub, pid).size());
  count(status.skills, status);
  // The total must be saved between the two counts: 2 after the skills and 5 after the agents mean
  // 3 missing twins.
  const int missing_skills = status.missing;
  count(status.agents, status);
  status.missing_twins = status.missing - missing_skills;
  // A file that is behind is added to missing, not to behind, which therefore gets its count from
  // skill rows only.
  for (const std::string& state : {status.agents_md, status.settings, status.mcp_json}) {
    status.missing += to_be_written(state);
  }
  status.ok = status.behind == 0 && status.missing == 0;
  return status;
}

std::string status_verdict(const SkillsStatus& status) {
  // Carries the closing parenthesis for both sentences below: with 5 expected, 2 rows behind and
  // the oldest at 3, the text is "2 behind the engine (v3 < v5)".
  const std::string expected = "v" + std::to_string(status.expected) + ")";
  if (status.ok) return "skills up to date (" + expected;
  std::vector<std::string> parts;
  if (status.behind) {
    parts.push_back(std::to_string(status.behind) + " behind the engine (v" +
                    std::to_string(status.oldest.value_or(1)) + " < " + expected);
  }
  if (status.missing) parts.push_back(std::to_string(status.missing) + " missing" + missing_things(status));
  return "skills: " + join(parts, ", ") +
         " — `dovrask agent install`; a hosted hub is refreshed by the platform";
}

std::string format_skills_status(const SkillsStatus& status) {
  std::string report;
  const auto add = [&](const std::string& label, const std::string& state) {
    report += "  · " + pad_right(label, 48) + " " + state + "\n";
  };
  for (const SkillRow& row : status.skills) add(".claude/skills/" + row.name, row_text(row));
  for (const SkillRow& row : status.agents) add(".agents/skills/" + row.name, row_text(row));
  const auto add_file = [&](const std::string& name, const std::string& state, const std::string& text) {
    // An empty state drops the file's line instead of printing it as missing.
    if (!state.empty()) add(name, linked_or(text, state));
  };
  add_file("AGENTS.md", status.agents_md, agents_md_text(status.agents_md));
  add_file(".claude/settings.json", status.settings, settings_text(status));
  add_file(".mcp.json", status.mcp_json, mcp_json_text(status.mcp_json));
  return report + status_verdict(status);
}

}  // namespace tarnvel::playbooks
