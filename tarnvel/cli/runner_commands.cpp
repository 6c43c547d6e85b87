/*
 * Turns the words of the runner commands, and of clone, into calls to the runner, the job ledger
 * and the tray host, and prints what came of them. Handlers throw when they must refuse, and the
 * table at the end wraps each of them in marked, which gives the error text its final form. No
 * state is kept here between calls: pairings, sign-ins and job records are reached through the
 * modules called.
 */
#include <algorithm>
#include <iostream>
#include <iterator>

#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/secret_input.h"
#include "tarnvel/base/text.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/job_ledger.h"
#include "tarnvel/runner.h"
#include "tarnvel/trayhost.h"

namespace tarnvel::cli {

namespace {

/// The runner app shows a command's last line: a failure is told there too.
template <int (*COMMAND)(const Call&)>
int marked(const Call& call) {
  // A UsageError leaves as it came, without the mark. Any other Error becomes an ExitRequest whose
  // text starts with ✘, and exceptions of other kinds pass through.
  try {
    return COMMAND(call);
  } catch (const UsageError&) {
    throw;
  } catch (const Error& error) {
    throw ExitRequest("✘ " + error.message());
  }
}

// Returns 0 so that a handler can end with its message and its exit status in one statement.
int tell(const std::string& line) {
  std::cout << line << "\n";
  return 0;
}

int start(const Call& call) {
  return runner::run_account(call.value("--account").value_or(""), call.has("--supervised"));
}

int supervise(const Call&) {
  runner::supervise_accounts();
  return 0;
}

int connect(const Call& call) {
  const std::optional<std::string> cloud = call.value("--cloud"), code = call.value("--code");
  // With neither value given, the tray's window is asked for its form first. If the answer is
  // empty or "none", control goes on to the usage error below, because both values are still
  // missing.
  if (!cloud && !code) {
    const std::string how = trayhost::request_window("connect=1");
    if (!how.empty() && how != "none") return tell("✔ the runner's window shows the form to add an account");
  }
  // Tested ahead of the check for completeness: an agent that gives --cloud without --code gets
  // this refusal, not a hint on how to complete the call.
  if (cloud && !env("CLAUDECODE").empty()) {
    throw RuntimeError("runner connect lets a cloud run jobs on this machine — only a person may run it");
  }
  if (!cloud || !code) throw UsageError("a cloud URL and a pairing code are needed");
  const runner::Pairing pairing =
      runner::connect({*cloud, *code, call.value("--name").value_or(""), call.has("--serve-org")});
  return tell("✔ paired with " + pairing.label() + " (" + pairing.cloud + ")");
}

int remove(const Call& call) {
  const std::optional<runner::Pairing> pairing = runner::find_pairing(call.word(0));
  // The word is looked up first and the removal then goes by the key of the pairing found, so KEY
  // need only be something find_pairing accepts. No match and a removal that returns false end in
  // the same error, which lists the keys that are paired at that moment.
  if (!pairing || !runner::remove_pairing(pairing->key)) {
    std::vector<std::string> keys;
    for (const runner::Pairing& other : runner::read_pairings()) keys.push_back(other.key);
    throw ValueError("no pairing matches " + literal(call.word(0)) +
                     (keys.empty() ? "" : " — paired: " + join(keys, ", ")));
  }
  return tell("✔ removed " + pairing->label() + " (" + pairing->cloud + ")");
}

int update(const Call&) { return tell(runner::update_engine()); }

int update_agent(const Call&) { return tell(runner::update_agent()); }

int host(const Call& call) {
  const std::string& name = call.word(0);
  if (call.has("--forget")) {
    return tell(runner::forget_host(name) ? "✔ this machine is signed out of " + name
                                          : "· this machine is not signed in to " + name);
  }
  if (!call.has("--email")) throw UsageError("give --email to sign in, or --forget to sign out");
  // Without --token the token is read by read_secret, which keeps it out of the command line and
  // so out of the shell's history.
  const std::string token = call.has("--token") ? *call.value("--token") : read_secret("Access token: ");
  const runner::HostOutcome outcome = runner::set_host(name, *call.value("--email"), token);
  // set_host reports a failure in its outcome and not only by throwing, so it is turned into an
  // error here; otherwise the command would end with 0.
  if (!outcome.ok) throw RuntimeError(outcome.detail);
  return tell("✔ " + outcome.detail);
}

// Builds the table column by column: lines[0] collects the titles and lines[i] the cells of row i
// - 1. A column is as wide as its longest cell, the title included, plus 2 blanks. With the values
// 12 and 3400 under "lines", the width is 5 and each cell is padded to 7.
void print_table(const List& rows) {
  constexpr std::pair<const char*, const char*> COLUMNS[] = {
      {"at", "started"},    {"org", "account"},      {"job", "job"},          {"type", "type"},
      {"status", "status"}, {"requested_by", "for"}, {"lines_sent", "lines"}, {"bytes_sent", "bytes sent"}};
  std::vector<std::string> lines(rows.size() + 1);
  for (const auto& [field, title] : COLUMNS) {
    std::vector<std::string> cells = {title};
    for (const Value& row : rows) cells.push_back(runner::as_line(text_form(row.get(field))));
    const std::size_t width = length(std::ranges::max(cells, {}, length));
    for (std::size_t i = 0; i < cells.size(); ++i) lines[i] += pad_right(cells[i], width + 2);
  }
  // Takes off the padding of the last column, which would otherwise leave blanks at the line ends.
  for (const std::string& line : lines) std::cout << trim_right(line) << "\n";
}

int ledger(const Call& call) {
  const fs::path root = runner::_audit_root();
  // A job's name picks the one record, and --last has no effect then. An unknown job is an error,
  // while an empty ledger below is only told and ends with 0.
  if (!call.words().empty()) {
    const Value record = job_ledger::record(root, call.word(0));
    if (record.is_null()) throw ValueError("the ledger holds no job " + literal(call.word(0)));
    return tell(json_pretty(record));
  }
  const List rows = job_ledger::rows(root, call.whole_number("--last").value_or(20));
  if (rows.empty()) return tell("no job in the ledger (" + root.string() + ")");
  print_table(rows);
  return 0;
}

int credential(const Call& call) {
  // Git writes the request to standard input, so it is read to its end whatever the action. Git
  // also calls a helper with store and erase: those print nothing and still succeed.
  const std::string request(std::istreambuf_iterator<char>(std::cin), {});
  if (call.word(0) == "get") std::cout << runner::git_credential(request);
  return 0;
}

int clone(const Call& call) {
  const auto folder = call.words().size() > 1 ? std::optional(fs::path(call.word(1))) : std::nullopt;
  // Elsewhere the files of a repository can be programs that start at the next logon.
  if (folder && !env("CLAUDECODE").empty() && !is_inside(*folder, ".")) {
    throw RuntimeError("an agent may clone into its working folder only — a person may run this");
  }
  // This check and the one above come before clone_hub, so a refused folder ends the command
  // before any cloning starts. Without DIR, clone_hub gets no folder and neither check applies.
  if (folder) require_visible_for_agents(*folder);
  const runner::ClonedHub hub = runner::clone_hub(call.word(0), folder);
  for (const std::string& note : hub.notes) tell(note);
  return tell("✔ cloned to " + hub.path.string());
}

// Each handler goes in through marked; a new entry without it would lose the ✘ in front of its
// errors.
constexpr Command COMMANDS[] = {
    {"clone", "URL [DIR]", "make a working copy of a hub and list it on this machine", marked<clone>},
    {"runner connect", "[--cloud URL] [--code CODE] [--name N] [--serve-org]",
     "pair this machine with a cloud account, by a code that the cloud shows", marked<connect>},
    {"runner remove", "KEY", "drop a cloud account from this machine", marked<remove>},
    {"runner start", "[--account KEY] [--supervised]", "carry out one account's jobs until Ctrl-C",
     marked<start>},
    {"runner supervise", "", "carry out the jobs of all accounts until Ctrl-C, without the tray",
     marked<supervise>},
    {"runner ledger", "[JOB] [--last N]", "the last cloud jobs, or all that one of them sent and was told",
     marked<ledger>},
    {"runner host", "HOST [--email E] [--token T] [--forget]",
     "sign in to the git host bitbucket; the token may come on standard input", marked<host>},
    {"runner update", "", "install the cloud's newer, signed release of the engine", marked<update>},
    {"runner update-agent", "", "let Claude Code update itself", marked<update_agent>},
    {"runner credential", "ACTION", "", marked<credential>},
};

}  // namespace

Commands runner_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
