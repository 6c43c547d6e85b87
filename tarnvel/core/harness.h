#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// Finds the agent programs of this machine, starts them, writes to them and turns their output into events.
///
/// Knows no hub, job or chat. Any thread may call any function, unless its line says otherwise.
namespace tarnvel::harness {

/// What a module wants of an agent.
struct AgentAsk {
  std::string prompt = {};
  bool write = false;               // it may change files and use the shell
  bool questions = false;           // somebody is there to answer
  std::vector<fs::path> dirs = {};  // further folders to read
};

struct AgentReply {
  bool ok = false;
  std::string text = {}, session_id = {};
  std::string error = {};  // why it is not `ok`
};

/// How modules below the job registry reach an agent. Empty: there is none.
using AgentCall = std::function<AgentReply(const AgentAsk&)>;

/// One kind of agent program.
struct Runtime {
  std::string id;        // "claude-cli"
  std::string engine;    // the word that people choose it by, and the program's name: "claude"
  std::string label;     // "Claude Code"
  std::string variable;  // of the environment; when set, it alone says where the program is
  bool asks_questions;   // while it works
  bool takes_remarks;    // too

  /// The program's path, looked up anew; "" when this machine has none.
  std::string resolve_exe() const;
};

inline constexpr const char* DEFAULT_ID = "claude-cli";

/// The default one first.
const std::vector<Runtime>& runtimes();
/// The runtime to use for a chosen one, "id" or "id:model": another one where only the default one's program
/// is missing. `ValueError` for an unknown id.
std::string usable_runtime(std::string_view runtime_id);
/// By "id" or "id:model"; `ValueError` for an unknown id.
const Runtime& get(std::string_view runtime_id);
/// The model of "id:model"; "" without one.
std::string model_of(std::string_view runtime_id);

/// Whether this can be what a person chose on the board: 1 to 64 ASCII letters, digits and `.-@:`.
bool is_picker(std::string_view picker);

struct Choice {
  std::string engine, model;
};
/// Reads "", an engine word, "engine:model", or a bare model of the default runtime.
Choice split_picker(std::string_view picker);
/// The runtime id for "", an engine word, a runtime id or a picker value; ":" and the model follow when the
/// value names one. Never fails.
std::string runtime_for_engine(std::string_view engine);

/// One thing that an agent did. Members that its kind does not have are empty.
struct AgentEvent {
  enum class Kind {
    SESSION,     // `session_id`
    PARTIAL,     // a piece of a block that is still being produced: `index`, `phase`, `block`, `tool`, `text`
    THINKING,    // `text`
    TEXT,        // `text`
    TOOL_USE,    // `tool_use_id`, `tool`, `input`
    TOOL_DONE,   // `tool_use_id`, `is_error`
    QUESTION,    // waits for an answer to `request_id`: `tool_use_id`, `tool`, `input`
    PERMISSION,  // the same, for a tool that it may not use unasked
    FAULT,       // an error after which the turn may go on: `text`
    RESULT,      // the end of a turn: `text`, `is_error`, `session_id`
    WAITING,     // until commands that it has left running end: `text` names them
  };
  enum class Phase { NONE, START, DELTA, STOP };

