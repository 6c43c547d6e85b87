#include <winsock2.h>
#include <ws2tcpip.h>
// These need the two above before them.
#include <iphlpapi.h>
#include <wincrypt.h>

#include <cerrno>
#include <memory>
#include <optional>
#include <span>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/port/socket.h"
#include "tarnvel/base/win32.h"

namespace tarnvel::port {

namespace {

constexpr std::size_t MOST_AT_ONCE = 1 << 20;

SOCKET id(std::intptr_t handle) { return static_cast<SOCKET>(handle); }

void start_sockets() {
  static WSADATA about;
  [[maybe_unused]] static const int started = WSAStartup(MAKEWORD(2, 2), &about);
}

std::intptr_t non_blocking(SOCKET socket) {
  u_long on = 1;
  if (socket != INVALID_SOCKET) ioctlsocket(socket, FIONBIO, &on);
  return static_cast<std::intptr_t>(socket);
}

std::intptr_t new_socket(int family, int type = SOCK_STREAM) {
  start_sockets();
  return non_blocking(
      WSASocketW(family, type, 0, nullptr, 0, WSA_FLAG_OVERLAPPED | WSA_FLAG_NO_HANDLE_INHERIT));
}

struct Loopback : sockaddr_in {
  explicit Loopback(int port) : sockaddr_in() {
    sin_family = AF_INET;
    sin_port = htons(static_cast<u_short>(port));
    sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  }
  sockaddr* get() { return reinterpret_cast<sockaddr*>(this); }
};

/// The address at our end, or at the other one.
Loopback address_of(SOCKET socket, decltype(getsockname)* end) {
  Loopback address(0);
  int size = sizeof address;
  end(socket, address.get(), &size);
  return address;
}

/// The row of the socket that leads from the one address to the other, in the system's table.
std::optional<MIB_TCPROW_OWNER_PID> row_of(const sockaddr_in& from, const sockaddr_in& to) {
  std::vector<char> bytes;
  DWORD size = 16384, result = ERROR_INSUFFICIENT_BUFFER;
  while (result == ERROR_INSUFFICIENT_BUFFER) {
    bytes.resize(size *= 2);
    result = GetExtendedTcpTable(bytes.data(), &size, FALSE, AF_INET, TCP_TABLE_OWNER_PID_ALL, 0);
  }
  if (result != NO_ERROR) return std::nullopt;
  const auto* table = reinterpret_cast<const MIB_TCPTABLE_OWNER_PID*>(bytes.data());
  for (const MIB_TCPROW_OWNER_PID& row : std::span(&table->table[0], table->dwNumEntries)) {
    if (row.dwLocalAddr == from.sin_addr.s_addr && static_cast<u_short>(row.dwLocalPort) == from.sin_port &&
        row.dwRemoteAddr == to.sin_addr.s_addr && static_cast<u_short>(row.dwRemotePort) == to.sin_port) {
      return row;
    }
  }
  return std::nullopt;
}

/// Whether the one end belongs to somebody else, or to nobody any more.
bool has_foreign_holder(const sockaddr_in& from, const sockaddr_in& to) {
  constexpr std::string_view LOCAL_SYSTEM = "S-1-5-18";
  const auto row = row_of(from, to);
  // A socket that nobody holds any more has left the table, or is shown without a process.
  if (!row) return true;
  if (row->dwOwningPid == 0) return row->dwState != MIB_TCP_STATE_ESTAB;
  // Our own user's processes we may always ask.
  const Handle process(OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, row->dwOwningPid));
  const std::string user = process ? user_of(process.get()) : "";
  return user.empty() || (user != user_of(GetCurrentProcess()) && user != LOCAL_SYSTEM);
}

/// Returns 0, or the error.
int connect_to(const Socket& socket, const ADDRINFOW& address, double seconds) {
  if (!socket) return socket_error();
  if (connect(id(socket.handle()), address.ai_addr, static_cast<int>(address.ai_addrlen)) == 0) return 0;
  if (socket_error() != EAGAIN) return socket_error();
  if (!socket.wait(Socket::For::WRITING, deadline_in(seconds))) return ETIMEDOUT;
  DWORD error = 0;
  int size = sizeof error;
  getsockopt(id(socket.handle()), SOL_SOCKET, SO_ERROR, reinterpret_cast<char*>(&error), &size);
  return error_number(error);
}

}  // namespace

