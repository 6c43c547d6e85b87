/*
 * Works out what there is to read in a hub: one leading document, the configured knowledge sources
 * and the remaining pages of the built index. _reading_map goes through them in that order and
 * remembers each path it has listed, so that a page shown as index or source does not come again
 * among the docs. The leading document is carried whole when short and as a table of contents when
 * long. A source that is missing or cannot be read stays in the list, with a word in place of its
 * size.
 */
#include <algorithm>
#include <array>
#include <unordered_set>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/kb_search.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/resume/shared.h"

namespace tarnvel::resume {
namespace {

/// The first that exists leads into the project.
constexpr std::array<std::string_view, 5> INDEX_CHAIN = {
    "docs/execution-plan.md", "docs/summary.md", "execution-plan.md", "docs/README.md", "cards/roadmap.md"};

IndexDocument read_index_document(const fs::path& hub, const fs::path& path) {
  std::string text = read_loosely(path);
  IndexDocument index;
  index.path = relative_path(path, hub);
  index.tokens = knowledge::est_tokens(text);
  // size counts bytes, so letters outside ASCII weigh more than one. A document of exactly
  // KB_INDEX_CAP bytes is still inlined; one byte more leaves text unset and fills toc.
  if (text.size() <= static_cast<std::size_t>(knowledge::KB_INDEX_CAP)) {
    // In a text of nothing but line ends find_last_not_of returns npos, and npos + 1 wraps to 0,
    // so the whole text goes.
    text.erase(text.find_last_not_of('\n') + 1);
    index.text = std::move(text);
    return index;
  }
  for (kb_search::KbSection& section : kb_search::split_sections(text)) {
    // The title of the document is left out; entries start at "## ".
    if (section.level < 2) continue;
    index.toc.push_back(
        {std::move(section.heading), section.level, section.line_start, section.line_end, section.tokens});
  }
  return index;
}

SourceEntry source_entry(const fs::path& hub, const config::KnowledgeSource& source) {
  const fs::path path = hub / source.path;  // an absolute one stays
  SourceEntry entry;
  entry.kind = source.kind.empty() ? "—" : source.kind;
  entry.path = relative_path(path, hub);
  entry.note = trim(source.note);
  entry.exists = source.exists;
  // Existence and kind come from the resolved source, not from a fresh look at the disk. A file
  // that fails only when it is read is therefore told as unreadable, not as missing.
  if (!source.exists) {
    entry.size = "missing";
  } else if (source.is_dir) {
    entry.size = std::to_string(source.files.size()) + " file(s)";
  } else {
    try {
      const std::string ending = suffix(path.filename().string());
      if (ending == ".md" || ending == ".txt") {
        entry.tokens = knowledge::est_tokens(read_loosely(path));
        entry.size = "~" + _k(entry.tokens) + " tok";
      } else {
        // Files other than .md and .txt are not opened; 1200000 bytes are shown as "1,200,000 B"
        // and tokens is not set.
        entry.size = grouped(static_cast<std::int64_t>(fs::file_size(path))) + " B";
      }
    } catch (const OsError&) {
      entry.size = "unreadable";
    } catch (const fs::filesystem_error&) {
      entry.size = "unreadable";
    }
  }
  return entry;
}

/// What a page is about: its first real heading, else what it begins with.
std::string heading_of(const kb_search::KbFileEntry& page) {
  const auto section =
      std::ranges::find_if(page.sections, [](const kb_search::KbSection& s) { return s.level >= 2; });
  if (section != page.sections.end()) return section->heading;
  // A page with just "# Only a title" gives that title, and a page without sections gives an empty
  // heading.
  return page.sections.empty() ? "" : page.sections.front().heading;
}

}  // namespace

std::optional<fs::path> index_doc(const Config& cfg) {
  for (const std::string_view name : INDEX_CHAIN) {
    // A name that is_page turns down does not end the search; the next one in the chain is tried.
    if (repository::is_page(cfg.root / name)) return cfg.root / name;
  }
  return std::nullopt;
}

ReadingMap _reading_map(const Config& cfg) {
  ReadingMap map;
  std::unordered_set<std::string> listed;
  if (const auto path = index_doc(cfg)) {
    map.index = read_index_document(cfg.root, *path);
    // Paths are noted relative to the hub, the form in which the index keys its files; otherwise
    // the lookup below would miss them.
    listed.insert(map.index->path);
  }
  for (const config::KnowledgeSource& source : config::resolve_knowledge(cfg)) {
    map.sources.push_back(source_entry(cfg.root, source));
    listed.insert(map.sources.back().path);
  }
  // The counts of terms take most of the index, and are of no use here.
  for (const auto& [path, page] : kb_search::load_index(cfg.root, std::vector<std::string>()).files) {
    if (page.file_class != "bible" || listed.contains(path)) continue;
    map.docs.push_back({path, page.tokens, heading_of(page)});
  }
  // Makes the list independent of the order in which the index holds its files.
  std::ranges::sort(map.docs, {}, &DocEntry::path);
  return map;
}

}  // namespace tarnvel::resume
