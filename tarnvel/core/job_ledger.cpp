/*
 * Keeps a JSON record of each job and answers queries over all of them. A `JobLedger` changes
 * `rec_` under its lock and writes the whole record, to the `.json.partial` file while the job is
 * open and to `.json` once `done_` is set. `finalize` makes that switch and adds one line to the
 * month's index. `rows` therefore joins the index lines of ended jobs with the open records, while
 * `record` reads the records themselves. `enforce_cap` and the queries work on the disk alone,
 * without a `JobLedger`.
 */
#include "tarnvel/core/job_ledger.h"

#include <algorithm>
#include <utility>

#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"

namespace tarnvel::job_ledger {

namespace {

// `OPEN` must stay `FINAL` followed by `PARTIAL`, since the second constructor builds the open
// name by adding `PARTIAL` to the final one.
constexpr std::string_view INDEX = "index.jsonl", FINAL = ".json", PARTIAL = ".partial",
                           OPEN = ".json.partial";
constexpr double MB = 1024 * 1024;

std::string now() { return utc_seconds(wall_now()); }
std::string month() { return format_time(wall_now(), "%Y-%m"); }

void append_private(const fs::path& file, std::string_view line) {
  // Its folder hides the file until it has its mode, which it gets before its first byte.
  try {
    create_new(file, "");
  } catch (const FileExists&) {
  }
  std::error_code ignored;
  fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write, ignored);
  // A writer that was killed amid its line must not take ours with it.
  const std::string before = read_bytes(file);
  // After a cut line such as {"at": "20 a newline comes first, so the fragment stands alone and
  // `rows` skips only that.
  append_line(file, before.empty() || before.ends_with('\n') ? std::string(line) : "\n" + std::string(line));
}

/// The cloud chooses the ids, and must not wipe out the record of one job by sending another.
void make_way(const fs::path& dir, const std::string& name) {
  const auto file = [&](std::string stem, std::string_view ending) { return dir / stem.append(ending); };
  const auto is_taken = [&](const std::string& stem) {
    return is_file(file(stem, FINAL)) || is_file(file(stem, OPEN));
  };
  std::string aside = name;
  // A name counts as taken when either its final or its open file exists, so both files of a job
  // move under the same number: with j1 and j1~1 taken, j1 becomes j1~2.
  for (int n = 1; is_taken(aside); ++n) aside = name + "~" + std::to_string(n);
  for (const std::string_view ending : {FINAL, OPEN}) {
    const fs::path earlier = file(name, ending);
    if (!is_file(earlier)) continue;
    // Throwing here stops the constructor before it writes, so the earlier record is kept.
    if (const auto error = rename_entry(earlier, file(aside, ending))) {
      throw_os_error(error.value(), path_text(earlier));
    }
  }
}

Value row_of(const Value& rec, Value status, Value requested_by) {
  return Map{{"at", rec.get("at")},
             {"job", rec.get("job")},
             {"hub", rec.get("hub")},
             {"type", rec.get("type")},
             {"status", std::move(status)},
             {"requested_by", std::move(requested_by)},
             {"bytes_sent", rec.map().has("bytes_sent") ? rec.get("bytes_sent") : Value(0)},
             {"lines_sent", rec.get("trail_sent").list().size()}};
}

struct MonthFolder {
  std::string org, month;
  fs::path path;
};

/// By organisation, then by month.
std::vector<MonthFolder> month_folders(const fs::path& root) {
  std::vector<MonthFolder> folders;
  for (const std::string& org : list_names(root)) {
    for (const std::string& name : list_names(root / org)) {
      if (is_dir(root / org / name)) folders.push_back({org, name, root / org / name});
    }
  }
  return folders;
}

bool is_record(std::string_view name) { return name.ends_with(FINAL) || name.ends_with(OPEN); }

std::uintmax_t size_of(const fs::path& folder) {
  std::uintmax_t total = 0;
  for (const std::string& name : list_names(folder)) {
    const fs::path entry = folder / name;
    std::error_code error;
    // A link to a folder is not walked, as one that leads back up would make the recursion
    // endless.
    if (is_dir(entry) && !is_link(entry)) {
      total += size_of(entry);
    } else if (const std::uintmax_t size = fs::file_size(entry, error); !error) {
      total += size;
    }
  }
  return total;
}

// An unreadable file looks like an empty one, which gives no lines and no object, so the queries
// go on to the next.
std::string bytes_or_nothing(const fs::path& file) {
  try {
    return read_bytes(file);
  } catch (const OsError&) {
    return "";
  }
}

/// Null for anything but a JSON object.
Value object_of(std::string_view bytes) {
  try {
    Value value = json_parse(bytes);
    return value.is_map() ? value : Value();
  } catch (const ParseError&) {
    return {};
  }
}

}  // namespace

