#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/api/web_jobs/shared.h"

namespace tarnvel::web_jobs {
namespace {

const std::string LANE = "agent";

constexpr std::string_view IN_THE_INBOX =
    "no local Claude Code found — queued in the inbox for the next agent session";
constexpr std::string_view CANNOT_CONTINUE =
    "no local Claude Code found — the answer is recorded, but the work cannot continue on this machine";
constexpr std::string_view ALREADY_RUNNING = "an agent job is already running on this hub";
constexpr std::string_view ANSWER_AGAIN =
    "an agent job is already running on this hub — answer again when it ends";
constexpr std::string_view NO_SESSION = " (no session kept — a fresh run with the request and the answer)";

void refuse_answer(server::HandlerHost& host, int status, std::string_view why, const Map& extras = {}) {
  Map refusal = {{"ok", false}, {"why", why}, {"error", why}};
  refusal.merge(extras);
  host._json(std::move(refusal), status);
}

void refuse_answer(server::HandlerHost& host, const questions::Answered& refused) {
  refuse_answer(host, refused.status, refused.why, refused.status == 400 ? Map{{"field", "answers"}} : Map());
}

/// An actor of blanks is somebody else than the default one, and so becomes the manager.
std::string author_of(const Map& req, const std::string& default_actor) {
  return trimmed_text(field_text(req.get("actor"), default_actor), "manager");
}

/// Stores a new agent job; its record is null when one is running on the hub.
jobs::JobTable::Entry claim_agent(const fs::path& hub, Map fields) {
  const std::lock_guard lock(jobs::_agent_lock);
  if (jobs::_agent_jobs.any([&](const JobRecord& job) { return job.running_on(hub); })) return {};
  const std::string id = jobs::new_job_id();
  return {id, jobs::_agent_jobs.store(id, std::move(fields))};
}

/// The run that carries a late answer to the work.
struct Continuation {
  std::string message;
  jobs::AgentJob options;
  Map record;
};

Continuation continuation(const fs::path& hub, const std::string& job_id, const JobRecord& job,
                          const List& asked, const Map& answers, const std::string& actor) {
  const std::string session = field_text(job.get("session_id"));
  const std::string late = questions::late_message(asked, answers);
  const std::string asked_first = field_text(job.get("request"), field_text(job.get("message")));
  const std::string fresh(trim(asked_first + "\n\n" + late));
  const bool resumed = !session.empty();
  const std::string line = "💬 late answer by " + actor + ": " + questions::answers_line(asked, answers) +
                           " — continuing run " + job_id + std::string(resumed ? "" : NO_SESSION);
  const std::string& message = resumed ? late : fresh;
  return {message,
          {.questions = true, .resume = session, .fresh_message = resumed ? fresh : ""},
          {{"hub", hub.string()},
           {"status", "running"},
           {"summary", ""},
           {"actor", actor},
           {"message", message},
           {"request", fresh},
           {"key", job.text("key")},
           {"words", job.text("words")},
           {"session_id", session},
           {"lines", List{line}}}};
}

}  // namespace

Map JobsAPI::_question_of(const std::string& lane, const std::string& owner_id, const JobRecord* record) {
  const std::optional<questions::QuestionView> question = record && record->running()
                                                              ? questions::pending(lane, owner_id)
                                                              : questions::expired_pending(lane, owner_id);
  return question ? Map{{"question", question->to_json()}} : Map();
}

void JobsAPI::_answer(const std::string& lane, const std::string& owner_id, const Map& req,
                      const std::string& default_actor) {
  const std::string id = trimmed_text(req.get("id")), actor = author_of(req, default_actor);
  if (id.empty()) return refuse_answer(*this, 400, "say which question (id)");
  const questions::Answered answered = questions::answer(lane, owner_id, id, req.get("answers"), actor);
  if (!answered.accepted()) return refuse_answer(*this, answered);
  _json(Map{{"ok", true}, {"author", actor}}, answered.status);
}

void JobsAPI::_agent_answer(const fs::path& hub, const std::string& job_id, const Map& req) {
  const std::shared_ptr<JobRecord> job = jobs::_agent_jobs.find(job_id);
  if (!job || job->text("hub") != hub.string()) return refuse_answer(*this, 404, "unknown job");
  const std::string id = trimmed_text(req.get("id"));
  if (!id.empty() && !job->running() && questions::expired_record(LANE, job_id, id)) {
    return _late_agent_answer(hub, job_id, *job, req);
  }
  _answer(LANE, job_id, req, job->text("actor"));
}

void JobsAPI::_late_agent_answer(const fs::path& hub, const std::string& job_id, const JobRecord& job,
                                 const Map& req) {
  const std::string id = trimmed_text(req.get("id")), actor = author_of(req, job.text("actor"));
  const std::optional<questions::QuestionView> question = questions::expired_record(LANE, job_id, id);
  const List asked = question ? question->questions : List();
  const std::string agent = server::_find_claude();
  const auto record_answer = [&] {
    return questions::answer_late(LANE, job_id, id, req.get("answers"), actor);
  };

  // An answer is recorded only once. One that can continue the work waits for that until its job has a place,
  // so that it can be given again when the hub is busy.
  questions::Answered answered;
  if (question && !agent.empty()) answered = questions::validate(asked, req.get("answers"));
  const bool record_later = answered.accepted();
  if (!record_later) answered = record_answer();
  if (!answered.accepted()) return refuse_answer(*this, answered);
  if (agent.empty()) return refuse_answer(*this, 503, CANNOT_CONTINUE);

  const Continuation run = continuation(hub, job_id, job, asked, *answered.norm, actor);
  const jobs::JobTable::Entry next = claim_agent(hub, run.record);
  if (!next.record) return refuse_answer(*this, 409, ANSWER_AGAIN);
  if (record_later) answered = start_claimed(*next.record, record_answer);
  if (!answered.accepted()) {
    jobs::_agent_jobs.erase(next.key);
    return refuse_answer(*this, answered);
  }
  jobs::start_job(*next.record,
                  [=] { jobs::_run_agent_job(next.key, hub, agent, actor, run.message, run.options); });
  _json(Map{{"ok", true}, {"author", actor}, {"job", next.key}, {"resumed", !run.options.resume.empty()}});
}

void JobsAPI::_start_agent(const fs::path& hub, const Map& req) {
  const std::string message = trimmed_text(req.get("message")), actor = server::actor_of(req);
  if (message.empty()) return _refuse(400, "empty message", {{"field", "message"}});
  std::string key = trimmed_text(req.get("key"));
  if (!key.empty()) {
    const auto card = nodes::find_card(config::load_config(hub), key).first;
    if (!card) return _refuse(404, "unknown card " + key, {{"field", "key"}});
    key = card->key;
  }
  // What is said about a card is told to the agent in other words than the person's.
  const std::string words = trimmed_text(req.get("words"), key.empty() ? message : "");
  const std::string agent = server::_find_claude();
  if (agent.empty()) {
    mutate::append_inbox(hub, message, actor);
    return _json(Map{{"ok", true}, {"mode", "inbox"}, {"note", IN_THE_INBOX}});
  }
  const jobs::JobTable::Entry job = claim_agent(
      hub,
      running_job(hub,
                  {{"summary", ""}, {"actor", actor}, {"message", message}, {"key", key}, {"words", words}}));
  if (!job.record) return _refuse(409, ALREADY_RUNNING);
  jobs::start_job(*job.record,
                  [=] { jobs::_run_agent_job(job.key, hub, agent, actor, message, {.questions = true}); });
  _json(Map{{"ok", true}, {"mode", "live"}, {"job", job.key}});
}

}  // namespace tarnvel::web_jobs
