#include "tarnvel/runner/outbox.h"

#include <memory>
#include <utility>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/redact.h"
#include "tarnvel/runner/working_copy.h"

namespace tarnvel::runner {

namespace {

Value to_json(const Outbox::Content& content) {
  List posts;
  for (const Post& post : content.posts)
    posts.push_back(Map{{"path", post.path}, {"body", post.body}, {"recorded", post.recorded}});
  return Map{{"cloud", content.cloud},
             {"job", content.job},
             {"record", content.record.string()},
             {"reason", content.reason},
             {"hub", content.hub.string()},
             {"own_hub", content.own_hub},
             {"forbids_code", content.forbids_code},
             {"posts", std::move(posts)}};
}

Outbox::Content content_of(const Value& stored) {
  Outbox::Content content = {.cloud = stored.get("cloud").text(),
                             .job = stored.get("job").text(),
                             .record = stored.get("record").text(),
                             .reason = stored.get("reason").text(),
                             .hub = stored.get("hub").text(),
                             .own_hub = stored.get("own_hub").boolean(),
                             .forbids_code = stored.get("forbids_code").boolean(),
                             .posts = {}};
  for (const Value& post : stored.get("posts").list())
    content.posts.push_back({post.get("path").text(), post.get("body"), post.get("recorded").boolean()});
  return content;
}

/// Null when there is none.
std::unique_ptr<job_ledger::JobLedger> open_record(const fs::path& record) {
  try {
    return record.empty() ? nullptr : std::make_unique<job_ledger::JobLedger>(record);
  } catch (const Error& error) {
    swallowed("The ledger's record of a job is lost", error);
    return nullptr;
  }
}

/// Whether the cloud takes anything at all from this machine.
bool is_accepted(const Cloud& cloud) {
  try {
    cloud.offered_release();
    return true;
  } catch (const CloudError&) {
    return false;
  }
}

std::string line_about_hub(const Outbox::Content& content) {
  std::string problem;
  try {
    problem = WorkingCopy(content.hub, content.own_hub).push();
  } catch (const Error& error) {
    problem = error.message();
  }
  if (problem.empty()) return "✔ the hub's changes are pushed";
  if (content.forbids_code) problem = redact::strip_code(problem).text;
  return "⚠ the hub's changes are not pushed: " + collapse(problem);
}

}  // namespace

Outbox::Outbox(std::string_view account) : file_(outbox_file(account)) {
  try {
    if (is_file(file_)) content_ = content_of(json_parse(read_bytes(file_)));
  } catch (const Error& error) {
    swallowed("What the cloud was to be told is lost", error);
  }
}

void Outbox::put(Content content) {
  content_ = std::move(content);
  save();
}

std::string Outbox::send(const Cloud& cloud) {
  const std::unique_ptr<job_ledger::JobLedger> ledger = open_record(content_.record);
  const std::string status = content_.posts.back().body.get("status").text();
  std::string refusal = "its account belongs to another cloud now";
  if (content_.cloud == cloud.pairing().cloud) {
    try {
      refusal = deliver(cloud, ledger.get());
    } catch (const CloudError&) {
      if (ledger) ledger->finish(status, content_.reason);
      throw;
    }
  }
  if (ledger)
    ledger->finish(status, refusal.empty() ? content_.reason : "the cloud was not told: " + refusal);
  job_ledger::enforce_cap(_audit_root(), machine_settings().get("ledger_max_mb"));
  content_ = {};
  remove_file(file_);
  return refusal;
}

std::string Outbox::deliver(const Cloud& cloud, job_ledger::JobLedger* ledger) {
  for (std::vector<Post>& posts = content_.posts; posts.size() > 1; save()) {
    post(cloud, ledger, posts.front());
    posts.erase(posts.begin());
  }
  if (!content_.hub.empty()) {
    // Without a network it is pushed again: what became of that is told only once.
    Post line = {"/trail", Map{{"lines", List{line_about_hub(content_)}}}, false};
    post(cloud, ledger, line);
    content_.hub.clear();
    save();
  }
  return post(cloud, ledger, content_.posts.back());
}

std::string Outbox::post(const Cloud& cloud, job_ledger::JobLedger* ledger, Post& post) {
  const auto record = [&](const Value& reply) {
    if (ledger && !std::exchange(post.recorded, true)) ledger->on_post(post.path, post.body, reply);
  };
  try {
    record(cloud.post(content_.job, post.path, post.body));
    return "";
  } catch (const CloudError& error) {
    record({});
    if (error.may_pass() && !(error.may_mean_machine() && is_accepted(cloud))) {
      save();
      throw;
    }
    return error.message();
  }
}

void Outbox::save() const {
  try {
    write_private(file_, json_pretty(to_json(content_)) + "\n");
  } catch (const OsError& error) {
    swallowed("The outcome of a job is not on the disk", error);
  }
}

}  // namespace tarnvel::runner
