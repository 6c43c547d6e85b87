#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/base/value.h"

/// Names, for display, what a job is about.
namespace tarnvel::subject {

inline constexpr std::array<std::string_view, 7> KINDS = {"card", "story",   "release", "chat",
                                                          "hub",  "machine", "job"};

struct JobSubject {
  std::string kind;                      // one of `KINDS`
  std::optional<std::string> key = {};   // of a card, a story, a release and a chat; may be empty
  std::optional<std::string> mode = {};  // of a story, a release, the hub and the machine
  std::string label = {};
  std::int64_t turns = 0;  // of a chat

  /// Without what the kind does not have, and without `turns` unless there are some.
  Value to_json() const;
};

/// From a job's type word and its parameters `card_key`, `key`, `mode`, `delta`, `tag` and `output`; `job_id`
/// and `turns` matter for a chat only. An unknown type has the kind "job". Never throws.
JobSubject job_subject(std::string_view jtype, const Value& params = {}, std::string_view job_id = "",
                       const Value& turns = 0);

}  // namespace tarnvel::subject
