#include <algorithm>
#include <array>
#include <boost/asio/buffer.hpp>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/status.hpp>
#include <boost/beast/http/string_body.hpp>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <iostream>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/console.h"
#include "tarnvel/base/deadline.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/port/socket.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"

namespace tarnvel {

namespace {

namespace beast = boost::beast;
using port::Socket;
using port::StopSignal;
using Clock = std::chrono::steady_clock;

constexpr int MOST_REQUESTS = 64;
/// How long a client may take to read on, and how much unwanted input is taken from it after the answer.
constexpr auto REPLY_PAUSE = std::chrono::seconds(30);
constexpr auto LAST_INPUT = std::chrono::seconds(2);

constexpr Socket::For READING = Socket::For::READING, WRITING = Socket::For::WRITING;

class Exchange : public HttpExchange {
 public:
  /// `stopped` is raised once the server is to end.
  Exchange(Socket socket, const HttpLimits& limits, const StopSignal& stopped)
      : socket_(std::move(socket)), limits_(limits), stopped_(stopped), foreign_(socket_.has_foreign_peer()) {
    parser_.header_limit(static_cast<std::uint32_t>(limits.header_bytes));
    // The handler may want to answer a body that is too large.
    parser_.body_limit(std::numeric_limits<std::uint64_t>::max());
  }

  /// Closing with input unread would reset the connection, and the answer could be lost on the way. Nobody
  /// waits for that of another user.
  ~Exchange() override {
    const auto deadline = Clock::now() + (foreign_ ? Clock::duration() : LAST_INPUT);
    std::array<char, 65536> ignored;
    while (replied_ && socket_.wait(READING, deadline, &stopped_) &&
           socket_.receive(ignored.data(), ignored.size()) > 0) {
    }
  }

  /// Reads what can be told without the body. False when there is nothing to answer: the client sent no
  /// request (browsers open connections in advance), a broken one, or the server is to end.
  bool read_head() {
    // Another user could take all places with connections on which no request ever comes: he is refused at
    // once, unless he has left.
    if (foreign_) return !socket_.wait(READING, Clock::now()) || receive();
    const auto deadline = deadline_in(limits_.head_seconds);
    while (!parser_.is_header_done()) {
      if (!socket_.wait(READING, deadline, &stopped_) || !receive()) return false;
      if (!parse()) {
        reply(400, {{"Content-Length", "0"}}, "");
        return false;
      }
    }
    method_ = std::string(parser_.get().method_string());
    target_ = std::string(parser_.get().target());
    return true;
  }

  const std::string& method() const override { return method_; }
  const std::string& target() const override { return target_; }
  std::string header(std::string_view name) const override {
    return std::string(parser_.get()[beast::string_view(name.data(), name.size())]);
  }

  const std::string& body() override {
    if (foreign_) return parser_.get().body();
    const auto deadline = deadline_in(limits_.body_seconds);
    parser_.body_limit(limits_.body_bytes);
    too_large_ = parser_.content_length().value_or(0) > limits_.body_bytes;
    if (!too_large_ && !parser_.is_done() && header("Expect") == "100-continue") {
      send_all("HTTP/1.1 100 Continue\r\n\r\n");
    }
    // What came with the head is parsed before anything more is awaited.
    while (!too_large_ && parse() && !parser_.is_done()) {
      if (!socket_.wait(READING, deadline) || !receive()) break;
    }
    if (too_large_) throw ValueError("request body too large");
    if (!parser_.is_done()) throw ValueError("the request breaks off");
    return parser_.get().body();
  }

  void reply(int status, const Headers& headers, std::string_view body) override {
    if (std::exchange(replied_, true)) {
      std::cerr << "a second reply to " + method_ + " " + target_ + " was dropped\n";
      return;
    }
    const auto reason = beast::http::obsolete_reason(static_cast<beast::http::status>(status));
    std::string text =
        "HTTP/1.0 " + std::to_string(status) + " " + std::string(reason) +
        "\r\nServer: dovrask\r\nDate: " + format_time(wall_now(), "%a, %d %b %Y %H:%M:%S GMT") + "\r\n";
    for (const auto& [name, value] : headers) {
      // A line end would begin another header.
      text += name + ": " + replace_all(replace_all(value, "\r", " "), "\n", " ") + "\r\n";
    }
    text += "\r\n";
    text += body;
    send_all(text);
    socket_.end_output();
  }

  bool foreign_peer() const override { return foreign_; }

 private:
  bool receive() {
    std::array<char, 65536> buffer;
    const int got = socket_.receive(buffer.data(), buffer.size());
    if (got > 0) received_.append(buffer.data(), static_cast<std::size_t>(got));
    return got > 0;
  }

