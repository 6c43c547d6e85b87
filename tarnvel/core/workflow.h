#pragma once

#include <string>
#include <string_view>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// The hub's statuses and the moves between them, as the board edits them.
///
/// Concerns the default table and the cards that follow it: neither nodes nor card types with statuses of
/// their own. Changes of the same hub wait for one another; errors of its configuration and files pass.
namespace tarnvel::workflow {

/// A workflow or a migration was refused. The payload is {`ok` false, `error`, …}.
class WorkflowError : public StatusError {
 public:
  WorkflowError(int status, std::string_view text, const Map& extras = {})
      : StatusError(status, refusal_payload(text, extras)) {}
  std::string_view type() const noexcept override { return "WorkflowError"; }
};

/// {`ok`, `source`: "hub", "pack" or "default", `statuses`, `transitions`, `stages`, `usage` {status: number
/// of cards}, `unlisted` {other status on cards: number}, `presets`}.
Value workflow_model(const config::Config& cfg, const fs::path& hub);

/// Reads the model's `statuses`, `transitions` and `renamed` {earlier name of a status: name}; anything may
/// come. Refuses what the hub could not load, and a workflow that loses a status which cards have.
void validate_workflow(const Value& model, const config::Config& cfg);

/// Checks the model and stores it in `tarnvel.yml`: {`ok`, `changed`}. Where another status takes a name
/// over, the cards that have it keep their status: they get its new name first.
Value write_lifecycle(const fs::path& hub, const Value& model, std::string_view actor,
                      std::string_view surface);

/// Gives the cards with the status `from`, or an alias of it, the status `to`, whatever the transitions say:
/// {`ok`, `migrated`: their number, `cards`: their keys}. No listed status can be moved into review or closed
/// this way. A second call finishes what an error left.
Value migrate_status(const fs::path& hub, const config::Config& cfg, std::string_view from,
                     std::string_view to, std::string_view actor, std::string_view surface);

}  // namespace tarnvel::workflow
