/*
 * Runs discovery against a hub in a folder of its own, with a fake agent that answers from a fixed
 * text. The fixture writes the configuration and its agent records what it was asked; the tests
 * then compare the stored proposal, the card files on disk or the error text. The cases go from
 * the shape of a plan, through approval and the naming of sections and stories, to intake,
 * breakdowns and the verdict on a change of scope. Where asked.prompt is still empty, a refusal
 * came before the agent was called.
 */
#include "tarnvel/core/discovery.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/core/request.h"
#include "tests/support/folder.h"

namespace tarnvel::discovery {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

/// The error's kind and text; "" when there is none.
std::string error_of(const std::function<void()>& action) {
  try {
    action();
    return "";
  } catch (const Error& error) {
    return error_text(error);
  }
}

class Discovery : public ::testing::Test {
 protected:
  Discovery() { configure(""); }

  // The extra lines land at the top level, between the project and the sections, so they must
  // bring their own line break at the end.
  void configure(const std::string& more) {
    folder.write("hub/tarnvel.yml",
                 "project: {id: shop, name: Shop, code: SH, language: de}\n" + more +
                     "sections:\n  - name: web\n    title: The web\n    aliases: [front]\n");
  }
  config::Config cfg() const { return config::load_config(hub); }

  /// An agent with one answer; what it is asked is kept in `asked`.
  AgentCall says(std::string answer) {
    // The extra thread takes the hub's lock while the agent is at work: code that held the lock
    // during the call would make the join wait for ever and hang the test.
    return [this, answer](const harness::AgentAsk& ask) {
      asked = ask;
      // Its own commands must not wait for the job that started it.
      std::thread([this] { const std::lock_guard lock(config::config_lock(hub)); }).join();
      return harness::AgentReply{.ok = true, .text = answer};
    };
  }

  fs::path node(const std::string& type, const std::string& key, const std::string& title) {
    return nodes::new_node(cfg(), type, key, "web", title, {"ana"}, {},
                           playbooks::RequestInput{"ana", "2025-03-01", "I want {this}\n  exactly."});
  }
  cards::CardRecord card(const std::string& key) { return nodes::find_card(cfg(), key).first.value(); }

  /// "section: title, title" of the stored proposal.
  std::vector<std::string> outline() {
    std::vector<std::string> lines;
    const Map stored = proposal(hub);
    for (const Value& section : stored.get("plan").get("sections").list()) {
      std::vector<std::string> titles;
      for (const Value& entry : section.get("cards").list()) titles.push_back(entry.get("title").text());
      lines.push_back(section.get("name").text() + ": " + join(titles, ", "));
    }
    return lines;
  }

  // Must be declared before hub, whose initial value is made from it.
  testing::Folder folder;
  const fs::path hub = folder / "hub";
  harness::AgentAsk asked;
};

TEST(DiscoveryShape, APlanHasNamedSectionsAndTitledCards) {
  // Only the shape counts: an empty list of sections, a section without cards and hours that are
  // no number all pass. Such hours are dropped later, when the card is tidied.
  for (const char* plan : {R"({"sections": []})", R"({"sections": [{"title": "A"}]})",
                           R"({"sections": [{"name": "a", "cards": [{"title": "T", "hours": "x"}]}]})"}) {
    EXPECT_TRUE(validate_shape(json_parse(plan))) << plan;
  }
  for (const char* plan :
       {"[]", "{}", R"({"sections": {}})", R"({"sections": ["a"]})", R"({"sections": [{"name": " "}]})",
        R"({"sections": [{"name": "a", "cards": "T"}]})",
        R"({"sections": [{"name": "a", "cards": [{"title": 5}]}]})"}) {
    EXPECT_FALSE(validate_shape(json_parse(plan))) << plan;
  }
}

TEST_F(Discovery, WithoutAnAgentListsAndHeadingsBecomeCards) {
  // Without headings everything goes to web, the only section configured, and an empty request
  // gives it no card. Nested items and lines in a code fence are not cards. In the last case "#
  // Back office" opens a new section, while "# Front" is an alias of web, so Pay joins Cart there;
  // "### Deep" makes nothing.
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {"", {"web: "}},
      {"A cart\nthat remembers", {"web: A cart"}},
      {"Wishes:\r\n- [ ] Cart\r\n  - inner\r\n2) Search\r\n```\r\n- code\r\n```\r\n", {"web: Cart, Search"}},
      {"## Cart\ntext\n### Deep\n# Back office\n## Stock\n# Front\n## Pay",
       {"web: Cart, Pay", "back-office: Stock"}},
  };
  for (const auto& [requirement, expected] : cases) {
    EXPECT_EQ(discover(hub, {requirement}, false).get("mode"), "seed");
    EXPECT_EQ(outline(), expected) << requirement;
  }

