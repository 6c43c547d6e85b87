/*
 * Generates a whole hub from a size and a seed: configuration, trackers, epics, stories, cards,
 * pages and some files that are broken on purpose. Each piece of text comes from a `Writer` that
 * is seeded with the hub's seed and a place of its own, so threads can write cards and pages in
 * any order and still give the same bytes. `Place` works out from a card's number alone where it
 * belongs, and the first card of a story or epic also writes that story's or epic's file. Changing
 * the order or number of draws changes every text that follows from the same `Writer`.
 */
#include "bench/hub_maker.h"

#include <algorithm>
#include <array>
#include <random>
#include <string_view>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"

namespace tarnvel::bench {

namespace {

// Together these put 8 * 5 * 6 = 240 cards into a section.
constexpr std::size_t CARDS_PER_STORY = 8;
constexpr std::size_t STORIES_PER_EPIC = 5;
constexpr std::size_t EPICS_PER_SECTION = 6;
constexpr std::size_t BROKEN_EVERY = 250;  // cards

// Ends with the open `sections:` list; `make_hub` adds one line for each section and then the
// tail.
constexpr const char* CONFIG_HEAD = R"(tarnvel: 1

project:
  id: bench
  name: Bench
  code: BEN

cards:
  dir: cards

sections:
)";

constexpr const char* CONFIG_TAIL = R"(
schedule:
  deadline: 2027-06-30
  team_devs: 4
  hours_per_dev_day: 6

task_types: [Task, Bug, Spike]
labels: [api, search, billing, urgent]
)";

constexpr const char* TRACKER = R"(# {title} — Progress

> Tracker of the {title} section.

## Immediate next step

{next}

## Blockers

- OPEN: {blocker}

## Changelog (newest first — append one line at top)

{changelog})";

constexpr const char* NODE = R"(---
card:
  key: {key}
  type: {type}
  parent: "{parent}"
  epic: {epic}
  story: {title}
  task: {title}
  summary: {title}
  layer: functional
  grounding: functional
  dependsOn: []
  status: Draft
  assignee: ""
  labels: []
jira:
  project: ""
  epicName: {epic}
  parentStory: "{parent}"
---

# [{key}] {title}

## 📝 Request

> **Ada** · 2026-01-12

{request}

## 🤖 Reading back

{reading}

## ✅ Acceptance (business)

- {acceptance}

## Progress log
)";

// `{extra}` is either empty or a whole line with its line end, so `jira:` starts a line in both
// cases. The lists end with a line end too, which is why `{done}{open}` can stand side by side.
constexpr const char* CARD = R"(---
card:
  key: {key}
  epic: {epic}
  story: {story}
  parent: {parent}
  task: {title}
  summary: {title}
  issueType: {issue}
  layer: {layer}
  dependsOn: [{depends}]
  status: {status}
  assignee: {assignee}
  labels: [{labels}]
  components: []
  entities: []
  estimate: M
  estimateHours: {hours}
  spentHours: {spent}
  progress: {progress}
{extra}jira:
  project: ""
  epicName: {epic}
  parentStory: "{parent}"
---

# [{key}] {title}

> **{epic}** › **{story}**
> Read first: the hub's `docs/execution-plan.md` + the pattern doc(s) for the layer(s) this card touches.

## Summary

{summary}

## 🔧 Technical steps

{steps}
## ✅ Test cases

{tests}
## ✅ Done when

{done}{open}
## Progress log

{log})";

/// What stands in hubs although it gives no card.
constexpr std::array<std::string_view, 7> BROKEN = {
    "# Notes\n\nA page without front matter.\n",
    "---\nkey: BEN-1\nstatus: To Do\n---\n\nThe keys are not below `card:`.\n",
    "---\ncard:\n  task: a card without a key\n---\n",
    "---\ncard:\n\tkey: BEN-2\n---\n\nA tab.\n",
    "---\ncard:\n  key: BEN-3\n  task: \"a quote that never ends\n---\n",
    "---\ncard:\n  key: BEN-4\n\nThe closing fence is missing.\n",
    "---\ncard:\n  key: BEN-5\n  task: Latin-1 caf\xE9\n---\n",
};

