#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/paths.h"

/// What a command is, and what its handler is given.
namespace tarnvel::cli {

/// The command was not called as its usage says: the text and the usage go to standard error, exit code 2.
class UsageError : public Error {
 public:
  using Error::Error;
  std::string_view type() const noexcept override { return "UsageError"; }
};

/// The words and options of a call, checked against a usage text: `KEY` must be given, `[KEY]` may be,
/// `[KEY]…` any number of times; `--kind K` and `[--kind K]` take a value, `[--take]` stands alone.
class Arguments {
 public:
  enum class Order {
    MIXED,          // options stand anywhere
    OPTIONS_FIRST,  // everything from the first word on is a word
  };

  /// `UsageError` when they do not fit.
  Arguments(std::string_view usage, std::span<const std::string> given, Order order = Order::MIXED);

  /// The words that are no options; "" when the one at `index` was not given.
  const std::string& word(std::size_t index) const;
  const std::vector<std::string>& words() const { return words_; }

  /// Options are named with their dashes: `has("--take")`.
  bool has(std::string_view option) const;
  std::optional<std::string> value(std::string_view option) const;
  /// Of an option that may be given several times.
  std::vector<std::string> values(std::string_view option) const;
  /// `UsageError` when the value does not read: a date is YYYY-MM-DD.
  std::optional<Date> date(std::string_view option) const;
  std::optional<double> number(std::string_view option) const;
  std::optional<std::int64_t> whole_number(std::string_view option) const;

 private:
  std::vector<std::string> words_;
  std::vector<std::pair<std::string, std::string>> options_;
};

/// Where to look for the hub; at most one is given.
struct HubChoice {
  std::optional<std::string> folder, project;
};

/// What a handler is given.
class Call : public Arguments {
 public:
  Call(Arguments arguments, HubChoice choice) : Arguments(std::move(arguments)), choice_(std::move(choice)) {}

  /// The hub that the command works on, absolute: as `--hub` or `--project` say, else the one around the
  /// working folder. Ends the command with a message when there is none.
  fs::path hub() const;
  /// The same for a command that writes there. When `--project` has led out of git's work tree around the
  /// working folder, it says where to.
  fs::path hub_to_change() const;
  /// The same as `hub`, but nothing when none was named and none lies around the working folder.
  std::optional<fs::path> hub_if_any() const;

 private:
  HubChoice choice_;
};

/// `RuntimeError` when an agent calls for a new folder in a hidden one, where other programs keep their
/// settings: what it brings could steer them. Hidden folders around the working folder do not count.
void require_visible_for_agents(const fs::path& folder);

/// A row of a family's table.
struct Command {
  std::string_view name;   // one or two words
  std::string_view usage;  // what may follow the name, in the form that `Arguments` checks
  std::string_view help;   // one line; `help` leaves out commands without it
  /// The exit code: 0 success, 1 failure. Errors may pass. Prints through `std::cout` and `std::cerr` only
  /// and never ends the process.
  int (*run)(const Call& call);
};
using Commands = std::span<const Command>;

}  // namespace tarnvel::cli
