/*
 * Checks the texts and places of new cards, nodes and release drafts by writing them into a test
 * hub and reading them back. Most tests load a config with the one section `backend`, create a
 * file with `card_new` or a text with `node_text`, then compare the raw text or parse its front
 * matter as YAML. Comparing text pins the layout, while parsing shows that a value survives
 * quoting. Each test has its own hub folder, but cards pile up in it within a test, so keys must
 * differ and the order of creation can decide a card's folder.
 */
#include "tarnvel/core/card_templates.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/request.h"
#include "tests/support/folder.h"

namespace tarnvel::playbooks {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

class CardTemplates : public ::testing::Test {
 protected:
  // `more` is appended right after the list of sections, so it may go on with that list, when
  // indented, or start new top-level keys. The title holds a colon so that each front matter using
  // it needs quotes.
  Config cfg(const std::string& more = "") const {
    hub.write("tarnvel.yml", "sections:\n  - {name: backend, title: 'Ops: on call', aliases: [be]}\n" + more);
    return config::load_config(hub.path());
  }
  std::string card(const std::string& key, const CardOptions& options, const std::string& story = "") const {
    return read_text(card_new(cfg(), key, "be", story, options));
  }
  /// The message of the error, and that nothing was written.
  std::string refusal(const Config& config, const std::string& key, const std::string& section) const {
    // The cards folder must not exist yet, so this only works before a test has written a card.
    // Without an error the result is "written", which matches no expected message.
    try {
      card_new(config, key, section, "x");
    } catch (const ValueError& error) {
      EXPECT_FALSE(tarnvel::exists(config.cards));
      return error.what();
    }
    return "written";
  }

