/*
 * Lists, previews, edits, writes and publishes the releases of a hub. Most handlers hand their
 * work to `answer`, which loads the configuration, runs the work and turns a thrown `ReleaseError`
 * into a refusal, so the functions below simply throw at the first fault. Edits and the
 * preparation of a draft hold the hub's configuration lock from load to save. Writing has two
 * stages: `release_write_prepare` sees to the release and its draft card, then `start_writer`
 * starts a background job, whose record `_release_job` reads for the page's polls.
 */
#include "tarnvel/web/api/web_release.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "tarnvel/base/text.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/core/release.h"
#include "tarnvel/core/shipped.h"
#include "tarnvel/web/api/web_jobs.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::web_release {
namespace {

using release::Release;
using release::ReleaseError;

constexpr std::string_view NO_AGENT =
    "no agent available on this machine — the writer needs a local agent or a connected runner";

/// A refusal for what stands in one field of the request.
class FieldError : public ReleaseError {
 public:
  FieldError(std::string_view field, const std::string& text) : ReleaseError(text), field_(field) {}
  const std::string& field() const noexcept { return field_; }

 private:
  std::string field_;
};

// Throws the same message again as a `FieldError`, so that the refusal names the field `tag`.
// Callers that use `release::valid_tag` directly refuse without a field.
std::string checked_tag(std::string_view tag) {
  try {
    return release::valid_tag(tag);
  } catch (const ReleaseError& error) {
    throw FieldError("tag", error.message());
  }
}

/// A text that is written for a release: how the page offers it, and who keeps its draft.
struct Output {
  std::string_view id, label, note;
  // Goes into the refusal when the draft is already there: "the guide draft exists — open it (…)".
  std::string_view draft_name;
  // Each pointer takes its type from the note's function, so the guide's functions need the very
  // same signatures to stand in the table.
  decltype(release::note_card)* card;
  decltype(release::draft)* draft;
  decltype(release::renew)* renew;
  decltype(release::revise_note)* revise;
  decltype(release::note_key)* key;
};
constexpr Output NOTE = {release::OUTPUTS[0],
                         "📣 Release note",
                         "what changed, per Story — one line each, in the hub language",
                         "draft",
                         release::note_card,
                         release::draft,
                         release::renew,
                         release::revise_note,
                         release::note_key};
constexpr Output GUIDE = {
    guide::GUIDE_TYPE, "📘 User guide",      "how the new features work — for the people who use them",
    "guide draft",     guide::guide_card,   guide::draft,
    guide::renew,      guide::revise_guide, guide::guide_key};

/// What a request says about the cards of a new release, without its deploy date.
release::Scope scope_of(const Map& req, const std::string& actor) {
  // The order decides which fault is reported: with both dates wrong, the refusal is about
  // `since`. The deploy date is left to `create_release`, so a preview does not look at it.
  release::Scope scope;
  scope.since = _d(req.get("since"), "since");
  scope.until = _d(req.get("until"), "until");
  scope.lanes = shipped::lanes_of(field_text(req.get("lane"), "all"));
  for (const Value& key : req.get("keys").list()) scope.keys.push_back(text_form(key));
  scope.title = field_text(req.get("title"));
  scope.actor = actor;
  return scope;
}

/// True when the release is to be saved.
bool apply_edits(const Config& cfg, Release& release, const Map& req, const std::string& actor) {
  // `|=` does not short-circuit: each key is still handed to the release after an earlier one has
  // set `changed`. Writing it with `||` would skip the later keys.
  bool changed = false;
  for (const Value& key : req.get("include").list()) changed |= release.include_key(text_form(key));
  changed |= release::exclude_entries(release, req.get("exclude"), actor);
  for (const Value& key : req.get("add").list()) changed |= release.add_key(text_form(key));
  for (const auto& [key, kind] : req.get("kind").map()) {
    release.decide(key, actor, {.kind = text_form(kind)}, cfg);
    changed = true;
  }
  for (const auto& [key, flag] : req.get("user_facing").map()) {
    release.decide(key, actor, {.user_facing = text_form(flag)}, cfg);
    changed = true;
  }
  // Null or a missing field leaves the date alone, while an empty text clears it, because `_d`
  // then gives nothing.
  if (!req.get("deploy_date").is_null()) {
    release.deploy_date = _d(req.get("deploy_date"), "deploy_date");
    changed = true;
  }
  // An emptied title falls back to the tag, so release v1 is then titled "v1".
  if (!req.get("title").is_null()) {
    release.title = field_text(req.get("title"), release.tag);
    changed = true;
  }
  return changed;
}

Map edit_scope(const Config& cfg, const std::string& tag, const Map& req, const std::string& actor) {
  // Held from load to save. Without it, two edits could load the same state and the later save
  // would drop what the earlier one added.
  std::unique_lock lock(config::config_lock(cfg.root));
  Release release = Release::load(cfg, tag);
  if (release.status == "published")
    throw ReleaseError("release " + tag + " is published — its scope is frozen");
  bool changed = apply_edits(cfg, release, req, actor);
  // A card of the scope may be named so that publishing keeps it.
  if (changed || truthy(req.get("add"))) changed |= release.save(cfg);
  // The reply is built from the local copy, so other edits need not wait for it. When something
  // above throws, the lock's destructor lets go instead.
  lock.unlock();

  Map reply = {{"ok", true}};
  reply.merge(release::scope_json(cfg, release));
  reply.set("saved", changed);
  return reply;
}

// Takes no lock itself; `release_write_prepare` calls it with the hub's lock held. All dates are
// read before `new_release`, so a bad one leaves nothing behind, and the exclusions are in place
// before the first save.
Release create_release(const Config& cfg, const std::string& tag, const Map& req, const std::string& actor) {
  release::Scope scope = scope_of(req, actor);
  scope.deploy_date = _d(req.get("deploy_date"), "deploy_date");
  Release release = release::new_release(cfg, tag, scope);
  release::exclude_entries(release, req.get("exclude"), actor);
  release.save(cfg);
  return release;
}

/// Answers with what `work` gives for the hub's configuration. A refusal is a conflict when its text holds
/// one of the words.
void answer(server::HandlerHost& host, const fs::path& hub, const std::function<Map(const Config&)>& work,
            std::initializer_list<std::string_view> conflicts = {}) {
  // The configuration is loaded inside the `try`, so a `ReleaseError` from there is answered as
  // well. Other exceptions pass through to the caller.
  try {
    host._json(work(config::load_config(hub)));
  } catch (const ReleaseError& error) {
    const auto is_said = [&](std::string_view word) {
      return error.message().find(word) != std::string::npos;
    };
    // Null for a plain `ReleaseError`, and the refusal then carries no field.
    const auto* wrong = dynamic_cast<const FieldError*>(&error);
    // The status hangs on the wording: "release v1 is published — its scope is frozen" gives 409
    // where "published" is among the words, and 400 where none were passed. Rewording a message
    // can therefore change the status.
    host._refuse(std::ranges::any_of(conflicts, is_said) ? 409 : 400, error.what(),
                 wrong ? Map{{"field", wrong->field()}} : Map());
  }
}

// Takes either publishing function, since both share one signature, and has it both push and
// rebuild the pages.
void publish(server::HandlerHost& host, const fs::path& hub, const std::string& tag, const Map& req,
             decltype(release_publish_rows)* publish_rows) {
  answer(host, hub,
         [&](const Config& cfg) { return publish_rows(cfg, tag, req, server::actor_of(req), true, true); });
}

Map with_new_pages(const Config& cfg, Map published) {
  if (truthy(published.get("published"))) jobs::_rebuild_async(cfg.root);
  return published;
}

/// The id of the job that writes the prepared draft.
std::string start_writer(const fs::path& hub, const std::string& agent, const Map& prepared,
                         const jobs::CommunicateJob& job) {
  // The record is stored before the job starts, so a poll with the returned id finds it from the
  // first moment. Its `key` holds the draft's key, which `_release_job` shows as long as the
  // record has no `note`.
  const std::string id = jobs::new_job_id(), tag = prepared.get("tag").text();
  const auto record = jobs::_breakdown_jobs.store(id, {{"hub", hub.string()},
                                                       {"status", "running"},
                                                       {"lines", List()},
                                                       {"key", prepared.get("note")},
                                                       {"tag", tag},
                                                       {"kind", "communicate"},
                                                       {"output", job.output}});
  // Captures by copy because the job may still run when this function has returned and the
  // arguments behind its references are gone.
  jobs::start_job(*record, [=] { jobs::_run_communicate_job(id, hub, agent, tag, job); });
  return id;
}

}  // namespace

