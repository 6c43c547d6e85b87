#pragma once

#include <string>
#include <string_view>

namespace tarnvel {

/// Reads a line from standard input. On a terminal the question stands before it, and nobody sees what is
/// typed.
std::string read_secret(std::string_view question);

}  // namespace tarnvel
