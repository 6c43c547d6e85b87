/*
 * Runs the registry's functions against real folders and the JSON file they keep, so that a test
 * can also write that file by hand or read what a change has left in it. The fixture's environment
 * variable moves the registry to a folder "machine" of its own, and the tests reach it through the
 * public functions. The last two tests add a second list for the runner and a lock that is already
 * taken.
 */
#include "tarnvel/core/registry.h"

#include <gmock/gmock.h>

#include <thread>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::registry {
namespace {

using tarnvel::testing::Env;
using tarnvel::testing::Folder;
using ::testing::HasSubstr;
using ::testing::MatchesRegex;

class Registry : public ::testing::Test {
 protected:
  fs::path hub(const std::string& name) {
    fs::create_directories(folder / name);
    return folder / name;
  }
  Value stored() { return json_parse(folder.read("machine/registry.json")); }

  // Has to stay above `place`: members are initialized in the order of declaration, and the path
  // of `place` is built from `folder`.
  Folder folder;
  Env place{"TARNVEL_REGISTRY_DIR", (folder / "machine").string()};
};

TEST_F(Registry, ListsAFolderOnceUnderOneGuid) {
  const std::string guid = register_hub(hub("shop"), "https://cloud.example", "hub-0d9f3c1e");
  EXPECT_EQ(guid, "hub-0d9f3c1e");
  SKIP_WITHOUT_LINKS();
  fs::create_directory_symlink(folder / "shop", folder / "link");
  // The link leads to a folder that is listed, so the guid offered here is ignored and the first
  // one comes back.
  EXPECT_EQ(register_hub(folder / "link", "", "another-guid"), guid);
  EXPECT_EQ(guid_of(folder / "link"), guid);

  // This guid is well-formed but taken, so a random UUID is made instead: the pattern fixes the
  // version digit 4 and the variant digit 8, 9, a or b.
  const std::string other = register_hub(hub("büro"), "", guid);
  EXPECT_THAT(other, MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));

  const Map hubs = list_hubs();
  ASSERT_EQ(hubs.size(), 2u);
  EXPECT_EQ(hubs.begin()->first, guid);
  EXPECT_EQ(entry_of(guid).get("cloud"), "https://cloud.example");
  EXPECT_THAT(folder.read("machine/registry.json"), HasSubstr("büro"));
  EXPECT_TRUE(folder.read("machine/registry.json").ends_with("}\n"));
}

TEST_F(Registry, TrashIsAMarkThatARestoreOrARegistrationRemoves) {
  const std::string guid = register_hub(hub("shop"));
  trash_hub(guid);
  EXPECT_TRUE(list_hubs().empty());
  const Value since = list_hubs("trashed").get(guid).get("trashed_at");
  EXPECT_THAT(since.text(), MatchesRegex(".*T.*\\+00:00"));
  // Trashing twice keeps the first time stamp.
  trash_hub(guid);
  EXPECT_EQ(entry_of(guid).get("trashed_at"), since);

  restore_hub(guid);
  EXPECT_FALSE(entry_of(guid).has("trashed_at"));
  trash_hub(guid);
  EXPECT_EQ(register_hub(folder / "shop"), guid);
  EXPECT_EQ(list_hubs().size(), 1u);

  trash_hub(guid);
  fs::remove_all(folder / "shop");
  EXPECT_THROW(restore_hub(guid), OsError);
  EXPECT_EQ(guid_of(folder / "shop"), "");
  unregister(guid);
  // Removing an unknown guid does nothing, whereas trashing one is a `LookupError`.
  unregister(guid);
  EXPECT_TRUE(entry_of(guid).empty());
  EXPECT_THROW(trash_hub(guid), LookupError);
  EXPECT_THROW(register_hub(folder / "shop"), OsError);
}

