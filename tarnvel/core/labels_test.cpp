/*
 * Checks the label calls against a hub folder on disk, by the JSON they return and the text they
 * leave in the configuration and the cards. Every test starts with its own folder that lists api
 * and Ops, and adds cards or another configuration as it needs. Refusals are turned into one text
 * of status and message, so that one comparison covers both.
 */
#include "tarnvel/core/labels.h"

#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tarnvel/core/config.h"
#include "tests/support/folder.h"

namespace tarnvel::labels {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

class Labels : public ::testing::Test {
 protected:
  // The comment and `port` stand around the list to show that a change leaves the rest of the file
  // as it was.
  Labels() { hub.write("tarnvel.yml", "# ours\nlabels: [api, Ops]\nport: 1\n"); }

  // `labels` goes into the file as raw YAML, so a test can choose spelling, repeats and a trailing
  // comment.
  void add_card(const std::string& key, const std::string& labels) const {
    hub.write("cards/a/" + key + ".md", "---\ncard:\n  key: " + key + "\n  labels: " + labels + "\n---\n");
  }
  std::vector<std::string> listed() const { return config::load_config(hub.path()).labels; }
  std::string labels_line(const std::string& key) const {
    const std::string text = hub.read("cards/a/" + key + ".md");
    // Skips the 8 characters of "labels: "; the rest of the line shows quotes and comment as
    // written.
    const std::size_t start = text.find("labels: ") + 8;
    return text.substr(start, text.find('\n', start) - start);
  }

  testing::Folder hub;
};

/// The status and text of the refusal.
std::string refused(const auto& change) {
  try {
    // Errors of other types pass through and fail the test.
    change();
  } catch (const LabelsError& error) {
    EXPECT_EQ(json_line(error.payload()), json_line(refusal_payload(error.message())));
    return std::to_string(error.status()) + " " + error.message();
  }
  return "accepted";
}

TEST_F(Labels, are_added_and_removed_on_the_list_alone) {
  EXPECT_EQ(json_line(add_label(hub.path(), "  needs \t review ")), R"({"ok": true, "changed": true})");
  EXPECT_EQ(hub.read("tarnvel.yml"),
            "# ours\n"
            "labels:   # the card LABEL vocabulary — managed from the board's ⚙ Labels tab\n"
            "  - \"api\"\n  - \"Ops\"\n  - \"needs review\"\nport: 1\n");
  EXPECT_EQ(json_line(add_label(hub.path(), "api")), R"({"ok": true, "changed": false})");
  EXPECT_EQ(refused([&] { add_label(hub.path(), "API"); }), "409 label 'api' already exists");

  for (const std::string name : {"ops", "needs review", "api"}) {
    EXPECT_EQ(json_line(remove_label(hub.path(), name)), R"({"ok": true, "changed": true})") << name;
  }
  EXPECT_EQ(json_line(remove_label(hub.path(), "api")), R"({"ok": true, "changed": false})");
  EXPECT_THAT(hub.read("tarnvel.yml"), HasSubstr("\nlabels: []   # the card LABEL vocabulary"));
  // A name full of YAML's own signs must come back from the file unchanged, which needs the
  // quotes.
  add_label(hub.path(), "#1: \"x\" [y]");
  EXPECT_THAT(listed(), ElementsAre("#1: \"x\" [y]"));
}

TEST_F(Labels, do_not_vanish_when_people_forgot_the_quotes) {
  const std::string text = "labels:\n  - api\n  - team: web\n";
  // YAML reads `team: web` as a map, not a text. All three changes must be refused, with the file
  // left byte for byte.
  hub.write("tarnvel.yml", text);
  EXPECT_THROW(add_label(hub.path(), "Ops"), StatusError);
  EXPECT_THROW(remove_label(hub.path(), "api"), StatusError);
  EXPECT_THROW(rename_label(hub.path(), "api", "API", "ana", "live board"), StatusError);
  EXPECT_EQ(hub.read("tarnvel.yml"), text);
}

TEST_F(Labels, names_must_fit_in_a_text_with_commas) {
  const auto add = [&](const std::string& name) { return refused([&] { add_label(hub.path(), name); }); };
  EXPECT_EQ(add(" "), "400 label ' ' is not a valid name (1-60 characters, no commas)");
  EXPECT_THAT(add("a, b"), HasSubstr("400 label 'a, b' "));
  EXPECT_THAT(add("a\x1b"), HasSubstr("400 label 'a\\x1b' "));
  EXPECT_THAT(add(std::string(61, 'x')), HasSubstr("400"));
  std::string longest;
  // Sixty of these take 120 bytes in UTF-8, so the limit must count characters.
  for (int i = 0; i < 60; ++i) longest += "é";
  EXPECT_EQ(add(longest), "accepted");
}

TEST_F(Labels, the_model_counts_labels_as_cards_spell_them) {
  // K-1 has api twice and counts once; with K-2 that makes 2. API is counted apart and is
  // unlisted, for the list has only api.
  add_card("K-1", "[Zeta, api, api]");
  add_card("K-2", "[alpha, API, api]");
  EXPECT_EQ(json_line(labels_model(hub.path())),
            R"({"ok": true, "labels": ["api", "Ops"], "usage": {"Zeta": 1, "api": 2, "alpha": 1, "API": 1}, )"
            R"("unlisted": ["alpha", "API", "Zeta"]})");
}

TEST_F(Labels, a_rename_changes_the_cards_too) {
  add_card("K-1", "[x, API, 1.10, api]   # ours");
  add_card("K-2", "[backend, api]");
  // Holds the old name only as part of a longer one, so the card must stay as it is.
  add_card("K-3", "[apis]");
  const std::string other = hub.read("cards/a/K-3.md");
  EXPECT_EQ(json_line(rename_label(hub.path(), "Api", "Backend", "ana", "live board")),
            R"({"ok": true, "changed": true, "cards": ["K-1", "K-2"]})");
  // API gives its place to Backend, the later api goes, and 1.10 gains quotes so that it stays a
  // text.
  EXPECT_EQ(labels_line("K-1"), "[x, Backend, \"1.10\"]   # ours");
  EXPECT_EQ(labels_line("K-2"), "[Backend]");
  EXPECT_EQ(hub.read("cards/a/K-3.md"), other);
  EXPECT_THAT(hub.read("cards/a/K-1.md"),
              HasSubstr(" — label renamed Api to Backend by ana (live board)_\n"));
  EXPECT_THAT(listed(), ElementsAre("Backend", "Ops"));

  const auto rename = [&](const std::string& name, const std::string& to) {
    return refused([&] { rename_label(hub.path(), name, to, "ana", "live board"); });
  };
  EXPECT_EQ(rename("api", "x"), "404 label 'api' is not in the project list");
  EXPECT_EQ(rename("backend", "OPS"), "409 label 'OPS' already exists");
  EXPECT_THAT(rename("backend", ""), HasSubstr("400 label '' is not a valid name"));

  // Other letters for the same name, then nothing left to do.
  EXPECT_EQ(json_line(rename_label(hub.path(), "backend", "backend", "ana", "live board")),
            R"({"ok": true, "changed": true, "cards": ["K-1", "K-2"]})");
  // The cards are still picked, having the label, but their labels no longer change, so none is
  // written.
  EXPECT_EQ(json_line(rename_label(hub.path(), "backend", "backend", "ana", "live board")),
            R"({"ok": true, "changed": false, "cards": []})");
}

}  // namespace
}  // namespace tarnvel::labels
