/*
 * Keeps the report of a finished job on disk until the cloud has taken it or refused it for good.
 * `put` stores it, and `send` works through the trail, the push of the clone and the final post,
 * saving as it goes, so that a later `send` resumes where a `CloudError` broke off. Clones whose
 * push has to wait move to `late_`, which outlives the report and is worked off by
 * `deliver_late_work`. The last entry of `posts` is the outcome and has to exist when `send` is
 * called.
 */
#include "tarnvel/runner/outbox.h"

#include <memory>
#include <utility>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/redact.h"

namespace tarnvel::runner {

namespace {

// The keys have to match those in `content_of`, which reads them back after a restart. "late" is
// added by `save`.
Value to_json(const Outbox::Content& content) {
  List posts;
  for (const Post& post : content.posts)
    posts.push_back(Map{{"path", post.path}, {"body", post.body}, {"recorded", post.recorded}});
  return Map{{"cloud", content.cloud},
             {"job", content.job},
             {"record", content.record.string()},
             {"reason", content.reason},
             {"clone", content.clone.string()},
             {"cap", content.cap},
             {"forbids_code", content.forbids_code},
             {"posts", std::move(posts)}};
}

Outbox::Content content_of(const Value& stored) {
  Outbox::Content content = {.cloud = stored.get("cloud").text(),
                             .job = stored.get("job").text(),
                             .record = stored.get("record").text(),
                             .reason = stored.get("reason").text(),
                             .clone = stored.get("clone").text(),
                             .cap = static_cast<std::size_t>(stored.get("cap").integer()),
                             .forbids_code = stored.get("forbids_code").boolean(),
                             .posts = {}};
  for (const Value& post : stored.get("posts").list())
    content.posts.push_back({post.get("path").text(), post.get("body"), post.get("recorded").boolean()});
  return content;
}

/// Null when there is none.
std::unique_ptr<job_ledger::JobLedger> open_record(const fs::path& record) {
  try {
    // A record that does not open costs only the ledger's entry. The cloud is still told.
    return record.empty() ? nullptr : std::make_unique<job_ledger::JobLedger>(record);
  } catch (const Error& error) {
    swallowed("The ledger's record of a job is lost", error);
    return nullptr;
  }
}

/// Whether the cloud takes anything at all from this machine. One that has no releases does, too.
bool is_accepted(const Cloud& cloud) {
  try {
    cloud.offered_release();
    return true;
  } catch (const CloudError& error) {
    // Other refusals with a status still show that the cloud deals with this machine. Status 0
    // does not.
    return error.status() != 0 && !error.may_mean_machine();
  }
}

Delivery deliver_from(const fs::path& clone) {
  try {
    return WorkingCopy(clone).deliver();
  } catch (const Error& error) {
    // Not final, so an unexpected error leads to another try instead of giving the work up.
    return {{}, error.message(), false};
  }
}

/// In front, where no limit cuts it off.
void add_to_summary(Outbox::Content& content, const std::vector<std::string>& lines) {
  Value& summary = content.posts.back().body["summary"];
  const std::string text = join(lines, "\n") + "\n" + summary.text();
  // A cap of 0 means no limit. The trim removes the line break left over when the summary was
  // empty.
  summary = trim_right(content.cap == 0 ? text : first(text, content.cap));
}

}  // namespace

Outbox::Outbox(std::string_view account) : file_(outbox_file(account)) {
  try {
    const Value stored = is_file(file_) ? json_parse(read_bytes(file_)) : Value();
    content_ = content_of(stored);
    for (const Value& clone : stored.get("late").list()) late_.emplace(clone.text());
  } catch (const Error& error) {
    swallowed("What the cloud was to be told is lost", error);
  }
}

void Outbox::put(Content content) {
  // Saved before anything is sent, so that a restart in between still finds the report.
  content_ = std::move(content);
  save();
}

std::string Outbox::send(const Cloud& cloud) {
  const std::unique_ptr<job_ledger::JobLedger> ledger = open_record(content_.record);
  const std::string status = content_.posts.back().body.get("status").text();
  std::string refusal = "its account belongs to another cloud now";
  // After pairing with another cloud nothing is sent. The report is dropped, and the ledger says
  // why.
  if (content_.cloud == cloud.pairing().cloud) {
    try {
      refusal = deliver(cloud, ledger.get());
    } catch (const CloudError&) {
      // The record is closed although the report stays in the outbox. The next `send` closes it
      // again with what came of it.
      if (ledger) ledger->finish(status, content_.reason);
      throw;
    }
  }
  if (ledger)
    ledger->finish(status, refusal.empty() ? content_.reason : "the cloud was not told: " + refusal);
  job_ledger::enforce_cap(_audit_root(), machine_settings().get("ledger_max_mb"));
  content_ = {};
  save();
  return refusal;
}

std::vector<Delivery> Outbox::deliver_late_work() {
  std::vector<Delivery> deliveries;
  // Goes through a copy, because the loop erases from `late_`.
  for (const fs::path& clone : std::set(late_)) {
    Delivery delivery = is_dir(clone) ? deliver_from(clone) : Delivery();
    if (!delivery.is_final) continue;
    // Told before the clone is forgotten, so that an error here does not lose the problem.
    if (!delivery.problem.empty()) WorkingCopy(clone).tell_next_job(delivery.problem);
    late_.erase(clone);
    save();
    deliveries.push_back(std::move(delivery));
  }
  return deliveries;
}

// The outcome goes last, after the trail and the push, whose warnings still have to get into its
// summary. Only its refusal is returned.
std::string Outbox::deliver(const Cloud& cloud, job_ledger::JobLedger* ledger) {
  send_trail(cloud, ledger);
  if (!content_.clone.empty()) hand_over_work(cloud, ledger);
  return post(cloud, ledger, content_.posts.back());
}

void Outbox::send_trail(const Cloud& cloud, job_ledger::JobLedger* ledger) {
  // Stops at one post, the outcome. Of three, two are sent, and each is erased only after `post`
  // returns, so a throw leaves it in front for the next try. A refusal for good does not hold up
  // the rest.
  for (std::vector<Post>& posts = content_.posts; posts.size() > 1; save()) {
    post(cloud, ledger, posts.front());
    posts.erase(posts.begin());
  }
}

void Outbox::hand_over_work(const Cloud& cloud, job_ledger::JobLedger* ledger) {
  const Delivery delivery = deliver_from(content_.clone);
  std::vector<std::string> warnings = delivery.notes;
  if (!delivery.problem.empty()) {
    warnings.insert(warnings.begin(), std::string("⚠ the hub's changes are not pushed") +
                                          (delivery.is_final ? ": " : " yet, the runner tries again: ") +
                                          delivery.problem);
  }
  for (std::string& line : warnings)
    line = collapse(content_.forbids_code ? redact::strip_code(line).text : line);

  // A copy, so that the line about a successful push reaches the trail but not the summary.
  std::vector<std::string> lines = warnings;
  if (delivery.problem.empty()) lines.emplace_back("✔ the hub's changes are pushed");
  Post trail = {"/trail", Map{{"lines", List(lines.begin(), lines.end())}}, false};
  if (delivery.is_final) {
    late_.erase(content_.clone);
    // Queued and saved together with the cleared clone below, so a retry sends this line without
    // pushing again.
    content_.posts.insert(content_.posts.begin(), std::move(trail));
  } else {
    // Where the cloud itself is out of reach, all this is tried again, and told once.
    post(cloud, ledger, trail);
    late_.insert(content_.clone);
  }
  // Has to follow the post above, which may throw. Done earlier, a retry would put the same
  // warnings in front twice.
  if (!warnings.empty()) add_to_summary(content_, warnings);
  content_.clone.clear();
  save();
  send_trail(cloud, ledger);
}

// Returns "" when the cloud took the post and the reason when it refused for good. It throws when
// another try may help.
std::string Outbox::post(const Cloud& cloud, job_ledger::JobLedger* ledger, Post& post) {
  const auto record = [&](const Value& reply) {
    // The flag is set with the first entry and stored with the post, so that retries do not fill
    // the ledger with copies.
    if (ledger && !std::exchange(post.recorded, true)) ledger->on_post(post.path, post.body, reply);
  };
  try {
    record(cloud.post(content_.job, post.path, post.body));
    return "";
  } catch (const CloudError& error) {
    record({});
    // An error that may concern the whole machine is checked with a second question. If the cloud
    // accepts the machine there, the refusal is about this post and is final.
    if (error.may_pass() && !(error.may_mean_machine() && is_accepted(cloud))) {
      save();
      throw;
    }
    return error.message();
  }
}

void Outbox::save() const {
  try {
    if (empty() && late_.empty()) {
      remove_file(file_);
      return;
    }
    Value stored = to_json(content_);
    for (const fs::path& clone : late_) stored["late"].push_back(clone.string());
    write_private(file_, json_pretty(stored) + "\n");
  } catch (const OsError& error) {
    // Sending goes on from memory. Only a restart would miss what was not written.
    swallowed("The outcome of a job is not on the disk", error);
  }
}

}  // namespace tarnvel::runner