constexpr std::array<std::string_view, 48> WORDS = {
    "the",     "invoice", "customer", "screen", "filter", "opens",   "list",   "when",    "a",       "person",
    "changes", "its",     "date",     "and",    "report", "total",   "shows",  "without", "reload",  "server",
    "returns", "paged",   "results",  "for",    "every",  "account", "search", "field",   "accepts", "names",
    "with",    "accents", "like",     "Zoë",    "or",     "Müller",  "table",  "index",   "keeps",   "order",
    "after",   "an",      "import",   "stored", "in",     "one",     "step",   "only"};

// The order matters: `log_text` walks from index 1 up to the card's status, so a card in "To Do"
// has an empty log.
constexpr std::array<std::string_view, 5> STATUSES = {"To Do", "In Progress", "To Test", "Revise", "Done"};

/// Chance that is the same on every machine: the distributions of the standard library are not, nor is the
/// order in which the sides of a "+" are worked out, so each holds one call at most.
class Writer {
 public:
  // The sum may wrap around, which is well defined for unsigned numbers. Two writers with the same
  // seed and place give the same texts.
  Writer(std::uint64_t seed, std::uint64_t place) : random_(seed * 0x9E3779B97F4A7C15u + place) {}

  // From 0 to `limit` - 1; `limit` must not be 0.
  std::size_t below(std::size_t limit) { return static_cast<std::size_t>(random_() % limit); }
  bool chance(std::size_t one_in) { return below(one_in) == 0; }
  template <typename Choices>
  std::string pick(const Choices& choices) {
    return std::string(choices[below(choices.size())]);
  }

  std::string words(std::size_t count) {
    std::string out;
    for (std::size_t i = 0; i < count; ++i) out += (i ? " " : "") + pick(WORDS);
    return out;
  }
  /// Without characters that YAML minds.
  std::string title() {
    // Four to eight words.
    const std::string text = words(4 + below(5));
    return upper(first(text, 1)) + text.substr(first(text, 1).size());
  }
  std::string sentence() {
    // Drawn in a statement of its own, because the line below draws again and the order of the two
    // must be fixed.
    const std::string start = title();
    return start + " " + words(4 + below(10)) + ".";
  }
  std::string paragraph(std::size_t sentences) {
    // `sentences` must be at least 1, since it is counted down before it is tested. For 4 the loop
    // sees 3, 2 and 1 and puts a blank, a line end and a blank between the sentences.
    std::string out = sentence();
    while (--sentences > 0) out += (sentences % 2 ? " " : "\n") + sentence();
    return out;
  }
  /// `count` lines, each `mark` and a sentence; "#" in the mark becomes the line's number.
  std::string list(std::size_t count, std::string_view mark) {
    std::string out;
    for (std::size_t i = 1; i <= count; ++i) {
      // Every "#" is replaced, so the mark "#. **TC#** — " begins the second line with "2. **TC2**
      // — ".
      out += replace_all(mark, "#", std::to_string(i)) + sentence() + "\n";
    }
    return out;
  }

 private:
  // The standard fixes the numbers that this engine gives for a seed, unlike those of the
  // distributions.
  std::mt19937_64 random_;
};

/// The places of a card in the hub, counted from 0.
struct Place {
  // Card 250 is in story 31, epic 6 and section 1.
  explicit Place(std::size_t card)
      : story(card / CARDS_PER_STORY), epic(story / STORIES_PER_EPIC), section(epic / EPICS_PER_SECTION) {}
  // Members are initialised in the order of this declaration, and `epic` is worked out from
  // `story` and `section` from `epic`, so the order must stay.
  std::size_t story, epic, section;
};

std::string section_name(std::size_t section) { return "area-" + std::to_string(section + 1); }
std::string section_title(std::size_t section) { return "Area " + std::to_string(section + 1); }
// Numbers count from 0 inside and from 1 in the hub: card 250 is "BEN-251".
std::string card_key(std::size_t card) { return "BEN-" + std::to_string(card + 1); }
std::string story_key(std::size_t story) { return "BEN-S" + std::to_string(story + 1); }
std::string epic_key(std::size_t epic) { return "BEN-E" + std::to_string(epic + 1); }
std::string story_title(std::size_t story) { return "Story " + std::to_string(story + 1); }

fs::path card_file(const fs::path& hub, const Place& place, const std::string& key) {
  return hub / "cards" / section_name(place.section) / slug(story_title(place.story)) / (lower(key) + ".md");
}

void write(const fs::path& file, std::string_view text) {
  // Cards are written in parallel, so no card can rely on another having made their common folder.
  make_folders(file.parent_path());
  write_text(file, text, Flush::NO);
}

