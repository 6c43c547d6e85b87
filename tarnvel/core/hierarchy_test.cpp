/*
 * Builds card records in memory, without touching the disk, and checks how they are sorted into
 * stories, epics and phases. The helpers `leaf` and `node` place a card in a folder of section
 * "a", and `build` runs these cards through `build_section`. Most grouping tests flatten the
 * stories with `shown` and compare the lines in order, so the order of the cards in a test is part
 * of what it checks. The phase rules are also tested on their own, on bare stages.
 */
#include "tarnvel/core/hierarchy.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/json.h"

namespace tarnvel::hierarchy {
namespace {

using cards::CardRecord;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Called afresh by `leaf` and by `build`; both must get the same folders, as a card's story is
// found from its path below the section.
config::Config hub() {
  config::Config cfg("/hub", "p", "P");
  // The outer tier comes first: epics contain stories.
  cfg.hierarchy = {{"epic", "Epic"}, {"story", "Story"}};
  return cfg;
}

/// A card in a folder of the section "a".
CardRecord leaf(const std::string& folder, const std::string& key, const std::string& story = "",
                const std::string& parent = "") {
  CardRecord card;
  card.key = key;
  card.story = story;
  card.parent = parent;
  // A "technical" grounding lets the bucket count as it stands. A test that wants a card not yet
  // begun sets "functional" itself.
  card.grounding = "technical";
  card.bucket = "todo";
  // An empty `folder` puts the card straight into the section folder.
  card.path = hub().cards / "a" / folder / (key + ".md");
  return card;
}

CardRecord node(const std::string& type, const std::string& folder, const std::string& key,
                const std::string& task = "", const std::string& parent = "") {
  CardRecord card = leaf(folder, key, "", parent);
  card.node = true;
  card.type = type;
  card.task = task;
  return card;
}

SectionHierarchy build(const std::vector<CardRecord>& cards) { return build_section(hub(), "a", cards); }

/// "id|title|epic|keys" each.
std::vector<std::string> shown(const std::vector<StoryEntry>& stories) {
  std::vector<std::string> lines;
  for (const StoryEntry& story : stories) {
    lines.push_back(story.id + "|" + story.title + "|" + story.epic + "|");
    // Each key is followed by a blank, hence the blank at the end of the expected lines.
    for (const std::string& key : story.keys) lines.back() += key + " ";
  }
  return lines;
}

TEST(NodePhase, follows_from_the_children) {
  struct Case {
    std::vector<std::string> stages;
    const char *id, *label;
  };
  for (const auto& [stages, id, label] : std::vector<Case>{
           {{}, "submitted", "Submitted"},
           {{"done", "done"}, "delivered", "Delivered"},
           {{"revise", "done"}, "attention", "Needs attention"},
           {{"totest", "done"}, "review", "Ready for your review"},
           {{"inprog", "todo"}, "delivery", "In delivery 0/2"},
           {{"done", "unknown"}, "delivery", "In delivery 1/2"},
           {{"todo", "unknown"}, "planned", "Being planned"},
       }) {
    const PhaseRecord phase = node_phase(stages);
    EXPECT_EQ(phase.id, id);
    EXPECT_EQ(phase.label, label);
    EXPECT_EQ(phase.total, static_cast<int>(stages.size()));
  }
}

TEST(SectionPhase, counts_a_changed_story_by_the_phase_below) {
  EXPECT_EQ(
      section_phase({{"delivered", "", 0, 0, ""}, {"cancelled", "", 0, 0, ""}, {"closed", "", 0, 0, ""}}).id,
      "delivered");
  // A parked story counts as planned, whereas cancelled and closed ones above do not keep the
  // section from being delivered.
  EXPECT_EQ(section_phase({{"parked", "", 0, 0, ""}}).id, "planned");
  EXPECT_EQ(section_phase({{"scope", "", 0, 0, "review"}}).id, "review");
  // A phase id outside the known set throws instead of being counted somewhere.
  EXPECT_THROW(section_phase({{"foreign", "", 0, 0, ""}}), LookupError);
}

TEST(BuildSection, status_and_scope_of_a_node_lie_over_its_phase) {
  CardRecord story = node("story", "login", "S-1", "Login");
  CardRecord card = leaf("login", "K-1");
  card.bucket = "totest";
  // The changed scope takes over the id, but the phase found from the one card in "totest"
  // survives in `derived` and in the label. The total stays 1, since the node card is not its own
  // child.
  story.scope = "changed";
  story.requestBy = "Ana";
  story.lastActivity = parse_date("2025-03-05");
  EXPECT_EQ(
      json_line(to_json(build({story, card}).stories[0])),
      R"({"id": "login", "title": "Login", "stats": {"total": 1, "done": 0, "todo": 0, "inprog": 0, )"
      R"("totest": 1, "revise": 0, "est_total": 0.0, "est_left": 0.0, "unestimated": 1, "pct": 0, "wpct": 0}, )"
      R"("phase": {"id": "scope", "label": "Scope changed · Ready for your review", "done": 0, "total": 1, )"
      R"("derived": "review"}, "count": 1, "keys": ["S-1", "K-1"], "key": "S-1", "epic": "", )"
      R"("node": {"type": "story", "status": "", "override": null, "requestBy": "Ana", )"
      R"("authored": "manager", "lastActivity": "2025-03-05"}})");

  // The status is recognised despite blanks and capitals, and it wins over the scope, which is
  // still "changed" here. With nothing derived, the JSON has no "derived" key.
  story.status = " PARKED ";
  const StoryEntry parked = build({story, card}).stories[0];
  EXPECT_EQ(json_line(to_json(parked.phase)),
            R"({"id": "parked", "label": "Parked", "done": 0, "total": 1})");
  EXPECT_EQ(parked.node->override, "parked");
  card.status = "Parked";
  // The same status on a card that is no node overrides nothing.
  EXPECT_EQ(node_override(card), std::nullopt);
}

TEST(BuildSection, a_functional_card_has_not_begun) {
  CardRecord card = leaf("login", "K-1");
  card.bucket = "done";
  // Without this line the story would be delivered, as its only card is "done".
  card.grounding = "functional";
  EXPECT_EQ(build({card}).stories[0].phase.id, "planned");
}

TEST(BuildSection, cards_belong_to_the_story_they_name_else_to_their_folder) {
  // K-1 follows its parent S-1 out of a/x, though S-1 comes later in the list. S-1 and S-2 share a
  // folder and so one story, led by the first, which is where K-3 lands too. K-4 names an epic,
  // which is no story, so it stays with its folder.
  const SectionHierarchy section = build({
      leaf("a/x", "K-1", "", "S-1"),
      leaf("b/y", "K-2"),
      node("story", "b/y", "S-1", " Pay "),
      node("story", "b/y", "S-2"),
      leaf("c", "K-3", "", "S-2"),
      leaf("c", "K-4", "", "E-1"),
      node("epic", "c", "E-1", "Shop"),
  });
  EXPECT_THAT(shown(section.stories), ElementsAre("b/y|Pay||S-1 K-1 K-2 K-3 ", "c|— no story|c|K-4 "));
  // The node's key stands in `keys` but is not counted: K-1, K-2 and K-3 make 3.
  EXPECT_EQ(section.stories[0].count, 3);
}

TEST(BuildSection, titles) {
  // A blank task falls back to the folder's last part. In x, Login and Signup are named twice each
  // and Login, seen first, wins; the blank name of K-7 has no say.
  EXPECT_THAT(
      shown(build({leaf("", "K-1"), leaf("e2e/pay-later", "K-2"), node("story", "SSO-setup", "S-1", "  "),
                   leaf("x", "K-3", "Login"), leaf("x", "K-4", "Signup"), leaf("x", "K-5", "Signup"),
                   leaf("x", "K-6", "Login"), leaf("x", "K-7", " ")})
                .stories),
      ElementsAre("|— no story||K-1 ", "e2e/pay-later|Pay Later||K-2 ", "SSO-setup|Sso Setup||S-1 ",
                  "x|Login||K-3 K-4 K-5 K-6 K-7 "));
}

TEST(BuildSection, a_story_belongs_to_the_innermost_epic_around_it) {
  // Folders are compared by whole names: a/bc lies in a but not in a/b, and ab lies in neither.
  // E-3 shares its folder with E-1, so it adds no epic, yet S-1 reaches epic a through it.
  const SectionHierarchy section = build({
      node("epic", "a", "E-1", "Outer"),
      node("epic", "a/b", "E-2"),
      node("epic", "a", "E-3"),
      leaf("a/b/c", "K-1"),
      leaf("a/bc", "K-2"),
      leaf("ab", "K-3"),
      node("story", "far", "S-1", "Far", "E-3"),
  });
  EXPECT_THAT(shown(section.stories),
              ElementsAre("a/b/c|C|a/b|K-1 ", "a/bc|Bc|a|K-2 ", "ab|Ab||K-3 ", "far|Far|a|S-1 "));
  ASSERT_EQ(section.epics.size(), 2u);
  EXPECT_THAT(section.epics[0].stories, ElementsAre("a/bc", "far"));
  // Only K-2 counts: K-1 belongs to the inner epic and S-1 has no cards.
  EXPECT_EQ(section.epics[0].stats.total, 1);
  EXPECT_EQ(section.epics[1].title, "B");
}

TEST(BuildSection, an_epic_in_the_section_folder_owns_what_no_other_contains) {
  const SectionHierarchy section = build({node("epic", "", "E-1"), leaf("", "K-1"), leaf("x", "K-2")});
  ASSERT_EQ(section.epics.size(), 1u);
  // The title would come from the folder's name, and the section folder has none here.
  EXPECT_EQ(section.epics[0].title, "");
  EXPECT_THAT(section.epics[0].stories, ElementsAre("", "x"));
}

TEST(BuildSection, a_single_tier_is_epic_and_story_at_once) {
  config::Config cfg = hub();
  cfg.hierarchy = {{"topic", "Topic"}};
  const SectionHierarchy section =
      build_section(cfg, "a", {node("topic", "x", "T-1", "One"), leaf("x", "K-1")});
  EXPECT_THAT(shown(section.stories), ElementsAre("x|One|x|T-1 K-1 "));
  ASSERT_EQ(section.epics.size(), 1u);
  EXPECT_EQ(section.epics[0].key, "T-1");
}

TEST(BuildSection, cards_under_a_changed_scope_wait_for_a_new_plan) {
  CardRecord epic = node("epic", "e", "E-1"), story = node("story", "e/s", "S-1"),
             other = node("story", "o", "S-2");
  // E-1 marks K-2 and K-3 through the unchanged story S-1, and K-5 in a folder without a node. The
  // node cards themselves are not listed.
  epic.scope = other.scope = "changed";
  EXPECT_THAT(build({epic, story, other, leaf("e/s", "K-3"), leaf("e/s", "K-2"), leaf("e/t", "K-5"),
                     leaf("o", "K-1"), leaf("free", "K-4")})
                  .scope_stale,
              ElementsAre("K-1", "K-2", "K-3", "K-5"));
}

TEST(BuildSection, no_cards) {
  const SectionHierarchy section = build({});
  EXPECT_THAT(section.stories, IsEmpty());
  EXPECT_EQ(section.phase.id, "submitted");
}

TEST(StoryFolder, is_empty_outside_of_the_section) {
  EXPECT_EQ(story_folder(hub(), "a", leaf("login/email", "K-1")), "login/email");
  EXPECT_EQ(story_folder(hub(), "a", leaf("", "K-1")), "");
  // The card lies in "a", which is not inside "ab".
  EXPECT_EQ(story_folder(hub(), "ab", leaf("x", "K-1")), "");
}

}  // namespace
}  // namespace tarnvel::hierarchy
