#include "tarnvel/base/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <mutex>
#include <sstream>

#include "tarnvel/base/deadline.h"
#include "tarnvel/base/descriptor.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"

namespace tarnvel {

namespace {

using Clock = std::chrono::steady_clock;

/// How long output is still read once the child itself has ended: a helper that it left behind may hold
/// the pipes for ever.
constexpr auto LAST_OUTPUT = std::chrono::milliseconds(500);
/// How long a killed child may take to vanish; one that hangs inside the kernel never does.
constexpr double KILLED = 2;

void make_non_blocking(const Descriptor& end) { fcntl(end.get(), F_SETFL, O_NONBLOCK); }

Descriptor open_null() {
  Descriptor null(open("/dev/null", O_RDWR | O_CLOEXEC));
  if (!null) throw_os_error(errno, "/dev/null");
  return null;
}

std::vector<char*> pointers(const std::vector<std::string>& texts) {
  std::vector<char*> out;
  out.reserve(texts.size() + 1);
  for (const std::string& text : texts) out.push_back(const_cast<char*>(text.c_str()));
  out.push_back(nullptr);
  return out;
}

/// Starts the program with these three files and no others. `OsError` when it cannot be started.
pid_t spawn(const std::vector<std::string>& argv, const fs::path& cwd, const std::optional<Environment>& env,
            int input, int output, int errors) {
  std::vector<std::string> variables;
  if (env) {
    for (const auto& [name, value] : *env) variables.push_back(name + "=" + value);
  }
  const auto cut_short = [](const std::string& text) { return text.find('\0') != std::string::npos; };
  if (argv.empty() || argv[0].empty()) throw OsError("no program to start", EINVAL);
  if (std::any_of(argv.begin(), argv.end(), cut_short) ||
      std::any_of(variables.begin(), variables.end(), cut_short)) {
    throw OsError("an argument holds a NUL character: " + std::string(argv[0].c_str()), EINVAL);
  }

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&files, errors, STDERR_FILENO);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  if (!cwd.empty()) posix_spawn_file_actions_addchdir_np(&files, cwd.c_str());

  // A session of its own is a process group of its own too, and has no terminal. What we ignore or block
  // (SIGPIPE) the child must not.
  sigset_t none, all;
  sigemptyset(&none);
  sigfillset(&all);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &all);

  pid_t pid = -1;
  const int failure = posix_spawnp(&pid, argv[0].c_str(), &files, &attributes, pointers(argv).data(),
                                   env ? pointers(variables).data() : environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  if (failure != 0) {
    std::error_code ignored;
    const bool lost = !cwd.empty() && !fs::is_directory(cwd, ignored);
    throw_os_error(failure, lost ? cwd.string() : argv[0]);
  }
  return pid;
}

/// The program's state and start time, fields 3 and 22 of /proc/<pid>/stat.
struct ProcessRow {
  char state = '?';
  unsigned long long start_ticks = 0;  // since the machine started
};

std::optional<ProcessRow> process_row(std::int64_t pid) {
  std::ifstream file("/proc/" + std::to_string(pid) + "/stat");
  std::string text(std::istreambuf_iterator<char>(file), {});
  // The second field is the program's name in parentheses, which may hold anything.
  const std::size_t name_end = text.rfind(')');
  if (name_end == std::string::npos) return std::nullopt;
  std::istringstream fields(text.substr(name_end + 1));
  ProcessRow row;
  fields >> row.state;
  std::string skipped;
  for (int field = 4; field < 22; ++field) fields >> skipped;
  fields >> row.start_ticks;
  return row;
}

bool start_opener(const std::string& what) {
  try {
    start_detached({"xdg-open", what});
    return true;
  } catch (const OsError&) {
    return false;
  }
}

}  // namespace

/// A child, our ends of its pipes and what came out of them. A thread of its own reads both outputs all the
/// time, so that the child never waits for us. It shares the object: should a killed child hang inside the
/// kernel, the thread stays behind with it.
struct RunningChild {
  /// `OsError` when the child cannot be started.
  static std::shared_ptr<RunningChild> start(const std::vector<std::string>& argv, const RunOptions& options,
                                             bool with_input, bool join_streams);
  RunningChild() = default;
  RunningChild(const RunningChild&) = delete;
  RunningChild& operator=(const RunningChild&) = delete;
  /// The child is only reaped here: until then its id cannot become another's, and may be signalled.
  ~RunningChild() {
    if (pid > 0) waitpid(pid, nullptr, 0);
  }

  /// False when the child did not take all of it; its input is closed then.
  bool write(std::string_view bytes, Deadline deadline);
  void close_input();
  /// True when the child has ended and all its output is here.
  bool wait_until(Deadline deadline);
  void signal_group(int signal) const { kill(-pid, signal); }

