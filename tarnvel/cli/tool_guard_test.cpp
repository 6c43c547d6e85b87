/*
 * Hands the guard tool calls built by hand and checks whether it refuses them and, for cards, with
 * which words. Shell commands go through one table of command and verdict. File edits go through a
 * fixture that keeps a small hub on disk: a test writes the card as it should stand, then asks
 * about an edit of it, and an empty string means that the edit may happen. The tests never carry
 * an edit out, so each check meets the card as the last `hub.write` left it.
 */
#include "tarnvel/cli/tool_guard.h"

#include <gmock/gmock.h>

#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using ::testing::HasSubstr;

TEST(Belt, keeps_what_others_have_pushed) {
  // Several pairs differ in one detail. `-uf` holds the force flag, while in `-o info` the letters
  // are a value of `-o`. `:main` deletes a branch, while a lone `:` names none. `#` begins a
  // comment after a space but not inside `a#b`. Words in a quoted here-document are data, while
  // `$(…)` and `sh -c` run theirs.
  const std::pair<std::string, bool> CASES[] = {
      {"git push --force", true},
      {"git push --mirror backup", true},
      {"cd x && git -C ../hub -c a.b=c push origin main --force-with-lease", true},
      {"make; (GIT_DIR=x /usr/bin/git push -uf origin)", true},
      {"git push \\\n  origin '+main'", true},
      {"echo $(git push -f)", true},
      {"if make; then git push -f; fi", true},
      {"cat > notes <<'END'\nit's\nEND\ngit push -f", true},
      {"git commit -m \"$(cat <<'END'\nSay \"no\n\nEND\n)\" && git push -f", true},
      {"cat <<<x\ngit push -f", true},
      {"# let's push\ngit push -f", true},
      {"git commit -m 'a << b'\ngit push -f\nb", true},
      {"echo $((1 << 3))\ngit push -f", true},
      {"echo \"$(git push -f)\"", true},
      {"git push origin a#b -f", true},
      {"timeout 60 git push -f", true},
      {"sudo -u git nice -n 5 git push -f", true},
      {"git push origin --delete main", true},
      {"git push --del origin main", true},
      {"git push -qd origin main", true},
      {"git push origin :main", true},
      {"git --git-dir .git push -f", true},
      {"sh -c 'git push --force'", true},
      {"timeout 9 bash -o pipefail -ec \"cd x; sh -c 'git push origin :main'\"", true},
      {"sh -c 'git push'; sh push.sh", false},
      {"git push origin :", false},
      {"git push --dry-run --porcelain", false},
      {"git push origin main # not --force", false},
      {"timeout 60 git push; echo git push -f", false},
      {"git commit -m \"$(cat <<-END\ngit push -f\n\tEND\n)\"", false},
      {"echo \"$(\\", false},
      {"git push -u origin main", false},
      {"git push -o info origin", false},
      {"git fetch --force && git push", false},
      {"git commit -m 'never git push --force' && git push", false},
      {"git commit -m \"a \\\" ; git push -f\"", false},
      {"git commit -F - <<'END'\ngit push -f is bad\nEND", false},
      {"git", false},
      {"'", false},
      {"", false},
  };
  for (const auto& [command, refused] : CASES) {
    const Map call{{"tool_name", "Bash"}, {"tool_input", Map{{"command", command}}}};
    EXPECT_EQ(tool_refusal(call).has_value(), refused) << command;
  }
}

class BeltEdits : public ::testing::Test {
 protected:
  BeltEdits() { hub.write("tarnvel.yml", ""); }

  // The path is relative to the hub, so the guard has to join it with `cwd` to find the card.
  std::string refusal(const std::string& tool, Map input, const std::string& file = CARD) const {
    input["file_path"] = file;
    return tool_refusal(Map{{"tool_name", tool}, {"tool_input", input}, {"cwd", hub.path().string()}})
        .value_or("");
  }
  std::string replacement(const std::string& from, const std::string& to) const {
    return refusal("Edit", {{"old_string", from}, {"new_string", to}});
  }

  static constexpr const char* CARD = "cards/web/k-1.md";
  const std::string text =
      "---\ncard:\n  key: K-1\n  status: To Test\n---\n\n## 📝 Request\n\n**By:** Ana\n\nMake it blue.\n\n"
      "## Log\n\n- blue\n";
  testing::Folder hub;
};