  Kind kind = Kind::SESSION;
  std::string request_id = {}, tool_use_id = {}, tool = {};
  Map input = {};
  std::string parent = {};  // set for what a sub-agent does
  int index = 0;
  Phase phase = Phase::NONE;
  std::string block = {};  // "thinking", "text" or "tool_use"
  std::string text = {}, session_id = {};
  bool is_error = false;
};

struct Launch {
  fs::path exe = {}, cwd = {};
  std::string model = {}, effort = {};
  std::string resume = {};  // the session to go on with; it is found only from the `cwd` it began in
  bool write = false, questions = false;
  std::vector<std::string> allow = {};  // further rules of what it may do unasked
  std::vector<fs::path> dirs = {};      // folders beside `cwd` that it may use
  std::vector<fs::path> editable = {};  // whose files it may change even if it does not `write`
  std::vector<fs::path> git_dirs = {};  // git's own folders, in which it can commit when it does `write`
  Map mcp_server = {};                  // the hub's own: {`command`, `args`}
};

/// Whether the person has told Claude Code that it may run what a folder holds for it. Started by a program,
/// it does so unasked. For the runner's clone of a hub, her own clone counts. Never throws.
bool is_trusted(const fs::path& folder);

/// A started agent. It is ended when the last pointer to it goes and, but for Windows, when we are killed.
class Proc;

/// Never null. `OsError` when the program cannot be started; `ValueError` for an unknown runtime and for a
/// malformed session id. The agent waits for its first `send_text`.
std::shared_ptr<Proc> start(std::string_view runtime_id, const Launch& launch);

/// The next event; nothing when none comes within `wait_s`, or none will. One thread per process may ask.
std::optional<AgentEvent> next(Proc& proc, double wait_s);
/// The process is over and `next` has handed out everything.
bool ended(Proc& proc);
bool _alive(Proc& proc);
const Runtime& runtime_of(const Proc& proc);

/// A person's words as the agent's next message. False when they did not arrive; a runtime without remarks
/// takes one message only.
bool send_text(Proc& proc, std::string_view text);
/// True when the message was written whole, within 5 s; after a failure the input is closed. False, and
/// nothing is written, for the answer to a request that the agent has withdrawn. Never throws.
bool write_stdin(Proc& proc, const Value& message);
/// Refuses a question or a permission request, and tells the agent `text`.
Value deny_message(std::string_view request_id, std::string_view text);
/// Answers a question: `questions` as the agent sent them, `norm` from each one's text to its answer.
Value answer_message(std::string_view question_id, const List& questions, const Map& norm);

/// Tells the agent that nothing more will come, as soon as it has no further turns to take.
void close_input(Proc& proc);
/// Asks the agent to stop, and ends it when it has not within 5 s. Returns at once.
void stop(Proc& proc);
/// Ends the agent and what it started, and waits for that. Only a program that has begun a session of its own
/// goes on.
void end(Proc& proc);

struct Outcome {
  int code = -1;
  std::string errors;    // the last 2,000 characters of standard error
  std::string words;     // the last sentence on standard output that was no record
  bool flooded = false;  // it was ended for printing without measure
};
/// Of a process that has `ended`.
Outcome outcome(Proc& proc);

/// Sees what all agents are told and what they do, on the thread that does it. What it throws is swallowed.
struct Tap {
  std::function<void(const Proc&, const std::vector<std::string>& argv)> started = {};
  /// After each line that was delivered.
  std::function<void(const Proc&, const std::string& line)> input = {};
  /// Each event that `next` hands out.
  std::function<void(const Proc&, const AgentEvent&)> event = {};
};
/// `{}` takes it away; a call that has begun may still be under way then.
void set_tap(Tap tap);

/// The entries {`id`, `models`, `engine`, `label`, `path`, `version`} of an inventory file that is younger
/// than 24 hours and whose programs still exist; else nothing, also when it lists none. Starts no program,
/// never throws.
std::optional<List> fresh_inventory(const fs::path& cache);
/// `fresh_inventory` unless `force`; else asks every agent program that is found for its version and models,
/// which may take half a minute, and writes the file. `log` gets a line per program, on the calling thread.
List probe_inventory(const fs::path& cache, bool force = false,
                     const std::function<void(const std::string&)>& log = {});
/// {`harness`, `found`, `path`, `version`}, remembered for 10 minutes unless `force`. `ValueError` for an
/// unknown id.
Map program_status(std::string_view runtime_id, bool force = false);

/// On Windows, child processes get no console window from now on. Never throws.
void hide_console_windows();

}  // namespace tarnvel::harness
