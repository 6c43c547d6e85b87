#pragma once

#include <array>
#include <string>
#include <string_view>

#include "tarnvel/core/config.h"
#include "tarnvel/web/handler_host.h"

/// The board's view of epics and stories, and what people do with them.
namespace tarnvel::web_hierarchy {

inline constexpr std::array<std::string_view, 9> ACTIONS = {
    "node", "breakdown", "reparent", "promote", "override", "delete", "files", "scope-keep", "scope-replan"};

class HierarchyAPI : public virtual server::HandlerHost {
 public:
  void _hierarchy_get(const fs::path& hub, const std::string& guid = "");
  /// Carries out one of `ACTIONS`. "scope-replan" starts an agent, and is answered by `_breakdown_post`.
  void _hierarchy_post(const fs::path& hub, const std::string& guid, const Map& req);
  /// Makes `cards`, a list of {`title`, `type`, `hours`}, in a `section`. They belong to no story.
  void _new_cards(const fs::path& hub, const Map& req);
};

/// {`ok`, `tiers`, `leaf`, `declared`, `overrides`, `actions`}. Reads no file.
Map hierarchy_model(const config::Config& cfg);

}  // namespace tarnvel::web_hierarchy
