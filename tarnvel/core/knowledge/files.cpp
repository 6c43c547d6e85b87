/*
 * Lists the files that make up the knowledge base, gives each one class, and measures them against
 * the size limits. Trackers, pages and sources are added in that order to one collector that keeps
 * the first class of a path, so the order of the steps is part of the result. The budget scan
 * reads the listed files in parallel, and the report picks out those over the cap. Small helpers
 * for changelogs, the git root and the project's data stand at the end.
 */
#include <algorithm>
#include <unordered_set>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/tree.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/knowledge/shared.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sources.h"

namespace tarnvel::knowledge {
namespace {

constexpr double GIT_TIMEOUT = 10;  // seconds
// In bytes; a file of exactly this size is still taken.
constexpr std::uintmax_t LARGEST_SOURCE = 2 * 1024 * 1024;
constexpr std::string_view ARCHIVE = "_archive";

bool is_page(const std::string& name) { return suffix(name) == ".md"; }
bool is_hidden(const std::string& name) { return name.starts_with('_') || name.starts_with('.'); }

/// Collects files, each once: the first class wins.
class Files {
 public:
  void add(std::string_view file_class, std::string path) {
    // The set takes a copy of the path, so the path itself can still be moved into the list.
    if (seen_.insert(path).second) files_.push_back({std::string(file_class), std::move(path)});
  }
  // Empties the list but not the set of seen paths, so the collector is done after this call.
  std::vector<KnowledgeFile> take() { return std::move(files_); }

