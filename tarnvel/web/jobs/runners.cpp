/*
 * Runs the work of each kind of background job: the agent's own request, knowledge, discovery,
 * cards, scope checks, plans and release texts. A `_run_…_job` function finds its record, wraps it
 * in a `Job` and passes the work to `Job::run`, which sets the guards, catches errors, asks for a
 * rebuild and sets the final status last. Work reports failure by throwing, and results go into
 * the record as fields. Some runners hand a callable to the engine's functions, others call
 * `run_agent` with a prompt of their own. Follow-up steps that need a successful run are passed as
 * `afterwards`.
 */
#include <set>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/discovery.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/hub_commit.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/release.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/playbooks.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::jobs {
namespace {

using config::Config;
using harness::AgentAsk;
using harness::AgentReply;

constexpr const char* PLAYBOOK_PROMPT =
    "Run `dovrask --project {pid} playbook {playbook}` and follow it for {what}.";
// Starts with a space because it is appended to the playbook prompt.
constexpr const char* DRAFT_PROMPT = " Its draft card {key} exists already; go on writing in {path}.";
constexpr const char* DELTA_PROMPT =
    "\n\nIts scope has changed since its cards were planned. This run makes the new plan: nobody has to "
    "choose \"Keep the plan\" after it.";

/// The frame around the work of every runner.
class Job {
 public:
  struct Agent {
    std::string exe, choice, effort;  // `choice`: a picker value or a runtime id
  };

  // Without a record in the table the job gets one of its own that nobody sees, so the runners
  // needn't test for null.
  Job(std::shared_ptr<JobRecord> own_record, const std::string& id, const fs::path& hub, const Agent& agent)
      : record(own_record ? std::move(own_record) : std::make_shared<JobRecord>(Map())),
        context{.hub = hub,
                .lane = "agent",
                .owner = id,
                .exe = agent.exe,
                .runtime = harness::runtime_for_engine(agent.choice),
                .effort = agent.effort,
                .line = [shown = record](const std::string& text, bool live, const std::string& tool) {
                  shown->line(text, live, tool);
                }} {}

  /// `work` under the guards; when it succeeded, `afterwards` on the hub as they left it. Who sees the job
  /// ended finds all that done.
  void run(const std::function<void()>& work, const std::function<void()>& afterwards = {}) {
    // Outside the steps below, because the guards must outlive the work and be there when it has
    // failed.
    std::optional<Guards> guards;
    attempt([&] {
      // Guards are needed only where an agent may run: with an executable, or with a runtime other
      // than the default. They are set in the same step as the work, so if a snapshot throws, no
      // agent starts.
      if (!context.exe.empty() || harness::get(context.runtime).id != harness::DEFAULT_ID)
        guards.emplace(context.hub, may_write);
      work();
    });
    // A step of its own, so that the guards also check the hub after an agent that failed halfway.
    attempt([&] {
      if (!guards) return;
      for (const std::string& warning : guards->enforce(context.owner)) record->line(warning);
    });
    // Skipped too when the guards themselves threw.
    if (!error_ && afterwards) attempt(afterwards);
    _rebuild_async(context.hub);
    // Before the status: a job that starts once this one is seen to have ended must not merge its
    // snapshots with these, and `stop_agents` waits for the guards to go.
    guards.reset();
    // The error comes first, as a poll may read the record between the two calls.
    if (error_) record->set("error", *error_);
    record->set("status", error_ ? "failed" : "done");
  }

  /// Empty without an agent.
  harness::AgentCall call() const {
    if (context.exe.empty()) return {};
    // Holds `this`, so the callable must not outlive the job. It reads `context` when it is
    // called, and sees changes made to it until then.
    return [this](const AgentAsk& ask) { return run_agent(context, ask); };
  }

  // Must stay declared before `context`: members are initialised in this order, and `line` in the
  // context copies this pointer.
  const std::shared_ptr<JobRecord> record;
  RunContext context;
  // To be set before `run`, which passes it to the guards; when false they keep no snapshot of the
  // requests.
  bool may_write = true;  // whether its agents may

 private:
  void attempt(const std::function<void()>& step) {
    try {
      step();
    } catch (const std::exception& error) {
      // The first error is the one shown; what fails after it is often only its consequence.
      if (!error_) error_ = error_text(error);
    }
  }

