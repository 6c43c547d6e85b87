#pragma once

#include <optional>
#include <string>

#include "tarnvel/base/value.h"

/// What no agent may do, whichever tool it uses.
namespace tarnvel::cli {

/// Why a tool call, as the harness describes it before the tool runs ({`tool_name`, `tool_input`, `cwd`}),
/// must not happen: it pushes by force, deletes a pushed branch, changes the manager's words on a card, or
/// closes one. Nothing when it may happen or cannot be judged. Errors of the files it would change pass.
std::optional<std::string> tool_refusal(const Value& tool_call);

}  // namespace tarnvel::cli
