// Writers that meet in one hub: agents' commands, each with a home of its own, and threads as a server has
// them.

#include <gmock/gmock.h>

#include <atomic>
#include <set>
#include <thread>

#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/core/sections.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using ::testing::HasSubstr;

constexpr int EIGHT = 8;

/// Calls `work` with 0, 1, … at the same moment, each on a thread of its own.
void together(int count, const auto& work) {
  Event begins;  // with MinGW a `std::latch` may never wake who waits for it
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) {
    threads.emplace_back([&, i] {
      begins.wait();
      work(i);
    });
  }
  // The gate opens only when all threads exist, so the early ones get no head start. The joins
  // keep `begins` and `work` alive for as long as a thread refers to them.
  begins.set();
  for (std::thread& thread : threads) thread.join();
}

// Splitting yields one part more than there are separators: "a-b-c" at "-" gives three parts,
// hence 2.
int occurrences(std::string_view text, std::string_view piece) {
  return static_cast<int>(split(text, piece).size()) - 1;
}

class Writers : public ::testing::Test {
 protected:
  RunResult command(const std::string& actor, std::vector<std::string> words) const {
    // Goes up three folders from the test program: /a/b/c/test leads to /a/bin/tarnvel, which must
    // have been built before these tests run.
    const fs::path program = own_program().parent_path().parent_path().parent_path() / "bin/tarnvel";
    words.insert(words.begin(), {program.string(), "--hub", hub.path().string()});
    RunOptions options;
    options.env = environment();
    (*options.env)["TARNVEL_ACTOR"] = actor;
    // Both variables lead to a folder named after the actor, so the processes have the hub in
    // common but no home or registry folder.
    for (const char* name : {"HOME", "TARNVEL_REGISTRY_DIR"}) (*options.env)[name] = (homes / actor).string();
    return run(words, options);
  }

  testing::Folder hub, homes;
  // The members depend on their order: `hub` must exist before this line writes into it. `cfg` is
  // read from an empty file and stays so, even when a test rewrites tarnvel.yml later; the
  // commands are processes of their own and load the new one.
  const config::Config cfg = config::load_config(hub.write("tarnvel.yml", "").parent_path());
  const fs::path card = hub.write("cards/a/k-1.md", "---\ncard:\n  key: K-1\n---\n\n## Plan\n\nold\n");
};

TEST_F(Writers, eight_processes_and_eight_threads_lose_nothing_and_one_holds_the_card) {
  constexpr int CLASSIFICATIONS = 3;
  std::atomic<int> agents_left = EIGHT, holders = 0;
  std::string holder;
  std::vector<std::vector<std::string>> tags(EIGHT);
  const auto claimed = [&](const std::string& name) {
    // Only the first to count up writes `holder`, so the plain string needs no lock; it is read
    // after all threads have been joined.
    if (holders++ == 0) holder = name;
  };
  const auto agent = [&](const std::string& name) {
    if (command(name, {"card", "start", "K-1"}).ok()) claimed(name);
    for (int i = 0; i < CLASSIFICATIONS; ++i) {
      // Only a change is logged.
      const std::string kind = name + "-" + std::to_string(i);
      EXPECT_TRUE(command(name, {"card", "classify", "K-1", "--kind", kind, "--user-facing", "no"}).ok());
    }
    // The stamping threads go on until this count reaches zero, so that they overlap with the
    // commands.
    --agents_left;
  };
  const auto request = [&](const std::string& name, std::vector<std::string>& stamped) {
    constexpr std::size_t MOST_EDITS = 40;
    while (agents_left > 0 && stamped.size() < MOST_EDITS) {
      // The closing "x" keeps one tag from being found in another: without it "thread1-1" would
      // also be counted in "thread1-10".
      stamped.push_back(name + "-" + std::to_string(stamped.size()) + "x");
      EXPECT_TRUE(mutate::stamp_released(card, stamped.back(), "stamped " + stamped.back()));
      // A thread tries for the card once, at its 20th stamp, and not at all if the agents finish
      // before that.
      if (stamped.size() == MOST_EDITS / 2 && mutate::start_card(cfg, "K-1", name).changed) claimed(name);
    }
  };
  std::string kinds = "change_kinds:\n";
  // Each agent gets three kinds of its own; 5 gives "agent1-2". As no kind comes twice, each
  // classification is a change and leaves a log line.
  for (int i = 0; i < EIGHT * CLASSIFICATIONS; ++i) {
    kinds +=
        "  - agent" + std::to_string(i / CLASSIFICATIONS) + "-" + std::to_string(i % CLASSIFICATIONS) + "\n";
  }
  hub.write("tarnvel.yml", kinds);
  // Numbers 0 to 7 are threads of this process and 8 to 15 run the program as agent0 to agent7.
  // Each thread fills only its own `tags[i]`, so the vectors need no lock.
  together(2 * EIGHT, [&](int i) {
    i < EIGHT ? request("thread" + std::to_string(i), tags[i]) : agent("agent" + std::to_string(i - EIGHT));
  });

  const std::string text = hub.read("cards/a/k-1.md");
  EXPECT_EQ(holders, 1);
  EXPECT_THAT(text, HasSubstr("assignee: \"" + holder + "\""));
  EXPECT_EQ(occurrences(text, "(implement start)"), 1);
  EXPECT_EQ(occurrences(text, "classified agent"), EIGHT * CLASSIFICATIONS);
  for (const auto& stamped : tags) {
    for (const std::string& tag : stamped) EXPECT_EQ(occurrences(text, tag), 2) << tag << ": field and log";
  }
  // No temporary or lock file may stay behind beside the card.
  EXPECT_EQ(list_names(card.parent_path()), std::vector<std::string>{"k-1.md"});
}

