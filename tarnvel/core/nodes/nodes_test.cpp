/*
 * Runs the node operations against a small hub on disk and compares the resulting paths, card
 * fields, log lines and refusals. The fixture writes an epic with a Story and a card below it,
 * plus a loose card in another section, and each test starts from that state. Refusals go through
 * one helper, which also compares the whole hub before and after. Cards are looked up anew after
 * each change, so the tests see what was written and not what a call returned.
 */
#include "tarnvel/core/nodes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/request.h"
#include "tests/support/folder.h"

namespace tarnvel::nodes {
namespace {

using playbooks::NoRequest;
using playbooks::RequestInput;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// A fixed day makes log lines predictable: they start with `- _2025-03-04 — `.
const Author ANA = {"ana", Date(std::chrono::year(2025), std::chrono::month(3), std::chrono::day(4))};

// `hub` is declared before `cfg` and so exists first; the constructor then loads the real
// configuration from it.
class Nodes : public ::testing::Test {
 protected:
  // K-7 lies in the folder of ST-1, which lies in that of EP-1. K-8 lies in a plain folder,
  // `web/shop`, that no node heads.
  Nodes() {
    configure();
    hub.write_card("backend/pay/ep-1.md", "key: EP-1, type: epic, task: Pay");
    hub.write_card("backend/pay/later/st-1.md", "key: ST-1, type: story, task: Pay later, parent: EP-1");
    hub.write_card("backend/pay/later/k-7.md", "key: K-7, task: Form, parent: ST-1");
    hub.write_card("web/shop/k-8.md", "key: K-8, task: Shop");
  }
  // Writes the settings anew and reloads them, so additions of an earlier call are gone, as are
  // fields that a test has set on `cfg` directly.
  void configure(const std::string& more = "") {
    hub.write("tarnvel.yml",
              "project: {id: web-shop}\nsections: [{name: backend, aliases: [be]}, {name: web}]\n" + more);
    cfg = config::load_config(hub.path());
  }
  // Throws when there is no such card, which ends the test instead of comparing an empty record.
  cards::CardRecord card(const std::string& key) const { return find_card(cfg, key).first.value(); }
  std::string rel(const fs::path& path) const { return shown_path(path, cfg.root); }
  /// All files of the hub, to see that nothing changed.
  std::vector<std::string> files() const {
    std::vector<std::string> names;
    for (const auto& entry : fs::recursive_directory_iterator(cfg.root)) {
      // Folders are listed too, with a slash, so an empty one left behind is noticed. Files come
      // with their bytes, so a changed log entry is noticed as well.
      names.push_back(rel(entry.path()) + (entry.is_directory() ? "/" : " " + read_bytes(entry.path())));
    }
    // A directory iterator promises no order, so two equal hubs could otherwise give different
    // lists.
    std::ranges::sort(names);
    return names;
  }
  /// "<status> <text> (<field>)" of the refusal, which leaves everything as it was.
  template <typename Call>
  std::string refusal(const Call& call) const {
    const auto before = files();
    try {
      call();
    } catch (const NodeError& error) {
      EXPECT_EQ(files(), before);
      return std::to_string(error.status()) + " " + error.what() + " (" +
             error.payload().get("field").text() + ")";
    }
    // Matches none of the expected answers, so a call that goes through fails the comparison.
    return "no refusal";
  }

