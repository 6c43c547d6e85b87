#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <array>
#include <boost/asio/buffer.hpp>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>
#include <cerrno>
#include <memory>
#include <optional>

#include "tarnvel/base/deadline.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/port/socket.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

namespace beast = boost::beast;
using port::Socket;

struct Address {
  bool secure = false;
  std::string login;  // "user:password", still encoded
  std::string host;   // without the brackets of an IPv6 address
  std::string port;
  std::string authority;  // host and port as sent
  std::string target = "/";
};

/// Nothing when it is no address of this kind. Blanks and line ends would forge a request.
std::optional<Address> parse_address(std::string_view url) {
  Address address;
  const auto take = [&url](std::string_view prefix) {
    const bool found = url.starts_with(prefix);
    if (found) url.remove_prefix(prefix.size());
    return found;
  };
  // Without the cast, bytes above 0x7F would be negative where `char` is signed and would count as
  // blanks.
  const auto is_bad = [](char c) { return static_cast<unsigned char>(c) <= ' ' || c == 0x7F; };
  if (std::any_of(url.begin(), url.end(), is_bad)) return std::nullopt;
  address.secure = take("https://");
  if (!address.secure && !take("http://")) return std::nullopt;

  // The fragment is for the client alone and is not sent.
  url = url.substr(0, url.find('#'));
  // `min` turns "not found" into the end, so an address without path or query is all authority.
  const std::size_t authority_end = std::min(url.find_first_of("/?"), url.size());
  std::string_view authority = url.substr(0, authority_end);
  url.remove_prefix(authority_end);
  if (!url.empty()) address.target = (url[0] == '?' ? "/" : "") + std::string(url);

  // The last `@` separates, so a password may contain one: `a@b@host` has the login `a@b`.
  if (const std::size_t at = authority.rfind('@'); at != std::string_view::npos) {
    address.login = authority.substr(0, at);
    authority.remove_prefix(at + 1);
  }
  address.authority = authority;
  const std::size_t bracket = authority.find(']');
  // The colons inside an IPv6 address are no port separators, so the search starts behind its
  // bracket.
  const std::size_t colon = authority.find(':', bracket == std::string_view::npos ? 0 : bracket);
  address.port = colon == std::string_view::npos ? "" : authority.substr(colon + 1);
  if (address.port.empty()) address.port = address.secure ? "443" : "80";
  address.host = authority.substr(0, colon);
  if (address.host.starts_with('[') && address.host.ends_with(']')) {
    address.host = address.host.substr(1, address.host.size() - 2);
  }
  // This also refuses an IPv6 address without brackets: in `::1` the first colon leaves the host
  // empty.
  if (address.host.empty() || !std::all_of(address.port.begin(), address.port.end(), is_ascii_digit))
    return std::nullopt;
  return address;
}

/// Whether the list of hosts in `no_proxy` names this one or a domain above it.
bool is_exempt(const std::string& host) {
  if (host == "localhost" || host == "::1" || host.starts_with("127.")) return true;
  const std::string name = lower(host);
  std::string list = env("no_proxy");
  if (list.empty()) list = env("NO_PROXY");
  for (std::string_view item : split(list, ",")) {
    item = trim(item);
    if (item == "*") return true;
    if (item.starts_with('.')) item.remove_prefix(1);
    const std::string domain = lower(item);
    // The dot in front keeps to whole labels: `corp` covers `api.corp` but not `mycorp`. An empty
    // item, as after a trailing comma, matches nothing.
    if (!domain.empty() && (name == domain || name.ends_with("." + domain))) return true;
  }
  return false;
}

// The variable for the scheme goes before the general one, and the first that is not empty
// decides. One that cannot be used is an error and does not lead to a direct connection; the
// message names the variable but not its value, which may hold a password.
std::optional<Address> proxy_for(const Address& address) {
  if (is_exempt(address.host)) return std::nullopt;
  for (const char* name : {address.secure ? "https_proxy" : "http_proxy",
                           address.secure ? "HTTPS_PROXY" : "HTTP_PROXY", "all_proxy", "ALL_PROXY"}) {
    const std::string value = env(name);
    if (value.empty()) continue;
    std::optional<Address> proxy =
        parse_address(value.find("://") == std::string::npos ? "http://" + value : value);
    if (!proxy || proxy->secure) throw OsError("cannot use the proxy that " + std::string(name) + " names");
    return proxy;
  }
  return std::nullopt;
}

