#include "tarnvel/base/process.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <mutex>

#include "tarnvel/base/command_line.h"
#include "tarnvel/base/deadline.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/port/child.h"
#include "tarnvel/base/port/file.h"
#include "tarnvel/base/port/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"

namespace tarnvel {

namespace {

/// How long output is still read once the child itself has ended: a helper that it left behind may hold
/// the pipes for ever.
constexpr auto LAST_OUTPUT = std::chrono::milliseconds(500);
/// How long a killed child may take to vanish; one that hangs inside the kernel never does.
constexpr double KILLED = 2;

constexpr bool ON_WINDOWS = HOST_STYLE == Style::WINDOWS;

bool names_a_folder(const std::string& name) {
  return name.find_first_of(ON_WINDOWS ? "/\\:" : "/") != name.npos;
}

/// The program that `file` stands for: on Windows it may be named without its ending.
std::optional<fs::path> program_at(const fs::path& file) {
  std::error_code ignored;
  for (const char* ending : {"", ".exe", ".com", ".cmd", ".bat"}) {
    const fs::path whole = fs::path(file) += ending;
    if (port::is_runnable(whole)) return fs::absolute(whole, ignored);
    if (!ON_WINDOWS) break;
  }
  return std::nullopt;
}

/// Windows would look in the current folder first, and hand a script's arguments to the command interpreter
/// unprotected.
void name_program(port::Launch& launch) {
  const std::string& name = launch.argv[0];
  const std::optional<fs::path> program = names_a_folder(name) ? program_at(launch.cwd / name) : which(name);
  if (!program) {
    const bool there = names_a_folder(name) && port::facts_of(name).kind != port::FileFacts::Kind::NOTHING;
    throw_os_error(there ? EACCES : ENOENT, name);
  }
  std::vector<std::string> words = launch.argv;
  words[0] = program->string();
  if (is_windows_script(words[0])) {
    launch.program = fs::path(env("SystemRoot")) / "System32" / "cmd.exe";
    launch.command_line = script_command_line(words);
  } else {
    launch.program = *program;
    launch.command_line = windows_command_line(words);
  }
}

/// `OsError` when it cannot be started.
port::Launch launch_of(const std::vector<std::string>& argv, const fs::path& cwd,
                       const std::optional<Environment>& env) {
  const auto cut_short = [](const std::string& text) { return text.find('\0') != std::string::npos; };
  const auto variable_cut_short = [&](const auto& variable) {
    return cut_short(variable.first + variable.second);
  };
  if (argv.empty() || argv[0].empty()) throw OsError("no program to start", EINVAL);
  if (std::any_of(argv.begin(), argv.end(), cut_short) ||
      (env && std::any_of(env->begin(), env->end(), variable_cut_short))) {
    throw OsError("an argument holds a NUL character: " + std::string(argv[0].c_str()), EINVAL);
  }
  port::Launch launch = {argv, {}, {}, cwd, env};
  if (ON_WINDOWS) name_program(launch);
  return launch;
}

}  // namespace

/// A child, our ends of its pipes and what came out of them. A thread of its own reads both outputs all the
/// time, so that the child never waits for us. It shares the object: should a killed child hang inside the
/// kernel, the thread stays behind with it.
struct RunningChild {
  /// `OsError` when the child cannot be started.
  static std::shared_ptr<RunningChild> start(const std::vector<std::string>& argv, const RunOptions& options,
                                             bool with_input, bool join_streams);
  RunningChild(const port::Launch& launch, bool with_input, bool join_streams)
      : family(launch, with_input, join_streams), input_open(with_input) {}

  /// False when the child did not take all of it; its input is closed then.
  bool write(std::string_view bytes, Deadline deadline);
  void close_input();
  /// True when the child has ended and all its output is here.
  bool wait_until(Deadline deadline);

  port::Family family;
  std::size_t backlog = 0;

  std::mutex input_mutex;
  bool input_open;

  std::mutex mutex;  // of all below
  std::condition_variable changed;
  std::string output, errors;
  std::size_t line_start = 0;  // lines before it were handed out
  std::size_t searched = 0;    // no LF between `line_start` and here
  std::optional<int> code;     // set at the very end
  bool flooded = false;