 private:
  std::unordered_set<std::string> seen_;
  std::vector<KnowledgeFile> files_;
};

// The sections come first, in their configured order, then the other folders under cards. A
// section's folder turns up in both lists, and the collector drops the second.
void add_trackers(const config::Config& cfg, Files& files) {
  std::vector<std::string> folders = cfg.section_order;
  for (std::string& name : list_names(cfg.cards)) {
    if (!is_hidden(name)) folders.push_back(std::move(name));
  }
  for (const std::string& folder : folders) {
    if (repository::is_page(cfg.cards / folder / config::TRACKER_FILENAME)) {
      files.add("tracker", "cards/" + folder + "/" + std::string(config::TRACKER_FILENAME));
    }
  }
}

// The archive needs a walk of its own: its name begins with an underscore, so the second walk
// passes it by. Inside the archive, names that begin with an underscore or a dot are taken as
// well.
void add_pages(const fs::path& hub, Files& files) {
  const fs::path docs = hub / "docs";
  const auto any = [](const std::string&) { return true; };
  for (const std::string& name : files_below(docs / ARCHIVE, any, is_page)) {
    files.add("archive", "docs/" + std::string(ARCHIVE) + "/" + name);
  }
  // Used for folders too, which keeps out all that lies below one like docs/.obsidian.
  const auto shown = [](const std::string& name) { return !is_hidden(name); };
  const auto shown_page = [](const std::string& name) { return !is_hidden(name) && is_page(name); };
  for (const std::string& name : files_below(docs, shown, shown_page)) {
    // The inbox is left for add_sources; added here, it would stay a "bible" page, as the first
    // class wins.
    if ("docs/" + name != REQUIREMENTS_INBOX) files.add("bible", "docs/" + name);
  }
}

/// The rest of the knowledge base is of use without them.
std::vector<sources::SourceFile> readable_sources(const config::Config& cfg) {
  try {
    return sources::list_sources(cfg);
  } catch (const OsError& e) {
    swallowed("the manager's sources were left out", e);
    return {};
  }
}

// Runs last, so a page in docs that is also registered as a source keeps its class as a page.
void add_sources(const config::Config& cfg, Files& files) {
  if (repository::is_page(cfg.root / REQUIREMENTS_INBOX))
    files.add("source", std::string(REQUIREMENTS_INBOX));
  for (const sources::SourceFile& source : readable_sources(cfg)) {
    const std::string kind = sources::_kind_of(source.rel);
    if (!source.exists || (kind != "markdown" && kind != "text")) continue;
    std::error_code error;
    // With an error code, a file that vanished since the listing is passed over instead of
    // throwing.
    const std::uintmax_t size = fs::file_size(cfg.root / source.rel, error);
    if (!error && size <= LARGEST_SOURCE) files.add("source", source.rel);
  }
}

// A last line without a line break counts too: "a\nb\nc" has two breaks and three lines, "a\n" has
// one line, and an empty text none.
int line_count(std::string_view text) {
  const auto ends = std::ranges::count(text, '\n');
  return static_cast<int>(ends) + (text.empty() || text.ends_with('\n') ? 0 : 1);
}

// Exactly KB_CAP bytes is still "warn"; one more is "over". The classes are named here, so a
// change to KB_GOVERNED alters the governed flag but not the verdict.
std::string verdict(const BudgetRow& row) {
  if (row.file_class != "bible" && row.file_class != "tracker") return "ok";
  return row.bytes > KB_CAP ? "over" : row.bytes >= KB_WARN ? "warn" : "ok";
}

}  // namespace

bool is_governed(std::string_view file_class) { return contains(KB_GOVERNED, file_class); }

// Adding 3 rounds up: 5 characters give 8 / 4 = 2 tokens. It counts characters, not bytes.
int est_tokens(std::string_view text) { return static_cast<int>((length(text) + 3) / 4); }

std::vector<KnowledgeFile> list_files(const fs::path& hub) { return list_files(config::load_config(hub)); }

std::vector<KnowledgeFile> list_files(const config::Config& cfg) {
  Files files;
  add_trackers(cfg, files);
  add_pages(cfg.root, files);
  add_sources(cfg, files);
  return files.take();
}

std::vector<BudgetRow> budget_scan(const fs::path& hub) {
  const std::vector<KnowledgeFile> files = list_files(hub);
  // One slot for each file lets the tasks write without a lock; a file that cannot be read leaves
  // its slot empty and gets no row.
  std::vector<std::optional<BudgetRow>> rows(files.size());
  parallel_for(files.size(), [&](std::size_t i) {
    try {
      const std::string text = read_bytes(hub / files[i].path);
      BudgetRow row = {files[i].file_class,
                       files[i].path,
                       static_cast<std::int64_t>(text.size()),
                       line_count(text),
                       est_tokens(text),
                       is_governed(files[i].file_class),
                       ""};
      row.verdict = verdict(row);
      rows[i] = std::move(row);
    } catch (const OsError&) {
      // Gone or closed: it has no size to judge.
    }
  });

  std::vector<BudgetRow> found;
  for (std::optional<BudgetRow>& row : rows) {
    if (row) found.push_back(*std::move(row));
  }
  return found;
}

BudgetReport budget_report(const fs::path& hub) {
  BudgetReport report;
  report.rows = budget_scan(hub);
  for (const BudgetRow& row : report.rows) {
    if (row.verdict != "over") continue;
    // Rounding can hide a small excess: 40961 bytes are shown as 40.0 KB.
    report.breaches.push_back(row.path + " (" + fixed(static_cast<double>(row.bytes) / 1024, 1) + " KB)");
  }
  report.ok = report.breaches.empty();
  return report;
}

// Each pair is the first line of an entry and the line after its last one that is not blank. Lines
// before the first "- " belong to no entry. The next "## " heading ends the search, so start must
// lie below the changelog's own heading.
std::vector<std::pair<std::size_t, std::size_t>> _changelog_entries(
    const std::vector<std::string_view>& lines, std::size_t start) {
  std::vector<std::pair<std::size_t, std::size_t>> entries;
  for (std::size_t i = start; i < lines.size() && !lines[i].starts_with("## "); ++i) {
    if (lines[i].starts_with("- ")) {
      entries.emplace_back(i, i + 1);
    } else if (!entries.empty() && !trim(lines[i]).empty()) {
      entries.back().second = i + 1;
    }
  }
  return entries;
}

// Empty when git gives no answer, whether hub is in no repository or the call failed.
std::optional<fs::path> git_root(const fs::path& hub) {
  const auto answer = identity::git_output({"rev-parse", "--show-toplevel"}, hub, GIT_TIMEOUT);
  return answer ? std::optional(fs::path(trim(*answer))) : std::nullopt;
}

Value _project_meta(const fs::path& hub) {
  const config::Config cfg = config::load_config(hub);
  return Map{{"id", cfg.project_id},
             {"name", cfg.project_name},
             {"code", cfg.project_code},
             {"profile", cfg.profile}};
}

}  // namespace tarnvel::knowledge
