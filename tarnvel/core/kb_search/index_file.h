#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/kb_search.h"

/// The form in which an index is stored: JSON on one line.
namespace tarnvel::kb_search {

/// Nothing when the text is no index. With `wanted`, sections keep only the counts of those terms.
std::optional<KbIndex> read_index(std::string_view text,
                                  const std::optional<std::vector<std::string>>& wanted);
std::string write_index(const KbIndex& index);

}  // namespace tarnvel::kb_search
