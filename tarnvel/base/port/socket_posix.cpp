#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>
#ifdef __APPLE__
#include <libproc.h>
#include <sys/proc_info.h>
#else
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#endif

#include <array>
#include <cerrno>
#include <cstdio>
#include <fstream>
#include <memory>
#include <optional>
#include <sstream>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/port/descriptor.h"
#include "tarnvel/base/port/socket.h"

namespace tarnvel::port {

namespace {

constexpr std::size_t MOST_AT_ONCE = 1 << 20;

int fd(std::intptr_t handle) { return static_cast<int>(handle); }

#ifdef __linux__

int new_socket(int family) { return socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0); }
int next_connection(int listener) {
  return accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
}

#else

int prepared(int socket) {
  if (socket >= 0) {
    close_on_exec(socket);
    make_non_blocking(socket);
  }
  return socket;
}

int new_socket(int family) { return prepared(socket(family, SOCK_STREAM, 0)); }
int next_connection(int listener) { return prepared(accept(listener, nullptr, nullptr)); }

#endif

sockaddr_in loopback(int port) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

/// Of our end, or of the other one; all zeros when there is none any more.
sockaddr_in address_of(int socket, decltype(getsockname)* end) {
  sockaddr_in address = {};
  socklen_t size = sizeof address;
  end(socket, reinterpret_cast<sockaddr*>(&address), &size);
  return address;
}

#ifdef __APPLE__

/// The items of a call that fills a buffer, and tells without one how large that has to be.
template <typename Item, typename Call>
std::vector<Item> items_from(const Call& call) {
  constexpr std::size_t NEWCOMERS = 64;
  const auto count = [](int bytes) { return static_cast<std::size_t>(std::max(bytes, 0)) / sizeof(Item); };
  std::vector<Item> items(count(call(nullptr, 0)) + NEWCOMERS);
  items.resize(count(call(items.data(), static_cast<int>(items.size() * sizeof(Item)))));
  return items;
}

}  // namespace

/// The system shows the sockets of one's own processes only: what is not among them is foreign.
bool is_foreign(int from_port, int to_port) {
  const auto own_processes = [](void* list, int size) {
    return proc_listpids(PROC_UID_ONLY, getuid(), list, size);
  };
  for (const pid_t pid : items_from<pid_t>(own_processes)) {
    const auto open_files = [pid](void* list, int size) {
      return proc_pidinfo(pid, PROC_PIDLISTFDS, 0, list, size);
    };
    for (const proc_fdinfo& file : items_from<proc_fdinfo>(open_files)) {
      socket_fdinfo info;
      if (file.proc_fdtype != PROX_FDTYPE_SOCKET ||
          proc_pidfdinfo(pid, file.proc_fd, PROC_PIDFDSOCKETINFO, &info, sizeof info) <= 0 ||
          info.psi.soi_kind != SOCKINFO_TCP) {
        continue;
      }
      const in_sockinfo& ends = info.psi.soi_proto.pri_tcp.tcpsi_ini;
      if (ntohs(ends.insi_lport) == from_port && ntohs(ends.insi_fport) == to_port) return false;
    }
  }
  return true;
}

#else

struct Holder {
  unsigned long user = 0, inode = 0;
};

/// One question to the kernel, however many sockets there are; not every kernel takes it.
std::optional<Holder> ask_for_holder(int from_port, int to_port) {
  struct {
    nlmsghdr header;
    inet_diag_req_v2 body;
  } question = {};
  question.header.nlmsg_len = sizeof question;
  question.header.nlmsg_type = SOCK_DIAG_BY_FAMILY;
  question.header.nlmsg_flags = NLM_F_REQUEST;
  question.body.sdiag_family = AF_INET;
  question.body.sdiag_protocol = IPPROTO_TCP;
  inet_diag_sockid& id = question.body.id;
  id.idiag_sport = loopback(from_port).sin_port;
  id.idiag_dport = loopback(to_port).sin_port;
  id.idiag_src[0] = id.idiag_dst[0] = htonl(INADDR_LOOPBACK);
  id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;

  struct {
    nlmsghdr header;
    inet_diag_msg body;
  } answer = {};
  const Descriptor kernel(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  if (!kernel || send(kernel.get(), &question, sizeof question, 0) < 0 ||
      recv(kernel.get(), &answer, sizeof answer, MSG_DONTWAIT) != sizeof answer ||
      answer.header.nlmsg_type != SOCK_DIAG_BY_FAMILY || answer.body.id.idiag_dport != id.idiag_dport) {
    return std::nullopt;
  }
  return Holder{answer.body.idiag_uid, answer.body.idiag_inode};
}

/// Takes milliseconds, and more with every connection that has ended lately.
std::optional<Holder> holder_in_tables(int from_port, int to_port) {
  const auto entry = [](int port) {
    std::array<char, 16> text;
    const unsigned address = loopback(port).sin_addr.s_addr;  // printed as this machine orders its bytes
    snprintf(text.data(), text.size(), "%08X:%04X", address, static_cast<unsigned>(port));
    return std::string(text.data());
  };
  const std::string local = entry(from_port), remote = entry(to_port);
  // An IPv6 socket reaches us as ::ffff:127.0.0.1.
  for (const char* file : {"/proc/net/tcp", "/proc/net/tcp6"}) {
    std::ifstream table(file);
    for (std::string line; std::getline(table, line);) {
      std::istringstream fields(line);
      std::string number, from, to, state, queues, timer, retransmits, timeout;
      fields >> number >> from >> to;
      if (!from.ends_with(local) || !to.ends_with(remote)) continue;
      Holder holder;
      fields >> state >> queues >> timer >> retransmits >> holder.user >> timeout >> holder.inode;
      return holder;
    }
  }
  return std::nullopt;
}

}  // namespace

