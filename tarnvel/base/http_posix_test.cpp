/*
 * Checks how the server tells another user's connections from those of its own user, and what it
 * does with them. Two tests need root to take on uid 65534, one in a forked child and one for a
 * while in the test process itself.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tarnvel/base/http.h"
#include "tarnvel/base/port/socket.h"

namespace tarnvel {
namespace {

TEST(HttpServer, KnowsForeignUsers) {
  if (getuid() != 0) GTEST_SKIP() << "needs root to become another user";
  HttpServer server(
      0, [](HttpExchange& exchange) { exchange.reply(exchange.foreign_peer() ? 403 : 200, {}, ""); });
  server.start();
  const std::string url = "http://127.0.0.1:" + std::to_string(server.port());
  EXPECT_EQ(http_request("GET", url).status, 200);
  const pid_t pid = fork();
  if (pid == 0) {
    // The group goes first, since setgid() would fail once root is given up. _exit() keeps the
    // child from running the test program's cleanup on its copy of the state.
    if (setgid(65534) != 0 || setuid(65534) != 0) _exit(2);
    _exit(http_request("GET", url).status == 403 ? 0 : 1);
  }
  int status = 0;
  waitpid(pid, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(HttpServer, HasRoomWhileForeignUsersHoldConnectionsOpen) {
  if (getuid() != 0) GTEST_SKIP() << "needs root to become another user";
  constexpr int MORE_THAN_IT_SERVES_AT_ONCE = 80;
  HttpServer server(0, [](HttpExchange& exchange) { exchange.reply(200, {}, ""); }, {.head_seconds = 600});
  server.start();
  std::vector<port::Socket> idle;
  ASSERT_EQ(seteuid(65534), 0);
  // With head_seconds at 600, these 80 silent connections would hold all 64 places of the server
  // for minutes if read_head() waited for their heads.
  for (int i = 0; i < MORE_THAN_IT_SERVES_AT_ONCE; ++i)
    idle.push_back(port::Socket::connect("127.0.0.1", std::to_string(server.port()), 60));
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_EQ(http_request("GET", "http://127.0.0.1:" + std::to_string(server.port())).status, 200);
}

TEST(HttpServer, DoesNotTrustWhoHidesByResettingTheConnection) {
  const port::Socket listener = port::Socket::listen(0);
  port::Socket client = port::Socket::connect("127.0.0.1", std::to_string(listener.port()), 60);
  ASSERT_TRUE(listener.wait(port::Socket::For::READING, deadline_in(60)));
  const port::Socket connection = listener.accept();
  EXPECT_FALSE(connection.has_foreign_peer());
  // Lingering for zero seconds makes close() reset the connection, after which the peer counts as
  // foreign.
  const linger abruptly = {1, 0};
  setsockopt(static_cast<int>(client.handle()), SOL_SOCKET, SO_LINGER, &abruptly, sizeof abruptly);
  client.close();
  ASSERT_TRUE(connection.wait(port::Socket::For::READING, deadline_in(60)));
  EXPECT_TRUE(connection.has_foreign_peer());
}

}  // namespace
}  // namespace tarnvel
