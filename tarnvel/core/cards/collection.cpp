/*
 * Finds the section folders of a hub, gathers the card files below each one and reads them in
 * parallel into records. `section_files` does the listing alone and returns folders by name;
 * `card_files` and `collect_with_skipped` build on it and bring the sections into the configured
 * order at their end. A file's place is settled before it is read, so thread timing cannot change
 * the result. Failure to list the cards folder itself is thrown, while folders further down that
 * cannot be listed just add no files.
 */
#include <algorithm>
#include <system_error>
#include <unordered_map>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/cards/record.h"

namespace tarnvel::cards {
namespace {

/// A card file with the keys of its order; ties are broken by the folder, so that a listing never depends on
/// the file system.
struct Candidate {
  FileOrder order;
  fs::path path;

  // zeta/T1.md and zeta/old/T1.md have equal orders, so their paths decide; T2.md and T10.md are
  // settled by the name without a look at the folder.
  bool operator<(const Candidate& other) const {
    return order == other.order ? path_less(path, other.path) : order < other.order;
  }
};

bool is_card_name(std::string_view name) {
  // On Windows T1.MD counts as a card too; elsewhere the ending must be exactly ".md". The
  // underscore keeps `_progress.md` out.
  const bool markdown = HOST_STYLE == Style::WINDOWS ? lower(name).ends_with(".md") : name.ends_with(".md");
  return markdown && !name.starts_with('_');
}

/// Adds the card files at any depth, or those that `only` names. Passes over folders that cannot be listed
/// and those behind links.
void find_candidates(const fs::path& folder, const std::set<std::string>& only,
                     std::vector<Candidate>& found) {
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code ignored;
    const std::string name = entry->path().filename().string();
    // An empty `only` lets every card name through. The filter is for files: the descent below
    // also enters folders that it does not name.
    if (is_card_name(name) && (only.empty() || only.contains(lower(name))))
      found.push_back({natural_key(name), entry->path()});
    // Unlike at the top level, a leading underscore does not bar a folder here, so cards in
    // zeta/_archive are found. The link check keeps a link to a parent folder from recursing
    // without end. A folder called 8.md is both listed as a candidate and entered.
    if (entry->is_directory(ignored) && !is_link(entry->path())) {
      find_candidates(entry->path(), only, found);
    }
  }
}

SectionFiles files_of_section(const fs::path& folder, const std::set<std::string>& only) {
  std::vector<Candidate> found;
  find_candidates(folder, only, found);
  std::sort(found.begin(), found.end());
  // Looks for the tracker in the section's own folder, not deeper. The flag later keeps a section
  // that has no cards.
  SectionFiles section{folder.filename().string(), {}, tarnvel::exists(folder / config::TRACKER_FILENAME)};
  section.files.reserve(found.size());
  for (Candidate& candidate : found) section.files.push_back(std::move(candidate.path));
  return section;
}

/// Configured sections first, in their order; the others stay in theirs.
void sort_sections(const Config& cfg, auto& sections) {
  std::unordered_map<std::string_view, std::size_t> places;
  // `emplace` ignores a name that is there already, so the first mention counts: build, discovery,
  // build, Zeta give the places 0, 1 and 2. The views point into `cfg`, and names must match in
  // letter case.
  for (const std::string& name : cfg.section_order) places.emplace(name, places.size());
  const auto place = [&](const auto& cards) {
    const auto found = places.find(cards.section);
    // One past the last place given, so unlisted sections come behind the listed ones.
    return found == places.end() ? places.size() : found->second;
  };
  // Unlisted sections share one place; the stable sort is what leaves them in the order of their
  // folder names.
  std::ranges::stable_sort(sections, {}, place);
}

}  // namespace

bool FileOrder::operator<(const FileOrder& other) const {
  const int order = pieces.compare(other.pieces);
  return order != 0 ? order < 0 : name < other.name;
}

FileOrder natural_key(std::string_view name) { return {NaturalKey(name), std::string(name)}; }

Value to_json(const SkippedCard& skipped) {
  return Map{{"path", skipped.path}, {"section", skipped.section}, {"reason", skipped.reason}};
}

