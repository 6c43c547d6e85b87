#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// The hub's list of card labels, kept in `tarnvel.yml`.
///
/// Every call reads the hub afresh; errors of its configuration and its files pass. Changes of the same hub
/// wait for one another. Names are taken in any spacing.
namespace tarnvel::labels {

/// A change was refused. The payload is {`ok` false, `error`}.
class LabelsError : public StatusError {
 public:
  LabelsError(int status, std::string_view text) : StatusError(status, refusal_payload(text)) {}
  std::string_view type() const noexcept override { return "LabelsError"; }
};

/// {`ok`, `labels`, `usage` {label: number of cards}, `unlisted`}: labels on cards as they are spelled there.
Value labels_model(const fs::path& hub);

/// {`ok`, `changed`}. Refused when the list has the name in other letters.
Value add_label(const fs::path& hub, std::string_view name);
/// {`ok`, `changed`}. Takes the name off the list, not off the cards.
Value remove_label(const fs::path& hub, std::string_view name);
/// {`ok`, `changed`, `cards`: keys of the rewritten cards}. Cards come before the list, so that a second call
/// finishes what an error or a crash left.
Value rename_label(const fs::path& hub, std::string_view name, std::string_view to, std::string_view actor,
                   std::string_view surface);

/// Names are the same when only letter case tells them apart.
bool same_name(std::string_view a, std::string_view b);
/// The place of the first such name; the end when there is none.
std::vector<std::string>::const_iterator find_name(const std::vector<std::string>& names,
                                                   std::string_view name);
/// The hub's configuration, to change one of its lists. `StatusError` while that holds an entry which is no
/// text for YAML, like `- Bug: urgent`: it would vanish.
config::Config load_to_change(const fs::path& hub, const std::string& list);
/// A list for `tarnvel.yml`: the line `header`, then the names in quotes.
std::string list_block(std::string_view header, const std::vector<std::string>& names);
/// Gives `change` the front matter of every card that `concerns` picks, side by side, and writes what it
/// returns, with a log entry; the keys of the cards written, in their order.
std::vector<std::string> edit_cards(const cards::Sections& sections,
                                    const std::function<bool(const cards::CardRecord&)>& concerns,
                                    const std::function<std::optional<std::string>(std::string_view)>& change,
                                    std::string_view log);

}  // namespace tarnvel::labels
