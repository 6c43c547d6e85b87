/*
 * Answers a status page's HTTP requests on a loopback port. Each request gets a Handler of its
 * own, which splits the target into path and query and turns away other users, unknown methods and
 * foreign Hosts before it looks at the route. GET routes need no token; a POST passes the Origin
 * check and, but for a goodbye, the token check before it reaches App::command. The token goes out
 * inside the page and comes back in a header.
 */
#include "tarnvel/trayhost/status_server.h"

#include <algorithm>
#include <array>
#include <limits>

#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/loopback.h"
#include "tarnvel/trayhost/app.h"

namespace tarnvel::trayhost {

namespace {

constexpr HttpLimits LIMITS = {.body_bytes = 1024 * 1024};
constexpr std::array LOOPBACK_NAMES = {"127.0.0.1", "localhost"};
constexpr std::pair<std::string_view, const char*> ICON_TYPES[] = {
    {".ico", "image/x-icon"}, {".png", "image/png"}, {".svg", "image/svg+xml"}};
constexpr std::string_view API = "/api/", ICONS = "/icons/";

/// A goodbye comes as an object with an `id`, as a JSON text, or bare.
std::string goodbye_id(const std::string& body) {
  std::string id(trim(decode_lossy(body)));
  try {
    const Value sent = json_parse(id);
    id = sent.is_map() ? field_text(sent.get("id")) : text_form(sent);
  } catch (const ParseError&) {
    // It is bare.
  }
  // A text such as "12 with its single quote fails to parse and still ends as 12. For quotes alone
  // the search gives npos, and npos + 1 is 0, so the whole text is erased.
  id.erase(id.find_last_not_of('"') + 1);
  return id.erase(0, id.find_first_not_of('"'));
}

// A body that is broken or holds no map counts as no arguments, so the command still runs.
Map arguments_in(const std::string& body) {
  try {
    return json_parse_any(body).map();
  } catch (const ValueError&) {
    return {};
  }
}

/// The runners' logs, the newest first.
std::vector<fs::path> log_files() {
  fs::path folder;
  try {
    folder = logon_service::log_dir();
  } catch (const OsError&) {
    // The app's notes, which are sent along, tell why.
    return {};
  }
  std::vector<std::pair<fs::file_time_type, fs::path>> dated;
  for (const std::string& name : list_names(folder)) {
    if (!name.starts_with("runner") || !name.ends_with(".log")) continue;
    if (const auto written = write_time(folder / name)) dated.emplace_back(*written, folder / name);
  }
  // Pairs compare by time first, so the latest write comes first; equal times fall back on the
  // path.
  std::ranges::sort(dated, std::greater());
  std::vector<fs::path> files;
  for (auto& [written, file] : dated) files.push_back(std::move(file));
  return files;
}

// path_ views the request's target, so the request must outlive the handler.
class Handler {
 public:
  Handler(App& app, HttpExchange& request) : app_(app), request_(request) {
    const std::string_view target = request.target();
    // Without a question mark find gives npos, on which substr would throw; the target's size
    // makes the query empty instead.
    const std::size_t mark = std::min(target.find('?'), target.size());
    path_ = target.substr(0, mark);
    query_ = loopback::bare_query(target.substr(mark));
  }

  void serve() {
    // The page carries the token, with which another user could act as this one.
    if (request_.foreign_peer()) return _forbid("another user");
    if (request_.method() != "GET" && request_.method() != "POST")
      return _send(501, "", "text/plain; charset=utf-8");
    // A foreign site can point its own name at the loopback address, but the browser then still
    // sends that name as Host.
    if (!_host_ok()) return _forbid("non-loopback Host");
    request_.method() == "GET" ? do_GET() : do_POST();
  }

 private:
  void do_GET() {
    if (path_ == "/") return send_page();
    if (path_ == "/tokens.css") {
      const fs::path file = ui_dir() / "tokens.css";
      return _send(200, is_file(file) ? read_bytes(file) : "", "text/css");
    }
    if (path_ == "/favicon.ico") return _file(icon_dir() / "runner.ico", "image/x-icon");
    if (path_ == "/logo.png") return _file(ui_dir() / "logo-dark.png", "image/png");
    if (path_ == "/manifest.json") return _file(icon_dir() / "manifest.json", "application/manifest+json");
    if (path_.starts_with(ICONS)) return send_icon(path_.substr(ICONS.size()));
    if (path_ == "/api/state") return send_state();
    if (path_ == "/api/menu") return send_menu();
    if (path_ == "/api/log") return send_log();
    refuse(404, "unknown route");
  }

  void do_POST() {
    if (!_origin_ok()) return _forbid("foreign Origin");
    // A closing page can send no header of its own.
    if (path_ == "/api/bye") {
      app_.windows().window_gone(goodbye_id(request_.body()));
      return _json(200, Map{{"ok", true}});
    }
    // Checked before the route, so a wrong token gets the same 403 whether or not the path exists.
    if (!loopback::has_token(request_, app_.token())) return refuse(403, "missing or wrong X-Tarnvel-Token");
    if (!path_.starts_with(API)) return refuse(404, "unknown route");

    std::string name(path_.substr(API.size()));
    // The path /api/board/7 becomes the command board:7.
    if (name.starts_with("board/")) name[name.find('/')] = ':';
    const Map reply = app_.command(name, arguments_in(request_.body()));
    _json(truthy(reply.get("ok")) ? 200 : 400, reply);
  }

