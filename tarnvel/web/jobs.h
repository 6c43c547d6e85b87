#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/harness.h"

namespace tarnvel::discovery {
struct Brief;
}

/// Long jobs: their records, the supervised agent run, the runners, the rebuild in the background.
///
/// Any thread may call anything here. Locks are taken in this order: `_agent_lock`, a table, a record; or
/// that of `questions`, a record. Who holds one of the first three takes neither the lock of `questions` nor
/// the hub's, and starts no process and no thread. A record's `hub`, and the key of the tables that have one
/// record a hub, is `hub.string()`.
namespace tarnvel::jobs {

/// The fields of one job, in order: `status` ("running", "done" or "failed"), `lines`, and those of its kind.
class JobRecord {
 public:
  explicit JobRecord(Map fields) : fields_(std::move(fields)) {}

  /// Null when the record has no such field.
  Value get(std::string_view key) const;
  /// The field when it is a text, else "".
  std::string text(std::string_view key) const;
  bool running() const;
  /// A running record with this `hub`.
  bool running_on(const fs::path& hub) const;
  Map snapshot() const;
  Time started() const { return started_; }
  /// When its `status` left "running".
  std::optional<Time> ended() const;

  void set(std::string_view key, Value value);
  /// Adds to `lines`, on one line of at most 400 characters, and to `tools` the tool that it tells of, or "".
  /// A `live` line that stands last gives way to it. The last 500 are kept.
  void line(std::string_view text, bool live = false, std::string_view tool = {});
  /// Ends the job as "failed", with the error's kind and message as `error`.
  void fail(const std::exception& error);

 private:
  const Time started_ = wall_now();
  mutable std::mutex mutex_;
  Map fields_;
  bool last_is_live_ = false;
  std::optional<Time> ended_;
};

/// Records by key, in the order in which they were stored.
class JobTable {
 public:
  using Test = std::function<bool(const JobRecord&)>;
  struct Entry {
    std::string key;
    std::shared_ptr<JobRecord> record;
  };

  /// A new record, in the place of any under this key.
  std::shared_ptr<JobRecord> store(const std::string& key, Map fields);
  /// Null when there is none.
  std::shared_ptr<JobRecord> find(const std::string& key) const;
  void erase(const std::string& key);
  bool any(const Test& test) const { return newest(test).has_value(); }
  /// The last stored of those that pass. `test` runs under the table's lock.
  std::optional<Entry> newest(const Test& test) const;
  std::vector<Entry> entries() const;

 private:
  mutable std::mutex mutex_;
  std::vector<Entry> entries_;
};

/// By job id.
extern JobTable _agent_jobs, _addcard_jobs, _intake_jobs, _scope_jobs, _breakdown_jobs;
/// By hub.
extern JobTable _knowledge_jobs, _discovery_jobs;
/// Makes "is one running?" and the storing of a new record one step. Held for nothing else, never twice.
extern std::mutex _agent_lock;

/// 12 random hexadecimal digits.
std::string new_job_id();
/// Runs `runner` on a thread of its own. When none can be started, `record` fails and the error goes on.
void start_job(JobRecord& record, std::function<void()> runner);

/// For a poll: `ok`, `id`, the fields without `hub` and `message`, the last 12 `lines` with their `tools`,
/// and the last one's `tool`. Nothing for an unknown job and for another hub's. In a table by hub `id` is
/// ignored, and without a record the `status` is "idle".
std::optional<Map> job_view(const JobTable& table, const std::string& id, const fs::path& hub);
/// The hub's running jobs, those whose question may still be answered, and the last 20 others of each table,
/// newest first: {`id`, `table`, `status`, `key` of its card, `words` of the person who asked for it and the
/// `name` made of them, `asks`, `subject`, `started`, `ended`}, and of a running one its `live` line and the
/// `tool` in that. Times are seconds since the epoch; `ended` is null while it runs.
List hub_jobs(const fs::path& hub);

/// How many seconds a run may work, and be silent, and what is said of one that went on.
inline constexpr double LONGEST_RUN_S = 4 * 3600, LONGEST_SILENCE_S = 30 * 60;
/// How long an agent that has finished may wait for what it has left running.
inline constexpr double LONGEST_WAIT_S = 10 * 60;
inline constexpr const char* TOO_LONG = "stopped after 4 hours";
inline constexpr const char* SILENT = "stopped — 30 minutes without a sign of life";

/// Where, for whom and how an agent runs.
struct RunContext {
  fs::path hub = {};
  std::string lane = {}, owner = {};  // under which its questions are filed
  std::string exe = {};               // of the default runtime; others find their own, also in its place
  std::string runtime = {};           // "id" or "id:model"; "" is the default one
  std::string effort = {}, resume = {};
  std::vector<fs::path> editable = {};  // folders whose files it may change even if it does not write
  // Each of these may be empty. `line` and `event` are also called by who answers a question.
  /// For `JobRecord::line`.
  std::function<void(const std::string& text, bool live, const std::string& tool)> line = {};
  /// `kind` is "text" (a block of the answer), "tool", or one of `questions::OnEvent`.
  std::function<void(const std::string& kind, const std::string& text, const Map& fields)> event = {};
  /// Once the agent has its prompt.
  std::function<void(std::shared_ptr<harness::Proc>)> started = {};
  /// All stand still while a question is open.
  double time_limit = LONGEST_RUN_S, silence_limit = LONGEST_SILENCE_S, waiting_limit = LONGEST_WAIT_S;
};

/// Runs one agent to its end: shows what it does, passes its questions on, refuses whatever else it asks for,
/// and stops it when it is stuck. Leaves no process behind, and calls no callback afterwards. Never throws.
harness::AgentReply run_agent(const RunContext& context, const harness::AgentAsk& ask);
/// Where the hub's agents start: the hub itself for a product, else the folder that holds it and its code.
fs::path workdir(const fs::path& hub);

/// Brackets a job in which agents work: remembers the hub's requests and which cards are open.
class Guards {
 public:
  /// Beside agents that may not write files, nothing is an agent's that changes in a request: a person is at
  /// work in an editor.
  explicit Guards(const fs::path& hub, bool may_write = true);
  ~Guards();
  Guards(const Guards&) = delete;
  Guards& operator=(const Guards&) = delete;

