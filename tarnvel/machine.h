#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/value.h"

/// What this machine's runner keeps for itself: accounts, settings, state; the supervision of its processes.
///
/// Everything lies in small files of `logon_service::runner_dir`, read afresh at every call; any thread. A
/// missing file gives the defaults. Whatever changes a file throws `OsError` when it cannot be written, and
/// `ParseError` rather than write over a damaged one.
namespace tarnvel::runner {

// Accounts

/// A cloud account for which this machine carries out jobs.
struct Pairing {
  std::string key;  // its name on this machine
  std::string org, cloud, company, workspace_name, token, name;
  std::string runner;  // what the cloud calls this machine
  bool serve_org = false;
  std::string added_at;

  /// Without the token.
  Value to_json() const;
  /// How sentences name the account: the company, else the cloud's address.
  const std::string& label() const { return company.empty() ? cloud : company; }
};
/// In the order in which they were paired; none on a machine without a runner. `OsError` or `ParseError`
/// when their file cannot be read.
std::vector<Pairing> read_pairings();
/// The one with this key, else the first with this `org`; "" matches none.
std::optional<Pairing> find_pairing(std::string_view selector);
/// The one at this position, a number or its text; negative ones count from the end. Null for anything else.
const Pairing* pairing_at(const std::vector<Pairing>& pairings, const Value& position);
/// Stores it with a key and `added_at`, and returns it so. A cloud that is paired already keeps its place,
/// its key and a `serve_org` that is set.
Pairing save_pairing(Pairing pairing);
/// Drops the pairing and its state record; false when there is none.
bool remove_pairing(std::string_view key);

// State

/// {`states`, `pairings`}: the state record of every runner process that has left one, with `live` told
/// afresh, and the pairings without their tokens. Throws as `read_pairings`.
Value status_report();

// Paths; their parent folder is made, where that can be done.
fs::path _paused_flag();
fs::path _kill_flag();
fs::path _inventory_cache();
fs::path _audit_root();
fs::path state_file(std::string_view key);
/// Holds the id of the account's runner process while that runs.
fs::path runner_pid_file(std::string_view key);
/// What the account's cloud has yet to be told of a job.
fs::path outbox_file(std::string_view key);
/// The clones of the account's hubs in which its jobs work.
fs::path clones_folder(std::string_view key);
/// The list of hubs that counts for the account's runner and its agents.
fs::path clones_list(std::string_view key);

/// Writes this process's id into the account's `runner_pid_file` and gives 0, or gives the id of the process
/// that runs for the account already.
std::int64_t take_account(std::string_view key);

/// On one line, and nothing in it moves the cursor of whoever reads it in a terminal: for names from a cloud.
std::string as_line(std::string_view text);

/// Adds "<date> <time> <key> <text>" to the runner's log, on one line, and returns that line. Starts a new
/// file when the log is full. Never throws.
std::string log_line(std::string_view key, std::string_view text);

// Settings. A damaged file allows nothing and updates nothing.

inline constexpr std::string_view UPDATE_POLICIES[] = {"automatic", "manual"};
/// The kinds of work that this engine carries out.
inline constexpr std::string_view JOB_TYPES[] = {"discovery",  "communicate", "knowledge",
                                                 "chat",       "implement",   "intake",
                                                 "scopecheck", "hostlist",    "hostkey"};

/// {`update_policy`, `allow`, `summary_chars`, `job_proof`, `ledger_max_mb`}.
Value machine_settings();

std::string update_policy();
/// The policy now in force; `ValueError` for an unknown one.
std::string set_update_policy(std::string_view policy);

/// What this machine accepts jobs for; "*" in a list stands for all.
struct Allow {
  std::vector<std::string> hubs;  // guids
  std::vector<std::string> types;

