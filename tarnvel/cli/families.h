#pragma once

#include <array>

#include "tarnvel/cli/command.h"

/// The command families, each in `<family>_commands.cpp`. A new one adds its function to both lists.
namespace tarnvel::cli {

Commands general_commands();
Commands briefing_commands();
Commands card_commands();
Commands card_query_commands();
Commands task_type_commands();
Commands knowledge_commands();
Commands release_commands();
Commands board_commands();
Commands site_commands();
Commands agent_commands();
Commands mcp_commands();
Commands hub_commands();
Commands sweep_commands();
Commands pack_commands();
Commands runner_commands();
Commands desktop_commands();

/// In the order of `help`.
inline constexpr std::array FAMILIES = {
    general_commands,   briefing_commands,  card_commands,    card_query_commands,
    task_type_commands, knowledge_commands, release_commands, board_commands,
    site_commands,      agent_commands,     mcp_commands,     hub_commands,
    sweep_commands,     pack_commands,      runner_commands,  desktop_commands,
};

}  // namespace tarnvel::cli
