#pragma once

#include <optional>
#include <string>

#include "tarnvel/base/value.h"

/// Which names an uploaded file may have.
namespace tarnvel::files {

/// The name unchanged when it is one plain file name on every system; nothing for any other value.
std::optional<std::string> _safe_upload_name(const Value& raw);

}  // namespace tarnvel::files
