#pragma once

#include <string>
#include <string_view>
#include <vector>

/// On Windows a program gets one line and cuts it into words itself. These make that line, on every system.
namespace tarnvel {

/// The line from which a program's C library reads exactly these words.
std::string windows_command_line(const std::vector<std::string>& words);

/// Whether the file is one for the command interpreter, by its ending.
bool is_windows_script(std::string_view file);

/// The line that makes the command interpreter run the script `words[0]` with the other words, none of which
/// can begin a command or name a variable. `OsError` for a word with a line break, which a script cannot be
/// given.
std::string script_command_line(const std::vector<std::string>& words);

}  // namespace tarnvel
