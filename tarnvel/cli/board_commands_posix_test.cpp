/*
 * Runs the real program as a child process and tests its board from outside, with HTTP calls, raw
 * sockets, signals and competing processes. Each test gets a hub of its own with the card K-1.
 * start() has to come before post() and interrupt(): it reads the address from the child's first
 * line and derives `api` from it. Most tests end the board with interrupt() and expect 0, then
 * look at what is left on disk.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/port/socket.h"
#include "tarnvel/base/process.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/web/server.h"
#include "tests/support/agent.h"
#include "tests/support/board_hub.h"

namespace tarnvel::cli {
namespace {

using testing::eventually;
using ::testing::HasSubstr;
using ::testing::StartsWith;

class Board : public ::testing::Test {
 protected:
  Board() { hub.add_card("K-1", "status: To Do", "\n## 📝 Request\n\nPay by card.\n"); }

  std::vector<std::string> command(std::vector<std::string> words) const {
    // Found from the test's own place: for a test at a/b/c/test this gives a/bin/dovrask.
    const fs::path program = own_program().parent_path().parent_path().parent_path() / "bin/dovrask";
    words.insert(words.begin(), {program.string(), "--hub", hub.path().string()});
    return words;
  }
  void start() {
    // Port 0 lets the system choose a free one, so the printed line is the only source of the
    // address.
    board.emplace(command({"board", "--no-open", "--port", "0"}));
    const std::string line = board->read_line().value();
    url = line.substr(line.find("http://"));
    ASSERT_EQ(line, "✔ board on " + url);
    // The page's "/hub/" becomes "/api/hub/", and the added slash lets routes such as "card/K-1"
    // follow directly.
    api = replace_all(url, "/hub/", "/api/hub/") + "/";
  }
  std::optional<int> interrupt() {
    // The same signal as Ctrl-C, so the board can end in good order.
    kill(static_cast<pid_t>(board->pid()), SIGINT);
    return board->wait(60);
  }
  HttpResponse post(const std::string& route, const Map& req) const {
    return http_request("POST", api + route, {{"Content-Type", "application/json"}}, json_line(req),
                        {120, 120});
  }

  testing::FakeAgent agent;
  testing::BoardHub hub;
  // Declared after the agent and the hub, so it is destroyed before them.
  std::optional<Child> board;
  std::string url, api;
};

TEST_F(Board, runs_once_for_a_user) {
  start();
  EXPECT_EQ(server::board_url(hub.path()), url);
  EXPECT_EQ(server::board_url(hub.around.path()), "");
  // A second start finds the running board, prints its address and ends with 0.
  const RunResult second = run(command({"board", "--no-open"}));
  EXPECT_EQ(second.code, 0);
  EXPECT_EQ(second.out, "✔ board on " + url + "\n");

  // SIGKILL leaves the board no chance to tidy up, yet the dead one must not be reported and a new
  // one must start. After SIGINT its board.json has to be gone.
  kill(static_cast<pid_t>(board->pid()), SIGKILL);
  board->wait();
  EXPECT_EQ(server::board_url(hub.path()), "");
  start();
  EXPECT_EQ(interrupt(), 0);
  EXPECT_FALSE(is_file(registry::registry_folder() / "board.json"));
}

TEST_F(Board, tells_that_the_running_one_is_of_another_version) {
  HttpServer older(0, [](HttpExchange& exchange) {
    const Map ping = {{"ok", true}, {"version", "0.0.1"}, {"pid", own_pid()}};
    exchange.reply(200, {}, json_line(ping));
  });
  older.start();
  private_folder(registry::registry_folder());
  // Names a port that answers and a process that lives, both of this test, so the entry looks like
  // a running board.
  write_private(registry::registry_folder() / "board.json",
                json_line(Map{{"port", older.port()}, {"pid", own_pid()}}));
  const RunResult second = run(command({"board", "--no-open"}));
  EXPECT_EQ(second.code, 0);
  EXPECT_THAT(second.out, StartsWith("✔ board on "));
  EXPECT_THAT(second.err, HasSubstr("version 0.0.1"));
  EXPECT_THAT(second.err, HasSubstr("end process " + std::to_string(own_pid())));
}

TEST_F(Board, tells_of_a_taken_port) {
  // Holds its port without being started, which is enough to make the board fail.
  const HttpServer other(0, {});
  const RunResult result = run(command({"board", "--no-open", "--port", std::to_string(other.port())}));
  EXPECT_EQ(result.code, 1);
  EXPECT_THAT(result.err, StartsWith("the board cannot start: "));
}

TEST_F(Board, refuses_another_user_however_the_call_is_made) {
  if (getuid() != 0 || !is_file("/proc/net/tcp6")) GTEST_SKIP() << "needs root and IPv6";
  // Gives up root for user 65534, then calls in three ways: from the usual loopback address, from
  // another one, and over an IPv6 socket to the mapped IPv4 address. It prints the status of each
  // answer, hence three times 403.
  constexpr const char* CALLER = R"(
import os, socket, sys
host = sys.argv[1]
socket.getaddrinfo("127.0.0.1", 1)
os.setuid(65534)
for source, target in ("127.0.0.1", "127.0.0.1"), ("127.0.0.2", "127.0.0.1"), ("::", "::ffff:127.0.0.1"):
    with socket.create_connection((target, host.split(":")[1]), source_address=(source, 0)) as call:
        call.sendall(f"GET /api/ping HTTP/1.1\r\nHost: {host}\r\n\r\n".encode())
        print(call.recv(100).split()[1].decode())
)";
  start();
  const RunResult result = run({"python3", "-c", CALLER, std::string(split(url, "/").at(2))});
  EXPECT_EQ(result.out, "403\n403\n403\n") << result.err;
}

TEST_F(Board, ends_its_agents_and_guards_what_they_did) {
  const fs::path pid_file = hub.around / "pid";
  // The agent overwrites the request and closes the card, then writes down its process id, which
  // is the shell's parent, and stays busy until it is ended.
  agent.plan({{{"write", (hub.path() / "cards/shop/K-1.md").string()},
               {"text", "---\ncard:\n  key: K-1\n  status: Done\n---\n\n## 📝 Request\n\nAnything.\n"}},
              {{"run", "echo $PPID > " + pid_file.string()}},
              agent.hold()});
  start();
  post("jobs", {{"message", "Work"}});
  // The line's end shows that the id is complete and that the step before it, writing the card, is
  // over.
  ASSERT_TRUE(eventually([&] { return hub.around.read("pid").ends_with('\n'); }));
  EXPECT_EQ(interrupt(), 0);
  EXPECT_FALSE(pid_alive(parse_int(hub.around.read("pid")).value()));
  EXPECT_THAT(hub.card("K-1"), AllOf(HasSubstr("Pay by card."), Not(HasSubstr("status: Done"))));
}

TEST_F(Board, serves_on_while_clients_stall_or_vanish) {
  start();
  const std::string host(split(url, "/").at(2)), path = api.substr(api.find("/api/"));
  const std::string edit = R"({"set": {"task": "Never"}})";
  // Announces one byte more than it sends, so the request stays incomplete and its edit must not
  // reach the card.
  const std::string whole =
      "POST " + path + "card/K-1 HTTP/1.1\r\nHost: " + host +
      "\r\nContent-Type: application/json\r\nContent-Length: " + std::to_string(edit.size() + 1) +
      "\r\n\r\n" + edit;
  const std::string before = hub.card("K-1");
  std::vector<port::Socket> clients;
  for (int round = 0; round < 12; ++round) {
    // Four kinds of client: one that says nothing, one that stops after 20 bytes, one whose last
    // byte is missing, and one that never reads its answer. Twelve rounds make 48 open
    // connections.
    for (const std::string& sent : {std::string(), whole.substr(0, 20), whole,
                                    "GET " + path + "board HTTP/1.1\r\nHost: " + host + "\r\n\r\n"}) {
      clients.push_back(port::Socket::connect("127.0.0.1", host.substr(host.find(':') + 1), 60));
      clients.back().send(sent);
    }
  }
  EXPECT_EQ(http_request("GET", api + "card/K-1").status, 200);
  // Closes the later 24 at once, while the others stay open and stalled.
  clients.resize(clients.size() / 2);
  EXPECT_EQ(http_request("GET", api + "card/K-1").status, 200);
  EXPECT_EQ(interrupt(), 0);
  EXPECT_EQ(hub.card("K-1"), before);
}

TEST_F(Board, keeps_every_edit_that_it_answered_as_saved) {
  constexpr int EDITS = 32;
  std::string body;
  for (int i = 0; i < EDITS; ++i) body += "\n## Part " + std::to_string(i) + "\n\nOld.\n";
  hub.add_card("K-1", "status: To Do", body);
  start();
  // Read once for all editors. Each sends the sha of its own section, which the edits of other
  // sections leave valid.
  const List sections = json_parse(http_request("GET", api + "card/K-1").body).get("sections").list();

  std::atomic<bool> editing = true;
  // Needs no atomic: only the thread beside changes it, and it is read here after the join.
  std::size_t classified = 0;
  std::thread agent_beside([&] {
    do {
      // The kind alternates, so that each run has something to change.
      const std::string kind = classified % 2 ? "fix" : "chore";
      const RunResult result =
          run(command({"card", "classify", "K-1", "--kind", kind, "--user-facing", "no"}));
      EXPECT_TRUE(result.ok()) << result.err;
      ++classified;
    } while (editing);
  });
  // Waits for the first classification, so that both sides are writing when the editors start.
  ASSERT_TRUE(eventually([&] { return hub.card("K-1").find("changeClass") != std::string::npos; }));
  // The ending keeps "edit-1.txt" from being found inside "edit-11.txt".
  const auto mark = [](int i) { return "edit-" + std::to_string(i) + ".txt"; };
  std::vector<std::thread> editors;
  for (int i = 0; i < EDITS; ++i) {
    // The number is captured by value, since the loop goes on while the thread runs.
    editors.emplace_back([&, i] {
      const Map section{
          {"heading", sections[i].get("heading")}, {"base_sha", sections[i].get("sha")}, {"text", mark(i)}};
      const std::pair<std::string, Map> kinds[] = {
          {"card/K-1", {{"set", Map{{"spentHours", i}}}, {"note", mark(i)}}},
          {"card/K-1/sections", {{"sections", List{section}}}},
          {"card/K-1/files", {{"files", List{Map{{"name", mark(i)}, {"content_b64", ""}}}}}}};
      // The 32 edits fall into 11 of a field with a note, 11 of a section and 10 of a file.
      const HttpResponse response = post(kinds[i % 3].first, kinds[i % 3].second);
      EXPECT_EQ(response.status, 200) << response.body;
    });
  }
  for (std::thread& editor : editors) editor.join();
  // Comes after the editors are joined, so that the command line competes with them to the last
  // edit.
  editing = false;
  agent_beside.join();

  const std::string card = hub.card("K-1");
  for (int i = 0; i < EDITS; ++i) EXPECT_THAT(card, HasSubstr(mark(i)));
  // Splitting gives one part more than there are separators. Each edit and each classification
  // must have left one such line, so a lost or doubled one changes the count.
  EXPECT_EQ(split(card, "\n- _").size() - 1, EDITS + classified);
  EXPECT_EQ(interrupt(), 0);
}

}  // namespace
}  // namespace tarnvel::cli
