/*
 * Holds the steps that the job starters share: reading the run's engine and effort, and making,
 * claiming and failing job records.
 */
#include "tarnvel/web/api/web_jobs/shared.h"

#include "tarnvel/core/discovery.h"
#include "tarnvel/web/state.h"

namespace tarnvel::web_jobs {

Map engine_field(const Map& req) {
  return {{"model", field_text(req.get("engine"), field_text(req.get("model")))}};
}

std::optional<RunChoice> choose_run(server::HandlerHost& host, const Map& engine_fields, const Map& req) {
  const state::Choice engine = state::_engine_of(engine_fields), effort = state::_effort_of(req);
  if (engine.ok && effort.ok) return RunChoice{engine.text, effort.text};
  // The engine is judged first: with both wrong, the reply names the engine, under the field
  // "model".
  host._refuse(400, engine.ok ? BAD_EFFORT : "bad engine name", {{"field", engine.ok ? "effort" : "model"}});
  return std::nullopt;
}

Map running_job(const fs::path& hub, const Map& fields) {
  Map record = {{"hub", hub.string()}, {"status", "running"}, {"lines", List()}};
  record.merge(fields);
  return record;
}

std::shared_ptr<JobRecord> claim_job(jobs::JobTable& table, const fs::path& hub) {
  // Held over both the look-up and the store; otherwise two requests at once could each find the
  // hub free and both start.
  const std::lock_guard lock(jobs::_agent_lock);
  const std::shared_ptr<JobRecord> earlier = table.find(hub.string());
  if (earlier && earlier->running()) return nullptr;
  return table.store(hub.string(), {{"status", "running"}, {"lines", List()}});
}

Map failed_job(const std::exception& error) { return {{"status", "failed"}, {"error", error_text(error)}}; }

std::string model_of(const std::string& engine, std::string_view purpose) {
  return engine.empty() ? "" : discovery::resolve_engine(engine, purpose);
}

}  // namespace tarnvel::web_jobs