/// One connection, encrypted or not. Every step fails with an `OsError` that names the host.
class Connection {
 public:
  Connection(const Address& peer, HttpTimeouts timeouts)
      : host_(peer.host),
        idle_(timeouts.idle),
        socket_(Socket::connect(peer.host, peer.port, timeouts.connect)) {}

  /// Only for the host that the certificate names.
  void encrypt(const std::string& host) {
    // Behind a proxy the connection was opened under the proxy's name; from here on errors name
    // the destination.
    host_ = host;
    context_.reset(SSL_CTX_new(TLS_client_method()));
    if (!context_ || SSL_CTX_set_default_verify_paths(context_.get()) != 1) fail_tls();
    trust_system_roots();
    SSL_CTX_set_min_proto_version(context_.get(), TLS1_2_VERSION);
    // Makes the handshake itself fail on a certificate that does not hold; without a callback the
    // library's verdict stands.
    SSL_CTX_set_verify(context_.get(), SSL_VERIFY_PEER, nullptr);
    tls_.reset(SSL_new(context_.get()));
    if (!tls_ || SSL_set_fd(tls_.get(), static_cast<int>(socket_.handle())) != 1) fail_tls();
    // The first takes nothing but an IP address.
    const bool named = X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(tls_.get()), host.c_str()) == 1 ||
                       (SSL_set1_host(tls_.get(), host.c_str()) == 1 &&
                        SSL_set_tlsext_host_name(tls_.get(), host.c_str()) == 1);
    // The expected name has to be set before the handshake. Otherwise a certificate for any other
    // host would do, as long as its issuer is trusted.
    if (!named) fail_tls();
    // `WRITING` is only the first guess: a handshake goes both ways, and `transfer` follows what
    // the library asks for.
    transfer(Socket::For::WRITING, [&] { return SSL_connect(tls_.get()); });
  }

  void write(std::string_view bytes) {
    while (!bytes.empty()) {
      const int size = static_cast<int>(std::min<std::size_t>(bytes.size(), 1 << 20));
      // OpenSSL wants an interrupted `SSL_write` repeated with the same data and size. `bytes` and
      // `size` change only after the step is done, so each repetition inside `transfer` meets
      // that.
      const int written = transfer(Socket::For::WRITING, [&] {
        return tls_ ? SSL_write(tls_.get(), bytes.data(), size) : socket_.send(bytes);
      });
      bytes.remove_prefix(static_cast<std::size_t>(written));
    }
  }

  /// Empty at the end of the stream.
  std::string_view read() {
    const int got = transfer(Socket::For::READING, [&] {
      return tls_ ? SSL_read(tls_.get(), buffer_.data(), static_cast<int>(buffer_.size()))
                  : socket_.receive(buffer_.data(), buffer_.size());
    });
    // Points into `buffer_`, so it holds only until the next `read`.
    return {buffer_.data(), static_cast<std::size_t>(got)};
  }

 private:
  void trust_system_roots() {
    for (const std::string& root : port::root_certificates()) {
      const auto* bytes = reinterpret_cast<const unsigned char*>(root.data());
      // Decoding moves the pointer it is given, which is why it gets a variable of its own. A root
      // that cannot be decoded gives null and is passed over.
      X509* const certificate = d2i_X509(nullptr, &bytes, static_cast<long>(root.size()));
      if (certificate) X509_STORE_add_cert(SSL_CTX_get_cert_store(context_.get()), certificate);
      // The store keeps a reference of its own, so ours is released; null is allowed here.
      X509_free(certificate);
    }
  }

  /// Repeats a step, which waits for `purpose` (encryption knows by itself), until it is done. Its positive
  /// result, or 0 at the end of the stream.
  template <typename Step>
  int transfer(Socket::For purpose, const Step& step) {
    while (true) {
      // `SSL_get_error` also looks at this thread's error queue, where an old entry would make a
      // mere "not ready" look like a failure.
      ERR_clear_error();
      port::clear_socket_error();
      const int result = step();
      // Taken at once, before another call can overwrite it.
      const int error = port::socket_error();
      if (result > 0) return result;
      if (tls_) {
        const int reason = SSL_get_error(tls_.get(), result);
        if (reason == SSL_ERROR_ZERO_RETURN) return 0;
        if (reason != SSL_ERROR_WANT_READ && reason != SSL_ERROR_WANT_WRITE) fail_tls(error);
        // Encryption may have to read before it can write, or the reverse, so the next wait
        // follows its wish and not the caller's.
        purpose = reason == SSL_ERROR_WANT_READ ? Socket::For::READING : Socket::For::WRITING;
      } else {
        if (result == 0) return 0;
        if (error != EAGAIN) throw_os_error(error, host_);
      }
      // The deadline starts anew with each wait. The limit is thus on silence and not on the whole
      // transfer: a slow answer may take far longer than `idle_` as long as something keeps
      // arriving.
      if (!socket_.wait(purpose, deadline_in(idle_))) throw_os_error(ETIMEDOUT, host_);
    }
  }

  // Goes from the most telling cause to the least: a rejected certificate, then the socket's
  // error, then the library's reason. An empty error queue means that the other end hung up
  // without a word.
  [[noreturn]] void fail_tls(int error = 0) const {
    const long verdict = tls_ ? SSL_get_verify_result(tls_.get()) : X509_V_OK;
    if (verdict != X509_V_OK) {
      throw OsError("the certificate is not trusted (" + std::string(X509_verify_cert_error_string(verdict)) +
                    "): " + host_);
    }
    if (error != 0) throw_os_error(error, host_);
    const char* reason = ERR_reason_error_string(ERR_get_error());
    throw OsError(std::string("no secure connection (") + (reason ? reason : "it was cut off") +
                  "): " + host_);
  }

  std::string host_;
  double idle_;
  // Members are destroyed in reverse order, so the TLS objects below go before the socket they
  // use.
  Socket socket_;
  std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context_{nullptr, SSL_CTX_free};
  std::unique_ptr<SSL, decltype(&SSL_free)> tls_{nullptr, SSL_free};
  std::array<char, 65536> buffer_;
};

