#include <algorithm>

#include "tarnvel/base/number.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/discovery.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/sources.h"
#include "tarnvel/web/chat.h"
#include "tarnvel/web/jobs.h"
#include "tarnvel/web/server/shared.h"

// A poll reads the job before what the job writes: who sees it ended has its results too.
namespace tarnvel::server {
namespace {

const std::string LANE = "agent";

Map view_of(const Request& r, const jobs::JobTable& table) {
  std::optional<Map> view = jobs::job_view(table, r.part, r.hub);
  if (!view) throw refusal(404, "unknown job");
  return std::move(*view);
}

/// The question that goes with the job as the view shows it, whatever has become of the job since.
Map question_of(const Request& r, const Map& view, const std::string& lane = LANE) {
  const jobs::JobRecord seen(Map{{"status", view.get("status")}});
  return Request::_question_of(lane, r.part, &seen);
}

List json_list(const auto& records) {
  List list;
  for (const auto& record : records) list.push_back(record.to_json());
  return list;
}

}  // namespace

void poll_jobs(Request& r) { r._json(Map{{"ok", true}, {"jobs", jobs::hub_jobs(r.hub)}}); }

void poll_agent(Request& r) {
  Map view = view_of(r, jobs::_agent_jobs);
  view.merge(question_of(r, view));
  r._json(std::move(view));
}

void poll_addcards(Request& r) { r._json(view_of(r, jobs::_addcard_jobs)); }

void poll_intake(Request& r) { r._json(view_of(r, jobs::_intake_jobs)); }

void poll_breakdown(Request& r) {
  Map view = view_of(r, jobs::_breakdown_jobs);
  // These jobs take no late answer.
  if (view.get("status") == "running") view.merge(question_of(r, view));
  r._json(std::move(view));
}

void poll_chat(Request& r) {
  const std::int64_t seen = std::max<std::int64_t>(0, parse_int(query_value(r.query, "after")).value_or(0));
  std::optional<Map> view = chat::chat_view(r.hub, r.part, static_cast<std::size_t>(seen));
  if (!view) return r._refuse(404, "unknown chat");
  view->merge(question_of(r, *view, "chat"));
  r._json(std::move(*view));
}

void poll_knowledge(Request& r) {
  Map view = view_of(r, jobs::_knowledge_jobs);
  const config::Config cfg = config::load_config(r.hub);
  view.merge({{"init", knowledge::init_state(r.hub)},
              {"pending", json_list(knowledge::pending_analysis(r.hub))},
              {"sources", json_list(sources::list_sources(cfg))},
              {"roots", json_list(sources::list_dir_roots(cfg))}});
  r._json(std::move(view));
}

void poll_discovery(Request& r) {
  Map view = view_of(r, jobs::_discovery_jobs);
  view.set("proposal", discovery::proposal(r.hub));
  Map words = discovery::words_to_plan(r.hub);
  // A planning that is not done has not stored what it was asked.
  if (view.has("words") && view.get("status") != "done")
    words = {{"requirement", view.get("words")}, {"attachments", view.get("attachments").list()}};
  view.merge(words);
  r._json(std::move(view));
}

void proposed_breakdown(Request& r) {
  r._json(Map{{"ok", true}, {"proposal", discovery::breakdown(r.hub, query_value(r.query, "key"))}});
}

void answer_breakdown(Request& r) {
  view_of(r, jobs::_breakdown_jobs);
  r._answer(LANE, r.part, r.req, "");
}

void verify_runner(Request& r) {
  Map status = harness::program_status(harness::DEFAULT_ID, true);
  status.merge({{"ok", status.get("found")}, {"installHint", CLAUDE_INSTALL_HINT}});
  r._json(std::move(status));
}

}  // namespace tarnvel::server
