#pragma once

#include <string_view>

/// What the skills and `AGENTS.md` tell agents, with `{name}` places to be filled.
namespace tarnvel::playbooks {

extern const std::string_view STUB_BODY;    // {name} {pid} {role} {engine} {upgrade}
extern const std::string_view AGENTS_BODY;  // also {hint}
extern const std::string_view PLUGIN_BODY;  // {role} {no_hub} {engine} {upgrade}
/// {marker} {pid} {project} {ident} {sections} {install} {skills} {closed} {ends} {starts} {active} {hours}
/// {kinds}
extern const std::string_view AGENTS_MD;

extern const std::string_view NO_HUB;  // {no_hub} {start} {projects} {trial}
inline constexpr std::string_view NO_HUB_SENTENCE = "no Dovrask project here";

}  // namespace tarnvel::playbooks
