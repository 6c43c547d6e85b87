#pragma once

#include <array>
#include <string_view>

/// The procedures that agents follow, each a row here and a file of the folder `procedures`.
namespace tarnvel::playbooks {

struct Role {
  std::string_view id;
  std::string_view argument_hint = {};  // what to type after the skill's name; "" for nothing
  std::string_view guidance = {};       // what packs call it in their `guidance`; "" where they have none
  bool reads_code = false;              // it is told where the code lies
  bool fresh = false;                   // it must not be swayed by what was said before
  bool harmless = false;                // it changes nothing, so that agents may start it unasked
  /// When to use it: indented lines with {pid} {name} {epic} {story} {plain_story} {closed} {ends}
  /// {handover}.
  std::string_view trigger;
};
extern const std::array<Role, 10> ROLES;
/// `LookupError` for an unknown one.
const Role& known_role(std::string_view id);

}  // namespace tarnvel::playbooks
