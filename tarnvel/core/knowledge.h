#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/harness.h"

/// The hub's knowledge base in `docs/`: its files and their size budget, the material that waits to be
/// worked in, the build that writes it, the house rules of the code repositories.
///
/// Errors of the hub's configuration pass through every function that takes a hub.
namespace tarnvel::knowledge {

/// The classes of files that search covers.
inline constexpr std::array<std::string_view, 3> KB_GOVERNED = {"bible", "tracker", "source"};
/// A document up to this size is shown whole.
inline constexpr std::int64_t KB_INDEX_CAP = 24'000;
/// What an agent may read for one task, in tokens.
inline constexpr int KB_TASK_BUDGET = 20'000;
/// The size no page may exceed, and where its warning begins.
inline constexpr std::int64_t KB_CAP = 40'960, KB_WARN = 32'768;

bool is_governed(std::string_view file_class);

/// Characters ÷ 4, rounded up.
int est_tokens(std::string_view text);

struct KnowledgeFile {
  std::string file_class;  // tracker, archive, bible or source
  std::string path;        // relative to the hub folder, with "/"
};
/// All files of the knowledge base, each once, by class in the order above. Reads none of them.
std::vector<KnowledgeFile> list_files(const fs::path& hub);

struct BudgetRow {
  std::string file_class, path;
  std::int64_t bytes = 0;
  int lines = 0, tokens = 0;
  bool governed = false;
  std::string verdict = "ok";  // or "warn", "over"
};
/// The files that can be read, in the order of `list_files`.
std::vector<BudgetRow> budget_scan(const fs::path& hub);

struct BudgetReport {
  bool ok = true;
  std::vector<std::string> breaches;  // "docs/api.md (43.1 KB)"
  std::vector<BudgetRow> rows;
};
BudgetReport budget_report(const fs::path& hub);

/// The entries of a changelog that begins at line `start`: indices of the first line and behind the last.
std::vector<std::pair<std::size_t, std::size_t>> _changelog_entries(
    const std::vector<std::string_view>& lines, std::size_t start);
/// The folder of the git repository around the hub; nothing outside one.
std::optional<fs::path> git_root(const fs::path& hub);
/// {`id`, `name`, `code`, `profile`}.
Value _project_meta(const fs::path& hub);

/// A document that is new or changed since it was last worked into the knowledge base.
struct PendingInput {
  std::string id;  // 12 hexadecimal digits made from the path
  std::string path, kind, note;
  std::string why;  // "new" or "changed"

  Value to_json() const;
};
std::vector<PendingInput> pending_analysis(const fs::path& hub);
/// Their paths alone.
std::vector<std::string> pending_sources(const fs::path& hub);

/// What the web app shows of the knowledge base: {`status`, `built`, `full_reindex`, `pending`, `pages`,
/// `conventions`}.
Value init_state(const fs::path& hub);
/// Makes the change, and has the next build read everything again unless that gives false. Nothing is changed
/// while the knowledge base's state cannot be read. What `change` gives.
bool mark_full_reindex(
    const fs::path& hub, const std::function<bool()>& change = [] { return true; });
/// Nothing of what waits now is to be worked in.
void ignore_pending(const fs::path& hub);
/// A person has seen one waiting input: {`ok`, `entry`}, or {`ok` false, `error`}.
Value ack_pending(const fs::path& hub, const std::string& id, const std::string& by, const std::string& note);
/// A person's "accept" or "rework" of a page: {`ok`, `page`}, or {`ok` false, `error`}.
Value review_action(const fs::path& hub, const std::string& path, const std::string& action,
                    const std::string& by);

struct BuildArgs {
  std::string mode = "incremental";  // or "full"
  /// Only these inputs.
  std::optional<std::vector<std::string>> source_rels = std::nullopt;
  /// What a person wants the agent to know about them.
  std::optional<std::string> ingest_note = std::nullopt;
  /// House-rule files to leave out from now on, as `<repository id>/<file>`.
  std::optional<std::vector<std::string>> conventions_exclude = std::nullopt;
  harness::AgentCall call = {};
};
/// Has the agent work the inputs and the code into the pages of `docs/`; `RuntimeError` when it fails, and
/// the inputs wait on. Without an agent, writes `docs/summary.md` from what the hub itself knows, unless a
/// person wrote that file. {`mode`, `analyzed`}: "ingest", "create", "full" or "incremental", and how many
/// inputs were read.
Value build_knowledge(const fs::path& hub, const BuildArgs& args = {});

/// The section of a procedure that names the rule files of the code repositories; "" without any.
std::string house_rules_block(const fs::path& hub);

}  // namespace tarnvel::knowledge
