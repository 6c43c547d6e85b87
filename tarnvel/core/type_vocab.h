#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// The hub's task types: what a card's `issueType` may be. They are listed in `tarnvel.yml`; the first one is
/// the default and cannot be removed.
///
/// Names are taken in any spacing, and found in any letter case. Every call reads the hub afresh; errors of
/// its configuration and its files pass. Changes of the same hub wait for one another.
namespace tarnvel::type_vocab {

/// A change was refused. The payload is {`ok` false, `error`, …}, with what helps to ask again.
class TypeVocabError : public StatusError {
 public:
  TypeVocabError(int status, std::string_view text, const Map& extras = {})
      : StatusError(status, refusal_payload(text, extras)) {}
  std::string_view type() const noexcept override { return "TypeVocabError"; }
};

/// The listed types, the default first.
std::vector<std::string> read_task_types(const fs::path& hub);

/// Type as spelled on cards → number of cards; nodes are left out. With `cfg`, the hub's configuration is not
/// loaded.
Map type_usage(const fs::path& hub, const config::Config* cfg = nullptr);
/// The number of cards with a type in any letter case.
std::int64_t cards_of_type(const Map& usage, std::string_view type);

struct TaskTypeModel {
  std::vector<std::string> types;
  std::string default_type;           // "" without types
  Map usage;                          // as `type_usage` gives it
  std::vector<std::string> unlisted;  // used types that the hub does not list
};
Value to_json(const TaskTypeModel& model);
TaskTypeModel task_types_model(const fs::path& hub);

struct TaskTypeChange {
  bool changed = false;
  std::vector<std::string> types;                 // the list as it is now
  std::optional<std::vector<std::string>> cards;  // keys of the cards that got another type
};
Value to_json(const TaskTypeChange& change);

/// Stores the list, each name once. The old file stays when the hub would not load with the new one.
TaskTypeChange write_task_types(const fs::path& hub, const std::vector<std::string>& names);
TaskTypeChange add_type(const fs::path& hub, std::string_view name);
/// Cards come before the list, here and in `remove_type`: a second call finishes what an error or a crash
/// left.
TaskTypeChange rename_type(const fs::path& hub, std::string_view old_name, std::string_view new_name,
                           std::string_view actor = "manager", std::string_view surface = "live board");
/// Cards with the type get the listed type `migrate_to`, which may be empty when there are none.
TaskTypeChange remove_type(const fs::path& hub, std::string_view name, std::string_view migrate_to = "",
                           std::string_view actor = "manager", std::string_view surface = "live board");

}  // namespace tarnvel::type_vocab
