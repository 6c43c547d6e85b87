#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// Indexes the knowledge base by headings and finds the sections that answer a query, so that readers take
/// line ranges instead of whole files.
namespace tarnvel::kb_search {

/// Terms with their counts, in order of first appearance.
using TermCounts = std::vector<std::pair<std::string, int>>;

/// From one heading of level 2 or 3 to the next. The sections of a text cover each of its lines once.
struct KbSection {
  std::string heading;
  int level = 1;                     // 1: what stands before the first heading
  int line_start = 1, line_end = 1;  // counted from 1, both inclusive
  int tokens = 0;
  std::string first_line;  // the first line worth showing, at most 160 characters
  TermCounts tf;
  int dl = 1;         // length in terms
  int all_terms = 1;  // the same, for callers that know it by this name
};

/// The search terms of a text, in order, repeats kept: words, and where a script has no blanks each pair of
/// neighbouring characters.
std::vector<std::string> terms(std::string_view text);
/// Never empty; no text makes it fail.
std::vector<KbSection> split_sections(std::string_view text);

struct Ranked {
  std::size_t position;  // in the list given
  double score;          // BM25, rounded to 4 decimals
};
/// The best `top` sections that hold a term of the query, best first. How rare a term is counts within the
/// list given.
std::vector<Ranked> rank(const std::vector<const KbSection*>& sections, std::string_view query, int top = 8);

struct KbFileEntry {
  std::string sha;  // SHA-256 of the file's bytes
  std::int64_t bytes = 0;
  int tokens = 0;
  std::string file_class;
  std::vector<KbSection> sections;
  std::optional<int> age;  // days since its last commit
};

struct KbIndex {
  std::string built_at;                                    // UTC
  std::vector<std::pair<std::string, KbFileEntry>> files;  // by path relative to the hub folder
  int scanned = 0;                                         // files that this build had to split
  int sections = 0;
};

inline constexpr std::string_view INDEX_NAME = "_kb_index.json";
fs::path index_path(const fs::path& hub);
/// The stored index; an empty one when there is none that can be used. With `wanted`, sections keep only
/// the counts of those terms, which makes reading much faster.
KbIndex load_index(const fs::path& hub, const std::optional<std::vector<std::string>>& wanted = {});
/// The stored index, built anew before when a file changed, came, went or was committed since. Reads only
/// files that may have changed.
KbIndex current_index(const fs::path& hub, const std::optional<std::vector<std::string>>& wanted = {});
/// Brings the index up to date, reading every file; splits only changed ones, or all with `force`. Stores
/// it (`save`) when the hub has a `docs` folder; `OsError` when that fails. Errors of the hub's
/// configuration pass.
KbIndex build_index(const fs::path& hub, bool force = false, bool save = true);
/// The same, but writes nothing while the stored index is of today and no file has changed or was committed.
void refresh_index(const fs::path& hub);

struct KbHit {
  std::string heading;
  int level = 1;
  int line_start = 1, line_end = 1;
  int tokens = 0;
  std::string first_line;
  std::string path;  // relative to the hub folder
  std::optional<int> age;
  double score = 0;

  Value to_json() const;
};
/// The best sections for a query, best first; in the files of `paths` alone when there are any. Searches
/// `index`, or, without one that holds files, the hub's `current_index`.
std::vector<KbHit> find_sections(const fs::path& hub, std::string_view query, int top = 8,
                                 const std::vector<std::string>& paths = {}, const KbIndex* index = nullptr);
/// The hit's lines as they stand now, without a last LF; "" when the file cannot be read.
std::string section_text(const fs::path& hub, const KbHit& hit);
/// A table with a line or two per hit, for agents to read.
std::string format_hits(const std::vector<KbHit>& hits);

}  // namespace tarnvel::kb_search
