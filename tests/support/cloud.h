/*
 * Plays the service that a runner pairs with, claims jobs from and reports to, over HTTP on
 * 127.0.0.1. Requests below "/git/" go to git's own http-backend, which serves a bare clone of the
 * `teammate` folder; the others get JSON made here. Tests steer it through methods such as `offer`
 * and `meddle` while requests are served, so both sides share their state under `mutex_`. That
 * mutex is not recursive, and `serve` lets go of it before git or a meddler runs.
 */
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"

namespace tarnvel::testing {

/// A cloud on this machine, with one account and one hub, whose repository git itself serves.
class PlayedCloud {
 public:
  static constexpr const char* CODE = "pairing-code-1";
  static constexpr const char* TOKEN = "token-of-the-account";
  static constexpr const char* GUID = "0d9f3c1e-5b7a-4c21-9e55-7f0a6b1c2d3e";

  /// Sees a request first; true when it has dealt with it.
  using Meddler = std::function<bool(HttpExchange&)>;

  PlayedCloud() {
    teammate.write("tarnvel.yml", "project: {id: shop, name: Shop, code: SH}\nsections:\n  - name: web\n");
    teammate.write_card("web/SH-1.md", "key: SH-1, task: Order form, status: todo");
    teammate.write_card("web/SH-2/SH-2.md", "key: SH-2, task: Checkout, status: todo, type: story");
    teammate.write_card("web/SH-4.md", "key: SH-4, task: Payment, status: todo, parent: SH-2");
    teammate.write_card("web/SH-3.md", "key: SH-3, task: Cart, status: done, parent: SH-2");
    teammate.write(".gitignore", "/cards/*.md\n_dashboard.md\n_kb_index.json\n");
    make_repository(teammate.path());
    // Cloned after the first commit, so that it has a `main`, and before the server starts, so
    // that the first request finds it.
    git(teammate.path(), {"clone", "-q", "--bare", ".", repository().string()});
    server_.start();
  }
  ~PlayedCloud() { server_.stop(); }

  std::string url() const { return "http://127.0.0.1:" + std::to_string(server_.port()); }
  std::string hub_url() const { return url() + "/git/" + GUID + ".git"; }
  fs::path repository() const { return root_ / (std::string(GUID) + ".git"); }
  /// Commits and pushes what `teammate` holds.
  void teammate_pushes() const {
    // Others may have pushed meanwhile, and without this pull the push below would be refused.
    // When `teammate` holds no change, the commit fails and with it the test.
    git(teammate.path(), {"pull", "-q", "--ff-only", repository().string(), "main"});
    git(teammate.path(), {"add", "-A"});
    git(teammate.path(), {"commit", "-q", "-m", "by a teammate"});
    git(teammate.path(), {"push", "-q", repository().string(), "main"});
  }

  /// A job for the hub, asked for by ada; `more` goes over its fields. Its id.
  std::string offer(std::string_view type, const Map& params, const Map& more = {}) {
    const std::lock_guard lock(mutex_);
    Map job = {{"id", "job-" + std::to_string(++offered_)},
               {"type", type},
               {"params", params},
               {"hub_guid", GUID},
               {"hub_name", "Shop"},
               {"requested_by", Map{{"id", "u1"}, {"handle", "ada"}}}};
    job.merge(more);
    jobs_.push_back(job);
    // Read back from the job, as `more` may have replaced the id made above.
    return job.get("id").text();
  }
  /// Goes with every reply to a trail post from now on.
  void answer(const Value& qid, const Map& answers) {
    const std::lock_guard lock(mutex_);
    answers_ = {Map{{"qid", qid}, {"answers", answers}, {"author", "bo"}}};
  }
  /// While true it cannot be reached, nor can its repositories.
  void set_away(bool away) { away_ = away; }
  /// The machine has to be paired again, and gets this one then.
  void change_token(std::string token) {
    const std::lock_guard lock(mutex_);
    token_ = std::move(token);
  }
  void meddle(Meddler meddler) {
    const std::lock_guard lock(mutex_);
    meddler_ = std::move(meddler);
  }

  /// The bodies that it has taken at a path below "/api/runner/".
  List posts(const std::string& path) const {
    const std::lock_guard lock(mutex_);
    return posts_.get(path).list();
  }
  /// The address and body of every request, git's aside.
  std::string received() const {
    const std::lock_guard lock(mutex_);
    return received_;
  }

  const Folder teammate;