  // The byte order mark must not hide the first list item, and the indented line below the item
  // becomes its summary. The PDF is accepted but adds no card.
  folder.write("hub/cards/_files/wishes.md", "\xEF\xBB\xBF- Stock\n  Count it.\n");
  folder.write("hub/cards/_files/wishes.pdf", "- Not a text\n");
  const Brief brief = {.uploaded_rels = {"cards/_files/wishes.md", "cards/_files/wishes.pdf"}};
  EXPECT_EQ(json_line(add_cards(hub, "Front", "", brief, "ana")), R"({"created": ["SH-1"], "skipped": []})");
  EXPECT_THAT(read_text(card("SH-1").path), HasSubstr("## Summary\n\nCount it.\n"));
  EXPECT_EQ(error_of([&] { add_cards(hub, "new", "", {" "}, "ana"); }),
            "ValueError: nothing to make cards from — write a requirement or attach a text");
  EXPECT_THAT(cfg().section_order, ElementsAre("web"));
}

TEST_F(Discovery, AnUploadMustLieAmongTheHubsFiles) {
  folder.write("secret.md", "- Secret");
  // Makes the folder exist, so that the path with ".." leads to a real file and is refused for its
  // place, not for being absent.
  folder.write("hub/cards/_files/a.md", "");
  for (const std::string& rel : {std::string("tarnvel.yml"), std::string("cards/_files/../../../secret.md"),
                                 std::string("cards/_files/gone.md"), (folder / "secret.md").string()}) {
    EXPECT_EQ(error_of([&] { discover(hub, {.uploaded_rels = {rel}}, false, says("")); }),
              "ValueError: unknown attachment: " + rel);
  }
  EXPECT_EQ(asked.prompt, "");
}

TEST_F(Discovery, TheAgentsPlanIsCheckedAndKept) {
  folder.write("hub/cards/web/sh-1.md", "---\ncard: {key: SH-1, task: Old cart}\n---\n");
  const fs::path spec = folder.write("app/spec.md", "words");
  const Brief brief = {"A {shop}\n  please", {spec.string()}};
  // Longer than the 200 characters a title may have; substr(100) below is the 200 that remain.
  const std::string long_title(300, 'x');
  // The prose has braces and the first block is an empty mapping, so only reading the last block
  // finds the plan. The escaped fence in the summary must not end that block, x and key are
  // dropped, "3" becomes a number and -1 hours vanish.
  discover(
      hub, brief, true,
      says("Like {this}:\n```json\n{}\n```\nHere:\n```json\n"
           R"({"sections": [{"name": "web", "x": 1, "cards": [)"
           R"({"title": " Cart\n", "hours": "3", "summary": "```\ncode\n```", "key": "../x"}, {"title": ")" +
           long_title +
           R"(", "hours": -1}]}]})"
           "\n```\nDone {}."));
  EXPECT_EQ(json_line(proposal(hub).get("plan")),
            R"({"sections": [{"name": "web", "title": "", "cards": [{"title": "Cart", "hours": 3, )"
            R"("summary": "```\ncode\n```"}, {"title": ")" +
                long_title.substr(100) + R"("}]}]})");
  EXPECT_EQ(json_line(proposal(hub).get("attachments")), R"(["../app/spec.md"])");
  EXPECT_THAT(asked.prompt,
              AllOf(HasSubstr("\nA {shop}\n  please\n"), HasSubstr(path_text(resolve(spec))),
                    HasSubstr("Old cart"), HasSubstr("do not read the code"), HasSubstr("\"de\"")));
  EXPECT_THAT(asked.dirs, ElementsAre(resolve(folder / "app")));
  EXPECT_FALSE(asked.write || asked.questions);

  const Map kept = proposal(hub);
  // No text at all, braces in the wrong order, prose, and a section with neither name nor title.
  for (const char* answer : {"", "} {", "I could not.", R"({"sections": [{"cards": []}]})"}) {
    EXPECT_EQ(error_of([&] { discover(hub, brief, false, says(answer)); }),
              "ValueError: the agent's answer holds no plan — try again");
  }
  const AgentCall fails = [](const harness::AgentAsk&) {
    return harness::AgentReply{.error = "not signed in"};
  };
  EXPECT_EQ(error_of([&] { discover(hub, brief, false, fails); }), "RuntimeError: not signed in");
  EXPECT_EQ(Value(proposal(hub)), Value(kept));
  EXPECT_EQ(discard_proposal(hub, "bo").get("status"), "discarded");
}

