/*
 * Signs small engine archives, offers them through the fixture's cloud and checks what the
 * installation looks like afterwards. write_engine lays out a folder with a marker file that tells
 * its version, archive_of packs one, and update plays the cloud for a single offer and turns the
 * result into a text to compare. Later tests put a real program in the installed one's place, so
 * that a supervisor and a runner meet an engine that changes under them.
 */
#include "tarnvel/runner/updates.h"

#include "tarnvel/runner/runner_fixture.h"

namespace tarnvel::runner {
namespace {

class Updates : public RunnerTest {
 protected:
  Updates() {
    pair();
    installation.emplace(write_engine(home, "1.9.0"));
  }

  /// Its program.
  static fs::path write_engine(const testing::Folder& folder, const std::string& version) {
    folder.write("engine/release.json", json_line(Map{{"version", version}}));
    // A marker named after the version: were two engines unpacked over each other, both markers
    // would lie there.
    folder.write("engine/share/tarnvel/of-" + version, "");
    return testing::write_program(folder / "engine/bin/tarnvel", "#!/bin/sh\necho dovrask " + version + "\n");
  }
  static std::string archive_of(const std::string& version) {
    const testing::Folder folder;
    write_engine(folder, version);
    EXPECT_TRUE(run({"tar", "-czf", "a.tgz", "engine"}, {.cwd = folder.path()}).ok());
    return folder.read("a.tgz");
  }

  /// What comes of a release that claims to be `version`, of which `archive` was signed and `served` arrives.
  std::string update(const std::string& version, const std::string& archive, const std::string& served,
                     const char* key = "ours") {
    // Signs the name together with the digest of `archive`, not of `served`, so a test can let
    // other bytes arrive than were signed.
    const std::string signature =
        base64(release_verify::sign(release_verify::release_message("../e 1.tgz", sha256_hex(archive)), key));
    cloud.meddle([=](HttpExchange& request) {
      // The name has a slash and a space, so the client must escape it into one segment: "../e
      // 1.tgz" is asked for as "..%2Fe%201.tgz". Other requests get the offer.
      const bool is_download = request.target() == "/api/runner/release/..%2Fe%201.tgz";
      request.reply(
          200, {},
          is_download
              ? served
              : json_line(Map{{"name", "../e 1.tgz"}, {"version", version}, {"signature", signature}}));
      return true;
    });
    const Cloud account(read_pairings().front());
    const std::optional<Release> release = installation->newer_release(account);
    if (!release) return "nothing newer";
    try {
      // This ring takes the place of the built-in keys and knows "ours" alone.
      installation->install(
          account, *release,
          {{std::string(release_verify::KEY_ID), base64(release_verify::public_key("ours"))}});
      return "installed";
    } catch (const Error& error) {
      return error.message();
    }
  }
  void expect_untouched() const {
    EXPECT_EQ(installation->version(), "1.9.0");
    // Neither a former engine nor a half-unpacked one may lie beside it.
    EXPECT_THAT(list_names(home.path()), ElementsAre("engine"));
    EXPECT_THAT(list_names(home / "engine/share/tarnvel"), ElementsAre("of-1.9.0"));
  }

