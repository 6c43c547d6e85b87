#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "tarnvel/base/http.h"
#include "tarnvel/web/api/web_cards.h"
#include "tarnvel/web/api/web_files.h"
#include "tarnvel/web/api/web_hierarchy.h"
#include "tarnvel/web/api/web_jobs.h"
#include "tarnvel/web/api/web_labels.h"
#include "tarnvel/web/api/web_release.h"
#include "tarnvel/web/api/web_rules.h"
#include "tarnvel/web/api/web_types.h"
#include "tarnvel/web/api/web_workflow.h"
#include "tarnvel/web/api/web_workspace.h"
#include "tarnvel/web/handler_host.h"

/// What the sources of the server share.
namespace tarnvel::server {

inline constexpr const char* JSON_TYPE = "application/json; charset=utf-8";

/// An answer as the bytes to be sent.
struct Content {
  std::string type, bytes;
  Headers headers = {};
  int status = 200;
};

/// One request with all handler classes.
class Request final : public web_jobs::JobsAPI,
                      public web_release::ReleaseAPI,
                      public web_cards::CardsAPI,
                      public web_files::FilesAPI,
                      public web_hierarchy::HierarchyAPI,
                      public web_workflow::WorkflowAPI,
                      public web_types::TypeVocabAPI,
                      public web_labels::LabelsAPI,
                      public web_rules::RulesAPI,
                      public web_workspace::WorkspaceAPI {
 public:
  void _json(Value payload, int status = 200) override;

  std::string method, path;
  Query query;
  Map req;  // the body

  // Of the route.
  std::string guid;
  fs::path hub;
  std::string part;  // the segment in the place of "*", decoded

  // The answer is one of these.
  std::optional<Reply> reply;
  std::optional<Content> content;
};

struct Route {
  enum Body { SMALL, UPLOAD };

  std::string_view method;
  std::string_view pattern;  // a segment "*" stands for any that is not empty
  void (*handler)(Request&);
  Body body = SMALL;
};

/// By their whole path.
std::span<const Route> machine_routes();
/// By their path below /api/hub/<guid>/.
std::span<const Route> hub_routes();
/// The route of the request's method and path; sets what the path tells. `StatusError` without one, and for a
/// hub that is not listed.
const Route& find_route(Request& request);
/// The folder of an active hub; nothing for any other guid.
std::optional<fs::path> listed_hub(std::string_view guid);
/// The value as the body of a request: texts that are no UTF-8 are mended, so that they spoil no file.
/// `StatusError` unless it is a JSON object of moderate depth.
Map checked_body(Value body);
/// Runs `work` and leaves the request with an answer, whatever is thrown.
void answer(Request& request, const std::function<void()>& work);

/// Checks a request that came to `port`, has it answered and sends the answer.
void serve(HttpExchange& exchange, int port);

// The answers that belong to no handler class. Refusals are `StatusError`s.

Content page();
/// A file of the page, by its path below the `ui` folder.
Content asset(const std::string& name);

Value hubs_json();
Value library_json();
Value repos_json(const std::string& base);
Value create_hub(const Map& req);

/// How the hub's jobs and chats stand, with what they have proposed or wait for; the route's part is an id.
void poll_jobs(Request& r);
void poll_agent(Request& r);
void poll_addcards(Request& r);
void poll_intake(Request& r);
void poll_breakdown(Request& r);
void poll_chat(Request& r);
void poll_knowledge(Request& r);
void poll_discovery(Request& r);
void proposed_breakdown(Request& r);
void answer_breakdown(Request& r);
/// Whether this machine has an agent that starts.
void verify_runner(Request& r);

/// The address of the hub's dashboard site, which is started when it does not run; once its pages are there.
/// `site_programs::NotAgreed` where the hub brings programs that nobody has agreed to.
std::string serve_site(const fs::path& hub);
/// Answers with that `url`, or with the files of such `programs` and an `agree`, which the request of a
/// person who agrees has to hold.
void dashboards(Request& r);
void end_sites();

}  // namespace tarnvel::server