  std::optional<std::string> error_;
};

// Turns a failed reply into an exception, which is how `Job::run` learns of it.
void require_ok(const AgentReply& reply) {
  if (!reply.ok) throw RuntimeError(reply.error);
}

/// An agent whose question ran out has ended its turn without deciding: nothing is planned.
void require_answers(const RunContext& context) {
  const auto question = questions::expired_pending(context.lane, context.owner);
  if (!question) return;
  std::vector<std::string> texts;
  for (const Value& each : questions::drawable(question->questions))
    texts.push_back(each.get("question").text());
  throw RuntimeError("nobody answered: " + join(texts, " · "));
}

std::string playbook_prompt(const Config& cfg, const char* playbook, const std::string& what) {
  return fill(PLAYBOOK_PROMPT, {{"pid", cfg.project_id}, {"playbook", playbook}, {"what", what}});
}

// The changed sections before and after, then the verdict on each planned card. Without a verdict,
// or with one that only says in `none` why there is no judgement, the text ends after the
// sections.
std::string change_text(const replan_watch::ScopeRecord& change) {
  std::string text;
  for (const replan_watch::RecordSection& section : change.sections) {
    text += "\n\n--- " + section.heading + ", before ---\n" + section.before;
    text += "\n--- " + section.heading + ", after ---\n" + section.after + "\n--- end ---";
  }
  if (!change.verdict || !change.verdict->none.empty()) return text;
  text += "\n\nThe verdict on the planned cards: " + change.verdict->summary;
  for (const replan_watch::CardVerdict& card : change.verdict->cards) {
    text += "\n- " + card.key + (card.outdated ? " is outdated: " : " is current: ") + card.why;
  }
  return text;
}

/// The file of the card's newest scope change; "" without one.
std::string latest_change(const Config& cfg, const std::string& key) {
  const auto change = replan_watch::latest_record(cfg, key);
  return change ? change->file : "";
}

cards::CardRecord existing_card(const Config& cfg, const std::string& key) {
  std::optional<cards::CardRecord> card = nodes::find_card(cfg, key).first;
  if (!card) throw ValueError("no card " + literal(key) + " in this hub");
  return std::move(*card);
}

// Read before and after an agent's run, this tells which cards it has created.
std::vector<std::string> keys_below(const Config& cfg, const std::string& key) {
  std::vector<std::string> keys;
  for (const cards::CardRecord& card : nodes::descendants(cfg, key)) keys.push_back(card.key);
  return keys;
}

cards::CardRecord draft_card(const Config& cfg, const std::string& tag, bool is_guide) {
  std::optional<cards::CardRecord> card =
      is_guide ? guide::guide_card(cfg, tag) : release::note_card(cfg, tag);
  if (!card) throw ValueError("release " + tag + " has no draft card");
  return std::move(*card);
}

/// An agent may hand over a draft that it has not written: it goes back to where it was.
void require_written(const Config& cfg, const std::string& tag, const cards::CardRecord& draft) {
  const bool is_guide = draft.type == guide::GUIDE_TYPE;
  // A guide has a second place where hints may be left, so it must pass both checks.
  if (!playbooks::has_draft_hints(read_text(draft.path)) && !(is_guide && guide::has_hints(cfg, tag))) return;
  // The card is read again under the lock, since agent and people may have changed it after
  // `draft` was read.
  const auto turn = locks::lock_card(draft.path);
  const std::optional<cards::CardRecord> card = cards::parse_card(cfg, draft.path);
  // Only a card that was moved to review during this run goes back, to the status and progress it
  // had in `draft`. One that stood there before stays.
  if (card && card->bucket == "totest" && draft.bucket != "totest") {
    mutate::edit_card(draft.path, {{"status", draft.status}, {"progress", draft.progress}},
                      {.log = "→ **" + draft.status + "**: not written yet"});
  }
  // Thrown whether or not the card was moved: the job fails, and `hand_over` doesn't run.
  throw RuntimeError("the agent has not written all of " + draft.key +
                     ": the template's hints still stand in it");
}

/// Unless the agent has done so itself, or a person has accepted the card meanwhile.
void hand_over(const Config& cfg, const fs::path& file, const std::string& actor) {
  // Locked before reading, so that a person's acceptance can't come between the check and the
  // edit.
  const auto turn = locks::lock_card(file);
  const std::optional<cards::CardRecord> card = cards::parse_card(cfg, file);
  if (!card || card->bucket == "totest" || card->bucket == "done") return;
  const std::string review = playbooks::handover_status(cfg, card->type),
                    status = field_text(review, card->status);
  mutate::edit_card(file, {{"status", status}, {"progress", cfg.status_progress(status, card->type)}},
                    {.log = (review.empty() ? "" : "→ **" + review + "** ") + "by the agent for " + actor +
                            ": written, ready for review"});
}

}  // namespace

