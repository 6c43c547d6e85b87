/*
 * Puts together a report on one account and sends it to that account's cloud. build_report only
 * collects what the machine already holds: the account's state, the agents and recent log lines.
 * send_report posts that through _http and turns a refusal or a standard exception into a line for
 * the user.
 */
#include "tarnvel/base/about.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/machine.h"
#include "tarnvel/machine/store.h"

namespace tarnvel::runner {

namespace {

/// Other accounts' lines are none of this cloud's business.
List last_log_lines(std::string_view key) {
  constexpr std::size_t MOST = 200;
  List lines;
  // The older log is read first, so the lines stay in order of time and the cut below drops the
  // oldest.
  for (const char* name : {"runner.1.log", "runner.log"}) {
    const fs::path file = logon_service::log_dir() / name;
    const std::string log = is_file(file) ? read_text(file, {.lossy = true}) : "";
    for (const std::string_view line : lines_any(log)) {
      const auto words = split(line, " ");
      // The account's key is the third word of a log line. The size is checked first, as a shorter
      // line has no such word.
      if (words.size() > 2 && words[2] == key) lines.push_back(line);
    }
  }
  if (lines.size() > MOST) lines.erase(lines.begin(), lines.end() - MOST);
  return lines;
}

}  // namespace

std::string CloudReply::why(std::string_view secret) const {
  constexpr std::size_t LONGEST = 300;
  std::string text = trimmed_text(body.get("error"), "HTTP " + std::to_string(status));
  // Must happen before the cut to 300 characters, which could leave part of the secret
  // unrecognised. An empty secret is passed over, as there is nothing to look for.
  if (!secret.empty()) text = replace_all(text, secret, "…");
  return std::string(first(collapse(text), LONGEST));
}

// A null body sends no content and no Content-Type. A refusal by the server is not an exception
// here; the caller has to check the status in the reply.
CloudReply _http(const std::string& method, const std::string& url, const std::string& token, double timeout,
                 const Value& body) {
  Headers headers = {{"Accept", "application/json"}};
  if (!token.empty()) headers.emplace_back("Authorization", "Bearer " + token);
  if (!body.is_null()) headers.emplace_back("Content-Type", "application/json");
  HttpResponse response;
  try {
    response = http_request(method, url, headers, body.is_null() ? "" : json_line(body), {timeout, timeout});
  } catch (const ValueError&) {
    // Its text may quote the token.
    throw OsError("the address or the token of this account is malformed");
  }
  try {
    return {response.status, json_parse(response.body).map()};
  } catch (const ParseError&) {
    // An answer that is not JSON still keeps its status, so why() can say "HTTP 502", for example.
    return {response.status, Map()};
  }
}

Value build_report(const Pairing& pairing, std::string_view reason) {
  Value state;
  const Value status = status_report();
  for (const Value& record : status.get("states").list()) {
    // The record's "org" is compared with the pairing's key, not with its org. If none matches,
    // the state stays null.
    if (record.get("org").text() == pairing.key) state = record;
  }
  const Map inventory = store::read_map(_inventory_cache().filename().string());
  return Map{{"reason", reason},
             {"version", ENGINE_VERSION},
             {"state", std::move(state)},
             {"agents", agents_status(inventory.get("inventory").list())},
             {"log", last_log_lines(pairing.key)}};
}

ReportOutcome send_report(const Pairing& pairing, const Value& report) {
  constexpr double TIMEOUT = 30;  // seconds
  std::string why;
  try {
    const CloudReply reply =
        _http("POST", pairing.cloud + "/api/runner/report", pairing.token, TIMEOUT, report);
    const std::string id = field_text(reply.body.get("id"));
    // A good status is not enough: without an id the report counts as not sent.
    if (reply.ok() && !id.empty()) {
      return {true, "✔ report " + std::string(first(id, 8)) + " sent to " + pairing.label(), id};
    }
    why = reply.ok() ? "the cloud did not confirm it" : reply.why(pairing.token);
  } catch (const std::exception& error) {
    why = error.what();
  }
  return {false, "✘ " + pairing.label() + ": report not sent — " + why, ""};
}

}  // namespace tarnvel::runner
