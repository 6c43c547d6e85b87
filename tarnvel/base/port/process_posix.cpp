#include <fcntl.h>
#include <pthread.h>
#include <pwd.h>
#include <signal.h>
#include <termios.h>
#include <unistd.h>
#ifdef __APPLE__
#include <mach-o/dyld.h>
#include <sys/proc.h>
#include <sys/sysctl.h>
#endif

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <mutex>
#include <shared_mutex>
#include <sstream>
#include <string_view>

#include "tarnvel/base/port/process.h"

extern char** environ;

namespace tarnvel::port {

namespace {

namespace fs = std::filesystem;

/// What the system's table says of a process.
struct ProcessRow {
  bool ended = false;
  double started = 0;
};

#ifdef __APPLE__

std::optional<ProcessRow> process_row(int pid) {
  int question[] = {CTL_KERN, KERN_PROC, KERN_PROC_PID, pid};
  kinfo_proc info = {};
  std::size_t size = sizeof info;
  if (sysctl(question, 4, &info, &size, nullptr, 0) != 0 || size == 0) return std::nullopt;
  const timeval started = info.kp_proc.p_starttime;
  return ProcessRow{info.kp_proc.p_stat == SZOMB,
                    static_cast<double>(started.tv_sec) + started.tv_usec / 1e6};
}

fs::path program_file() {
  std::uint32_t size = 0;
  _NSGetExecutablePath(nullptr, &size);
  std::string path(size, '\0');
  _NSGetExecutablePath(path.data(), &size);
  std::error_code ignored;
  return fs::weakly_canonical(path.c_str(), ignored);
}

#else

double seconds_on(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

/// Fields 3 and 22 of /proc/<pid>/stat.
std::optional<ProcessRow> process_row(int pid) {
  std::ifstream file("/proc/" + std::to_string(pid) + "/stat");
  std::string text;
  // Unlike an iterator this does not throw when the process vanishes meanwhile.
  std::getline(file, text, '\0');
  // The second field is the program's name in parentheses, which may hold anything.
  const std::size_t name_end = text.rfind(')');
  if (name_end == std::string::npos) return std::nullopt;
  std::istringstream fields(text.substr(name_end + 1));
  char state = '?';
  fields >> state;
  std::string skipped;
  for (int field = 4; field < 22; ++field) fields >> skipped;
  double ticks = 0;  // since the machine started
  fields >> ticks;
  const double age = seconds_on(CLOCK_BOOTTIME) - ticks / static_cast<double>(sysconf(_SC_CLK_TCK));
  return ProcessRow{state == 'Z' || state == 'X', seconds_on(CLOCK_REALTIME) - age};
}

fs::path program_file() {
  std::error_code ignored;
  std::string path = fs::read_symlink("/proc/self/exe", ignored).string();
  // So the system marks a program whose file was replaced by an update while it runs.
  constexpr std::string_view REPLACED = " (deleted)";
  if (path.ends_with(REPLACED) && !fs::exists(path, ignored)) path.resize(path.size() - REPLACED.size());
  return path;
}

#endif

std::string of_user(char* passwd::*field) {
  passwd entry{}, *user = nullptr;
  std::array<char, 4096> texts;
  getpwuid_r(geteuid(), &entry, texts.data(), texts.size(), &user);
  return user ? user->*field : "";
}

std::atomic<void (*)()> interrupt_handler;

/// Held by whoever reads a variable, and by whoever sets one alone. Never destroyed: threads may outlast the
/// program's end.
std::shared_mutex& variables_lock() {
  static std::shared_mutex& lock = *new std::shared_mutex;
  return lock;
}

}  // namespace

std::vector<std::string> arguments(int argc, char** argv) { return {argv + (argc > 0 ? 1 : 0), argv + argc}; }

std::optional<std::string> variable(const std::string& name) {
  const std::shared_lock lock(variables_lock());
  const char* value = getenv(name.c_str());
  return value ? std::optional<std::string>(value) : std::nullopt;
}

void set_variable(const std::string& name, const std::optional<std::string>& value) {
  const std::unique_lock lock(variables_lock());
  if (value) {
    setenv(name.c_str(), value->c_str(), 1);
  } else {
    unsetenv(name.c_str());
  }
}

std::map<std::string, std::string> variables() {
  const std::shared_lock lock(variables_lock());
  std::map<std::string, std::string> out;
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view text = *entry;
    const std::size_t equals = text.find('=');
    if (equals != std::string_view::npos) out.emplace(text.substr(0, equals), text.substr(equals + 1));
  }
  return out;
}

std::int64_t own_pid() { return getpid(); }

std::int64_t parent_pid() { return getppid(); }

fs::path own_program() { return program_file(); }

std::string user_name() { return of_user(&passwd::pw_name); }

fs::path user_home() { return of_user(&passwd::pw_dir); }

std::tm local_time(std::time_t time) {
  std::tm local{};
  localtime_r(&time, &local);
  return local;
}

bool is_alive(int pid) {
  if (kill(pid, 0) != 0) return errno == EPERM;
  const std::optional<ProcessRow> row = process_row(pid);
  // Without a row it is hidden from us, or was reaped just now.
  return row ? !row->ended : kill(pid, 0) == 0;
}

std::optional<double> start_time(int pid) {
  const std::optional<ProcessRow> row = process_row(pid);
  return row ? std::optional(row->started) : std::nullopt;
}

void prepare_process() {
  signal(SIGPIPE, SIG_IGN);
  // Ignored, it would hide how our children ended.
  signal(SIGCHLD, SIG_DFL);
  // A closed standard stream would lend its number to the first file we open.
  while (true) {
    const int lowest = open("/dev/null", O_RDWR);
    if (lowest > STDERR_FILENO) close(lowest);
    if (lowest < 0 || lowest > STDERR_FILENO) break;
  }
}

bool is_terminal(Stream stream) {
  return isatty(stream == Stream::INPUT    ? STDIN_FILENO
                : stream == Stream::OUTPUT ? STDOUT_FILENO
                                           : STDERR_FILENO);
}

HiddenTyping::HiddenTyping() {
  struct termios terminal = {};
  if (tcgetattr(STDIN_FILENO, &terminal) != 0) return;
  mode_ = terminal.c_lflag;
  terminal.c_lflag &= ~static_cast<tcflag_t>(ECHO);
  tcsetattr(STDIN_FILENO, TCSAFLUSH, &terminal);
}

HiddenTyping::~HiddenTyping() {
  struct termios terminal = {};
  if (!mode_ || tcgetattr(STDIN_FILENO, &terminal) != 0) return;
  terminal.c_lflag = static_cast<tcflag_t>(*mode_);
  tcsetattr(STDIN_FILENO, TCSANOW, &terminal);
}

void exit_now(int code) { _exit(code); }

void on_interrupt(void (*handler)()) {
  interrupt_handler = handler;
  struct sigaction action = {};
  action.sa_handler = [](int) { interrupt_handler.load()(); };
  action.sa_flags = SA_RESTART;
  for (const int number : {SIGINT, SIGTERM}) sigaction(number, &action, nullptr);
  // A closed terminal too, unless we were started to outlive it.
  if (signal(SIGHUP, SIG_IGN) != SIG_IGN) sigaction(SIGHUP, &action, nullptr);
}

void name_thread(const std::string& name) {
#ifdef __APPLE__
  pthread_setname_np(name.c_str());
#else
  pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
#endif
}

}  // namespace tarnvel::port