// Null, blank text and `false` count as empty. Anything else must parse: "soon" for `since` throws
// "since must be a YYYY-MM-DD date (got 'soon')", with the flag also given as the field.
std::optional<Date> _d(const Value& raw, std::string_view flag) {
  const std::string text = trimmed_text(raw);
  if (text.empty()) return std::nullopt;
  if (const std::optional<Date> date = parse_date(text)) return date;
  throw FieldError(flag, std::string(flag) + " must be a YYYY-MM-DD date (got " + literal(text) + ")");
}

Map release_index(const Config& cfg) {
  List releases, outputs;
  for (const Release& release : release::list_releases(cfg)) {
    releases.push_back(release.to_dict().get("release"));
    // Added to the release's own fields; it counts the keys that are included, not those that were
    // excluded.
    releases.back()["count"] = release.included_keys().size();
  }
  for (const Output& output : {NOTE, GUIDE}) {
    outputs.push_back(
        Map{{"id", output.id}, {"label", output.label}, {"enabled", true}, {"note", output.note}});
  }
  return {{"ok", true},
          {"releases", releases},
          {"period", release::default_period(cfg).to_json()},
          {"language", field_text(cfg.language, "en")},
          {"outputs", outputs}};
}

Map release_scope_preview(const Config& cfg, const Map& req, const std::string& actor) {
  // A blank tag such as " " counts as none and gives a preview, which saves nothing.
  if (const std::string tag = trimmed_text(req.get("tag")); !tag.empty())
    return edit_scope(cfg, tag, req, actor);
  Map reply = {{"ok", true}, {"preview", true}};
  reply.merge(
      release::scope_json(cfg, release::preview_release(cfg, scope_of(req, actor), req.get("exclude"))));
  return reply;
}