JobLedger::JobLedger(const fs::path& root, std::string_view org_slug, const Value& job,
                     std::string_view engine, std::string_view model)
    : dir_(root / (org_slug.empty() ? "runner" : safe_name(org_slug)) / month()) {
  // The names of the folders tell whom the machine works for.
  for (const fs::path& folder : {root, dir_.parent_path(), dir_}) private_folder(folder);
  const std::string id = field_text(job.get("id"), "job");
  // The earlier record has to be moved before the first `save`, which would otherwise write over
  // it.
  make_way(dir_, safe_name(id));
  path_ = dir_ / safe_name(id).append(FINAL);
  partial_ = dir_ / safe_name(id).append(OPEN);
  const Value& requester = job.get("requested_by");
  rec_ = Map{{"at", now()},
             {"org", org_slug},
             {"hub", field_text(job.get("hub_guid"))},
             {"hub_name", field_text(job.get("hub_name"))},
             {"type", field_text(job.get("type"))},
             {"job", id},
             {"requested_by",
              Map{{"id", field_text(requester.get("id"))}, {"handle", field_text(requester.get("handle"))}}},
             {"engine", engine},
             {"model", model},
             {"prompt", ""},
             {"argv", List()},
             {"stdin_after", List()},
             {"answer_sent", ""},
             {"bytes_sent", 0},
             {"trail_sent", List()},
             {"questions", List()},
             {"status", "running"},
             {"reason", ""},
             {"ended_at", ""}};
  save();
}

// `done_` comes from the disk: with a final file the hooks go on rewriting that one and add no
// second index line. Otherwise the open file is read, and with neither the read throws.
JobLedger::JobLedger(const fs::path& record)
    : dir_(record.parent_path()),
      path_(record),
      partial_(fs::path(record) += PARTIAL),
      done_(is_file(record)) {
  rec_ = json_parse(read_bytes(done_ ? path_ : partial_));
}

void JobLedger::on_agent(std::string_view kind, const Value& payload) {
  const std::lock_guard lock(mutex_);
  if (kind == "argv") {
    List words;
    for (const Value& word : payload.list()) words.push_back(text_form(word));
    rec_["argv"].push_back(std::move(words));
  } else if (kind == "stdin" && rec_.get("prompt").text().empty()) {
    // The first text that is not empty is the prompt: "", "a", "b" leave "a" as the prompt and "b"
    // in `stdin_after`.
    rec_["prompt"] = text_form(payload);
  } else if (kind == "stdin") {
    rec_["stdin_after"].push_back(text_form(payload));
  }
  save();
}

void JobLedger::on_post(std::string_view path, const Value& body, const Value& resp) {
  constexpr std::string_view QUESTION = "/question/";
  const std::lock_guard lock(mutex_);
  const auto size = static_cast<std::int64_t>(json_line(body.map()).size());
  rec_["bytes_sent"] = rec_.get("bytes_sent").integer() + size;

  bool ends = false;
  if (path.ends_with("/trail")) {
    for (const Value& line : body.get("lines").list()) rec_["trail_sent"].push_back(text_form(line));
    for (const Value& row : resp.get("answers").list()) {
      if (truthy(row) && !row.is_map()) continue;
      Value& entry = question(field_text(row.get("qid")));
      entry["answers"] = row.get("answers");
      entry["answered_by"] = field_text(row.get("author"));
    }
  } else if (path.ends_with("/question")) {
    Value& entry = question(field_text(body.get("qid")));
    entry["questions"] = body.get("questions");
    if (truthy(body.get("preface"))) entry["preface"] = body.get("preface");
  } else if (path.find(QUESTION) != std::string_view::npos && path.ends_with("/close")) {
    // From jobs/j1/question/q7/close the rest is q7/close, and the text before its slash is the id
    // q7.
    const std::string_view rest = path.substr(path.rfind(QUESTION) + QUESTION.size());
    question(std::string(rest.substr(0, rest.find('/'))))["closed"] = body.get("closed");
  } else if (path.ends_with("/status")) {
    rec_["answer_sent"] = field_text(body.get("summary"));
    Value& status = rec_["status"];
    // A job that was refused or crashed keeps that status, yet the post still brings its summary
    // and ends the record.
    if (status.text() != "refused" && status.text() != "crashed") status = field_text(body.get("status"));
    ends = status.text() != "running" && !status.text().empty();
  }
  done_ || ends ? finalize() : save();
}

void JobLedger::keep_full(std::string_view text) {
  const std::lock_guard lock(mutex_);
  rec_["answer_full"] = text;
  save();
}

void JobLedger::refused(std::string_view reason) {
  const std::lock_guard lock(mutex_);
  rec_["status"] = "refused";
  rec_["reason"] = reason;
}

void JobLedger::finish(std::string_view status, std::string_view reason, bool close_running) {
  constexpr std::size_t LONGEST_REASON = 500;
  const std::lock_guard lock(mutex_);
  if (!status.empty()) rec_["status"] = status;
  if (!reason.empty()) rec_["reason"] = first(reason, LONGEST_REASON);
  if (close_running && field_text(rec_.get("status"), "running") == "running") {
    rec_["status"] = "unfinished";
    if (!truthy(rec_.get("reason"))) rec_["reason"] = "the job returned without posting an outcome";
  }
  if (rec_.get("status").text() != "running") finalize();
}

