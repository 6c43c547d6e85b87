/*
 * Pairs this machine with a cloud, claims jobs from it, posts about them and fetches releases.
 * JSON requests run through `ask`, which turns silence or a refusal into `CloudError`; `download`
 * sends its own, because it wants the bare body. `connect` stores the pairing that a `Cloud` is
 * later made with. A `Cloud` keeps that pairing, except that `post` looks up the stored one again.
 * The address, the token and a job's id are checked when they come in, since later requests are
 * built from them.
 */
#include "tarnvel/runner/cloud.h"

#include <algorithm>

#include "tarnvel/base/about.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/door_rules.h"
#include "tarnvel/runner.h"
#include "tarnvel/wheel_tag.h"

namespace tarnvel::runner {

namespace {

constexpr double TIMEOUT = 20;  // seconds without a sign of life

std::string address(const Pairing& pairing, std::string_view path) {
  return (pairing.cloud + "/api/runner/").append(path);
}

/// A GET without a body. `secret` is what a refusal must not quote.
CloudReply ask(const Pairing& pairing, std::string_view path, const Value& body, std::string_view secret) {
  CloudReply reply;
  try {
    reply = _http(body.is_null() ? "GET" : "POST", address(pairing, path), pairing.token, TIMEOUT, body);
  } catch (const OsError& error) {
    // The status stays 0 here, which `may_pass` takes as worth another try; a refusal carries its
    // HTTP status instead.
    throw CloudError("no answer from " + pairing.cloud + " — " + error.message());
  }
  if (!reply.ok()) throw CloudError(reply.why(secret), reply.status);
  return reply;
}

// Looks the account up by its key once more and takes the stored pairing only if key and cloud
// both still match, so that a new token goes to no other cloud. Otherwise the pairing at hand
// serves on.
Pairing as_paired_now(const Pairing& pairing) {
  try {
    const std::optional<Pairing> now = find_pairing(pairing.key);
    if (now && now->key == pairing.key && now->cloud == pairing.cloud) return *now;
  } catch (const Error&) {
    // The runner itself tells of a damaged file.
  }
  return pairing;
}

CloudError nonsense(const Pairing& pairing) {
  return CloudError("the answer of " + pairing.cloud + " is not that of a Dovrask cloud");
}

// False for an empty text too. Blanks, line breaks and bytes beyond ASCII fail whether `char` is
// signed or not, which keeps a token fit for a header line.
bool is_visible_ascii(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return c > ' ' && c <= '~'; });
}

/// Whether it stays one segment of an address.
bool is_job_id(const Value& id) {
  constexpr std::size_t LONGEST = 200;
  const std::string text = id.is_text() || id.is_int() ? field_text(id) : "";
  // Dots need no percent-encoding, so an id of one or two dots would survive it and be read as a
  // step in the path.
  return !text.empty() && text.size() <= LONGEST && text != "." && text != "..";
}

/// The token will travel there, so only over TLS or within this machine. Never quotes what may be a login.
std::string checked_address(std::string_view url) {
  url = trim(url);
  while (url.ends_with('/')) url.remove_suffix(1);
  if (url.find('@') != std::string_view::npos) throw ValueError("a cloud's address must not hold a login");

  // Without "://" the scheme takes the whole text and the rest is empty, so the check for a name
  // below refuses it.
  const std::size_t scheme_end = std::min(url.find("://"), url.size());
  const std::string_view rest = url.substr(std::min(scheme_end + 3, url.size()));
  const std::string scheme = lower(url.substr(0, scheme_end)), host = lower(rest.substr(0, rest.find('/')));
  const std::string name = host.substr(0, host.find(':'));
  const bool safe = scheme == "https" || (scheme == "http" && (name == "127.0.0.1" || name == "localhost"));
  if (!safe || name.empty() || !is_visible_ascii(url) ||
      url.find_first_of("?#\\") != std::string_view::npos) {
    throw ValueError("a cloud's address is https://HOST, or http:// on 127.0.0.1 or localhost");
  }
  return scheme + "://" + host + std::string(rest.substr(host.size()));
}

