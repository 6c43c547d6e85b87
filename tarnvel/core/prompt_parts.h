#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/harness.h"

/// What the prompts of agents are put together from. A part begins with an empty line and ends its last one.
namespace tarnvel::prompt_parts {

/// Somebody's words between marker lines, untouched; "" for blank ones.
std::string verbatim(std::string_view what, std::string_view words);
/// The items below their heading; "" without any.
std::string listed(std::string_view heading, const std::vector<std::string>& items);
/// The language that an agent is to write in, as a sentence goes on: `in the language "ru"`. A hub that names
/// none has it write as `model` is written: `in the language of the request`, or `of the cards` for what
/// nobody has asked for in words.
std::string in_language(const config::Config& cfg, std::string_view model);
/// The business facts of the hub, which the person who made it was asked for.
std::string business(const config::Config& cfg);
/// Lets the agent read a file or a folder also when it lies outside the hub.
void let_read(harness::AgentAsk& ask, const fs::path& hub, const fs::path& material);

}  // namespace tarnvel::prompt_parts
