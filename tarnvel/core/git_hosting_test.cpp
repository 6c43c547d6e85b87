#include "tarnvel/core/git_hosting.h"

#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <mutex>

#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/threads.h"
#include "tests/support/folder.h"

namespace tarnvel::git_hosting {
namespace {

using ::testing::ElementsAre;
using ::testing::StartsWith;

struct Answer {
  int status = 200;
  std::string body;
};

/// Plays the service on this machine.
class GitHosting : public ::testing::Test {
 protected:
  GitHosting() { server.start(); }

  void answer(HttpExchange& exchange) {
    const std::scoped_lock lock(mutex);
    requests.push_back(exchange.method() + " " + exchange.target() + " " + exchange.body());
    authorization = exchange.header("authorization");
    const auto found = answers.find(exchange.target());
    const Answer reply = found == answers.end() ? fallback : found->second;
    exchange.reply(reply.status, {}, reply.body);
  }

  /// A page of repositories "ws/0", "ws/1", …
  std::string page(int count, const std::string& next = "") {
    List repos;
    for (int i = 0; i < count; ++i) repos.push_back(Map{{"full_name", "ws/" + std::to_string(i)}});
    Map answer = {{"values", repos}};
    if (!next.empty()) answer.set("next", url + next);
    return json_line(answer);
  }

  std::string failure(int status, const std::string& body) {
    fallback = {status, body};
    try {
      return host.whoami("a@example.org", "t");
    } catch (const HostError& e) {
      return std::string(e.type()) + ": " + e.message();
    }
  }

  std::mutex mutex;
  std::map<std::string, Answer> answers;
  Answer fallback;
  std::vector<std::string> requests;
  std::string authorization;
  HttpServer server{0, [this](HttpExchange& exchange) { answer(exchange); }};
  const std::string url = "http://127.0.0.1:" + std::to_string(server.port());
  const BitbucketRunnerHost host{url + "//"};
};

TEST_F(GitHosting, the_api_address_comes_from_the_caller_the_environment_or_the_service) {
  EXPECT_EQ(host.base_url(), url);
  const testing::Env variable("TARNVEL_BITBUCKET_API", "http://localhost:1/api/");
  EXPECT_EQ(BitbucketRunnerHost().base_url(), "http://localhost:1/api");
  EXPECT_EQ(BitbucketRunnerHost("http://x/").base_url(), "http://x");
  const testing::Env unset("TARNVEL_BITBUCKET_API", "");
  EXPECT_EQ(BitbucketRunnerHost().base_url(), BITBUCKET_API);
}

TEST(GitHostingNames, full_name_of_clone_addresses) {
  const std::pair<std::string, std::string> cases[] = {
      {" git@bitbucket.org:ws/shop.git\n", "ws/shop"},
      {"ssh://git@bitbucket.org/ws/shop", "ws/shop"},
      {"https://ana@bitbucket.org/ws/shop.git", "ws/shop"},
      {"https://bitbucket.org/ws/shop.git/", "ws/shop"},
      {"https://bitbucket.org/ws/shop.git.git", "ws/shop.git"},
      {"", ""},
      {"http://bitbucket.org/ws/shop", ""},
      {"https://Bitbucket.org/ws/shop", ""},
      {"https://bitbucket.org.example.com/ws/shop", ""},
      {"https://example.com/@bitbucket.org/ws/shop", ""},
      {"ssh://git@bitbucket.org:22/ws/shop", ""},
      {"https://bitbucket.org/ws/shop/src", ""},
      {"https://bitbucket.org/ws", ""},
      {"https://bitbucket.org/w s/shop", ""},
  };
  for (const auto& [address, name] : cases) {
    EXPECT_EQ(BitbucketRunnerHost::full_name_of(address), name) << address;
  }
}

TEST_F(GitHosting, whoami_takes_the_first_name_there_is) {
  fallback.body = R"({"username": "", "nickname": "ana", "display_name": "Ana"})";
  EXPECT_EQ(host.whoami("ana@example.org", "töken"), "ana");
  EXPECT_EQ(authorization, "Basic YW5hQGV4YW1wbGUub3JnOnTDtmtlbg==");
  EXPECT_THAT(requests, ElementsAre("GET /user "));
  for (const std::string body : {" \n", "[]", "{}"}) {
    fallback.body = body;
    EXPECT_EQ(host.whoami("a", "t"), "");
  }
  fallback.body = "<html>";
  EXPECT_THROW(host.whoami("a", "t"), ParseError);
}

TEST_F(GitHosting, workspaces_of_all_pages) {
  answers["/user/workspaces?pagelen=50"].body =
      R"({"values": [{"workspace": {"slug": "one"}}, {"workspace": {}}, 3], "next": ")" + url +
      R"(/more?x=%20"})";
  answers["/more?x=%20"].body = R"({"values": [{"workspace": {"slug": "one"}}]})";
  EXPECT_THAT(host.workspaces("a", "t"), ElementsAre("one", "one"));
}

