/*
 * Answers a query with the best sections of the hub's pages and prints them. `find_sections` takes
 * a given index or gets a current one, gathers the wanted sections in a pool, has `rank` score
 * them by position and copies the winners into hits. `format_hits` turns those into a table of
 * line ranges, and `section_text` reads such a range from the file again, so it gives what stands
 * there at that moment.
 */
#include <algorithm>
#include <cmath>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/kb_search.h"

namespace tarnvel::kb_search {
namespace {

// Okapi BM25: how soon a repeated term stops counting, and how much a long section loses.
constexpr double K1 = 1.5;
constexpr double B = 0.75;

constexpr std::string_view NO_MATCH =
    "no section matches — try other words (the index covers the bible, the knowledge sources and the "
    "trackers)";
// The columns are 6, 5 and 4 wide, like the padding in `format_hits`; change them together.
constexpr std::string_view HEADER = " score  ~tok  age  location · heading";
constexpr std::string_view FOOTER =
    "read a hit by its RANGE (sed -n 'A,Bp' / Read offset+limit) — never the whole file";
constexpr std::size_t FIRST_LINE_SHOWN = 110;

int frequency(const KbSection& section, const std::string& term) {
  const auto found = std::ranges::find(section.tf, term, &TermCounts::value_type::first);
  return found == section.tf.end() ? 0 : found->second;
}

}  // namespace

std::vector<Ranked> rank(const std::vector<const KbSection*>& sections, std::string_view query, int top) {
  const std::vector<std::string> words = terms(query);
  if (words.empty() || sections.empty()) return {};

  const std::size_t width = words.size();
  // One row of `width` counts per section. All of them are gathered first because the weight of a
  // word needs the number of sections that hold it.
  std::vector<int> frequencies(sections.size() * width);
  std::vector<int> holders(width);
  double total_length = 0;
  for (std::size_t p = 0; p < sections.size(); ++p) {
    total_length += sections[p]->dl;
    for (std::size_t w = 0; w < width; ++w) {
      const int f = frequency(*sections[p], words[w]);
      frequencies[p * width + w] = f;
      holders[w] += f > 0;
    }
  }

  const auto n = static_cast<double>(sections.size());
  const double average_length = total_length / n;
  std::vector<Ranked> ranked;
  for (std::size_t p = 0; p < sections.size(); ++p) {
    double score = 0;
    for (std::size_t w = 0; w < width; ++w) {
      const int f = frequencies[p * width + w];
      if (f == 0) continue;
      // The + 1 keeps the weight above zero even for a word found everywhere: with two sections
      // that both hold it, ln(0.5 / 2.5 + 1) = 0.18. Without it, such a word would lower the
      // score.
      const double idf = std::log((n - holders[w] + 0.5) / (holders[w] + 0.5) + 1);
      score += idf * (f * (K1 + 1)) / (f + K1 * ((1 - B) + B * sections[p]->dl / average_length));
    }
    if (score > 0) ranked.push_back({p, score});
  }

  // Sorted before rounding, so scores that differ only behind the fourth digit keep their true
  // order. Equal ones stay in pool order.
  std::ranges::stable_sort(ranked, std::greater(), &Ranked::score);
  // A negative `top` gives no hits, and the smaller size keeps `resize` from adding empty ones.
  ranked.resize(std::min(ranked.size(), static_cast<std::size_t>(std::max(top, 0))));
  for (Ranked& hit : ranked) hit.score = round_to(hit.score, 4);
  return ranked;
}

Value KbHit::to_json() const {
  return Map{{"heading", heading},   {"level", level},      {"line_start", line_start},
             {"line_end", line_end}, {"tokens", tokens},    {"first_line", first_line},
             {"path", path},         {"age", or_null(age)}, {"score", score}};
}

std::vector<KbHit> find_sections(const fs::path& hub, std::string_view query, int top,
                                 const std::vector<std::string>& paths, const KbIndex* index) {
  KbIndex own;
  if (!index || index->files.empty()) {
    // The index is asked for with the terms of the query. `own` has to live as long as the pool,
    // which points into it.
    own = current_index(hub, terms(query));
    index = &own;
  }

  std::vector<const KbSection*> pool;
  std::vector<const std::pair<std::string, KbFileEntry>*> files;  // of each section in the pool
  for (const auto& file : index->files) {
    // Filtered before ranking, so the average length and the weights of the words come from the
    // named files alone.
    if (!paths.empty() && !contains(paths, file.first)) continue;
    for (const KbSection& section : file.second.sections) {
      pool.push_back(&section);
      files.push_back(&file);
    }
  }

  std::vector<KbHit> hits;
  for (const auto& [position, score] : rank(pool, query, top)) {
    const KbSection& section = *pool[position];
    const auto& [path, entry] = *files[position];
    hits.push_back({section.heading, section.level, section.line_start, section.line_end, section.tokens,
                    section.first_line, path, entry.age, score});
  }
  return hits;
}

std::string section_text(const fs::path& hub, const KbHit& hit) {
  std::string text;
  try {
    text = read_text(hub / hit.path, {.lossy = true});
  } catch (const OsError&) {
    return "";
  }
  std::string section;
  const std::vector<std::string_view> lines = lines_lf(text);
  // `line_end` counts from 1 and is included, so it serves unchanged as the end behind the last
  // index.
  const std::size_t end = std::min(lines.size(), static_cast<std::size_t>(std::max(hit.line_end, 0)));
  const auto start = static_cast<std::size_t>(std::max(hit.line_start, 1)) - 1;
  for (std::size_t i = start; i < end; ++i) {
    if (i > start) section += '\n';
    section += lines[i];
  }
  return section;
}

std::string format_hits(const std::vector<KbHit>& hits) {
  if (hits.empty()) return std::string(NO_MATCH);
  // 6 + 1 + 5 + 1 + 4 + 2 = 19 characters stand before the location.
  const std::string indent(19, ' ');  // the text stands under the location
  std::string table(HEADER);
  for (const KbHit& hit : hits) {
    const std::string age = hit.age ? std::to_string(*hit.age) + "d" : "—";
    table += "\n" + pad_left(fixed(hit.score, 2), 6) + " " + pad_left(std::to_string(hit.tokens), 5) + " " +
             pad_left(age, 4) + "  " + hit.path + ":L" + std::to_string(hit.line_start) + "-L" +
             std::to_string(hit.line_end) + " · " + hit.heading;
    if (!hit.first_line.empty()) {
      table += "\n" + indent + std::string(first(hit.first_line, FIRST_LINE_SHOWN));
    }
  }
  return table + "\n\n" + std::string(FOOTER);
}

}  // namespace tarnvel::kb_search
