/*
 * Checks how a pack reference becomes a loaded pack: parsing it, searching the folders for the
 * version, and turning to the content service when the disk does not settle the matter. The
 * fixture is that service itself, so a test steers its answers through `serves_` and `current_`
 * and reads from `asked_` how often it was called. Packs are real files in a temporary folder,
 * written before the lookup that should find them. Since answers are remembered, later moments are
 * passed to `_serve` as a number instead of being waited for.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/core/packs/machine_fixture.h"
#include "tarnvel/core/packs/shared.h"

namespace tarnvel::packs {
namespace {

using ::testing::HasSubstr;

// About the smallest document that `_validate` accepts. The three statuses cover backlog, rework
// and closed, the stages every status set needs, and `sections` is a required key even when it is
// empty.
std::string pack_text(const std::string& id, int version) {
  return "{ pack: 1, id: " + id + ", version: " + std::to_string(version) +
         ", domain: d, task_type: t, name: Pack, scheduling: none, sections: [], card_types: [{ id: task, "
         "statuses: [{ name: A, stage: backlog, progress: 0 }, { name: B, stage: rework, progress: 5 }, "
         "{ name: C, stage: closed, progress: 100 }] }] }\n";
}

/// The service can be told what to answer.
class Finding : public Machine {
 protected:
  // Folder names and content agree on id and version, because a pack in a version folder is
  // refused when they differ.
  void put(const std::string& root, const std::string& id, int version) {
    folder_.write(root + "/" + id + "/" + std::to_string(version) + "/pack.yml", pack_text(id, version));
  }
  // Gives "" when the pack loads. The type stands before the message so that a test can tell
  // `PackUnavailable` from a plain `PackError`; other exceptions pass through.
  std::string error_of(const std::string& ref, const fs::path& hub = {}) {
    try {
      load_pack(ref, hub);
      return "";
    } catch (const PackError& e) {
      return std::string(e.type()) + ": " + e.what();
    }
  }

  std::vector<fs::path> pack_roots() override { return {folder_ / "cloud-a", folder_ / "cloud-b"}; }
  // The same root for every hub, so naming a hub puts `cloud-b` before `cloud-a`.
  std::optional<fs::path> packs_root(const Value&) override { return folder_ / "cloud-b"; }
  fs::path pack(const fs::path&, const std::string& id, std::optional<std::int64_t> version) override {
    // Counted before the throw, so failed calls show up in `asked_` too.
    ++asked_;
    if (!serves_) throw content::ContentUnavailable("the line is dead");
    const int number = version ? static_cast<int>(*version) : current_;
    put("cloud-a", id, number);
    return folder_ / "cloud-a" / id / std::to_string(number) / "pack.yml";
  }

  bool serves_ = false;
  int asked_ = 0, current_ = 4;
};

TEST(References, IdAndVersion) {
  EXPECT_EQ(parse_ref("sample"), (PackRef{"sample", {}}));
  EXPECT_EQ(parse_ref(" sample@3 "), (PackRef{"sample", 3}));
  EXPECT_EQ(parse_ref("2-steps@007"), (PackRef{"2-steps", 7}));
  // Digits of other scripts are refused as well, and the last entry shows that the message quotes
  // the reference with its blanks.
  for (const std::string bad :
       {"", "Sample", "-a", "a b", "a@", "@1", "a@1.0", "a@v1", "a@1@2", "a@٣", " ä "}) {
    try {
      parse_ref(bad);
      FAIL() << bad;
    } catch (const PackError& e) {
      EXPECT_EQ(e.message(), "invalid pack reference '" + bad + "' (expected <id> or <id>@<version>)");
    }
  }
}

TEST_F(Finding, FirstRootWinsForEachVersion) {
  put("data/packs", "ops", 2);
  put("data/packs", "ops", 3);
  put("mine", "ops", 2);
  put("cloud-a", "ops", 5);
  put("cloud-b", "ops", 5);
  // Three things that are no version: a folder without a `pack.yml`, a name that is not all
  // digits, and a plain file.
  folder_.write("mine/ops/7/other.yml", "");
  folder_.write("mine/ops/v8/pack.yml", "");
  folder_.write("mine/ops/9", "");

  EXPECT_EQ(_versions_of("ops"), (VersionIndex{{2, folder_ / "mine/ops/2/pack.yml"},
                                               {3, folder_ / "data/packs/ops/3/pack.yml"},
                                               {5, folder_ / "cloud-a/ops/5/pack.yml"}}));
  EXPECT_EQ(_versions_of("ops", folder_ / "cloud-b").at(5), folder_ / "cloud-b/ops/5/pack.yml");
  EXPECT_EQ(load_pack("ops@5", folder_ / "hub").path, folder_ / "cloud-b/ops/5/pack.yml");
  EXPECT_EQ(asked_, 0);
}

TEST_F(Finding, CurrentVersionComesFromTheService) {
  // Version 5 is on the disk, yet a reference without a version follows the service and gives 4.
  for (int version = 1; version <= 5; ++version) put("mine", "current", version);
  serves_ = true;
  EXPECT_EQ(load_pack("current").version, 4);
  current_ = 2;
  EXPECT_EQ(load_pack("current").version, 4);  // remembered
  EXPECT_EQ(asked_, 1);
  EXPECT_EQ(load_pack("current", folder_ / "hub").version, 2);  // each hub for itself
  // The answer 4 still holds after 59 seconds; after 61 the service is asked again and gives 2.
  EXPECT_EQ(_serve("current", {}, "", mono_now() + 59), 4);
  EXPECT_EQ(_serve("current", {}, "", mono_now() + 61), 2);
}

TEST_F(Finding, MachinesCopyStandsInWithOneWarning) {
  put("mine", "offline", 1);
  put("mine", "offline", 3);
  const Capture output;
  EXPECT_EQ(load_pack("offline").version, 3);
  EXPECT_EQ(load_pack("offline").version, 3);
  EXPECT_EQ(output.text(),
            "⚠ the pack offline is not on this machine — the line is dead — this machine's copy offline@3 is "
            "used\n");
}

TEST_F(Finding, MissingVersionIsServedOrNamed) {
  put("mine", "pinned", 1);
  const std::string failure = "PackUnavailable: the pack pinned@2 is not on this machine — the line is dead";
  EXPECT_EQ(error_of("pinned@2"), failure);
  serves_ = true;
  EXPECT_EQ(error_of("pinned@2"), failure);  // remembered for a minute
  EXPECT_EQ(asked_, 1);
  // Past the minute the service is asked a second time and writes version 2 to the disk, where the
  // next load finds it without a third call.
  EXPECT_EQ(_serve("pinned", 2, "", mono_now() + 61), 2);
  EXPECT_EQ(load_pack("pinned@2").version, 2);
  EXPECT_EQ(asked_, 2);
}

TEST_F(Finding, CompanionPackageKeepsTheServiceOut) {
  put("data/dovrask_content/packs", "local", 1);
  put("data/dovrask_content/packs", "local", 12);
  const Capture output;
  EXPECT_EQ(load_pack("local", folder_ / "hub").version, 12);
  EXPECT_EQ(error_of("local@3"), "PackError: pack 'local' has no version 3 (available: [1, 12])");
  // Creates the folder `mine`, since the message names existing search folders.
  folder_.write("mine/README.md", "");
  EXPECT_EQ(error_of("ghost"), "PackError: unknown pack 'ghost' — nothing named that under " +
                                   (folder_ / "mine").string() + " · " +
                                   (folder_ / "data/dovrask_content/packs").string());
  EXPECT_EQ(output.text(), "");
  EXPECT_EQ(asked_, 0);
}

TEST_F(Finding, FilesThatCannotBeRead) {
  folder_.write("mine/broken/1/pack.yml", "pack: [1\n");
  EXPECT_THAT(error_of("broken@1"), HasSubstr(path_text("broken/1/pack.yml") + ": not valid YAML — "));
  // The byte is é in Latin-1 and not valid UTF-8, so reading fails before any YAML is parsed.
  folder_.write("mine/latin/1/pack.yml", "name: caf\xE9\n");
  EXPECT_THROW(load_pack("latin@1"), DecodeError);
}

}  // namespace
}  // namespace tarnvel::packs
