/*
 * Renders the `AGENTS.md` of a hub from a template, reports its state and writes it to disk. A
 * marker comment in the text carries the project id and a version. The state and the writer both
 * read that marker back to tell a generated file of this project from one that people keep. Only
 * the writer looks at the version as well.
 */
#include "tarnvel/base/about.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/change_class.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/playbooks/shared.h"
#include "tarnvel/playbooks/texts.h"

namespace tarnvel::playbooks {

namespace {

std::string agents_md_marker(const std::string& pid) {
  return fill(
      "<!-- tarnvel:generated project={pid} agents-md v{version} — written by the Dovrask engine (`dovrask "
      "--project {pid} agent install`); hand-edits are overwritten on re-emit. To own this file delete this "
      "marker line: a file without it is never touched. -->",
      {{"pid", pid}, {"version", std::to_string(AGENTS_MD_VERSION)}});
}

// The id is always there, while an empty code or pack leaves out its part together with the
// separator before it.
std::string identification(const Config& cfg) {
  std::string text = "project id `" + cfg.project_id + "`";
  if (!cfg.project_code.empty()) text += " · code `" + cfg.project_code + "`";
  if (!cfg.pack_ref.empty()) text += " · pack `" + cfg.pack_ref + "`";
  return text;
}

// One table row for each role. A bare `|` in a description would end the table cell early, so it
// is escaped.
std::string skill_rows(const Config& cfg) {
  std::string rows;
  for (const std::string& role : role_ids()) {
    rows += fill("| `{role}-{pid}` | {description} | `dovrask --project {pid} playbook {role}` |\n",
                 {{"role", role},
                  {"pid", cfg.project_id},
                  {"description", replace_all(skill_description(cfg, role), "|", "\\|")}});
  }
  return rows;
}

}  // namespace

std::string render_agents_md(const Config& cfg) {
  // Either is empty when the hub has no status for that stage; the phrases built from it below
  // then change or vanish, so that no sentence names an empty status.
  const std::string review = status_name(cfg, "totest"), active = status_name(cfg, "inprog");
  return fill(AGENTS_MD,
              {{"marker", agents_md_marker(cfg.project_id)},
               {"pid", cfg.project_id},
               {"project", cfg.project_name},
               {"ident", identification(cfg)},
               {"sections", _sections_line(cfg)},
               {"install", INSTALL_COMMAND},
               {"closed", status_name(cfg, "done")},
               {"ends", review.empty() ? "leaves the status as it is" : "ends at **" + review + "**"},
               {"starts", active.empty() ? "" : "flips it to " + active + ", "},
               {"active", active.empty() ? "" : active + ", "},
               {"hours", cfg.scheduling == "time" ? " --hours <N>" : ""},
               {"kinds", join(change_class::kinds_of(&cfg), "|")},
               {"skills", skill_rows(cfg)}});
}

// A text without a marker and one with another project's marker both count as "hand-written".
std::string agents_md_state(const fs::path& hub, std::string_view pid) {
  const auto text = generated_text(agents_md_path(hub));
  if (!text) return "missing";
  const auto marker = agents_md_marker_of(*text);
  return marker && marker->project == pid ? "generated" : "hand-written";
}

// Returns the path when the file is in place, even if nothing had to be written, and nothing when
// it is not this project's or may not be changed.
std::optional<fs::path> write_agents_md(const Config& cfg) {
  const fs::path file = agents_md_path(cfg.root);
  if (const auto text = generated_text(file)) {
    const auto marker = agents_md_marker_of(*text);
    if (!marker || marker->project != cfg.project_id) return std::nullopt;
    // A file from a newer version stays as it is, yet counts as in place.
    if (marker->version > AGENTS_MD_VERSION) return file;
  }
  if (!repository::may_change(cfg.root, file)) return std::nullopt;
  write_if_changed(file, render_agents_md(cfg));
  return file;
}

}  // namespace tarnvel::playbooks
