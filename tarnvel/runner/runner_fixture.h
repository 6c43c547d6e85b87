#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

#include "tarnvel/base/files.h"
#include "tarnvel/core/job_ledger.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/machine.h"
#include "tests/support/agent.h"
#include "tests/support/cloud.h"

/// For the tests of this folder.
namespace tarnvel::runner {

using testing::eventually;
using testing::FakeAgent;
using testing::PlayedCloud;

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

/// A machine of its own that runs the built program, with the fake agent, against a played cloud.
class RunnerTest : public ::testing::Test {
 protected:
  ~RunnerTest() override {
    if (!process) return;
    stop();
    if (HasFailure()) std::cerr << machine.read("logs/runner.log") << cloud.received().substr(0, 4000);
  }

  static std::vector<std::string> argv(std::vector<std::string> words) {
    const fs::path build = own_program().parent_path().parent_path();
    words.insert(words.begin(),
                 (build / "bin" / "tarnvel").replace_extension(own_program().extension()).string());
    return words;
  }
  /// What the command prints, then its exit code.
  static std::string command(const std::vector<std::string>& words, const std::string& input = "",
                             const fs::path& cwd = {}) {
    const RunResult result = run(argv(words), {.cwd = cwd, .env = {}, .input = input, .timeout = 120});
    return fold_crlf(result.out + result.err) + std::to_string(result.code);
  }

  /// As `runner connect` leaves it.
  void pair() const {
    Pairing pairing;
    pairing.org = "acme";
    pairing.cloud = cloud.url();
    pairing.token = PlayedCloud::TOKEN;
    save_pairing(pairing);
  }
  void start() {
    if (read_pairings().empty()) pair();
    process = std::make_unique<Child>(argv({"runner", "start", "--supervised"}), RunOptions{}, true);
  }
  /// All that it printed.
  std::string stop() {
    process->close_input();
    EXPECT_EQ(process->wait(60), 0);
    process->end_tree();
    std::string printed;
    while (const std::optional<std::string> line = process->read_line()) printed += *line + "\n";
    return printed;
  }

  /// As the system does it when memory runs out.
  void kill_runner() {
    run({"kill", "-s", "KILL", std::to_string(process->pid())});
    process->wait(60);
    process.reset();
  }

  static Value state() {
    const List states = status_report().get("states").list();
    return states.empty() ? Value() : states.front();
  }
  static bool becomes(std::string_view word) {
    return eventually([&] { return state().get("state").text() == word; });
  }

  /// Waits for the job's end; "<status>: <summary>" as the cloud has taken it.
  std::string outcome(const std::string& id) const {
    Value last;
    EXPECT_TRUE(eventually([&] {
      const List posts = cloud.posts("jobs/" + percent_encode(id) + "/status");
      if (!posts.empty()) last = posts.back();
      return field_text(last.get("status"), "running") != "running" &&
             state().get("job").get("id").text() != id;
    })) << id;
    return last.get("status").text() + ": " + last.get("summary").text();
  }
  /// Has the cloud hand the same job out again, and waits for its end.
  std::string repeated(const std::function<void()>& offer, const std::string& id) const {
    const std::string path = "jobs/" + id + "/status";
    const std::size_t before = cloud.posts(path).size();
    offer();
    EXPECT_TRUE(eventually([&] { return cloud.posts(path).size() > before; })) << id;
    return outcome(id);
  }
  std::string implement(Map params = {}, const Map& more = {}) {
    params.set("card_key", "SH-1");
    return cloud.offer("implement", params, more);
  }
  std::vector<std::string> trail(const std::string& id) const {
    std::vector<std::string> lines;
    for (const Value& post : cloud.posts("jobs/" + id + "/trail")) {
      for (const Value& line : post.get("lines").list()) lines.push_back(line.text());
    }
    return lines;
  }
  /// The branch that the trail's line names.
  static std::string set_aside(const std::string& line) { return line.substr(line.rfind(' ') + 1); }
  /// Waits for the job's first question.
  Value question(const std::string& id) const {
    const std::string path = "jobs/" + id + "/question";
    return eventually([&] { return !cloud.posts(path).empty(); }) ? cloud.posts(path).front() : Value();
  }
  bool agent_is_told(std::string_view text) const {
    return eventually([&] { return agent.log().find(text) != std::string::npos; });
  }
  /// Has the cloud take nothing of the runner's until the program that comes back is deleted.
  fs::path close_for_the_runner() const {
    return testing::write_program(cloud.repository() / "hooks" / "pre-receive",
                                  "#!/bin/sh\n[ ! \"$REMOTE_USER\" ] || { echo closed for now; exit 1; }\n");
  }
  /// Of the cloud's hub.
  std::string files() const {
    return testing::git(cloud.repository(), {"ls-tree", "-r", "--name-only", "main"});
  }
  /// Where the runner clones the hub to.
  fs::path clone() const { return resolve(machine / "runner-hubs" / "acme" / "SH-0d9f3c1e"); }

  const testing::Folder machine;
  const testing::Env own_folder{"TARNVEL_REGISTRY_DIR", machine.path().string()};
  const testing::Env pace{"TARNVEL_RUNNER_POLL", "0.05"}, by_a_person{"CLAUDECODE", std::nullopt};
  const FakeAgent agent{{{{"say", "Finished."}}}};
  PlayedCloud cloud;
  std::unique_ptr<Child> process;
};

}  // namespace tarnvel::runner
