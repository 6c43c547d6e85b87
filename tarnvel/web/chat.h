#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/harness.h"

/// The board chat: its conversations, their turns, and the pointer by which a hub resumes its last one.
///
/// Any thread may call anything here, also under `jobs::_agent_lock`, except for running, stopping and
/// steering a turn.
namespace tarnvel::chat {

inline constexpr const char* DEFAULT_HARNESS = harness::DEFAULT_ID;

/// Where a hub's last conversation can be found again.
struct ChatPointer {
  std::string session_id = {};
  std::string harness = {};  // the runtime of that session; may be empty
  Map sessions = {};         // runtime id → session id
  std::string actor = {};
  std::string at = {};  // local date and time

  Value to_json() const;
};

/// The pointer's file. For a guid that could not be a plain file name, one that is never written.
fs::path _chat_ptr(const std::string& guid);
/// Nothing when it is missing, unreadable or names no session.
std::optional<ChatPointer> _load_chat_ptr(const std::string& guid);

/// One conversation. It is idle at first.
class ChatRecord {
 public:
  ChatRecord(const fs::path& hub, std::string actor) : hub_(hub.string()), actor_(std::move(actor)) {}

  bool is_of(const fs::path& hub) const { return hub_ == hub.string(); }
  /// Who opened it.
  const std::string& actor() const { return actor_; }
  std::string session_id() const;
  bool running() const;
  /// "idle" or "running".
  std::string status() const;
  bool has_events() const;
  /// `status`, `events` from the index `after` on, the `next` index, and the `live` line or "".
  Map view(std::size_t after) const;

  /// Goes on with the pointer's sessions; one without a runtime is of `DEFAULT_HARNESS`.
  void resume(const ChatPointer& pointer);
  /// {`kind`, `text`, fields…}
  void add_event(const std::string& kind, const std::string& text, const Map& fields = {});
  /// Makes it "running", for `_run_chat_turn`.
  void begin_turn();
  /// Makes it "idle" again. The turn does so itself; for who could not start its thread.
  void end_turn();

  // For the turn, and for who stops or steers it.

  /// The session to go on with in that runtime; "" without one.
  std::string session_of(const std::string& runtime) const;
  /// Makes it the current one, and gives the pointer to it.
  ChatPointer keep_session(const std::string& runtime, const std::string& session_id);
  void show_live(const std::string& line);
  /// The turn's agent; it is stopped at once when that was asked for before it existed.
  void attach(const std::shared_ptr<harness::Proc>& proc);
  /// Null before the turn has an agent, and after the turn.
  std::shared_ptr<harness::Proc> proc() const;
  /// False when no turn is running.
  bool stop();
  bool stop_wanted() const;

 private:
  const std::string hub_, actor_;
  mutable std::mutex mutex_;  // of all below
  bool running_ = false;
  std::string session_id_, harness_;
  Map sessions_;
  List events_;
  std::string live_;
  std::shared_ptr<harness::Proc> proc_;
  bool stop_wanted_ = false;
};

/// Chats by id, in the order in which they were opened.
class ChatTable {
 public:
  /// Null when there is none.
  std::shared_ptr<ChatRecord> find(const std::string& chat_id) const;
  std::shared_ptr<ChatRecord> add(const std::string& chat_id, const fs::path& hub, const std::string& actor);
  /// Deletes the hub's chats, but none that is running.
  void erase_idle(const fs::path& hub);
  /// The id of the hub's newest chat; "" without one.
  std::string newest(const fs::path& hub) const;

 private:
  mutable std::mutex mutex_;
  std::vector<std::pair<std::string, std::shared_ptr<ChatRecord>>> chats_;
};

extern ChatTable _chats;

/// The line that opens a chat. Throws when the configuration does not load.
std::string _context_line(const fs::path& hub);

struct TurnOptions {
  std::string effort = {};
  std::string runtime = DEFAULT_HARNESS;
  bool questions = false;
};
/// One turn of a chat that `begin_turn` made "running", under the guards; the chat is idle again last of all.
/// Never throws.
void _run_chat_turn(const std::string& chat_id, const fs::path& hub, const std::string& exe,
                    const std::string& message, const std::string& model, const std::string& guid,
                    const TurnOptions& options = {});

/// True when a turn was running; it ends soon. Returns at once.
bool stop_chat_turn(const std::string& chat_id);
/// Passes the remark, word for word, to the agent at work; false when it did not arrive.
bool steer_chat_turn(const std::string& chat_id, const std::string& actor, const std::string& remark);
/// Why no remark can be passed now; nothing when one can.
std::optional<std::string> steer_refusal(const std::string& chat_id);

/// `ok`, `id` and the chat's `view`; nothing for an unknown chat and for another hub's.
std::optional<Map> chat_view(const fs::path& hub, const std::string& chat_id, std::size_t after);
/// The id of the hub's newest chat; "" without one.
std::string last_chat(const fs::path& hub);

}  // namespace tarnvel::chat
