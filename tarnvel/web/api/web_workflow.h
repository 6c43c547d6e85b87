#pragma once

#include "tarnvel/web/handler_host.h"

/// The board's editor of statuses and transitions.
namespace tarnvel::web_workflow {

class WorkflowAPI : public virtual server::HandlerHost {
 public:
  void _workflow_get(const fs::path& hub);
  /// The `action`s "preview" and "save" of a `model`, and "migrate" `from` a status `to` another.
  void _workflow_post(const fs::path& hub, const Map& req);
};

}  // namespace tarnvel::web_workflow
