#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/discovery.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/web/api/web_jobs/shared.h"

namespace tarnvel::web_jobs {
namespace {

using cards::CardRecord;

constexpr std::string_view NO_NODE = " is not a Story/Epic node";
constexpr std::string_view NO_NODE_FOR_INTAKE =
    " is not an Epic/Story node — intake proposals apply to nodes";
constexpr std::string_view NO_AGENT =
    "no agent available on this machine — use the Manual breakdown, or connect a runner for the intelligent "
    "one";

/// Nothing when the request is refused; `host` has answered then.
std::optional<CardRecord> find_node(server::HandlerHost& host, const config::Config& cfg,
                                    const std::string& key, std::string_view no_node = NO_NODE) {
  std::optional<CardRecord> card = nodes::find_card(cfg, key).first;
  if (card && card->node) return card;
  if (card) {
    host._refuse(409, card->key + std::string(no_node), {{"field", "key"}});
  } else {
    host._refuse(404, key + " not found", {{"field", "key"}});
  }
  return std::nullopt;
}

/// Runs a job that also works without an agent: with one on a thread of its own, else to its end. Its mode.
std::string run_anyway(JobRecord& record, const std::function<void(const std::string& agent)>& runner) {
  const std::string agent = server::_find_claude();
  if (agent.empty()) {
    record.set("mode", "none");
    runner("");
    return "none";
  }
  jobs::start_job(record, [=] { runner(agent); });
  return "live";
}

/// Null when the card never had a verdict job.
Value newest_verdict_job(const fs::path& hub, const std::string& key) {
  const auto entry = jobs::_scope_jobs.newest(
      [&](const JobRecord& job) { return job.text("hub") == hub.string() && job.text("key") == upper(key); });
  const std::optional<Map> job = entry ? jobs::job_view(jobs::_scope_jobs, entry->key, hub) : std::nullopt;
  if (!job) return {};
  return Map{{"id", entry->key},
             {"status", job->get("status")},
             {"lines", job->get("lines").list()},
             {"mode", job->get("mode").text()},
             {"error", job->get("error").text()},
             {"outdated", job->get("outdated").list()},
             {"total", job->get("total").integer()}};
}

void apply_breakdown(server::HandlerHost& host, const fs::path& hub, const Value& cards,
                     const std::string& actor, const std::string& key) {
  try {
    const Map applied = discovery::apply_breakdown(hub, cards, actor, key);
    jobs::_rebuild_async(hub);
    host._json(merge_ok(applied));
  } catch (const ValueError& error) {
    host._refuse(409, error.what());
  }
}

}  // namespace

Map start_scope_check(const fs::path& hub, const std::string& key, const std::string& record,
                      const std::string& actor, const std::string& engine, const std::string& effort) {
  const std::string id = jobs::new_job_id(), node = upper(key);
  const auto stored = jobs::_scope_jobs.store(
      id,
      running_job(hub,
                  {{"key", node}, {"record", record}, {"mode", "live"}, {"outdated", List()}, {"total", 0}}));
  const std::string mode = start_claimed(*stored, [&] {
    const jobs::ScopecheckJob job = {model_of(engine, "discovery"), actor, record, effort};
    return run_anyway(
        *stored, [=](const std::string& agent) { jobs::_run_scopecheck_job(id, hub, agent, node, job); });
  });
  return {{"job", id}, {"mode", mode}};
}

void JobsAPI::_start_intake(const fs::path& hub, const Map& req) {
  const std::string asked = upper(trimmed_text(req.get("key")));
  if (asked.empty()) return _refuse(400, "key required", {{"field", "key"}});
  const std::optional<CardRecord> node =
      find_node(*this, config::load_config(hub), asked, NO_NODE_FOR_INTAKE);
  if (!node) return;
  const std::optional<RunChoice> choice = choose_run(*this, engine_field(req), req);
  if (!choice) return;
  const jobs::IntakeJob job = {model_of(choice->engine, "discovery"), trimmed_text(req.get("actor"), "agent"),
                               choice->effort};

  const std::string id = jobs::new_job_id(), key = node->key;
  const auto record =
      jobs::_intake_jobs.store(id, running_job(hub, {{"created", List()}, {"key", key}, {"mode", "live"}}));
  const std::string mode =
      run_anyway(*record, [=](const std::string& agent) { jobs::_run_intake_job(id, hub, agent, key, job); });
  _json(Map{{"ok", true}, {"job", id}, {"mode", mode}});
}

void JobsAPI::_scope_get(const fs::path& hub, const std::string& key) {
  const config::Config cfg = config::load_config(hub);
  const std::optional<CardRecord> node = find_node(*this, cfg, key);
  if (!node) return;
  // The job first: who sees it ended must get the record with its verdict.
  const Value job = newest_verdict_job(hub, node->key);
  const std::optional<replan_watch::ScopeRecord> record = replan_watch::latest_record(cfg, node->key);
  _json(Map{{"ok", true},
            {"key", node->key},
            {"scope", node->scope},
            {"record", record ? to_json(*record) : Value()},
            {"verdict", record && record->verdict ? to_json(*record->verdict) : Value()},
            {"job", job}});
}

void JobsAPI::_scope_check(const fs::path& hub, const std::string& key, const Map& req) {
  const config::Config cfg = config::load_config(hub);
  const std::optional<CardRecord> node = find_node(*this, cfg, key);
  if (!node) return;
  if (!replan_watch::latest_record(cfg, node->key)) {
    return _refuse(409, node->key + " has no scope-change record — nothing to judge");
  }
  const std::optional<RunChoice> choice = choose_run(*this, engine_field(req), req);
  if (!choice) return;
  _json(merge_ok(start_scope_check(hub, node->key, field_text(req.get("record")),
                                   trimmed_text(req.get("actor"), "agent"), choice->engine, choice->effort)));
}

void JobsAPI::_breakdown_post(const fs::path& hub, const Map& req) {
  const std::string action = folded(field_text(req.get("action"), "propose"));
  const std::string actor = trimmed_text(req.get("actor"), "developer");
  const std::string key = upper(trimmed_text(req.get("key")));
  if (action == "apply") return apply_breakdown(*this, hub, req.get("cards"), actor, key);
  if (action == "discard") return _json(merge_ok(discovery::discard_breakdown(hub, actor, key)));
  if (action != "propose" && action != "refine" && action != "ground") {
    return _refuse(400, "unknown action " + literal(action));
  }
  if (key.empty()) return _refuse(400, "key required", {{"field", "key"}});
  const std::optional<RunChoice> choice = choose_run(*this, engine_field(req), req);
  if (!choice) return;
  const std::string model = model_of(choice->engine, "discovery"), agent = server::_find_claude();
  if (agent.empty()) return _refuse(409, NO_AGENT);

  const std::string id = jobs::new_job_id();
  const auto record = jobs::_breakdown_jobs.store(id, running_job(hub, {{"key", key}}));
  Map reply = {{"ok", true}, {"job", id}, {"mode", "live"}};
  if (action == "ground") {
    const jobs::GroundJob job = {.runtime = harness::runtime_for_engine(field_text(choice->engine, "claude")),
                                 .actor = actor,
                                 .delta = truthy(req.get("delta")),
                                 .effort = choice->effort,
                                 .questions = true};
    jobs::start_job(*record, [=] { jobs::_run_ground_job(id, hub, agent, key, job); });
    reply.set("lane", "grounded");
    if (job.delta) reply.set("replan", true);
  } else {
    const jobs::BreakdownJob job = {field_text(req.get("extra")), field_text(req.get("text")), model, actor,
                                    choice->effort};
    jobs::start_job(*record, [=] { jobs::_run_breakdown_job(id, hub, agent, key, job); });
  }
  _json(std::move(reply));
}

}  // namespace tarnvel::web_jobs
