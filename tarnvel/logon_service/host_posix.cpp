#include <unistd.h>

#include "tarnvel/base/errors.h"
#include "tarnvel/logon_service/host.h"

namespace tarnvel::logon_service::host {

std::optional<std::uint32_t> user_number() { return getuid(); }

std::unique_ptr<ProcessApi> process_api() { throw OsError("this system has no Windows libraries"); }

}  // namespace tarnvel::logon_service::host
