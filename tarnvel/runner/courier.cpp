/*
 * Sends a job's posts and keeps the ledger in step. `post` seals the body, sends it, then records
 * it, whether or not the cloud answered. `failed_` holds path and sealed body of what did not get
 * through, so that trying the same post again adds no second entry.
 */
#include "tarnvel/runner/courier.h"

#include <algorithm>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"

namespace tarnvel::runner {

namespace {

std::size_t smaller_cap(std::size_t of_cloud) {
  const auto own = static_cast<std::size_t>(machine_summary_cap().value_or(0));
  // 0 sets no limit, so the larger wins if one is 0: 0 and 500 give 500, while 300 and 500 give
  // 300.
  return own == 0 || of_cloud == 0 ? std::max(own, of_cloud) : std::min(own, of_cloud);
}

}  // namespace

Courier::Courier(const Cloud& cloud, const Job& job, job_ledger::JobLedger* ledger)
    : cloud_(cloud), job_(job), ledger_(ledger), cap_(smaller_cap(job.summary_chars)) {
  if (truthy(job.params().get("no_code_quotes"))) outbound_.emplace(cap_);
}

std::string Courier::clean(std::string_view text) {
  return outbound_ ? outbound_->text(text) : std::string(text);
}

Value Courier::status_body(std::string_view status, std::string_view text, const Value& result) {
  const std::string cleaned = clean(text);
  const std::string_view summary = trim_blank_lines(cleaned);
  Value body = Map{{"status", status}, {"summary", cap_ == 0 ? summary : first(summary, cap_)}};
  if (!result.is_null()) body["result"] = outbound_ ? outbound_->clean(result) : result;
  return body;
}

Post Courier::seal(const std::string& path, const Value& body) {
  Value sent = outbound_ ? outbound_->body(path, body) : body;
  const bool recorded = failed_.contains(path + json_line(sent));
  return {path, std::move(sent), recorded};
}

Value Courier::post(const std::string& path, const Value& body) {
  const Post post = seal(path, body);
  const std::string whole = path + json_line(post.body);
  Value reply;
  try {
    reply = cloud_.post(job_.id(), path, post.body);
  } catch (const CloudError&) {
    if (ledger_ && !post.recorded) ledger_->on_post(path, post.body);
    failed_.insert(whole);
    throw;
  }
  failed_.erase(whole);
  if (ledger_ && !post.recorded) ledger_->on_post(path, post.body, reply);
  // The lines were recorded when the post first failed, so a retry that succeeds hands over an
  // empty body and the reply alone.
  if (ledger_ && post.recorded && path == "/trail") ledger_->on_post(path, Map(), reply);
  if (outbound_) reply["answers"] = outbound_->answers(reply.get("answers"));
  return reply;
}

}  // namespace tarnvel::runner
