/*
 * Serves the board chat's requests: start a turn, stop it, steer it, or answer one of its
 * questions. `_chat_turn` checks the request, finds or creates the chat and marks it as running
 * under `jobs::_agent_lock`, then hands the work to a thread, or the message to the inbox when no
 * agent program is found. A pointer stored under `pointer_name` lets a new chat go on with an
 * earlier conversation. `_chat_answer` turns the answer to an expired question into a message and
 * sends it through `_chat_turn`, which also writes the reply.
 */
#include <mutex>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/api/web_cards.h"
#include "tarnvel/web/api/web_jobs.h"
#include "tarnvel/web/chat.h"
#include "tarnvel/web/jobs.h"
#include "tarnvel/web/state.h"

namespace tarnvel::web_cards {
namespace {

using chat::ChatRecord;

constexpr const char* LANE = "chat";
constexpr const char* UNKNOWN_CHAT = "unknown chat";
constexpr const char* QUEUED =
    "✉ no local Claude Code found — queued in the inbox for the next agent session";

/// The chat that a turn belongs to.
struct Conversation {
  std::string id;
  std::shared_ptr<ChatRecord> record;
  // Set only for a new chat that takes up a remembered conversation; the notice and the reply's
  // `resumed` are made from it.
  std::optional<chat::ChatPointer> resumed = {};
};

/// Null also for the chat of another hub.
std::shared_ptr<ChatRecord> chat_of(const fs::path& hub, const std::string& chat_id) {
  std::shared_ptr<ChatRecord> record = chat::_chats.find(chat_id);
  return record && record->is_of(hub) ? record : nullptr;
}

std::string speaker(const Map& req, const ChatRecord& record) {
  return trimmed_text(truthy(req.get("actor")) ? req.get("actor") : record.actor(), "manager");
}

/// Where the conversation is remembered: the board has one a hub, and each person who speaks through a cloud
/// one of their own, which `conversation` names.
std::string pointer_name(const std::string& guid, const Map& req) {
  const std::string conversation = field_text(req.get("conversation"));
  // The newline keeps the two parts apart, so "ab" with "c" and "a" with "bc" give different
  // names. The hash yields a name of fixed length and plain characters, whatever text the
  // conversation has.
  return conversation.empty() ? guid : "cloud-" + sha256_hex(guid + "\n" + conversation).substr(0, 40);
}

void reset_chats(const fs::path& hub, const std::string& guid) {
  {
    const std::lock_guard lock(jobs::_agent_lock);
    chat::_chats.erase_idle(hub);
  }
  // With an error code, a pointer that does not exist, as before the first turn, raises nothing.
  std::error_code ignored;
  fs::remove(chat::_chat_ptr(guid), ignored);
}

/// It goes on with the hub's last conversation, when there is one.
Conversation new_chat(const fs::path& hub, const std::string& actor, const std::string& guid) {
  const std::string id = jobs::new_job_id();
  Conversation chat{id, chat::_chats.add(id, hub, actor), chat::_load_chat_ptr(guid)};
  if (chat.resumed) chat.record->resume(*chat.resumed);
  return chat;
}

std::string resume_notice(const chat::ChatPointer& pointer) {
  const std::string date(first(pointer.at, 10));
  // Without an actor the date is left out too, and the notice has no brackets at all.
  const std::string who =
      pointer.actor.empty() ? "" : " (" + pointer.actor + (date.empty() ? "" : " · " + date) + ")";
  return "↺ resuming your previous conversation" + who + " — 🗑 for a fresh start";
}

void add_message(const Conversation& chat, const fs::path& hub, const std::string& message) {
  // Asked before the message is added, since the chat has events from then on.
  const bool first_turn = !chat.record->has_events();
  chat.record->add_event("user", message);
  if (chat.resumed) chat.record->add_event("info", resume_notice(*chat.resumed));
  if (!first_turn) return;
  try {
    chat.record->add_event("info", chat::_context_line(hub));
  } catch (const std::exception&) {
    // the turn itself says what is wrong with the configuration
  }
}

}  // namespace

void CardsAPI::_chat_turn(const fs::path& hub, const Map& req, const std::string& hub_guid) {
  const std::string guid = pointer_name(hub_guid, req);
  // Comes before the check of the message, as a reset needs none.
  if (truthy(req.get("reset"))) {
    reset_chats(hub, guid);
    return _json(Map{{"ok", true}, {"reset", true}});
  }
  const std::string message = trimmed_text(req.get("message")), actor = server::actor_of(req);
  if (message.empty()) return _refuse(400, "empty message", {{"field", "message"}});
  const state::Choice picker = state::_engine_of({{"model", req.get("model")}});
  if (!picker.ok) return _refuse(400, "bad engine name", {{"field", "model"}});
  const state::Choice effort = state::_effort_of(req);
  if (!effort.ok) return _refuse(400, web_jobs::BAD_EFFORT, {{"field", "effort"}});
  const std::string choice = harness::usable_runtime(harness::runtime_for_engine(picker.text)),
                    model = harness::model_of(choice);
  const harness::Runtime& runtime = harness::get(choice);
  const chat::TurnOptions options{effort.text, runtime.id, true};
  const std::string exe = runtime.resolve_exe();

  // An empty or unknown id starts a new chat, but the id of another hub's chat is refused with
  // 404.
  Conversation chat{trimmed_text(req.get("chat")), nullptr};
  {
    // Held from the look-up to `begin_turn`, so that of two requests for one chat the second sees
    // it running and gets 409.
    const std::lock_guard lock(jobs::_agent_lock);
    chat.record = chat::_chats.find(chat.id);
    if (!chat.record) chat = new_chat(hub, actor, guid);
    if (!chat.record->is_of(hub)) return _refuse(404, UNKNOWN_CHAT);
    if (chat.record->running()) return _refuse(409, "the assistant is still working — wait for this turn");
    add_message(chat, hub, message);
    // Not begun without a program: no thread would follow to end the turn, and the chat would stay
    // running.
    if (!exe.empty()) chat.record->begin_turn();
  }
  if (exe.empty()) {
    // Not under the lock above: the inbox takes the hub's, and may wait for another process.
    mutate::append_inbox(hub, message, actor);
    chat.record->add_event("info", QUEUED);
    return _json(Map{{"ok", true}, {"chat", chat.id}, {"mode", "inbox"}});
  }
  try {
    // The lambda copies what it uses, because the request may be over long before the turn is.
    start_thread("chat turn",
                 [=] { chat::_run_chat_turn(chat.id, hub, exe, message, model, guid, options); });
  } catch (...) {
    // Without this, a thread that cannot start would leave the chat running and its later messages
    // refused.
    chat.record->end_turn();
    throw;
  }
  Map reply{{"ok", true}, {"chat", chat.id}, {"mode", "live"}};
  if (chat.resumed) reply.set("resumed", Map{{"actor", chat.resumed->actor}, {"at", chat.resumed->at}});
  // `_chat_answer` puts its details under `late`, and they become top-level fields of the reply.
  reply.merge(req.get("late").map());
  _json(std::move(reply));
}

void CardsAPI::_chat_stop(const fs::path& hub, const std::string& chat_id) {
  const std::shared_ptr<ChatRecord> record = chat_of(hub, chat_id);
  if (!record) return _refuse(404, UNKNOWN_CHAT);
  // Read before the stop, which may change it.
  const std::string before = record->status();
  _json(Map{{"ok", true}, {"stop", chat::stop_chat_turn(chat_id)}, {"status", before}});
}

void CardsAPI::_chat_steer(const fs::path& hub, const std::string& chat_id, const Map& req) {
  const std::shared_ptr<ChatRecord> record = chat_of(hub, chat_id);
  if (!record) return _refuse(404, UNKNOWN_CHAT);
  const std::string remark = trimmed_text(req.get("text")), actor = speaker(req, *record);
  if (remark.empty()) return _refuse(400, "say the remark — it rides verbatim", {{"field", "text"}});
  if (chat::steer_chat_turn(chat_id, actor, remark)) return _json(Map{{"ok", true}, {"author", actor}});
  _refuse(409,
          chat::steer_refusal(chat_id).value_or("the remark could not reach the agent — it was not applied"));
}

void CardsAPI::_chat_answer(const fs::path& hub, const std::string& chat_id, const Map& req,
                            const std::string& guid) {
  const auto refuse = [this](int status, const std::string& why) {
    _json(Map{{"ok", false}, {"why", why}, {"error", why}}, status);
  };
  const std::shared_ptr<ChatRecord> record = chat_of(hub, chat_id);
  if (!record) return refuse(404, UNKNOWN_CHAT);
  const std::string question_id = trimmed_text(req.get("id"));
  const auto expired =
      question_id.empty() ? std::nullopt : questions::expired_record(LANE, chat_id, question_id);
  // While a turn runs, even an expired question goes this way: `_chat_turn` would refuse the
  // message with 409 after `answer_late` had already marked the question as answered.
  if (!expired || record->running()) return _answer(LANE, chat_id, req, record->actor());

  const std::string actor = speaker(req, *record);
  // Checks the answer and marks the question ANSWERED in one step under the broker's lock, so of
  // two late answers only one leads to a new turn.
  const questions::Answered answered =
      questions::answer_late(LANE, chat_id, question_id, req.get("answers"), actor);
  if (!answered.accepted()) return refuse(answered.status, answered.why);
  record->add_event(
      "answer",
      "💬 late answer by " + actor + ": " + questions::answers_line(expired->questions, *answered.norm),
      {{"id", question_id}, {"author", actor}});
  // `false` leaves out the closing request to continue the work with this answer.
  const std::string message = questions::late_message(expired->questions, *answered.norm, false);
  // Travels inside the request, since `_chat_turn` writes the one reply that the caller gets.
  const Map late{
      {"author", actor}, {"resumed", !record->session_id().empty()}, {"job", chat_id}, {"text", message}};
  _chat_turn(hub, {{"chat", chat_id}, {"message", message}, {"actor", actor}, {"late", late}}, guid);
}

}  // namespace tarnvel::web_cards