// Works under one lock from the check for the release to the finished draft, so two requests at
// once cannot both find the draft missing and make it. Anything but the guide's id is taken for
// the release note; `_release_write` turns unknown outputs away beforehand.
Map release_write_prepare(const Config& cfg, std::string_view given_tag, const Map& req,
                          const std::string& actor, std::string_view output_id) {
  // Checked before the tag becomes part of a path.
  const std::string tag = checked_tag(given_tag);
  const bool is_guide = output_id == GUIDE.id;
  const Output& output = is_guide ? GUIDE : NOTE;

  const std::lock_guard lock(config::config_lock(cfg.root));
  const bool created = !tarnvel::exists(release::release_path(cfg, tag));
  const Release release = created ? create_release(cfg, tag, req, actor) : Release::load(cfg, tag);
  // A published release closes its note, but its guide may still be written.
  if (!is_guide && release.status == "published") {
    throw ReleaseError("release " + tag + " is published — start a new tag");
  }
  std::optional<cards::CardRecord> card = output.card(cfg, tag);
  if (!card || card->bucket == "todo") {
    card ? output.renew(cfg, release, actor) : output.draft(cfg, release, actor, false);
    // Read again, since the draft was just made or renewed.
    card = output.card(cfg, tag);
  } else if (card->bucket != "revise") {
    throw ReleaseError("the " + std::string(output.draft_name) + " exists — open it (" + card->key + " is " +
                       field_text(card->status, card->bucket) + ")");
  }
  Map prepared = {{"tag", tag},
                  {"note", card ? card->key : output.key(tag)},
                  {"created", created},
                  {"revise", output.revise(cfg, tag)}};
  if (is_guide) prepared.set("output", GUIDE.id);
  return prepared;
}

Map release_list(const Config& cfg, const std::optional<List>& share) {
  std::map<std::string, Value> live;  // by path
  for (const Value& entry : share.value_or(List())) {
    // Revoked shares are left out. Of several live ones with the same path, the last in the list
    // wins.
    if (!truthy(entry.get("revoked_at"))) live[field_text(entry.get("path"))] = entry;
  }
  List rows = release::list_with_state(cfg);
  for (Value& row : rows) {
    const auto entry = live.find(row.get("path").text());
    const bool shared = entry != live.end();
    row["shared"] = shared;
    // The count may come as text: "12" becomes 12, and a missing one becomes 0.
    row["views"] = shared && truthy(entry->second.get("views")) ? to_int(entry->second.get("views")) : 0;
    row["share_id"] = shared ? entry->second.get("id") : "";
  }
  // `hosted` tells whether a list of shares was given at all; an empty list still makes it true.
  return {{"ok", true}, {"rows", rows}, {"count", rows.size()}, {"hosted", share.has_value()}};
}

