/*
 * Has an agent write the pages of the knowledge base and books the result in the hub's state. The
 * state is read first and decides the work; the pages are then fingerprinted, the agent runs, and
 * a second set of fingerprints shows what it wrote, changed or removed. Inputs are settled and
 * pages marked for review only when the agent has answered well and the plan page is there, so
 * after a failed run the same inputs still wait.
 */
#include <map>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/knowledge/shared.h"
#include "tarnvel/core/prompt_parts.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::knowledge {
namespace {

using prompt_parts::listed;

// The names in braces must match the keys that ask_for hands to fill; a new one here needs its
// value there.
constexpr std::string_view PROMPT =
    R"(Build the knowledge base of the project "{name}" in {docs}: the pages that an agent reads before it works on a card.
{material}
Write or bring up to date:
- `execution-plan.md`: what the project is, its repositories, its golden rules, and which page to read for what. At most {index_cap} bytes, for it is always read whole.
- One pattern page for each stack or repository: how things are built there, with the files to take as models.
- `runtime-testing.md`: how to start the product and check a change in it.
- A page for each further subject of the material.
{rework}
Rules:
- One subject a file, under 40 KB. Its first "## " heading names the subject, for lists of pages show that one; the others say what stands below them.
- Each statement names its source. List contradictions; do not settle them.
- No passwords, keys or other secrets.
- Write {language}.
- Change nothing but the `*.md` files of that folder. Leave `requirements-inbox.md`, `_archive` and hand-written pages that are still right as they are.
)";

/// The fingerprint of each page, by its path.
std::map<std::string, std::string> page_marks(const config::Config& cfg) {
  // Two of these maps, from before and after a run, are compared path by path. Only the class
  // "bible" counts, so trackers, archived pages and sources never come up for review through a
  // build.
  std::map<std::string, std::string> marks;
  for (const KnowledgeFile& file : list_files(cfg)) {
    if (file.file_class != "bible") continue;
    try {
      marks[file.path] = sha256_hex(read_bytes(cfg.root / file.path));
    } catch (const OsError&) {
      // a page that cannot be read is none to review
    }
  }
  return marks;
}

/// What one build has the agent do.
struct Work {
  bool whole;  // the code is read all through, not only where the inputs touch it
  std::vector<Input> inputs;
  std::vector<std::string> rework = {};  // absolute paths of pages
};

// An incremental build takes the waiting inputs alone; the other modes start from all of them, and
// "ingest" then keeps just those named in source_rels. Pages sent back are added in each mode.
Work work_of(const config::Config& cfg, const Value& state, const std::string& mode, const BuildArgs& args) {
  Work work = {mode == "create" || mode == "full",
               mode == "incremental" ? waiting_inputs(cfg, state) : all_inputs(cfg, state)};
  // A list that is present but empty leaves no input at all, which is not the same as no list.
  if (args.source_rels) {
    std::erase_if(work.inputs,
                  [&](const Input& input) { return !contains(*args.source_rels, input.shown.path); });
  }
  for (const auto& [path, page] : state.get("pages").map()) {
    const fs::path file = cfg.root / path;
    // The path comes from the state file and may be out of date, so a page that is gone or lies
    // outside docs is not given to the agent.
    if (page.get("status") == "rework" && is_file(file) && is_inside(file, cfg.root / "docs")) {
      work.rework.push_back(path_text(file));
    }
  }
  return work;
}

harness::AgentAsk ask_for(const config::Config& cfg, const Work& work, const std::string& note) {
  harness::AgentAsk ask = {.write = true};
  std::vector<std::string> inputs, repositories, rules;
  for (const Input& input : work.inputs) {
    // Inputs may lie outside the hub, such as ../material/brief.md, so the agent gets the resolved
    // path and leave to read it.
    const fs::path file = resolve(cfg.root / input.shown.path);
    inputs.push_back(path_text(file) + (input.shown.note.empty() ? "" : " — " + one_line(input.shown.note)));
    prompt_parts::let_read(ask, cfg.root, file);
  }
  for (const config::CodeRepo& repo : cfg.code_repos) {
    // A repository that is configured but has no folder here is not named.
    if (is_dir(repo.path)) repositories.push_back(repo.id + ": " + repo.path);
  }
  for (const HouseRule& rule : house_rules(cfg)) {
    if (rule.used) rules.push_back(path_text(resolve(cfg.root / rule.path)));
  }

  const std::string material =
      listed("Read this material:", inputs) +
      listed(work.whole ? "Read the code repositories:"
                        : "Of the code repositories, read only what the material touches:",
             repositories) +
      listed("Read their house rules, and name them instead of copying them:", rules) +
      prompt_parts::verbatim("the manager's note", note);
  // Braces inside a value stay as they are: the note "mind {the} prices" reaches the agent
  // unchanged.
  ask.prompt =
      fill(PROMPT, {{"name", cfg.project_name},
                    {"docs", path_text(cfg.root / "docs")},
                    {"material", material},
                    {"index_cap", std::to_string(KB_INDEX_CAP)},
                    {"rework", listed("A person has sent these pages back; write them anew:", work.rework)},
                    {"language", prompt_parts::in_language(cfg, "the cards")}});
  return ask;
}

}  // namespace

// Returns how many inputs were given to the agent, and throws when the run fails or leaves no plan
// page.
std::size_t build_with_agent(const config::Config& cfg, const std::string& mode, const BuildArgs& args) {
  const Value state_before = state_to_change(cfg.root);
  const Work work = work_of(cfg, state_before, mode, args);
  // A create or full build goes on even without inputs, since the code itself is to be read.
  // Otherwise the agent is not called and the state stays as it was.
  if (!work.whole && work.inputs.empty() && work.rework.empty()) return 0;

  // Must be taken before the call, or there would be nothing to tell the agent's changes by.
  const auto before = page_marks(cfg);
  repository::require_inside(cfg.root, cfg.root / "docs");
  make_folders(cfg.root / "docs");
  const harness::AgentReply reply = args.call(ask_for(cfg, work, args.ingest_note.value_or("")));
  if (!reply.ok) throw RuntimeError(reply.error);
  // A good reply is not enough: mode_of goes by this page, and without it the next build would be
  // a "create" again.
  if (!is_file(cfg.root / EXECUTION_PLAN))
    throw RuntimeError("the agent wrote no " + std::string(EXECUTION_PLAN));

  const auto after = page_marks(cfg);
  return change_state(cfg.root, [&](Value& state) {
    const std::string now = utc_seconds(wall_now());
    state["built"] = Map{{"at", now}, {"mode", mode}, {"agent", true}};
    // One that was asked for while the agent worked is still to come.
    if (work.whole && truthy(state_before.get("full_reindex"))) state["full_reindex"] = false;
    // With the marks of before the run: what was changed since then waits again.
    for (const Input& input : work.inputs) settle(state, input, "analysed", "agent", "");
    // Pages that went away during the run lose their entry, so that nobody is asked to review
    // them.
    for (const auto& [path, mark] : before) {
      if (!after.contains(path)) state["pages"].make_map().erase(path);
    }
    // A page with the same fingerprint keeps its entry, so an accepted one stays accepted. A new
    // or rewritten one becomes "new", even if it was accepted or sent back before.
    for (const auto& [path, mark] : after) {
      const auto old = before.find(path);
      if (old != before.end() && old->second == mark) continue;
      state["pages"][path] = Map{{"status", "new"}, {"by", "agent"}, {"at", now}};
    }
    return work.inputs.size();
  });
}

}  // namespace tarnvel::knowledge
