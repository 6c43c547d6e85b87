#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/core/replan_watch.h"

/// Planning, with or without an agent: the hub's plan, cards added to a section, the breakdown of a Story or
/// Epic, the first reading of a request, the verdict on planned cards after a change of scope.
///
/// The agent only answers; every file is written here, after checks. Proposals lie in `cards/_files/.plan/`.
/// What is refused, an answer of the agent that cannot be used included, is a `ValueError`; an agent that
/// fails is a `RuntimeError`. Any thread: the hub's lock is held while writing, never while the agent works.
///
/// A planned card is a mapping as `nodes::breakdown` takes it; a plan is {`sections`: [{`name`, `title`,
/// `cards`}]}.
namespace tarnvel::discovery {

using harness::AgentCall;

/// The model of a run: the value of the engine picker as it is, for every purpose. `ValueError` for a text
/// that can be none.
std::string resolve_engine(std::string_view engine_id, std::string_view purpose);

// ---- The plan of a hub

/// What a plan is made from. Without an agent its list items, else its "## " headings, become the cards.
struct Brief {
  std::string requirement = {};
  std::vector<std::string> source_paths = {};   // absolute: files of repositories and material roots
  std::vector<std::string> uploaded_rels = {};  // relative to the hub; refused unless below `cards/_files`
  std::vector<std::string> source_rels = {};    // relative to the hub, as `sources` lists them
};

/// Whether the value is a plan whose sections all have a name or a title and whose cards all have a title.
bool validate_shape(const Value& plan);
/// What a person may go on from: {`requirement`, `attachments`}, the latter relative to the hub. Those of the
/// last proposal, else what the hub was set up with; nothing of it once a plan is approved.
Map words_to_plan(const fs::path& hub);
/// Proposes a plan in place of the earlier proposal, which a failure leaves alone; returns it as `proposal`
/// does. With `text_only` the agent does not read the code.
Map discover(const fs::path& hub, const Brief& brief, bool text_only, const AgentCall& call = {},
             const std::string& actor = "manager");
/// {`status` "proposed", "approved" or "discarded", `mode`, `at`, `by`, `requirement`, `attachments`,
/// `plan`}; empty without one.
Map proposal(const fs::path& hub);
/// Makes the plan's sections and cards: {`status`, `sections` added, `created` keys, `skipped` titles}. A
/// title that its section has already is skipped, so approving twice doubles nothing.
Map stamp_plan(const fs::path& hub, const Value& plan, const std::string& actor);
/// The proposal as it is afterwards.
Map discard_proposal(const fs::path& hub, const std::string& actor);

/// Makes cards in one section, which is added when the hub has none of that name or title: {`created`,
/// `skipped`}.
Map add_cards(const fs::path& hub, const std::string& section, const std::string& section_title,
              const Brief& brief, const std::string& actor, const AgentCall& call = {});

// ---- Epics and Stories. A key that is no node is refused before the agent is asked.

/// The first reading of a node that a person has filed: its read-back, a draft of its acceptance and, for an
/// Epic without children, Stories. {`created` keys}. Without an agent the task goes into the inbox.
Map intake(const fs::path& hub, const std::string& key, const std::string& actor, const AgentCall& call = {});

struct BreakdownWishes {
  std::string extra = {};     // what the agent should know besides the node's request
  std::string feedback = {};  // on the node's stored proposal, which is then revised
};
/// Proposes the technical cards that deliver a node; returns the proposal as `breakdown` does.
Map propose_breakdown(const fs::path& hub, const std::string& key, const BreakdownWishes& wishes,
                      const std::string& actor, const AgentCall& call);
/// The nodes for which cards are proposed that nobody has decided about, the oldest proposal first.
std::vector<std::string> proposed_nodes(const fs::path& hub);

// Each node has a proposal of its own. Without a `key` these mean the oldest one that nobody has decided
// about.

/// {`status` "proposed", "applied" or "discarded", `at`, `by`, `key`, `cards`, `note`}; empty without one.
Map breakdown(const fs::path& hub, std::string_view key = "");
/// Makes the proposed cards, all or none: {`status`, `story`, `created`}. `cards`: null for all, a list of
/// positions in the proposal (from 0), or the cards as a person edited them.
Map apply_breakdown(const fs::path& hub, const Value& cards, const std::string& actor,
                    std::string_view key = "");
/// {`status` "discarded"}, or "none" when nothing is proposed.
Map discard_breakdown(const fs::path& hub, const std::string& actor, std::string_view key = "");

/// Asks which of the record's planned cards that still exist the change makes outdated. Writes nothing.
replan_watch::ScopeVerdict judge_scope(const config::Config& cfg, const std::string& key,
                                       const replan_watch::ScopeRecord& record, const AgentCall& call);

}  // namespace tarnvel::discovery
