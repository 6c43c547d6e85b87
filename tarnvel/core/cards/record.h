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

/// A record with nothing but the type, bucket, progress and hours that a `card` mapping gives; a node's is
/// read like any other.
CardRecord work_of(const Config& cfg, const Value& block);

}  // namespace tarnvel::cards
