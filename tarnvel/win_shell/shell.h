#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "tarnvel/base/http.h"
#include "tarnvel/machine.h"
#include "tarnvel/win_shell/window_library.h"

namespace tarnvel::win_shell {

inline constexpr char CLOUD_TITLE[] = "Dovrask";

/// Owns the windows of the shell process: at most one for the status page, one for each account, and the
/// picker. Must outlive their pages. What the library throws when it makes a window passes.
class Shell {
 public:
  Shell(WindowLibrary& library, std::string status_url, std::vector<runner::Pairing> pairings);

  const std::string& token() const { return token_; }

  /// Runs a command, and gives the word that tells what it did; "" for nothing. Any thread.
  std::string handle(const Value& command);
  /// Shows the account at this position (negative: from the end), in the picker's window when that is still
  /// unused. Ignores what is no position. Any thread.
  void pick(const Value& index);

  // For the start, while nothing else can call. The first two give "opened" or "focused".
  std::string open_status(std::string_view query = "");
  std::string open_cloud(const std::string& url);
  void open_picker();

 private:
  using WindowPtr = std::shared_ptr<Window>;

  WindowPtr _window(const WindowSpec& spec);
  /// False when the window is not open.
  bool _focus(const WindowPtr& window);
  void close_all();
  /// Its entry, which is made when there is none.
  WindowPtr& cloud_window(const std::string& url);

  WindowLibrary& library_;
  const std::string status_url_;
  const std::vector<runner::Pairing> pairings_;
  const std::string token_;

  std::mutex lock_;  // of the windows below, which stay here when the user closes them
  WindowPtr status_win_, picker_win_;
  std::vector<std::pair<std::string, WindowPtr>> cloud_wins_;  // by address, the earliest first
};

std::string _picker_html(const std::vector<runner::Pairing>& pairings);

/// Answers a request for a command.
void serve_commands(Shell& shell, HttpExchange& request);

}  // namespace tarnvel::win_shell