[[noreturn]] void refuse_answer(const std::string& host, const std::string& why) {
  throw OsError("no proper answer (" + why + "): " + host);
}

/// Also what `CONNECT` and `HEAD` give: an answer without a body, whatever its headers say.
using ResponseParser = beast::http::response_parser<beast::http::string_body>;

/// Feeds the parser one answer, beginning with what was `received` before; what came behind it stays there.
void parse_answer(Connection& connection, const std::string& host, ResponseParser& parser,
                  std::string& received) {
  // Bytes left from an earlier answer are parsed before anything is read. The final answer may
  // have come together with a 100, and a read would then wait for data that is already here.
  bool hungry = received.empty();
  while (!parser.is_done()) {
    beast::error_code error;
    if (hungry) {
      const std::string_view bytes = connection.read();
      received += bytes;
      if (bytes.empty()) {
        // The end of the stream properly completes a body whose length was not announced. For one
        // that is cut short `put_eof` sets the error.
        if (parser.got_some()) parser.put_eof(error);
        if (error || !parser.got_some()) refuse_answer(host, "the connection was closed too early");
        return;
      }
    }
    // The parser reports how much it has used, and the rest stays. Of half a header line such as
    // `HTTP/1.1 20` it may use nothing and ask for more, so the next bytes are added behind it.
    received.erase(0, parser.put(boost::asio::buffer(received), error));
    if (error && error != beast::http::error::need_more) refuse_answer(host, error.message());
    hungry = error || received.empty();
  }
}

HttpResponse read_response(Connection& connection, const std::string& host, bool without_body) {
  constexpr std::uint64_t MOST_BODY = 1 << 30, MOST_HEADERS = 1 << 20;
  constexpr unsigned FIRST_FAILURE = 400;
  std::string received;
  while (true) {
    // A parser takes a single message, so each interim answer needs a new one, while `received`
    // lives on across them.
    ResponseParser parser;
    parser.eager(true);
    // The answer to `HEAD` may announce a length without sending a body, for which the parser
    // would otherwise wait.
    parser.skip(without_body);
    parser.body_limit(MOST_BODY);
    parser.header_limit(MOST_HEADERS);
    try {
      parse_answer(connection, host, parser, received);
    } catch (const OsError&) {
      // A server may refuse an upload and hang up before its explanation is through; the status
      // still counts then. Half a body is dropped so that nobody takes it for the whole, and below
      // 400 a broken answer remains an error.
      if (!parser.is_header_done() || parser.get().result_int() < FIRST_FAILURE) throw;
      parser.get().body().clear();
    }

    const auto& message = parser.get();
    if (message.result_int() / 100 == 1) continue;  // only a sign that the answer will come
    HttpResponse response{
        static_cast<int>(message.result_int()), std::string(message.reason()), message.body(), {}};
    // A field that occurs several times, such as `Set-Cookie`, keeps an entry for each.
    for (const auto& field : message) {
      response.headers.emplace_back(std::string(field.name_string()), std::string(field.value()));
    }
    return response;
  }
}

