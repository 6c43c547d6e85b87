/*
 * Answers the requests that have a plan drafted for a hub, approve or discard it, and add cards to
 * one section. The two starters hand their work to a local agent and answer "live" at once, or,
 * where none is found, do it on the request's thread and answer "seed". A discovery keeps its
 * record under the hub's path and so holds the hub while it runs; a card job gets an id of its own
 * and holds nothing.
 */
#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/discovery.h"
#include "tarnvel/web/api/web_jobs/shared.h"

namespace tarnvel::web_jobs {
namespace {

constexpr std::string_view DROPPED =
    "⚠ bible doc(s) dropped from the attachments (they are always loaded anyway): ";

void warn_of_dropped(JobRecord& record, const jobs::Scope& scope) {
  if (!scope.dropped.empty()) record.line(std::string(DROPPED) + join(scope.dropped, ", "));
}

// Runs to its end before the reply goes out. Either way it stores a fresh record over the claimed
// one, since a record left at "running" would have the next discovery refused with 409. It handles
// its own errors, so they don't reach start_claimed.
void discover_without_agent(server::HandlerHost& host, const fs::path& hub, const jobs::DiscoveryJob& job) {
  try {
    const Map document = discovery::discover(hub, job.scope.brief(job.requirement), job.text_only);
    jobs::_discovery_jobs.store(hub.string(), {{"status", "done"}});
    jobs::_rebuild_async(hub);
    host._json(Map{{"ok", true}, {"mode", "seed"}, {"status", document.get("status")}});
  } catch (const std::exception& error) {
    jobs::_discovery_jobs.store(hub.string(), failed_job(error));
    host._refuse(500, error.what());
  }
}

// Unlike a discovery without an agent, this updates the stored record in place, so that the job id
// stays good for whoever asks about it after a failure too.
void add_without_agent(server::HandlerHost& host, const fs::path& hub, const std::string& id,
                       JobRecord& record, const jobs::AddcardJob& job) {
  try {
    const Map added = discovery::add_cards(hub, job.section, job.section_title,
                                           job.scope.brief(job.requirement), job.actor);
    record.set("created", added.get("created"));
    record.set("status", "done");
    jobs::_rebuild_async(hub);
    host._json(Map{{"ok", true}, {"job", id}, {"mode", "seed"}});
  } catch (const std::exception& error) {
    record.fail(error);
    host._refuse(500, error.what());
  }
}

}  // namespace

void JobsAPI::_start_discovery(const fs::path& hub, const Map& req) {
  const std::shared_ptr<JobRecord> record = claim_job(jobs::_discovery_jobs, hub);
  if (!record) return _refuse(409, "discovery is already running on this hub");
  start_claimed(*record, [&] {
    const std::optional<RunChoice> choice = choose_run(*this, req, req);
    // choose_run has sent its 400 by now. The claim was taken before the check, so it must go, or
    // the hub would count as busy with a job that was not started.
    if (!choice) return jobs::_discovery_jobs.erase(hub.string());
    const std::string model = model_of(choice->engine, "discovery");
    const jobs::DiscoveryJob job = {.scope = jobs::_scope_of(hub, req),
                                    .requirement = field_text(req.get("requirement")),
                                    .text_only = req.get("text_only").boolean(),
                                    .effort = choice->effort};
    record->set("words", job.requirement);
    record->set("attachments", req.get("attachments"));
    warn_of_dropped(*record, job.scope);
    const std::string agent = server::_find_claude();
    if (agent.empty()) return discover_without_agent(*this, hub, job);

    // Captures by copy, `hub` included, because the job may outlive this call and the request's
    // data.
    jobs::start_job(*record, [=] { jobs::_run_discovery_job(hub, agent, model, job); });
    _json(Map{{"ok", true}, {"mode", "live"}});
  });
}

void JobsAPI::_approve_plan(const fs::path& hub, const Map& req) {
  const Value& plan = req.get("plan");
  if (!discovery::validate_shape(plan)) return _refuse(400, "plan must be a valid {sections:[...]} skeleton");
  const auto has_cards = [](const Value& section) { return truthy(section.get("cards")); };
  // The shape check lets {"sections": [{"name": "a", "cards": []}]} through; it is refused here,
  // as no section has a card.
  if (std::ranges::none_of(plan.get("sections").list(), has_cards)) {
    return _refuse(400, "empty plan — nothing to approve; propose a new plan or discard this one");
  }
  const Map stamped = discovery::stamp_plan(hub, plan, server::actor_of(req));
  jobs::_rebuild_async(hub);
  _json(merge_ok(stamped));
}

void JobsAPI::_discard_plan(const fs::path& hub, const Map& req) {
  const Map document = discovery::discard_proposal(hub, server::actor_of(req));
  _json(Map{{"ok", true}, {"status", field_text(document.get("status"), "none")}});
}

void JobsAPI::_start_addcards(const fs::path& hub, const Map& req) {
  const std::string section = trimmed_text(req.get("section"));
  if (section.empty()) return _refuse(400, "section required", {{"field", "section"}});
  const std::optional<RunChoice> choice = choose_run(*this, req, req);
  if (!choice) return;
  // Everything that may throw while the request is read comes before the record is stored, so an
  // error here leaves no running record behind.
  const jobs::AddcardJob job = {.section = section,
                                .section_title = trimmed_text(req.get("sectionTitle")),
                                .requirement = field_text(req.get("requirement")),
                                .scope = jobs::_scope_of(hub, req),
                                .model = model_of(choice->engine, "discovery"),
                                .actor = server::actor_of(req),
                                .effort = choice->effort};

  const std::string id = jobs::new_job_id(), agent = server::_find_claude();
  const auto record = jobs::_addcard_jobs.store(
      id, running_job(hub, {{"created", List()}, {"section", section}, {"words", job.requirement}}));
  warn_of_dropped(*record, job.scope);
  if (agent.empty()) return add_without_agent(*this, hub, id, *record, job);
  jobs::start_job(*record, [=] { jobs::_run_addcard_job(id, hub, agent, job); });
  _json(Map{{"ok", true}, {"job", id}, {"mode", "live"}});
}

}  // namespace tarnvel::web_jobs
