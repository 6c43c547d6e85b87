#pragma once

#include "tarnvel/web/handler_host.h"

/// The board's editor of labels.
namespace tarnvel::web_labels {

class LabelsAPI : public virtual server::HandlerHost {
 public:
  void _labels_get(const fs::path& hub);
  /// The `action`s "add" or "adopt", "remove" and "rename"; answers with the change and the labels as they
  /// are now.
  void _labels_post(const fs::path& hub, const Map& req);
};

}  // namespace tarnvel::web_labels
