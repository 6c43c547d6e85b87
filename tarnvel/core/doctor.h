#pragma once

#include <string>
#include <vector>

#include "tarnvel/core/config.h"

/// Tells how far a hub is set up and what comes next.
namespace tarnvel::doctor {

struct Check {
  bool ok = false;
  std::string text;
};

struct Diagnosis {
  std::string maturity;     // "L0" once the knowledge stands, "L1" with sections; "" before
  std::string level_name;   // "knowledge", "sections" or ""
  std::string next_step;    // for people; "" when the hub is set up
  std::string next_prompt;  // the same step as a task for an agent; "" when its skills cover it
  std::vector<Check> checks;
};

/// Only looks at the configuration and at which files there are. Never fails: what cannot be read is missing.
Diagnosis diagnose(const config::Config& cfg);

}  // namespace tarnvel::doctor
