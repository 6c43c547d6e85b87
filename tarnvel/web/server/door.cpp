#include <chrono>

#include "tarnvel/base/text.h"
#include "tarnvel/door_rules.h"
#include "tarnvel/web/server.h"

namespace tarnvel::server {
namespace {

/// How far the signer's clock may be ahead of ours, in seconds.
constexpr double MOST_AHEAD = 60;

}  // namespace

std::string door_refusal(const Map& job, std::string_view guid, std::string_view door, const Map& body,
                         double ts, std::string_view nonce) {
  // What is signed has these on a line each.
  if (contains(guid, '\n') || contains(door, '\n') || contains(nonce, '\n')) {
    return "the signed request holds a line break";
  }
  const double now = std::chrono::duration<double>(wall_now().time_since_epoch()).count();
  if (!(now - ts <= door_rules::MAX_AGE_S)) return "the signed request is too old";
  if (ts - now > MOST_AHEAD) return "the signed request is dated in the future";

  const std::string type = field_text(job.get("type"));
  const Value& params = job.get("params");
  const Value request = body;
  if (!contains(door_rules::door_types(door, request), type)) {
    return "a job of type " + literal(type) + " may not use " + literal(door);
  }
  if (const std::string field = door_rules::bind_problem(door, type, params, request); !field.empty()) {
    return "the signed request differs from the job in " + literal(field);
  }
  if (door_rules::is_card_door(door) && door_rules::card_of_params(type, params).empty()) {
    return "the job is bound to no card";
  }
  const std::string answered = door_rules::answered_job(door);
  if (!answered.empty() && !contains(job.get("local").list(), Value(answered))) {
    return "the job did not start the run " + literal(answered);
  }
  return "";
}

}  // namespace tarnvel::server