  testing::Folder hub;
  // A mere placeholder until configure() runs in the constructor.
  Config cfg = Config({}, "", "");
};

// Log entries are appended at the end of a card, so this is the newest one.
std::string last_line(const fs::path& file) {
  const std::string text = read_text(file);
  return std::string(lines_any(text).back());
}

Value upload(const std::string& name, const std::string& bytes) {
  return Map{{"name", name}, {"content_b64", base64(bytes)}};
}

TEST_F(Nodes, keys_continue_the_hubs_own) {
  EXPECT_EQ(next_key(cfg, "", {"K-7", "K-8", "EP-1"}), "K-9");
  // The header cannot be parsed, but the file name still uses up number 12.
  hub.write("cards/web/k-12.md", "---\ncard: [unreadable\n---\n");
  EXPECT_EQ(next_key(cfg, "", {"K-7", "K-8", "EP-1"}), "K-13");
  // None of these gives a prefix to continue: two have no number, and the 20 digits of the third
  // do not fit a 64-bit integer. The project's id `web-shop` is used instead.
  EXPECT_EQ(next_key(cfg, "", {"notes", "x-y", "K-99999999999999999999"}), "WEBSHOP-1");
  configure("team: {}\n");
  cfg.project_code = "shp";
  // A project code goes before the prefix of the existing keys, and its numbers start at 1.
  EXPECT_EQ(next_key(cfg, "", {"K-7"}), "SHP-1");
  // The id has no letters that a key could use, so the general prefix is left.
  EXPECT_EQ(next_key(Config(hub / "none", "日本", ""), "", {}), "CARD-1");
}

TEST_F(Nodes, placements_that_are_refused) {
  struct Case {
    const char *type, *key, *section, *title, *parent, *answer;
  };
  // Each case breaks one rule and is otherwise good enough to get that far. Keys are compared
  // without regard to case: `k-7` collides with K-7, and `ep-9` is reported as EP-9.
  for (const auto& [type, key, section, title, parent, answer] : {
           Case{"saga", "", "", "", "", "400 unknown node type 'saga' — this hub has epic, story (type)"},
           Case{"epic", "", "", " ", "", "400 title required (title)"},
           Case{"epic", " ", "", "X", "", "400 key required (key)"},
           Case{"epic", "../X", "", "X", "", "400 '../X' is not a usable card key (key)"},
           Case{"epic", "k-7", "", "X", "", "409 K-7 is already used (key)"},
           Case{"epic", "E-2", "", "X", "EP-1", "400 a node of type epic has no parent (parent)"},
           Case{"Story", "S-2", "", "X", "ep-9", "404 unknown parent EP-9 (parent)"},
           Case{"story", "S-2", "", "X", "st-1", "409 ST-1 is not of type epic (parent)"},
           Case{"story", "S-2", "", "X", "", "400 section required (section)"},
           Case{"story", "S-2", "x", "X", "", "400 unknown section 'x' — defined: backend, web (section)"},
           Case{"story", "S-2", "../x", "X", "",
                "400 unknown section '../x' — defined: backend, web (section)"},
           Case{"story", "S-2", "web", "X", "EP-1", "409 EP-1 lies in section backend (section)"},
       }) {
    EXPECT_EQ(refusal([&] { new_node(cfg, type, key, section, title, ANA, parent); }), answer);
  }
  const auto promoting = [&](const char* folder, const char* type) {
    return refusal([&] { promote(cfg, "backend", folder, type, "N-1", "X", ANA); });
  };
  EXPECT_EQ(promoting("", "epic"), "400 choose a folder (folder)");
  // `pay/..` is the section's own folder once resolved, so it gets the same answer as an empty
  // name.
  EXPECT_EQ(promoting("pay/..", "epic"), "400 choose a folder (folder)");
  // The folder exists, but not inside the section `backend`. Paths that lead out are answered like
  // unknown ones, and so is an absolute path.
  EXPECT_EQ(promoting("../web", "epic"), "404 unknown folder '../web' (folder)");
  EXPECT_EQ(promoting("/tmp", "epic"), "404 unknown folder '/tmp' (folder)");
  EXPECT_EQ(promoting("pay", "epic"), "409 EP-1 already heads this folder (folder)");
  // A card that nobody can read still has its file name.
  hub.write("cards/web/n-1.md", "");
  EXPECT_EQ(promoting("pay", "story"), "409 N-1 is already used (key)");
}

TEST_F(Nodes, new_nodes_have_a_folder_of_their_own) {
  // Key, section and title all come in loose forms: the key has spaces and small letters, `BE` is
  // an alias of `backend`, and the line break in the title becomes one space.
  const fs::path epic = new_node(cfg, "Epic", " ep-2 ", "BE", "Ops:\n on call", ANA);
  EXPECT_EQ(rel(epic), "cards/backend/ops-on-call/ep-2.md");
  EXPECT_EQ(card("EP-2").task, "Ops: on call");
  EXPECT_EQ(last_line(epic), "- _2025-03-04 — created by ana_");

  hub.write("cards/_files/st-2/a b.png", "");
  // One attachment is a file of the hub and becomes a link, with its space written as `%20`. The
  // other is not and stays as text. The section is empty because it follows from the parent.
  const fs::path story =
      new_node(cfg, "story", "ST-2", "", "Pay later", ANA, "EP-1",
               RequestInput{"Ben", "2025-03-04", "Please.", {"cards/_files/st-2/a b.png", "../x"}});
  EXPECT_EQ(rel(story), "cards/backend/pay/pay-later/st-2.md");
  EXPECT_THAT(read_text(story), HasSubstr("- [a b.png](../../../_files/st-2/a%20b.png)\n- ../x\n"));
  EXPECT_EQ(card("ST-2").parent, "EP-1");

  // The title is taken by ST-2, so the folder gets a number. Without a request the node is
  // labelled as written by an agent.
  const fs::path proposed = new_node(cfg, "story", "ST-3", "backend", "Pay later", ANA, "EP-1", NoRequest{});
  EXPECT_EQ(rel(proposed), "cards/backend/pay/pay-later-2/st-3.md");
  EXPECT_THAT(card("ST-3").labels, ElementsAre("agent-authored"));
  EXPECT_FALSE(request::has_request(read_text(proposed)));

  // As in two clones, which know nothing of each other's.
  const fs::path shop = new_node(cfg, "story", "ST-4", "web", "Магазин", ANA).parent_path();
  // The folder follows from the title alone and ignores case, in Cyrillic too.
  EXPECT_EQ(playbooks::card_dir(cfg, "web", "магазин"), shop);
  remove_tree(shop);
  // Same key and section, and the first folder is gone, so the title alone can make the
  // difference. A fixed fallback name would put two unrelated Stories into one folder once the
  // clones meet.
  EXPECT_NE(new_node(cfg, "story", "ST-4", "web", "Заказы", ANA).parent_path(), shop);
}

TEST_F(Nodes, awkward_titles_are_read_as_they_were_given) {
  // Written without quotes, many of these would mean something else in YAML: `Ops: on call` is a
  // mapping, `null` is nothing, `007` a number and `#1` a comment. The 300 letters exceed the 255
  // bytes that common file systems allow for a name.
  const std::vector<std::string> titles = {"Ops: on call",
                                           "no",
                                           "- x",
                                           "Straße",
                                           "it's",
                                           "🚀",
                                           "a\rb",
                                           "null",
                                           "007",
                                           "#1",
                                           "{key}",
                                           "2025-01-01",
                                           std::string(300, 'x')};
  for (const std::string& title : titles) {
    const std::string key = next_key(cfg, "", _taken(cfg));
    new_node(cfg, "story", key, "web", title, ANA);
    // The same text serves as title of the Story, title of the card and summary, so it passes
    // through each place where a title is written.
    const auto below = breakdown(cfg, key, {Map{{"title", title}, {"summary", title}}}, ANA);
    for (const std::string& made : {key, upper(below[0].stem().string())}) {
      EXPECT_EQ(card(made).task, collapse(title));
      EXPECT_EQ(card(made).story, collapse(title));
    }
  }
  // A card that had become unreadable would be skipped when collecting and show up here.
  EXPECT_THAT(cards::collect_with_skipped(cfg).second, IsEmpty());
}

TEST_F(Nodes, a_folder_of_cards_gets_its_node) {
  // The card names no parent, and its folder has no node yet.
  hub.write_card("backend/pay/now/k-9.md", "key: K-9");
  const fs::path story = promote(cfg, "backend", "pay/now", "story", "ST-2", "Pay now", ANA);
  EXPECT_EQ(rel(story), "cards/backend/pay/now/st-2.md");
  // No parent was given: it comes from EP-1, which heads the folder above.
  EXPECT_EQ(card("ST-2").parent, "EP-1");
  // A Story may head the section's own folder, while the epic in the refusals above may not. It
  // does not keep `shop` further down from getting its own node.
  EXPECT_EQ(rel(promote(cfg, "web", "", "story", "ST-3", "Rest", ANA)), "cards/web/st-3.md");
  EXPECT_EQ(rel(promote(cfg, "web", "shop", "epic", "EP-3", "Shop", ANA)), "cards/web/shop/ep-3.md");
}

TEST_F(Nodes, a_story_is_broken_down) {
  // The first entry has a line break in its title, too many hours and a heading in its summary.
  // The second uses `task` for its title, leaves the hours empty and names a planned title, an
  // existing key and something unknown.
  const List plan = {
      Map{{"title", "Build\nform"}, {"hours", 100}, {"summary", "One.\n\n## Two"}, {"layer", "UI"}},
      Map{{"task", "Test form"}, {"hours", ""}, {"depends", List{"build form", "k-7", "unknown"}}}};
  const auto made = breakdown(cfg, "st-1", plan, ANA);
  ASSERT_EQ(made.size(), 2);
  EXPECT_EQ(rel(made[0]), "cards/backend/pay/later/k-9.md");
  const cards::CardRecord first = card("K-9"), second = card("K-10");
  EXPECT_EQ(first.task, "Build form");
  EXPECT_EQ(first.story, "Pay later");
  EXPECT_EQ(first.parent, "ST-1");
  EXPECT_EQ(first.layer, "ui");
  // 100 hours are cut to the maximum of 24, and the empty value below gives the default of 4.
  EXPECT_EQ(first.est, 24);
  EXPECT_EQ(second.est, 4);
  // `build form` is found by its title regardless of case, `k-7` by its key, and `unknown` is
  // dropped. The order of the entry is kept.
  EXPECT_THAT(second.deps, ElementsAre("K-9", "K-7"));
  const std::string text = read_text(made[0]);
  // The heading inside the summary is indented, so the next real section still begins where the
  // template has it.
  EXPECT_THAT(text, HasSubstr("\n\n## Summary\n\nOne.\n\n  ## Two\n\n## 🗄 Database"));
  EXPECT_THAT(text, Not(HasSubstr("SELF-CONTAINED")));
  EXPECT_EQ(last_line(made[0]), "- _2025-03-04 — planned by ana_");
}

TEST_F(Nodes, an_epic_is_broken_down_into_stories) {
  // `pay LATER` is the existing ST-1 in other letters; `Pay now` does not exist yet and is named
  // twice.
  const List plan = {Map{{"title", "A"}, {"story", "pay LATER"}}, Map{{"title", "B"}, {"story", "Pay now"}},
                     Map{{"title", "C"}, {"story", "Pay now"}}};
  const auto made = breakdown(cfg, "EP-1", plan, ANA);
  ASSERT_EQ(made.size(), 3);
  // The existing Story keeps its folder `later`, although a new one of that title would be put in
  // `pay-later`.
  EXPECT_EQ(rel(made[0].parent_path()), "cards/backend/pay/later");
  EXPECT_EQ(rel(made[1].parent_path()), "cards/backend/pay/pay-now");
  EXPECT_EQ(made[2].parent_path(), made[1].parent_path());
  // The new Story took K-9 and the cards K-10 to K-12, so K-11 is the card `B`.
  const cards::CardRecord story = card(card("K-11").parent);
  EXPECT_EQ(story.task, "Pay now");
  EXPECT_EQ(story.parent, "EP-1");
}

TEST_F(Nodes, breakdowns_that_are_refused) {
  const auto answer = [&](const char* node, const List& plan) {
    return refusal([&] { breakdown(cfg, node, plan, ANA); });
  };
  EXPECT_EQ(answer("ST-1", {}), "400 cards must be a non-empty list of {title, hours} (cards)");
  EXPECT_EQ(answer("ST-1", {"a"}), "400 cards must be a non-empty list of {title, hours} (cards)");
  const Map good = {{"title", "A"}};
  EXPECT_EQ(answer("ST-1", {good, Map{{"title", " "}}}), "400 card 2: a title is required (cards)");
  // `true` is refused as well: its text form is not a number, and it does not count as 1.
  for (const Value& hours : {Value(0), Value(-1), Value("x"), Value(true)}) {
    EXPECT_EQ(answer("ST-1", {Map{{"title", "A"}, {"hours", hours}}}),
              "400 card 1: hours must be a number above 0 (cards)");
  }
  // The field is `story` here, since breakdown() names it so when it looks up the node; other
  // operations answer with `key`.
  EXPECT_EQ(answer("X-1", {good}), "404 unknown card X-1 (story)");
  EXPECT_EQ(answer("k-7", {good}), "409 K-7 is not a Story/Epic node (story)");
  EXPECT_EQ(answer("EP-1", {good}), "400 card 1: name its story (cards)");

  // What fails on the way leaves nothing behind.
  hub.write_card(".odd/st-2.md", "key: ST-2, type: story, task: Odd, parent: EP-1");
  const auto before = files();
  // The Story `New` is written before the entry for `Odd` fails, so there is something to take
  // back. `Odd` exists, but in a hidden folder that is not a section.
  const List plan = {Map{{"title", "B"}, {"story", "New"}}, Map{{"title", "A"}, {"story", "Odd"}}};
  // This is not a NodeError, which is what refusal() catches, so the hub is compared by hand.
  EXPECT_THROW(breakdown(cfg, "EP-1", plan, ANA), ValueError);
  EXPECT_EQ(files(), before);
}

TEST_F(Nodes, cards_below_a_node_are_of_the_packs_type) {
  configure("pack: checklist@1\n");
  // The entry names no type, so the card gets the one that the pack has for cards below a node.
  const auto made = breakdown(cfg, "ST-1", {Map{{"title", "Chairs"}, {"summary", "Forty."}}}, ANA);
  EXPECT_EQ(card("K-9").type, "step");
  EXPECT_THAT(read_text(made[0]), HasSubstr("\n## Summary\n\nForty.\n\n## "));
}

TEST_F(Nodes, uploads_never_replace_a_file) {
  // Two uploads share a name within one batch. `scope` is a reserved folder name and gets a number
  // although nothing of that name exists.
  const Value files = List{upload("a.png", "one"), upload("a.png", "two"), upload("scope", "")};
  EXPECT_THAT(store_attachments(cfg, " K-7 ", files),
              ElementsAre("cards/_files/k-7/a.png", "cards/_files/k-7/a-2.png", "cards/_files/k-7/scope-2"));
  EXPECT_EQ(hub.read("cards/_files/k-7/a-2.png"), "two");

  // Numbering goes on from the files already there. The link climbs three folders, from
  // `cards/backend/pay/later` up to `cards`.
  const Map added = add_files(cfg, "k-7", List{upload("a.png", "x")}, ANA);
  EXPECT_EQ(Value(added), Value(Map{{"key", "K-7"},
                                    {"files", List{Map{{"name", "a-3.png"},
                                                       {"rel", "cards/_files/k-7/a-3.png"},
                                                       {"href", "../../../_files/k-7/a-3.png"}}}},
                                    {"count", 1}}));
  EXPECT_EQ(last_line(card("K-7").path), "- _2025-03-04 — 📎 1 file(s) attached by ana: a-3.png_");
}

TEST_F(Nodes, uploads_that_are_refused) {
  // 0.001 MB are 1048.576 bytes, so the 1049 bytes below are just too many.
  configure("files: {max_mb: 0.001}\n");
  const auto answer = [&](const Value& files, const char* key = "K-7") {
    return refusal([&] { store_attachments(cfg, key, files); });
  };
  const std::string shape = "400 files must be a non-empty list of {name, content_b64} (files)";
  for (const Value& wrong : {Value(), Value("x"), Value(List{}), Value(List{"x"})})
    EXPECT_EQ(answer(wrong), shape);
  EXPECT_EQ(
      answer(List{upload("a", ""), upload("../a", "")}),
      "400 invalid file name — use one basename; paths, absolute names and traversal are forbidden (files)");
  EXPECT_EQ(answer(List{Map{{"name", "a"}, {"content_b64", "?"}}}), "400 invalid base64 content (files)");
  // A missing content is refused, whereas an empty one, as in the uploads above, would be an empty
  // file.
  EXPECT_EQ(answer(List{Map{{"name", "a"}}}), "400 invalid base64 content (files)");
  EXPECT_EQ(answer(List{upload("a", std::string(1049, 'x'))}),
            "413 file exceeds files.max_mb cap (0.001 MB) (files)");
  // Storing by key does not ask for an existing card, so the key itself has to be fit for a folder
  // name; `.plan` would be a hidden folder.
  for (const char* key : {"", "..", "a/b", ".plan"}) {
    EXPECT_EQ(answer(List{upload("a", "")}, key),
              "400 '" + std::string(key) + "' is not a usable card key (key)");
  }
  EXPECT_EQ(refusal([&] { add_files(cfg, "X-1", List{upload("a", "")}, ANA); }),
            "404 unknown card X-1 (key)");
}

TEST_F(Nodes, cards_move_to_their_new_parent) {
  hub.write_card("web/shop/ep-2.md", "key: EP-2, type: epic, task: Shop");
  // The first path leads from the card to the stored files; the second has one step more and
  // merely ends in the same text.
  hub.write_card("backend/pay/later/k-7.md", "key: K-7, parent: ST-1",
                 "## 📝 Request\n\n[a](../../../_files/k-7/a) and ../../../../_files/k-7/a\n");
  // One step at a time: a card cannot skip the Story, an epic cannot go below an epic, and a plain
  // card cannot be a parent.
  EXPECT_EQ(refusal([&] { reparent(cfg, "K-7", "EP-1", ANA); }), "409 K-7 cannot go under EP-1 (parent)");
  EXPECT_EQ(refusal([&] { reparent(cfg, "EP-1", "EP-2", ANA); }), "409 EP-1 cannot go under EP-2 (parent)");
  EXPECT_EQ(refusal([&] { reparent(cfg, "K-7", "K-8", ANA); }), "409 K-7 cannot go under K-8 (parent)");
  EXPECT_EQ(refusal([&] { reparent(cfg, "ST-1", "EP-9", ANA); }), "404 unknown parent EP-9 (parent)");
  // The last argument forbids moving, and a parent in another section cannot be had without it.
  EXPECT_EQ(refusal([&] { reparent(cfg, "ST-1", "EP-2", ANA, false); }),
            "409 EP-2 lies in section web — move the card (move)");

  const Map moved = reparent(cfg, "st-1", "ep-2", ANA);
  EXPECT_EQ(
      Value(moved),
      Value(Map{
          {"key", "ST-1"}, {"parent", "EP-2"}, {"path", "cards/web/shop/later/st-1.md"}, {"moved", true}}));
  EXPECT_EQ(card("ST-1").parent, "EP-2");
  EXPECT_EQ(last_line(card("ST-1").path), "- _2025-03-04 — moved under EP-2 by ana_");
  // K-7 was not named, but it lay in the Story's folder and went with it.
  EXPECT_EQ(rel(card("K-7").path), "cards/web/shop/later/k-7.md");

  // To another depth, with its links.
  EXPECT_EQ(reparent(cfg, "K-7", "", ANA).get("path"), "cards/web/k-7.md");
  EXPECT_EQ(card("K-7").parent, "");
  // From `cards/web` one step up is enough. The longer path is untouched, since it was never a
  // link to the stored files.
  EXPECT_THAT(read_text(card("K-7").path), HasSubstr("[a](../_files/k-7/a) and ../../../../_files/k-7/a\n"));
  EXPECT_THAT(read_text(card("K-7").path), EndsWith("detached by ana_\n"));
  // A different card holds the file name in the target folder, and a move must not overwrite it.
  hub.write_card("web/shop/later/k-7.md", "key: OTHER");
  EXPECT_EQ(refusal([&] { reparent(cfg, "K-7", "ST-1", ANA); }),
            "409 k-7.md exists in the target folder (key)");
}

TEST_F(Nodes, folders_that_belong_to_more_than_the_story_stay) {
  // No Story lies above K-8, so there is nothing to leave and the file stays.
  EXPECT_EQ(reparent(cfg, "K-8", "", ANA).get("path"), "cards/web/shop/k-8.md");
  // An epic has no tier above it that its place could tie it to.
  EXPECT_EQ(reparent(cfg, "EP-1", "", ANA).get("moved"), false);
  // The Story lies directly in the section, so its folder is the section's and cannot move. Within
  // the section it still gets its parent; going to EP-1 in `backend` would need the move and is
  // refused.
  hub.write_card("web/st-2.md", "key: ST-2, type: story");
  hub.write_card("web/shop/ep-2.md", "key: EP-2, type: epic");
  EXPECT_EQ(reparent(cfg, "ST-2", "EP-2", ANA).get("moved"), false);
  EXPECT_EQ(card("ST-2").parent, "EP-2");
  EXPECT_EQ(refusal([&] { reparent(cfg, "ST-2", "EP-1", ANA); }),
            "409 ST-2 has no folder of its own that could move (key)");
}

TEST_F(Nodes, a_deleted_node_leaves_its_cards) {
  EXPECT_EQ(refusal([&] { delete_(cfg, "K-7", ANA); }), "409 K-7 is not a Story/Epic node (key)");
  // Just ST-1 counts: K-7 belongs to the Story and not directly to the epic.
  EXPECT_EQ(refusal([&] { delete_(cfg, "EP-1", ANA); }), "409 EP-1 still has 1 card(s) below it (key)");
  // This card names no parent and counts because of where it lies.
  hub.write_card("backend/pay/later/k-9.md", "key: K-9");
  EXPECT_EQ(refusal([&] { delete_(cfg, "ST-1", ANA); }), "409 ST-1 still has 2 card(s) below it (key)");
  EXPECT_EQ(Value(delete_(cfg, "ST-1", ANA, true)), Value(Map{{"key", "ST-1"},
                                                              {"deleted", "cards/backend/pay/later/st-1.md"},
                                                              {"detached", List{"K-7", "K-9"}}}));
  EXPECT_EQ(card("K-7").parent, "");
  // K-9 had no parent to take away, but its log still tells what happened.
  EXPECT_EQ(last_line(card("K-9").path), "- _2025-03-04 — ST-1 deleted by ana_");

  new_node(cfg, "epic", "EP-5", "web", "Short", ANA);
  delete_(cfg, "EP-5", ANA);
  // The node was alone in its folder, so the folder goes with it.
  EXPECT_FALSE(is_dir(cfg.cards / "web/short"));
}

TEST_F(Nodes, the_key_of_a_deleted_node_is_not_given_out_again) {
  const auto next = [&] { return next_key(cfg, "", _taken(cfg)); };
  cfg.project_code = "K";
  new_node(cfg, "epic", next(), "web", "With a file", ANA);
  // The first node leaves a stored file behind, the second below leaves nothing, and both keys
  // must stay taken.
  store_attachments(cfg, "K-9", List{upload("plan.txt", "old")});
  delete_(cfg, "K-9", ANA);
  EXPECT_EQ(next(), "K-10");
  new_node(cfg, "epic", "K-10", "web", "Without", ANA);
  delete_(cfg, "k-10", ANA);
  EXPECT_EQ(next(), "K-11");
  // The file outlives its node, so a new K-9 would have inherited it.
  EXPECT_EQ(list_names(cfg.cards / "_files/k-9"), std::vector<std::string>{"plan.txt"});
  EXPECT_EQ(hub.read("cards/_files/k-10/.deleted"), "K-10 was deleted by ana; no other card gets its key\n");
}

TEST_F(Nodes, planned_cards_may_be_of_any_type_that_is_no_tier) {
  configure("pack: software@1\n");
  const auto made =
      breakdown(cfg, "ST-1", {Map{{"title", "Dig"}, {"type", "spike"}}, Map{{"title", "Do"}}}, ANA);
  EXPECT_THAT(read_text(made[0]), HasSubstr("\n  type: spike\n"));
  EXPECT_THAT(read_text(made[1]), HasSubstr("\n  issueType: Task\n"));
  // `story` is known to the hub but is a tier of nodes, and gets the same answer as a type that
  // does not exist.
  for (const char* type : {"story", "nothing"}) {
    EXPECT_EQ(refusal([&] {
                breakdown(cfg, "ST-1", {Map{{"title", "x"}, {"type", type}}}, ANA);
              }),
              "400 card 1: this hub has no cards of type '" + std::string(type) + "' (cards)");
  }
}

TEST_F(Nodes, people_overrule_a_node) {
  EXPECT_EQ(set_override(cfg, "ep-1", " parked ", ANA).get("status"), "Parked");
  EXPECT_EQ(last_line(card("EP-1").path), "- _2025-03-04 — override Parked by ana_");
  // `Done` may be a status elsewhere, but it is not one of the overrides.
  EXPECT_EQ(refusal([&] { set_override(cfg, "EP-1", "Done", ANA); }),
            "400 unknown override 'Done' — Parked, Cancelled or Closed (status)");
  // An empty value clears the override.
  set_override(cfg, "EP-1", {}, ANA);
  EXPECT_EQ(card("EP-1").status, "Draft");
  // Whether an override closes a node depends on the stage the hub gives it: here `Closed` has
  // stage `done`, which brings the ACCEPTED entry.
  configure(
      "workflow: {statuses: [{name: Open, stage: todo}, {name: Back, stage: revise}, {name: Closed, stage: "
      "done}]}\n");
  set_override(cfg, "EP-1", "closed", ANA);
  EXPECT_EQ(last_line(card("EP-1").path), "- _2025-03-04 — ACCEPTED → **Closed** by ana (override)_");

  EXPECT_EQ(refusal([&] { keep_scope(cfg, "EP-1", ANA); }), "409 EP-1 is not flagged (key)");
  hub.write_card("backend/pay/ep-1.md", "key: EP-1, type: epic, scope: Changed");
  // The stored scope change supplies the day that the log entry quotes at the end.
  hub.write("cards/_files/ep-1/scope/2025-03-02-0900.md",
            "---\nscope:\n  key: EP-1\n  at: 2025-03-02T09:00\n---\n");
  EXPECT_EQ(keep_scope(cfg, "EP-1", ANA).get("scope"), "");
  EXPECT_EQ(card("EP-1").scope, "");
  EXPECT_EQ(last_line(card("EP-1").path),
            "- _2025-03-04 — plan kept by ana after the scope change of 2025-03-02_");
}

TEST_F(Nodes, code_and_deadline_of_the_project) {
  hub.write("tarnvel.yml", "project:\n  id: shop\n");
  // The code is trimmed and put in capitals. `NO` is also a word that YAML 1.1 reads as false, so
  // loading it again shows that it was written as text.
  EXPECT_EQ(set_code(hub.path(), " no "), "NO");
  EXPECT_EQ(set_deadline(hub.path(), "2025-06-30"), "2025-06-30");
  Config changed = config::load_config(hub.path());
  EXPECT_EQ(changed.project_code, "NO");
  EXPECT_EQ(date_text(changed.deadline.value()), "2025-06-30");
  // A blank deadline removes the date instead of being refused as a bad one.
  EXPECT_EQ(set_deadline(hub.path(), " "), "");
  EXPECT_FALSE(config::load_config(hub.path()).deadline);

  // The fourth has 13 letters, one more than allowed, and the last has a letter outside ASCII.
  for (const char* bad : {"", "1A", "A B", "ABCDEFGHIJKLM", "Ä"}) {
    EXPECT_EQ(refusal([&] { set_code(hub.path(), bad); }),
              "400 project code: 1-12 letters, digits or hyphens, starting with a letter (code)");
  }
  // The first has the right form but names a day that does not exist; the second is a date without
  // its hyphens.
  for (const char* bad : {"2025-02-30", "20250630", "soon"}) {
    EXPECT_EQ(refusal([&] { set_deadline(hub.path(), bad); }),
              "400 deadline must be a date like 2025-06-30 (deadline)");
  }
  // With the project on one line, there is no separate line for the code to go on, and the
  // settings stay as they were.
  hub.write("tarnvel.yml", "project: {id: shop}\n");
  EXPECT_THAT(refusal([&] { set_code(hub.path(), "A"); }), EndsWith("(code)"));
}

}  // namespace
}  // namespace tarnvel::nodes
