/*
 * Keeps the state of background jobs in memory and turns it into what a client polls. A runner
 * writes fields and output lines into a shared record of one of the tables, `job_view` shows a
 * single job, and `hub_jobs` lists those of a hub. Tables and records have locks of their own, so
 * a record may change between two reads of it. Knowledge and discovery jobs are stored under the
 * path of their hub, one for each hub; the other tables go by job id and keep the hub as a field.
 */
#include <algorithm>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/subject.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::jobs {

JobTable _agent_jobs, _addcard_jobs, _intake_jobs, _scope_jobs, _breakdown_jobs, _knowledge_jobs,
    _discovery_jobs;
std::mutex _agent_lock;

namespace {

constexpr std::size_t LINE_MAX_CHARS = 400, LINES_KEPT = 500, LINES_SHOWN = 12, ENDED_LISTED = 20,
                      NAME_MAX_CHARS = 120;

const std::string AGENT_LANE = "agent";

// `word` becomes the "table" of a row, `job_type` goes into the making of its subject.
struct Listing {
  const JobTable& table;
  const char* word;
  const char* job_type;
};
// The order here is the order of the tables in `hub_jobs`.
const Listing LISTINGS[] = {{_agent_jobs, "agent", "agent"},
                            {_knowledge_jobs, "knowledge", "knowledge"},
                            {_discovery_jobs, "discover", "discovery"},
                            {_addcard_jobs, "addcards", "add cards"},
                            {_intake_jobs, "intake", "intake"},
                            {_scope_jobs, "scope", "scopecheck"},
                            {_breakdown_jobs, "breakdown", "intake"}};

/// The id of every job in a table by hub; "" for the other tables.
std::string fixed_id(const JobTable& table) {
  if (&table == &_knowledge_jobs) return "knowledge";
  return &table == &_discovery_jobs ? "discovery" : "";
}

Value epoch_seconds(std::optional<Time> time) {
  return time ? Value(std::chrono::duration<double>(time->time_since_epoch()).count()) : Value();
}

/// Whether a person can answer a question of the job: an open one or, of a free request that has ended, also
/// one that nobody answered in time.
bool asks(const Listing& listing, const std::string& id, const JobRecord& record) {
  if (record.running()) return questions::pending(AGENT_LANE, id).has_value();
  return &listing.table == &_agent_jobs && questions::expired_pending(AGENT_LANE, id);
}

// The first line of the trimmed words, cut to its limit: "\n Use blue \nand red" gives "Use blue".
// Blank words give "".
std::string name_of(const std::string& words) {
  const std::vector<std::string_view> lines = lines_any(trim(words));
  return lines.empty() ? "" : std::string(first(trim(lines.front()), NAME_MAX_CHARS));
}

Value last_of(const Value& list) { return list.list().empty() ? "" : list.list().back(); }

Value row_of(const Listing& listing, const std::string& id, const JobRecord& record, bool asking) {
  const std::string kind = record.text("kind");
  // Jobs that write for a release share a table with the breakdowns; `kind` alone tells them
  // apart, and their rows say "release".
  const bool release = kind == "communicate";
  Map params = {{"key", record.get("key")}, {"tag", record.get("tag")}, {"output", record.get("output")}};
  if (&listing.table == &_breakdown_jobs)
    params.set("mode", kind == "ground" ? "breakdown-ground" : "breakdown");
  Map row = {{"id", id},
             {"table", release ? "release" : listing.word},
             {"status", record.text("status")},
             {"key", record.text("key")},
             {"words", record.text("words")},
             {"name", name_of(record.text("words"))},
             {"asks", asking},
             {"subject", subject::job_subject(release ? kind : listing.job_type, params).to_json()},
             {"started", epoch_seconds(record.started())},
             {"ended", epoch_seconds(record.ended())}};
  if (row.get("status") == "running") {
    // One copy under one lock, so that the line and the tool belong together even if the job
    // writes on meanwhile.
    const Map fields = record.snapshot();
    row.set("live", last_of(fields.get("lines")));
    row.set("tool", last_of(fields.get("tools")));
  }
  return row;
}

}  // namespace

Value JobRecord::get(std::string_view key) const {
  const std::lock_guard lock(mutex_);
  return fields_.get(key);
}

std::string JobRecord::text(std::string_view key) const { return get(key).text(); }

bool JobRecord::running() const { return text("status") == "running"; }

bool JobRecord::running_on(const fs::path& hub) const { return running() && text("hub") == hub.string(); }

Map JobRecord::snapshot() const {
  const std::lock_guard lock(mutex_);
  return fields_;
}

std::optional<Time> JobRecord::ended() const {
  const std::lock_guard lock(mutex_);
  return ended_;
}

void JobRecord::set(std::string_view key, Value value) {
  const std::lock_guard lock(mutex_);
  // This is where a job gets its end time: a status other than "running" stamps it, and setting
  // such a status again moves it.
  if (key == "status" && value.text() != "running") ended_ = wall_now();
  fields_.set(key, std::move(value));
}

