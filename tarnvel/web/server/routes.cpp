#include "tarnvel/base/about.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/docs_viewer.h"
#include "tarnvel/web/chat.h"
#include "tarnvel/web/hub_file.h"
#include "tarnvel/web/server/shared.h"
#include "tarnvel/web/state.h"

namespace tarnvel::server {
namespace {

constexpr std::string_view HUB_PREFIX = "/api/hub/";

/// The page itself tells a person that the hub is gone.
void hub_page(Request& r) {
  r.content = page();
  if (!listed_hub(r.part)) r.content->status = 404;
}

void ping(Request& r) { r._json(Map{{"ok", true}, {"version", ENGINE_VERSION}, {"pid", own_pid()}}); }

void docs_tree(Request& r) {
  docs_viewer::DocsTree docs = docs_viewer::docs_tree(r.hub / "docs");
  docs_viewer::add_titles(r.hub / "docs", docs.tree);
  r._json(docs.to_json());
}

void docs_file(Request& r) {
  r._json(docs_viewer::docs_file(r.hub / "docs", query_value(r.query, "path")).to_json());
}

/// Sandboxed, so that nothing that was uploaded can act as the board.
void stored_file(Request& r) {
  const files::HubFile file = files::hub_file(config::load_config(r.hub), query_value(r.query, "rel"));
  const std::string disposition = std::string(file.is_inline ? "inline" : "attachment") +
                                  "; filename*=UTF-8''" + percent_encode(file.path.filename().string());
  r.content = {file.type,
               read_bytes(file.path),
               {{"Content-Security-Policy", "sandbox"}, {"Content-Disposition", disposition}}};
}

constexpr Route MACHINE_ROUTES[] = {
    {"GET", "/", [](Request& r) { r.content = page(); }},
    {"GET", "/hub/*", hub_page},
    {"GET", "/assets/*", [](Request& r) { r.content = asset(r.part); }},
    {"GET", "/assets/icons/*", [](Request& r) { r.content = asset("icons/" + r.part); }},
    {"GET", "/favicon.ico", [](Request& r) { r.content = asset("icons/mark.svg"); }},
    {"GET", "/api/ping", ping},
    {"GET", "/api/hubs", [](Request& r) { r._json(hubs_json()); }},
    {"POST", "/api/hubs", [](Request& r) { r._json(create_hub(r.req)); }},
    {"GET", "/api/library", [](Request& r) { r._json(library_json()); }},
    {"GET", "/api/repos", [](Request& r) { r._json(repos_json(query_value(r.query, "base"))); }},
};

/// Below /api/hub/<guid>/. Cloud jobs sign the paths that `door_rules` lists: those must not change.
constexpr Route HUB_ROUTES[] = {
    // The board and its cards
    {"GET", "board",
     [](Request& r) {
       r.content = {JSON_TYPE, state::board_json(config::load_config(r.hub))};
     }},
    {"GET", "card/*", [](Request& r) { r._card_detail(r.hub, r.part); }},
    {"GET", "card/*/panel", [](Request& r) { r._card_panel(r.hub, r.part); }},
    {"POST", "card/*", [](Request& r) { r._mutate_card(r.hub, r.part, r.req); }},
    {"POST", "card/*/sections", [](Request& r) { r._edit_sections(r.hub, r.part, r.req); }},
    {"POST", "card/*/files", [](Request& r) { r._card_files(r.hub, r.part, r.req); }, Route::UPLOAD},
    {"POST", "site", dashboards},

    // Structure and settings
    {"GET", "hierarchy", [](Request& r) { r._hierarchy_get(r.hub, r.guid); }},
    {"POST", "hierarchy", [](Request& r) { r._hierarchy_post(r.hub, r.guid, r.req); }, Route::UPLOAD},
    {"POST", "cards", [](Request& r) { r._new_cards(r.hub, r.req); }},
    {"GET", "workflow", [](Request& r) { r._workflow_get(r.hub); }},
    {"POST", "workflow", [](Request& r) { r._workflow_post(r.hub, r.req); }},
    {"GET", "task-types", [](Request& r) { r._task_types_get(r.hub); }},
    {"POST", "task-types", [](Request& r) { r._task_types_post(r.hub, r.req); }},
    {"GET", "labels", [](Request& r) { r._labels_get(r.hub); }},
    {"POST", "labels", [](Request& r) { r._labels_post(r.hub, r.req); }},
    {"GET", "rules", [](Request& r) { r._rules_get(r.hub); }},
    {"POST", "rules", [](Request& r) { r._rules_post(r.hub, r.req); }},
    {"POST", "workspace", [](Request& r) { r._workspace_post(r.hub, r.req); }},
    {"POST", "section", [](Request& r) { r._create_section(r.hub, r.req); }},
    {"POST", "projectcode", [](Request& r) { r._set_projectcode(r.hub, r.req); }},
    {"POST", "deadline", [](Request& r) { r._set_deadline(r.hub, r.req); }},

    // Files
    {"POST", "files", [](Request& r) { r._upload_file(r.hub, r.req); }, Route::UPLOAD},
    {"POST", "files/clean", [](Request& r) { r._files_clean(r.hub, r.req); }},
    {"GET", "browse", [](Request& r) { r._browse(r.hub, r.query); }},
    {"GET", "file", stored_file},
    {"GET", "docs", docs_tree},
    {"GET", "docs/file", docs_file},

    // The chat
    {"GET", "chat",
     [](Request& r) {
       r._json(Map{{"ok", true}, {"chat", chat::last_chat(r.hub)}});
     }},
    {"POST", "chat", [](Request& r) { r._chat_turn(r.hub, r.req, r.guid); }},
    {"GET", "chat/*", poll_chat},
    {"POST", "chat/*/answer", [](Request& r) { r._chat_answer(r.hub, r.part, r.req, r.guid); }},
    {"POST", "chat/*/stop", [](Request& r) { r._chat_stop(r.hub, r.part); }},
    {"POST", "chat/*/steer", [](Request& r) { r._chat_steer(r.hub, r.part, r.req); }},

    // Agents and their jobs
    {"GET", "engines", [](Request& r) { r._json(state::engines_json()); }},
    {"GET", "integration", [](Request& r) { r._integration(r.hub); }},
    {"POST", "verify-runner", verify_runner},
    {"GET", "jobs", poll_jobs},
    {"POST", "jobs", [](Request& r) { r._start_agent(r.hub, r.req); }},
    {"GET", "jobs/*", poll_agent},
    {"POST", "jobs/*/answer", [](Request& r) { r._agent_answer(r.hub, r.part, r.req); }},

    // Knowledge
    {"GET", "knowledge", poll_knowledge},
    {"POST", "knowledge", [](Request& r) { r._start_knowledge(r.hub, r.req); }},
    {"POST", "knowledge/sources", [](Request& r) { r._knowledge_sources(r.hub, r.req); }},
    {"POST", "knowledge/ack", [](Request& r) { r._knowledge_ack(r.hub, r.req); }},
    {"POST", "knowledge/review", [](Request& r) { r._knowledge_review(r.hub, r.req); }},
    {"POST", "knowledge/ignore", [](Request& r) { r._knowledge_ignore(r.hub); }},
    {"POST", "ingest", [](Request& r) { r._ingest_post(r.hub, r.req); }},
    {"POST", "ingest/confirm", [](Request& r) { r._ingest_confirm(r.hub); }},

    // Planning
    {"GET", "discover", poll_discovery},
    {"POST", "discover", [](Request& r) { r._start_discovery(r.hub, r.req); }},
    {"POST", "plan/approve", [](Request& r) { r._approve_plan(r.hub, r.req); }},
    {"POST", "plan/discard", [](Request& r) { r._discard_plan(r.hub, r.req); }},
    {"POST", "addcards", [](Request& r) { r._start_addcards(r.hub, r.req); }},
    {"GET", "addcards/*", poll_addcards},
    {"POST", "intake", [](Request& r) { r._start_intake(r.hub, r.req); }},
    {"GET", "intake/*", poll_intake},
    {"GET", "breakdown", proposed_breakdown},
    {"POST", "breakdown", [](Request& r) { r._breakdown_post(r.hub, r.req); }},
    {"GET", "breakdown/*", poll_breakdown},
    {"POST", "breakdown/*/answer", answer_breakdown},
    {"GET", "scope/*", [](Request& r) { r._scope_get(r.hub, r.part); }},
    {"POST", "scope/*/check", [](Request& r) { r._scope_check(r.hub, r.part, r.req); }},

    // Releases
    {"GET", "release", [](Request& r) { r._release_get(r.hub); }},
    {"GET", "release/list", [](Request& r) { r._release_list(r.hub); }},
    {"GET", "release/search", [](Request& r) { r._release_search(r.hub, r.query); }},
    {"GET", "release/job/*", [](Request& r) { r._release_job(r.hub, r.part); }},
    {"POST", "release/scope", [](Request& r) { r._release_scope(r.hub, r.req); }},
    {"POST", "release/*/write", [](Request& r) { r._release_write(r.hub, r.part, r.req); }},
    {"POST", "release/*/publish", [](Request& r) { r._release_publish(r.hub, r.part, r.req); }},
    {"POST", "release/*/publish-guide", [](Request& r) { r._release_guide_publish(r.hub, r.part, r.req); }},
};

/// What stands in the place of "*", or ""; nothing when the path does not fit.
std::optional<std::string> match(std::string_view pattern, const std::vector<std::string>& segments) {
  const std::vector<std::string_view> wanted = split(pattern, "/");
  if (wanted.size() != segments.size()) return std::nullopt;
  std::string part;
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    if (wanted[i] == "*" ? segments[i].empty() : wanted[i] != segments[i]) return std::nullopt;
    if (wanted[i] == "*") part = segments[i];
  }
  return part;
}

const Route& find_in(std::span<const Route> routes, std::string_view path, Request& request) {
  std::vector<std::string> segments;
  for (const std::string_view segment : split(path, "/")) segments.push_back(percent_decode(segment));
  bool known = false;
  for (const Route& route : routes) {
    std::optional<std::string> part = match(route.pattern, segments);
    known = known || part;
    if (!part || route.method != request.method) continue;
    request.part = std::move(*part);
    return route;
  }
  throw known ? refusal(405, "method not allowed") : refusal(404, "unknown route");
}

}  // namespace

std::span<const Route> machine_routes() { return MACHINE_ROUTES; }

std::span<const Route> hub_routes() { return HUB_ROUTES; }

const Route& find_route(Request& request) {
  const std::string_view path = request.path;
  const std::size_t guid_end = path.find('/', HUB_PREFIX.size());
  if (!path.starts_with(HUB_PREFIX) || guid_end == path.npos) return find_in(MACHINE_ROUTES, path, request);

  const Route& route = find_in(HUB_ROUTES, path.substr(guid_end + 1), request);
  request.guid = percent_decode(path.substr(HUB_PREFIX.size(), guid_end - HUB_PREFIX.size()));
  const std::optional<fs::path> hub = listed_hub(request.guid);
  if (!hub) throw refusal(404, "unknown hub");
  request.hub = *hub;
  return route;
}

}  // namespace tarnvel::server
