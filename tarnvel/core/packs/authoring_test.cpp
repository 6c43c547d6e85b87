/*
 * Runs pack_new and validate_target against real files in the fixture's folder, mostly as a round
 * trip: a pack is written, read back and compared with what was asked for. Refusals are checked by
 * their full message and by the state of the disk afterwards. The last test sends the packs in the
 * data folder through the same validation.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/core/packs/machine_fixture.h"
#include "tarnvel/core/packs/shared.h"

namespace tarnvel::packs {
namespace {

using ::testing::HasSubstr;

using Authoring = Machine;

TEST_F(Authoring, NewPackLoadsAsItIs) {
  NewPack options;
  options.task_type = " Month-End Close ";
  // No root is given, so the one from TARNVEL_PACKS_DIR applies, which the next line expects to be
  // the folder "mine". The blanks around the id must not reach the path.
  const fs::path file = pack_new(" q3-close ", options);
  EXPECT_EQ(file, folder_ / "mine/q3-close/1/pack.yml");
  const std::string text = read_text(file);
  EXPECT_THAT(text, HasSubstr("# Q3 Close — Tarnvel template pack"));
  // The leading line break pins the key to the start of a line, so a mention inside a comment
  // would not satisfy the check.
  EXPECT_THAT(text, HasSubstr("\nid: q3-close                     # kebab-case"));
  EXPECT_THAT(text, HasSubstr("(.../q3-close/1/pack.yml)\n"));

  // Nothing on disk has this name, so the check goes through load_pack and the search roots.
  const Pack pack = validate_target("q3-close@1");
  EXPECT_EQ(pack.domain, "general");
  EXPECT_EQ(pack.task_type, "Month-End Close");
  EXPECT_EQ(pack.name, "Q3 Close");
  EXPECT_EQ(pack.card_types.at(0).id, "month-end-close");
  EXPECT_EQ(pack.card_types[0].name, "Month End Close");
}

TEST_F(Authoring, EveryTextComesBackAsGiven) {
  // Each text would break or change its type if written bare: "#" opens a comment, "~" is null, "-
  // a" a list entry, "&a" an anchor, and "a\nid: b" would add a key.
  for (const std::string text :
       {"Team #1", "Team: one", "[x]", "no", "~", "007", "2024-01-01", "a\nid: b", "{name}", "\"quoted\"",
        "a\u2028b\u0085c", "bell \a", "'", "- a", "&a", "12:30", "👩‍💻 Team"}) {
    // Each round needs an id of its own (p1, p2, ...), because pack_new refuses a file that
    // exists.
    static int number = 0;
    NewPack options{text, text, text, folder_ / "new"};
    const Pack pack = validate_target(pack_new("p" + std::to_string(++number), options).string());
    EXPECT_EQ(pack.domain, text);
    EXPECT_EQ(pack.task_type, text);
    EXPECT_EQ(pack.name, text);
  }
  // These are valid ids that YAML could read as a boolean, null, number or date if they were not
  // quoted.
  for (const std::string id : {"no", "on", "null", "007", "0x1f", "2024-01-01", "a-", "1e3"}) {
    NewPack options{"d", id, "", folder_ / "new"};
    const Pack pack = validate_target(pack_new(id, options).string());
    EXPECT_EQ(pack.id, id);
    // An id may end in a dash, but the slug made from the same text drops it: "a-" gives "a".
    EXPECT_EQ(pack.card_types.at(0).id, id == "a-" ? "a" : id);
  }
}

TEST_F(Authoring, RefusalsLeaveTheDiskAlone) {
  for (const std::string bad : {"Ops", "a b", "a_b", "-a", "", "../a"}) {
    try {
      pack_new(bad);
      FAIL() << bad;
    } catch (const PackError& e) {
      EXPECT_EQ(e.message(), "invalid pack id '" + bad +
                                 "' (expected kebab-case: a lowercase letter/digit, then a-z 0-9 dashes)");
    }
  }
  {
    // The block limits the empty variable to this one check; the later pack_new call needs the
    // fixture's root again.
    const testing::Env unset("TARNVEL_PACKS_DIR", "");
    EXPECT_THROW(pack_new("ops"), ValueError);
  }
  // None of the refused calls above may have made even the root folder.
  EXPECT_FALSE(fs::exists(folder_ / "mine"));

  // The content is not a pack, so any attempt to overwrite it would show in the last comparison.
  const fs::path file = folder_.write("mine/ops/1/pack.yml", "mine");
  try {
    pack_new("ops");
    FAIL();
  } catch (const FileExists& e) {
    EXPECT_EQ(e.message(),
              file.string() +
                  " already exists — a published version is immutable (§6 G2); author a new version "
                  "dir by hand or choose another id");
  }
  EXPECT_EQ(read_text(file), "mine");
}

TEST_F(Authoring, TargetsAreFilesFoldersOrReferences) {
  const fs::path file = pack_new("ops");
  EXPECT_EQ(validate_target(file.parent_path().string()).path, file);
  EXPECT_EQ(validate_target("ops@1").id, "ops");

  // An empty string means that the target was accepted. Errors other than PackError are not caught
  // and fail the test.
  const auto error_of = [](const fs::path& target) -> std::string {
    try {
      validate_target(target.string());
      return "";
    } catch (const PackError& e) {
      return e.what();
    }
  };
  const fs::path id_folder = folder_ / "mine/ops";
  // The folder exists, so it is not tried as a reference, but pack.yml lies one level deeper, in
  // "1".
  EXPECT_EQ(error_of(id_folder),
            id_folder.string() + ": no pack.yml here (point at a pack.yml or its version dir)");
  // This path does not exist, so it is parsed as a reference, where the slashes rule it out as an
  // id.
  EXPECT_THAT(error_of("ops/1/pack.yaml"), HasSubstr("invalid pack reference 'ops/1/pack.yaml'"));

  // The folders' names count only in a version folder; an id must be one that a reference can name.
  const std::string text = read_text(file);
  EXPECT_THAT(error_of(folder_.write("mine/other/1/pack.yml", text)),
              HasSubstr("id 'ops' does not match its directory 'other'"));
  EXPECT_EQ(error_of(folder_.write("draft/ops.yml", text)), "");
  const auto changed = [&](const std::string& from, const std::string& to) {
    // The edit works on a copy, so each call starts from the good text. If the skeleton lacks the
    // searched words, replace throws instead of letting the test pass unchanged.
    return error_of(
        folder_.write("draft/ops.yml", std::string(text).replace(text.find(from), from.size(), to)));
  };
  EXPECT_THAT(changed("\nid: ops", "\nid: My Pack"), HasSubstr("id 'My Pack' is not kebab-case"));
  EXPECT_THAT(changed("\nversion: 1", "\nversion: '1'"),
              HasSubstr("version must be a whole number such as 1, got '1'"));
}

TEST(BuiltInPacks, AreGoodPacks) {
  const fs::path root = data_folder() / "packs";
  // The list is exact and sorted by name, so adding or renaming a built-in pack means changing it
  // here.
  EXPECT_EQ(subfolders(root), (std::vector<std::string>{"checklist", "software"}));
  for (const std::string& id : subfolders(root)) {
    for (const std::string& version : subfolders(root / id)) {
      EXPECT_EQ(validate_target((root / id / version).string()).id, id);
    }
  }
}

}  // namespace
}  // namespace tarnvel::packs
