/*
 * One command serves three purposes, and its options choose between listing the sources, measuring
 * the docs and searching them. The listing merges registered files, inputs that wait for analysis
 * and entries of the configuration that do not exist. Measuring is the only one that can return 1,
 * so a script can use it as a check.
 */
#include <algorithm>
#include <iostream>
#include <map>

#include "tarnvel/base/text.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/kb_search.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/sources.h"

namespace tarnvel::cli {

namespace {

constexpr std::size_t KIND_WIDTH = 8, BYTES_WIDTH = 8, LINES_WIDTH = 6;

// An empty note or state leaves out its column together with the spaces before it. Notes are
// folded to one line, so "the\nplan" prints as "the plan" and each source keeps one row.
void print_source(std::string_view kind, const std::string& path, const std::string& note,
                  std::string_view state) {
  std::cout << pad_right(kind, KIND_WIDTH) << "  " << path;
  if (!note.empty()) std::cout << "  " << one_line(note);
  if (!state.empty()) std::cout << "  " << state;
  std::cout << "\n";
}

int print_sources(const fs::path& hub) {
  std::map<std::string, knowledge::PendingInput> waiting;
  // Keyed by path, so that the loop over the registered files can look its inputs up and strike
  // them off.
  for (knowledge::PendingInput& input : knowledge::pending_analysis(hub)) waiting[input.path] = input;
  const std::vector<sources::SourceFile> files = sources::list_sources(hub);
  bool any = !files.empty() || !waiting.empty();
  for (const sources::SourceFile& file : files) {
    // Erasing both answers whether the file waits and removes it, so the next loop prints only
    // waiting inputs that are not registered. A file that is gone shows "missing" even if it also
    // waits.
    const bool waits = waiting.erase(file.rel) > 0;
    print_source(file.kind, file.rel, file.note, !file.exists ? "missing" : waits ? "waiting" : "");
  }
  for (const auto& [path, input] : waiting) print_source(input.kind, path, input.note, "waiting");
  for (const config::KnowledgeSource& entry : config::resolve_knowledge(config::load_config(hub))) {
    // Existing entries of the configuration are passed over; only those whose path leads nowhere
    // get a row.
    if (entry.exists) continue;
    print_source(entry.kind, entry.path, entry.note, "missing");
    any = true;
  }
  if (!any) std::cout << "the hub has no knowledge sources yet\n";
  return 0;
}

int print_budget(const fs::path& hub) {
  knowledge::BudgetReport report = knowledge::budget_report(hub);
  // Rows that no limit governs are dropped before sorting. The largest files then come first, and
  // files of equal size keep the report's order.
  std::erase_if(report.rows, [](const auto& row) { return !row.governed; });
  std::ranges::stable_sort(report.rows, std::greater(), &knowledge::BudgetRow::bytes);
  for (const knowledge::BudgetRow& row : report.rows) {
    const std::string_view mark = row.verdict == "over" ? "❌" : row.verdict == "warn" ? "⚠" : "ok";
    std::cout << pad_left(std::to_string(row.bytes), BYTES_WIDTH) << " "
              << pad_left(std::to_string(row.lines), LINES_WIDTH) << "  " << pad_right(mark, 2) << "  "
              << row.path << "\n";
  }
  return report.ok ? 0 : 1;
}

int run_knowledge(const Call& call) {
  // An option that was given counts even if its text is empty, since the tests look at the
  // optional and not at the string.
  const std::optional<std::string> query = call.value("--find");
  if (query && call.has("--budget")) throw UsageError("--find and --budget do not go together");
  if (call.has("--budget")) return print_budget(call.hub());
  if (!query) return print_sources(call.hub());
  std::cout << kb_search::format_hits(kb_search::find_sections(call.hub(), *query)) << "\n";
  return 0;
}

constexpr Command COMMANDS[] = {
    {"knowledge", "[--find QUERY] [--budget]",
     "list the knowledge sources, find sections of the docs, or check their sizes", run_knowledge},
};

}  // namespace

Commands knowledge_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
