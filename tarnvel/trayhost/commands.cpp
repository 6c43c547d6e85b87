#include <fmt/format.h>

#include "tarnvel/base/files.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/machine.h"
#include "tarnvel/trayhost/actions.h"
#include "tarnvel/trayhost/app.h"
#include "tarnvel/trayhost/browser.h"

namespace tarnvel::trayhost {

namespace {

constexpr std::string_view BOARD_PREFIX = "board:", POLICY_PREFIX = "update-policy:";

Map done(App& app) { return with_state(app, {{"ok", true}}); }

Map shown(App& app, const std::string& how) { return with_state(app, {{"ok", true}, {"how", how}}); }

/// A command that is one call of the app.
template <void (App::*step)()>
Map simply(App& app, const Map&) {
  (app.*step)();
  return done(app);
}

Map pause(App& app, const Map&) {
  const std::string failure = app.pause();
  return failure.empty() ? done(app) : with_state(app, {{"ok", false}, {"detail", failure}});
}

Map show_status(App& app, const Map& body) {
  return shown(app, app.windows().show_window(field_text(body.get("query"))));
}

Map show_app(App& app, const Map&) { return shown(app, app.windows().open_app()); }

Map show_board(App& app, std::string_view position) {
  const std::vector<runner::Pairing> pairings = runner::read_pairings();
  if (const runner::Pairing* pairing = runner::pairing_at(pairings, position))
    app.windows().open_board(pairing->cloud);
  return done(app);
}

Map show_log(App& app, const Map&) {
  const fs::path log = logon_service::log_file();
  // Without an account no runner has begun it, and nothing would open.
  if (!is_file(log)) runner::log_line("app", "· no runner has written here yet");
  open_on_desktop(log);
  return done(app);
}

Map show_audit(App& app, const Map&) {
  const fs::path folder = runner::_audit_root();
  make_folders(folder);
  app.forget_audit_summary();
  open_on_desktop(folder);
  return done(app);
}

Map connect_or_ask(App& app, const Map& body) {
  if (truthy(body.get("cloud")) || truthy(body.get("code"))) return connect(app, body);
  return shown(app, app.windows().show_window("connect=1"));
}

Map recheck(App& app, const Map&) {
  App::recheck_agents();
  return done(app);
}

Map reprobe(App& app, const Map&) {
  const bool started = app.probe(true);
  Map reply = with_state(app, {{"ok", true}, {"started", started}});
  reply.set("out",
            started ? "re-probing the agents on this machine — Restart the runner afterwards so the board's "
                      "picker sees the new list"
                    : "a probe is already running — wait for it");
  return reply;
}

constexpr std::pair<std::string_view, Map (*)(App&, const Map&)> COMMANDS[] = {
    {"start", simply<&App::start_runner>},
    {"stop", simply<&App::stop_runner>},
    {"pause", pause},
    {"resume", simply<&App::resume>},
    {"restart", simply<&App::restart_runner>},
    {"window", show_status},
    {"app", show_app},
    {"log", show_log},
    {"audit", show_audit},
    {"connect", connect_or_ask},
    {"repair", repair},
    {"remove", remove},
    {"update", update},
    {"update-agent", update_agent},
    {"recheck", recheck},
    {"reprobe", reprobe},
    {"kill-job", kill_job},
    {"people", people},
    {"update-policy", set_update_policy},
    {"host", set_host},
    {"allow", set_allow},
    {"allow-hubs", allow_hubs},
    {"report", report},
    {"limits", set_limits},
    {"quit", simply<&App::quit_in_background>},
};

Map dispatch(App& app, std::string_view name, const Map& body) {
  for (const auto& [known, handler] : COMMANDS) {
    if (name == known) return handler(app, body);
  }
  if (name.starts_with(BOARD_PREFIX)) return show_board(app, name.substr(BOARD_PREFIX.size()));
  if (name.starts_with(POLICY_PREFIX)) {
    return set_update_policy(app,
                             {{"policy", field_text(body.get("policy"), name.substr(POLICY_PREFIX.size()))}});
  }
  return {{"ok", false}, {"detail", "unknown command " + literal(name)}};
}

}  // namespace

std::vector<MenuEntry> App::menu_items() const {
  const MenuEntry separator = {"-", "-"};
  std::vector<MenuEntry> menu = {{"start", "Start"},
                                 {"stop", "Stop"},
                                 paused() ? MenuEntry{"resume", "Resume"} : MenuEntry{"pause", "Pause"},
                                 {"restart", "Restart"},
                                 separator,
                                 {"window", "Open status window"}};
  int position = 0;
  for (const runner::Pairing& pairing : runner::read_pairings()) {
    menu.push_back({fmt::format("{}{}", BOARD_PREFIX, position++), "Open the board ▸ " + pairing.key});
  }
  menu.insert(menu.end(), {{"connect", "Add an account…"}, {"update", "Update now"}, separator});
  const std::string current = runner::update_policy();
  for (const std::string_view policy : runner::UPDATE_POLICIES) {
    menu.push_back({fmt::format("{}{}", POLICY_PREFIX, policy),
                    fmt::format("{} Updates: {}", policy == current ? "●" : "○", policy)});
  }
  menu.insert(menu.end(), {separator, {"log", "Open log"}, separator, {"quit", "Quit"}});
  return menu;
}

Map App::command(const std::string& name, const Map& body) {
  try {
    return dispatch(*this, name, body);
  } catch (const std::exception& error) {
    // Neither the menu nor the page gets a reply: the log is where the user can find the reason.
    note(fmt::format("⚠ {} failed: {}", name, error.what()));
    throw;
  }
}

void App::command_in_background(const std::string& name) {
  if (name.empty() || name == "-") return;
  start_thread("tarnvel-menu", [self = shared_from_this(), name] { self->command(name); });
}

}  // namespace tarnvel::trayhost
