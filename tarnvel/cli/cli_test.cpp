/*
 * Tests the command line at two levels: `Arguments` alone, fed with a usage text and words, and
 * whole calls through `run_command` or `main`. The `Cli` fixture gives each test its own folder
 * with a hub registry inside it, so hubs named in one test are unknown in the next. In the
 * compared strings a nonzero exit code follows the printed text, so an ending of "\n2" means that
 * the message was printed and no text was left for the caller.
 */
#include "tarnvel/cli/cli.h"

#include <gmock/gmock.h>

#include "tarnvel/base/about.h"
#include "tarnvel/base/console.h"
#include "tarnvel/cli/command.h"
#include "tarnvel/core/registry.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using tarnvel::testing::Env;
using tarnvel::testing::Folder;
using tarnvel::testing::run_command;
using ::testing::AllOf;
using ::testing::ContainsRegex;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

using Words = std::vector<std::string>;

TEST(Arguments, OptionsInAnyOrderAndForm) {
  constexpr std::string_view USAGE = "KEY [NOTE]… --kind K [--title T] [--section S]… [--take]";
  // An option takes the next word whatever it looks like, so `--title` gets `--take` and `--kind`
  // gets `-x`. `--section=a=b` splits at the first equals sign, an empty value is kept, and after
  // `--` even `--kind` is a plain word.
  const Words given = {"--title", "--take", "T1", "--section=a=b", "--kind", "-x", "--section", "",
                       "--take",  "first",  "--", "--kind",        "-"};
  const Arguments call(USAGE, given);
  EXPECT_THAT(call.words(), ElementsAre("T1", "first", "--kind", "-"));
  EXPECT_EQ(call.word(9), "");
  EXPECT_EQ(call.value("--title"), "--take");
  EXPECT_EQ(call.value("--kind"), "-x");
  EXPECT_THAT(call.values("--section"), ElementsAre("a=b", ""));
  EXPECT_TRUE(call.has("--take"));
  // An option that the usage does not list reads as not given instead of raising an error, which
  // lets `choose_hub` ask for `--hub` whatever the command is.
  EXPECT_EQ(call.value("--other"), std::nullopt);
}

TEST(Arguments, RefusesWhatTheUsageDoesNotSay) {
  const struct {
    Words given;
    std::string_view text;
  } cases[] = {
      {{}, "KEY is missing"},
      {{"T1"}, "--kind is missing"},
      {{"T1", "--kind"}, "--kind needs a value"},
      {{"T1", "--kind=a", "--kind=b"}, "--kind is given twice"},
      {{"T1", "--kind=a", "--take=yes"}, "--take takes no value"},
      {{"T1", "--kind=a", "T2"}, "too many words: T2"},
      {{"T1", "--kind=a", "--hub", "x"}, "unknown option --hub"},
      {{"T1", "-k"}, "unknown option -k"},
  };
  // The constructor does the whole check, so building the object is the test. The empty call lacks
  // both KEY and `--kind`, and the missing word is the one reported.
  for (const auto& [given, text] : cases) {
    try {
      Arguments("KEY --kind K [--take]", given);
      ADD_FAILURE() << text;
    } catch (const UsageError& error) {
      EXPECT_EQ(error.message(), text);
    }
  }
}

TEST(Arguments, ReadsDatesAndNumbers) {
  constexpr std::string_view USAGE = "[--since D] [--hours N] [--last N]";
  const Words good = {"--since=2025-06-30", "--hours=1.5", "--last=3"};
  const Arguments call(USAGE, good);
  EXPECT_EQ(date_text(*call.date("--since")), "2025-06-30");
  EXPECT_EQ(call.number("--hours"), 1.5);
  EXPECT_EQ(call.whole_number("--last"), 3);
  // These values pass the constructor, which does not look at their form; the error comes when a
  // value is read. 1.5 is a number but not a whole one.
  const Words bad = {"--since=20250630", "--hours=two", "--last=1.5"};
  const Arguments wrong(USAGE, bad);
  EXPECT_THROW(wrong.date("--since"), UsageError);
  EXPECT_THROW(wrong.number("--hours"), UsageError);
  EXPECT_THROW(wrong.whole_number("--last"), UsageError);
}

class Cli : public ::testing::Test {
 protected:
  std::string add_hub(const std::string& name) {
    folder.write(name + "/tarnvel.yml", "project: { id: " + name + " }\n");
    return (folder / name).string();
  }

  // Declared first because `machine` builds its path from it; members are destroyed in reverse, so
  // the folder outlives both settings.
  Folder folder;
  Env machine{"TARNVEL_REGISTRY_DIR", (folder / "machine").string()};
  Env user{"TARNVEL_ACTOR", "Ana"};
};