 private:
  void serve(HttpExchange& request) {
    if (away_) return;
    std::unique_lock lock(mutex_);
    const std::string token = token_;
    if (request.target().starts_with("/git/")) {
      lock.unlock();
      return serve_git(request, token);
    }
    received_ += request.target() + " " + request.body() + "\n";
    // Copied, and called without the lock, so that a meddler may itself use `offer` or
    // `change_token`; under the lock it would block itself. The token was copied earlier, so a
    // change made there does not touch the check of this request.
    const Meddler meddler = meddler_;
    lock.unlock();
    if (meddler && meddler(request)) return;

    const std::string path = replace_all(request.target(), "/api/runner/", "");
    const Value body = request.body().empty() ? Value() : json_parse(request.body());
    // A machine that pairs has no token yet, so the code in its body counts instead.
    const bool known = path == "pair" ? body.get("code").text() == CODE
                                      : request.header("Authorization") == "Bearer " + token;
    if (!known)
      return request.reply(401, {}, json_line(Map{{"error", "who is " + body.get("code").text() + "?"}}));

    lock.lock();
    // Kept only when the meddler let it through and the check passed; `received_` has the refused
    // ones too.
    posts_[path].push_back(body);
    Map reply;
    if (path == "pair")
      reply = {{"token", token}, {"org", "acme"}, {"company", "Acme Ltd"}, {"runner", "r1"}};
    // A job is handed out once: the front one is copied into the reply, then dropped. Paths
    // without a case here get an empty `Map`.
    if (path == "claim") reply = {{"job", jobs_.empty() ? Value() : jobs_.front()}, {"summary_chars", 300}};
    if (path == "claim" && !jobs_.empty()) jobs_.pop_front();
    if (path.ends_with("/trail")) reply = {{"answers", answers_}};
    lock.unlock();
    request.reply(200, {}, json_line(reply));
  }

  void serve_git(HttpExchange& request, const std::string& token) const {
    // Git asks without credentials at first and sends them after a 401 that names the scheme, so
    // this reply is a normal step of each clone or push.
    if (request.header("Authorization") != "Basic " + base64("runner:" + token)) {
      return request.reply(401, {{"WWW-Authenticate", "Basic realm=\"hubs\""}}, "");
    }
    const std::vector<std::string_view> target = split(request.target(), "?");
    Environment variables = environment_;
    // For "/git/G.git/info/refs?service=git-upload-pack", PATH_INFO is "/G.git/info/refs", looked
    // up below the project root, and QUERY_STRING is "service=git-upload-pack". Without
    // REMOTE_USER http-backend refuses pushes by default; it needs the content encoding to unpack
    // bodies that git compressed.
    variables.insert({{"GIT_PROJECT_ROOT", root_.path().string()},
                      {"GIT_HTTP_EXPORT_ALL", "1"},
                      {"REMOTE_USER", "runner"},
                      {"REQUEST_METHOD", request.method()},
                      {"PATH_INFO", std::string(target.front().substr(4))},
                      {"QUERY_STRING", std::string(target.size() > 1 ? target.back() : "")},
                      {"CONTENT_TYPE", request.header("Content-Type")},
                      {"HTTP_CONTENT_ENCODING", request.header("Content-Encoding")}});
    const std::string out =
        run({git_, "http-backend"}, {.cwd = {}, .env = variables, .input = request.body()}).out;
    // Head and body are parted by an empty line; the 4 below skips these two line ends.
    const std::size_t head_end = out.find("\r\n\r\n");
    Headers headers;
    int status = 200;
    for (const std::string_view line : lines_any(std::string_view(out).substr(0, head_end))) {
      const std::vector<std::string_view> field = split(line, ": ");
      // "Status: 404 Not Found" gives 404. A CGI program may leave this line out on success, hence
      // the 200 above.
      if (field.front() == "Status") status = static_cast<int>(*parse_int(field.back().substr(0, 3)));
      headers.emplace_back(field.front(), field.back());
    }
    request.reply(status, headers, std::string_view(out).substr(head_end + 4));
  }

  // Taken at the start: tests change the environment while requests are served.
  const Environment environment_ = environment();
  const std::string git_ = which("git")->string();
  const Folder root_;
  std::atomic<bool> away_ = false;
  mutable std::mutex mutex_;  // of all below
  std::string token_ = TOKEN;
  int offered_ = 0;
  std::deque<Value> jobs_;
  List answers_;
  Meddler meddler_;
  Map posts_;
  std::string received_;
  // Declared last, so it is made after and destroyed before the members that `serve` uses. Port 0
  // lets the system choose a free one.
  HttpServer server_{0, [this](HttpExchange& request) { serve(request); }};
};

}  // namespace tarnvel::testing
