#pragma once

#include <string>
#include <vector>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/cli/cli.h"

namespace tarnvel::testing {

/// What a command prints, in `hub` when one is given; of a failed one the exit code and the text of its error
/// stand behind that.
inline std::string run_command(std::vector<std::string> words, const fs::path& hub = {}) {
  if (!hub.empty()) words.insert(words.begin(), {"--hub", hub.string()});
  const Capture output;
  try {
    cli::main(words);
    return output.text();
  } catch (const ExitRequest& exit) {
    return output.text() + std::to_string(exit.code) + exit.text;
  }
}

}  // namespace tarnvel::testing
