#pragma once

#include <string>
#include <vector>

/// What this machine's runner keeps for itself. Read afresh at every call; any thread.
namespace tarnvel::runner {

/// A cloud account for which this machine carries out jobs.
struct Pairing {
  std::string key;  // its name on this machine
  std::string org, cloud, company, workspace_name, token, name;
};
/// In the order in which they were paired; none on a machine without a runner. `OsError` or `ParseError`
/// when their file cannot be read.
std::vector<Pairing> read_pairings();

}  // namespace tarnvel::runner