  const testing::Folder home;
  // Optional because its path exists only after the constructor has written the engine.
  std::optional<Installation> installation;
};

TEST_F(Updates, a_good_release_takes_the_engines_place) {
  // 1.10.0 is newer than 1.9.0 by number, though not as text. The second round starts with an
  // engine.old already there, which has to give way.
  for (const char* version : {"1.10.0", "2.0.0"}) {
    const std::string archive = archive_of(version);
    EXPECT_EQ(update(version, archive, archive), "installed");
    EXPECT_EQ(installation->version(), version);
    EXPECT_THAT(list_names(home / "engine"), ElementsAre("bin", "release.json", "share"));
    EXPECT_THAT(list_names(home / "engine/share/tarnvel"), ElementsAre("of-" + std::string(version)));
    EXPECT_THAT(list_names(home.path()), ElementsAre("engine", "engine.old"));
  }
  EXPECT_THAT(cloud.received(), HasSubstr("/api/runner/release?tag=dovrask"));
}

TEST_F(Updates, a_bad_release_leaves_the_engine_untouched) {
  const std::string good = archive_of("2.0.0"), older = archive_of("1.8.0");
  std::string changed = good;
  changed[4] ^= 1;  // its date, which unpacking would not mind
  EXPECT_THAT(update("2.0.0", good, changed), HasSubstr("does not verify"));
  EXPECT_THAT(update("2.0.0", good, good, "a forger's"), HasSubstr("does not verify"));
  // Older, equal and unreadable versions end at newer_release, so install is not reached.
  for (const char* version : {"1.8.0", "1.9.0", "latest", ""})
    EXPECT_EQ(update(version, older, older), "nothing newer");
  // Signature and offer are in order here; the version inside the archive decides.
  EXPECT_EQ(update("2.0.0", older, older),
            "the release holds the engine '1.8.0', which is not newer — nothing installed");
  // Properly signed, so this gets past the signature and fails at unpacking.
  EXPECT_THAT(update("2.0.0", "no archive", "no archive"), HasSubstr(" failed — "));
  expect_untouched();
}

TEST_F(Updates, never_replace_a_folder_that_holds_other_things) {
  home.write("engine/share/fonts/a.ttf", "");
  const std::string good = archive_of("2.0.0");
  EXPECT_THAT(update("2.0.0", good, good), HasSubstr("fonts is no part of the engine"));
  expect_untouched();
}

TEST_F(Updates, a_killed_one_leaves_no_machine_without_an_engine) {
  SKIP_ON_WINDOWS("a folder whose program runs cannot be moved");
  const fs::path program = home / "engine/bin/tarnvel";
  // The shell script only prints a version; a supervisor needs the real program.
  fs::remove(program);
  fs::copy_file(argv({}).front(), program);
  Child supervisor({program.string(), "runner", "supervise"});
  EXPECT_TRUE(becomes("idle"));
  // As it is between the two steps by which folders are replaced where they cannot be exchanged.
  fs::rename(home / "engine", home / "engine.old");
  // The supervisor still runs from the moved folder, and must start the next runner although its
  // own path is empty.
  const std::int64_t before = state().get("pid").integer();
  run({"kill", "-s", "KILL", std::to_string(before)});
  EXPECT_TRUE(
      eventually([&] { return state().get("live").boolean() && state().get("pid").integer() != before; }));
  EXPECT_TRUE(is_file(program));
}

TEST_F(Updates, are_for_an_engine_that_came_as_an_archive) {
  EXPECT_EQ(command({"runner", "update"}),
            "✘ this engine was not installed by the runner — update it where it came from\n1");
}

TEST_F(Updates, a_runner_shows_what_is_offered_and_makes_way_for_a_new_engine) {
  const fs::path program = home / "engine/bin" / fs::path(argv({}).front()).filename();
  fs::remove(program);
  fs::copy_file(argv({}).front(), program);
  // Here release.json lies where Installation looks for it, two folders above the program, so the
  // command is not refused.
  EXPECT_EQ(fold_crlf(run({program.string(), "runner", "update"}).out), "· up to date\n");
  // The offer has no signature. Whatever is not a GET goes on to the fixture's usual answers.
  cloud.meddle([](HttpExchange& request) {
    if (request.method() != "GET") return false;
    request.reply(200, {}, R"({"name": "e.tgz", "version": "2.0.0"})");
    return true;
  });
  {
    Child runner({program.string(), "runner", "start"});
    EXPECT_TRUE(eventually(
        [] { return state().get("last_error").text().starts_with("no update: e.tgz is offered without"); }));
  }

  set_update_policy("manual");
  // Else the error of the first runner could still be read below.
  remove_tree(state_file("acme"));
  Child runner({program.string(), "runner", "start"});
  EXPECT_TRUE(becomes("idle"));
  // Joined, so that the comparison also demands an empty last_error: under this policy the
  // unsigned offer is shown and not complained about.
  EXPECT_EQ(json_line(state().get("update")) + state().get("last_error").text(), R"({"version": "2.0.0"})");
  // Stands in for an update by another process, which the running one has to notice by itself.
  write_text(home / "engine/release.json", R"({"version": "2.0.0"})");
  EXPECT_EQ(runner.wait(60), EXIT_UPDATED);
}

}  // namespace
}  // namespace tarnvel::runner
