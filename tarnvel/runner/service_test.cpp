#include "tarnvel/core/hubs.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/runner.h"
#include "tarnvel/runner/runner_fixture.h"

namespace tarnvel::runner {
namespace {

using Service = RunnerTest;

TEST_F(Service, pairs_only_with_safe_addresses_and_only_for_a_person) {
  for (const char* url :
       {"http://cloud.example", "http://127.0.0.1.example", "http://localhost:1@cloud.example",
        "ftp://localhost", "https://ada:secret@cloud.example", "cloud.example", "https://", "https://a b",
        "https://a/?q"}) {
    EXPECT_THROW(connect({url, "code"}), ValueError) << url;
  }
  const auto connecting = [&](const char* code) {
    return command({"runner", "connect", "--cloud", cloud.url(), "--code", code});
  };
  EXPECT_EQ(connecting("wrong-code"), "✘ who is …?\n1");
  {
    const testing::Env in_an_agents_shell("CLAUDECODE", "1");
    EXPECT_THAT(connecting(PlayedCloud::CODE), EndsWith("only a person may run it\n1"));
  }
  cloud.meddle([](HttpExchange& request) {
    request.reply(200, {}, R"({"token": "a\nb"})");
    return true;
  });
  EXPECT_THAT(connecting(PlayedCloud::CODE), EndsWith("is not that of a Dovrask cloud\n1"));
  EXPECT_THAT(command({"runner", "connect"}), EndsWith("2"));
  EXPECT_TRUE(read_pairings().empty());
  EXPECT_THAT(command({"runner", "start"}), StartsWith("✘ no account is paired"));
}

TEST_F(Service, gives_git_the_token_for_its_clouds_hubs_only) {
  Pairing pairing;
  pairing.cloud = "https://cloud.example/acme";
  pairing.token = "secret";
  save_pairing(pairing);
  for (const char* path : {"", "\npath=acme/git/a.git"}) {
    EXPECT_EQ(git_credential("protocol=https\nhost=Cloud.example" + std::string(path)),
              "username=runner\npassword=secret\n");
  }
  for (const char* request :
       {"", "protocol=http\nhost=cloud.example", "protocol=https\nhost=cloud.exam",
        "protocol=https\nhost=cloud.example:8", "protocol=https\nhost=cloud.example.org",
        "protocol=https\nhost=cloud.example\npath=zeta/git/a.git"}) {
    EXPECT_EQ(git_credential(request), "") << request;
  }
  EXPECT_EQ(command({"runner", "credential", "store"}, "protocol=https\nhost=cloud.example\n"), "0");
}

TEST_F(Service, one_cloud_cannot_have_another_clouds_hub_cloned_as_its_own) {
  HttpServer other(0, [&](HttpExchange& request) {
    request.reply(302, {{"Location", cloud.url() + request.target()}}, "");
  });
  other.start();
  Pairing pairing;
  pairing.cloud = "http://127.0.0.1:" + std::to_string(other.port());
  save_pairing(pairing);
  pair();
  const testing::Folder work;
  EXPECT_THAT(command({"clone", replace_all(cloud.hub_url(), cloud.url(), pairing.cloud)}, "", work.path()),
              StartsWith("✘ the hub could not be cloned: "));
}

TEST_F(Service, a_failed_clone_says_why_and_harms_no_folder) {
  const testing::Folder work;
  EXPECT_THAT(command({"clone", cloud.hub_url()}, "", work.path()),
              HasSubstr("this machine is not paired with " + cloud.url()));
  EXPECT_TRUE(list_names(work.path()).empty());
  pair();
  work.write("mine/file", "");
  EXPECT_THAT(command({"clone", cloud.hub_url(), "mine"}, "", work.path()),
              EndsWith("mine exists already\n1"));
  EXPECT_TRUE(is_file(work / "mine/file"));
  const testing::Env in_an_agents_shell("CLAUDECODE", "1");
  EXPECT_THAT(command({"clone", cloud.hub_url(), "../autostart"}, "", work.path()),
              EndsWith("a person may run this\n1"));
}

TEST_F(Service, an_agent_clones_no_settings_of_other_programs) {
  const testing::Folder work;
  work.write("from/.claude/tarnvel.yml", "project: {id: shop}\n");
  work.write("from/.claude/settings.json", "{}");
  testing::make_repository(work / "from/.claude");
  const std::string url = (work / "from/.claude").string();
  const fs::path here = work / "here";
  fs::create_directory(here);
  const testing::Env in_an_agents_shell("CLAUDECODE", "1");
  for (const char* folder : {".claude", "code/.claude/rules"}) {
    EXPECT_THAT(command({"clone", url, folder}, "", here), EndsWith("a person may run this\n1"));
  }
  EXPECT_TRUE(list_names(here).empty());
  EXPECT_THAT(command({"clone", url}, "", here), HasSubstr("✔ cloned to " + (here / "claude").string()));
}

TEST_F(Service, a_clone_replaces_clones_of_its_own_repository_only) {
  const testing::Folder work;
  const auto make = [&](const std::string& name) {
    work.write(name + "/tarnvel.yml", "project: {id: shop}\n");
    testing::make_repository(work / name);
    return (work / name).string();
  };
  const std::string ours = make("ours"), strangers = make("strangers");
  const fs::path own = clone_hub(ours, work / "own").path, other = clone_hub(strangers, work / "other").path;
  try {
    ADD_FAILURE() << "found " << hubs::resolve_project("shop", work / "missing");
  } catch (const ExitRequest& request) {
    EXPECT_THAT(request.text, HasSubstr("is ambiguous -- 2 hubs"));
  }

  EXPECT_THAT(clone_hub(ours, work / "again").notes,
              ElementsAre("· " + own.string() + " is no longer listed for this project; its files stay"));
  EXPECT_NE(registry::guid_of(other), "");

  // Git tells no address of a hub that was never shared, nor of one that poses as a repository.
  work.write("local/tarnvel.yml", "project: {id: shop}\n");
  registry::register_hub(work / "local");
  for (const char* file : {"tarnvel.yml", "HEAD", "objects/a", "refs/a"}) {
    work.write("posing/hub/" + std::string(file), "project: {id: shop}\n");
  }
  testing::make_repository(work / "posing");
  EXPECT_TRUE(clone_hub((work / "posing").string(), work / "posed").notes.empty());
}

TEST_F(Service, outlasts_a_cloud_that_is_down_or_answers_nonsense) {
  start();
  const struct {
    int status;
    const char *body, *state, *error;
  } cases[] = {
      {0, "", "idle", "no answer from"},
      {200, "<html>", "idle", "is not that of a Dovrask cloud"},
      {500, R"({"error": ["odd"]})", "idle", "odd"},
      {200, R"({"job": {"id": "..", "type": "chat"}})", "idle", "is not that of a Dovrask cloud"},
      {401, R"({"error": "token-of-the-account is revoked"})", "needs-repair",
       "(… is revoked) — pair it again"},
      {200, R"({"job": 5, "summary_chars": "many"})", "idle", "is not that of a Dovrask cloud"},
      {426, "", "needs-update", "HTTP 426"},
  };
  for (const auto& row : cases) {
    cloud.meddle([row](HttpExchange& request) {
      if (row.status != 0) request.reply(row.status, {}, row.body);
      return true;
    });
    EXPECT_TRUE(eventually([&] {
      const Value now = state();
      return now.get("state").text() == row.state &&
             now.get("last_error").text().find(row.error) != std::string::npos;
    })) << row.body;
  }
  cloud.meddle({});
  EXPECT_THAT(outcome(cloud.offer("implement", {}, {{"params", 7}, {"requested_by", List{}}})),
              StartsWith("failed: "));
  EXPECT_EQ(outcome(implement()), "done: Finished.");
  EXPECT_EQ(state().get("last_error").text(), "");
}

TEST_F(Service, goes_on_when_it_is_paired_again) {
  Pairing revoked;
  revoked.cloud = cloud.url();
  revoked.token = "revoked";
  save_pairing(revoked);
  start();
  EXPECT_TRUE(becomes("needs-repair"));
  connect({cloud.url(), PlayedCloud::CODE});
  EXPECT_TRUE(becomes("idle"));
}

TEST_F(Service, claims_nothing_while_paused_and_runs_once_for_an_account) {
  write_text(_paused_flag(), "");
  const std::string id = implement();
  start();
  EXPECT_TRUE(becomes("paused"));
  EXPECT_TRUE(cloud.posts("claim").empty());
  EXPECT_EQ(command({"runner", "start", "--account", "acme"}),
            "✘ a runner for acme is already running (pid " + std::to_string(process->pid()) + ")\n1");
  remove_tree(_paused_flag());
  EXPECT_EQ(outcome(id), "done: Finished.");
  EXPECT_TRUE(state().get("live").boolean());
  EXPECT_EQ(state().get("cloud_limit").integer(), 300);

  stop();
  EXPECT_FALSE(state().get("live").boolean());
  EXPECT_FALSE(is_file(runner_pid_file("acme")));
}

TEST_F(Service, ends_with_its_account) {
  pair();
  Child runner(argv({"runner", "start"}));
  EXPECT_TRUE(becomes("idle"));
  EXPECT_EQ(command({"runner", "remove", "zeta"}), "✘ no pairing matches 'zeta' — paired: acme\n1");
  EXPECT_THAT(command({"runner", "remove", "acme"}), StartsWith("✔ removed "));
  EXPECT_EQ(runner.wait(60), 0);
  EXPECT_TRUE(state().is_null());
}

TEST_F(Service, never_outlives_its_supervisor) {
  pair();
  Child supervisor(argv({"runner", "supervise"}));
  EXPECT_TRUE(becomes("idle"));
  supervisor.end_tree(0);
  EXPECT_TRUE(eventually([] { return !state().get("live").boolean(); }));
}

TEST_F(Service, lets_the_agent_update_itself) {
  const testing::Folder bin;
  const fs::path claude = testing::write_program(
      bin / "claude", "#!/bin/sh\n[ \"$1\" = update ] && echo checking && echo now 9.9\n");
  const testing::Env variable("TARNVEL_CLAUDE", claude.string());
  EXPECT_EQ(update_agent(), "✔ now 9.9");
  testing::write_program(bin / "claude", "#!/bin/sh\necho no network >&2; exit 1\n");
  EXPECT_EQ(command({"runner", "update-agent"}), "✘ claude update failed — no network\n1");
}

}  // namespace
}  // namespace tarnvel::runner
