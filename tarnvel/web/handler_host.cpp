/*
 * Resolves the default runtime to its program at each call, keeping nothing.
 */
#include "tarnvel/web/handler_host.h"

#include "tarnvel/core/harness.h"

namespace tarnvel::server {

std::string _find_claude() {
  return harness::get(harness::usable_runtime(harness::DEFAULT_ID)).resolve_exe();
}

}  // namespace tarnvel::server