std::string node_text(Writer& writer, const std::string& key, std::string_view type,
                      const std::string& parent, const std::string& epic, const std::string& title) {
  return fill(NODE, {{"key", key},
                     {"type", std::string(type)},
                     {"parent", parent},
                     {"epic", epic},
                     {"title", title},
                     {"request", writer.paragraph(4)},
                     {"reading", writer.paragraph(3)},
                     {"acceptance", writer.sentence()}});
}

/// The log leads from the first status to the present one, with remarks between the moves.
std::string log_text(Writer& writer, std::size_t status, std::size_t remarks) {
  // Starts between 0 and 199 days after 5 January 2026.
  Date day = add_days(std::chrono::year(2026) / 1 / 5, static_cast<int>(writer.below(200)));
  std::string out;
  const auto entry = [&](const std::string& text) {
    out += "- _" + date_text(day) + " — " + text + "_\n";
    // Moves on by 0 to 3 days, so dates never go back but several entries may share a day.
    day = add_days(day, static_cast<int>(writer.below(4)));
  };
  // Status 2 with one remark gives four entries: the move to "In Progress", a remark, the move to
  // "To Test", a remark.
  for (std::size_t reached = 1; reached <= status; ++reached) {
    entry("status → **" + std::string(STATUSES[reached]) + "**");
    for (std::size_t i = 0; i < remarks; ++i) entry(writer.sentence());
  }
  return out;
}

std::string card_text(Writer& writer, std::size_t card) {
  const Place place(card);
  const std::size_t status = writer.below(STATUSES.size());
  // One card in 50 gets 100 remarks after each move, which makes 404 entries when it is "Done".
  const bool long_log = writer.chance(50);
  // Depends on the card just before, so there are no cycles. Card 0 has none before it and makes
  // no draw here.
  const std::string depends = card > 0 && writer.chance(4) ? card_key(card - 1) : "";
  const std::string assignee =
      writer.pick(std::array<std::string_view, 4>{"ada", "\"Zoë Müller\"", "linus", "\"\""});
  // The entries of a braced list are worked out from left to right, unlike the arguments of a
  // call, so the draws below come in a fixed order. Moving an entry changes the generated texts.
  return fill(CARD,
              {{"key", card_key(card)},
               {"epic", section_title(place.section)},
               {"story", story_title(place.story)},
               {"parent", story_key(place.story)},
               {"title", writer.title()},
               {"issue", writer.pick(std::array<std::string_view, 3>{"Task", "Bug", "Spike"})},
               {"layer", writer.pick(std::array<std::string_view, 3>{"backend", "frontend", "database"})},
               {"depends", depends},
               {"status", std::string(STATUSES[status])},
               {"assignee", assignee},
               {"labels", writer.pick(std::array<std::string_view, 3>{"", "api", "search, urgent"})},
               {"hours", std::to_string(1 + writer.below(16))},
               {"spent", std::to_string(writer.below(12))},
               {"progress", std::to_string(writer.below(101))},
               {"extra", writer.chance(10) ? "  deadline: 2026-11-30\n" : ""},
               {"summary", writer.paragraph(5)},
               {"steps", writer.list(4 + writer.below(8), "#. ")},
               {"tests", writer.list(3 + writer.below(5), "#. **TC#** — ")},
               {"done", writer.list(2, "- [x] ")},
               {"open", writer.list(1 + writer.below(4), "- [ ] ")},
               {"log", log_text(writer, status, long_log ? 100 : 1 + writer.below(4))}});
}

/// As other editors and hands leave files: still a card.
std::string made_awkward(Writer& writer, std::string text) {
  // Each has the same chance: Windows line ends, a comment and extra blanks at the status, a
  // summary as a folded block, or a very long end.
  switch (writer.below(4)) {
    case 0:
      return replace_all(text, "\n", "\r\n");
    case 1:
      return replace_all(text, "\n  status: ", "\n  # moved by hand\n  status:   ");
    case 2:
      return replace_all(text, "\n  summary: ", "\n  summary: >-\n    ");
    default:
      return text + "\n\n\n" + writer.paragraph(400) + "\n";
  }
}

