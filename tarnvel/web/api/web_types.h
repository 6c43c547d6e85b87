#pragma once

#include "tarnvel/web/handler_host.h"

/// The board's editor of task types.
namespace tarnvel::web_types {

class TypeVocabAPI : public virtual server::HandlerHost {
 public:
  void _task_types_get(const fs::path& hub);
  /// The `action`s "add", "remove" and "rename"; answers with the change and the types as they are now.
  void _task_types_post(const fs::path& hub, const Map& req);
};

}  // namespace tarnvel::web_types