bool is_foreign(int from_port, int to_port) {
  std::optional<Holder> holder = ask_for_holder(from_port, to_port);
  if (!holder) holder = holder_in_tables(from_port, to_port);
  // A socket that nobody holds any more is shown as root's.
  return holder && (holder->inode == 0 || (holder->user != 0 && holder->user != getuid()));
}

#endif

namespace {

/// Returns 0, or the error.
int connect_to(const Socket& socket, const addrinfo& address, double seconds) {
  if (!socket) return errno;
  if (connect(fd(socket.handle()), address.ai_addr, address.ai_addrlen) == 0) return 0;
  if (errno != EINPROGRESS) return errno;
  if (!socket.wait(Socket::For::WRITING, deadline_in(seconds))) return ETIMEDOUT;
  int error = 0;
  socklen_t size = sizeof error;
  return getsockopt(fd(socket.handle()), SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

}  // namespace

StopSignal::StopSignal() {
  Pipe pipe = make_pipe();
  make_non_blocking(pipe.write_end.get());
  watched_ = pipe.read_end.release();
  sender_ = pipe.write_end.release();
}

StopSignal::~StopSignal() {
  close(fd(watched_));
  close(fd(sender_));
}

/// Nobody ever reads the byte.
void StopSignal::raise() { [[maybe_unused]] const ssize_t written = write(fd(sender_), "", 1); }

Socket Socket::listen(int port) {
  Socket listener(new_socket(AF_INET));
  const sockaddr_in address = loopback(port);
  // A port that was in use a minute ago may be taken again.
  const int on = 1;
  setsockopt(fd(listener.handle_), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (bind(fd(listener.handle_), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      ::listen(fd(listener.handle_), SOMAXCONN) != 0) {
    throw_os_error(errno, "127.0.0.1:" + std::to_string(port));
  }
  return listener;
}

Socket Socket::connect(const std::string& host, const std::string& port, double seconds) {
  // OpenSSL writes without the flag that `send` takes against this signal.
  signal(SIGPIPE, SIG_IGN);

  addrinfo hints = {};
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  const int failure = getaddrinfo(host.c_str(), port.c_str(), &hints, &found);
  if (failure != 0) throw OsError(std::string(gai_strerror(failure)) + ": " + host);
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> addresses(found, freeaddrinfo);
  int error = 0;
  for (const addrinfo* address = found; address; address = address->ai_next) {
    Socket socket(new_socket(address->ai_family));
    error = connect_to(socket, *address, seconds);
    if (error == 0) return socket;
  }
  throw_os_error(error, host);
}

Socket Socket::accept() const { return Socket(next_connection(fd(handle_))); }

void Socket::close() {
  if (*this) ::close(fd(std::exchange(handle_, -1)));
}

int Socket::port() const { return ntohs(address_of(fd(handle_), getsockname).sin_port); }

bool Socket::wait(For purpose, const Deadline& deadline, const StopSignal* stop) const {
  const short events = purpose == For::READING ? POLLIN : POLLOUT;
  while (true) {
    std::array<pollfd, 2> watched = {pollfd{fd(handle_), events, 0},
                                     pollfd{stop ? fd(stop->watched_) : -1, POLLIN, 0}};
    const int ready = poll(watched.data(), watched.size(), poll_timeout(deadline));
    if (ready < 0 && errno == EINTR) continue;
    return ready > 0 && !watched[1].revents;
  }
}

int Socket::receive(char* buffer, std::size_t size) const {
  return static_cast<int>(recv(fd(handle_), buffer, std::min(size, MOST_AT_ONCE), 0));
}

int Socket::send(std::string_view bytes) const {
  return static_cast<int>(
      ::send(fd(handle_), bytes.data(), std::min(bytes.size(), MOST_AT_ONCE), MSG_NOSIGNAL));
}

void Socket::end_output() const { shutdown(fd(handle_), SHUT_WR); }

bool Socket::has_foreign_peer() const {
  // Anybody may call from 127.0.0.2, and only who wants to hide does. A connection that was reset has no
  // address, and is in no table, though what came through it can still be read: so that is asked last.
  const auto peer = [this] { return address_of(fd(handle_), getpeername); };
  return is_foreign(ntohs(peer().sin_port), port()) || peer().sin_addr.s_addr != htonl(INADDR_LOOPBACK);
}

int socket_error() { return errno; }

void clear_socket_error() { errno = 0; }

std::vector<std::string> root_certificates() { return {}; }

}  // namespace tarnvel::port
