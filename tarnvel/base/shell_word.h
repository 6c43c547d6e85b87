#pragma once

#include <string>

#include "tarnvel/base/paths.h"

namespace tarnvel {

/// The text as one word of a command that somebody is told to run in a terminal: on Windows for bash,
/// PowerShell and cmd. What they quote in different ways may come out as a wrong name, and never as a
/// command.
std::string shell_word(const std::string& text, Style style = HOST_STYLE);
/// The same for a path, with "/" on every system: bash drops every "\".
std::string shell_path(const fs::path& path);

}  // namespace tarnvel
