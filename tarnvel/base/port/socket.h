#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/deadline.h"

/// The system's calls for TCP.
namespace tarnvel::port {

/// Ends the waiting of those who watch it, for good. Any thread may raise it.
class StopSignal {
 public:
  /// `OsError` when the system has no room for one.
  StopSignal();
  ~StopSignal();
  StopSignal(const StopSignal&) = delete;
  StopSignal& operator=(const StopSignal&) = delete;

  void raise();

 private:
  friend class Socket;
  std::intptr_t watched_, sender_;
};

/// A socket that never blocks and that no child inherits, closed with the object.
class Socket {
 public:
  Socket() = default;
  ~Socket() { close(); }
  Socket(Socket&& other) noexcept : handle_(std::exchange(other.handle_, -1)) {}
  Socket& operator=(Socket&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }

  /// On 127.0.0.1, port 0 a free one. `OsError` when it is taken.
  static Socket listen(int port);
  /// To the first of the host's addresses that answers within `seconds`; else an `OsError` that names the
  /// host.
  static Socket connect(const std::string& host, const std::string& port, double seconds);
  /// No socket when it fails.
  Socket accept() const;
  void close();

  explicit operator bool() const { return handle_ != -1; }
  std::intptr_t handle() const { return handle_; }
  int port() const;

  enum class For { READING, WRITING };
  /// False when it is late, or when `stop` was raised.
  bool wait(For purpose, const Deadline& deadline, const StopSignal* stop = nullptr) const;
  /// The number of bytes, 0 at the end of the stream, or -1.
  int receive(char* buffer, std::size_t size) const;
  int send(std::string_view bytes) const;
  void end_output() const;

  /// Whether the other end of a loopback connection belongs to a known user other than ours and the system's
  /// own, or to nobody any more.
  bool has_foreign_peer() const;

 private:
  explicit Socket(std::intptr_t handle) : handle_(handle) {}

  std::intptr_t handle_ = -1;
};

/// The same for a connection that another process of ours has taken, by the ports of its two ends on
/// 127.0.0.1.
bool is_foreign(int from_port, int to_port);

/// Why the last call on a socket failed on this thread, as an `errno` value: EAGAIN when it would have to
/// wait.
int socket_error();
void clear_socket_error();

/// In DER, those that the system trusts and keeps where OpenSSL does not look.
std::vector<std::string> root_certificates();

}  // namespace tarnvel::port
