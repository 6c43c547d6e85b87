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
  if (shape == "full") return render_skill(cfg, name, false);
  return shape == "agents" ? agents_skill(cfg, name) : stub_skill(cfg, name);
}

/// Not a person's, another project's or a newer engine's.
bool may_write(const fs::path& file, const std::string& pid) {
  const auto text = generated_text(file);
  if (!text) return true;
  const auto marker = marker_of(*text);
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

void refresh_skills(const Config& cfg) {
  require_harmless_id(cfg.project_id);
  for (const fs::path& root : {skills_root(cfg.root), agents_root(cfg.root)}) {
    for (const std::string& name : expected_skill_names(cfg.project_id)) {
      const fs::path file = root / name / SKILL_FILE;
      const auto text = generated_text(file);
      const auto marker = text ? marker_of(*text) : std::nullopt;
      if (!marker || !repository::may_change(cfg.root, file) || !may_write(file, cfg.project_id)) continue;
      write_if_changed(file, skill_text(cfg, name, marker->shape));
    }
  }
  if (agents_md_state(cfg.root, cfg.project_id) == "generated") write_agents_md(cfg);
}

std::string describe_install(const std::vector<fs::path>& written, const fs::path& hub) {
  const auto tail = [&](const fs::path& file, std::string why_not) {
    const std::string name = file.filename().string();
    if (contains(written, file)) return " + " + name;
    if (!repository::stays_inside(hub, file)) why_not = "linked out of the repository — left as is";
    return " (" + name + " " + why_not + ")";
  };
  return std::to_string(count_skills(written, ".claude")) + " skill(s) in .claude/skills + " +
         std::to_string(count_skills(written, ".agents")) + " twin(s) in .agents/skills" +
         tail(agents_md_path(hub), "hand-written — kept") +
         tail(settings_path(hub), "unreadable — left as is") +
         tail(mcp_json_path(hub), "unreadable — left as is");
}

}  // namespace tarnvel::playbooks
