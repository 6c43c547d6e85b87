#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/core/harness.h"

/// Turns an agent's stream of events into short, sparse lines for the person who watches.
///
/// Times are seconds as `mono_now` gives them.
namespace tarnvel::live_status {

inline constexpr const char* THINK_LINE = "🤔 thinking";
inline constexpr const char* GAP_LINE =
    "🤔 thinking — the last step has finished, the agent is preparing the next one";
inline constexpr const char* SUB_LINE = "🤔 a sub-agent is working";

/// An activity is told once it has lasted so long, and again at such intervals; a new heading sooner.
inline constexpr double LIVE_AFTER_S = 5, LIVE_EVERY_S = 15, HEADING_GAP_S = 3;

/// What every line of this module begins with: what the agent writes, and what it thinks.
inline constexpr std::array<std::string_view, 2> LIVE_PREFIXES = {"✍️ ", "🤔 "};

/// Whether it is a line of this module: true for a moment, and replaced by whatever comes next.
bool is_live(std::string_view line);
/// "1023 B", "1.2 KB".
std::string fmt_size(std::size_t bytes);

/// Follows the lines of a Markdown text and tells its headings of level 1 and 2. Where it cannot be sure
/// whether a line is code or HTML, it tells no further one.
class Outline {
 public:
  /// The heading, at most 80 printable characters, when the line is one. `cut`: the line went on.
  std::optional<std::string> take(std::string_view line, bool cut);

 private:
  struct Fence {
    std::string marker, indent;
  };
  bool in_front_matter(std::string_view line);
  /// Follows the fences; true for a line of ordinary text.
  bool is_prose(std::string_view line);

  bool begun_ = false, front_ = false, doubt_ = false;
  std::optional<Fence> fence_;
};

/// One block of a message while it streams: its size and, of a tool that writes, the file and the heading
/// that its text has reached. Keeps a few hundred characters, however long the block. One caller at a time.
class Block {
 public:
  Block(std::string block, std::string tool) : block_(std::move(block)), tool_(std::move(tool)) {}

  /// The pieces of a tool call join into the JSON of its input, and may be cut anywhere between characters.
  void feed(std::string_view piece);
  const std::string& heading() const { return heading_; }
  std::string line() const;

 private:
  void find_name(std::string_view piece);
  void follow(std::string_view character);
  void keep(std::string_view characters);
  void end_line();

  std::string block_, tool_;
  std::size_t size_ = 0;
  std::string head_;  // the input's beginning, until it has given the name
  std::string name_, heading_;

  // Of the JSON string that is being read.
  std::string line_;  // still escaped
  std::size_t line_length_ = 0;
  bool escaped_ = false, after_cr_ = false;
  Outline outline_;
};

/// Lets one "stream_event" record of an agent's output pass every so many seconds. One caller at a time.
class Throttle {
 public:
  explicit Throttle(double every = 1) : every_(every) {}
  /// True for all other records.
  bool due(const Value& raw, double now = mono_now());

 private:
  double every_;
  std::optional<double> last_;
};

/// Follows one running agent. Both functions give the line to show now, if any; any thread.
class LiveStatus {
 public:
  using Sink = std::function<void(const std::string&)>;

  std::optional<std::string> on_event(const harness::AgentEvent& event, double now = mono_now());
  /// For the times when nothing comes. `sink` gets the line too, and must not call this object.
  std::optional<std::string> beat(double now = mono_now(), const Sink& sink = {});

 private:
  struct Streaming {
    int index;
    Block block;
    double t0;
    std::optional<double> last_at = {};
    std::string said_heading = {};
  };
  static std::optional<std::string> _due(Streaming& streaming, double now);
  void on_step(const harness::AgentEvent& event, double now);
  std::optional<std::string> on_sub_agent(double now);
  std::optional<std::string> on_piece(const harness::AgentEvent& event, double now);

  std::mutex mutex_;
  std::set<std::string> open_;     // tool calls that have not finished
  std::optional<double> gap_at_;   // since when nothing goes on, until that was told
  std::vector<Streaming> blocks_;  // of the agent's own message
  std::optional<double> sub_t0_, sub_last_;
};

}  // namespace tarnvel::live_status
