#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <thread>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/port/child.h"
#include "tarnvel/base/port/descriptor.h"
#include "tarnvel/base/port/process.h"

namespace tarnvel::port {

namespace {

using Clock = std::chrono::steady_clock;

/// How often we look whether the child has ended, where nothing tells us.
constexpr int GLANCE_MS = 100;

/// Its input ends with us, however we end, and then it ends the family.
constexpr const char* WATCH = R"(read -r _; kill -s TERM -- "-$0"; sleep 3; kill -s KILL -- "-$0")";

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
pid_t spawn(const Launch& launch, int input, int output, int errors) {
  std::vector<std::string> environment;
  for (const auto& [name, value] : launch.env ? *launch.env : variables()) {
    environment.push_back(name + "=" + value);
  }

  // A session of its own is a process group of its own too, and has no terminal. What we ignore or block
  // (SIGPIPE) the child must not.
  short flags = POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF;

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&files, errors, STDERR_FILENO);
#ifdef POSIX_SPAWN_CLOEXEC_DEFAULT
  flags |= POSIX_SPAWN_CLOEXEC_DEFAULT;
#else
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
#endif
  if (!launch.cwd.empty()) posix_spawn_file_actions_addchdir_np(&files, launch.cwd.c_str());

  sigset_t none, all;
  sigemptyset(&none);
  sigfillset(&all);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, flags);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &all);

  pid_t pid = -1;
  const int failure = posix_spawnp(&pid, launch.argv[0].c_str(), &files, &attributes,
                                   pointers(launch.argv).data(), pointers(environment).data());
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  if (failure != 0) {
    std::error_code ignored;
    const bool lost = !launch.cwd.empty() && !std::filesystem::is_directory(launch.cwd, ignored);
    throw_os_error(failure, lost ? launch.cwd.string() : launch.argv[0]);
  }
  return pid;
}

/// Leaves the child as it is. `si_pid` is 0 while it runs.
siginfo_t end_of(pid_t pid, int flags) {
  siginfo_t info = {};
  while (waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | WNOWAIT | flags) != 0 && errno == EINTR) {
  }
  return info;
}

bool has_ended(pid_t pid) { return end_of(pid, WNOHANG).si_pid != 0; }

/// Becomes readable when the child ends; not every system has one.
Descriptor end_signal_of([[maybe_unused]] pid_t pid) {
#ifdef __linux__
  return Descriptor(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
#else
  return {};
#endif
}

void read_into(const Family::Sink& sink, Descriptor& pipe) {
  std::array<char, 65536> buffer;
  const ssize_t got = read(pipe.get(), buffer.data(), buffer.size());
  if (got > 0) {
    sink({buffer.data(), static_cast<std::size_t>(got)});
  } else if (got == 0 || errno != EINTR) {
    pipe.close();
  }
}

}  // namespace

struct Family::State {
  pid_t pid = 0;
  Descriptor input, output, errors;
  std::unique_ptr<Family> watcher = {};
};

Family::Family(const Launch& launch, bool with_input, bool join_streams) : state_(std::make_unique<State>()) {
  // Writing to a child that has ended is no reason to die.
  signal(SIGPIPE, SIG_IGN);

  Pipe in = with_input ? make_pipe() : Pipe{open_null(), Descriptor()};
  Pipe out = make_pipe();
  Pipe err = join_streams ? Pipe() : make_pipe();
  const Descriptor& errors_to = join_streams ? out.write_end : err.write_end;
  if (with_input) make_non_blocking(in.write_end.get());

  *state_ = {spawn(launch, in.read_end.get(), out.write_end.get(), errors_to.get()), std::move(in.write_end),
             std::move(out.read_end), std::move(err.read_end)};
  if (!launch.ends_with_us) return;
  try {
    Launch watcher;
    watcher.argv = {"/bin/sh", "-c", WATCH, std::to_string(state_->pid)};
    state_->watcher = std::make_unique<Family>(watcher, true, true);
  } catch (...) {
    kill();
    waitpid(state_->pid, nullptr, 0);
    throw;
  }
}

/// The child is only reaped here: until then its id cannot become another's, and may be signalled.
Family::~Family() {
  if (state_->watcher) state_->watcher->kill();
  waitpid(state_->pid, nullptr, 0);
}

std::int64_t Family::pid() const { return state_->pid; }

bool Family::write(std::string_view bytes, Deadline deadline) {
  while (!bytes.empty()) {
    const ssize_t written = ::write(state_->input.get(), bytes.data(), bytes.size());
    if (written > 0) {
      bytes.remove_prefix(static_cast<std::size_t>(written));
    } else if (errno == EAGAIN && poll_timeout(deadline) != 0 && !has_ended(state_->pid)) {
      // Not for longer: what an ended child leaves behind may hold its input open without ever reading it.
      pollfd room = {state_->input.get(), POLLOUT, 0};
      poll(&room, 1, deadline ? std::min(poll_timeout(deadline), GLANCE_MS) : GLANCE_MS);
    } else if (errno != EINTR) {
      return false;
    }
  }
  return true;
}

void Family::close_input() { state_->input.close(); }

int Family::collect(const Sink& output, const Sink& errors, std::chrono::milliseconds last_output) {
  State& state = *state_;
  const Descriptor end_signal = end_signal_of(state.pid);
  Deadline last_call;
  while (state.output || state.errors) {
    if (!last_call && has_ended(state.pid)) last_call = Clock::now() + last_output;
    if (last_call && Clock::now() >= *last_call) break;
    std::array<pollfd, 3> watched = {pollfd{state.output.get(), POLLIN, 0},
                                     pollfd{state.errors.get(), POLLIN, 0},
                                     pollfd{last_call ? -1 : end_signal.get(), POLLIN, 0}};
    const int glance = end_signal ? -1 : GLANCE_MS;
    poll(watched.data(), watched.size(), last_call ? poll_timeout(last_call) : glance);
    if (watched[0].revents) read_into(output, state.output);
    if (watched[1].revents) read_into(errors, state.errors);
  }
  const siginfo_t end = end_of(state.pid, 0);
  return end.si_code == CLD_EXITED ? end.si_status : 128 + end.si_status;
}

bool Family::ask_to_end() {
  ::kill(-state_->pid, SIGTERM);
  return true;
}

void Family::kill() { ::kill(-state_->pid, SIGKILL); }

std::int64_t start_detached(const Launch& launch) {
  const Descriptor null = open_null();
  const pid_t pid = spawn(launch, null.get(), null.get(), null.get());
  try {
    std::thread([pid] { waitpid(pid, nullptr, 0); }).detach();
  } catch (const std::system_error&) {
    // It runs all the same, and is reaped when we end.
  }
  return pid;
}

bool open_on_desktop(const std::string& what) {
  Launch launch;
#ifdef __APPLE__
  launch.argv = {"open", what};
#else
  launch.argv = {"xdg-open", what};
#endif
  try {
    start_detached(launch);
    return true;
  } catch (const OsError&) {
    return false;
  }
}

}  // namespace tarnvel::port
