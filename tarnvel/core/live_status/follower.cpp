/*
 * Decides when a running agent's events are worth a line to the person watching. `on_event` sorts
 * them: pieces of the agent's own message feed its blocks, those of a sub-agent just drive a
 * clock, and steps track open tool calls and the gap after them. `beat` speaks when no events
 * come. Both hold the mutex throughout, and the private functions rely on that.
 */
#include <algorithm>

#include "tarnvel/core/live_status.h"

namespace tarnvel::live_status {

using harness::AgentEvent;
using Kind = AgentEvent::Kind;
using Phase = AgentEvent::Phase;

bool Throttle::due(const Value& raw, double now) {
  if (raw.get("type").text() != "stream_event") return true;
  if (last_ && now - *last_ < every_) return false;
  // Moves for a record that passes, not for a refused one; otherwise a dense stream would never
  // get through.
  last_ = now;
  return true;
}

std::optional<std::string> LiveStatus::on_event(const AgentEvent& event, double now) {
  const std::lock_guard lock(mutex_);
  if (event.kind == Kind::PARTIAL) return event.parent.empty() ? on_piece(event, now) : on_sub_agent(now);
  const bool is_step =
      event.kind != Kind::SESSION && event.kind != Kind::PERMISSION && event.kind != Kind::WAITING;
  if (is_step) on_step(event, now);
  return {};
}

std::optional<std::string> LiveStatus::beat(double now, const Sink& sink) {
  const std::lock_guard lock(mutex_);
  std::optional<std::string> line;
  if (gap_at_ && now - *gap_at_ >= LIVE_AFTER_S) {
    gap_at_.reset();
    line = GAP_LINE;
  }
  // A block that has spoken speaks again only when it grows.
  for (Streaming& streaming : blocks_) {
    // `line` is checked first because `_due` notes the block as told. A second silent block thus
    // waits for the next beat instead of losing its turn.
    if (!line && !streaming.last_at) line = _due(streaming, now);
  }
  if (line && sink) sink(*line);
  return line;
}

std::optional<std::string> LiveStatus::_due(Streaming& streaming, double now) {
  if (now - streaming.t0 < LIVE_AFTER_S) return {};
  const double pause = streaming.block.heading() == streaming.said_heading ? LIVE_EVERY_S : HEADING_GAP_S;
  if (streaming.last_at && now - *streaming.last_at < pause) return {};
  streaming.last_at = now;
  streaming.said_heading = streaming.block.heading();
  return streaming.block.line();
}

void LiveStatus::on_step(const AgentEvent& event, double now) {
  sub_t0_ = sub_last_ = std::nullopt;
  if (event.kind == Kind::TOOL_DONE) {
    open_.erase(event.tool_use_id);
    // With tools running side by side, the gap begins when the last one is done and no block is
    // streaming.
    if (open_.empty() && blocks_.empty()) gap_at_ = now;
    return;
  }
  gap_at_.reset();
  if (event.kind == Kind::TOOL_USE && !event.tool_use_id.empty()) open_.insert(event.tool_use_id);
  if (event.kind == Kind::RESULT) {
    open_.clear();
    blocks_.clear();
  }
}

std::optional<std::string> LiveStatus::on_sub_agent(double now) {
  if (!sub_t0_) sub_t0_ = now;
  if (now - *sub_t0_ < LIVE_AFTER_S || (sub_last_ && now - *sub_last_ < LIVE_EVERY_S)) return {};
  sub_last_ = now;
  return SUB_LINE;
}

std::optional<std::string> LiveStatus::on_piece(const AgentEvent& event, double now) {
  gap_at_.reset();
  if (event.phase == Phase::START && event.index == 0) {  // a new message
    // Clears what a message broken off midway left behind, whose ends may never come.
    blocks_.clear();
    open_.clear();
  }
  const auto found = std::ranges::find(blocks_, event.index, &Streaming::index);
  if (event.phase == Phase::START) {
    Streaming started = {event.index, Block(event.block, event.tool), now};
    if (found == blocks_.end()) {
      blocks_.push_back(std::move(started));
    } else {
      *found = std::move(started);
    }
  } else if (found != blocks_.end() && event.phase == Phase::STOP) {
    blocks_.erase(found);
  } else if (found != blocks_.end() && event.phase == Phase::DELTA) {
    // Fed first, so that the line includes this piece's size and heading.
    found->block.feed(event.text);
    return _due(*found, now);
  }
  return {};
}

}  // namespace tarnvel::live_status
