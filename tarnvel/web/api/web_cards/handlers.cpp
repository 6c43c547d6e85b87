/*
 * Connects the HTTP handlers for cards to the code that reads and writes them. Reads load the
 * configuration, find the card by key and send the chosen payload. Writes do the same under the
 * hub's configuration lock, turn a refusal into a reply and may then start a check of a changed
 * scope. A board rebuild is requested after a successful write.
 */
#include <mutex>

#include "tarnvel/base/console.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/doctor.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/web/api/web_cards.h"
#include "tarnvel/web/api/web_jobs.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::web_cards {
namespace {

using Writer = decltype(mutate_card)*;

/// A card whose front matter nobody has chosen is no card for its readers.
void refuse_unchosen(const fs::path& hub, const std::string& key) {
  // The key is matched against the file name regardless of case: "K-1" finds a path that ends in
  // "/k-1.md".
  for (const merges::UnchosenFile& file : merges::unchosen_files(hub)) {
    if (lower(file.path).ends_with("/" + lower(key) + ".md")) merges::require_chosen(hub / file.path);
  }
}

/// The writer's reply or its refusal.
server::Reply write_card(Writer writer, const fs::path& hub, const std::string& key, const Map& req) {
  Map out;
  try {
    // Held from loading the configuration until the writer lets go, so the card cannot change
    // between lookup and write by others who take this lock. The writer may call the release
    // callback once at most, since unlocking an unowned lock throws. If it does not call it,
    // leaving the block unlocks.
    std::unique_lock lock(config::config_lock(hub));
    const Config cfg = config::load_config(hub);
    const std::optional<CardRecord> card = nodes::first_with_key(cfg, key);
    // Comes before the 404 so that a card with an unresolved merge is not reported as unknown.
    if (!card) refuse_unchosen(hub, key);
    if (!card) return {404, refusal_payload("unknown card " + key)};
    out = writer(cfg, *card, req, server::actor_of(req), server::SURFACE, [&] { lock.unlock(); });
  } catch (const CardMutationError& error) {
    return {error.status(), error.payload()};
  }
  // Runs after the lock's scope has ended, so starting the job does not hold up other writers.
  _scope_trigger(hub, key, out);
  return {200, std::move(out)};
}

void show_card(server::HandlerHost& host, const fs::path& hub, const std::string& key,
               decltype(card_detail_payload)* payload) {
  const Config cfg = config::load_config(hub);
  const std::optional<CardRecord> card = nodes::first_with_key(cfg, key);
  if (!card) refuse_unchosen(hub, key);
  if (!card) return host._json(Map{{"error", "unknown card " + key}}, 404);
  host._json(payload(cfg, *card));
}

}  // namespace

void CardsAPI::_integration(const fs::path& hub) {
  const Config cfg = config::load_config(hub);
  std::string prompt = doctor::diagnose(cfg).next_prompt;
  // Used when the diagnosis has no next step to suggest.
  if (prompt.empty()) prompt = "Run /progress-" + cfg.project_id + " and continue from the briefing.";
  _json(Map{{"workdir", jobs::workdir(hub).string()},
            {"prompt", prompt},
            {"claudeFound", !server::_find_claude().empty()},
            {"installHint", server::CLAUDE_INSTALL_HINT}});
}

void CardsAPI::_card_detail(const fs::path& hub, const std::string& key) {
  show_card(*this, hub, key, card_detail_payload);
}

void CardsAPI::_card_panel(const fs::path& hub, const std::string& key) {
  show_card(*this, hub, key, card_panel_payload);
}

void CardsAPI::_mutate_card(const fs::path& hub, const std::string& key, const Map& req) {
  server::Reply reply = write_card(mutate_card, hub, key, req);
  if (reply.status == 200) jobs::_rebuild_async(hub);
  _json(std::move(reply.payload), reply.status);
}

void CardsAPI::_edit_sections(const fs::path& hub, const std::string& key, const Map& req) {
  server::Reply reply = write_card(edit_card_sections, hub, key, req);
  // Goes by what was applied rather than by the status, because saving an unchanged section
  // succeeds without touching the file.
  if (truthy(reply.payload.get("applied"))) jobs::_rebuild_async(hub);
  _json(std::move(reply.payload), reply.status);
}

void _scope_trigger(const fs::path& hub, const std::string& key, Map& out) {
  const Value& scope = out.get("scope");
  // Other tiers, unflagged judgements and replies without a scope start no job.
  if (scope.get("tier") != "material" || !truthy(scope.get("flagged"))) return;
  // The edit is already on disk, so a failure to start the verdict is logged and the reply goes
  // out without the job keys.
  try {
    const Map started = web_jobs::start_scope_check(hub, key, field_text(scope.get("record")), "agent");
    out.set("verdict_job", started.get("job"));
    out.set("verdict_mode", started.get("mode"));
  } catch (const std::exception& error) {
    swallowed("scope verdict could not start on " + key, error);
  }
}

}  // namespace tarnvel::web_cards
