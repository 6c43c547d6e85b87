#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Child processes, environment, opening things.
///
/// Arguments are passed as they are, never through a shell (nor can they steer that of a `.cmd` file); a
/// program without a "/" is looked for on our PATH. Children get pipes or nothing, never our own standard
/// input and output, and a session of their own without a terminal: they cannot ask questions there, and
/// Ctrl-C does not reach them.
namespace tarnvel {

namespace fs = std::filesystem;

using Environment = std::map<std::string, std::string>;

struct RunOptions {
  fs::path cwd = {};                    // empty: ours
  std::optional<Environment> env = {};  // nothing: ours
  std::string input = {};               // what standard input holds; for `run` only
  double timeout = -1;                  // seconds; negative: none; for `run` only
  /// Above 0: a child with more bytes than this unread on one of its outputs has flooded it, and is killed.
  std::size_t backlog = 0;
  /// The child and what it has started end when this process does, also when that is killed.
  bool ends_with_us = false;
};

struct RunResult {
  enum class State { RAN, NOT_STARTED, TIMED_OUT };
  State state = State::NOT_STARTED;
  int code = -1;         // exit status; 128 + the signal's number when a signal ended it
  std::string out, err;  // raw bytes, also what came before a time-out
  std::string error;     // why it did not start

  bool ran() const { return state == State::RAN; }
  bool ok() const { return ran() && code == 0; }
  /// `out`, then `err`, as valid UTF-8 with LF line ends.
  std::string text() const;
};

/// Runs a program to its end. Both outputs are read and the input is written side by side, so full
/// pipes never block it; at time-out its whole process group is killed. What it leaves running in the
/// background is not awaited. Never throws.
RunResult run(const std::vector<std::string>& argv, const RunOptions& options = {});

/// Starts a program that goes on without us; its id. `OsError` when it cannot be started.
std::int64_t start_detached(const std::vector<std::string>& argv, const fs::path& cwd = {});

struct RunningChild;

/// A running child that is spoken to through pipes. One thread reads, another may write. Its output is
/// taken in all the time, so it never waits for us.
class Child {
 public:
  /// `OsError` when it cannot be started. Standard error is joined to standard output on request.
  Child(const std::vector<std::string>& argv, const RunOptions& options = {}, bool join_streams = false);
  /// Ends the whole process group when it still runs.
  ~Child();
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;

  std::int64_t pid() const;
  /// `line` and an LF; false when the child no longer reads or did not take it within `seconds`. After a
  /// failure its input is closed.
  bool write_line(std::string_view line, double seconds = 10);
  void close_input();
  /// The next line of standard output without its LF; nothing at the end.
  std::optional<std::string> read_line();
  /// Everything on standard error so far.
  std::string error_output() const;
  /// It was killed for going over `RunOptions::backlog`.
  bool flooded() const;
  /// The exit status; nothing when it still runs after `seconds` (negative: wait without end).
  std::optional<int> wait(double seconds = -1);
  /// Asks the process group to end, then kills it.
  void end_tree(double grace_seconds = 2);

 private:
  std::shared_ptr<RunningChild> running_;
};

/// The variable's value, read anew; unset is "".
std::string env(const std::string& name);
/// Whether the variable says 1, true or yes, in any letter case.
bool env_flag(const std::string& name);
Environment environment();
/// Sets the variable (nothing: removes it) for us and for children started from now on.
void set_env(const std::string& name, const std::optional<std::string>& value);

/// The id of this process, and of the one that started it.
std::int64_t own_pid();
std::int64_t parent_pid();
/// Our user's name in the system's user database; "" when it has none.
std::string system_user();
/// Mends what whoever started us may have left in a state that the program does not expect (signals, closed
/// standard streams), and makes the standard streams carry UTF-8 bytes as they are. For the start of `main`.
void prepare_process();

/// The program's full path as the system would find it; nothing when there is none.
std::optional<fs::path> which(const std::string& name);
/// The file this process runs, links followed.
fs::path own_program();
/// In the user's browser, or the program meant for that file. False when nothing could be started.
bool open_url(const std::string& url);
bool open_path(const fs::path& path);

/// False for ids of 0 and below, out of range, and of zombies; true when the system denies access.
bool pid_alive(std::int64_t pid);
/// Alive, and started no later than 2 s after `file` was written: not another process with a reused id.
bool pid_is_from(std::int64_t pid, const fs::path& file);

}  // namespace tarnvel
