/*
 * Calls the Bitbucket REST API for an account, its workspaces, its repositories and deploy keys,
 * and reads repository names out of clone addresses without any request. Requests go through
 * `call`, which signs in with the email and token handed to it, and sends any status outside 200
 * to 299 to `refuse`, where it becomes an exception. Lists are read page by page along the `next`
 * address of each answer. The host object holds only the base address and the timeout.
 */
#include "tarnvel/core/git_hosting.h"

#include "tarnvel/base/digest.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

namespace tarnvel::git_hosting {
namespace {

constexpr std::string_view TOKEN_HELP = "https://id.atlassian.com/manage-profile/security/api-tokens";
constexpr std::string_view SCOPES =
    "an API token with `read:repository:bitbucket`, `read:workspace:bitbucket` (and `read:user:bitbucket`), "
    "used with your Atlassian account email — plus `admin:repository:bitbucket` and "
    "`write:ssh-key:bitbucket` to register deploy keys for you";
/// Tells a call that is hidden or gone from a thing that does not exist.
constexpr std::string_view RETIRED_404 = "no API hosted at this URL";

constexpr std::string_view REJECTED =
    "Bitbucket rejected this machine's token — sign in again (the runner window › Git hosts, or "
    "`tarnvel runner host bitbucket --email … --token …`)";
// `{scopes}` here, and `{scopes}` and `{help}` in the next text, are filled in by `refuse`; the
// names must match the keys given there.
constexpr std::string_view HIDDEN =
    "Bitbucket hides this call from this sign-in — the token misses a scope (it needs {scopes}), or this "
    "machine's engine predates a Bitbucket API change: update the runner (`tarnvel runner update`)";
constexpr std::string_view MISSING_SCOPES =
    "Bitbucket refuses this call for this token — missing scope(s): {scopes}. Create a new API token with "
    "them — a scoped token cannot be edited ({help})";

constexpr std::size_t BODY_SHOWN = 300;
constexpr std::size_t DESCRIPTION_KEPT = 200;

/// The scopes that a refusal asks for and the token does not have.
std::vector<std::string> missing_scopes(const std::string& body) {
  // Keeps the order of `required`: with A granted and A, B, C required, the result is B, C. A body
  // that is not JSON gives an empty list, and `refuse` then falls back to its general message.
  std::vector<std::string> missing;
  try {
    const Value answer = json_parse(body);
    const Value& detail = answer.get("error").get("detail");
    const List& granted = detail.get("granted").list();
    for (const Value& scope : detail.get("required").list()) {
      if (!contains(granted, scope)) missing.push_back(text_form(scope));
    }
  } catch (const ParseError&) {
    return {};
  }
  return missing;
}

// Goes from the specific to the general. A 401 is the one status with an exception type of its
// own, so callers can tell a bad sign-in from other failures. A 404 without the retired phrase,
// and a 403 that names no missing scope, end in the last throw with status and body.
[[noreturn]] void refuse(const HttpResponse& response) {
  if (response.status == 401) throw HostAuthError(std::string(REJECTED));
  const std::string body = decode_lossy(response.body);
  if (response.status == 404 && body.find(RETIRED_404) != std::string::npos) {
    throw HostError(fill(HIDDEN, {{"scopes", std::string(SCOPES)}}));
  }
  if (response.status == 403) {
    const std::vector<std::string> missing = missing_scopes(body);
    if (!missing.empty()) {
      throw HostError(
          fill(MISSING_SCOPES, {{"scopes", join(missing, " · ")}, {"help", std::string(TOKEN_HELP)}}));
    }
  }
  // An empty body is replaced by the reason phrase, as in "Bitbucket HTTP 502 — Bad Gateway".
  throw HostError("Bitbucket HTTP " + std::to_string(response.status) + " — " +
                  std::string(first(body.empty() ? response.reason : body, BODY_SHOWN)));
}

/// Names come from clone addresses and answers: they must not lead to another call.
std::string encoded_path(std::string_view path) {
  // Encoding each segment by itself keeps the slashes between them: "team/a?b" becomes
  // "team/a%3Fb", so the question mark does not begin a query.
  std::vector<std::string> segments;
  for (const std::string_view segment : split(path, "/")) segments.push_back(percent_encode(segment));
  return join(segments, "/");
}

HostedRepo hosted_repo(const Value& repo) {
  HostedRepo result;
  result.full_name = field_text(repo.get("full_name"));
  // Links of other kinds are passed over, and an address whose kind is absent stays empty.
  for (const Value& clone : repo.get("links").get("clone").list()) {
    const std::string& kind = clone.get("name").text();
    if (kind == "ssh") result.url = field_text(clone.get("href"));
    if (kind == "https") result.https_url = field_text(clone.get("href"));
  }
  result.default_branch = field_text(repo.get("mainbranch").get("name"));
  result.is_private = truthy(repo.get("is_private"));
  result.description = first(field_text(repo.get("description")), DESCRIPTION_KEPT);
  return result;
}

/// "workspace/repository" of what follows the user part of a clone address.
std::string full_name_after(std::string_view address, std::string_view hostname) {
  // The character after the host must be a colon or a slash; this refuses a longer host name that
  // merely begins with the expected one. For example, ":team/app.git/" loses its first character,
  // the last slash and then ".git", which leaves "team/app".
  if (!address.starts_with(hostname)) return "";
  address.remove_prefix(hostname.size());
  if (!address.starts_with(':') && !address.starts_with('/')) return "";
  address.remove_prefix(1);
  if (address.ends_with('/')) address.remove_suffix(1);
  // A repository part that is only ".git" stays whole, as cutting it would leave no name.
  if (address.ends_with(".git") && !address.ends_with("/.git")) address.remove_suffix(4);

  const std::vector<std::string_view> parts = split(address, "/");
  // Exactly two parts, neither empty: "team", "team/" and "team/app/src" all give "".
  return parts.size() == 2 && !parts[0].empty() && !parts[1].empty() ? std::string(address) : "";
}

}  // namespace

// The key is `private`, unlike the member `is_private`.
Value HostedRepo::to_json() const {
  return Map{{"full_name", full_name}, {"url", url},
             {"https_url", https_url}, {"default_branch", default_branch},
             {"private", is_private},  {"description", description}};
}

// The address comes from the argument, else from the environment variable, else from the built-in
// constant. Slashes at its end go, because the paths added later begin with one.
BitbucketRunnerHost::BitbucketRunnerHost(std::string_view base_url, double timeout)
    : base_url_(base_url), timeout_(timeout) {
  if (base_url_.empty()) base_url_ = env("TARNVEL_BITBUCKET_API");
  if (base_url_.empty()) base_url_ = BITBUCKET_API;
  while (base_url_.ends_with('/')) base_url_.pop_back();
}

std::string BitbucketRunnerHost::full_name_of(std::string_view url) {
  url = trim(url);
  // Refuses an empty address and one with white space inside.
  if (split_space(url).size() != 1) return "";
  for (const std::string_view start : {"git@", "ssh://git@"}) {
    if (url.starts_with(start)) return full_name_after(url.substr(start.size()), hostname);
  }
  constexpr std::string_view https = "https://";
  if (!url.starts_with(https)) return "";
  url.remove_prefix(https.size());
  // An @ ends a user part only when it comes before the first slash: "me@host/team/app" loses
  // "me@", while in "host/team/a@b" the slash is found first and nothing is cut.
  const std::size_t user_end = url.find_first_of("@/");
  if (user_end != std::string_view::npos && user_end > 0 && url[user_end] == '@') {
    url.remove_prefix(user_end + 1);
  }
  return full_name_after(url, hostname);
}

// `payload` may be null, which sends an empty body. The result of an empty answer is an empty map,
// so callers can look up fields without a special case.
Value BitbucketRunnerHost::call(const std::string& email, const std::string& token, const std::string& method,
                                const std::string& url, const Value* payload) const {
  const Headers headers = {{"authorization", "Basic " + base64(email + ":" + token)},
                           {"accept", "application/json"},
                           {"content-type", "application/json"},
                           {"user-agent", "dovrask-runner"}};
  HttpResponse response;
  try {
    response = http_request(method, url, headers, payload ? json_line_ascii(*payload) : "",
                            {.connect = timeout_, .idle = timeout_});
  } catch (const OsError& e) {
    // Failures of the connection become the same exception type as refusals, so callers need to
    // handle only one.
    throw HostError("Bitbucket unreachable from this machine — " + e.message());
  }
  // `refuse` does not return, so what follows sees successful answers only.
  if (response.status < 200 || response.status > 299) refuse(response);
  const std::string body = decode_strict(std::move(response.body));
  return trim(body).empty() ? Value(Map()) : json_parse(body);
}

std::string BitbucketRunnerHost::whoami(const std::string& email, const std::string& token) const {
  const Value user = call(email, token, "GET", base_url_ + "/user");
  // The first of these fields with a value wins, in this order; "" when none has one.
  for (const std::string_view key : {"username", "nickname", "display_name"}) {
    if (truthy(user.get(key))) return text_form(user.get(key));
  }
  return "";
}

std::vector<std::string> BitbucketRunnerHost::workspaces(const std::string& email,
                                                         const std::string& token) const {
  std::vector<std::string> slugs;
  std::string page = base_url_ + "/user/workspaces?pagelen=50";
  while (!page.empty()) {
    const Value answer = call(email, token, "GET", page);
    for (const Value& entry : answer.get("values").list()) {
      const Value& slug = entry.get("workspace").get("slug");
      if (truthy(slug)) slugs.push_back(text_form(slug));
    }
    // `next` is a complete address with its own query, so it is used as it stands; without one the
    // loop ends.
    page = field_text(answer.get("next"));
  }
  return slugs;
}

std::pair<std::vector<HostedRepo>, bool> BitbucketRunnerHost::list_repos(const std::string& email,
                                                                         const std::string& token) const {
  std::vector<HostedRepo> repos;
  bool more = false;
  for (const std::string& slug : workspaces(email, token)) {
    std::string page = base_url_ + "/repositories/" + percent_encode(slug) + "?pagelen=100";
    // The cap counts across all workspaces and is checked before each page, not within one, so the
    // list can overshoot by part of a page. Were the cap 150, two full pages would give 200.
    while (!page.empty() && repos.size() < REPOS_CAP) {
      const Value answer = call(email, token, "GET", page);
      for (const Value& repo : answer.get("values").list()) repos.push_back(hosted_repo(repo));
      page = field_text(answer.get("next"));
    }
    // An address left over means something was not read. That includes a workspace reached after
    // the cap, whose first page was never requested.
    more = more || !page.empty();
  }
  // Cuts the overshoot, and sets `more` even when the last page had no `next`, since repositories
  // are dropped here.
  if (repos.size() > REPOS_CAP) {
    repos.resize(REPOS_CAP);
    more = true;
  }
  return {std::move(repos), more};
}

std::string BitbucketRunnerHost::add_deploy_key(const std::string& email, const std::string& token,
                                                std::string_view full_name, const std::string& title,
                                                const std::string& pubkey) const {
  // A named value, because `call` takes the payload by pointer.
  const Value key = Map{{"key", pubkey}, {"label", title}};
  const std::string url = base_url_ + "/repositories/" + encoded_path(full_name) + "/deploy-keys";
  return field_text(call(email, token, "POST", url, &key).get("id"));
}

}  // namespace tarnvel::git_hosting