void _run_agent_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                    const std::string& actor, const std::string& message, const AgentJob& wanted) {
  Job job(_agent_jobs.find(job_id), job_id, hub, {agent, "", ""});
  const auto ask = [&](const std::string& words, const std::string& resume) {
    // Set on each call, also to "": the second attempt must not ask for the lost session again.
    job.context.resume = resume;
    // A resumed session gets the bare words; a new one is also told whose request it is.
    const std::string prompt = resume.empty() ? "Request of " + actor + ":\n\n" + words : words;
    return run_agent(job.context, {.prompt = prompt, .write = true, .questions = wanted.questions});
  };
  job.run([&] {
    AgentReply reply = ask(message, wanted.resume);
    // A resumed run without a session id is taken as a session that no longer exists. The second
    // attempt needs `fresh_message`; without it the first reply stands.
    if (!wanted.resume.empty() && reply.session_id.empty() && !wanted.fresh_message.empty()) {
      job.record->line("↻ the earlier session is gone — starting afresh");
      reply = ask(wanted.fresh_message, "");
    }
    // Stored before the check, so that a failed job also keeps the id of its session.
    job.record->set("session_id", reply.session_id);
    require_ok(reply);
    job.record->set("summary", reply.text);
  });
}

void _run_knowledge_job(const fs::path& hub, const std::string& agent, const std::string& mode,
                        const std::string& model, const KnowledgeJob& wanted) {
  // This table goes by hub, so the record is found by path, while "knowledge" is the owner named
  // to the agent and the guards.
  Job job(_knowledge_jobs.find(hub.string()), "knowledge", hub, {agent, model, wanted.effort});
  job.run([&] {
    const auto note = wanted.ingest_note.empty() ? std::nullopt : std::optional(wanted.ingest_note);
    const Value built = knowledge::build_knowledge(hub, {.mode = mode,
                                                         .source_rels = wanted.source_rels,
                                                         .ingest_note = note,
                                                         .conventions_exclude = wanted.conventions_exclude,
                                                         .call = job.call()});
    job.record->set(
        "result", Map{{"mode", built.get("mode")}, {"degraded", false}, {"analyzed", built.get("analyzed")}});
  });
}

void _run_discovery_job(const fs::path& hub, const std::string& agent, const std::string& model,
                        const DiscoveryJob& wanted) {
  Job job(_discovery_jobs.find(hub.string()), "discovery", hub, {agent, model, wanted.effort});
  // The agent only reads here; changes to requests while it works are then not held against it.
  job.may_write = false;
  job.run([&] {
    discovery::discover(hub, wanted.scope.brief(wanted.requirement), wanted.text_only, job.call());
  });
}

void _run_addcard_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                      const AddcardJob& wanted) {
  Job job(_addcard_jobs.find(job_id), job_id, hub, {agent, wanted.model, wanted.effort});
  job.may_write = false;
  job.run([&] {
    const Map added = discovery::add_cards(hub, wanted.section, wanted.section_title,
                                           wanted.scope.brief(wanted.requirement), wanted.actor, job.call());
    // The keys of the new cards go into the record for whoever polls the job.
    job.record->set("created", added.get("created"));
  });
}

void _run_intake_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                     const std::string& key, const IntakeJob& wanted) {
  Job job(_intake_jobs.find(job_id), job_id, hub, {agent, wanted.model, wanted.effort});
  job.may_write = false;
  job.run([&] {
    job.record->set("created", discovery::intake(hub, key, wanted.actor, job.call()).get("created"));
    // Not a failure: the job ends as "done", and this line explains why little has happened.
    if (agent.empty()) job.record->line("no agent on this machine — left in the inbox for the next session");
  });
}

void _run_scopecheck_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                         const std::string& key, const ScopecheckJob& wanted) {
  Job job(_scope_jobs.find(job_id), job_id, hub, {agent, wanted.model, wanted.effort});
  job.may_write = false;
  job.run([&] {
    const Config cfg = config::load_config(hub);
    const auto change = replan_watch::record_named(cfg, key, wanted.record);
    // Without the record there is no file to write a verdict to, so the job can only fail.
    if (!change) throw ValueError("no scope-change record to judge");
    const fs::path file = replan_watch::record_path(cfg, key, *change);
    if (agent.empty()) {
      // The file gets its answer even without an agent, and the job counts as done.
      replan_watch::write_verdict_none(file, "no agent available");
      return;
    }
    replan_watch::ScopeVerdict verdict;
    try {
      verdict = discovery::judge_scope(cfg, key, *change, job.call());
    } catch (const std::exception& error) {
      // The reason is kept beside the change as well as in the job, which still fails by the
      // rethrow.
      replan_watch::write_verdict_none(file, error.what());
      throw;
    }
    // Goes on with the verdict as `write_verdict` returns it; the total below is read from that
    // one.
    verdict = replan_watch::write_verdict(file, verdict, "agent");
    List outdated;
    for (const replan_watch::CardVerdict& card : verdict.cards) {
      if (card.outdated) outdated.push_back(card.key);
    }
    job.record->set("outdated", outdated);
    job.record->set("total", verdict.total);
  });
}