TEST_F(GitHosting, repositories_with_what_the_service_tells) {
  answers["/user/workspaces?pagelen=50"].body = R"({"values": [{"workspace": {"slug": "w s"}}]})";
  answers["/repositories/w%20s?pagelen=100"].body =
      R"({"values": [{}, {"full_name": "w/r", "is_private": true, "mainbranch": {"name": "main"}, "description": ")" +
      std::string(250, 'd') +
      R"(", "links": {"clone": [{"name": "https", "href": "h"}, {"name": "ssh", "href": "s"}]}}]})";
  const auto [repos, more] = host.list_repos("a", "t");
  EXPECT_FALSE(more);
  ASSERT_EQ(repos.size(), 2u);
  EXPECT_EQ(
      json_line(repos[0].to_json()),
      R"({"full_name": "", "url": "", "https_url": "", "default_branch": "", "private": false, "description": ""})");
  EXPECT_EQ(
      json_line(repos[1].to_json()),
      R"({"full_name": "w/r", "url": "s", "https_url": "h", "default_branch": "main", "private": true, "description": ")" +
          std::string(200, 'd') + "\"}");
}

TEST_F(GitHosting, a_long_list_is_cut_and_says_so) {
  struct Case {
    std::vector<int> first, second;  // sizes of the pages of two workspaces
    std::size_t repos;
    bool more;
    std::size_t pages_read;
  };
  const Case cases[] = {
      {{100, 100, 100, 100, 100, 100}, {}, 500, true, 5},
      {{250, 250}, {}, 500, false, 2},
      {{450, 100}, {}, 500, true, 2},
      {{500}, {1}, 500, true, 1},
      {{100}, {1}, 101, false, 2},
  };
  for (const Case& c : cases) {
    answers.clear();
    requests.clear();
    answers["/user/workspaces?pagelen=50"].body =
        c.second.empty() ? R"({"values": [{"workspace": {"slug": "a"}}]})"
                         : R"({"values": [{"workspace": {"slug": "a"}}, {"workspace": {"slug": "b"}}]})";
    for (const auto& [slug, sizes] : {std::pair("a", c.first), std::pair("b", c.second)}) {
      std::string target = "/repositories/" + std::string(slug) + "?pagelen=100";
      for (std::size_t i = 0; i < sizes.size(); ++i) {
        const std::string next = i + 1 < sizes.size() ? "/" + std::string(slug) + std::to_string(i) : "";
        answers[target].body = page(sizes[i], next);
        target = next;
      }
    }
    const auto [repos, more] = host.list_repos("a", "t");
    EXPECT_EQ(repos.size(), c.repos);
    EXPECT_EQ(more, c.more);
    EXPECT_EQ(requests.size(), c.pages_read + 1);
  }
}

TEST_F(GitHosting, a_deploy_key_reaches_the_named_repository_only) {
  fallback.body = R"({"id": 42})";
  EXPECT_EQ(host.add_deploy_key("a", "t", "ws/x?", "büro", "ssh-ed25519 AAAA"), "42");
  EXPECT_THAT(requests, ElementsAre(R"(POST /repositories/ws/x%3F/deploy-keys {"key": "ssh-ed25519 AAAA", )"
                                    R"("label": "b\u00fcro"})"));
  fallback.body = "[]";
  EXPECT_EQ(host.add_deploy_key("a", "t", "ws/x", "", ""), "");
}

TEST_F(GitHosting, refusals_tell_what_to_do) {
  EXPECT_EQ(failure(401, "no API hosted at this URL"),
            "HostAuthError: Bitbucket rejected this machine's token — sign in again (the runner window › Git "
            "hosts, or `tarnvel runner host bitbucket --email … --token …`)");
  EXPECT_EQ(
      failure(404, "<no API hosted at this URL>"),
      "HostError: Bitbucket hides this call from this sign-in — the token misses a scope (it needs an API "
      "token with `read:repository:bitbucket`, `read:workspace:bitbucket` (and `read:user:bitbucket`), used "
      "with your Atlassian account email — plus `admin:repository:bitbucket` and "
      "`write:ssh-key:bitbucket` to register deploy keys for you), or this machine's engine predates a "
      "Bitbucket API change: update the runner (`tarnvel runner update`)");
  EXPECT_EQ(
      failure(403, R"({"error": {"detail": {"required": ["a", "b", "c"], "granted": ["b"]}}})"),
      "HostError: Bitbucket refuses this call for this token — missing scope(s): a · c. Create a new API "
      "token with them — a scoped token cannot be edited "
      "(https://id.atlassian.com/manage-profile/security/api-tokens)");
  EXPECT_EQ(failure(403, R"({"error": {"detail": "no"}})"),
            R"(HostError: Bitbucket HTTP 403 — {"error": {"detail": "no"}})");
  EXPECT_EQ(failure(404, "gone \xff"), "HostError: Bitbucket HTTP 404 — gone \uFFFD");
  EXPECT_EQ(failure(500, std::string(400, 'x')), "HostError: Bitbucket HTTP 500 — " + std::string(300, 'x'));
  EXPECT_THAT(failure(503, ""), StartsWith("HostError: Bitbucket HTTP 503 — "));
  EXPECT_NE(failure(503, ""), "HostError: Bitbucket HTTP 503 — ") << "the reason phrase";
}

TEST(GitHostingNetwork, a_service_that_is_gone_or_silent_is_told_as_such) {
  Event over;
  HttpServer silent(0, [&](HttpExchange&) { over.wait(20); });
  silent.start();
  for (const int port : {1, silent.port()}) {
    const BitbucketRunnerHost host("http://127.0.0.1:" + std::to_string(port), 0.3);
    try {
      host.whoami("a", "t");
      ADD_FAILURE();
    } catch (const HostError& e) {
      EXPECT_THAT(e.message(), StartsWith("Bitbucket unreachable from this machine — "));
    }
  }
  over.set();
}

}  // namespace
}  // namespace tarnvel::git_hosting