std::vector<SectionFiles> section_files(const Config& cfg, const std::set<std::string>& only) {
  std::vector<fs::path> folders;
  std::error_code error;
  for (fs::directory_iterator entry(cfg.cards, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code ignored;
    // Bars folders such as cards/_files from being sections.
    const bool hidden = entry->path().filename().string().starts_with('_');
    if (hidden || !entry->is_directory(ignored)) continue;
    // A link to a folder around the cards would show each of them once more, and all else that lies there.
    if (is_link(entry->path()) && is_inside(cfg.cards, entry->path())) continue;
    folders.push_back(entry->path());
  }
  // The loop also ends when the listing breaks off midway, so a partial list is reported as a
  // failure too. Trouble with a single entry goes to `ignored` and does not get here.
  if (error) throw_os_error(error.value(), path_text(cfg.cards));
  std::sort(folders.begin(), folders.end(), [](const auto& a, const auto& b) { return path_less(a, b); });

  std::vector<SectionFiles> sections(folders.size());
  // Each task writes to its own slot of a vector that no longer grows, which needs no lock and
  // keeps the order of `folders`.
  parallel_for(folders.size(), [&](std::size_t i) { sections[i] = files_of_section(folders[i], only); });
  return sections;
}

std::vector<fs::path> card_files(const Config& cfg) {
  std::vector<SectionFiles> sections = section_files(cfg);
  sort_sections(cfg, sections);
  std::vector<fs::path> files;
  for (SectionFiles& section : sections) std::ranges::move(section.files, std::back_inserter(files));
  return files;
}

std::pair<Sections, std::vector<SkippedCard>> collect_with_skipped(const Config& cfg) {
  // Every file has its place from the start, so that records are never moved about.
  struct Place {
    const fs::path& path;
    CardRecord& card;
    std::string skip_reason;
  };
  const std::vector<SectionFiles> folders = section_files(cfg);
  Sections sections;
  std::vector<Place> places;
  for (const SectionFiles& folder : folders) {
    sections.push_back({folder.section, std::vector<CardRecord>(folder.files.size())});
    for (std::size_t i = 0; i < folder.files.size(); ++i) {
      // The references stay valid while `sections` grows, for a moved section takes its cards'
      // buffer along. Nothing may be added to or erased from a section's cards before the parallel
      // reading is over.
      places.push_back({folder.files[i], sections.back().cards[i], ""});
    }
  }
  // Built once and shared by the readers, as it folds the names and aliases of the hub's statuses.
  const StatusNames names(cfg);
  parallel_for(places.size(), [&](std::size_t i) {
    CardFile file = read_card(cfg, names, places[i].path);
    // A file that gives no card leaves its slot as a default record with an empty key, by which it
    // is removed below.
    if (file.card) places[i].card = std::move(*file.card);
    places[i].skip_reason = std::move(file.skip_reason);
  });

  Sections kept;
  std::vector<SkippedCard> skipped;
  auto place = places.begin();
  for (std::size_t i = 0; i < folders.size(); ++i) {
    for (const fs::path& path : folders[i].files) {
      // `places` was filled in the same nested order, so the iterator must step once for each
      // file, whether it was skipped or not.
      std::string& reason = (place++)->skip_reason;
      // A file with neither card nor reason, such as a readme without front matter, drops out
      // silently.
      if (!reason.empty())
        skipped.push_back({shown_path(path, cfg.root), folders[i].section, std::move(reason)});
    }
    std::erase_if(sections[i].cards, [](const CardRecord& card) { return card.key.empty(); });
    // A tracked section stays even when it is empty; an untracked one without records is left out,
    // though its skipped files are still told of.
    if (folders[i].tracked || !sections[i].cards.empty()) kept.push_back(std::move(sections[i]));
  }
  sort_sections(cfg, kept);
  return {std::move(kept), std::move(skipped)};
}

Sections collect(const Config& cfg) { return collect_with_skipped(cfg).first; }

}  // namespace tarnvel::cards
