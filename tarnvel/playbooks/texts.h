#pragma once

#include <array>
#include <string_view>

/// What the skills and `AGENTS.md` tell agents, with `{name}` places to be filled.
namespace tarnvel::playbooks {

struct Role {
  std::string_view id;
  std::string_view argument_hint;  // what to type after the skill's name; "" for nothing
  /// When to use it: indented lines with {pid} {name} {epic} {story} {plain_story} {closed} {ends}
  /// {handover}.
  std::string_view trigger;
};
extern const std::array<Role, 10> ROLES;
/// `LookupError` for an unknown one.
const Role& known_role(std::string_view id);

extern const std::string_view STUB_BODY;    // {name} {pid} {role} {engine} {upgrade}
extern const std::string_view AGENTS_BODY;  // also {hint}
extern const std::string_view PLUGIN_BODY;  // {role} {no_hub} {engine} {upgrade}
/// {marker} {pid} {project} {ident} {sections} {install} {skills} {closed} {ends} {starts} {active} {hours}
/// {kinds}
extern const std::string_view AGENTS_MD;

extern const std::string_view NO_HUB;  // {no_hub} {start} {projects} {trial}
inline constexpr std::string_view NO_HUB_SENTENCE = "no Dovrask project here";

}  // namespace tarnvel::playbooks
