/*
 * Tests what the machine keeps on disk, and the reports made from it, through the functions that
 * callers use. The fixture points TARNVEL_REGISTRY_DIR at a folder, so a file written there by
 * hand is what the functions read. Most tests build up state step by step, so the order of their
 * lines matters. Local HttpServer instances stand in for the git host and the cloud.
 */
#include "tarnvel/machine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>

#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tests/support/folder.h"

namespace tarnvel::runner {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

class Machine : public ::testing::Test {
 protected:
  // Goes through save_pairing and returns its result, so the key is filled in. The token is a
  // fixed word that tests can look for in text that must not hold it.
  static Pairing pair(std::string org, std::string cloud, bool serve_org = false) {
    Pairing pairing;
    pairing.org = org;
    pairing.cloud = cloud;
    pairing.token = "secret";
    pairing.serve_org = serve_org;
    return save_pairing(pairing);
  }

  // Must come before own_folder, whose initializer takes the path from it. Members are also
  // destroyed in reverse, so the variable is dealt with while the folder object still exists.
  const testing::Folder folder;
  const testing::Env own_folder{"TARNVEL_REGISTRY_DIR", folder.path().string()};
};

TEST_F(Machine, pairings_come_from_the_runners_folder) {
  EXPECT_TRUE(read_pairings().empty());

  // The second entry has a key only, to show that missing fields read as empty text.
  folder.write("pairings.json",
               R"([{"key": "acme", "org": "Acme", "cloud": "https://a.example", "company": "Acme Ltd",)"
               R"( "workspace_name": "Shop", "name": "desk", "serve_org": true, "token": "secret"},)"
               R"( {"key": "zeta"}])");
  const auto pairings = read_pairings();
  ASSERT_EQ(pairings.size(), 2u);
  EXPECT_EQ(pairings[0].key, "acme");
  EXPECT_EQ(pairings[0].workspace_name, "Shop");
  EXPECT_EQ(pairings[0].token, "secret");
  EXPECT_EQ(pairings[1].key, "zeta");
  EXPECT_EQ(pairings[1].cloud, "");

  // An empty file, a map in place of a list and broken JSON are all errors, unlike a missing file,
  // which reads as no pairings. Saving throws as well, so a damaged list is not replaced by a new
  // one.
  for (const char* broken : {"", "{}", "[{]"}) {
    folder.write("pairings.json", broken);
    EXPECT_THROW(read_pairings(), ParseError) << broken;
    EXPECT_THROW(pair("acme", "https://a.example"), ParseError) << broken;
  }
}

TEST_F(Machine, a_cloud_that_is_paired_again_keeps_its_place_and_key) {
  EXPECT_EQ(pair("Acme Ltd", "https://a.example", true).key, "acme-ltd");
  // Becomes "acme-ltd" like the org before it, so it needs the number.
  EXPECT_EQ(pair("../acme ltd", "https://b.example").key, "acme-ltd-2");
  EXPECT_EQ(pair("", "https://c.example:8/app").key, "c-example-8");
  // The first cloud now gets an org equal to the second one's key. This sets up the checks below:
  // the entry keeps its place and key, and looking up that text finds the second cloud.
  pair("acme-ltd-2", "https://a.example");

  const std::vector<Pairing> pairings = read_pairings();
  ASSERT_EQ(pairings.size(), 3u);
  EXPECT_EQ(pairings[0].key + " " + pairings[0].org, "acme-ltd acme-ltd-2");
  // The second pairing did not ask for this, but the first one did.
  EXPECT_TRUE(pairings[0].serve_org);
  EXPECT_EQ(find_pairing("acme-ltd-2")->cloud, "https://b.example");
  EXPECT_EQ(find_pairing("../acme ltd")->cloud, "https://b.example");
  EXPECT_FALSE(find_pairing(""));
  if (HOST_STYLE == Style::POSIX) {
    // Takes away the owner's bits and expects nothing to be left, so group and others have no
    // access to the file with the tokens.
    EXPECT_EQ(fs::status(folder / "pairings.json").permissions() & ~fs::perms::owner_all, fs::perms::none);
  }

  // Gives the removal a state file to delete along with the entry.
  write_text(state_file("acme-ltd"), "{}");
  EXPECT_TRUE(remove_pairing("acme-ltd"));
  EXPECT_FALSE(remove_pairing("acme-ltd"));
  EXPECT_FALSE(is_file(state_file("acme-ltd")));
}

TEST_F(Machine, accounts_that_are_paired_at_once_are_all_kept) {
  // All 16 share an org, so each save has to see the keys of those before it. The keys run from
  // "acme" and "acme-2" up to "acme-16", and the last exists only if no save was lost.
  parallel_for(16, [](std::size_t i) { pair("acme", "https://" + std::to_string(i) + ".example"); });
  EXPECT_EQ(read_pairings().size(), 16u);
  EXPECT_TRUE(find_pairing("acme-16"));
}

TEST_F(Machine, the_status_tells_who_lives_and_holds_no_token) {
  pair("a", "https://a.example");
  // The stored flags are wrong on purpose: "a" says it is not live but has the pid of this running
  // test, and "b" says it is live with pid 0. The report has to go by the process.
  write_text(state_file("a"), json_line(Map{{"org", "a"}, {"live", false}, {"pid", own_pid()}}));
  write_text(state_file("b"), R"({"org": "b", "live": true, "pid": 0})");
  // Broken JSON is left out of the report, hence two states and not three.
  write_text(state_file("c"), "{");
  const Value report = status_report();
  ASSERT_EQ(report.get("states").list().size(), 2u);
  EXPECT_TRUE(report.get("states").list()[0].get("live").boolean());
  EXPECT_FALSE(report.get("states").list()[1].get("live").boolean());
  EXPECT_THAT(json_line(report.get("pairings")), AllOf(HasSubstr("a.example"), Not(HasSubstr("secret"))));
}

TEST_F(Machine, settings_are_kept_and_checked) {
  // With no settings file, updates are automatic, every hub is allowed and there is no cap.
  EXPECT_EQ(update_policy(), "automatic");
  EXPECT_TRUE(machine_allow().has_hub("any"));
  EXPECT_EQ(machine_summary_cap(), std::nullopt);

  // Limits the types only, so hubs stay open. The job_proof value has to survive the changes
  // below, which do not touch it.
  folder.write("machine.json", R"({"job_proof": "required", "allow": {"types": ["chat"]}})");
  EXPECT_TRUE(machine_allow().has_hub("any"));
  EXPECT_FALSE(machine_allow().has_type("implement"));
  set_update_policy("manual");
  // Trimming makes " g " equal to "g", and the empty text is dropped, so one hub is left. The
  // empty list of types is kept as a list.
  set_allow({" g ", "", "g"}, {});
  set_summary_cap(200);
  // Case counts, and 200 is the lowest cap taken here. The settings compared next show that
  // neither refused call changed anything.
  EXPECT_THROW(set_update_policy("Manual"), ValueError);
  EXPECT_THROW(set_summary_cap(199), ValueError);
  EXPECT_EQ(json_line(machine_settings()),
            R"({"update_policy": "manual", "allow": {"hubs": ["g"], "types": []}, "summary_chars": 200,)"
            R"( "job_proof": "required", "ledger_max_mb": null})");
}

TEST_F(Machine, damaged_settings_allow_nothing) {
  // The first text does not parse because of its last comma; the second parses but has values of
  // the wrong kind. Both end in the strict answers, unlike a missing file.
  for (const char* damaged : {R"({"job_proof": "required",})", R"({"allow": "none", "update_policy": 1})"}) {
    folder.write("machine.json", damaged);
    EXPECT_FALSE(machine_allow().has_type("chat")) << damaged;
    EXPECT_EQ(update_policy(), "manual") << damaged;
  }
}

TEST_F(Machine, every_new_key_of_a_person_waits_to_be_accepted) {
  // Nobody can be accepted before meet_person has stored a key for them.
  EXPECT_FALSE(accept_person("u1"));
  EXPECT_FALSE(meet_person("u1", "ada", "k1"));
  EXPECT_TRUE(accept_person("u1"));
  EXPECT_TRUE(meet_person("u1", "ada", "k1"));
  // That "k1" was accepted does not help "k2", and the row below turns to not accepted because one
  // of two keys waits.
  EXPECT_FALSE(meet_person("u1", "ada", "k2"));
  EXPECT_THAT(json_line(people_rows()),
              HasSubstr(R"("user_id": "u1", "handle": "ada", "accepted": false, "keys": 2)"));
  EXPECT_TRUE(forget_person("u1"));
  EXPECT_TRUE(people_rows().empty());
}

TEST_F(Machine, a_sign_in_is_stored_only_when_the_service_accepts_it) {
  HttpServer service(0, [](HttpExchange& request) {
    // Only one exact header gets a 200, so the address and token must arrive joined and encoded as
    // expected.
    const bool known = request.header("Authorization") == "Basic YUBiOmdvb2Q=";
    request.reply(known ? 200 : 401, {}, R"({"username": "ada"})");
  });
  service.start();
  const testing::Env api("TARNVEL_BITBUCKET_API", "http://127.0.0.1:" + std::to_string(service.port()));
  // The empty token is refused before any request is made, the other by the service's 401. The
  // check that no sign-in exists comes after all the failures.
  for (const char* token : {"", "bad"}) EXPECT_FALSE(set_host("bitbucket", "a@b", token).ok);
  EXPECT_FALSE(set_host("other", "a@b", "good").ok);
  EXPECT_FALSE(host_sign_in("bitbucket"));

  EXPECT_EQ(set_host("bitbucket", "a@b", "good\n").detail, "this machine is signed in to Bitbucket as ada");
  EXPECT_EQ(host_sign_in("bitbucket")->token, "good");
  EXPECT_THAT(json_line(hosts_rows()), AllOf(HasSubstr("ada"), Not(HasSubstr("good"))));
  EXPECT_TRUE(forget_host("bitbucket"));
}

TEST_F(Machine, accepts_single_keys_of_a_person) {
  const std::string key_one = "a2V5IG9uZQ==", key_two = "a2V5IHR3bw==", forged = "Zm9yZ2Vk";
  // Reads the fingerprints from people_rows, where a user would find them, so the test accepts and
  // forgets keys by what is shown.
  const auto waiting = [] {
    std::vector<std::string> fingerprints;
    const Value person = people_rows().front();
    for (const Value& key : person.get("waiting").list()) fingerprints.push_back(key.get("key").text());
    return fingerprints;
  };
  EXPECT_FALSE(meet_person("u1", "ada", key_one));
  EXPECT_TRUE(accept_person("u1"));
  // The name from the first meeting stays, whatever the same key calls itself later.
  EXPECT_EQ(meet_person("u1", "another name", key_one), "ada");

  // Somebody else's key locks nobody out, and is not taken for the person's.
  EXPECT_FALSE(meet_person("u1", "mallory", forged));
  EXPECT_EQ(meet_person("u1", "ada", key_one), "ada");
  EXPECT_FALSE(meet_person("u1", "ada", key_two));
  EXPECT_FALSE(accept_person("u1")) << "one of two, but which?";
  EXPECT_EQ(people_rows().front().get("handle").text(), "ada");
  ASSERT_EQ(waiting().size(), 2u);
  // Written out in full, so a change to the digest, its length or its grouping shows up here.
  EXPECT_EQ(waiting().back(), "c37e e9c4 df69 d2e9");
  EXPECT_TRUE(accept_person("u1", waiting().back()));
  EXPECT_EQ(meet_person("u1", "", key_two), "ada");
  EXPECT_FALSE(meet_person("u1", "", forged));
  // Only the forged key still waits at this point. Forgetting it leaves two accepted keys, which
  // makes the person accepted as a whole again.
  EXPECT_TRUE(forget_person("u1", waiting().front()));
  EXPECT_TRUE(people_rows().front().get("accepted").boolean());
  // The start of a fingerprint is not enough; all of it must match.
  EXPECT_FALSE(accept_person("u1", "c37e"));

  // As they were stored when a person was accepted as a whole.
  folder.write("people.json", R"({"u1": {"handle": "ada", "keys": ["a", "b"], "accepted": true, "at": ""}})");
  EXPECT_EQ(meet_person("u1", "", "b"), "ada");
}

TEST_F(Machine, a_signed_request_belongs_to_one_job_until_that_is_done) {
  EXPECT_TRUE(take_request("n1", "job 1"));
  // Asking twice for the same job is allowed, so it can be tried again.
  EXPECT_TRUE(take_request("n1", "job 1"));
  EXPECT_FALSE(take_request("n1", "job 2"));
  spend_request("job 1");
  // Once spent, the nonce is refused even to the job that owned it.
  EXPECT_FALSE(take_request("n1", "job 1"));
  EXPECT_TRUE(take_request("n2", "job 2"));
}

TEST_F(Machine, hub_names_are_replaced_account_by_account) {
  remember_hub_names(json_parse(R"({"hubs": [{"guid": "g1", "name": "One"}]})"), "A");
  // The bare number has no guid and is skipped without spoiling the rest of the list.
  remember_hub_names(json_parse(R"({"hubs": [{"guid": "g2", "name": "Two"}, 5]})"), "B");
  // The empty list removes "g1" from account A. The next answer has no list at all, so B keeps
  // "g2".
  remember_hub_names(json_parse(R"({"hubs": []})"), "A");
  remember_hub_names(Map(), "B");
  EXPECT_EQ(json_line(hub_names()), R"({"g2": {"name": "Two", "account": "B"}})");
}

TEST_F(Machine, a_full_log_moves_on_and_five_old_ones_are_kept) {
  // Each line is 1048576 characters plus its prefix, enough to fill a log. Seven full logs and
  // then a short line leave the short one in runner.log and the last five full ones beside it.
  for (int round = 0; round < 7; ++round) log_line("a", std::string(1 << 20, 'x'));
  // A line break would split the entry, and its second half would no longer carry the account's
  // name.
  EXPECT_THAT(log_line("a", "two\nlines"), EndsWith(" a two lines"));
  EXPECT_THAT(list_names(folder / "logs"),
              ElementsAre("rotation.lock", "runner.1.log", "runner.2.log", "runner.3.log", "runner.4.log",
                          "runner.5.log", "runner.log"));
  EXPECT_LT(folder.read("logs/runner.log").size(), 40u);

  // A job's name must not wipe out the line above for whoever reads the log in a terminal.
  EXPECT_THAT(log_line("a", "job \x1B[1A\x1B[2K"), EndsWith(" job �[1A�[2K"));
}

TEST_F(Machine, a_report_tells_of_its_own_account_only) {
  // Atomic because the test changes it while the server may be reading it to answer.
  std::atomic<int> status = 200;
  HttpServer cloud(0, [&](HttpExchange& request) {
    request.reply(status, {}, status == 200 ? R"({"id": "0123456789"})" : R"({"error": "bad token secret"})");
  });
  cloud.start();
  const Pairing pairing = pair("a", "http://127.0.0.1:" + std::to_string(cloud.port()));
  // Writes 0 to 200, one line more than a report holds, so the first is cut and the last must be
  // 200. The other account's line comes later still and must not take its place.
  for (int i = 0; i < 201; ++i) log_line("a", std::to_string(i));
  log_line("b", "a stranger");
  const Value report = build_report(pairing, "slow");
  ASSERT_EQ(report.get("log").list().size(), 200u);
  EXPECT_THAT(report.get("log").list().back().text(), EndsWith(" a 200"));

  EXPECT_EQ(send_report(pairing, report).line, "✔ report 01234567 sent to " + pairing.cloud);
  // The error text quotes the token, so the outcome must show it blotted out.
  status = 401;
  EXPECT_EQ(send_report(pairing, report).line, "✘ " + pairing.cloud + ": report not sent — bad token …");
  cloud.stop();
  // With the server stopped the request itself fails, which must come back as an outcome and not
  // as an exception.
  EXPECT_FALSE(send_report(pairing, report).accepted);
}

}  // namespace
}  // namespace tarnvel::runner
