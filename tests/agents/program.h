#pragma once

#include "tarnvel/base/process.h"

namespace tarnvel::testing {

/// The program that the journeys try: the one that TARNVEL_PROGRAM names, else the one built beside this
/// test.
inline fs::path tried_program() {
  const std::string named = env("TARNVEL_PROGRAM");
  return named.empty() ? own_program().parent_path().parent_path() / "bin/dovrask" : fs::path(named);
}

}  // namespace tarnvel::testing