TEST_F(Cli, VersionAndHelp) {
  EXPECT_EQ(run_command({"--version"}), "dovrask " + std::string(ENGINE_VERSION) + "\n");
  const std::string help = run_command({"help"});
  EXPECT_THAT(help, ContainsRegex("  hub retention +show or set how long the trash keeps hubs\n"));
  EXPECT_EQ(run_command({"--help"}), help);
  EXPECT_EQ(run_command({}), help);
  EXPECT_THAT(run_command({"help", "hub"}), HasSubstr("dovrask hub trash [GUID|DIR]\n"));
  EXPECT_EQ(run_command({"hub", "trash", "--help"}), run_command({"help", "hub", "trash"}));
  EXPECT_EQ(run_command({"-h"}), help);
  EXPECT_EQ(run_command({"hub"}), run_command({"help", "hub"}));
  EXPECT_EQ(run_command({"hub", "-h"}), run_command({"help", "hub"}));
  EXPECT_THAT(run_command({"help", "nothing"}), EndsWith("\n2"));
}

TEST_F(Cli, UsageErrorsEndWithTwo) {
  const struct {
    Words words;
    std::string_view text;
  } cases[] = {
      {{"whomai"}, "unknown command 'whomai' — see `dovrask help`\n"},
      {{"hub", "lst"}, "unknown command 'hub lst' — see `dovrask help`\n"},
      {{"hub", "restore"}, "GUID|DIR is missing\nusage: dovrask hub restore GUID|DIR\n"},
      {{"whoami", "--hub", "x"}, "unknown option --hub\nusage: dovrask whoami\n"},
      {{"--hub", "x", "--project", "y", "whoami"}, "--hub and --project cannot be used together\n"},
      {{"--hub"}, "--hub needs a value\nusage: dovrask [--hub DIR]"},
      {{"hub", "retention", "soon"}, "retention days must be a number from 0 to 36500\n"},
  };
  // The texts are compared as beginnings because a usage line may follow. `hub lst` is reported
  // with two words since `hub` begins other commands, and `whoami` refuses a `--hub` after its
  // name, as its usage has none.
  for (const auto& [words, text] : cases) {
    EXPECT_THAT(run_command(words), AllOf(StartsWith(std::string(text)), EndsWith("\n2")));
  }
}

TEST_F(Cli, AnErrorBecomesTheTextOfTheExit) {
  // Must exist before `main` is called, so that anything printed there would show up in it.
  const Capture capture;
  try {
    main({"hub", "restore", "no-such-hub"});
    FAIL();
  } catch (const ExitRequest& exit) {
    EXPECT_EQ(exit.code, 1);
    EXPECT_EQ(exit.text, "no hub no-such-hub in the registry");
  }
  EXPECT_EQ(capture.text(), "") << "the caller prints it";
}

TEST_F(Cli, FindsTheHub) {
  const std::string shop = add_hub("shop");
  EXPECT_EQ(run_command({"--hub", shop, "whoami"}), "Ana\n");
  const std::string guid = registry::guid_of(shop);
  EXPECT_NE(guid, "") << "a hub that is named once is remembered";
  EXPECT_EQ(run_command({"--project=shop", "whoami"}), "Ana\n");

  // Naming a trashed hub still works, but does not bring it back among the listed ones.
  registry::trash_hub(guid);
  EXPECT_EQ(run_command({"--hub", shop, "whoami"}), "Ana\n");
  EXPECT_TRUE(registry::list_hubs().empty()) << "one in the trash stays there";

  const std::string empty = (folder / "machine").string();
  EXPECT_EQ(run_command({"--hub", empty, "whoami"}),
            "no Dovrask hub at " + empty + ": it holds no tarnvel.yml\n2");
  // An empty value counts as given and does not fall back to the hub around the working folder.
  // Code 2 comes here without a usage line.
  EXPECT_EQ(run_command({"--hub", "", "whoami"}), "no Dovrask hub at : it holds no tarnvel.yml\n2");
}

TEST_F(Cli, TrashAndRetention) {
  EXPECT_THAT(run_command({"hub", "list"}), HasSubstr("no hubs are registered"));
  const std::string shop = add_hub("shop");
  EXPECT_THAT(run_command({"hub", "trash", shop}), HasSubstr("nothing is deleted before a sweep"));
  const std::string guid = registry::guid_of(shop);
  EXPECT_EQ(run_command({"hub", "list"}), guid + "  trashed  shop  " + shop + "\n");
  EXPECT_EQ(run_command({"hub", "restore", guid}), "✔ " + shop + " is active\n");
  // Without a word the command trashes the hub chosen by `--hub`; `restore` accepts the folder as
  // well as the GUID.
  EXPECT_THAT(run_command({"--hub", shop, "hub", "trash"}), StartsWith("✔ " + shop));
  EXPECT_THAT(run_command({"hub", "restore", shop}), StartsWith("✔ " + shop));
  EXPECT_EQ(run_command({"hub", "list"}), guid + "  active   shop  " + shop + "\n");

  EXPECT_THAT(run_command({"hub", "retention"}), HasSubstr("no retention policy"));
  EXPECT_THAT(run_command({"hub", "retention", "30"}), HasSubstr("for 30 days"));
  EXPECT_THAT(run_command({"hub", "retention", "40000"}), HasSubstr("from 0 to 36500"));
  EXPECT_THAT(run_command({"hub", "retention", "off"}), HasSubstr("no retention policy"));
}

}  // namespace
}  // namespace tarnvel::cli