  /// False when the request is wrong, or too large.
  bool parse() {
    while (!received_.empty() && !parser_.is_done()) {
      beast::error_code error;
      const bool had_head = parser_.is_header_done();
      received_.erase(0, parser_.put(boost::asio::buffer(received_), error));
      too_large_ = error == beast::http::error::body_limit;
      if (error == beast::http::error::need_more) return true;
      if (error) return false;
      if (!had_head && parser_.is_header_done()) return true;  // the body waits until it is asked for
    }
    return true;
  }

  void send_all(std::string_view bytes) {
    while (!bytes.empty()) {
      const int sent = socket_.send(bytes);
      if (sent > 0) {
        bytes.remove_prefix(static_cast<std::size_t>(sent));
      } else if (port::socket_error() != EAGAIN || !socket_.wait(WRITING, Clock::now() + REPLY_PAUSE)) {
        return;
      }
    }
  }

  Socket socket_;
  const HttpLimits limits_;
  const StopSignal& stopped_;
  const bool foreign_;
  beast::http::request_parser<beast::http::string_body> parser_;
  std::string received_;  // and not yet parsed
  std::string method_, target_;
  bool too_large_ = false;
  bool replied_ = false;
};

}  // namespace

/// Shared with the threads, which may outlast the server.
struct HttpServer::State : std::enable_shared_from_this<State> {
  Handler handler;
  HttpLimits limits;
  int port = 0;
  Socket listener;  // until the accepting thread takes it over
  StopSignal stop_signal;

  std::mutex mutex;
  std::condition_variable changed;
  bool accepting = false, stopping = false;
  int requests = 0;

  void accept_requests(Socket socket);
  void serve(Socket connection);
  void update(const std::function<void()>& change) {
    std::lock_guard lock(mutex);
    change();
    changed.notify_all();
  }
};

HttpServer::HttpServer(int port, Handler handler, HttpLimits limits) : state_(std::make_shared<State>()) {
  State& state = *state_;
  state.handler = std::move(handler);
  state.limits = limits;
  state.listener = Socket::listen(port);
  state.port = state.listener.port();
}

HttpServer::~HttpServer() { stop(); }

int HttpServer::port() const { return state_->port; }

void HttpServer::start() {
  const auto listener = std::make_shared<Socket>(std::move(state_->listener));
  state_->accepting = true;
  start_thread("http server", [state = state_, listener] { state->accept_requests(std::move(*listener)); });
}

void HttpServer::stop(double wait_seconds) {
  State& state = *state_;
  state.stop_signal.raise();
  state.listener.close();
  std::unique_lock lock(state.mutex);
  state.stopping = true;
  state.changed.notify_all();
  state.changed.wait(lock, [&] { return !state.accepting; });
  const auto ended = [&] { return state.requests == 0; };
  if (const Deadline deadline = deadline_in(wait_seconds)) {
    state.changed.wait_until(lock, *deadline, ended);
  } else {
    state.changed.wait(lock, ended);
  }
}

void HttpServer::State::accept_requests(Socket socket) {
  constexpr auto PAUSE = std::chrono::milliseconds(50);
  while (socket.wait(READING, std::nullopt, &stop_signal)) {
    auto connection = std::make_shared<Socket>(socket.accept());
    if (!*connection) {
      // Out of descriptors, most likely: some come back when a request ends.
      const int error = port::socket_error();
      if (error != EAGAIN && error != ECONNABORTED) std::this_thread::sleep_for(PAUSE);
      continue;
    }
    {
      std::unique_lock lock(mutex);
      changed.wait(lock, [this] { return requests < MOST_REQUESTS || stopping; });
      ++requests;
    }
    try {
      start_thread("http request",
                   [state = shared_from_this(), connection] { state->serve(std::move(*connection)); });
    } catch (const OsError& error) {
      swallowed("request dropped", error);
      update([this] { --requests; });
    }
  }
  socket.close();
  update([this] { accepting = false; });
}

void HttpServer::State::serve(Socket connection) {
  struct Place {
    State& state;
    ~Place() {
      state.update([this] { --state.requests; });
    }
  } place{*this};
  Exchange exchange(std::move(connection), limits, stop_signal);
  if (!exchange.read_head()) return;
  try {
    handler(exchange);
  } catch (const std::exception& error) {
    swallowed(exchange.method() + " " + exchange.target(), error);
  }
}

std::string first_value(std::string_view query, std::string_view name, std::string_view fallback) {
  const auto decoded = [](std::string_view part) { return percent_decode(replace_all(part, "+", " ")); };
  for (std::string_view field : split(query, "&")) {
    const std::size_t equals = std::min(field.find('='), field.size());
    if (decoded(field.substr(0, equals)) == name)
      return decoded(field.substr(std::min(equals + 1, field.size())));
  }
  return std::string(fallback);
}

bool is_foreign_caller(int from_port, int to_port) { return port::is_foreign(from_port, to_port); }

}  // namespace tarnvel
