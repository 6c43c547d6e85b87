#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "tarnvel/base/errors.h"

/// What the sources of this folder that end in _posix.cpp share.
namespace tarnvel::port {

/// An open file, pipe or socket, closed with the object.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int fd) : fd_(fd) {}
  ~Descriptor() { close(); }
  Descriptor(Descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    if (this != &other) {
      close();
      fd_ = std::exchange(other.fd_, -1);
    }
    return *this;
  }

  int get() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }
  int release() { return std::exchange(fd_, -1); }
  void close() {
    if (fd_ >= 0) ::close(std::exchange(fd_, -1));
  }

 private:
  int fd_ = -1;
};

/// For systems that cannot say so when they make a descriptor. Our children inherit none in any case.
inline void close_on_exec(int fd) { fcntl(fd, F_SETFD, FD_CLOEXEC); }
inline void make_non_blocking(int fd) { fcntl(fd, F_SETFL, O_NONBLOCK); }

struct Pipe {
  Descriptor read_end, write_end;
};

/// Closed in children, so that none of them keeps it open by chance. `OsError` when there is none to be had.
inline Pipe make_pipe() {
  int ends[2];
#ifdef __linux__
  if (pipe2(ends, O_CLOEXEC) != 0) throw_os_error(errno, "pipe");
#else
  if (pipe(ends) != 0) throw_os_error(errno, "pipe");
  for (int end : ends) close_on_exec(end);
#endif
  return {Descriptor(ends[0]), Descriptor(ends[1])};
}

}  // namespace tarnvel::port
