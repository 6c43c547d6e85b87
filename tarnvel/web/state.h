#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// What the board sees of cards and of the hub; the engine and effort that a request chooses. Only reads; any
/// thread.
namespace tarnvel::state {

struct Choice {
  bool ok = false;
  std::string text;  // "" when the request chooses nothing
};
/// The picker value in `model`, else in `engine`: 1 to 64 ASCII letters, digits and `.-@:`.
Choice _engine_of(const Map& req);
/// The level in `effort`, lower-cased; "none" is no choice. Not ok: the text says so.
Choice _effort_of(const Map& req);

/// The card's record with `section`, `statusName` and, for a node, `tierLabel`; `path` counts from the hub. A
/// card in review has `since` and `by`: when it was handed over, and who did.
Value _card_json(const config::Config& cfg, const cards::CardRecord& card);

/// {`engines`: [{`id`, `label`, `found`, `models`}], `efforts`}. Never waits for an agent program: models
/// that are not known yet are asked for in the background.
Value engines_json();

/// The whole first load of the board: the hub's settings, every card without its body, the nodes with
/// `proposed` cards, and what has become of cards since yesterday. As JSON text, which for a large hub takes
/// a fraction of the time and memory of a `Value`.
std::string board_json(const config::Config& cfg);

}  // namespace tarnvel::state
