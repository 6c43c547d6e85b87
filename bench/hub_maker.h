#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"

/// Writes hubs for benchmarks: sections, epics with stories, technical cards with progress logs, a
/// knowledge base, and the awkward and broken files that people leave behind.
namespace tarnvel::bench {

struct HubSize {
  std::size_t cards = 1000;  // technical cards; epics, stories and broken files come on top
  std::size_t pages = 100;   // of the knowledge base
  std::uint64_t seed = 1;
};

/// Reads `--cards N`, `--pages N`, `--seed N`; `ExitRequest` with the usage for anything else.
HubSize parse_size(const std::vector<std::string>& words);

/// Writes the hub into `folder`, which may be new. The same size and seed give the same bytes everywhere.
void make_hub(const fs::path& folder, const HubSize& size);

}  // namespace tarnvel::bench
