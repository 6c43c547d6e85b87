#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/core/config.h"

/// The briefing that an agent reads when it starts work, on one section or on the whole hub. Never writes.
///
/// Errors of the readers below it pass: `OsError`, `DecodeError`, `ConfigError`. Any thread; each call reads
/// the hub afresh.
namespace tarnvel::resume {

using config::Config;

// ---- One section

/// The next step that the section's tracker names.
struct NextStep {
  std::string first;                // the first paragraph, whole
  std::vector<std::string> others;  // the beginning of each further one
};

struct SectionBriefing {
  std::string section;               // its id
  std::string header, next;          // lines of the section's summary, the second without its indent
  std::vector<std::string> stories;  // lines
  NextStep next_step;
  std::vector<std::string> blockers;     // open ones
  std::vector<std::string> changelog;    // the latest entries
  std::string budget;                    // verdict on the sizes of the knowledge base
  std::vector<std::string> budget_warn;  // paths of files that are near their limit
  std::string tracker;                   // its path, also when there is none
  int tracker_tokens = 0;
  int tokens = 0;  // of the text without its ledger line
};
/// `section` is an id or an alias in any letter case, or a section folder. `ValueError` for an unknown one.
SectionBriefing resume_context(const Config& cfg, std::string_view section);
/// No line end follows the last line. `ledger` adds a line with what the briefing costs and saves.
std::string format_resume(const SectionBriefing& ctx, bool ledger = true);

// ---- The whole hub

struct Maturity {
  std::string level, name, next;  // as the doctor says
};
struct Project {
  std::string id, name, code;
  std::string pack;  // "software@2"
  std::size_t code_repos = 0;
  Maturity maturity;
  std::vector<std::string> schedule;  // lines
  std::vector<std::string> business;  // facts about it, a line each
};

/// A heading of a document too long to be shown whole.
struct TocEntry {
  std::string heading;
  int level = 2;
  int line_start = 1, line_end = 1;  // counted from 1, both inclusive
  int tokens = 0;
};
/// The document that leads into the project.
struct IndexDocument {
  std::string path;
  int tokens = 0;
  std::optional<std::string> text;  // of a small one
  std::vector<TocEntry> toc;        // of others
};
struct SourceEntry {
  std::string kind, path, note;
  bool exists = false;
  int tokens = 0;    // of texts
  std::string size;  // as shown
};
struct DocEntry {
  std::string path;
  int tokens = 0;
  std::string heading;
};
/// What there is to read about the project, and how much it is.
struct ReadingMap {
  std::optional<IndexDocument> index;
  std::vector<SourceEntry> sources;
  std::vector<DocEntry> docs;  // of the knowledge base, but for those listed above
};

/// A card that can be started now.
struct StartableCard {
  std::string key, estimate;  // "3h" or ""

  bool operator==(const StartableCard&) const = default;
};
struct SectionRow {
  std::string name, title;
  std::string header, next, in_progress;
  std::vector<std::string> attention;  // lines of stories and epics that wait for a person
  std::vector<StartableCard> startable;
};

struct Waiting {
  int inbox_open = 0;
  std::vector<std::string> blockers;
  std::size_t pending = 0;  // documents to be worked into the knowledge base
};

/// What to do next: `line` is what an agent may run.
struct NextProposal {
  std::string section, key, est, line, reason;
};

struct HubBriefing {
  Project project;
  ReadingMap reading_map;
  std::vector<SectionRow> sections;  // in the order of execution
  Waiting waiting;
  NextProposal next;
  std::string budget;
  std::vector<std::string> budget_warn;
  int tracker_tokens = 0;
  int tokens = 0;
};
HubBriefing hub_context(const Config& cfg);
std::string format_hub_resume(const HubBriefing& ctx, bool ledger = true);

}  // namespace tarnvel::resume