  pid_t pid = 0;

  std::mutex input_mutex;
  Descriptor input;

  std::mutex mutex;  // of all below
  std::condition_variable changed;
  std::string output, errors;
  std::size_t line_start = 0;  // lines before it were handed out
  std::size_t searched = 0;    // no LF between `line_start` and here
  std::optional<int> code;     // set at the very end

 private:
  void collect();
  void read_into(std::string& text, Descriptor& pipe);

  Descriptor output_pipe, error_pipe;  // of the collecting thread alone
};

std::shared_ptr<RunningChild> RunningChild::start(const std::vector<std::string>& argv,
                                                  const RunOptions& options, bool with_input,
                                                  bool join_streams) {
  // Writing to a child that has ended is no reason to die.
  signal(SIGPIPE, SIG_IGN);

  Pipe in = with_input ? make_pipe() : Pipe{open_null(), Descriptor()};
  Pipe out = make_pipe();
  Pipe err = join_streams ? Pipe() : make_pipe();
  const Descriptor& errors_to = join_streams ? out.write_end : err.write_end;
  if (with_input) make_non_blocking(in.write_end);

  auto child = std::make_shared<RunningChild>();
  child->pid = spawn(argv, options.cwd, options.env, in.read_end.get(), out.write_end.get(), errors_to.get());
  child->input = std::move(in.write_end);
  child->output_pipe = std::move(out.read_end);
  child->error_pipe = std::move(err.read_end);
  try {
    start_thread("child output", [child] { child->collect(); });
  } catch (...) {
    child->signal_group(SIGKILL);
    throw;
  }
  return child;
}

void RunningChild::collect() {
  const auto has_ended = [this](int flags) {
    siginfo_t info = {};
    while (waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | WNOWAIT | flags) != 0 && errno == EINTR) {
    }
    return info;
  };

  // Becomes readable when the child ends. Where the system has none, we look ourselves.
  const Descriptor end_signal(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
  constexpr int GLANCE_MS = 100;
  Deadline last_call;
  while (output_pipe || error_pipe) {
    if (!last_call && has_ended(WNOHANG).si_pid != 0) last_call = Clock::now() + LAST_OUTPUT;
    if (last_call && Clock::now() >= *last_call) break;
    std::array<pollfd, 3> watched = {pollfd{output_pipe.get(), POLLIN, 0},
                                     pollfd{error_pipe.get(), POLLIN, 0},
                                     pollfd{last_call ? -1 : end_signal.get(), POLLIN, 0}};
    const int glance = end_signal ? -1 : GLANCE_MS;
    poll(watched.data(), watched.size(), last_call ? poll_timeout(last_call) : glance);
    if (watched[0].revents) read_into(output, output_pipe);
    if (watched[1].revents) read_into(errors, error_pipe);
  }

  const siginfo_t end = has_ended(0);
  std::lock_guard lock(mutex);
  code = end.si_code == CLD_EXITED ? end.si_status : 128 + end.si_status;
  changed.notify_all();
}

void RunningChild::read_into(std::string& text, Descriptor& pipe) {
  std::array<char, 65536> buffer;
  const ssize_t got = read(pipe.get(), buffer.data(), buffer.size());
  if (got > 0) {
    std::lock_guard lock(mutex);
    text.append(buffer.data(), static_cast<std::size_t>(got));
    changed.notify_all();
  } else if (got == 0 || errno != EINTR) {
    pipe.close();
  }
}

bool RunningChild::write(std::string_view bytes, Deadline deadline) {
  constexpr auto GLANCE = std::chrono::milliseconds(100);
  std::lock_guard input_lock(input_mutex);
  while (input && !bytes.empty()) {
    const ssize_t written = ::write(input.get(), bytes.data(), bytes.size());
    if (written > 0) {
      bytes.remove_prefix(static_cast<std::size_t>(written));
    } else if (errno == EAGAIN && !(deadline && Clock::now() >= *deadline) && !wait_until(Clock::now())) {
      // Not for longer: what an ended child leaves behind may hold its input open without ever reading it.
      const Clock::time_point glance = Clock::now() + GLANCE;
      pollfd room = {input.get(), POLLOUT, 0};
      poll(&room, 1, poll_timeout(deadline ? std::min(*deadline, glance) : glance));
    } else if (errno != EINTR) {
      // A line that was cut off would spoil the next one.
      input.close();
    }
  }
  return static_cast<bool>(input);
}

void RunningChild::close_input() {
  std::lock_guard lock(input_mutex);
  input.close();
}