std::string machine_name() {
  const RunResult asked = run({"hostname"}, {.timeout = 5});
  return trimmed_text(asked.ok() ? decode_lossy(asked.out) : "", "runner");
}

}  // namespace

bool Job::needs_agent() const { return contains(door_rules::AGENT_TYPES, type()); }

std::string Job::name() const { return collapse(first(id(), 8)); }

std::string Cloud::hub_url(std::string_view guid) const {
  return (pairing_.cloud + "/git/").append(guid) + ".git";
}

Cloud::Claimed Cloud::claim(const Allow& wanted) const {
  const Map body = {{"engine", ENGINE_VERSION}, {"hubs", wanted.hubs}, {"types", wanted.types}};
  const Value answer = ask(pairing_, "claim", body, pairing_.token).body;
  const Value& job = answer.get("job");
  // `job` must be there: null means that no work waits, while its absence marks an answer of the
  // wrong kind. The id is checked here because `post` puts it into an address.
  if (!answer.map().has("job") || !(job.is_null() || is_job_id(job.get("id")))) throw nonsense(pairing_);
  // A negative number becomes 0, no limit; cast as it is, -1 would turn into the largest `size_t`.
  const auto cap = static_cast<std::size_t>(std::max<std::int64_t>(answer.get("summary_chars").integer(), 0));
  return {job.is_null() ? std::nullopt : std::optional(Job{job, cap}), cap};
}

Value Cloud::post(std::string_view job, std::string_view path, const Value& body) const {
  const Pairing pairing = as_paired_now(pairing_);
  return ask(pairing, "jobs/" + percent_encode(job).append(path), body, pairing.token).body;
}

std::optional<Release> Cloud::offered_release() const {
  const Value answer =
      ask(pairing_, "release?tag=" + percent_encode(wheel_tag::wheel_tag()), {}, pairing_.token).body;
  if (!truthy(answer.get("name"))) return std::nullopt;
  const auto text = [&](std::string_view field) { return answer.get(field).text(); };
  return Release{text("name"), text("version"), text("signature"), text("key_id")};
}

std::string Cloud::download(const Release& release) const {
  HttpResponse response;
  try {
    response = http_request("GET", address(pairing_, "release/" + percent_encode(release.name)),
                            {{"Authorization", "Bearer " + pairing_.token}}, "", {TIMEOUT, TIMEOUT});
  } catch (const OsError& error) {
    throw CloudError("the download of the release failed — " + error.message());
  }
  // Nothing but 200 counts, so the body of a redirect or a partial answer is not handed on as a
  // release.
  if (response.status != 200) {
    throw CloudError("the download of the release failed — HTTP " + std::to_string(response.status),
                     response.status);
  }
  return std::move(response.body);
}

Pairing connect(const PairingRequest& request) {
  Pairing pairing;
  pairing.cloud = checked_address(request.cloud);
  pairing.serve_org = request.serve_org;
  pairing.name = trim(request.name);
  // Read first: a code counts once, and must not be spent when its account could not be stored.
  for (const Pairing& known : read_pairings()) {
    if (known.cloud != pairing.cloud) continue;
    // Pairing again can widen this but not take it back: a stored true wins over a false in the
    // request.
    pairing.serve_org |= known.serve_org;
    if (pairing.name.empty()) pairing.name = known.name;
  }
  if (pairing.name.empty()) pairing.name = machine_name();

  const std::string_view code = trim(request.code);
  const Map body = {
      {"code", code}, {"name", pairing.name}, {"serve_org", pairing.serve_org}, {"engine", ENGINE_VERSION}};
  // No token exists yet, so the code is the secret to keep out of an error.
  const Value answer = ask(pairing, "pair", body, code).body;
  pairing.token = answer.get("token").text();
  if (!is_visible_ascii(pairing.token)) throw nonsense(pairing);
  const auto text = [&](std::string_view field) { return collapse(field_text(answer.get(field))); };
  pairing.org = text("org");
  pairing.company = text("company");
  pairing.workspace_name = text("workspace_name");
  pairing.runner = text("runner");
  return save_pairing(pairing);
}

}  // namespace tarnvel::runner
