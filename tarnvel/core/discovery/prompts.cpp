/*
 * Builds the prompts that the planning functions send to an agent. An ask is put together by plain
 * concatenation: the task, the material it is about, usually the work that exists and the team's
 * know-how, and last the shape of the answer. The wording follows the hub's config, such as the
 * names of its tiers, whether it plans in hours and whether code is involved. The field names in
 * the example answers are those that the planning code reads back, so the two have to change
 * together.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/discovery/shared.h"
#include "tarnvel/core/prompt_parts.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::discovery {
namespace {

using cards::CardRecord;
using prompt_parts::listed;
using prompt_parts::verbatim;

/// More titles would crowd out the task.
constexpr std::size_t MOST_TITLES = 400;

// Slots such as {name} and {reading} are filled by `fill`. The task ends with a newline inside the
// raw string, so that the part appended to it starts on a line of its own.
constexpr std::string_view PLAN_TASK =
    R"(Plan the work on the project "{name}": divide it into sections (workstreams) and give each its cards. The manager reads your plan and approves or drops it. {reading}
)";
constexpr std::string_view CARDS_TASK =
    R"(Plan new cards for the section {section} of the project "{name}". They are made as you answer them, so plan what the requirement asks for and no more. {reading}
)";
constexpr std::string_view INTAKE_TASK =
    R"(The manager has just filed the {tier} {key}, "{title}". Read the request back in your own words, so that a misunderstanding shows now: what is wanted, for whom, and what is left open. Then draft its acceptance: outcomes that the manager can observe, in business language, without technical words. {reading}
)";
constexpr std::string_view STORIES_TASK =
    R"(Also divide it into the {tier} nodes that deliver it, each of use by itself and with a read-back of its own.
)";
constexpr std::string_view BREAKDOWN_TASK =
    R"(Break the {tier} {key}, "{title}", down into the {cards} that deliver its request and meet its acceptance. A person reads your proposal before any card is made. {reading}
)";
// Added for outer nodes only. propose_breakdown fills in the node's own title where an answer
// leaves "story" out all the same.
constexpr std::string_view NAME_STORIES =
    R"(Every card must name in "story" the title of the {tier} it belongs to: one that is listed below, or a new one.
)";
constexpr std::string_view VERDICT_TASK =
    R"(The manager has changed the request or the acceptance of {key} after its cards were planned. Judge each planned card: it is outdated when, done as it is written, it would build something that is no longer wanted, or build it wrongly. Say in the summary what the change asks for that no card covers.
)";

constexpr std::string_view READ_CODE =
    "Read `docs/execution-plan.md` of the hub, when it is there, and the code that the work touches; "
    "change no file.";
constexpr std::string_view READ_PLAN =
    "Read `docs/execution-plan.md` of the hub, when it is there; change no file.";
// Takes the place of the other two when a plan is asked for with `text_only`.
constexpr std::string_view READ_WORDS_ONLY =
    "Plan from the requirement and the attachments alone: do not read the code repositories, and change no "
    "file.";

// {size} and {files} have no space or comma before them here, because their fills bring their own;
// left empty, they leave no gap in the sentence.
constexpr std::string_view CARD_RULES = R"(
A card is one piece of work{size} that {worker} can finish in {time}. Its "summary" stands by itself: what exists today, what the card delivers{files}. "depends" lists the titles of cards of your answer, or the keys of existing cards, that must be done first. "story" is the title of the {story} that it belongs to. Only "title" is required.
)";
// The outer braces are part of the JSON, while {hours} and {layer} are slots. Both stand right
// behind a value, so their fills start with a comma.
constexpr std::string_view CARD_EXAMPLE =
    R"({"title": "Export the report as CSV"{hours}{layer}, "summary": "…", "depends": [], "story": "Reports"})";
// Has no outer braces: intake_ask adds them after it has appended STORIES_EXAMPLE, if wanted,
// which therefore starts with a comma.
constexpr std::string_view INTAKE_EXAMPLE =
    R"("readback": "You want …", "acceptance": ["A member can …", "The list shows …"])";
constexpr std::string_view STORIES_EXAMPLE = R"(, "stories": [{"title": "Reserve a tool", "readback": "…"}])";
// judge_scope needs "cards" to be a list and takes "summary" from beside it; verdict_on finds an
// entry by its "key" and reads "outdated" and "why".
constexpr std::string_view VERDICT_EXAMPLE =
    R"({"cards": [{"key": "AB-12", "outdated": true, "why": "one sentence"}], "summary": "two sentences at most"})";

constexpr std::string_view ANSWER_RULE = R"(
Write all texts {language}. The shape of your answer:

{example}

Answer with the JSON object only.
)";

// A node shows its tier and any other card its status, as in "AB-12 (Story) Reserve a tool" for a
// tier labelled Story.
std::string card_line(const Config& cfg, const CardRecord& card) {
  const std::string tier = card.node ? cfg.tier_label(card.type) : card.status;
  return card.key + " (" + tier + ") " + collapse(card.task);
}

/// The sections and what is planned in them. Of very many cards those of the section `first` are named, then
/// those that are still open.
std::string existing_work(const Config& cfg, const std::string& first = "") {
  std::vector<std::string> sections;
  for (const config::Section& section : cfg.sections) sections.push_back(section.name + ": " + section.title);

  std::vector<std::pair<int, std::string>> ranked;
  for (const cards::SectionCards& section : is_dir(cfg.cards) ? cards::collect(cfg) : cards::Sections()) {
    for (const CardRecord& card : section.cards) {
      // The rank is 0 for open cards of `first`, 1 for its done ones, 2 for open cards elsewhere
      // and 3 for done ones elsewhere. Without a `first`, named sections share ranks 2 and 3, so
      // open cards simply come before done ones.
      const int rank = (section.section == first ? 0 : 2) + (card.bucket == "done" ? 1 : 0);
      if (!card.unscheduled) ranked.emplace_back(rank, section.section + " · " + card_line(cfg, card));
    }
  }
  // The sort has to be stable, so that cards of equal rank keep the order in which they were
  // collected.
  std::ranges::stable_sort(ranked, {}, [](const auto& entry) { return entry.first; });
  std::vector<std::string> titles;
  for (std::size_t i = 0; i < std::min(ranked.size(), MOST_TITLES); ++i) titles.push_back(ranked[i].second);
  // With 450 cards, 400 are named and the last line says "and 50 more in" with the folder, so the
  // agent knows that the list is cut and where the rest is.
  if (ranked.size() > MOST_TITLES) {
    titles.push_back("and " + std::to_string(ranked.size() - MOST_TITLES) + " more in " +
                     path_text(cfg.cards));
  }
  return listed("The sections that exist:", sections) +
         listed("The cards that exist; plan none of them again:", titles);
}

/// The node's sections but for its log, and the files that came with it.
std::string node_material(const Config& cfg, const CardRecord& node) {
  std::string text;
  for (const sections::CardSection& section : sections::split_sections(read_text(node.path))) {
    // Only writable sections go into the prompt; this is what leaves the log out.
    if (section.writable) text += section.block;
  }
  std::vector<std::string> files;
  const auto folder = cfg.files_of(node.key);
  for (const std::string& name : folder ? list_names(*folder) : std::vector<std::string>()) {
    const fs::path file = *folder / name;
    // Only a regular file with a plain name that stays inside the hub's root is named to the
    // agent; other entries of the folder are skipped silently.
    if (is_plain_name(name) && is_file(file) && repository::stays_inside(cfg.root, file)) {
      files.push_back(path_text(file));
    }
  }
  return verbatim("the card " + node.key, trim(text)) + listed("Its attachments; read them:", files);
}

bool has_hours(const Config& cfg) { return cfg.scheduling == "time"; }
/// Cards of a type of their own are seldom about software.
bool is_technical(const Config& cfg) { return cfg.hierarchy_leaf.empty(); }
// A hub with a card type of its own still counts as having code once it lists repositories. The
// worker, the time and the reading instructions all depend on this.
bool has_code(const Config& cfg) { return is_technical(cfg) || !cfg.code_repos.empty(); }

std::string reading(const Config& cfg) { return std::string(has_code(cfg) ? READ_CODE : READ_PLAN); }

std::string card_rules(const Config& cfg) {
  const bool code = has_code(cfg);
  // Used only when the hub schedules by time; with limits of 2 and 6 the rule then reads "one
  // piece of work of 2 to 6 hours that".
  const std::string size = " of " + cfg.est_min.text + " to " + cfg.est_max.text + " hours";
  return fill(CARD_RULES, {{"size", has_hours(cfg) ? size : ""},
                           {"worker", code ? "a developer" : "one person"},
                           {"time", code ? "a fresh session" : "one go"},
                           {"files", code ? ", which files it touches" : ""},
                           {"story", is_technical(cfg) || cfg.hierarchy.empty()
                                         ? "feature"
                                         : cfg.tier_label(cfg.hierarchy.back().type)}});
}

/// What the hub's people have written down about planning, and the facts that they were asked for.
std::string know_how(const Config& cfg, std::initializer_list<std::string_view> roles) {
  std::vector<std::string> texts;
  // Guidance is joined in the order of `roles`, and a role for which the hub has written nothing
  // is skipped.
  for (const std::string_view role : roles) {
    const auto guidance = cfg.hub_guidance.find(std::string(role));
    if (guidance != cfg.hub_guidance.end()) texts.emplace_back(trim(guidance->second));
  }
  return prompt_parts::business(cfg) + verbatim("how this team plans", join(texts, "\n\n"));
}
std::string card_know_how(const Config& cfg) { return know_how(cfg, {"build-ai-card", "ground-card"}); }

std::string answer_rule(const Config& cfg, const std::string& example) {
  return fill(ANSWER_RULE,
              {{"language", prompt_parts::in_language(cfg, "the request")}, {"example", example}});
}

std::string card_example(const Config& cfg) {
  // These follow the same switches as the rules: a technical hub that schedules by time shows both
  // "hours" and "layer", and a hub with neither trait shows an example without them.
  return fill(CARD_EXAMPLE, {{"hours", has_hours(cfg) ? R"(, "hours": 4)" : ""},
                             {"layer", is_technical(cfg) ? R"(, "layer": "backend")" : ""}});
}

std::string cards_example(const Config& cfg) {
  return R"({"cards": [)" + card_example(cfg) + R"(], "note": "what a person should know, or nothing"})";
}

// One set of fields serves both the intake and the breakdown task; INTAKE_TASK has no {cards}
// slot, so that field goes unused there.
Fields node_fields(const Config& cfg, const CardRecord& node) {
  return {{"tier", cfg.tier_label(node.type)},
          {"key", node.key},
          {"title", collapse(node.task)},
          {"cards", (is_technical(cfg) ? "technical" : cfg.tier_label(cfg.hierarchy_leaf)) + " cards"},
          {"reading", reading(cfg)}};
}

// Needs a hierarchy that is not empty. Both uses are for outer nodes, which exist only with two
// tiers or more.
Fields inner_tier(const Config& cfg) { return {{"tier", cfg.tier_label(cfg.hierarchy.back().type)}}; }

harness::AgentAsk brief_ask(const Config& cfg, const std::string& task, const std::string& requirement,
                            const std::vector<fs::path>& attachments, const std::string& rest) {
  harness::AgentAsk ask;
  std::vector<std::string> paths;
  // Each attachment is named in the prompt and also passed to let_read for this ask, since a brief
  // may point to files outside the hub's folder.
  for (const fs::path& file : attachments) {
    paths.push_back(path_text(file));
    prompt_parts::let_read(ask, cfg.root, file);
  }
  ask.prompt =
      task + verbatim("the requirement", requirement) + listed("The attachments; read them:", paths) + rest;
  return ask;
}

}  // namespace

// With a single tier the first type is also the last, so its nodes take cards directly and no
// stories come in between. A true result also guarantees that `hierarchy.back()` exists and is
// another entry than the front.
bool is_outer(const Config& cfg, const CardRecord& node) {
  return cfg.hierarchy.size() > 1 && node.type == cfg.hierarchy.front().type;
}

harness::AgentAsk plan_ask(const Config& cfg, const std::string& requirement,
                           const std::vector<fs::path>& attachments, bool text_only) {
  // `text_only` changes just the reading instructions; the existing sections and cards are still
  // listed, so that the plan does not repeat them.
  const std::string task = fill(
      PLAN_TASK,
      {{"name", cfg.project_name}, {"reading", text_only ? std::string(READ_WORDS_ONLY) : reading(cfg)}});
  const std::string example =
      R"({"sections": [{"name": "reports", "title": "Reports", "cards": [)" + card_example(cfg) + "]}]}";
  return brief_ask(cfg, task, requirement, attachments,
                   existing_work(cfg) + card_know_how(cfg) + card_rules(cfg) + answer_rule(cfg, example));
}

harness::AgentAsk cards_ask(const Config& cfg, const std::string& section, const std::string& requirement,
                            const std::vector<fs::path>& attachments) {
  const std::string task = fill(
      CARDS_TASK, {{"section", literal(section)}, {"name", cfg.project_name}, {"reading", reading(cfg)}});
  // Naming the section here puts its cards at the head of the existing work, so they are the last
  // to be cut when there are too many.
  return brief_ask(cfg, task, requirement, attachments,
                   existing_work(cfg, section) + card_know_how(cfg) + card_rules(cfg) +
                       answer_rule(cfg, cards_example(cfg)));
}

harness::AgentAsk intake_ask(const Config& cfg, const CardRecord& node, bool with_stories) {
  std::string task = fill(INTAKE_TASK, node_fields(cfg, node)), example(INTAKE_EXAMPLE);
  // The task and the example grow together: asking for stories without showing their shape, or the
  // reverse, would give the agent conflicting instructions.
  if (with_stories) {
    task += fill(STORIES_TASK, inner_tier(cfg));
    example += STORIES_EXAMPLE;
  }
  return {task + node_material(cfg, node) + existing_work(cfg) + know_how(cfg, {"build-functional-card"}) +
          answer_rule(cfg, "{" + example + "}")};
}

harness::AgentAsk breakdown_ask(const Config& cfg, const CardRecord& node, const BreakdownWishes& wishes,
                                const List& earlier) {
  std::string prompt = fill(BREAKDOWN_TASK, node_fields(cfg, node));
  if (is_outer(cfg, node)) prompt += fill(NAME_STORIES, inner_tier(cfg));
  prompt += node_material(cfg, node) + verbatim("what the person adds", wishes.extra);
  // The caller passes earlier cards only for a revision. They stand before the feedback, which
  // refers to them.
  if (!earlier.empty()) prompt += verbatim("your earlier proposal, to be revised", json_pretty(earlier));
  prompt += verbatim("what the person wants changed", wishes.feedback);

  // The node's own descendants get a list of their own, because the general list of existing cards
  // may be cut before it reaches them.
  std::vector<std::string> below;
  for (const CardRecord& card : nodes::descendants(cfg, node.key)) below.push_back(card_line(cfg, card));
  return {prompt + listed("Below it already; plan only what is missing:", below) + existing_work(cfg) +
          card_know_how(cfg) + card_rules(cfg) + answer_rule(cfg, cards_example(cfg))};
}

harness::AgentAsk verdict_ask(const Config& cfg, const std::string& key,
                              const replan_watch::ScopeRecord& record,
                              const std::vector<CardRecord>& planned) {
  std::string prompt = fill(VERDICT_TASK, {{"key", key}});
  for (const replan_watch::RecordSection& section : record.sections) {
    // An empty side is written as "(nothing)", so that a section that was added or emptied can be
    // told from one that was reworded.
    prompt += verbatim(section.heading + ", before", trimmed_text(section.before, "(nothing)")) +
              verbatim(section.heading + ", after", trimmed_text(section.after, "(nothing)"));
  }
  std::vector<std::string> lines;
  for (const CardRecord& card : planned) {
    // The summary is shown only if it says more than the title, so a card whose summary repeats
    // its task takes up no extra words.
    const std::string summary = collapse(nodes::summary_of(card));
    lines.push_back(card_line(cfg, card) + (summary.empty() || summary == card.task ? "" : " — " + summary) +
                    " · " + path_text(card.path));
  }
  // The lines carry each card's key, by which verdict_on matches the answer, and its path, so that
  // the agent can open the full card.
  return {prompt + listed("The planned cards; read them, and change no file:", lines) +
          answer_rule(cfg, std::string(VERDICT_EXAMPLE))};
}

}  // namespace tarnvel::discovery
