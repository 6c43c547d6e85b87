#include <iostream>

#include "tarnvel/cli/families.h"
#include "tarnvel/engine.h"

namespace tarnvel::cli {

namespace {

int build(const Call& call) {
  const engine::BuildResult result = engine::build(config::load_config(call.hub()));
  std::cout << "✔ " << result.written << " page(s) written\n";
  for (const cards::SkippedCard& card : result.skipped) {
    std::cout << "⚠ " << card.path << ": " << card.reason << "\n";
  }
  for (const std::string& warning : result.warnings) std::cout << "⚠ " << warning << "\n";
  return 0;
}

constexpr Command COMMANDS[] = {
    {"build", "", "bring the hub's generated files up to date", build},
};

}  // namespace

Commands site_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