bool RunningChild::wait_until(Deadline deadline) {
  std::unique_lock lock(mutex);
  const auto ended = [this] { return code.has_value(); };
  if (deadline) return changed.wait_until(lock, *deadline, ended);
  changed.wait(lock, ended);
  return true;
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
    child->signal_group(SIGKILL);
    child->wait_until(deadline_in(KILLED));
  }
  std::lock_guard lock(child->mutex);
  if (result.ran()) result.code = *child->code;
  result.out = std::move(child->output);
  result.err = std::move(child->errors);
  return result;
}

void start_detached(const std::vector<std::string>& argv, const fs::path& cwd) {
  const Descriptor null = open_null();
  const pid_t pid = spawn(argv, cwd, std::nullopt, null.get(), null.get(), null.get());
  start_thread("reaper", [pid] { waitpid(pid, nullptr, 0); });
}

Child::Child(const std::vector<std::string>& argv, const RunOptions& options, bool join_streams)
    : running_(RunningChild::start(argv, options, true, join_streams)) {}

Child::~Child() {
  if (!wait(0)) end_tree();
}

std::int64_t Child::pid() const { return running_->pid; }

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

std::optional<int> Child::wait(double seconds) {
  if (!running_->wait_until(deadline_in(seconds))) return std::nullopt;
  return running_->code;
}

void Child::end_tree(double grace_seconds) {
  running_->signal_group(SIGTERM);
  running_->wait_until(deadline_in(grace_seconds));
  running_->signal_group(SIGKILL);
  running_->wait_until(deadline_in(KILLED));
}

std::string env(const std::string& name) {
  const char* value = getenv(name.c_str());
  return value ? value : "";
}

bool env_flag(const std::string& name) {
  const std::string value = folded(env(name));
  return value == "1" || value == "true" || value == "yes";
}

Environment environment() {
  Environment out;
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view text = *entry;
    const std::size_t equals = text.find('=');
    if (equals != std::string_view::npos) out.emplace(text.substr(0, equals), text.substr(equals + 1));
  }
  return out;
}

std::optional<fs::path> which(const std::string& name) {
  const auto runnable = [](const fs::path& file) {
    struct stat info;
    return stat(file.c_str(), &info) == 0 && S_ISREG(info.st_mode) && access(file.c_str(), X_OK) == 0;
  };
  std::error_code ignored;
  if (name.empty()) return std::nullopt;
  if (name.find('/') != std::string::npos) {
    return runnable(name) ? std::optional(fs::absolute(name, ignored)) : std::nullopt;
  }
  const char* path = getenv("PATH");
  std::istringstream folders(path ? path : "/bin:/usr/bin");
  for (std::string folder; std::getline(folders, folder, ':');) {
    const fs::path file = fs::absolute(fs::path(folder) / name, ignored);
    if (runnable(file)) return file;
  }
  return std::nullopt;
}

fs::path own_program() {
  std::error_code ignored;
  std::string path = fs::read_symlink("/proc/self/exe", ignored).string();
  // So the system marks a program whose file was replaced by an update while it runs.
  constexpr std::string_view REPLACED = " (deleted)";
  if (path.ends_with(REPLACED) && !fs::exists(path, ignored)) path.resize(path.size() - REPLACED.size());
  return path;
}

bool open_url(const std::string& url) { return start_opener(url); }

bool open_path(const fs::path& path) {
  std::error_code ignored;
  return start_opener(fs::absolute(path, ignored).string());
}

bool pid_alive(std::int64_t pid) {
  if (pid <= 0 || pid > INT_MAX) return false;
  if (kill(static_cast<pid_t>(pid), 0) != 0) return errno == EPERM;
  const std::optional<ProcessRow> row = process_row(pid);
  return !row || (row->state != 'Z' && row->state != 'X');
}

bool pid_is_from(std::int64_t pid, const fs::path& file) {
  constexpr double TOLERANCE = 2;
  struct stat written;
  if (!pid_alive(pid) || stat(file.c_str(), &written) != 0) return false;
  const std::optional<ProcessRow> row = process_row(pid);
  if (!row) return true;

  const auto seconds = [](const timespec& time) {
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
  };
  timespec now, since_boot;
  clock_gettime(CLOCK_REALTIME, &now);
  clock_gettime(CLOCK_BOOTTIME, &since_boot);
  const double ticks_a_second = static_cast<double>(sysconf(_SC_CLK_TCK));
  const double age = seconds(since_boot) - static_cast<double>(row->start_ticks) / ticks_a_second;
  return seconds(now) - age <= seconds(written.st_mtim) + TOLERANCE;
}

}  // namespace tarnvel
