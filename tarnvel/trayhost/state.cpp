/*
 * Gathers what the runner reports into the document for the status page and into the colour and
 * tip of the tray icon. Both start from org_rows, which joins the pairings with the reported
 * states, so page and icon follow the same rules. App::state adds the inventory, the audit summary
 * and the app's own history, while refresh_tray passes a look on to the tray when it has changed.
 * The inventory, the audit cache and the history are touched under mutex_, and refresh_mutex_
 * keeps refreshes of the tray apart.
 */
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>

#include "tarnvel/base/about.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/job_ledger.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/machine.h"
#include "tarnvel/trayhost/app.h"

namespace tarnvel::trayhost {

namespace {

// Words of a row that turn the icon amber, unless another row is updating. org_row itself produces
// the last two, for a runner that is not live and for one that has not said its state yet.
constexpr std::array AMBER_STATES = {"needs-repair", "needs-update", "needs-agent-update", "stopped",
                                     "starting"};
/// Taking the summary walks the whole ledger.
constexpr double AUDIT_MAX_AGE = 60;

/// By their account, or the host of their cloud.
std::map<std::string, Value> index_states(const List& states) {
  std::map<std::string, Value> index;
  for (const Value& state : states) {
    const std::string cloud = field_text(state.get("cloud"));
    index[field_text(state.get("org"), split(cloud, "://").back())] = state;
  }
  return index;
}

Map org_row(const Value& pairing, const Value& state, bool running, bool paused) {
  const bool live = truthy(state.get("live"));
  // The reported word counts only while both the runner and the app's supervision of it are
  // running, since a report outlives its writer. Pausing replaces nothing but idle, so a runner
  // still busy with a job keeps its word.
  std::string word = live && running ? field_text(state.get("state"), "starting") : "stopped";
  if (paused && word == "idle") word = "paused";
  const auto while_live = [&](std::string_view key) { return live ? state.get(key) : Value(); };

  Map row = pairing.map();
  // The document is handed out without any token being asked for.
  row.erase("token");
  row.merge({{"state", word},
             {"pid", while_live("pid")},
             {"at", state.get("at")},
             {"job", while_live("job")},
             {"last_error", field_text(state.get("last_error"))},
             {"engine", field_text(state.get("engine"))},
             {"update", truthy(state.get("update")) ? while_live("update") : Value()}});
  return row;
}

/// For a runner that serves no account.
Map fallback_row(const Value& state) {
  return {{"key", "runner"},
          {"cloud", field_text(state.get("cloud"))},
          {"org", ""},
          {"runner", field_text(state.get("runner"))},
          {"state", truthy(state.get("live")) ? state.get("state") : "stopped"},
          {"pid", state.get("pid")},
          {"at", state.get("at")},
          {"job", state.get("job")},
          {"last_error", field_text(state.get("last_error"))},
          {"engine", field_text(state.get("engine"))},
          {"added_at", ""}};
}

// Starts from the empty text, which is also the result for no records. Taking the greatest makes
// the pick independent of the order of the records.
std::string largest_text(const List& records, std::string_view key) {
  std::string largest;
  for (const Value& record : records) largest = std::max(largest, field_text(record.get(key)));
  return largest;
}

// 0 stands for no limit reported; a missing one is passed over before it is converted.
std::int64_t cloud_limit(const List& states) {
  std::int64_t largest = 0;
  for (const Value& state : states) {
    if (const Value& limit = state.get("cloud_limit"); truthy(limit))
      largest = std::max(largest, to_int(limit));
  }
  return largest;
}

Value first_update(const List& orgs) {
  const auto found = std::ranges::find_if(orgs, [](const Value& row) { return truthy(row.get("update")); });
  return found == orgs.end() ? Value() : found->get("update");
}

Value claude_of(const List& agents) {
  // The agents come from the inventory, which may be empty before the first probe, so the status
  // is then asked for directly.
  const auto found =
      std::ranges::find_if(agents, [](const Value& agent) { return agent.get("harness") == "claude-cli"; });
  return found == agents.end() ? runner::claude_status() : *found;
}

/// Null when there is none that reads.
Value read_inventory_cache() {
  // A file that cannot be read and one that cannot be parsed both end as null, from which
  // App::state takes an empty inventory and no time of probing.
  try {
    return json_parse(read_bytes(runner::_inventory_cache()));
  } catch (const Error&) {
    return {};
  }
}

List hub_rows() {
  List rows;
  for (const auto& [guid, hub] : runner::hub_names()) {
    if (!hub.is_map()) continue;
    rows.push_back(Map{
        {"guid", guid}, {"name", field_text(hub.get("name"))}, {"account", field_text(hub.get("account"))}});
  }
  // By account, then by name regardless of case; hubs equal in both keep the order in which they
  // were read.
  std::ranges::stable_sort(rows, {}, [](const Value& row) {
    return std::pair(row.get("account").text(), lower(row.get("name").text()));
  });
  return rows;
}

}  // namespace

List org_rows(const Value& report, bool running, bool paused) {
  // A copy that may be changed, because looking up a missing key with [] inserts a null.
  // References into a std::map survive such insertions, so own stays valid during the second
  // lookup.
  std::map<std::string, Value> states = index_states(report.get("states").list());
  List rows;
  for (const Value& pairing : report.get("pairings").list()) {
    const Value& own = states[field_text(pairing.get("key"))];
    // The pairing's key goes first, its account second. With neither found the state is null, and
    // org_row calls the runner stopped.
    rows.push_back(
        org_row(pairing, truthy(own) ? own : states[field_text(pairing.get("org"))], running, paused));
  }
  // Only without pairings, and for a state filed under the empty key, which has neither account
  // nor cloud.
  if (rows.empty() && running && truthy(states[""])) rows.push_back(fallback_row(states[""]));
  return rows;
}

Value App::state(std::string_view page) {
  const Value report = runner::status_report();
  const List& states = report.get("states").list();
  const List orgs = org_rows(report, running(), paused());

  const Value cache = read_inventory_cache();
  // The cache file was read before the lock, and the lock is given up before the slower calls;
  // _audit_summary takes mutex_ again. An inventory in memory goes before the one from the file.
  std::unique_lock lock(mutex_);
  const List inventory = inventory_.value_or(cache.get("inventory").list());
  lock.unlock();
  const List agents = runner::agents_status(inventory);

  Map audit = _audit_summary();
  // Added to the returned copy, so the cached summary keeps no note from an earlier report.
  audit.set("note", largest_text(states, "audit_note"));
  const PackageInfo& package = package_info();
  return Map{
      {"engine", ENGINE_VERSION},
      {"package", field_text(package.version, ENGINE_VERSION)},
      {"package_kind", package.kind},
      {"port", port_},
      {"last_report", history().last_report},
      {"limits",
       Map{{"summary_chars", or_null(runner::machine_summary_cap())}, {"cloud", cloud_limit(states)}}},
      {"audit", std::move(audit)},
      {"claude", claude_of(agents)},
      {"agents", agents},
      {"probing", probing_.load()},
      {"probed_at", field_text(cache.get("at"))},
      {"app", app_block(orgs, page)},
      {"orgs", orgs},
      {"harnesses", inventory},
      {"people", runner::people_rows()},
      {"job_proof", field_text(runner::machine_settings().get("job_proof"))},
      {"allow", runner::machine_allow().to_json()},
      {"job_types", List(std::begin(runner::JOB_TYPES), std::end(runner::JOB_TYPES))},
      {"hosts", runner::hosts_rows()},
      {"update_policy", runner::update_policy()},
      {"update", first_update(orgs)},
      {"allow_hubs", hub_rows()},
      {"logs",
       Map{{"runner", logon_service::log_file().string()}, {"supervisor", supervisor_log().string()}}},
  };
}

// Reads the report afresh and throws when that fails; refresh_tray catches it.
Look App::look() const {
  const List orgs = org_rows(runner::status_report(), running(), paused());
  return {color(orgs), tooltip(orgs)};
}

void App::refresh_tray() {
  const std::lock_guard lock(refresh_mutex_);
  try {
    const Look now = look();
    // exchange stores the new look and gives back the old one, so the tray hears of a look just
    // when it differs from the last. The lock keeps two threads from passing theirs on in the
    // wrong order.
    if (std::exchange(shown_, now) != now) tray_->set(now);
    // The status page gets no state without it, and looks for the reason among the notes.
    logon_service::log_dir();
    // After a success the same failure counts as new and is noted again.
    look_failure_.clear();
  } catch (const std::exception& error) {
    // A damaged file fails at every tick, and would fill the log.
    if (std::exchange(look_failure_, error.what()) != error.what())
      note("⚠ tray update failed: " + look_failure_);
  }
}

// Makes the next summary walk the ledger at once, instead of serving one that may be up to 60
// seconds old.
void App::forget_audit_summary() {
  const std::lock_guard lock(mutex_);
  audit_cache_.reset();
}

void App::remember_report(const std::string& id) {
  const std::lock_guard lock(mutex_);
  history_.last_report = Map{{"at", utc_seconds(wall_now())}, {"id8", first(id, 8)}};
}

// The first rule that fits wins: with one row updating and another stopped the icon is blue, and a
// running app without rows is green.
std::string App::color(const List& orgs) const {
  if (!running()) return "grey";
  if (paused() || history().crashes >= CRASH_AMBER) return "amber";
  const auto word = [](const Value& row) { return row.get("state").text(); };
  if (std::ranges::any_of(orgs, [&](const Value& row) { return word(row) == "updating"; })) return "blue";
  return std::ranges::any_of(orgs, [&](const Value& row) { return contains(AMBER_STATES, word(row)); })
             ? "amber"
             : "green";
}

std::string App::tooltip(const List& orgs) const {
  if (!running()) return fmt::format("Dovrask runner — stopped (engine {})", ENGINE_VERSION);
  if (paused()) return "Dovrask runner — paused";
  // One copy of the history, so that the number of crashes and the error belong to the same
  // moment. The order of the checks follows color(), which keeps the tip in line with the icon.
  if (const History past = history(); past.crashes >= CRASH_AMBER) {
    return fmt::format("Dovrask runner — restarting after {} crashes: {}", past.crashes,
                       first(past.last_error, 60));
  }
  return fmt::format("Dovrask runner — {} {} · engine {}", orgs.size(),
                     orgs.size() == 1 ? "company" : "companies", ENGINE_VERSION);
}

Map App::_audit_summary() {
  const double now = mono_now();
  {
    const std::lock_guard lock(mutex_);
    if (audit_cache_ && now - audit_cache_->first <= AUDIT_MAX_AGE) return audit_cache_->second;
  }
  // Walks the ledger without the lock, so others need not wait for it. The age counts from before
  // the walk: one that takes 5 seconds is served for 55 more.
  Map summary = job_ledger::summary(runner::_audit_root()).map();
  const std::lock_guard lock(mutex_);
  audit_cache_ = {now, summary};
  return summary;
}

Map App::app_block(const List& orgs, std::string_view page) {
  const History past = history();
  const bool replaced = windows_.is_replaced(page);
  // A pending query is handed out once. Taking it removes it, so a caller that names no page, or a
  // page that another has replaced, merely looks at it and leaves it for the page that is to show
  // it.
  const std::string waiting =
      page.empty() || replaced ? windows_.pending_query() : windows_.take_pending_query();
  Map app = {{"running", running()},
             {"paused", paused()},
             {"since", past.since},
             {"pid", own_pid()},
             {"restarts", past.restarts},
             {"crashes", past.crashes},
             {"last_error", past.last_error.empty() ? largest_text(orgs, "last_error") : past.last_error},
             {"last_update", past.last_update},
             {"color", color(orgs)},
             {"tray", tray_->kind()},
             {"closing", closing_ || replaced},
             {"show_connect", !waiting.empty()},
             {"query", waiting}};
  if (replaced) app.set("replaced", true);
  return app;
}

}  // namespace tarnvel::trayhost