TEST_F(Discovery, ApprovingTwiceDoublesNothing) {
  discover(hub, {"- A"}, false);
  // "the WEB" matches the section's title whatever its case. Cart depends on Stock, which stands
  // in a later section, on itself and on an unknown name; just the first becomes a link. The
  // second "cart" differs only in case and is skipped.
  const Value plan = json_parse(R"({"sections": [
      {"title": "the WEB", "cards": [{"title": "Cart", "hours": 900, "story": "Buying", "depends": ["stock", "Cart", "?"]},
                                     {"title": "cart"}]},
      {"name": "Back Office", "cards": [{"title": "Stock", "layer": "Database", "summary": "## Count"}]}]})");
  EXPECT_EQ(
      json_line(stamp_plan(hub, plan, "ana")),
      R"({"status": "approved", "sections": ["back-office"], "created": ["SH-1", "SH-2"], "skipped": ["cart"]})");
  EXPECT_EQ(cfg().section_titles.at("back-office"), "Back Office");
  EXPECT_EQ(shown_path(card("SH-1").path, cfg().root), "cards/web/buying/sh-1.md");
  EXPECT_EQ(card("SH-1").est, 24);
  EXPECT_THAT(card("SH-1").deps, ElementsAre("SH-2"));
  EXPECT_EQ(card("SH-2").layer, "database");
  EXPECT_EQ(proposal(hub).get("status"), "approved");
  EXPECT_EQ(discard_proposal(hub, "bo").get("status"), "approved");

  EXPECT_EQ(json_line(stamp_plan(hub, plan, "ana")),
            R"({"status": "approved", "sections": [], "created": [], "skipped": ["Cart", "cart", "Stock"]})");
}

TEST_F(Discovery, DifferentSectionsAndStoriesStayApartInEveryScript) {
  // Titles without Latin letters give no name of their own, so they are numbered: section,
  // section-2. "C++ SDK" and "C# SDK" both shorten to c-sdk and are told apart by a number too.
  // "оплата" is "Оплата" in another case, so its card joins the first section.
  discover(hub, {"# Оплата\n- Карта\n# Доставка\n- Курьер\n# C++ SDK\n- A\n# C# SDK\n- B\n# оплата\n- Счёт"},
           false);
  EXPECT_THAT(outline(), ElementsAre("section: Карта, Счёт", "section-2: Курьер", "c-sdk: A", "c-sdk-2: B"));
  const Value plan = json_parse(R"({"sections": [
      {"title": "Оплата", "cards": [{"title": "Карта", "story": "Касса"}, {"title": "Счёт", "story": "Банк"}]},
      {"title": "Доставка", "cards": [{"title": "Курьер", "story": "Касса"}]},
      {"name": "支払い", "cards": [{"title": "カード"}]}]})");
  EXPECT_EQ(json_line(stamp_plan(hub, plan, "ana").get("sections")),
            R"(["section", "section-2", "section-3"])");
  EXPECT_EQ(cfg().section_titles.at("section-2"), "Доставка");
  const auto place = [&](const std::string& key) { return shown_path(card(key).path, cfg().root); };
  // The folder's name follows from the story's title: SH-1 and SH-3 have the same story title and
  // so the same folder name, each in its own section, while SH-2 differs.
  EXPECT_EQ(place("SH-1"), "cards/section/misc-eefede/sh-1.md");
  EXPECT_EQ(place("SH-2"), "cards/section/misc-92f2b1/sh-2.md");
  EXPECT_EQ(place("SH-3"), "cards/section-2/misc-eefede/sh-3.md");
  const Map more = add_cards(hub, "ДОСТАВКА", "", {"- Самовывоз"}, "ana");
  EXPECT_EQ(json_line(more.get("created")), R"(["SH-5"])");
  EXPECT_THAT(place("SH-5"), ::testing::StartsWith("cards/section-2/"));
}