TEST_F(Writers, one_of_eight_threads_starts_the_card_and_one_saves_its_section) {
  // All eight send the hash of the same old text. The first save changes the section, so the hash
  // no longer fits for the other seven and they get `StaleSection`.
  const std::string seen = sections::split_sections("## Plan\n\nold\n").front().sha;
  std::atomic<int> started = 0, saved = 0;
  together(EIGHT, [&](int i) {
    const std::string name = "person" + std::to_string(i);
    try {
      mutate::edit_sections(card, List{Map{{"heading", "Plan"}, {"base_sha", seen}, {"text", name}}});
      ++saved;
    } catch (const sections::StaleSection&) {
      // somebody was first
    }
  });
  together(EIGHT, [&](int i) { started += mutate::start_card(cfg, "K-1", std::to_string(i)).changed; });
  EXPECT_EQ(saved, 1);
  EXPECT_EQ(started, 1);
}

TEST_F(Writers, an_edit_during_a_move_is_kept_or_fails) {
  for (const char* key : {"S-1", "S-2"}) nodes::new_node(cfg, "story", key, "a", key, {"ana"});
  const fs::path places[] = {hub / "cards/a/s-1/k-1.md", hub / "cards/a/s-2/k-1.md"};
  std::atomic<bool> moving = true;
  std::atomic<int> saved = 0;
  together(3, [&](int i) {
    if (i == 2) {
      // Even moves lead to S-2 and odd ones to S-1. The last is number 39, so the card ends in
      // `places[0]`.
      for (int move = 0; move < 40; ++move)
        EXPECT_NO_THROW(nodes::reparent(cfg, "K-1", move % 2 ? "S-1" : "S-2", {"ana"}));
      // The mover goes on to the loop below, which it must not enter: `places[2]` does not exist.
      // Clearing the flag here keeps it out and also stops the two editors.
      moving = false;
    }
    for (int edits = 0; moving && edits < 200;) {
      try {
        mutate::edit_card(places[i], {{"progress", 1}}, {.log = "edited"});
        ++saved, ++edits;
      } catch (const FileMissing&) {
        // The card is in the other folder just now. Such a try is not counted, so `saved` equals
        // the log lines that must be found at the end.
        std::this_thread::yield();
      }
    }
  });
  // An edit that wrote to the old path after a move would have brought this file back.
  EXPECT_FALSE(fs::exists(places[1]));
  EXPECT_EQ(occurrences(read_text(places[0]), "edited"), saved);
}

TEST_F(Writers, agents_with_homes_of_their_own_get_different_keys) {
  together(EIGHT, [&](int i) {
    const std::string name = "agent" + std::to_string(i);
    EXPECT_TRUE(command(name, {"card", "new", "--section", "a", "--story", name, "--task", "X"}).ok());
  });
  // K-1 from the fixture and one key for each of the eight agents.
  EXPECT_EQ(nodes::_taken(cfg).size(), EIGHT + 1u);
}

TEST_F(Writers, half_an_emoji_leaves_every_file_editable) {
  // The bytes encode one half of a surrogate pair, which is not valid UTF-8. The three of them
  // together become one U+FFFD.
  const std::string cut = "cut \xED\xA0\xBD", mended = "cut \uFFFD";
  mutate::edit_body(card, "## Plan\n\n" + cut, {.log = cut});
  // The hash comes from the file, since the stored text has the replacement character where `cut`
  // has the bytes.
  const Value sha = sections::split_sections(read_text(card)).front().sha;
  mutate::edit_sections(card, List{Map{{"heading", "Plan"}, {"base_sha", sha}, {"text", cut + "!"}}},
                        {.actor = cut});
  mutate::edit_card(card, {{"status", cut}, {"labels", List{cut}}});
  nodes::fill_card(card, cut, {});
  EXPECT_EQ(occurrences(read_text(card), mended), 6);
  // The line break in the name becomes a space, so the `##` after it cannot begin a heading in the
  // inbox.
  EXPECT_THAT(read_text(mutate::append_inbox(hub.path(), cut, "Ana\n## " + cut)),
              HasSubstr("**Ana ## " + mended + "**: " + mended + "_\n"));
}

}  // namespace
}  // namespace tarnvel
