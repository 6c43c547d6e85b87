#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/value.h"

/// Which local doors cloud jobs may call, and what is signed for such a call.
///
/// A door is a route of the local web API: its path below the hub, without a leading "/" and with its escapes
/// as they came. Parts of a body or of parameters that have the wrong shape count as absent. Any thread.
namespace tarnvel::door_rules {

inline constexpr std::string_view AGENT_TYPES[] = {"discovery", "communicate", "knowledge", "chat",
                                                   "implement", "intake",      "scopecheck"};
inline constexpr std::string_view MACHINE_TYPES[] = {"scanrepos", "clonerepo", "workspace",
                                                     "clonehub",  "pickdir",   "repocheck",
                                                     "keygen",    "hostlist",  "hostkey"};
/// Parameters that the cloud adds to a job, and those that it rewrites. Neither are compared.
inline constexpr std::string_view CLOUD_STAMPS[] = {"runner_id", "max_seconds",    "idle_seconds",
                                                    "questions", "effort_applied", "teammate_handle",
                                                    "actor",     "no_code_quotes"};
inline constexpr std::string_view NORMALIZED[] = {"model", "engine"};
/// The values of parameters that a request leaves out.
extern const Map DEFAULTS;

struct Door {
  std::string_view pattern;             // a regular expression for the whole door
  std::vector<std::string_view> types;  // "=type": the one that the body names
};
extern const std::vector<Door> DOOR_TYPES;

/// The job types that may call the door; none for an unknown one.
std::vector<std::string_view> door_types(std::string_view door, const Value& body);
/// The first field by which the request leaves its job; "" when it stays within.
std::string bind_problem(std::string_view door, std::string_view jtype, const Value& params,
                         const Value& body);
/// Whether the door's second segment is a card's key.
bool is_card_door(std::string_view door);
/// The id in an answer door, decoded; "" for any other door.
std::string answered_job(std::string_view door);
/// The key of the card that the job is bound to, trimmed and upper-cased; "" without one.
std::string card_of_params(std::string_view jtype, const Value& params);
/// "ground" or "".
std::string mandate_of(const Value& params);

inline constexpr std::string_view DOMAIN_TAG = "dovrask-job/v1";
/// How old a signed request may be, in seconds.
inline constexpr std::int64_t MAX_AGE_S = 86400;

/// JSON with sorted keys and without blanks.
std::string canon(const Value& value);
/// The bytes that the signature of a request covers. `ValueError` for a text that is no UTF-8 or holds a lone
/// surrogate, and when `ts` is neither a finite number nor the text of a whole one.
std::string message(std::string_view hub_guid, std::string_view door, const Value& body, const Value& ts,
                    std::string_view nonce);

}  // namespace tarnvel::door_rules