TEST_F(Discovery, PromptsSpeakTheHubsOwnWords) {
  const auto prompt = [&](const std::string& config) {
    folder.write("hub/tarnvel.yml", config);
    discover(hub, {"words"}, false, says(R"({"sections": []})"));
    return asked.prompt;
  };
  EXPECT_THAT(
      prompt("project: {language: ru}\nguidance: {ground-card: Count twice.}\n"),
      AllOf(HasSubstr("Count twice."), HasSubstr("in the language \"ru\"."),
            HasSubstr("of 0.5 to 24.0 hours that a developer can"), HasSubstr(R"("layer": "backend")")));
  // Under this pack the prompt must not mention hours, layers, files or code; with no language
  // configured, the request's own is asked for.
  EXPECT_THAT(prompt("pack: checklist@1\nbusiness: {country: Japan}\n"),
              AllOf(HasSubstr("- Country: Japan\n"), HasSubstr("the person who can say it is right"),
                    HasSubstr("in the language of the request."), Not(HasSubstr("hours")),
                    Not(HasSubstr("layer")), Not(HasSubstr("files")), Not(HasSubstr("code"))));
}

TEST_F(Discovery, WhereThePackDeclaresAHierarchyStoriesBecomeNodes) {
  configure("pack: checklist@1\n");
  node("story", "SH-1", "Buying");
  // "buying" finds the node SH-1 by its title in another case, so SH-2 goes below it. "Stock" is
  // unknown: the node SH-3 is made first, then its card SH-4, on which Pay depends from the other
  // group.
  const Map made = add_cards(hub, "web", "", {"words"}, "ana", says(R"({"cards": [
      {"title": "Pay", "story": "buying", "depends": ["Count"]}, {"title": "Count", "story": "Stock"}]})"));
  EXPECT_EQ(json_line(made.get("created")), R"(["SH-2", "SH-3", "SH-4"])");
  EXPECT_EQ(card("SH-2").parent, "SH-1");
  EXPECT_THAT(card("SH-2").deps, ElementsAre("SH-4"));
  EXPECT_THAT(card("SH-3").labels, ElementsAre("agent-authored"));
  EXPECT_EQ(card("SH-4").parent, "SH-3");
  EXPECT_EQ(error_of([&] {
              add_cards(hub, "web", "", {"x"}, "ana", says(R"({"cards": [], "note": "all is planned"})"));
            }),
            "ValueError: the agent's answer holds no cards — all is planned");
}