void write_card(const fs::path& hub, std::uint64_t seed, std::size_t card) {
  Writer writer(seed, card);
  const Place place(card);
  // Cards 0, 8, 16 and so on write their story, and of these 0, 40, 80 and so on write the epic
  // too. Each such file therefore has exactly one writer, although cards run in parallel.
  if (card % CARDS_PER_STORY == 0) {
    const std::string epic = section_title(place.section), key = story_key(place.story);
    write(card_file(hub, place, key),
          node_text(writer, key, "story", epic_key(place.epic), epic, story_title(place.story)));
    if (place.story % STORIES_PER_EPIC == 0) {
      const std::string outer = epic_key(place.epic);
      // An epic has no folder of its own; its file lies beside its first story.
      write(card_file(hub, place, outer), node_text(writer, outer, "epic", "", epic, writer.title()));
    }
  }
  std::string text = card_text(writer, card);
  if (writer.chance(40)) text = made_awkward(writer, std::move(text));
  write(card_file(hub, place, card_key(card)), text);
  // Cards 125, 375, 625 and so on get a broken neighbour. The quotient picks the text: 125 takes
  // the first, 375 the second, and 1875 the first again.
  if (card % BROKEN_EVERY == BROKEN_EVERY / 2) {
    write(card_file(hub, place, "broken-" + std::to_string(card)),
          BROKEN[card / BROKEN_EVERY % BROKEN.size()]);
  }
}

void write_page(const fs::path& hub, std::uint64_t seed, std::size_t page) {
  // Pages count down from the largest number while cards count up from 0, so a page does not
  // repeat the draws of a card.
  Writer writer(seed, ~static_cast<std::uint64_t>(page));
  std::string text = "# " + writer.title() + "\n\n";
  text += writer.paragraph(3) + "\n";
  // Three to eight parts.
  for (std::size_t i = 3 + writer.below(6); i > 0; --i) {
    text += "\n## " + writer.title() + "\n\n";
    text += writer.paragraph(4 + writer.below(8)) + "\n\n";
    text += writer.list(4, "- ");
  }
  // Twenty pages share a folder: page 20 becomes topic-2/page-21.md.
  write(hub / "docs" / ("topic-" + std::to_string(page / 20 + 1)) /
            ("page-" + std::to_string(page + 1) + ".md"),
        text);
}

}  // namespace

HubSize parse_size(const std::vector<std::string>& words) {
  HubSize size;
  for (std::size_t i = 0; i < words.size(); i += 2) {
    // A last word without a partner has no value and so ends in the usage text, like an unknown
    // option. When an option is repeated, the last one counts.
    const std::optional<std::int64_t> value = i + 1 < words.size() ? parse_int(words[i + 1]) : std::nullopt;
    if (value && *value >= 0 && words[i] == "--cards") {
      size.cards = static_cast<std::size_t>(*value);
    } else if (value && *value >= 0 && words[i] == "--pages") {
      size.pages = static_cast<std::size_t>(*value);
    } else if (value && words[i] == "--seed") {
      size.seed = static_cast<std::uint64_t>(*value);
    } else {
      throw ExitRequest("options: --cards N, --pages N, --seed N");
    }
  }
  return size;
}

void make_hub(const fs::path& folder, const HubSize& size) {
  // For 1000 cards the last is 999, in section 4, which makes 5 sections. A hub without cards
  // still gets one.
  const std::size_t sections = Place(size.cards > 0 ? size.cards - 1 : 0).section + 1;
  std::string config = CONFIG_HEAD;
  for (std::size_t i = 0; i < sections; ++i) {
    const std::string name = section_name(i), title = section_title(i);
    config += "  - { name: " + name + ", title: " + title + ", aliases: [a" + std::to_string(i + 1) + "] }\n";
    // A place far from those of cards and pages, which start from the two ends of the range.
    Writer writer(size.seed, std::uint64_t{1} << 62 | i);
    write(folder / "cards" / name / "_progress.md", fill(TRACKER, {{"title", title},
                                                                   {"next", writer.sentence()},
                                                                   {"blocker", writer.sentence()},
                                                                   {"changelog", writer.list(30, "- ")}}));
  }
  write(folder / "tarnvel.yml", config + CONFIG_TAIL);
  // Cards use the places below `size.cards`, so this one is free.
  write(folder / "docs/execution-plan.md",
        "# Execution plan\n\n" + Writer(size.seed, size.cards).paragraph(20) + "\n");
  // The order in which threads take the cards does not matter: each card has its own `Writer` and
  // its own files.
  parallel_for(size.cards, [&](std::size_t card) { write_card(folder, size.seed, card); });
  parallel_for(size.pages, [&](std::size_t page) { write_page(folder, size.seed, page); });
}

}  // namespace tarnvel::bench
