/*
 * Checks the lines told of streaming blocks, the headings found in Markdown, and the timing of
 * throttle and follower. Block tests feed pieces of JSON as a tool call would stream them. Timing
 * tests pass their own seconds instead of reading the clock, so they run at once and can probe
 * both sides of a limit, such as 4.9 and 5.
 */
#include "tarnvel/core/live_status.h"

#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"

namespace tarnvel::live_status {
namespace {

using harness::AgentEvent;
using Kind = AgentEvent::Kind;
using Phase = AgentEvent::Phase;

std::string line_of(const std::string& block, const std::string& tool,
                    const std::vector<std::string>& pieces) {
  Block reader(block, tool);
  for (const std::string& piece : pieces) reader.feed(piece);
  EXPECT_TRUE(is_live(reader.line()));
  return reader.line();
}

/// Fed whole, and character by character.
std::string heading_of(const std::string& content, const std::string& file = "a/B.MD") {
  const std::string input = json_line(Map{{"file_path", file}, {"content", content}});
  Block whole("tool_use", "Write"), piecemeal("tool_use", "Write");
  whole.feed(input);
  // `start` trails `pos` by one character, so a piece holds a whole character and never half of
  // one, as `feed` requires.
  for (std::size_t pos = 0, start = 0; pos < input.size(); start = pos) {
    next_char(input, pos);
    piecemeal.feed(std::string_view(input).substr(start, pos - start));
  }
  EXPECT_EQ(whole.line(), piecemeal.line());
  return whole.heading();
}

TEST(Block, tells_size_and_file) {
  EXPECT_EQ(line_of("thinking", "", {"x"}), "🤔 thinking");
  // Two bytes for é and one for the half of a surrogate pair.
  EXPECT_EQ(line_of("text", "", {"é", "\xED\xA0\xBD"}), "✍️ writing the answer — 3 B");
  EXPECT_EQ(line_of("text", "", {std::string(1280, 'x')}), "✍️ writing the answer — 1.2 KB");
  // Read is not among the tools that write, so its path is not looked for, though it is complete.
  EXPECT_EQ(line_of("tool_use", "Read", {R"({"file_path": "a")"}), "✍️ preparing Read — 17 B");
  // The path lacks its closing quotation mark and may still grow.
  EXPECT_EQ(line_of("tool_use", "Edit", {R"({"file_path": "a.md)"}), "✍️ preparing Edit — 19 B");
  // The path is joined from two pieces. No heading follows, because headings are sought for Write
  // alone.
  EXPECT_EQ(line_of("tool_use", "Edit", {R"({"file_path": "c:\\a)", R"(.md", "x": "# T\n)"}),
            "✍️ Edit a.md — 37 B written");
  EXPECT_EQ(line_of("tool_use", "Write", {R"({"notebook_path":"a.md","x":"# T\n)"}),
            "✍️ Write a.md — 34 B written · T");
  // A path that ends in a separator leaves no file name.
  EXPECT_EQ(line_of("tool_use", "Write", {R"({"file_path": "a/")"}), "✍️ preparing Write — 18 B");
  // The head takes 2000 characters: the spaces and the first 10 of the member, too few to match.
  // The size still counts all 2006 bytes.
  EXPECT_EQ(line_of("tool_use", "Write", {std::string(1990, ' '), R"("file_path": "a")"}),
            "✍️ preparing Write — 2.0 KB");
  EXPECT_FALSE(is_live("✍ without its selector"));
}

TEST(Block, follows_the_headings_of_a_markdown_file) {
  // Pairs of a file's content and the heading expected at its end. The last two sit on either side
  // of the limit of 300: "a ```" with 295 more characters is cut and ends the search, with 294 it
  // is not. The line of 900 is cut as well, but without a marker it does no harm.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"# One\n   ## Twö \"2\" ##\r\n# unfinished", "Twö \"2\""},
      {"# A\n    # x\n### x\n#x\n- # x\n> # x\n", "A"},
      {"# A\n# ##\n", ""},
      {"# a\tb" + std::string(100, 'c') + "\n", "ab" + std::string(78, 'c')},
      {"---\r\n# x\n", ""},
      {"---\n# x\n...\n# A\n", "A"},
      {"\n---\n# A\n", "A"},
      {"# A\n````\n```\n~~~~\n```` x\n> ````\n# x\n", "A"},
      {"  ~~~ a`b\n  # x\n\n  ~~~~ \n# A\n", "A"},
      {"``` a`b\n# A\n", "A"},
      // What cannot be followed for sure ends the search.
      {"# A\n- ```\n```\n# x\n", "A"},
      {"# A\n\t```\n\t```\n# x\n", "A"},
      {"# A\n```\n ```\n# x\n", "A"},
      {"# A\n  ```\n y\n  ```\n# x\n", "A"},
      {"# A\n1. <div>\n# x\n", "A"},
      {"# A\na ```" + std::string(295, 'b') + "\n# x\n", "A"},
      {"a ```" + std::string(294, 'b') + "\n" + std::string(900, 'b') + "\n# A\n", "A"},
  };
  for (const auto& [content, heading] : cases) EXPECT_EQ(heading_of(content), heading) << content;
  EXPECT_EQ(heading_of("# x\n", "a.py"), "");
  EXPECT_THAT(line_of("tool_use", "Write", {R"({"file_path":"a.md","a":"<p>\n","b":"x\u000a# B\n)"}),
              ::testing::EndsWith(" · B"));
}

TEST(Throttle, limits_stream_events_only) {
  Throttle throttle;
  const Value streamed = Map{{"type", "stream_event"}};
  EXPECT_TRUE(throttle.due(streamed, 0));
  EXPECT_FALSE(throttle.due(streamed, 0.5));
  // Passes without moving the clock: the streamed record at 1 is due, counted from 0.
  EXPECT_TRUE(throttle.due(Map{{"type", "result"}}, 0.9));
  EXPECT_TRUE(throttle.due(streamed, 1));
  EXPECT_FALSE(throttle.due(streamed, 1.4));
}

class Follower : public ::testing::Test {
 protected:
  void begin(double now, int index, const std::string& block, const std::string& tool = "") {
    status.on_event(
        {.kind = Kind::PARTIAL, .tool = tool, .index = index, .phase = Phase::START, .block = block}, now);
  }
  std::optional<std::string> piece(double now, const std::string& text = "") {
    return status.on_event({.kind = Kind::PARTIAL, .phase = Phase::DELTA, .text = text}, now);
  }
  // Steps give no line of their own, whatever their kind.
  void step(double now, Kind kind, const std::string& id = "") {
    EXPECT_FALSE(status.on_event({.kind = kind, .tool_use_id = id}, now));
  }
  bool sub_agent(double now) {
    return status.on_event({.kind = Kind::PARTIAL, .parent = "p"}, now) == SUB_LINE;
  }

  LiveStatus status;
};

TEST_F(Follower, a_block_speaks_after_5_seconds_then_every_15_or_with_a_new_heading) {
  begin(0, 0, "tool_use", "Write");
  EXPECT_FALSE(piece(4.9, R"({"file_path": "a.md", "content": ")"));
  EXPECT_TRUE(piece(5));
  EXPECT_FALSE(piece(19.9));
  // The block has spoken, so the beat leaves it alone although 15 seconds have passed. The next
  // piece brings the line.
  EXPECT_FALSE(status.beat(20));
  EXPECT_TRUE(piece(20));
  // The new heading shortens the pause from 15 to 3 seconds after the line at 20: 22.9 is too
  // early, 23 is not. Once told, it no longer hurries the next line, hence the silence at 27.
  EXPECT_FALSE(piece(22.9, R"(# Plan\n)"));
  EXPECT_EQ(piece(23), "✍️ Write a.md — 42 B written · Plan");
  EXPECT_FALSE(piece(27));
}

TEST_F(Follower, silent_blocks_take_turns_at_the_beat) {
  begin(0, 2, "text");
  // Index 0 begins a new message and drops block 2. Blocks 0 and 1 then speak at 5 and 6, and
  // nothing is left for 7.
  begin(0, 0, "thinking");
  begin(0, 1, "text");
  std::vector<std::string> sunk;
  for (const double now : {4.9, 5.0, 6.0, 7.0})
    status.beat(now, [&](const auto& line) { sunk.push_back(line); });
  EXPECT_THAT(sunk, ::testing::ElementsAre(THINK_LINE, "✍️ writing the answer — 0 B"));
  // Puts a fresh, silent block in place of the one that spoke; without the result it would speak
  // at 99.
  begin(8, 1, "text");
  step(9, Kind::RESULT);
  EXPECT_FALSE(status.beat(99));
}

TEST_F(Follower, the_gap_after_the_last_step_is_told_once) {
  step(0, Kind::TOOL_USE, "a");
  step(0, Kind::TOOL_USE, "b");
  step(0, Kind::TOOL_DONE, "a");
  EXPECT_FALSE(status.beat(10));
  step(10, Kind::TOOL_DONE, "b");
  // A sub-agent's piece does not end the gap, which still counts from 10.
  sub_agent(11);
  EXPECT_FALSE(status.beat(14.9));
  EXPECT_EQ(status.beat(15), GAP_LINE);
  EXPECT_FALSE(status.beat(16));
  step(20, Kind::TOOL_DONE);
  // Matches no open block, yet ends the gap that began at 20.
  piece(21);
  EXPECT_FALSE(status.beat(30));
}

TEST_F(Follower, a_sub_agent_is_told_sparsely) {
  std::vector<double> told;
  // Counted from 0, lines come at 5 and 20. The text at 36 starts the clock anew, so 40 is too
  // early and 41 is told. The session and waiting events are no steps and leave the clock alone.
  for (const double now : {0, 3, 5, 12, 20, 21, 36, 40, 41}) {
    if (now == 3) step(now, Kind::SESSION);
    if (now == 5) step(now, Kind::WAITING);
    if (now == 36) step(now, Kind::TEXT);
    if (sub_agent(now)) told.push_back(now);
  }
  EXPECT_THAT(told, ::testing::ElementsAre(5, 20, 41));
}

}  // namespace
}  // namespace tarnvel::live_status
