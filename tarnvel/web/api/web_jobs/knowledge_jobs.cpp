#include "tarnvel/base/text.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/sources.h"
#include "tarnvel/web/api/web_jobs/shared.h"

namespace tarnvel::web_jobs {
namespace {

/// Ends a request that changed the hub's sources.
void answer_with_pending(server::HandlerHost& host, const fs::path& hub, const Map& fields) {
  jobs::_rebuild_async(hub);
  Value reply = merge_ok(fields);
  List& pending = reply["pending"].make_list();
  for (const knowledge::PendingInput& input : knowledge::pending_analysis(hub))
    pending.push_back(input.to_json());
  host._json(std::move(reply));
}

void add_source(server::HandlerHost& host, const fs::path& hub, const Value& add) {
  const std::string path = trimmed_text(add.get("path"));
  if (path.empty() || path.find('\0') != std::string::npos || !tarnvel::exists(path)) {
    return host._refuse(400, "path not found: " + path, {{"field", "path"}});
  }
  const std::string kind = trimmed_text(add.get("kind"), "docs"), note = trimmed_text(add.get("note"));
  jobs::_add_knowledge_line(hub, path, kind, note);
  if (is_dir(path)) {
    const sources::RootRecord root = sources::register_dir_root(hub, path, kind, note);
    answer_with_pending(host, hub, {{"added", path}, {"root", root.id}, {"ingested", 0}});
  } else {
    const List ingested = sources::ingest(hub, {path}, note, add.get("replaces").text());
    answer_with_pending(host, hub, {{"added", path}, {"ingested", ingested.size()}});
  }
}

/// Ends a request with the result of a person's decision, which holds `field` when it is `ok`.
void answer_decision(server::HandlerHost& host, const fs::path& hub, const Value& result,
                     std::string_view field) {
  if (!truthy(result.get("ok"))) return host._refuse(400, result.get("error").text());
  jobs::_rebuild_async(hub);
  host._json(
      Map{{"ok", true}, {std::string(field), result.get(field)}, {"init", knowledge::init_state(hub)}});
}

void build_without_agent(server::HandlerHost& host, const fs::path& hub, const knowledge::BuildArgs& args) {
  try {
    const Value built = knowledge::build_knowledge(hub, args);
    const Map result = {{"mode", built.get("mode")}, {"degraded", true}, {"analyzed", built.get("analyzed")}};
    jobs::_knowledge_jobs.store(hub.string(), {{"status", "done"}, {"lines", List()}, {"result", result}});
    jobs::_rebuild_async(hub);
    host._json(Map{{"ok", true}, {"mode", "degraded"}});
  } catch (const std::exception& error) {
    jobs::_knowledge_jobs.store(hub.string(), failed_job(error));
    host._refuse(500, error.what());
  }
}

}  // namespace

void JobsAPI::_knowledge_sources(const fs::path& hub, const Map& req) {
  if (req.get("add").is_map()) return add_source(*this, hub, req.get("add"));
  const std::string rel = trimmed_text(req.get("remove"));
  if (rel.empty()) return _refuse(400, "pass {add: {path, kind}} or {remove: rel}");
  if (!knowledge::mark_full_reindex(hub, [&] { return sources::remove_source(hub, rel); }))
    return _refuse(404, "not an ingested source: " + rel);
  answer_with_pending(*this, hub, {{"removed", rel}});
}

void JobsAPI::_knowledge_ignore(const fs::path& hub) {
  knowledge::ignore_pending(hub);
  jobs::_rebuild_async(hub);
  _json(Map{{"ok", true}, {"init", knowledge::init_state(hub)}});
}

void JobsAPI::_knowledge_ack(const fs::path& hub, const Map& req) {
  const Value result = knowledge::ack_pending(
      hub, trimmed_text(req.get("id")), field_text(req.get("actor"), "user"), field_text(req.get("note")));
  answer_decision(*this, hub, result, "entry");
}

void JobsAPI::_knowledge_review(const fs::path& hub, const Map& req) {
  const Value result = knowledge::review_action(
      hub, field_text(req.get("path")), field_text(req.get("action")), field_text(req.get("actor"), "user"));
  answer_decision(*this, hub, result, "page");
}

void JobsAPI::_start_knowledge(const fs::path& hub, const Map& req,
                               const std::optional<std::vector<std::string>>& source_rels,
                               const std::optional<std::string>& ingest_note,
                               const std::optional<std::vector<std::string>>& conventions_exclude) {
  const std::shared_ptr<JobRecord> record = claim_job(jobs::_knowledge_jobs, hub);
  if (!record) return _refuse(409, "Build Knowledge is already running on this hub");
  start_claimed(*record, [&] {
    const std::string mode = trimmed_text(req.get("mode"), "incremental");
    const std::optional<RunChoice> choice = choose_run(*this, req, req);
    if (!choice) return jobs::_knowledge_jobs.erase(hub.string());
    const std::string model = model_of(choice->engine, "knowledge"), agent = server::_find_claude();
    if (agent.empty())
      return build_without_agent(*this, hub, {mode, source_rels, ingest_note, conventions_exclude});

    const jobs::KnowledgeJob job = {source_rels, ingest_note.value_or(""), choice->effort,
                                    conventions_exclude};
    jobs::start_job(*record, [=] { jobs::_run_knowledge_job(hub, agent, mode, model, job); });
    _json(Map{{"ok", true}, {"mode", "live"}});
  });
}

void JobsAPI::_ingest_post(const fs::path& hub, const Map& req) {
  if (!req.get("pending").boolean()) {
    return _refuse(400, "pass {pending: true, note?} — the files themselves are added through POST files");
  }
  const std::vector<std::string> pending = knowledge::pending_sources(hub);
  if (pending.empty()) {
    return _refuse(
        409, "nothing to ingest — every added document is already analysed; add files or folders first");
  }
  std::vector<std::string> exclude;
  for (const Value& item : req.get("exclude").list()) {
    if (!trim(text_form(item)).empty()) exclude.push_back(text_form(item));
  }
  _start_knowledge(hub, req, pending, trimmed_text(req.get("note")),
                   exclude.empty() ? std::nullopt : std::optional(exclude));
}

void JobsAPI::_ingest_confirm(const fs::path&) {
  _refuse(409, "nothing to confirm — the local lane runs ingest directly (no token quote)");
}

}  // namespace tarnvel::web_jobs