  /// Restores the requests that were changed since, reopens the cards that were closed without a person's
  /// acceptance, and gives a warning for each. Never throws.
  std::vector<std::string> enforce(const std::string& job_id);

 private:
  struct Snapshots;
  std::unique_ptr<Snapshots> snapshots_;
};

/// Ends every agent that `run_agent` runs, then waits up to 5 s for their guards. Ctrl-C does not reach them.
/// `for_good`, at the end of the process: no agent starts afterwards either.
void stop_agents(bool for_good = false);

/// Builds the hub's generated pages in the background; requests during a build fold into one further build.
/// Returns at once, never throws.
void _rebuild_async(const fs::path& hub);
/// Waits until no build is due for the hub (an empty path: for any); false when one still is after `seconds`
/// (negative: no limit).
bool rebuild_wait(const fs::path& hub = {}, double seconds = -1);

/// What a request's `attachments` name.
struct Scope {
  std::vector<std::string> source_paths = {};   // absolute; in code repositories and declared folders
  std::vector<std::string> uploaded_rels = {};  // below `cards/_files`; also what is unknown or leads astray
  std::vector<std::string> source_rels = {};    // the manager's own sources
  std::vector<std::string> dropped = {};        // documents of the knowledge base

  /// What a plan is made from: the requirement and these files.
  discovery::Brief brief(const std::string& requirement) const;
};
/// Never throws.
Scope _scope_of(const fs::path& hub, const Value& req);
/// Lists `path`, which counts from the working folder, under `knowledge` in `tarnvel.yml`, unless it is
/// there.
void _add_knowledge_line(const fs::path& hub, const std::string& path, const std::string& kind,
                         const std::string& note);

// The runners. Each works on the record that stands in its table, under the guards, asks for a rebuild, and
// ends the record last of all. They never throw. `agent` is the program of the default runtime, "" for none;
// `model` is what a person chose on the board, or ""; `runtime` is "id" or "id:model".

struct AgentJob {
  bool questions = false;
  std::string resume = {};
  std::string fresh_message = {};  // for a new session, should the one to resume be gone
};
void _run_agent_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                    const std::string& actor, const std::string& message, const AgentJob& wanted = {});

struct KnowledgeJob {
  std::optional<std::vector<std::string>> source_rels = {};
  std::string ingest_note = {}, effort = {};
  std::optional<std::vector<std::string>> conventions_exclude = {};
};
void _run_knowledge_job(const fs::path& hub, const std::string& agent, const std::string& mode,
                        const std::string& model, const KnowledgeJob& wanted = {});

struct DiscoveryJob {
  Scope scope = {};
  std::string requirement = {};
  bool text_only = false;
  std::string effort = {};
};
void _run_discovery_job(const fs::path& hub, const std::string& agent, const std::string& model,
                        const DiscoveryJob& wanted);

struct AddcardJob {
  std::string section = {}, section_title = {}, requirement = {};
  Scope scope = {};
  std::string model = {}, actor = {}, effort = {};
};
void _run_addcard_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                      const AddcardJob& wanted);

struct IntakeJob {
  std::string model = {}, actor = {}, effort = {};
};
void _run_intake_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                     const std::string& key, const IntakeJob& wanted);

struct ScopecheckJob {
  std::string model = {}, actor = {};
  std::string record = {};  // a file name among the card's records; any other text means the newest
  std::string effort = {};
};
void _run_scopecheck_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                         const std::string& key, const ScopecheckJob& wanted);

struct BreakdownJob {
  std::string extra = {}, feedback = {}, model = {}, actor = {}, effort = {};
};
void _run_breakdown_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                        const std::string& key, const BreakdownJob& wanted);

struct GroundJob {
  std::string runtime = {}, actor = {};
  bool delta = false;  // plans again after a scope change
  std::string effort = {};
  bool questions = false;
};
/// Its record stands in `_breakdown_jobs`.
void _run_ground_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                     const std::string& key, const GroundJob& wanted);

struct CommunicateJob {
  std::string runtime = {}, actor = {};
  std::string output = {};  // "release-note" or "user-guide"
  std::string effort = {};
};
/// Writes into the draft card of the release, which must exist. Its record stands in `_breakdown_jobs`.
void _run_communicate_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                          const std::string& tag, const CommunicateJob& wanted);

}  // namespace tarnvel::jobs
