#include "tarnvel/runner/admission.h"

#include <algorithm>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/door_rules.h"
#include "tarnvel/release_verify.h"
#include "tarnvel/runner/local_job.h"
#include "tarnvel/web/server.h"

namespace tarnvel::runner {

namespace {

/// Ids are the cloud's own.
std::string whole_name(const Cloud& cloud, const Job& job) { return cloud.pairing().cloud + " " + job.id(); }

/// What is wrong with the signed request that stands behind the job; "" when nothing is.
std::string flaw_of(const Value& proof, const Cloud& cloud, const Job& job) {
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
    std::string refusal = server::door_refusal(
        {{"type", job.type()}, {"params", job.params()}, {"local", List()}}, job.hub_guid(), door,
        proof.get("body").map(), static_cast<double>(to_int(proof.get("ts"))), nonce);
    if (refusal.empty() && !take_request(nonce, whole_name(cloud, job)))
      refusal = "the signed request was used before";
    return refusal;
  } catch (const ValueError& error) {
    return error.message();
  }
}

/// The signed request may be a genuine one for something else. What the job asks for beyond it; "" when it
/// starts this very job.
std::string unsigned_part(const Value& proof, const Job& job) {
  const std::string& door = proof.get("door").text();
  if (door == "jobs") return "";  // compared word for word already
  try {
    const LocalRequest request = request_of(job);
    if (folded(percent_decode(door)) != folded(percent_decode(request.door))) return "type";
    Map asked;
    for (const auto& [name, value] : proof.get("body").map()) {
      // Without the board's own chat, and what it sends empty.
      if (name != "chat" && (truthy(value) || request.body.has(name))) asked.set(name, value);
    }
    if (asked.has("message")) asked.set("message", trimmed_text(asked.get("message")));
    return door_rules::bind_problem("jobs", job.type(), request.body, Map{{"params", std::move(asked)}});
  } catch (const ValueError&) {
    return "params";
  }
}

/// One word: an instruction would need more.
bool is_name(std::string_view text) {
  constexpr std::size_t LONGEST = 40;
  for (std::size_t pos = 0; pos < text.size();) {
    const char32_t c = next_char(text, pos);
    if (!is_word(c) && c != '.' && c != '-') return false;
  }
  return length(text) <= LONGEST;
}

std::string proof_refusal(const Cloud& cloud, Job& job) {
  const bool required = needs_proof();
  const Value proof = job.fields.get("proof");
  if (proof.is_null()) return required ? "this machine takes only jobs that their requester has signed" : "";
  if (const std::string flaw = flaw_of(proof, cloud, job); !flaw.empty())
    return "the proof of this job is bad: " + flaw;

  // Spelled in another way, a key would wait beside itself, and neither could be told from the other.
  const std::string key = base64(base64_strict(proof.get("key").text()).value_or(""));
  const std::optional<std::string> accepted_as =
      meet_person(field_text(job.requester().get("id")), field_text(job.requester().get("handle")), key);
  const std::string beyond = unsigned_part(proof, job);
  if (accepted_as && beyond.empty()) job.fields["requested_by"]["handle"] = *accepted_as;
  if (!required) return "";
  if (!beyond.empty())
    return "the requester has signed something else: the job differs in " + literal(beyond);
  if (!accepted_as) return "the owner of this machine has not yet accepted the requester's signing key";
  // The cloud adds it to what was signed, and commands that the agent runs repeat it.
  if (!is_name(field_text(job.params().get("teammate_handle")))) job.fields["params"]["teammate_handle"] = "";
  return "";
}

}  // namespace

bool needs_proof() { return machine_settings().get("job_proof").text() != "optional"; }

std::string refusal_of(const Cloud& cloud, Job& job) {
  constexpr std::size_t LONGEST_TYPE = 40;
  const std::string type = literal(first(job.type(), LONGEST_TYPE));
  const Allow allow = machine_allow();
  if (!contains(JOB_TYPES, job.type())) return "this engine does not carry out jobs of the type " + type;
  if (!allow.has_type(job.type())) return "this machine does not accept jobs of the type " + type;
  if (job.needs_agent()) {
    if (!registry::is_guid(job.hub_guid())) return "the job names no valid project id";
    if (!allow.has_hub(job.hub_guid())) return "this machine does not accept jobs for this project";
  }
  return proof_refusal(cloud, job);
}

void spend_proof(const Cloud& cloud, const Job& job) {
  if (!job.fields.get("proof").is_null()) spend_request(whole_name(cloud, job));
}

}  // namespace tarnvel::runner
