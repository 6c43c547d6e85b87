#pragma once

#include <optional>
#include <string>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/cards/log.h"

namespace tarnvel::cards {

/// What reading a file gave: a record, or why a file with front matter has none. Neither for a file that
/// cannot be read or does not look like a card.
struct CardFile {
  std::optional<CardRecord> card;
  std::string skip_reason;
};
CardFile read_card(const Config& cfg, const StatusNames& names, const fs::path& path);

}  // namespace tarnvel::cards