/// Only sockets can be waited for beside sockets: this one speaks to itself, and listens to nobody else.
StopSignal::StopSignal() : watched_(new_socket(AF_INET, SOCK_DGRAM)), sender_(watched_) {
  if (bind(id(watched_), Loopback(0).get(), sizeof(Loopback)) != 0 ||
      connect(id(watched_), address_of(id(watched_), getsockname).get(), sizeof(Loopback)) != 0) {
    const int error = socket_error();
    closesocket(id(watched_));
    throw_os_error(error, "127.0.0.1");
  }
}

StopSignal::~StopSignal() { closesocket(id(watched_)); }

/// Nobody ever reads the byte.
void StopSignal::raise() { send(id(sender_), "", 1, 0); }

Socket Socket::listen(int port) {
  Socket listener(new_socket(AF_INET));
  // Else another program could take the port from under us.
  const BOOL on = TRUE;
  setsockopt(id(listener.handle_), SOL_SOCKET, SO_EXCLUSIVEADDRUSE, reinterpret_cast<const char*>(&on),
             sizeof on);
  if (bind(id(listener.handle_), Loopback(port).get(), sizeof(Loopback)) != 0 ||
      ::listen(id(listener.handle_), SOMAXCONN) != 0) {
    // So the system tells of a port that another has for itself, or that is reserved.
    const int error = socket_error() == EACCES ? EADDRINUSE : socket_error();
    throw_os_error(error, "127.0.0.1:" + std::to_string(port));
  }
  return listener;
}

Socket Socket::connect(const std::string& host, const std::string& port, double seconds) {
  start_sockets();
  ADDRINFOW hints = {};
  hints.ai_socktype = SOCK_STREAM;
  ADDRINFOW* found = nullptr;
  if (GetAddrInfoW(wide(host).c_str(), wide(port).c_str(), &hints, &found) != 0) {
    throw OsError("Name or service not known: " + host);
  }
  const std::unique_ptr<ADDRINFOW, decltype(&FreeAddrInfoW)> addresses(found, FreeAddrInfoW);
  int error = 0;
  for (const ADDRINFOW* address = found; address; address = address->ai_next) {
    Socket socket(new_socket(address->ai_family));
    error = connect_to(socket, *address, seconds);
    if (error == 0) return socket;
  }
  throw_os_error(error, host);
}

Socket Socket::accept() const { return Socket(non_blocking(::accept(id(handle_), nullptr, nullptr))); }

void Socket::close() {
  if (*this) closesocket(id(std::exchange(handle_, -1)));
}

int Socket::port() const { return ntohs(address_of(id(handle_), getsockname).sin_port); }

/// With `select`, since WSAPoll does not tell of a refused connection.
bool Socket::wait(For purpose, const Deadline& deadline, const StopSignal* stop) const {
  fd_set readable = {}, writable = {}, failed = {};
  const auto add = [](fd_set& set, std::intptr_t handle) { set.fd_array[set.fd_count++] = id(handle); };
  add(purpose == For::READING ? readable : writable, handle_);
  if (purpose == For::WRITING) add(failed, handle_);
  if (stop) add(readable, stop->watched_);
  const int milliseconds = poll_timeout(deadline);
  timeval limit = {milliseconds / 1000, milliseconds % 1000 * 1000};
  return select(0, &readable, &writable, &failed, deadline ? &limit : nullptr) > 0 &&
         !(stop && FD_ISSET(id(stop->watched_), &readable));
}

int Socket::receive(char* buffer, std::size_t size) const {
  return recv(id(handle_), buffer, static_cast<int>(std::min(size, MOST_AT_ONCE)), 0);
}

int Socket::send(std::string_view bytes) const {
  return ::send(id(handle_), bytes.data(), static_cast<int>(std::min(bytes.size(), MOST_AT_ONCE)), 0);
}

void Socket::end_output() const { shutdown(id(handle_), SD_SEND); }

bool Socket::has_foreign_peer() const {
  return has_foreign_holder(address_of(id(handle_), getpeername), address_of(id(handle_), getsockname));
}

bool is_foreign(int from_port, int to_port) {
  return has_foreign_holder(Loopback(from_port), Loopback(to_port));
}

int socket_error() { return error_number(static_cast<DWORD>(WSAGetLastError())); }

void clear_socket_error() { WSASetLastError(0); }

std::vector<std::string> root_certificates() {
  std::vector<std::string> certificates;
  const HCERTSTORE store = CertOpenSystemStoreW(0, L"ROOT");
  if (!store) return certificates;
  for (const CERT_CONTEXT* next = nullptr; (next = CertEnumCertificatesInStore(store, next));) {
    certificates.emplace_back(reinterpret_cast<const char*>(next->pbCertEncoded), next->cbCertEncoded);
  }
  CertCloseStore(store, 0);
  return certificates;
}

}  // namespace tarnvel::port
