#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/discovery.h"

/// What the sources of this library share.
namespace tarnvel::discovery {

using config::Config;

// ---- Stored proposals

inline constexpr std::string_view PROPOSED = "proposed", DISCARDED = "discarded";

/// A file of the folder of proposals; empty when it is missing or broken.
Map load_proposal(const fs::path& hub, std::string_view name);
/// Those whose file name begins so that nobody has decided about.
std::vector<Map> open_proposals(const fs::path& hub, std::string_view beginning);
void store_proposal(const fs::path& hub, std::string_view name, const Map& document);
/// The fields that say who gave a proposal its status, and when.
Map status_fields(std::string_view status, const std::string& actor);
/// Ends a stored proposal that is still open; false when there is none.
bool settle_proposal(const fs::path& hub, std::string_view name, std::string_view status,
                     const std::string& actor);

// ---- The agent's answers

/// Asks the agent, and gives the JSON object of its answer. `ValueError` that names `what` when there is
/// none that `fits`.
Value ask_agent(const AgentCall& call, const harness::AgentAsk& ask, std::string_view what,
                const std::function<bool(const Value&)>& fits);
/// A list of mappings, each with a title.
bool are_cards(const Value& cards);
/// On one line, and not longer than a title may be.
std::string _title(const Value& text);
/// The sections of a plan that has its shape, tidied: with the known keys only, and of a card only those that
/// can be used.
List tidy_sections(const Value& plan);
/// Asks for {`cards`, `note`}; both come tidied. An answer without any card is refused with its note.
Map ask_for_cards(const AgentCall& call, const harness::AgentAsk& ask);
/// Asks for a plan; its tidied sections.
List ask_for_plan(const AgentCall& call, const harness::AgentAsk& ask);

// ---- Prompts

harness::AgentAsk plan_ask(const Config& cfg, const std::string& requirement,
                           const std::vector<fs::path>& attachments, bool text_only);
harness::AgentAsk cards_ask(const Config& cfg, const std::string& section, const std::string& requirement,
                            const std::vector<fs::path>& attachments);
harness::AgentAsk intake_ask(const Config& cfg, const cards::CardRecord& node, bool with_stories);
/// `earlier` holds the cards to revise, or none.
harness::AgentAsk breakdown_ask(const Config& cfg, const cards::CardRecord& node,
                                const BreakdownWishes& wishes, const List& earlier);
harness::AgentAsk verdict_ask(const Config& cfg, const std::string& key,
                              const replan_watch::ScopeRecord& record,
                              const std::vector<cards::CardRecord>& planned);
/// Whether other nodes lie below nodes of the card's type.
bool is_outer(const Config& cfg, const cards::CardRecord& node);

// ---- Planning without an agent

struct Seed {
  std::string heading;  // the "# " heading that it follows, or ""
  Map card;
};
std::vector<Seed> seeds_of(const std::string& requirement, const std::vector<fs::path>& attachments);

// ---- Making cards

/// Makes tidied sections and their cards: {`sections`, `created`, `skipped`}. When a card cannot be written,
/// those before it stay.
Map make_planned(const fs::path& hub, const List& sections, const std::string& actor);
/// The key of a card that the engine has just written.
std::string key_of(const fs::path& card);

}  // namespace tarnvel::discovery
