#include "tarnvel/engine.h"

#include "tarnvel/core/kb_search.h"
#include "tarnvel/playbooks.h"

namespace tarnvel::engine {

BuildResult build(const config::Config& cfg) {
  BuildResult result;
  auto [sections, skipped] = cards::collect_with_skipped(cfg);
  result.skipped = std::move(skipped);
  result.warnings = cards::find_doubts(cfg, sections);
  try {
    kb_search::build_index(cfg.root);
    playbooks::ensure_kb_index_ignored(cfg.root);
  } catch (const Error& error) {
    result.warnings.push_back("the search index of the docs is not up to date: " + error.message());
  }
  return result;
}

}  // namespace tarnvel::engine