TEST_F(Registry, KeepsWhatItDoesNotKnow) {
  const std::string path = hub("shop").generic_string();
  folder.write("machine/registry.json",
               R"({"colour": "blue", "hubs": {"known-guid": {"path": ")" + path +
                   R"(", "state": "active", "pinned": true}, "pathless-guid": {"state": "active"}}})");
  EXPECT_EQ(list_hubs().size(), 1u);
  // A change rewrites the file, which must carry over unknown keys and also the entry that
  // `list_hubs` leaves out.
  trash_hub("known-guid");
  EXPECT_EQ(stored().get("colour"), "blue");
  EXPECT_EQ(entry_of("known-guid").get("pinned"), true);
  EXPECT_TRUE(stored().get("hubs").map().has("pathless-guid"));
  EXPECT_THROW(restore_hub("pathless-guid"), OsError) << "it names no folder, not the working one";
}

TEST_F(Registry, ABrokenFileCountsAsEmptyAndIsKept) {
  const Capture capture;
  folder.write("machine/registry.json", "{\"hubs\": ");
  EXPECT_TRUE(list_hubs().empty());
  register_hub(hub("shop"));
  EXPECT_EQ(folder.read("machine/registry.json.bad"), "{\"hubs\": ");
  // Valid JSON, but no mapping, so it is treated like the broken text above. The name
  // "registry.json.bad" is taken by then, which gives "bad2".
  folder.write("machine/registry.json", "[]");
  register_hub(hub("shop"));
  EXPECT_EQ(folder.read("machine/registry.json.bad2"), "[]");
  EXPECT_EQ(list_hubs().size(), 1u);
}

TEST_F(Registry, RetentionIsOffUntilSet) {
  EXPECT_EQ(get_retention(), std::nullopt);
  set_retention(30);
  EXPECT_EQ(get_retention(), 30);
  // The days are a double, yet a whole number is written without a fraction.
  EXPECT_EQ(json_line(stored().get("retention_days")), "30");
  set_retention(0.5);
  EXPECT_EQ(get_retention(), 0.5);
  // NaN compares false with both bounds, so a check for "below 0 or above 36500" would let it
  // pass.
  for (double wrong : {-1.0, 36500.5, std::numeric_limits<double>::quiet_NaN()}) {
    EXPECT_THROW(set_retention(wrong), ValueError) << wrong;
  }
  set_retention(std::nullopt);
  EXPECT_EQ(get_retention(), std::nullopt);
  folder.write("machine/registry.json", R"({"retention_days": "soon"})");
  EXPECT_EQ(get_retention(), std::nullopt);
}

TEST_F(Registry, ChangesOfManyThreadsAllArrive) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // The capture is evaluated in this thread, so the folders are made one after the other and the
    // threads compete for the registration alone. A lost update would leave fewer than 8 entries.
    threads.emplace_back([path = hub("hub" + std::to_string(i))] { register_hub(path); });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(list_hubs().size(), 8u);
}

TEST_F(Registry, TheRunnersHubsAreOfferedToItselfAlone) {
  const std::string hers = register_hub(hub("work/shop"));
  const fs::path clone = hub("runner-hubs/acme/SH-1");
  register_hub(clone);
  EXPECT_THAT(list_hubs().size(), 1u) << "an older runner has listed it";

  const fs::path list = folder / "runner-hubs/acme/registry.json";
  write_runners_list(list, clone, "https://cloud.example", "hub-0d9f3c1e", folder / "work/shop");
  // From here on the runner's list counts for `list_hubs`, while `persons_hubs` still reads the
  // user's.
  const Env runner(LIST_ENV, list.string());
  EXPECT_EQ(list_hubs().begin()->first, "hub-0d9f3c1e");
  EXPECT_EQ(list_hubs().size(), 1u);
  EXPECT_EQ(persons_hubs().begin()->first, hers);
  EXPECT_EQ(place_among_code(clone), folder / "work/shop");
  EXPECT_EQ(place_among_code(folder / "work"), folder / "work");
}

TEST_F(Registry, SaysWhenAnotherProcessHoldsIt) {
  make_folders(registry_folder());
  // The lock file lies in the registry's folder, which therefore has to be made first.
  const FileLock other(registry_folder() / "registry.lock", 0);
  try {
    register_hub(hub("shop"));
    FAIL();
  } catch (const OsError& error) {
    EXPECT_EQ(error.message(), "the hub registry is in use");
  }
}

}  // namespace
}  // namespace tarnvel::registry