TEST_F(BeltEdits, keep_the_words_of_the_manager) {
  // The card has CRLF line ends, while the `Write` calls below send LF. The one that keeps the
  // request word for word still passes, so a change of line ends alone is no change of the
  // manager's words.
  hub.write(CARD, replace_all(text, "\n", "\r\n"));
  EXPECT_THAT(replacement("it blue.", "it red."), HasSubstr("📝 Request"));
  EXPECT_THAT(replacement("## Log", "Or red.\n\n## Log"), HasSubstr("📝 Request"));
  EXPECT_EQ(replacement("- blue", "- red"), "");
  // An `old_string` that is not in the file changes nothing, so there is nothing to refuse.
  EXPECT_EQ(replacement("not there", "x"), "");
  const Map everywhere{{"old_string", "- blue"}, {"new_string", "- red"}, {"replace_all", true}};
  EXPECT_EQ(refusal("MultiEdit", {{"edits", List{everywhere}}}), "");
  // The edits of one call build on each other. Once the first has turned `- blue` into `- red`,
  // the only `blue` left is the one in the request, and the second edit would remove it.
  EXPECT_NE(
      refusal("MultiEdit", {{"edits", List{everywhere, Map{{"old_string", "blue"}, {"new_string", ""}}}}}),
      "");
  EXPECT_EQ(refusal("Write", {{"content", text + "- more\n"}}), "");
  EXPECT_NE(refusal("Write", {{"content", "gone"}}), "");
  EXPECT_EQ(refusal("Read", {{"content", "gone"}}), "");
  EXPECT_EQ(refusal("Write", {{"content", text}}, "cards/web/new.md"), "");

  // The placeholder stands for words still to come, so filling it in is allowed.
  hub.write(CARD, replace_all(text, "Make it blue.", "_To be written by the manager, in their own words._"));
  EXPECT_EQ(replacement("_To be written by the manager, in their own words._", "Make it red."), "");
  // Straight quotes in `old_string` match curly ones of the same kind in the file, so such an edit
  // is judged as a real change. Single quotes do not match double ones: `'blue'` finds nothing and
  // passes.
  hub.write(CARD, replace_all(text, "Make it blue.", "Ana’s “blue”."));
  EXPECT_NE(replacement("Ana's \"blue\".", "Red."), "") << "the tool carries it out";
  EXPECT_NE(replacement("Ana‘s “blue”.\n\n## Log\n\n- blue\n", "Red."), "");
  EXPECT_EQ(replacement("'blue'", "red"), "");
  hub.write(CARD, replace_all(text, "key: K-1", "key: [K-1"));
  EXPECT_NE(replacement("it blue.", "it red."), "") << "a broken card keeps them too";
  hub.write(CARD, replace_all(text, "Make it blue.",
                              "<<<<<<< HEAD\nMake it blue.\n=======\nMake it red.\n>>>>>>> 1a2b3c4"));
  EXPECT_EQ(replacement("<<<<<<< HEAD\nMake it blue.\n=======\n", ""), "") << "a conflict must be mended";
  hub.write(CARD, replace_all(text, "Make it blue.", "Make it red.\n>>>>>>> 1a2b3c4"));
  EXPECT_EQ(replacement("\n>>>>>>> 1a2b3c4", ""), "");
  hub.write(CARD, replace_all(text, "Make it blue.",
                              "<<<<<<<< HEAD:a\nMake it blue.\n========\nMake it red.\n>>>>>>>> 1a2b3c4:b"));
  EXPECT_EQ(replacement("<<<<<<<< HEAD:a\nMake it blue.\n========\n", ""), "") << "two people have moved it";
  // The same text outside `cards/` is not treated as a card.
  hub.write("docs/k-1.md", text);
  EXPECT_EQ(refusal("Write", {{"content", "gone"}}, "docs/k-1.md"), "");
}

TEST_F(BeltEdits, leave_closing_to_people) {
  hub.write(CARD, text);
  EXPECT_EQ(replacement("status: To Test", "status: \"closed\""),
            "Only people close cards: set this one to To Test.");
  EXPECT_EQ(replacement("status: To Test", "status: Revise"), "");
  // The card is closed already and the edit leaves its status alone, so it passes.
  hub.write(CARD, replace_all(text, "To Test", "Done"));
  EXPECT_EQ(replacement("- blue", "- red"), "");

  hub.write(CARD, text);
  // No status here has the stage `review`, and the refusal names none to go to.
  hub.write(
      "tarnvel.yml",
      "lifecycle:\n  statuses:\n    - {name: Open, stage: backlog}\n    - {name: Doing, stage: active}\n"
      "    - {name: Again, stage: rework}\n    - {name: Over, stage: closed}\n");
  EXPECT_EQ(replacement("status: To Test", "status: Over"),
            "Only people close cards: leave the status as it is.");
  // Settings that cannot be read raise an error instead of counting as leave to close the card.
  hub.write("tarnvel.yml", "- broken");
  EXPECT_THROW(replacement("status: To Test", "status: Done"), config::ConfigError);
}

}  // namespace
}  // namespace tarnvel::cli
