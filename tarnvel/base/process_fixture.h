#pragma once

#include "tarnvel/base/process.h"

namespace tarnvel {

inline RunResult shell(const std::string& script, RunOptions options = {}) {
  return run({"sh", "-c", script}, options);
}

}  // namespace tarnvel
