#pragma once

#include "tarnvel/web/handler_host.h"

/// Opens a hub and its code in an IDE.
namespace tarnvel::web_workspace {

class WorkspaceAPI : public virtual server::HandlerHost {
 public:
  /// Writes the project files of `ide` and, unless `open` is false, starts it on them.
  void _workspace_post(const fs::path& hub, const Map& req);
};

}  // namespace tarnvel::web_workspace
