#pragma once

#include <string>

#include "tarnvel/runner/cloud.h"

/// Which jobs this machine takes.
namespace tarnvel::runner {

/// Why the job is not carried out; "" when it is. Spends its proof, and stores who signed that.
std::string refusal_of(const Job& job);

}  // namespace tarnvel::runner