Map release_publish_rows(const Config& cfg, std::string_view tag, const Map& req, const std::string& actor,
                         bool push, bool build) {
  // The date is read before the call, so a bad one is refused with nothing published.
  Map result = release::publish_rows(cfg, tag, {actor, push, _d(req.get("deploy_date"), "deploy_date")});
  return build ? with_new_pages(cfg, std::move(result)) : result;
}

// Leaves the request unnamed: a `deploy_date` in it is neither used nor checked.
Map release_guide_publish_rows(const Config& cfg, std::string_view tag, const Map&, const std::string& actor,
                               bool push, bool build) {
  Map result = guide::publish_rows(cfg, release::valid_tag(tag), {actor, push});
  return build ? with_new_pages(cfg, std::move(result)) : result;
}

void ReleaseAPI::_release_list(const fs::path& hub) {
  answer(*this, hub, [](const Config& cfg) { return release_list(cfg); });
}

void ReleaseAPI::_release_search(const fs::path& hub, const server::Query& query) {
  const std::string q = server::query_value(query, "q");
  answer(*this, hub, [&](const Config& cfg) {
    const List hits = release::search_releases(cfg, q);
    return Map{{"ok", true}, {"q", q}, {"hits", hits}, {"count", hits.size()}};
  });
}

void ReleaseAPI::_release_publish(const fs::path& hub, const std::string& tag, const Map& req) {
  publish(*this, hub, tag, req, release_publish_rows);
}

void ReleaseAPI::_release_guide_publish(const fs::path& hub, const std::string& tag, const Map& req) {
  publish(*this, hub, tag, req, release_guide_publish_rows);
}

void ReleaseAPI::_release_get(const fs::path& hub) { answer(*this, hub, release_index); }

void ReleaseAPI::_release_scope(const fs::path& hub, const Map& req) {
  // A request without an actor acts as "board" here and in `_release_write`; publishing takes its
  // actor from `server::actor_of` instead.
  const std::string actor = trimmed_text(req.get("actor"), "board");
  answer(*this, hub, [&](const Config& cfg) { return release_scope_preview(cfg, req, actor); },
         {"published"});
}

// Checks the output, the engine and the agent before `release_write_prepare` runs, so a request
// that cannot be carried out leaves no release or draft behind.
void ReleaseAPI::_release_write(const fs::path& hub, const std::string& tag, const Map& req) {
  const std::string actor = trimmed_text(req.get("actor"), "board");
  // A missing output means the release note, but a blank one is trimmed to nothing and refused as
  // unknown.
  const std::string output(trim(field_text(req.get("output"), NOTE.id)));
  if (!contains(release::OUTPUTS, output)) {
    const std::vector<std::string> offered(release::OUTPUTS.begin(), release::OUTPUTS.end());
    return _refuse(400, "unknown output '" + output + "' — one of: " + join(offered, ", "),
                   {{"field", "output"}});
  }
  const auto choice = web_jobs::choose_run(*this, web_jobs::engine_field(req), req);
  // The refusal has already been sent by `choose_run`, which is given this handler for that.
  if (!choice) return;
  const std::string agent = server::_find_claude();
  if (agent.empty()) return _refuse(409, NO_AGENT);

  // May capture by reference, because `answer` calls it before it returns.
  const auto start = [&](const Config& cfg) {
    const Map prepared = release_write_prepare(cfg, tag, req, actor, output);
    const std::string runtime = harness::runtime_for_engine(field_text(choice->engine, "claude"));
    const std::string id = start_writer(hub, agent, prepared, {runtime, actor, output, choice->effort});
    Map reply = {{"ok", true}, {"job", id}, {"mode", "live"}};
    reply.merge(prepared);
    return reply;
  };
  answer(*this, hub, start, {"exists", "published"});
}

void ReleaseAPI::_release_job(const fs::path& hub, const std::string& job_id) {
  // Looked up together with the hub: the id of a job that belongs to another hub is unknown here.
  const std::optional<Map> job = jobs::job_view(jobs::_breakdown_jobs, job_id, hub);
  if (!job) return _json(Map{{"error", "unknown job"}}, 404);
  _json(Map{{"status", job->get("status")},
            {"lines", job->get("lines").list()},
            {"note", field_text(job->get("note"), job->get("key").text())},
            {"tag", job->get("tag").text()},
            {"error", job->get("error").text()}});
}

}  // namespace tarnvel::web_release
