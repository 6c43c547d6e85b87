/*
 * Runs a conversation with an agent turn by turn and keeps what the board shows of it. A turn
 * finds its record in the shared table, resumes the session of its runtime or starts a new one,
 * and feeds events, the live line and the process into the record. Views, stops and remarks arrive
 * meanwhile, so the record's state is guarded by a mutex. A session id that comes back is saved as
 * a pointer on disk for a later resume, and end_turn() closes the turn.
 */
#include "tarnvel/web/chat.h"

#include <algorithm>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::chat {

ChatTable _chats;

namespace {

// Sent only with the first message of a session; a resumed one has it in its history already.
constexpr const char* IN_THE_CHAT =
    "You answer in the board chat of this hub. Here you can read the hub and its code, and write cards; you "
    "cannot change code, run tests or share work, so leave such steps out. Begin no procedure that "
    "implements or reviews a card, and claim no card: in place of the command for it tell the person the "
    "button. It is \"Let the agent work on it\" on the card, and for a review or anything else \"Start\" on "
    "the page \"Agent\".";
constexpr const char* SEND_IT_NEXT = " — send it as your next message";

// The whole name must fit: 1 to 64 letters, digits, "-" or "_". Without dots and slashes it cannot
// point to another folder.
bool names_a_file(const std::string& guid) {
  static const Pattern plain(R"([A-Za-z0-9_-]{1,64}\z)");
  return plain.match_at(guid).has_value();
}

// A failed write costs only the later resume, so it is reported and the turn goes on.
void save_pointer(const std::string& guid, const ChatPointer& pointer) {
  if (!names_a_file(guid)) return;
  try {
    private_folder(_chat_ptr(guid).parent_path());
    write_private(_chat_ptr(guid), json_pretty(pointer.to_json()) + "\n");
  } catch (const OsError& error) {
    swallowed("The chat cannot be resumed later", error);
  }
}

/// Where it can write up the card that a person asked for. A link could lead out of the hub.
std::vector<fs::path> card_folders(const fs::path& hub) {
  return is_inside(hub / "cards", hub) ? std::vector{hub / "cards"} : std::vector<fs::path>();
}

/// Asks the agent, anew when the session to resume is gone.
harness::AgentReply converse(ChatRecord& chat, jobs::RunContext context, const std::string& message,
                             bool with_questions) {
  // The copy of `context` lets the retry drop `resume`. The first try sends the bare message,
  // since the session knows the instructions.
  if (!context.resume.empty()) {
    const harness::AgentReply reply =
        jobs::run_agent(context, {.prompt = message, .questions = with_questions});
    // end_turn() clears the process, so a null here means that this turn started none. Only a run
    // that did start, gave no session id and was not stopped is taken for a lost session; retrying
    // in the other cases would repeat a refusal or override the person's stop.
    const bool was_refused = !chat.proc();  // nothing was started that could know the session
    if (!reply.session_id.empty() || chat.stop_wanted() || was_refused) return reply;
    chat.add_event("info", "↻ the earlier conversation is gone — starting afresh");
    context.resume.clear();
  }
  const bool asks = harness::get(context.runtime).asks_questions;
  const std::string prompt =
      join({asks ? questions::CHAT_OFFER : questions::CHAT_OFFER_IN_WORDS, IN_THE_CHAT, message}, "\n\n");
  return jobs::run_agent(context, {.prompt = prompt, .questions = with_questions});
}

}  // namespace

Value ChatPointer::to_json() const {
  return Map{
      {"session_id", session_id}, {"harness", harness}, {"sessions", sessions}, {"actor", actor}, {"at", at}};
}

// An unfit guid leads to the name "-", which save_pointer() never writes. It differs from the file
// of the guid "-", which is "-.json".
fs::path _chat_ptr(const std::string& guid) {
  return registry::registry_folder() / "chats" / (names_a_file(guid) ? guid + ".json" : "-");
}

// An Error from reading or parsing and a pointer without a session id both come out as no pointer,
// so the caller has one case to handle.
std::optional<ChatPointer> _load_chat_ptr(const std::string& guid) {
  try {
    const Value stored = json_parse(read_bytes(_chat_ptr(guid)));
    if (stored.get("session_id").text().empty()) return {};
    return ChatPointer{stored.get("session_id").text(), stored.get("harness").text(),
                       stored.get("sessions").map(), stored.get("actor").text(), stored.get("at").text()};
  } catch (const Error&) {
    return {};
  }
}

std::string ChatRecord::session_id() const {
  const std::lock_guard lock(mutex_);
  return session_id_;
}

bool ChatRecord::running() const {
  const std::lock_guard lock(mutex_);
  return running_;
}

std::string ChatRecord::status() const { return running() ? "running" : "idle"; }

bool ChatRecord::has_events() const {
  const std::lock_guard lock(mutex_);
  return !events_.empty();
}

