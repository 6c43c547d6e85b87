#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/deadline.h"

/// The system's calls for child processes.
namespace tarnvel::port {

struct Launch {
  /// Where programs get their words one by one, and the system looks for the first.
  std::vector<std::string> argv;
  /// Where they get one line, and the file has to be named.
  std::filesystem::path program;
  std::string command_line;

  std::filesystem::path cwd;                              // empty: ours
  std::optional<std::map<std::string, std::string>> env;  // nothing: ours
  bool ends_with_us = false;                              // the family, also when we are killed
};

/// A child with pipes to us and nothing else of ours, without a terminal, at the head of a family of its own.
/// Its id is not given to another process while the object lives.
class Family {
 public:
  /// `OsError` when it cannot be started. Without a pipe for it, its input is empty.
  Family(const Launch& launch, bool with_input, bool join_streams);
  ~Family();

  std::int64_t pid() const;

  /// False when the child has not taken all by then, has ended or does not read any more. One thread at a
  /// time, as for `close_input`.
  bool write(std::string_view bytes, Deadline deadline);
  void close_input();

  using Sink = std::function<void(std::string_view)>;
  /// Hands on what comes out until both pipes are closed, but no longer than `last_output` after the child's
  /// own end, and waits for that. Its exit status. Once.
  int collect(const Sink& output, const Sink& errors, std::chrono::milliseconds last_output);

  /// False where the system has no polite way.
  bool ask_to_end();
  void kill();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

/// Starts a program without any tie to us; its id. `OsError` when it cannot be started.
std::int64_t start_detached(const Launch& launch);

/// Hands an address or a whole path to the desktop. False when nothing could be started.
bool open_on_desktop(const std::string& what);

}  // namespace tarnvel::port