// Adds one output line and, at the same index, the tool it belongs to. A live line stands only
// until the next line that isn't blank, which takes its place.
void JobRecord::line(std::string_view text, bool live, std::string_view tool) {
  const std::string shown(first(collapse(text), LINE_MAX_CHARS));
  // A blank text leaves the live line standing, as `last_is_live_` isn't touched.
  if (shown.empty()) return;
  const std::lock_guard lock(mutex_);
  const auto add = [&](std::string_view key, std::string_view entry, std::size_t before) {
    List& list = fields_[key].make_list();
    // Pads "tools" when the record was given lines without tools, so that both lists keep the same
    // length; for "lines" this changes nothing.
    list.resize(before, "");
    if (last_is_live_) list.pop_back();
    if (list.size() >= LINES_KEPT) list.erase(list.begin());
    list.push_back(entry);
  };
  // Taken before the first `add`, which changes the length of "lines"; the second must start from
  // the same number.
  const std::size_t before = fields_.get("lines").list().size();
  add("lines", shown, before);
  add("tools", tool, before);
  last_is_live_ = live;
}

// The message goes in before the status: whoever sees the job ended must also find its error.
void JobRecord::fail(const std::exception& error) {
  set("error", error_text(error));
  set("status", "failed");
}

std::shared_ptr<JobRecord> JobTable::store(const std::string& key, Map fields) {
  const auto record = std::make_shared<JobRecord>(std::move(fields));
  const std::lock_guard lock(mutex_);
  // A new job under the same key replaces the old one and moves to the back, so the entries stay
  // in the order of storing. Holders of the old record keep it alive.
  std::erase_if(entries_, [&](const Entry& entry) { return entry.key == key; });
  entries_.push_back({key, record});
  return record;
}

std::shared_ptr<JobRecord> JobTable::find(const std::string& key) const {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(entries_, key, &Entry::key);
  return found == entries_.end() ? nullptr : found->record;
}

void JobTable::erase(const std::string& key) {
  const std::lock_guard lock(mutex_);
  std::erase_if(entries_, [&](const Entry& entry) { return entry.key == key; });
}

// Searches from the back, where the latest entry stands. `test` runs under the lock of the table
// and holds up its other users.
std::optional<JobTable::Entry> JobTable::newest(const Test& test) const {
  const std::lock_guard lock(mutex_);
  const auto found =
      std::find_if(entries_.rbegin(), entries_.rend(), [&](auto& each) { return test(*each.record); });
  return found == entries_.rend() ? std::nullopt : std::optional(*found);
}

std::vector<JobTable::Entry> JobTable::entries() const {
  const std::lock_guard lock(mutex_);
  return entries_;
}

std::string new_job_id() { return random_hex(12); }

void start_job(JobRecord& record, std::function<void()> runner) {
  try {
    start_thread("job", std::move(runner));
  } catch (const std::exception& error) {
    // The record would otherwise say "running" for good; the caller still gets the exception.
    record.fail(error);
    throw;
  }
}

// Nothing when the id is unknown or belongs to another hub. The tables that go by hub ignore `id`
// and answer "idle" when no job is stored.
std::optional<Map> job_view(const JobTable& table, const std::string& id, const fs::path& hub) {
  const bool by_hub = !fixed_id(table).empty();
  const auto record = table.find(by_hub ? hub.string() : id);
  if (!by_hub && (!record || record->text("hub") != hub.string())) return {};

  Map view = {{"ok", true}, {"id", by_hub ? fixed_id(table) : id}};
  view.merge(record ? record->snapshot() : Map{{"status", "idle"}});
  for (const char* key : {"hub", "message", "request"}) view.erase(key);
  const std::size_t lines = view.get("lines").list().size();
  for (const char* key : {"lines", "tools"}) {
    List& list = view[key].make_list();
    list.resize(lines, "");
    // Both lists have the same length here, so one cut keeps lines and tools paired: of 13 entries
    // the first goes.
    if (lines > LINES_SHOWN) list.erase(list.begin(), list.end() - LINES_SHOWN);
  }
  view.set("tool", last_of(view.get("tools")));
  return view;
}

List hub_jobs(const fs::path& hub) {
  List rows;
  for (const Listing& listing : LISTINGS) {
    const std::string id = fixed_id(listing.table);
    std::vector<JobTable::Entry> entries = listing.table.entries();
    std::ranges::reverse(entries);
    std::size_t ended = 0;
    for (const auto& [key, record] : entries) {
      if ((id.empty() ? record->text("hub") : key) != hub.string()) continue;
      const std::string& shown_id = id.empty() ? key : id;
      const bool asking = asks(listing, shown_id, *record);
      // `ended` counts only jobs that neither run nor ask, because the earlier conditions end the
      // test first. With 25 ended jobs the 20 newest are listed, and a running one that is older
      // than them still appears.
      if (record->running() || asking || ++ended <= ENDED_LISTED)
        rows.push_back(row_of(listing, shown_id, *record, asking));
    }
  }
  return rows;
}

}  // namespace tarnvel::jobs
