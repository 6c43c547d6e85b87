#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"
#include "tarnvel/web/handler_host.h"

/// The requests of the release page: what a release holds, the writing of its note and guide, their
/// publication.
///
/// The functions do the work of the handlers without a request, give their replies and refuse with a
/// `release::ReleaseError`. Any thread; they take the hub's lock themselves.
namespace tarnvel::web_release {

using config::Config;

/// The date in the request's field `flag`; nothing when it is empty.
std::optional<Date> _d(const Value& raw, std::string_view flag);

/// {`ok`, `releases`, `period`, `language`, `outputs`}.
Map release_index(const Config& cfg);
/// Without a `tag`, the scope that a new release would have. With one, that release's after the request's
/// changes, and whether it was `saved`.
Map release_scope_preview(const Config& cfg, const Map& req, const std::string& actor);
/// Makes sure that the release and the draft of the output exist, and that the draft may still be written:
/// {`tag`, `note`, `created`, `revise`}, for the guide also `output`.
Map release_write_prepare(const Config& cfg, std::string_view tag, const Map& req, const std::string& actor,
                          std::string_view output = "release-note");
/// {`ok`, `rows`, `count`, `hosted`}. `share` tells what is shared: mappings {`path`, `revoked_at`, `views`,
/// `id`}.
Map release_list(const Config& cfg, const std::optional<List>& share = {});
/// Publishes the release note; with `build` the hub's pages are made anew in the background where that
/// changed something.
Map release_publish_rows(const Config& cfg, std::string_view tag, const Map& req, const std::string& actor,
                         bool push = true, bool build = true);
/// The same for the user guide.
Map release_guide_publish_rows(const Config& cfg, std::string_view tag, const Map& req,
                               const std::string& actor, bool push = true, bool build = true);

class ReleaseAPI : public virtual server::HandlerHost {
 public:
  void _release_list(const fs::path& hub);
  void _release_search(const fs::path& hub, const server::Query& query);
  void _release_publish(const fs::path& hub, const std::string& tag, const Map& req);
  void _release_guide_publish(const fs::path& hub, const std::string& tag, const Map& req);
  void _release_get(const fs::path& hub);
  void _release_scope(const fs::path& hub, const Map& req);
  /// Starts the agent that writes the request's `output`.
  void _release_write(const fs::path& hub, const std::string& tag, const Map& req);
  /// How far that agent has come.
  void _release_job(const fs::path& hub, const std::string& job_id);
};

}  // namespace tarnvel::web_release