TEST_F(Discovery, TheIntakeReadsBackAndLeavesPeoplesWords) {
  const fs::path epic = node("epic", "SH-1", "Selling");
  write_text(epic, replace_all(read_text(epic), "- <drafted", "- Ana's own\n- <drafted"));
  const std::string before = read_text(epic);
  // The read-back carries a heading that would open a second request section, one point is broken
  // over two lines, one is blank, and the stories hold a double and one without a title.
  const std::string answer =
      R"({"readback": "You want it.\n## 📝 Request\nMine", "acceptance": ["It\nworks", " "],
                                 "stories": [{"title": "Cart", "readback": "A cart."}, {"title": "cart"}, {}]})";
  EXPECT_EQ(json_line(intake(hub, "sh-1", "ana", says(answer))), R"({"created": ["SH-2"]})");
  EXPECT_THAT(asked.prompt, AllOf(HasSubstr("I want {this}"), HasSubstr("\"stories\"")));
  EXPECT_FALSE(request::request_changed(before, read_text(epic)));
  // Two blanks before the heading keep it from opening a section. The broken point is joined into
  // one line, the blank one left out, and Ana's own point stays in front.
  EXPECT_THAT(read_text(epic), HasSubstr("## 🤖 Reading back\n\nYou want it.\n  ## 📝 Request\nMine\n\n"
                                         "## ✅ Acceptance (business)\n\n- Ana's own\n- It works\n\n"));
  EXPECT_EQ(card("SH-2").parent, "SH-1");
  EXPECT_THAT(read_text(card("SH-2").path), HasSubstr("## 🤖 Reading back\n\nA cart.\n"));

  // The epic has a child now, so stories are neither asked for nor made, although the answer still
  // offers them. The acceptance that is already there stays as well.
  const Map again = intake(hub, "SH-1", "ana", says(replace_all(answer, "works", "fails")));
  EXPECT_THAT(again.get("created").list(), IsEmpty());
  EXPECT_THAT(asked.prompt, Not(HasSubstr("\"stories\"")));
  EXPECT_THAT(read_text(epic), Not(HasSubstr("fails")));
  EXPECT_EQ(error_of([&] { intake(hub, "SH-1", "ana", says("{}")); }),
            "ValueError: the agent's answer holds no read-back — try again");
}

TEST_F(Discovery, ABreakdownIsProposedRevisedAndAppliedOnce) {
  node("story", "SH-1", "Cart");
  const auto apply = [&](std::string_view cards) {
    return error_of([&] { apply_breakdown(hub, json_parse(cards), "bo"); });
  };
  const std::string none = "ValueError: there is no proposed breakdown — propose one first";
  EXPECT_EQ(apply("null"), none);
  EXPECT_EQ(discard_breakdown(hub, "bo").get("status"), "none");
  EXPECT_EQ(error_of([&] { propose_breakdown(hub, "SH-9", {}, "bo", says("")); }),
            "ValueError: SH-9 not found");
  EXPECT_EQ(asked.prompt, "");

  propose_breakdown(hub, "SH-1", {.extra = "no cookies"}, "bo",
                    says(R"({"cards": [{"title": "Everything"}]})"));
  EXPECT_THAT(asked.prompt, HasSubstr("no cookies"));
  propose_breakdown(hub, "SH-1", {.feedback = "smaller"}, "bo",
                    says(R"({"cards": [{"title": "A"}, {"title": "B"}, {"title": "C", "depends": ["A"]}]})"));
  EXPECT_THAT(asked.prompt, AllOf(HasSubstr("\"Everything\""), HasSubstr("smaller")));
  // A key without a proposal does not fall back to the one that waits for SH-1.
  EXPECT_EQ(error_of([&] { apply_breakdown(hub, {}, "bo", "sh-7"); }), none);
  EXPECT_EQ(discard_breakdown(hub, "bo", "SH-7").get("status"), "none");

  // Positions count from 0, so 3 is past the last of three cards, while the message about edited
  // cards counts from 1. The proposal outlives each refusal.
  EXPECT_EQ(apply("[]"), "ValueError: choose at least one card");
  EXPECT_EQ(apply("[3]"), "ValueError: the proposal has no card at position 3");
  EXPECT_EQ(apply(R"([{"title": "A"}, {"hours": 1}])"), "ValueError: card 2: a title is required");
  // The double is ignored and the cards are made in the proposal's order, not in the order chosen:
  // A becomes SH-2 and C becomes SH-3. B is left out.
  EXPECT_EQ(json_line(apply_breakdown(hub, json_parse("[2, 0, 2]"), "bo", "sh-1")),
            R"({"status": "applied", "story": "SH-1", "created": ["SH-2", "SH-3"]})");
  EXPECT_EQ(card("SH-3").task, "C");
  EXPECT_THAT(card("SH-3").deps, ElementsAre("SH-2"));
  EXPECT_EQ(apply("null"), none);
  EXPECT_EQ(error_of([&] { propose_breakdown(hub, "SH-2", {}, "bo", says("")); }),
            "ValueError: SH-2 is not a Story/Epic node");
}

