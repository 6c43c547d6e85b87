#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/text.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/playbooks.h"

/// What the sources of this library share.
namespace tarnvel::playbooks {

inline constexpr std::string_view SKILL_FILE = "SKILL.md";
inline constexpr double GIT_TIMEOUT = 60;  // seconds

/// `find_repo_root`, or the hub itself where there is none.
fs::path base_folder(const fs::path& hub);
/// The file's text, bad bytes replaced; "" for a link that leads nowhere, nothing when there is no file.
std::optional<std::string> generated_text(const fs::path& file);
/// A file or a whole tree, without following links. `OsError` when something is left.
void delete_path(const fs::path& path);

/// `ValueError` for an id that must not stand in folder names and in the commands that agents run, often
/// unasked: it may come from a stranger's hub.
void require_harmless_id(std::string_view pid);

/// The line that makes a skill file the project's own.
std::string _marker(std::string_view pid, std::string_view shape = "full");
/// Of `AGENTS.md`; without a shape.
std::optional<SkillMarker> agents_md_marker_of(std::string_view text);

/// The role of one of the project's skills; `LookupError` when it has none of that name.
std::string skill_role(const Config& cfg, std::string_view name);
/// The front matter with the skill's name and trigger. `LookupError` for an unknown role.
std::string _trigger(const Config& cfg, std::string_view role);
/// `lines` added to the end of a front matter.
std::string with_lines(std::string front_matter, std::string_view lines);
/// What Claude Code reads there besides: allowed tools, fork, argument hint.
std::string _stub_extra(std::string_view role);
/// The hub's sections and their aliases on one line.
std::string _sections_line(const Config& cfg);

/// The first status of a stage on cards of that type; "" when they have none.
std::string status_name(const Config& cfg, std::string_view stage, std::string_view type = "");
/// The `{name}` places of the procedures but for {port}. What the hub does not have is empty.
Fields hub_words(const Config& cfg);

}  // namespace tarnvel::playbooks
