#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "tarnvel/logon_service/win_processes.h"

/// What only the operating system can tell.
namespace tarnvel::logon_service::host {

/// Nothing where users have no numbers.
std::optional<std::uint32_t> user_number();
/// `OsError` on other systems than Windows.
std::unique_ptr<ProcessApi> process_api();

}  // namespace tarnvel::logon_service::host
