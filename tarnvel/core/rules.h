#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// The project's rules for agents, kept in the hub's `tarnvel.yml`: shown and edited on the board, and part
/// of every procedure.
///
/// Read afresh at every call. `config::ConfigError` passes when the hub's configuration cannot be used.
namespace tarnvel::rules {

/// A text was not saved. The payload is {`ok` false, `error`, `field`}.
class RulesError : public StatusError {
 public:
  RulesError(std::string_view text, std::string_view field);
  std::string_view type() const noexcept override { return "RulesError"; }
};

/// The section of a procedure that holds all rules; "" when there are none. `no_code_quotes` adds the rule
/// that code stays on this machine; without a value the environment variable `TARNVEL_NO_CODE_QUOTES`
/// decides. A folder that is no hub has no texts.
std::string rules_block(const fs::path& hub, std::optional<bool> no_code_quotes = {});

/// What the board shows: {`ok`, `can_edit`, `levels`: [{`id`, `writable`, `blocks`: [{`id`, `title`,
/// `text`}]}]}.
Value rules_model(const fs::path& hub, bool can_edit, bool account_writable);

/// Saves the text of one block; null or blank clears it. Anything may come in `text`: `RulesError` for what
/// is refused. {`ok`, `changed`, `level`, `block`}. Who changed it is told by the history of `tarnvel.yml`,
/// so `actor` is not kept.
Value set_block(const fs::path& hub, std::string_view level, std::string_view block, const Value& text,
                std::string_view actor);

}  // namespace tarnvel::rules
