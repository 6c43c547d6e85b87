#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"

/// What every request handler is given.
namespace tarnvel::server {

inline constexpr std::string_view CLAUDE_INSTALL_HINT =
    "Install Claude Code (npm install -g @anthropic-ai/claude-code), run `claude` once to sign in, then "
    "reload this page.";

/// The path of the agent program that does what no other was chosen for, looked up anew; "" when the machine
/// has none.
std::string _find_claude();

/// Where a change was made, for its log entry.
inline constexpr std::string_view SURFACE = "live board";

/// Who acts, as the request says.
inline std::string actor_of(const Map& req) { return trimmed_text(req.get("actor"), "manager"); }
/// The request's `action`, trimmed and lower-cased.
inline std::string action_of(const Map& req) { return folded(field_text(req.get("action"))); }

/// A query string: each name with its values, decoded.
using Query = std::map<std::string, std::vector<std::string>, std::less<>>;

/// The first value of the name; "" without one.
inline std::string query_value(const Query& query, std::string_view name) {
  const auto found = query.find(name);
  return found == query.end() || found->second.empty() ? "" : found->second.front();
}

struct Reply {
  int status = 0;
  Value payload;
};

/// The virtual base of the handler classes. One object serves one request, on one thread; its handler answers
/// once, or lets an error pass to the server.
class HandlerHost {
 public:
  virtual ~HandlerHost() = default;

  /// Only keeps the reply, which is sent when the handler has returned: harmless under a lock. Never throws.
  virtual void _json(Value payload, int status = 200) = 0;
  /// Answers {`ok` false, `error` text, extras…}.
  void _refuse(int status, std::string_view text, const Map& extras = {}) {
    _json(refusal_payload(text, extras), status);
  }
  /// Answers with the error's payload, which names `field` as the wrong one of the request unless it names
  /// one itself.
  void _refuse(const StatusError& error, std::string_view field) {
    Map payload = error.payload();
    if (!payload.has("field")) payload.set("field", field);
    _json(std::move(payload), error.status());
  }

  // Handlers of `JobsAPI` that other classes hand a request on to.
  virtual void _answer(const std::string& lane, const std::string& owner_id, const Map& req,
                       const std::string& default_actor) = 0;
  virtual void _breakdown_post(const fs::path& hub, const Map& req) = 0;
};

}  // namespace tarnvel::server
