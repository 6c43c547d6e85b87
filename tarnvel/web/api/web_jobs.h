#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/web/handler_host.h"
#include "tarnvel/web/jobs.h"

/// The requests that start agent jobs and answer their questions, and a hub's small set-up actions.
///
/// A job runs on a thread of its own while its request is answered at once, with `mode` "live". On a machine
/// without an agent each handler does what can be done without one before it answers. A hub has at most one
/// running agent job, one knowledge build and one discovery.
namespace tarnvel::web_jobs {

inline constexpr std::string_view BAD_EFFORT =
    "bad effort level — one of low, medium, high, xhigh, max (or none)";

/// Starts the verdict on a node's planned cards after a change of its scope: {`job`, `mode`}. Without an
/// agent it has run by then, and `mode` is "none". Checks nothing; the caller must not hold the hub's lock.
Map start_scope_check(const fs::path& hub, const std::string& key, const std::string& record = "",
                      const std::string& actor = "agent", const std::string& engine = "",
                      const std::string& effort = "");

class JobsAPI : public virtual server::HandlerHost {
 public:
  /// `add` {`path`, `kind`, `note`} lists a file or a folder of this machine; `remove` takes one away.
  void _knowledge_sources(const fs::path& hub, const Map& req);
  /// Nothing of what waits is to be worked into the knowledge base.
  void _knowledge_ignore(const fs::path& hub);
  /// A person has seen the waiting input `id`.
  void _knowledge_ack(const fs::path& hub, const Map& req);
  /// A person's `action` on the page at `path`.
  void _knowledge_review(const fs::path& hub, const Map& req);

  /// {`question`}: the oldest open one while the job or chat runs, the newest expired one afterwards; else
  /// empty. Answers no request.
  static Map _question_of(const std::string& lane, const std::string& owner_id,
                          const jobs::JobRecord* record);
  /// Delivers `answers` to the open question `id`.
  void _answer(const std::string& lane, const std::string& owner_id, const Map& req,
               const std::string& default_actor) override;
  /// The same for an agent job; an answer that comes after its end continues the work as a new job.
  void _agent_answer(const fs::path& hub, const std::string& job_id, const Map& req);
  void _late_agent_answer(const fs::path& hub, const std::string& job_id, const jobs::JobRecord& job,
                          const Map& req);
  /// Hands `message` to the agent, or to the hub's inbox. `key` names the card that it is about, `words` are
  /// the person's own.
  void _start_agent(const fs::path& hub, const Map& req);

  /// Builds the knowledge base; with `source_rels` from these inputs only.
  void _start_knowledge(const fs::path& hub, const Map& req,
                        const std::optional<std::vector<std::string>>& source_rels = {},
                        const std::optional<std::string>& ingest_note = {},
                        const std::optional<std::vector<std::string>>& conventions_exclude = {});
  /// Works in the documents that wait.
  void _ingest_post(const fs::path& hub, const Map& req);
  /// Always refused: nothing has to be confirmed on this machine.
  void _ingest_confirm(const fs::path& hub);

  /// Proposes the hub's plan from `requirement` and `attachments`.
  void _start_discovery(const fs::path& hub, const Map& req);
  void _approve_plan(const fs::path& hub, const Map& req);
  void _discard_plan(const fs::path& hub, const Map& req);

  /// Adds the section `name`, or gives the section `rename` a new `title`.
  void _create_section(const fs::path& hub, const Map& req);
  /// Sets the project's `code`, or the `language` in which agents write.
  void _set_projectcode(const fs::path& hub, const Map& req);
  void _set_deadline(const fs::path& hub, const Map& req);

  /// Makes cards in `section` from `requirement` and `attachments`.
  void _start_addcards(const fs::path& hub, const Map& req);
  /// The first reading of the node `key`.
  void _start_intake(const fs::path& hub, const Map& req);
  /// A node's scope flag, its latest change of scope with the verdict, and the newest job that judged one.
  void _scope_get(const fs::path& hub, const std::string& key);
  void _scope_check(const fs::path& hub, const std::string& key, const Map& req);
  /// `action` "propose", "refine" and "ground" start a job on the node `key`; "apply" and "discard" end the
  /// proposal at once.
  void _breakdown_post(const fs::path& hub, const Map& req) override;
};

/// The `engine`, else the `model`, of a request, as the one field that `state::_engine_of` is to read.
Map engine_field(const Map& req);

/// The engine and the effort that a request chooses; each may be "".
struct RunChoice {
  std::string engine, effort;
};
/// Nothing when the request is refused for one of them; `host` has answered then.
std::optional<RunChoice> choose_run(server::HandlerHost& host, const Map& engine_fields, const Map& req);

}  // namespace tarnvel::web_jobs