  bool has_hub(std::string_view guid) const;
  bool has_type(std::string_view type) const;
  Value to_json() const;
};
Allow machine_allow();
/// The lists now in force: trimmed, without empty and doubled items.
Allow set_allow(const std::vector<std::string>& hubs, const std::vector<std::string>& types);

/// The most characters of a summary that leave the machine.
std::optional<std::int64_t> machine_summary_cap();
/// The cap now in force; `ValueError` below 200.
std::optional<std::int64_t> set_summary_cap(std::optional<std::int64_t> cap);

// People who sign their requests

/// [{`user_id`, `handle`, `accepted`: none of their keys waits, `keys` (their number), `at`, `waiting`}], the
/// last a list of {`key`: its fingerprint, `handle`, `at`}.
List people_rows();
/// Accepts the key with this fingerprint and no other; without one, the only key of the person that waits.
/// False when there is no such key.
bool accept_person(std::string_view id, std::string_view fingerprint = "");
/// Forgets that key, or without a fingerprint the person; whether there was one.
bool forget_person(std::string_view id, std::string_view fingerprint = "");
/// The handle under which this machine's owner has accepted this key (base64) of the person; nothing while
/// it waits for that. A new key is stored.
std::optional<std::string> meet_person(std::string_view id, std::string_view handle, std::string_view key);

/// Binds a signed request, by its nonce, to this job for as long as it could be taken. False when it belongs
/// to another, or has been carried out.
bool take_request(std::string_view nonce, std::string_view job);
/// The job has done what was asked: nobody can have it done again with the same request.
void spend_request(std::string_view job);

// Sign-ins at git hosting services

struct HostSignIn {
  std::string email, token;
};
/// [{`host`, `email`, `user`, `at`}].
List hosts_rows();
std::optional<HostSignIn> host_sign_in(std::string_view host);

struct HostOutcome {
  bool ok = false;
  std::string detail;  // a sentence
};
/// Asks the service, and stores the sign-in only when that accepts it.
HostOutcome set_host(std::string_view host, std::string_view email, std::string_view token);
/// Whether there was a sign-in.
bool forget_host(std::string_view host);

// Names of the clouds' hubs

/// Guid → {`name`, `account`}.
Map hub_names();
/// Replaces the account's names by the `hubs` of the cloud's answer; without `hubs` nothing changes.
void remember_hub_names(const Value& answer, std::string_view account);

// The cloud

struct CloudReply {
  int status = 0;
  Value body;  // a JSON object; {} for anything else

  bool ok() const { return status >= 200 && status < 300; }
  /// Its `error` on one short line, without `secret` should the cloud quote that; else "HTTP <status>".
  std::string why(std::string_view secret) const;
};
/// One request, signed with the token unless that is empty; `body` is sent as JSON unless it is null.
/// `OsError` when no answer comes, also for an address that is none.
CloudReply _http(const std::string& method, const std::string& url, const std::string& token, double timeout,
                 const Value& body = {});

/// What helps the cloud's people to find a fault: `reason`, `version`, `state`, `agents` and, as `log`, the
/// account's last 200 log lines.
Value build_report(const Pairing& pairing, std::string_view reason);
struct ReportOutcome {
  bool accepted = false;
  std::string line;  // for people
  std::string id;
};
/// Never throws.
ReportOutcome send_report(const Pairing& pairing, const Value& report);

// Agents

/// {`harness`, `found`, `path`, `version`}; may run the program.
Value harness_status(std::string_view id, bool force);
/// Per entry of an inventory {`harness`, `label`, `found`, `version`, `path`, `models`}.
List agents_status(const List& inventory);
/// The same of Claude Code, from the inventory cache; `found` is false when that does not list it.
Value claude_status();

// Supervision

/// With this status a runner process asks to be started again, as a newer engine.
inline constexpr int EXIT_UPDATED = 75;

/// This program's path at the first call. Ask early: an update moves the running file away.
const fs::path& this_program();

struct ChildSpec {
  std::string key;
  std::vector<std::string> argv;
};
/// A runner process for each account. Unless `quiet`, says on standard output when there is none.
std::vector<ChildSpec> _child_specs(const std::vector<Pairing>& pairings, bool quiet);

/// How long the supervisor waits, in seconds.
struct Patience {
  double first_retry = 5, last_retry = 60;  // after a crash, doubling
  double for_end = 10;                      // before a child that was asked to end is killed
};
using Note = std::function<void(const std::string& line)>;
/// `kind`: "started", "restart", "crash" or "stopped".
using OnEvent =
    std::function<void(const std::string& kind, const std::string& key, const std::string& detail)>;
/// Keeps a process running for each of `specs` until `stop` is set or Ctrl-C comes, then ends them all and
/// returns, within 13 s. Asks `specs` again whenever `rescan` is set, which it clears, and every few seconds;
/// a failure of it is a note. With `echo`, what the children print becomes notes too. Calls back on the
/// calling thread.
void _supervise_children(const std::function<std::vector<ChildSpec>()>& specs, const Event& stop, bool echo,
                         const Note& note, const OnEvent& on_event = {}, Event* rescan = nullptr,
                         Patience patience = {});

}  // namespace tarnvel::runner
