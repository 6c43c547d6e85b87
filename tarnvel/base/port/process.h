#pragma once

#include <cstdint>
#include <ctime>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

/// The system's calls about this process and its neighbours.
namespace tarnvel::port {

/// The words that `main` was called with, in UTF-8, without the program's name.
std::vector<std::string> arguments(int argc, char** argv);

std::optional<std::string> variable(const std::string& name);
void set_variable(const std::string& name, const std::optional<std::string>& value);
/// Where the letter case of names does not count, they come in capitals.
std::map<std::string, std::string> variables();

std::int64_t own_pid();
std::int64_t parent_pid();
std::filesystem::path own_program();
/// From the system's user database; empty when it does not know us.
std::string user_name();
std::filesystem::path user_home();

/// In the time zone of this process.
std::tm local_time(std::time_t time);

/// Not for one that has ended and only waits to be asked how; true when the system denies access.
bool is_alive(int pid);
/// In seconds since 1970; nothing when the system does not tell.
std::optional<double> start_time(int pid);

/// Signals as the program expects them; standard streams that are open and carry UTF-8 bytes as they are.
void prepare_process();
enum class Stream { INPUT, OUTPUT, ERRORS };
bool is_terminal(Stream stream);
/// While it lives, the terminal on standard input does not show what is typed.
class HiddenTyping {
 public:
  HiddenTyping();
  ~HiddenTyping();
  HiddenTyping(const HiddenTyping&) = delete;
  HiddenTyping& operator=(const HiddenTyping&) = delete;

  bool on_terminal() const { return mode_.has_value(); }

 private:
  std::optional<unsigned long> mode_;  // the system's, as it was
};
/// Ends the process; nothing is flushed or destroyed. May be called from `on_interrupt`'s handler.
[[noreturn]] void exit_now(int code);

/// From now on Ctrl-C and the system's request to end call `handler`, which may do what a signal handler may.
void on_interrupt(void (*handler)());
/// For debuggers and process lists.
void name_thread(const std::string& name);

}  // namespace tarnvel::port