  testing::Folder hub;
};

packs::PackField field(const std::string& id, const std::string& type, const Value& value = {}) {
  packs::PackField field;
  field.id = id;
  field.type = type;
  field.default_value = value;
  return field;
}

// The text must have front matter, for the result is used without a check.
Value card_block(const std::string& text) { return yaml_load(front_matter(text)->yaml).get("card"); }

// A section is found whatever its letter case and outer blanks, and the declared spelling is
// returned: "front" gives "Front". An error quotes the name as typed, trailing blank included.
TEST_F(CardTemplates, sections_go_by_id_and_alias) {
  const Config declared = cfg("  - {name: Front}\n");
  EXPECT_EQ(resolve_section(declared, " BackEnd "), "backend");
  EXPECT_EQ(resolve_section(declared, " BE "), "backend");
  EXPECT_EQ(resolve_section(declared, "front"), "Front");
  EXPECT_EQ(card_dir(declared, "be", "Login & Sign-up"), declared.cards / "backend" / "login-sign-up");
  EXPECT_EQ(refusal(declared, "K-1", "Mobile "), "unknown section 'Mobile ' — defined: backend, Front");

  // Built by hand instead of loaded, so it declares no sections although the hub's file does.
  // Names are then free, but trimmed and put in lower case, and those that could leave the cards
  // folder or start with a dot or underscore are refused.
  Config open(hub.path(), "x", "X");
  EXPECT_EQ(resolve_section(open, " New Area "), "new area");
  for (const char* bad : {"../../x", "a\\b", ".git", "_files", " ", "a\nb"}) {
    EXPECT_EQ(refusal(open, "K-1", bad), literal(bad) + " is not a usable section name");
  }
  for (const char* bad : {"", " ", "../x", "a/b", "a\\b", "..", "_x", "a\nb"}) {
    EXPECT_EQ(refusal(open, bad, "x"), literal(bad) + " is not a usable card key");
  }
}

// A folder belongs to one story. Titles that differ only in letter case, outer blanks or a hyphen
// for a blank share it, while "C++ SDK" and "C# SDK" do not, although both shorten to c-sdk.
TEST_F(CardTemplates, stories_that_are_spelled_alike_lie_apart) {
  const Config config = cfg();
  const auto folder_of = [&](const std::string& key, const std::string& story) {
    return card_new(config, key, "be", story).parent_path().filename().string();
  };
  // The order matters: K-6 gets "-2" because K-5 has taken c-sdk, and K-7 must then find its way
  // back to the first folder. Titles without Latin letters get a suffix derived from the title,
  // the same one for K-2 and K-4.
  const std::tuple<const char*, const char*, const char*> steps[] = {
      {"K-1", "", "misc"},
      {"K-2", "Оплата", "misc-2a16be"},
      {"K-3", "支払い", "misc-e78820"},
      {"K-4", " оплата ", "misc-2a16be"},
      {"K-5", "C++ SDK", "c-sdk"},
      {"K-6", "C# SDK", "c-sdk-2"},
      {"K-7", "C++ sdk", "c-sdk"},
      {"K-8", "Log in", "log-in"},
      {"K-9", "log-in", "log-in"},
      {"K-10", "", "misc"},
  };
  for (const auto& [key, story, folder] : steps) EXPECT_EQ(folder_of(key, story), folder) << story;
  // This card names no story, so its folder is not taken and "By hand" may move in.
  hub.write("cards/backend/by-hand/k-11.md", "---\ncard: {key: K-11, task: Mine}\n---\n");
  EXPECT_EQ(folder_of("K-12", "By hand"), "by-hand") << "nothing there names another story";
}

// The first task type becomes the issue type. The status is the first one of stage backlog,
// "Open", not the first of the list, and a draft's instructions have to name it too.
TEST_F(CardTemplates, new_cards_begin_with_the_hubs_own_words) {
  const Config config = cfg(R"(task_types: ["Work: small", Fault]
lifecycle:
  statuses:
    - {name: "Shelf: later", stage: active}
    - {name: Open, stage: backlog}
    - {name: Shut, stage: closed}
    - {name: Again, stage: rework}
)");
  const Value plain = card_block(read_text(card_new(config, "K-1", "be", "")));
  EXPECT_EQ(plain.get("issueType"), "Work: small");
  EXPECT_EQ(plain.get("status"), "Open");
  const std::string draft = read_text(card_new(config, "K-2", "be", "", {.functional = true}));
  EXPECT_THAT(draft, HasSubstr("+ `status: Open`) without touching"));
}

// Completing a draft only adds: the Question section written by hand keeps its text and is not
// named in the log. New sections go above the progress log, whose old entry stays first.
TEST_F(CardTemplates, a_confirmed_draft_gets_what_its_type_has) {
  const Config config = cfg("pack: software@1\n");
  const fs::path file = card_new(config, "K-1", "be", "", {.functional = true, .type_id = "spike"});
  hub.write("cards/backend/misc/k-1.md", replace_all(read_text(file), "## Progress log\n",
                                                     "## ❓ Question\n\nMine\n\n## Progress log\n- one\n"));
  complete_draft(config, file, "Spike", " by Ana (board)");
  const std::string text = read_text(file);
  EXPECT_EQ(card_block(text).get("priority"), "Medium");
  EXPECT_EQ(card_block(text).get("timebox"), "1 day");
  EXPECT_THAT(text, HasSubstr("## ❓ Question\n\nMine\n\n## 🟢 Ready when\n\n- [ ] A decision waits"));
  EXPECT_THAT(text, HasSubstr("## 🔎 Findings\n"));
  const std::string entry = "- _" + date_text(config.today()) + " — ";
  EXPECT_THAT(text, EndsWith("## Progress log\n- one\n" + entry +
                             "priority=Medium, timebox=1 day by Ana (board)_\n" + entry +
                             "sections added by Ana (board): "
                             "🟢 Ready when · 🔎 Findings · 💡 Recommendation · ✅ Done when_\n"));
  // A second run finds nothing lacking, and an empty type id matches no type; neither may touch
  // the file or add a log entry.
  complete_draft(config, file, "spike", "");
  complete_draft(config, file, "", "");
  EXPECT_EQ(read_text(file), text);
}

// Key and parent are trimmed and put in upper case, the layer in lower case, and the file name is
// the key in lower case. Titles with a colon or quotes must be quoted in the front matter but
// stand plain in the heading.
TEST_F(CardTemplates, a_technical_card) {
  const fs::path file = card_new(cfg(), " abc-12 ", "be", "Billing: phase 2",
                                 {.task = "Say \"hi\"", .hours = 2.5, .layer = " UI ", .parent = " st-4 "});
  EXPECT_EQ(file, resolve(hub.path()) / "cards/backend/billing-phase-2/abc-12.md");
  const std::string text = read_text(file);
  EXPECT_THAT(text, StartsWith(R"(---
card:
  key: ABC-12
  epic: "Ops: on call"
  story: "Billing: phase 2"
  parent: ST-4
  task: "Say \"hi\""
  summary: "Say \"hi\""
  issueType: Task
  layer: ui
  dependsOn: []
  status: To Do
  assignee: ""
  labels: []
  components: []
  entities: []
  estimate: M
  estimateHours: 2.5
jira:
  project: ""
  epicName: "Ops: on call"
  parentStory: "ST-4"
---

# [ABC-12] Say "hi"

> **Ops: on call** › **Billing: phase 2**
> Read first:)"));
  EXPECT_THAT(text, EndsWith("\n## Progress log\n"));

  // "billing phase 2" counts as the same story as "Billing: phase 2", so the card would land on
  // the existing file, which has to stay as it was.
  try {
    card_new(cfg(), "ABC-12", "be", "billing phase 2", {.task = "Other"});
    ADD_FAILURE();
  } catch (const FileExists& error) {
    EXPECT_EQ(error.message(), file.string() + " already exists");
  }
  EXPECT_EQ(read_text(file), text);

  // The defaults: a blank layer becomes backend, a missing title the key, a missing story
  // "General", and missing hours 4.0.
  const std::string bare = card("K-1", {.layer = " "});
  EXPECT_THAT(bare, HasSubstr("  story: General\n  task: K-1\n  summary: K-1\n"));
  EXPECT_THAT(bare, HasSubstr("  layer: backend\n"));
  EXPECT_THAT(bare, HasSubstr("  estimateHours: 4.0\n"));
  EXPECT_THAT(bare, HasSubstr("  parentStory: \"\"\n"));
}

// The three forms of `CardRequest` in turn: nothing given leaves placeholders that still count as
// unwritten, given words stand in the Request, and `NoRequest` drops both the Request and the
// Reading back section.
TEST_F(CardTemplates, a_functional_card_holds_the_request) {
  const std::string open = card("K-1", {.functional = true, .type_id = "spike"});
  const auto section = request::request_section(open);
  ASSERT_TRUE(section);
  EXPECT_TRUE(request::still_to_be_written(section->block));
  EXPECT_THAT(open, HasSubstr("  type: spike\n  task: K-1\n"));
  EXPECT_THAT(open, HasSubstr("PM-owned.\n> The functional sections below are the CONTRACT"));
  EXPECT_THAT(open, HasSubstr("without touching the intent.\n\n## 📝 Request\n"));
  EXPECT_THAT(open, HasSubstr("\n\n## 🤖 Reading back\n\n" + std::string(request::READBACK_PLACEHOLDER) +
                              "\n\n## 🎯 Functional intent (PM-OWNED)\n"));

  // The words contain a template place on purpose. It must stay "{key}" and not turn into K-2, so
  // text that was filled in must not be filled again.
  const std::string given = card(
      "K-2", {.functional = true, .request = RequestInput{"Ana", "2025-03-04", "Let {key} be.", {"a.png"}}});
  EXPECT_THAT(request::request_section(given)->block,
              HasSubstr("Let {key} be.\n\n**Attachments**\n\n- a.png"));
  EXPECT_EQ(request::request_author(given), "Ana");

  const std::string none = card("K-3", {.functional = true, .request = NoRequest{}});
  EXPECT_THAT(none, HasSubstr("technical grounding.\n> The functional sections"));
  EXPECT_THAT(none, HasSubstr("without touching the intent.\n\n## 🎯 Functional intent"));
}

// Titles that YAML would read as a boolean, null, number, date or list, or that need escapes, must
// come back as text. "{task_y}" looks like a template place and has to survive as well. Each title
// also serves as the story.
TEST_F(CardTemplates, every_title_reads_back) {
  const Config config = cfg();
  packs::PackCardType step;
  step.id = "step";
  int number = 0;
  for (const std::string title :
       {"Ops: on call", "no",   "null", "007",      "1.10", "0",    "2025-02-30", "- x", "!x",   "Straße 🚀",
        "it's",         "a\rb", "a\tb", "{task_y}", "\"",   "C:\\", "a #b",       "---", "\x1B", "\u2028x"}) {
    // Three ways to build a card, as technical card, functional card and card of a pack type. The
    // counter gives each a new key, since a repeated one could meet an existing file.
    for (const CardOptions& options : {CardOptions{.task = title},
                                       {.task = title, .functional = true},
                                       {.task = title, .card_type = &step}}) {
      const Value read = card_block(card("K-" + std::to_string(++number), options, title));
      EXPECT_EQ(field_text(read.get("task")), trim(title));
      EXPECT_EQ(field_text(read.get("story")), trim(title));
    }
    // Unlike a card's title, a node's is compared untrimmed. The key "NO" would be false in YAML
    // without quotes.
    const Value node = card_block(node_text(config, "NO", "backend", "epic", title));
    EXPECT_EQ(field_text(node.get("task")), title);
    EXPECT_EQ(field_text(node.get("key")), "NO");
  }
  // Keys can be misread too, and a file that is no UTF-8 would be no card.
  EXPECT_EQ(field_text(card_block(card("on", {.task = "\xFF"})).get("key")), "ON");
}

// The whole text is compared, so the order of fields and sections and the blank lines count.
// Fields of the type follow the common ones, and neither layer, issue type nor a `jira` block
// appears.
TEST_F(CardTemplates, a_card_of_a_pack) {
  packs::PackCardType step;
  step.id = "step";
  step.fields = {field("place", "text", "Hall"), field("seats", "number", 0), field("tools", "tags"),
                 field("who", "tags"), field("day", "date")};
  // The last value decides on the "Optional" line: Notes has false and gets it. Photos has no
  // hint, so nothing stands below its heading.
  step.body_sections = {
      {"a", "Steps", " one per line ", true}, {"b", "Notes", "anything"}, {"c", "Photos", "", true}};
  step.statuses = {{"Doing", "inprog", 50, {}, {}}, {"Open: new", "todo", 0, {}, {}}};
  step.ready = {"Key at hand"};
  step.done = {"Lights off"};
  // A value given as empty beats the default, so `place` is "" and not Hall. Text for a tags field
  // is split at commas without empty parts, "a, b,,c " giving three tags, while a list keeps "x:
  // y" as one. Whole hours print as 2, not 2.0.
  const std::string text =
      card("k-1",
           {.task = "Set up",
            .hours = 2,
            .card_type = &step,
            .field_values = {{"place", ""}, {"tools", "a, b,,c "}, {"who", List{"x: y"}}},
            .parent = "st-4"},
           "Fair");
  EXPECT_EQ(text, R"(---
card:
  key: K-1
  story: Fair
  type: step
  task: Set up
  summary: Set up
  parent: ST-4
  dependsOn: []
  status: "Open: new"
  assignee: ""
  labels: []
  place: ""
  seats: 0
  tools: [a, b, c]
  who: ["x: y"]
  day: ""
  estimate: M
  estimateHours: 2
---

# [K-1] Set up

> **Ops: on call** › **Fair**

## 🟢 Ready when

- [ ] Key at hand

## Steps

<one per line>

## Notes

_Optional — delete this section if unused._
<anything>

## Photos


## ✅ Done when

- [ ] Lights off

## Progress log
)");

  // Without scheduling both estimate lines are gone. As no field values are given here, `place`
  // falls back to Hall.
  Config unscheduled = cfg();
  unscheduled.scheduling = "none";
  const std::string plain = read_text(
      card_new(unscheduled, "K-2", "be", "", {.card_type = &step, .card_dir_override = hub / "else"}));
  EXPECT_THAT(plain, Not(HasSubstr("estimate")));
  EXPECT_THAT(plain, HasSubstr("  place: Hall\n"));
}

// The text names the tier below: Story nodes for an epic, technical cards for a story.
TEST_F(CardTemplates, nodes_tell_their_tier_and_who_asked) {
  const Config config = cfg();
  const std::string epic = node_text(config, "EP-1", "backend", "epic", "Pay later");
  EXPECT_THAT(
      epic, StartsWith("---\ncard:\n  key: EP-1\n  type: epic\n  parent: \"\"\n  epic: \"Ops: on call\"\n"));
  EXPECT_THAT(epic, HasSubstr("› 🧩 **EPIC** — a business-level node"));
  EXPECT_THAT(epic, HasSubstr("(Story nodes).\n> The 📝 Request section"));
  EXPECT_THAT(epic, HasSubstr("PM-owned.\n\n## 📝 Request\n"));

  // The parent is trimmed, put in upper case and written to both blocks of the front matter. With
  // `NoRequest` the node is marked agent-authored and has no Request, yet it keeps a Reading back
  // section, unlike a card.
  const std::string story = node_text(config, "ST-1", "backend", "story", "Pay", " ep-1 ", NoRequest{});
  EXPECT_THAT(story, HasSubstr("  parent: \"EP-1\"\n"));
  EXPECT_THAT(story, HasSubstr("  parentStory: \"EP-1\"\n"));
  EXPECT_THAT(story, HasSubstr("› 📖 **STORY** —"));
  EXPECT_THAT(story, HasSubstr("(technical cards).\n> 🤖 **agent-authored**"));
  EXPECT_THAT(story, HasSubstr("summary of the plan.\n\n## 🤖 Reading back\n\n"));
  EXPECT_THAT(story, HasSubstr("\n\n## ✅ Acceptance (business)\n"));
  EXPECT_FALSE(request::has_request(story));

  // Without a hierarchy the type id in upper case stands for the tier's name, and an undeclared
  // section gets a title made of its id: "new-area" gives "New Area".
  Config flat = config;
  flat.hierarchy.clear();
  EXPECT_THAT(node_text(flat, "X", "new-area", "x", "X"), HasSubstr("**New Area** › 🧩 **X** —"));
}

// Each place gets its own name in angle brackets, so a value that lands in the wrong place shows
// up in the result.
TEST(ReleaseTemplates, take_the_named_values) {
  Fields values;
  for (const char* name : {"key", "epic", "title", "title_raw", "tag", "language", "date_line", "trace_rows",
                           "outline", "today", "actor"}) {
    values.emplace_back(name, std::string("<") + name + ">");
  }
  // The two drafts differ in one place each: `deploy` is only for the note, `pid` only for the
  // guide.
  Fields note = values, guide = values;
  note.emplace_back("deploy", "2025-03-04");
  guide.emplace_back("pid", "shop");
  EXPECT_EQ(card_block(fill(RELEASE_NOTE_TEMPLATE, note)).get("task"), "Release note <tag> — <title_raw>");
  EXPECT_EQ(card_block(fill(USER_GUIDE_TEMPLATE, guide)).get("task"), "User guide <tag> — <title_raw>");
  // A chapter has no front matter to parse, so the beginning of its text is compared instead.
  EXPECT_THAT(
      fill(GUIDE_CHAPTER_TEMPLATE,
           {{"title", "Settings"}, {"screen", "Settings › Users"}, {"language", "en"}}),
      StartsWith("# Settings\n\n_Screen: Settings › Users_\n\n<one sentence in the hub language (en):"));
}

}  // namespace
}  // namespace tarnvel::playbooks