void JobLedger::save() {
  try {
    // The final file is written before the open one is removed: if the write fails, the exception
    // skips the removal and the open record remains.
    write_private(done_ ? path_ : partial_, json_pretty(rec_, 1));
    if (done_) remove_tree(partial_);
  } catch (const OsError&) {
    // The job goes on, and the next save writes the whole record.
  }
}

// Gives the entry with this id, added at the end when there is none. The reference points into the
// list, so use it before asking for another question.
Value& JobLedger::question(const std::string& qid) {
  List& entries = rec_["questions"].make_list();
  const auto found =
      std::ranges::find(entries, qid, [](const Value& entry) { return entry.get("qid").text(); });
  return found != entries.end() ? *found : entries.emplace_back(Map{{"qid", qid}});
}

void JobLedger::finalize() {
  // `save` picks its file by `done_`, so that is set first. The old value lets only the first call
  // add an index line; later changes reach the record alone, as when a refused job is finished as
  // "crashed" and its line still says "refused".
  const bool was_done = std::exchange(done_, true);
  rec_["ended_at"] = now();
  save();
  if (was_done) return;
  const Value& requester = rec_.get("requested_by");
  const std::string name = field_text(requester.get("handle"), requester.get("id").text());
  try {
    append_private(dir_ / INDEX, json_line(row_of(rec_, rec_.get("status"), name)));
  } catch (const OsError&) {
    // The record stands without its line.
  }
}

std::vector<std::string> enforce_cap(const fs::path& root, const Value& max_mb) {
  // Text that is no number gives 0, and a NaN fails `asked > 0` too, so both lead to the default.
  const double asked = max_mb.is_number() ? max_mb.real() : parse_real(max_mb.text()).value_or(0);
  const double cap = (asked > 0 ? asked : DEFAULT_MAX_MB) * MB;
  const std::string current = month();
  std::vector<MonthFolder> folders = month_folders(root);
  // Months such as 2024-12 and 2025-01 sort by date as text; within a month the organisations keep
  // their order.
  std::ranges::stable_sort(folders, {}, &MonthFolder::month);

  std::vector<std::string> removed;
  for (const MonthFolder& folder : folders) {
    if (folder.month == current) continue;
    // The size is taken anew for each folder, so deletion stops as soon as the ledger fits: four
    // months of 0.25 MB under a cap of 0.5 lose the two oldest. A folder that cannot be removed is
    // not reported, and the next is tried.
    if (static_cast<double>(size_of(root)) <= cap) break;
    if (remove_tree(folder.path)) removed.push_back(folder.org + "/" + folder.month);
  }
  return removed;
}

List rows(const fs::path& root, std::int64_t last) {
  const std::vector<MonthFolder> folders = month_folders(root);
  List found;
  for (const MonthFolder& folder : folders) {
    const std::string index = bytes_or_nothing(folder.path / INDEX);
    for (const std::string_view line : lines_any(index)) {
      if (Value row = object_of(line); row.is_map()) found.emplace_back(std::move(row))["org"] = folder.org;
    }
  }
  for (const MonthFolder& folder : folders) {
    for (const std::string& name : list_names(folder.path)) {
      // Ended jobs came from the index above, so only open records are read here.
      const Value rec = name.ends_with(OPEN) ? object_of(bytes_or_nothing(folder.path / name)) : Value();
      if (!rec.is_map()) continue;
      found.push_back(row_of(rec, field_text(rec.get("status"), "running") + " (not closed)",
                             field_text(rec.get("requested_by").get("handle"))));
      found.back()["org"] = folder.org;
    }
  }
  std::ranges::stable_sort(found, std::greater(), [](const Value& row) { return field_text(row.get("at")); });
  // With three rows, a `last` of -1 keeps none and 20 keeps all three; the list never grows.
  found.resize(static_cast<std::size_t>(std::clamp<std::int64_t>(last, 0, std::ssize(found))));
  return found;
}

Value record(const fs::path& root, std::string_view job) {
  job = trim(job);
  if (job.empty()) return {};
  for (const MonthFolder& folder : month_folders(root)) {
    for (const std::string& name : list_names(folder.path)) {
      // The ending has to come after the whole of `job`: "x" finds x.json, but "x.json" does not,
      // since no second .json follows.
      if (!name.starts_with(job) || name.find(FINAL, job.size()) == std::string::npos || !is_record(name))
        continue;
      if (Value rec = object_of(bytes_or_nothing(folder.path / name)); rec.is_map()) return rec;
    }
  }
  return {};
}

Value summary(const fs::path& root) {
  const std::string current = month();
  std::int64_t jobs = 0;
  // Names alone are counted, open and ended, so a damaged record counts too.
  for (const std::string& org : list_names(root))
    jobs += std::ranges::count_if(list_names(root / org / current), is_record);
  return Map{{"jobs_month", jobs},
             {"mb", round_to(static_cast<double>(size_of(root)) / MB, 2)},
             {"path", root.string()}};
}

}  // namespace tarnvel::job_ledger
