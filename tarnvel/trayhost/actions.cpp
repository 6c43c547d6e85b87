/*
 * Carries out the window's commands on accounts, updates and settings. A command reads its fields
 * from the request's body, then either runs the engine as a child process through _cli or calls
 * the runner functions in this process. What was done goes to the app's log through note. Where
 * the reply carries the app's state, with_state adds it last, so make changes before that call. A
 * command waits for its work to end, which for an update can take up to 900 seconds.
 */
#include "tarnvel/trayhost/actions.h"

#include <fmt/format.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/machine.h"
#include "tarnvel/trayhost/app.h"

namespace tarnvel::trayhost {

namespace {

using Texts = std::vector<std::string>;

constexpr int ACCOUNT_SECONDS = 120, UPDATE_SECONDS = 900, LISTING_SECONDS = 30;

// Code 1 also stands for a program that did not start or ran out of time; output then holds the
// reason.
struct Outcome {
  int code = 0;
  std::string output;

  bool ok() const { return code == 0; }
};

// Waits for the engine to end. The words {"remove", key} become: program -m tarnvel runner remove
// key.
Outcome _cli(const App& app, const Texts& words, int seconds) {
  Texts argv = {app.program(), "-m", "tarnvel", "runner"};
  argv.insert(argv.end(), words.begin(), words.end());
  const RunResult result = run(argv, {.timeout = double(seconds)});
  if (result.state == RunResult::State::NOT_STARTED) return {1, result.error};
  if (!result.ran()) return {1, fmt::format("timed out after {} s", seconds)};
  return {result.code, result.text()};
}

Map refused(const std::string& detail) { return {{"ok", false}, {"detail", detail}}; }

std::string selector_of(const Map& body) {
  return std::string(trim(field_text(body.get("org"), field_text(body.get("key")))));
}

Map no_such_pairing(const Map& body) { return refused("no pairing matches " + literal(selector_of(body))); }

// Runs after a failure too, with ✘ in place of the mark. rescan comes first, so that the tray and
// the reply are built on what it found.
Map after_account_change(App& app, const Outcome& outcome, const std::string& mark, const std::string& what) {
  app.rescan();
  app.note((outcome.ok() ? mark : "✘") + " " + what);
  app.refresh_tray();
  return with_state(app, {{"ok", outcome.ok()}, {"out", last(outcome.output, 1200)}});
}

// Logs the last line of the output, cut to the given length, or the exit code where there is no
// line: "fetching\ndone" gives "done", and blank output with code 0 gives "0".
Map after_update(App& app, const Outcome& outcome, std::string_view title, std::size_t most) {
  const std::vector<std::string_view> lines = lines_unicode(trim(outcome.output));
  app.note(fmt::format("⬆ {} — {}", title,
                       lines.empty() ? std::to_string(outcome.code) : first(lines.back(), most)));
  return with_state(app, {{"ok", outcome.ok()}, {"out", last(outcome.output, 800)}});
}

Texts texts_of(const Value& list) {
  Texts texts;
  for (const Value& item : list.list()) texts.push_back(text_form(item));
  return texts;
}

// A star anywhere wins: {"a", "*"} gives "all", {"a", "b"} gives "2", and an empty list gives "0".
std::string how_many(const Texts& allowed) {
  return contains(allowed, "*") ? "all" : std::to_string(allowed.size());
}

}  // namespace

Map with_state(App& app, Map fields) {
  fields.set("state", app.state());
  return fields;
}

Map connect(App& app, const Map& body) {
  const std::string cloud = trimmed_text(body.get("cloud")), code = trimmed_text(body.get("code"));
  if (cloud.empty() || code.empty()) return refused("a cloud URL and a pairing code are needed");

  Texts words = {"connect", "--cloud", cloud, "--code", code};
  if (truthy(body.get("name"))) words.insert(words.end(), {"--name", text_form(body.get("name"))});
  if (truthy(body.get("serve_org"))) words.push_back("--serve-org");
  // The engine refuses an address that holds a login; the log must not keep that either.
  const std::string shown = cloud.substr(cloud.rfind('@') + 1);
  return after_account_change(app, _cli(app, words, ACCOUNT_SECONDS), "✔", "Add an account — " + shown);
}

// Connects again to the stored cloud under the stored name. The body gives just the new code, and
// connect refuses when that is empty.
Map repair(App& app, const Map& body) {
  const std::optional<runner::Pairing> pairing = runner::find_pairing(selector_of(body));
  if (!pairing) return no_such_pairing(body);
  return connect(app, {{"cloud", pairing->cloud}, {"code", body.get("code")}, {"name", pairing->name}});
}

Map remove(App& app, const Map& body) {
  const std::optional<runner::Pairing> pairing = runner::find_pairing(selector_of(body));
  if (!pairing) return no_such_pairing(body);
  return after_account_change(app, _cli(app, {"remove", pairing->key}, ACCOUNT_SECONDS), "✕",
                              fmt::format("Remove — {} ({})", pairing->label(), pairing->cloud));
}

Map update(App& app, const Map&) {
  return after_update(app, _cli(app, {"update"}, UPDATE_SECONDS), "Update now", 120);
}

Map update_agent(App& app, const Map&) {
  const Outcome outcome = _cli(app, {"update-agent"}, UPDATE_SECONDS);
  // Must come before after_update, which builds the reply's state. It is done after a failure too,
  // as the command may have got part of the way.
  app.forget_inventory();
  return after_update(app, outcome, "Update Claude Code", 160);
}

// Leaves the job's id in a flag file. An ok reply means that the flag was written, not that the
// job has ended; an empty id is logged as the running job.
Map kill_job(App& app, const Map& body) {
  const std::string job = field_text(body.get("job"));
  try {
    write_text(runner::_kill_flag(), job);
  } catch (const OsError& error) {
    return with_state(app, refused("could not write the kill flag: " + error.message()));
  }
  app.note(fmt::format("🛑 Quit — job {} asked to stop from the window",
                       job.empty() ? "(the running one)" : first(job, 8)));
  return with_state(app, {{"ok", true}});
}

Map people(App& app, const Map& body) {
  const std::string action = field_text(body.get("action")), id = field_text(body.get("user_id")),
                    key = field_text(body.get("key"));
  // Checked first, because below this anything but accept is taken as forget.
  if (action != "accept" && action != "forget")
    return with_state(app, refused("unknown people action " + literal(action)));

  const bool accepting = action == "accept";
  const bool known = accepting ? runner::accept_person(id, key) : runner::forget_person(id, key);
  if (!known) return with_state(app, refused("no such person on this machine"));
  app.note(fmt::format("🔑 {} the signing keys of {}", accepting ? "accepted" : "forgot", first(id, 8)));
  return with_state(app, {{"ok", true}, {"detail", ""}});
}

Map set_update_policy(App& app, const Map& body) {
  try {
    // A refused policy throws while this text is being put together, so nothing is logged then.
    app.note("⬆ Updates: " + runner::set_update_policy(field_text(body.get("policy"))) +
             " (this machine's policy)");
  } catch (const ValueError& error) {
    return with_state(app, refused(error.message()));
  }
  app.refresh_tray();
  return with_state(app, {{"ok", true}});
}

Map set_host(App& app, const Map& body) {
  const std::string host = field_text(body.get("host"), "bitbucket");
  // Comes before email and token are read, so signing out needs neither.
  if (truthy(body.get("forget"))) {
    runner::forget_host(host);
    app.note("🪣 signed out of " + host);
    return with_state(app, {{"ok", true}, {"detail", "this machine is signed out of " + host}});
  }
  const auto [ok, detail] =
      runner::set_host(host, field_text(body.get("email")), field_text(body.get("token")));
  if (ok) app.note("🪣 " + detail);
  return with_state(app, {{"ok", ok}, {"detail", detail}});
}

Map set_allow(App& app, const Map& body) {
  const Value &hubs = body.get("hubs"), &types = body.get("types");
  // An empty list passes and is handed on; a value that is no list is refused before anything
  // changes.
  if (!hubs.is_list() || !types.is_list()) return with_state(app, refused("hubs and types must be lists"));

  const runner::Allow allow = runner::set_allow(texts_of(hubs), texts_of(types));
  app.note("🛡 Accepts saved — projects: " + how_many(allow.hubs) +
           " · kinds of work: " + how_many(allow.types));
  return with_state(app, {{"ok", true}});
}

Map set_limits(App& app, const Map& body) {
  std::optional<std::int64_t> cap;
  try {
    // Null or "" leaves the cap empty, which is reported as "none".
    if (const Value& wish = body.get("summary_chars"); !wish.is_null() && wish != "") cap = to_int(wish);
  } catch (const ValueError&) {
    return with_state(app, refused("the cap is a whole number of characters"));
  }
  try {
    // This has a try of its own because the runner's message goes into the reply here, while a
    // failed conversion gets the fixed text above.
    cap = runner::set_summary_cap(cap);
  } catch (const ValueError& error) {
    return with_state(app, refused(error.message()));
  }
  const std::string said = cap ? grouped(*cap) + " characters" : "none";
  app.note("✂ outbound cap saved — " + said);
  return with_state(app, {{"ok", true}, {"out", "outbound cap: " + said}});
}

// One failing cloud does not stop the others. With lists of 4 and 3 projects and one HTTP 500, ok
// is false, detail names the failed account, and out says "7 project(s) listed".
Map allow_hubs(App& app, const Map&) {
  std::size_t count = 0;
  Texts errors;
  for (const runner::Pairing& pairing : runner::read_pairings()) {
    runner::CloudReply reply;
    try {
      reply = runner::_http("GET", pairing.cloud + "/api/runner/hubs", pairing.token, LISTING_SECONDS);
    } catch (const OsError& error) {
      errors.push_back(pairing.label() + ": " + error.message());
      continue;
    }
    if (reply.status != 200) {
      errors.push_back(fmt::format("{}: HTTP {}", pairing.label(), reply.status));
      continue;
    }
    runner::remember_hub_names(reply.body,
                               field_text(pairing.company, field_text(reply.body.get("tenant_name"))));
    count += reply.body.get("hubs").list().size();
  }
  return with_state(app, {{"ok", errors.empty()},
                          {"detail", join(errors, "; ")},
                          {"out", fmt::format("{} project(s) listed", count)}});
}

// ok is true once one cloud has accepted: with one accepted and one refused, detail stays empty
// and out holds both lines. When none accepts, detail is the last line.
Map report(App& app, const Map& body) {
  Texts lines;
  bool sent = false;
  for (const runner::Pairing& pairing : runner::read_pairings()) {
    const auto [accepted, line, id] =
        runner::send_report(pairing, runner::build_report(pairing, field_text(body.get("reason"))));
    lines.push_back(line);
    app.note(line);
    if (accepted) app.remember_report(id);
    sent = sent || accepted;
  }
  // Also makes lines.back() below valid when there is no pairing.
  if (lines.empty()) lines.push_back("✘ no account is paired on this machine — nothing to send");
  return with_state(app, {{"ok", sent}, {"out", join(lines, "\n")}, {"detail", sent ? "" : lines.back()}});
}

}  // namespace tarnvel::trayhost
