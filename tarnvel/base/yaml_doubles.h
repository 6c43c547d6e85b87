#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

/// Finds keys that stand twice in one mapping, which `yaml_load` passes over.
namespace tarnvel {

struct DoubledKey {
  std::string path;         // dotted, from the top: "card.status"
  std::size_t first, last;  // their lines, counted from 1; of more than two the last ones
};
/// In the order of their last lines; none for a text that is no YAML.
std::vector<DoubledKey> doubled_keys(std::string_view text);

}  // namespace tarnvel