TEST_F(Discovery, TwoStoriesKeepTheirProposals) {
  const auto waiting = [&] { return join(proposed_nodes(hub), " "); };
  const auto propose = [&](const std::string& key) {
    propose_breakdown(hub, key, {}, "bo", says(R"({"cards": [{"title": "For )" + key + R"("}]})"));
  };
  // Made by an older version, and before the other one.
  node("story", "SH-2", "Till");
  // Its time is earlier than that of the proposal made next, so it comes first.
  folder.write(
      "hub/cards/_files/.plan/breakdown.json",
      R"({"status": "proposed", "at": "2026-01-01T00:00:00Z", "key": "SH-2", "cards": [{"title": "Old"}]})");
  node("story", "SH-1", "Cart");
  propose("SH-1");
  EXPECT_EQ(waiting(), "SH-2 SH-1");
  EXPECT_EQ(breakdown(hub).get("key"), "SH-2");
  EXPECT_EQ(breakdown(hub, "sh-1").get("cards").list().at(0).get("title"), "For SH-1");

  EXPECT_EQ(apply_breakdown(hub, {}, "bo").get("story"), "SH-2");
  EXPECT_EQ(waiting(), "SH-1");
  // Proposed again, SH-2 is now the newer of the two, so only the missing node of SH-1 can explain
  // why it comes first below.
  propose("SH-2");
  fs::remove(card("SH-1").path);
  EXPECT_EQ(breakdown(hub).get("key"), "SH-2") << "nobody can decide for a story that is gone";
  EXPECT_EQ(discard_breakdown(hub, "bo", "SH-2").get("status"), "discarded");
  EXPECT_TRUE(breakdown(hub).empty());
}

TEST_F(Discovery, BelowAnEpicEveryProposedCardHasAStory) {
  node("epic", "SH-1", "Selling");
  propose_breakdown(hub, "SH-1", {}, "bo",
                    says(R"({"cards": [{"title": "A", "story": "Cart"}, {"title": "B"}]})"));
  EXPECT_EQ(apply_breakdown(hub, {}, "bo").get("created").list().size(), 2u);
}

TEST_F(Discovery, TheVerdictIsOnThePlannedCardsOnly) {
  folder.write("hub/cards/web/sh-2.md", "---\ncard: {key: SH-2, task: Red cart, summary: Paint it}\n---\n");
  folder.write("hub/cards/web/sh-3.md", "---\ncard: {key: SH-3, task: Pay}\n---\n");
  replan_watch::ScopeRecord record;
  record.sections.push_back({"📝 Request", "a red cart", "a blue cart", {}, {}, {}});
  // SH-8 has no file, so it is left out of the verdict although the agent judges it. SH-3 exists
  // but is missing from the answer and counts as not outdated. The verdict keeps the order of this
  // list, and "sh-2" is matched in spite of its case.
  record.children = {"SH-3", "SH-2", "SH-8"};
  const replan_watch::ScopeVerdict verdict = judge_scope(cfg(), "SH-1", record, says(R"({"summary": "Blue.",
      "cards": [{"key": "sh-2", "outdated": true, "why": "red"}, {"key": "SH-8", "outdated": true}]})"));
  EXPECT_THAT(asked.prompt, AllOf(HasSubstr("a red cart"), HasSubstr("a blue cart"), HasSubstr("Paint it")));
  std::vector<std::string> lines;
  for (const auto& entry : verdict.cards)
    lines.push_back(entry.key + (entry.outdated ? " ✘ " : " ✔ ") + entry.why);
  EXPECT_THAT(lines, ElementsAre("SH-3 ✔ not judged", "SH-2 ✘ red"));
  EXPECT_EQ(verdict.summary, "Blue.");
}

}  // namespace
}  // namespace tarnvel::discovery