  void send_page() {
    const std::string page = replace_all(read_text(ui_dir() / "runner.html"), "{{TOKEN}}", app_.token());
    _send(200, replace_all(page, "{{PORT}}", std::to_string(app_.port())), "text/html; charset=utf-8");
  }

  void send_icon(std::string_view name) {
    // A separator or colon could lead out of the icon folder. The name .. passes here but fits no
    // ending; mark.SVG fails too, as case counts.
    if (name.find_first_of("/\\:") == std::string_view::npos) {
      for (const auto& [ending, type] : ICON_TYPES) {
        if (name.ends_with(ending)) return _file(icon_dir() / name, type);
      }
    }
    refuse(404, "no such asset");
  }

  void send_state() {
    const std::string window = request_.header("X-Tarnvel-Window");
    // Comes first, so when state throws, this poll does not record the window as seen.
    const Value state = app_.state(window);
    app_.windows().window_seen(window);
    _json(200, state);
  }

  void send_menu() {
    List items;
    for (const MenuEntry& entry : app_.menu_items()) items.push_back(List{entry.command, entry.label});
    _json(200, Map{{"items", std::move(items)}});
  }

  void send_log() {
    app_.windows().window_seen(request_.header("X-Tarnvel-Window"));
    // A missing or blank n means LOG_LINES. Zero or less lifts the limit, for the app's notes as
    // for the log lines.
    const std::int64_t asked = to_int(trimmed_text(first_value(query_, "n"), std::to_string(LOG_LINES)));
    const std::size_t count =
        asked > 0 ? static_cast<std::size_t>(asked) : std::numeric_limits<std::size_t>::max();
    _json(200, Map{{"lines", log_tail(count)}, {"supervisor", app_.notes(count)}});
  }

  // Compares whole names, so a longer name that merely begins with localhost fails. The port may
  // be left out, but a wrong one is refused.
  bool _host_ok() const {
    const std::string host = folded(request_.header("Host"));
    return std::ranges::any_of(LOOPBACK_NAMES,
                               [&](const char* name) { return host == name || host == with_port(name); });
  }

  // Clients other than browsers usually send no Origin, so an empty one passes and the token
  // decides. A given Origin must match in scheme and port too, since a page on another local port
  // is another site.
  bool _origin_ok() const {
    const std::string origin = folded(request_.header("Origin"));
    return origin.empty() || std::ranges::any_of(LOOPBACK_NAMES, [&](const char* name) {
             return origin == "http://" + with_port(name);
           });
  }

  std::string with_port(const std::string& name) const { return name + ":" + std::to_string(app_.port()); }

  // With no-store the page and its token stay out of the browser's cache.
  void _send(int status, std::string_view body, const char* type) {
    request_.reply(status,
                   {{"Content-Type", type},
                    {"Content-Length", std::to_string(body.size())},
                    {"Cache-Control", "no-store"}},
                   body);
  }

  void _json(int status, const Value& value) {
    _send(status, json_line_ascii(value), "application/json; charset=utf-8");
  }

  void _file(const fs::path& file, const char* type) {
    try {
      _send(200, read_bytes(file), type);
    } catch (const OsError&) {
      refuse(404, "no such asset");
    }
  }

  void _forbid(const std::string& reason) {
    _send(403, "forbidden: " + reason + "\n", "text/plain; charset=utf-8");
  }

  void refuse(int status, const char* detail) { _json(status, Map{{"detail", detail}}); }

  App& app_;
  HttpExchange& request_;
  std::string_view path_, query_;
};

}  // namespace

// The lambda holds the app by reference, so the app must outlive the server.
StatusServer::StatusServer(App& app)
    : httpd_(
          app.port(), [&app](HttpExchange& request) { serve_status(app, request); }, LIMITS) {}

void serve_status(App& app, HttpExchange& request) { Handler(app, request).serve(); }

// Collects backwards from the last line of the newest file and turns the result round at the end.
// With a, b in the older file and c, d in the newer, a count of 3 gathers d, c, b and returns b,
// c, d.
std::vector<std::string> log_tail(std::size_t count) {
  std::vector<std::string> tail;  // the newest first
  for (const fs::path& file : log_files()) {
    if (tail.size() == count) break;
    try {
      const std::string text = read_text(file, {.lossy = true});
      // These are views into text, so tail takes copies before text goes out of scope.
      const std::vector<std::string_view> lines = lines_any(text);
      for (auto line = lines.rbegin(); line != lines.rend() && tail.size() < count; ++line)
        tail.emplace_back(*line);
    } catch (const OsError&) {
      // It may have been rotated away just now.
    }
  }
  std::ranges::reverse(tail);
  return tail;
}

}  // namespace tarnvel::trayhost
