#include "tarnvel/runner/admission.h"

#include "tarnvel/base/digest.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/door_rules.h"
#include "tarnvel/release_verify.h"
#include "tarnvel/web/server.h"

namespace tarnvel::runner {

namespace {

/// What is wrong with the signed request that stands behind the job; "" when nothing is.
std::string flaw_of(const Value& proof, const Job& job) {
  if (!truthy(job.requester().get("id"))) return "it names nobody";
  const auto bytes = [&](std::string_view field) {
    return base64_strict(proof.get(field).text()).value_or("");
  };
  const std::string &door = proof.get("door").text(), &nonce = proof.get("nonce").text();
  try {
    const std::string message =
        door_rules::message(job.hub_guid(), door, proof.get("body"), proof.get("ts"), nonce);
    if (!release_verify::verify(message, bytes("signature"), bytes("key")))
      return "the signature does not verify";
    return server::door_refusal({{"type", job.type()}, {"params", job.params()}, {"local", List()}},
                                job.hub_guid(), door, proof.get("body").map(),
                                static_cast<double>(to_int(proof.get("ts"))), nonce);
  } catch (const ValueError& error) {
    return error.message();
  }
}

std::string proof_refusal(const Job& job) {
  const bool required = machine_settings().get("job_proof").text() != "optional";
  const Value& proof = job.fields.get("proof");
  if (proof.is_null()) return required ? "this machine takes only jobs that their requester has signed" : "";
  if (const std::string flaw = flaw_of(proof, job); !flaw.empty())
    return "the proof of this job is bad: " + flaw;
  const bool accepted = meet_person(field_text(job.requester().get("id")),
                                    field_text(job.requester().get("handle")), proof.get("key").text());
  return accepted || !required ? ""
                               : "the owner of this machine has not yet accepted the requester's signing key";
}

}  // namespace

std::string refusal_of(const Job& job) {
  constexpr std::size_t LONGEST_TYPE = 40;
  const std::string type = literal(first(job.type(), LONGEST_TYPE));
  const Allow allow = machine_allow();
  if (!contains(JOB_TYPES, job.type())) return "this engine does not carry out jobs of the type " + type;
  if (!allow.has_type(job.type())) return "this machine does not accept jobs of the type " + type;
  if (job.needs_agent()) {
    if (!registry::is_guid(job.hub_guid())) return "the job names no valid project id";
    if (!allow.has_hub(job.hub_guid())) return "this machine does not accept jobs for this project";
  }
  return proof_refusal(job);
}

}  // namespace tarnvel::runner
