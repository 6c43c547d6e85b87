#pragma once

#include <string>

#include "tarnvel/runner/cloud.h"

/// Which jobs this machine takes.
///
/// Where it takes only signed ones, the cloud is not trusted with a word: it may hold back what people have
/// signed, but have nothing else done, and nothing twice.
namespace tarnvel::runner {

/// Whether only what people have signed may reach an agent.
bool needs_proof();

/// Why the job is not carried out; "" when it is. Stores who signed it, and takes out of the job what nobody
/// vouches for: it names its requester as the machine's owner has accepted them.
std::string refusal_of(const Cloud& cloud, Job& job);

/// The job has done what was asked, and its proof is spent.
void spend_proof(const Cloud& cloud, const Job& job);

}  // namespace tarnvel::runner
