#pragma once

#include <string>
#include <vector>

/// The command line of the engine.
namespace tarnvel::cli {

/// Runs one command; `words` are those after the program's name. Returns 0 or throws `ExitRequest` with
/// the exit code, or with the text of an error, which nobody has printed yet. Prints only through
/// `std::cout` and `std::cerr`, keeps no state, and may be called any number of times.
int main(const std::vector<std::string>& words);

}  // namespace tarnvel::cli
