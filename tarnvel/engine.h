#pragma once

#include <string>
#include <vector>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// Builds a hub's generated files.
namespace tarnvel::engine {

struct BuildResult {
  int written = 0;                          // pages that were new or had changed
  std::vector<cards::SkippedCard> skipped;  // files that are no readable cards
  std::vector<std::string> warnings;
};
/// The site's pages in the cards folder and the search index of the docs. Writes only what has changed, and
/// leaves a hand-written file in a page's place alone. Prints nothing; several processes may build one hub at
/// once. `OsError` when the cards folder cannot be listed or a page cannot be written.
BuildResult build(const config::Config& cfg);

}  // namespace tarnvel::engine