// `after` is a position in the events. With 5 events, 3 gives the last two and 9 is cut to 5 and
// gives none; `next` is 5 both times, to be passed as the following `after`. One lock covers it
// all, so status and events belong together.
Map ChatRecord::view(std::size_t after) const {
  const std::lock_guard lock(mutex_);
  const auto from = events_.begin() + static_cast<std::ptrdiff_t>(std::min(after, events_.size()));
  return {{"status", running_ ? "running" : "idle"},
          {"events", List(from, events_.end())},
          {"next", events_.size()},
          {"live", live_}};
}

void ChatRecord::resume(const ChatPointer& pointer) {
  const std::lock_guard lock(mutex_);
  session_id_ = pointer.session_id;
  harness_ = field_text(pointer.harness, DEFAULT_HARNESS);
  sessions_ = pointer.sessions;
}

// Events are appended, so the positions that view() has handed out stay valid.
void ChatRecord::add_event(const std::string& kind, const std::string& text, const Map& fields) {
  Map event = {{"kind", kind}, {"text", text}};
  event.merge(fields);
  const std::lock_guard lock(mutex_);
  events_.push_back(std::move(event));
}

void ChatRecord::begin_turn() {
  const std::lock_guard lock(mutex_);
  running_ = true;
}

// Locals are destroyed in reverse order: the lock goes first and `released` after it, so letting
// go of the process does not hold up others. The stop mark is cleared too, or attach() would stop
// the next turn at its start.
void ChatRecord::end_turn() {
  std::shared_ptr<harness::Proc> released;  // outside the lock
  const std::lock_guard lock(mutex_);
  released.swap(proc_);
  live_.clear();
  stop_wanted_ = running_ = false;
}

// The list of sessions comes first; the single id serves only its own harness. With a list of {a:
// s1} and s2 held for b, a gets s1, b gets s2 and c gets an empty id, which starts a new session.
std::string ChatRecord::session_of(const std::string& runtime) const {
  const std::lock_guard lock(mutex_);
  return field_text(sessions_.get(runtime).text(), harness_ == runtime ? session_id_ : "");
}

// The previous id is filed under its harness before both fields are overwritten; otherwise a
// switch from one harness to another would lose the first session. The returned pointer is a
// snapshot taken under the lock, to be written to disk without it.
ChatPointer ChatRecord::keep_session(const std::string& runtime, const std::string& session_id) {
  const std::lock_guard lock(mutex_);
  // An older pointer names its session only outside the list.
  if (!session_id_.empty() && !sessions_.has(harness_)) sessions_.set(harness_, session_id_);
  session_id_ = session_id;
  harness_ = runtime;
  sessions_.set(runtime, session_id);
  return {session_id_, harness_, sessions_, actor_, format_time(to_local(wall_now()), "%Y-%m-%dT%H:%M:%S")};
}

void ChatRecord::show_live(const std::string& line) {
  const std::lock_guard lock(mutex_);
  live_ = line;
}

// A stop can come before there is a process. It leaves its mark, which is read here under the same
// lock that stores the process, so the stop is not lost between the two. `former` outlives the
// unlock, which keeps its release outside the lock.
void ChatRecord::attach(const std::shared_ptr<harness::Proc>& proc) {
  std::unique_lock lock(mutex_);
  const auto former = std::exchange(proc_, proc);
  const bool stop = stop_wanted_;
  lock.unlock();
  if (stop) harness::stop(*proc);
}

std::shared_ptr<harness::Proc> ChatRecord::proc() const {
  const std::lock_guard lock(mutex_);
  return proc_;
}

// Marks the wish first, then stops the process if there is one; if not, attach() does it. The
// process is copied under the lock and stopped without it, so views are not held up. False means
// that no turn was running.
bool ChatRecord::stop() {
  std::unique_lock lock(mutex_);
  if (!running_) return false;
  stop_wanted_ = true;
  const auto proc = proc_;
  lock.unlock();
  if (proc) harness::stop(*proc);
  return true;
}

bool ChatRecord::stop_wanted() const {
  const std::lock_guard lock(mutex_);
  return stop_wanted_;
}

// The shared pointer keeps the record alive for its user even if erase_idle() drops it from the
// table.
std::shared_ptr<ChatRecord> ChatTable::find(const std::string& chat_id) const {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find_if(chats_, [&](const auto& entry) { return entry.first == chat_id; });
  return found == chats_.end() ? nullptr : found->second;
}

std::shared_ptr<ChatRecord> ChatTable::add(const std::string& chat_id, const fs::path& hub,
                                           const std::string& actor) {
  const std::lock_guard lock(mutex_);
  return chats_.emplace_back(chat_id, std::make_shared<ChatRecord>(hub, actor)).second;
}