// Joins the parts as they are. The caller's headers have been checked for line ends in
// `http_request` by then.
std::string request_head(const std::string& method, const std::string& target, const Headers& headers) {
  std::string head = method + " " + target + " HTTP/1.1\r\n";
  for (const auto& [name, value] : headers) head += name + ": " + value + "\r\n";
  return head + "\r\n";
}

/// `CONNECT` as a proxy understands it: from here on the connection leads to the peer itself.
void open_tunnel(Connection& connection, const Address& peer, const Address& proxy, const Headers& login) {
  // The host has lost its brackets in `parse_address`; they must come back before the port is
  // added, as in `[::1]:443`.
  const bool is_ipv6 = peer.host.find(':') != std::string::npos;
  const std::string target = (is_ipv6 ? "[" + peer.host + "]" : peer.host) + ":" + peer.port;
  Headers headers = {{"Host", target}};
  // The login for the proxy goes out here only, so the destination does not get to see it.
  headers.insert(headers.end(), login.begin(), login.end());
  connection.write(request_head("CONNECT", target, headers));
  // What follows a successful answer already belongs to the tunnel, so no body may be read.
  const HttpResponse answer = read_response(connection, proxy.host, true);
  if (answer.status / 100 != 2) {
    refuse_answer(proxy.host, std::to_string(answer.status) + " " + answer.reason);
  }
}

}  // namespace

HttpResponse http_request(const std::string& method, const std::string& url, const Headers& headers,
                          const std::string& body, HttpTimeouts timeouts) {
  const std::optional<Address> address = parse_address(url);
  // It is not repeated: it may hold a password.
  if (!address) throw ValueError("not an http:// or https:// address");
  for (const auto& [name, value] : headers) {
    // The length is given because the NUL would otherwise end the set of characters after two.
    if ((name + value).find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos) {
      throw ValueError("a header may not hold a line end");
    }
  }

  const std::optional<Address> proxy = proxy_for(*address);
  Headers login;
  if (proxy && !proxy->login.empty()) {
    // The login is still percent-encoded in the address: `%40` has to become `@` before base64.
    login.emplace_back("Proxy-Authorization", "Basic " + base64(percent_decode(proxy->login)));
  }
  Connection connection(proxy ? *proxy : *address, timeouts);
  // As the server closes after its answer, a body without a stated length has a clear end.
  Headers all = {{"Host", address->authority}, {"Connection", "close"}};
  std::string target = address->target;
  if (proxy && address->secure) {
    open_tunnel(connection, *address, *proxy, login);
  } else if (proxy) {
    // Without a tunnel the proxy reads the request itself, so it needs the full address in the
    // first line and its login among the headers.
    target = "http://" + address->authority + target;
    all.insert(all.end(), login.begin(), login.end());
  }
  if (address->secure) connection.encrypt(address->host);

  all.insert(all.end(), headers.begin(), headers.end());
  // These methods state a length of 0 as well, so that the server does not wait for a body or
  // refuse the request. A `GET` without a body sends none.
  if (!body.empty() || method == "POST" || method == "PUT" || method == "PATCH") {
    all.emplace_back("Content-Length", std::to_string(body.size()));
  }
  connection.write(request_head(method, target, all) + body);
  return read_response(connection, address->host, method == "HEAD");
}

bool port_listens(int port) {
  // The system itself accepts, at once; Windows would take two seconds to refuse.
  constexpr double PATIENCE = 0.3;
  try {
    // Ports outside 1 to 65535 are answered without a connection. One that succeeds is closed
    // again at once, as the socket is only a temporary.
    return port > 0 && port <= 0xFFFF && Socket::connect("127.0.0.1", std::to_string(port), PATIENCE);
  } catch (const OsError&) {
    return false;
  }
}

}  // namespace tarnvel