 private:
  void collect();
  void take_in(std::string& text, std::string_view bytes);
};

std::shared_ptr<RunningChild> RunningChild::start(const std::vector<std::string>& argv,
                                                  const RunOptions& options, bool with_input,
                                                  bool join_streams) {
  port::Launch launch = launch_of(argv, options.cwd, options.env);
  launch.ends_with_us = options.ends_with_us;
  auto child = std::make_shared<RunningChild>(launch, with_input, join_streams);
  child->backlog = options.backlog;
  try {
    start_thread("child output", [child] { child->collect(); });
  } catch (...) {
    child->family.kill();
    throw;
  }
  return child;
}

void RunningChild::collect() {
  const int status = family.collect([this](std::string_view bytes) { take_in(output, bytes); },
                                    [this](std::string_view bytes) { take_in(errors, bytes); }, LAST_OUTPUT);
  std::lock_guard lock(mutex);
  code = status;
  changed.notify_all();
}

void RunningChild::take_in(std::string& text, std::string_view bytes) {
  std::lock_guard lock(mutex);
  if (flooded) return;
  text += bytes;
  flooded = backlog > 0 && text.size() - (&text == &output ? line_start : 0) > backlog;
  if (flooded) family.kill();
  changed.notify_all();
}

bool RunningChild::write(std::string_view bytes, Deadline deadline) {
  std::lock_guard lock(input_mutex);
  if (input_open && !family.write(bytes, deadline)) {
    // A line that was cut off would spoil the next one.
    family.close_input();
    input_open = false;
  }
  return input_open;
}

void RunningChild::close_input() {
  std::lock_guard lock(input_mutex);
  family.close_input();
  input_open = false;
}

bool RunningChild::wait_until(Deadline deadline) {
  std::unique_lock lock(mutex);
  const auto ended = [this] { return code.has_value(); };
  if (deadline) return changed.wait_until(lock, *deadline, ended);
  changed.wait(lock, ended);
  return true;
}

std::string RunResult::text() const {
  return fold_newlines(decode_lossy(out)) + fold_newlines(decode_lossy(err));
}

RunResult run(const std::vector<std::string>& argv, const RunOptions& options) {
  RunResult result;
  const Deadline deadline = deadline_in(options.timeout);
  std::shared_ptr<RunningChild> child;
  try {
    child = RunningChild::start(argv, options, !options.input.empty(), false);
  } catch (const OsError& error) {
    result.error = error.message();
    return result;
  }

  child->write(options.input, deadline);
  child->close_input();
  if (child->wait_until(deadline)) {
    result.state = RunResult::State::RAN;
  } else {
    result.state = RunResult::State::TIMED_OUT;
    child->family.kill();
    child->wait_until(deadline_in(KILLED));
  }
  std::lock_guard lock(child->mutex);
  if (result.ran()) result.code = *child->code;
  result.out = std::move(child->output);
  result.err = std::move(child->errors);
  return result;
}

std::int64_t start_detached(const std::vector<std::string>& argv, const fs::path& cwd) {
  return port::start_detached(launch_of(argv, cwd, std::nullopt));
}

Child::Child(const std::vector<std::string>& argv, const RunOptions& options, bool join_streams)
    : running_(RunningChild::start(argv, options, true, join_streams)) {}

Child::~Child() {
  if (!wait(0)) end_tree();
}

std::int64_t Child::pid() const { return running_->family.pid(); }

bool Child::write_line(std::string_view line, double seconds) {
  std::string bytes(line);
  bytes += '\n';
  return running_->write(bytes, deadline_in(seconds));
}

void Child::close_input() { running_->close_input(); }

std::optional<std::string> Child::read_line() {
  RunningChild& child = *running_;
  std::unique_lock lock(child.mutex);
  while (true) {
    const std::size_t end = child.output.find('\n', child.searched);
    if (end == std::string::npos && !child.code) {
      child.searched = child.output.size();
      child.changed.wait(lock);
      continue;
    }
    if (child.line_start == child.output.size()) return std::nullopt;
    std::string line = child.output.substr(child.line_start, end - child.line_start);
    child.line_start = child.searched = end == std::string::npos ? child.output.size() : end + 1;
    // Forget what was handed out, but not at every line: that would move the rest each time.
    if (child.line_start > child.output.size() / 2) {
      child.output.erase(0, child.line_start);
      child.line_start = child.searched = 0;
    }
    return line;
  }
}

std::string Child::error_output() const {
  std::lock_guard lock(running_->mutex);
  return running_->errors;
}

bool Child::flooded() const {
  std::lock_guard lock(running_->mutex);
  return running_->flooded;
}

std::optional<int> Child::wait(double seconds) {
  if (!running_->wait_until(deadline_in(seconds))) return std::nullopt;
  return running_->code;
}

void Child::end_tree(double grace_seconds) {
  if (running_->family.ask_to_end()) running_->wait_until(deadline_in(grace_seconds));
  running_->family.kill();
  running_->wait_until(deadline_in(KILLED));
}

std::string env(const std::string& name) { return port::variable(name).value_or(""); }

bool env_flag(const std::string& name) {
  const std::string value = folded(env(name));
  return value == "1" || value == "true" || value == "yes";
}

Environment environment() { return port::variables(); }

void set_env(const std::string& name, const std::optional<std::string>& value) {
  port::set_variable(name, value);
}

std::int64_t own_pid() { return port::own_pid(); }

std::int64_t parent_pid() { return port::parent_pid(); }

std::string system_user() { return port::user_name(); }

void prepare_process() { port::prepare_process(); }

std::optional<fs::path> which(const std::string& name) {
  if (name.empty()) return std::nullopt;
  if (names_a_folder(name)) return program_at(name);
  const std::string path = port::variable("PATH").value_or(ON_WINDOWS ? "" : "/bin:/usr/bin");
  for (std::string_view folder : split(path, std::string_view(&PATH_SEPARATOR, 1))) {
    // On Windows an empty entry is no more than a slip, and people put folders with blanks into quotes.
    if (ON_WINDOWS && folder.empty()) continue;
    if (auto program =
            program_at(fs::path(ON_WINDOWS ? replace_all(folder, "\"", "") : std::string(folder)) / name))
      return program;
  }
  return std::nullopt;
}

fs::path own_program() { return port::own_program(); }

bool open_url(const std::string& url) { return port::open_on_desktop(url); }

bool open_path(const fs::path& path) {
  std::error_code ignored;
  return port::open_on_desktop(fs::absolute(path, ignored).string());
}

bool pid_alive(std::int64_t pid) {
  return pid > 0 && pid <= INT_MAX && port::is_alive(static_cast<int>(pid));
}

bool pid_is_from(std::int64_t pid, const fs::path& file) {
  constexpr double TOLERANCE = 2;
  const port::FileFacts facts = port::facts_of(file);
  if (!pid_alive(pid) || facts.kind == port::FileFacts::Kind::NOTHING) return false;
  const std::optional<double> started = port::start_time(static_cast<int>(pid));
  return !started || *started <= std::chrono::duration<double>(facts.written).count() + TOLERANCE;
}

}  // namespace tarnvel