// Running chats stay, as their turns still write to them. The table's lock is held while running()
// takes the record's, so a record must not call the table under its own lock.
void ChatTable::erase_idle(const fs::path& hub) {
  const std::lock_guard lock(mutex_);
  std::erase_if(chats_,
                [&](const auto& entry) { return entry.second->is_of(hub) && !entry.second->running(); });
}

// Chats are added at the end, so the first match from the back is the latest of the hub; without
// one the id is empty.
std::string ChatTable::newest(const fs::path& hub) const {
  const std::lock_guard lock(mutex_);
  const auto found =
      std::find_if(chats_.rbegin(), chats_.rend(), [&](auto& each) { return each.second->is_of(hub); });
  return found == chats_.rend() ? "" : found->first;
}

std::string _context_line(const fs::path& hub) {
  return "💬 " + config::load_config(hub).project_name +
         " — the assistant reads this hub and its code; it changes no code";
}

// Ends the turn but does not begin it: begin_turn() has to come first, or stop() would find
// nothing running. An exception becomes an event in the chat.
void _run_chat_turn(const std::string& chat_id, const fs::path& hub, const std::string& exe,
                    const std::string& message, const std::string& model, const std::string& guid,
                    const TurnOptions& options) {
  const std::shared_ptr<ChatRecord> chat = _chats.find(chat_id);
  if (!chat) return;
  try {
    jobs::Guards guards(hub);
    // The session is looked up by the runtime's own id, the same key under which keep_session()
    // files it. A model is joined to that id, as in "x:m"; without one the option is passed on as
    // given.
    const std::string runtime = harness::get(options.runtime).id;
    const jobs::RunContext context = {
        .hub = hub,
        .lane = "chat",
        .owner = chat_id,
        .exe = exe,
        .runtime = model.empty() ? options.runtime : runtime + ":" + model,
        .effort = options.effort,
        .resume = chat->session_of(runtime),
        .editable = card_folders(hub),
        .line = [&](const std::string& text, bool live,
                    const std::string&) { chat->show_live(live ? text : ""); },
        .event = [&](const auto& kind, const auto& text,
                     const Map& fields) { chat->add_event(kind, text, fields); },
        .started = [&](const auto& proc) { chat->attach(proc); }};
    const harness::AgentReply reply = converse(*chat, context, message, options.questions);

    for (const std::string& warning : guards.enforce(chat_id)) chat->add_event("info", warning);
    // A stopped run also comes back as not ok, so the stop is checked first and not shown as an
    // error. It has to be read before end_turn() clears it.
    if (!reply.ok && chat->stop_wanted()) {
      chat->add_event("info", "⏹ stopped");
    } else if (!reply.ok) {
      chat->add_event("error", reply.error);
    }
    // A failed or stopped reply can still name its session; saving it lets the next message carry
    // on from there.
    if (!reply.session_id.empty()) save_pointer(guid, chat->keep_session(runtime, reply.session_id));
    jobs::_rebuild_async(hub);
  } catch (const std::exception& error) {
    chat->add_event("error", error.what());
  }
  // Placed after the catch so that a failed turn ends too; otherwise the chat would stay "running"
  // and erase_idle() would keep it.
  chat->end_turn();
}

bool stop_chat_turn(const std::string& chat_id) {
  const auto chat = _chats.find(chat_id);
  return chat && chat->stop();
}

// The remark becomes an event only once the process has taken it, so the chat shows none that went
// unheard.
bool steer_chat_turn(const std::string& chat_id, const std::string& actor, const std::string& remark) {
  const auto chat = _chats.find(chat_id);
  const auto proc = chat ? chat->proc() : nullptr;
  if (!proc || !harness::send_text(*proc, remark)) return false;
  chat->add_event("steer", remark, {{"author", actor}});
  return true;
}

// An empty result means that a remark can be sent now. The runtime is read from the live process,
// not from the chat's stored harness.
std::optional<std::string> steer_refusal(const std::string& chat_id) {
  const auto chat = _chats.find(chat_id);
  const auto proc = chat ? chat->proc() : nullptr;
  if (!proc || !harness::_alive(*proc)) return std::string("the assistant is not working") + SEND_IT_NEXT;
  const harness::Runtime& runtime = harness::runtime_of(*proc);
  if (!runtime.takes_remarks) return runtime.label + " takes no remarks while it works" + SEND_IT_NEXT;
  return {};
}

// A chat of another hub is answered like an unknown one.
std::optional<Map> chat_view(const fs::path& hub, const std::string& chat_id, std::size_t after) {
  const auto chat = _chats.find(chat_id);
  if (!chat || !chat->is_of(hub)) return {};
  Map view = {{"ok", true}, {"id", chat_id}};
  view.merge(chat->view(after));
  return view;
}

std::string last_chat(const fs::path& hub) { return _chats.newest(hub); }

}  // namespace tarnvel::chat