void _run_breakdown_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                        const std::string& key, const BreakdownJob& wanted) {
  Job job(_breakdown_jobs.find(job_id), job_id, hub, {agent, wanted.model, wanted.effort});
  // Three kinds of job share this table. Set before the work starts, so that a listing names a
  // running job correctly.
  job.record->set("kind", "breakdown");
  job.may_write = false;
  job.run([&] {
    discovery::propose_breakdown(hub, key, {wanted.extra, wanted.feedback}, wanted.actor, job.call());
  });
}

void _run_ground_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                     const std::string& key, const GroundJob& wanted) {
  Job job(_breakdown_jobs.find(job_id), job_id, hub, {agent, wanted.runtime, wanted.effort});
  job.record->set("kind", "ground");
  // Written by `ground` and read in the follow-up: the file of the change that the prompt
  // described, or "" if there was none.
  std::string planned_for;
  const auto ground = [&] {
    const Config cfg = config::load_config(hub);
    // The key as the card itself has it; prompt and comparison use this one.
    const std::string own_key = existing_card(cfg, key).key;
    std::string prompt = playbook_prompt(cfg, "ground-card", own_key);
    if (wanted.delta) prompt += DELTA_PROMPT;
    if (const auto change = wanted.delta ? replan_watch::latest_record(cfg, key) : std::nullopt) {
      prompt += " The last change:" + change_text(*change);
      planned_for = change->file;
    }
    // Has to be read before the agent starts. With A and B before and A, B and C afterwards,
    // `created` is C alone.
    const std::vector<std::string> before = keys_below(cfg, own_key);
    const AgentReply reply =
        run_agent(job.context, {.prompt = prompt, .write = true, .questions = wanted.questions});
    // The configuration is loaded again, as the agent may have changed the hub since.
    std::vector<std::string> created = keys_below(config::load_config(hub), own_key);
    const std::set<std::string> known(before.begin(), before.end());
    std::erase_if(created, [&](const std::string& each) { return known.contains(each); });
    // Recorded before the checks, so that cards made by a run that then fails are known too.
    job.record->set("created", created);
    require_ok(reply);
    require_answers(job.context);
  };
  job.run(ground, [&] {
    if (!wanted.delta) return;
    const Config cfg = config::load_config(hub);
    // A change that came while the agent worked is not planned for yet.
    if (latest_change(cfg, key) != planned_for) return;
    const cards::CardRecord card = existing_card(cfg, key);
    const std::string log = "re-planned after the scope change by " + wanted.actor;
    // False ends it here: there is no edit to share.
    if (!mutate::remove_core_field(card.path, "scope", log)) return;
    // The agent has pushed before.
    const std::string unshared = hub_commit::share(hub, {card.path}, card.key + ": " + log);
    // A commit that couldn't be shared is only a warning; the new plan stands and the job is done.
    if (!unshared.empty()) job.record->line("⚠ " + unshared);
  });
}

void _run_communicate_job(const std::string& job_id, const fs::path& hub, const std::string& agent,
                          const std::string& tag, const CommunicateJob& wanted) {
  Job job(_breakdown_jobs.find(job_id), job_id, hub, {agent, wanted.runtime, wanted.effort});
  const bool is_guide = wanted.output == "user-guide";
  const auto write = [&] {
    const Config cfg = config::load_config(hub);
    const cards::CardRecord draft = draft_card(cfg, tag, is_guide);
    // Known before the agent starts, so a poll can already point to the draft.
    job.record->set("note", draft.key);
    const std::string prompt =
        playbook_prompt(cfg, is_guide ? "user-guide" : "release-notes", "the release " + tag) +
        fill(DRAFT_PROMPT, {{"key", draft.key}, {"path", draft.path.string()}});
    require_ok(run_agent(job.context, {.prompt = prompt, .write = true}));
    // Compares with `draft` as it was before the run, which is why the card isn't loaded again
    // here.
    require_written(cfg, tag, draft);
  };
  // Runs only when the text is complete and the guards raised no error. The hub is read afresh,
  // since the agent has written to it.
  job.run(write, [&] {
    const Config cfg = config::load_config(hub);
    const cards::CardRecord draft = draft_card(cfg, tag, is_guide);
    // Comes before the sharing, so that the new status goes out together with the text.
    hand_over(cfg, draft.path, wanted.actor);
    const std::string unshared = release::share_draft(cfg, draft, tag);
    if (!unshared.empty()) job.record->line("⚠ " + unshared);
  });
}

}  // namespace tarnvel::jobs
