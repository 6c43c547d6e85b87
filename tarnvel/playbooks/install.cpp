/*
 * Puts a project's skill files and the three shared harness files into a hub, keeps them current
 * when the configuration changes, and words the result for the user. Each skill file passes two
 * checks before a write: the repository must allow the path, and the text already there must be
 * the project's own and no newer than the engine. The list of paths from an install is what the
 * summary is built from, so a file absent from it counts as left alone.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

void require_known_shape(std::string_view shape) {
  if (contains(SKILL_SHAPES, shape)) return;
  throw ValueError("shape must be one of ('stub', 'full', 'agents'), got '" + std::string(shape) + "'");
}

std::string skill_text(const Config& cfg, std::string_view name, std::string_view shape) {
  // Any unknown shape would end up as a stub here, so callers check the shape first.
  if (shape == "full") return render_skill(cfg, name, false);
  return shape == "agents" ? agents_skill(cfg, name) : stub_skill(cfg, name);
}

/// Not a person's, another project's or a newer engine's.
bool may_write(const fs::path& file, const std::string& pid) {
  const auto text = generated_text(file);
  if (!text) return true;
  const auto marker = marker_of(*text);
  // With the engine at version 10, the project's v9 file is replaced and its v11 file stays.
  return marker && marker->project == pid && marker->version <= SKILLS_VERSION;
}

/// How many skill files lie below the harness's folder.
std::ptrdiff_t count_skills(const std::vector<fs::path>& files, std::string_view harness_folder) {
  return std::ranges::count_if(files, [&](const fs::path& file) {
    return file.filename() == SKILL_FILE && contains(file, harness_folder);
  });
}

}  // namespace

std::vector<fs::path> install_skills(const Config& cfg, std::string_view shape) {
  // Both checks throw before the first write, so a refused shape or id leaves the hub untouched.
  // The id becomes part of folder names.
  require_known_shape(shape);
  require_harmless_id(cfg.project_id);
  std::vector<fs::path> written;
  const auto install_root = [&](const fs::path& root, std::string_view root_shape) {
    if (!repository::may_change(cfg.root, root)) return;
    for (const std::string& name : expected_skill_names(cfg.project_id)) {
      const fs::path file = root / name / SKILL_FILE;
      // People link one harness's skills to the other's: then the first shape stays.
      if (std::ranges::count(written, resolve(file), resolve) > 0) continue;
      if (!repository::may_change(cfg.root, file) || !may_write(file, cfg.project_id)) continue;
      write_if_changed(file, skill_text(cfg, name, root_shape));
      // Listed even when the text was already right, so a repeated install returns the same paths.
      written.push_back(file);
    }
  };
  install_root(skills_root(cfg.root), shape);
  install_root(agents_root(cfg.root), "agents");
  for (const auto write : {write_agents_md, merge_settings, merge_mcp_json}) {
    if (const auto file = write(cfg)) written.push_back(*file);
  }
  return written;
}

void refresh_skills(const Config& before, const Config& now) {
  require_harmless_id(now.project_id);
  const auto renew = [&](const fs::path& file, const Config& then, const auto& text_of) {
    const auto text = generated_text(file);
    // Only text equal to what the old configuration renders is replaced, so one edited word keeps
    // a file as it is; CRLF line endings do not count as an edit.
    if (text && fold_newlines(*text) == text_of(then) && repository::may_change(now.root, file)) {
      write_if_changed(file, text_of(now));
    }
  };
  for (const fs::path& root : {skills_root(now.root), agents_root(now.root)}) {
    for (const std::string& name : expected_skill_names(now.project_id)) {
      for (const auto skill : {stub_skill, agents_skill}) {
        renew(root / name / SKILL_FILE, before, [&](const Config& cfg) { return skill(cfg, name); });
      }
    }
  }
  // Sections that have been added since are not in it.
  for (Config then = before;; then.sections.pop_back()) {
    renew(agents_md_path(now.root), then, render_agents_md);
    // Tested after the attempt, so the empty list is tried too and pop_back never meets an empty
    // vector. Sections a, b give three attempts: a b, a, none.
    if (then.sections.empty()) break;
  }
}

std::string describe_install(const std::vector<fs::path>& written, const fs::path& hub) {
  const auto tail = [&](const fs::path& file, std::string why_not) {
    const std::string name = file.filename().string();
    const auto is_it = [&](const fs::path& path) { return path.filename() == name; };
    // A name found among the written files wins; the link check only chooses the reason for a file
    // that was not written.
    if (std::ranges::any_of(written, is_it)) return " + " + name;
    if (!hub.empty() && !repository::stays_inside(hub, file)) {
      why_not = "linked out of the repository — left as is";
    }
    return " (" + name + " " + why_not + ")";
  };
  return std::to_string(count_skills(written, ".claude")) + " skill(s) in .claude/skills + " +
         std::to_string(count_skills(written, ".agents")) + " twin(s) in .agents/skills" +
         tail(agents_md_path(hub), "hand-written — kept") +
         tail(settings_path(hub), "unreadable — left as is") +
         tail(mcp_json_path(hub), "unreadable — left as is");
}

}  // namespace tarnvel::playbooks
