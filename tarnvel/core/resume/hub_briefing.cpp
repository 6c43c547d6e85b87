/*
 * Gathers the state of a whole hub into one HubBriefing and renders it as indented text.
 * hub_context collects the cards, the section rows, the blockers, the budget and the reading map,
 * then lets _propose choose the next command from the finished rows. format_hub_resume only reads
 * that struct and hands one Text to the add_ functions, whose call order is the order of the
 * output. Gathering ends with a rendering of its own, because the size of the briefing is itself
 * one of the fields.
 */
#include "tarnvel/base/console.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/doctor.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/resume/shared.h"

namespace tarnvel::resume {
namespace {

constexpr std::string_view NO_MAP_HINT =
    "no reading map yet — tarnvel build writes the index; Build Knowledge writes the bible";
constexpr std::string_view NOTHING_STARTABLE =
    "(nothing startable — ground a {story} or accept the {review} pile)";
constexpr std::string_view NOTHING_TO_ACCEPT = "(nothing startable — ground a {story})";
constexpr std::size_t STARTABLE_SHOWN = 3;

// Filled by position as level, name and next. add_project leaves out the maturity part when the
// level is empty and the doctor line when next is empty.
Maturity read_maturity(const Config& cfg) {
  const doctor::Diagnosis report = doctor::diagnose(cfg);
  return {report.maturity, report.level_name, report.next_step};
}

// Any standard exception turns into a count of 0, so a failure here does not cost the reader the
// rest of the briefing. The output then reads "0 pending input(s)", just as when nothing waits;
// only the call to swallowed tells the two apart.
std::size_t count_pending(const Config& cfg) {
  try {
    return knowledge::pending_analysis(cfg.root).size();
  } catch (const std::exception& error) {
    swallowed("waiting documents were not counted", error);
    return 0;
  }
}

// Key P-2 with estimate 3h gives "P-2 [3h]"; without an estimate the key stands alone, with no
// empty brackets.
std::string shown(const StartableCard& card) {
  return card.estimate.empty() ? card.key : card.key + " [" + card.estimate + "]";
}

/// Lines of a text, each added with its indent.
class Text {
 public:
  /// Behind the indent of all that stands below a heading.
  void item(const std::string& line) { lines_.push_back("   " + line); }
  void items(const std::vector<std::string>& lines) {
    for (const std::string& line : lines) item(line);
  }
  void line(std::string line) { lines_.push_back(std::move(line)); }
  // The empty line goes through line, not item, so that it carries no indent and leaves no
  // trailing blanks in the text.
  void heading(const std::string& title) {
    line("");
    line("== " + title);
  }
  std::string joined() const { return join(lines_, "\n"); }

 private:
  std::vector<std::string> lines_;
};

// The head line grows piece by piece, and an empty code or maturity level drops its piece together
// with the separator. Business lines are indented below it, while schedule lines go in as they
// come.
void add_project(const Project& project, Text& text) {
  std::string head = "== " + project.name + " (" + project.id + ")";
  if (!project.code.empty()) head += " · code " + project.code;
  head += " · pack " + project.pack;
  const Maturity& maturity = project.maturity;
  if (!maturity.level.empty()) head += " · maturity " + maturity.level + " " + maturity.name;
  head += project.code_repos > 0 ? " · " + std::to_string(project.code_repos) + " code repo(s)"
                                 : " · no-code hub";
  text.line(head);
  if (!maturity.next.empty()) text.item("doctor → " + maturity.next);
  text.items(project.business);
  for (const std::string& line : project.schedule) text.line(line);
}

void add_index(const IndexDocument& index, Text& text) {
  const std::string head = "index: " + index.path + " (~" + _k(index.tokens) + " tok";
  // Whether text is set decides between the two forms: the whole document, or its table of
  // contents. read_index_document fills one of the two, never both.
  if (index.text) {
    text.item(head + ", inlined)");
    for (const std::string_view line : lines_lf(*index.text)) {
      // A blank line of the document stays truly empty instead of becoming three spaces.
      line.empty() ? text.line("") : text.item(std::string(line));
    }
    return;
  }
  text.item(head + " — over the index tier: its table of contents; read a section by its RANGE)");
  for (const TocEntry& entry : index.toc) {
    text.item(std::string(static_cast<std::size_t>(entry.level), '#') + " " + entry.heading + " · " +
              index.path + ":L" + std::to_string(entry.line_start) + "-L" + std::to_string(entry.line_end) +
              " · ~" + _k(entry.tokens) + " tok");
  }
}

void add_reading_map(const ReadingMap& map, Text& text) {
  text.heading("READING MAP");
  // The hint needs all three parts to be absent; a hub with nothing but sources gets its list
  // without it.
  if (!map.index && map.sources.empty() && map.docs.empty()) text.item(std::string(NO_MAP_HINT));
  if (map.index) add_index(*map.index, text);
  if (!map.sources.empty())
    text.item("sources (tarnvel.yml knowledge: — the note is the curated one-liner):");
  for (const SourceEntry& source : map.sources) {
    text.item("· " + source.kind + " · " + source.path + " · " + source.size + " · " +
              (source.note.empty() ? "—" : source.note));
  }
  if (!map.docs.empty()) text.item("docs (the bible, from docs/_kb_index.json):");
  for (const DocEntry& doc : map.docs) {
    text.item("· " + doc.path + " · ~" + _k(doc.tokens) + " tok · " + doc.heading);
  }
}

void add_section(const SectionRow& row, Text& text) {
  text.line(row.header);
  if (!row.next.empty()) text.item("next: " + row.next);
  if (!row.in_progress.empty()) text.item(row.in_progress);
  text.items(row.attention);
  // Without startable cards the section ends here, so no bare "startable:" label is printed.
  if (row.startable.empty()) return;

  std::vector<std::string> cards;
  for (const StartableCard& card : row.startable) {
    if (cards.size() == STARTABLE_SHOWN) break;
    cards.push_back(shown(card));
  }
  // cards holds at most as many entries as row.startable, so the unsigned difference cannot wrap.
  // Four startable cards show three and "+1 more"; with three or fewer the difference is 0 and no
  // tail follows.
  if (const std::size_t more = row.startable.size() - cards.size(); more > 0) {
    cards.push_back("+" + std::to_string(more) + " more");
  }
  text.item("startable: " + join(cards, " · "));
}

void add_waiting(const HubBriefing& ctx, Text& text) {
  const Waiting& waiting = ctx.waiting;
  text.heading("WAITING FOR YOU");
  text.item("inbox: " + std::to_string(waiting.inbox_open) + " open");
  // Either this line or the list of blockers appears, since items adds nothing for an empty list.
  if (waiting.blockers.empty()) text.item("blockers: none open");
  text.items(waiting.blockers);
  text.item("knowledge: " + std::to_string(waiting.pending) + " pending input(s)");
  text.item("budget: " + ctx.budget);
  if (!ctx.budget_warn.empty()) text.item("⚠ 80 %: " + join(ctx.budget_warn, ", "));
}

}  // namespace

// Two full passes over the rows, so a startable card in a late section wins over a next: line in
// an early one. Within a pass the order of rows decides, and within a section its first card. The
// line for the user is complete in each case; section and card stay empty where there is none to
// name.
NextProposal _propose(const Config& cfg, const std::vector<SectionRow>& rows) {
  const auto command = [&](const SectionRow& row) {
    return "→ /progress-" + cfg.project_id + " " + row.name;
  };
  for (const SectionRow& row : rows) {
    if (row.startable.empty()) continue;
    const StartableCard& card = row.startable.front();
    return {row.name, card.key, card.estimate, command(row) + " · " + shown(card),
            "first startable card in execution order"};
  }
  // Reached only when no row has a startable card. The card and estimate stay empty, and the line
  // points at the section's next: line instead of quoting it.
  for (const SectionRow& row : rows) {
    if (row.next.empty()) continue;
    return {row.name, "", "", command(row) + " · see its next: line",
            "no startable card anywhere — the first section with a next: line"};
  }
  // A status table without a totest status yields an empty name. The shorter hint is then chosen,
  // because the longer one would speak of a pile with no name.
  const std::string review = config::first_status(cfg.status_table, "totest");
  // The last field, the reason, is empty, and format_hub_resume then leaves out the line in
  // brackets.
  return {"", "", "",
          fill(review.empty() ? NOTHING_TO_ACCEPT : NOTHING_STARTABLE,
               {{"story", playbooks::story_word(cfg)}, {"review", review}}),
          ""};
}

// The order matters in two places: _propose reads ctx.sections, so the rows must be there first,
// and the token estimate needs every other field that is printed.
HubBriefing hub_context(const Config& cfg) {
  HubBriefing ctx;
  const cards::Sections sections = cards::collect(cfg);
  // Filled by position. The empty braces before the business lines hold the place of the schedule,
  // which comes with the section rows from _sections_block further down.
  ctx.project = {cfg.project_id,
                 cfg.project_name,
                 cfg.project_code,
                 cfg.pack_id + "@" + cfg.pack_version,
                 cfg.code_repos.size(),
                 read_maturity(cfg),
                 {},
                 cfg.business};
  ctx.waiting.pending = count_pending(cfg);
  std::tie(ctx.project.schedule, ctx.sections) =
      _sections_block(cfg, sections, schedule::key_buckets(sections));
  // The same call yields the blockers and the tokens of the trackers, the figure that the ledger
  // later sets against the briefing.
  std::tie(ctx.waiting.blockers, ctx.tracker_tokens) = _all_blockers(cfg);
  ctx.waiting.inbox_open = _inbox_open(cfg);
  Budget budget = read_budget(cfg);
  ctx.budget = std::move(budget.verdict);
  ctx.budget_warn = std::move(budget.warn);
  ctx.reading_map = _reading_map(cfg);
  ctx.next = _propose(cfg, ctx.sections);
  // Measured without the ledger line, since that line prints this very number. The estimate
  // therefore covers the briefing but not the ledger.
  ctx.tokens = knowledge::est_tokens(format_hub_resume(ctx, false));
  return ctx;
}

std::string format_hub_resume(const HubBriefing& ctx, bool ledger) {
  Text text;
  add_project(ctx.project, text);
  add_reading_map(ctx.reading_map, text);
  text.heading("SECTIONS");
  for (const SectionRow& row : ctx.sections) add_section(row, text);
  add_waiting(ctx, text);
  text.heading("NEXT");
  text.item(ctx.next.line);
  if (!ctx.next.reason.empty()) text.item("(" + ctx.next.reason + ")");
  if (ledger) {
    // A saving is told only if the briefing is smaller than the trackers. The test for more than 0
    // also keeps percent_saved from dividing by zero. With 1 token against 8 it says 88 % saved;
    // with 8 against 8 the ledger line has no percentage.
    const bool saves = ctx.tracker_tokens > 0 && ctx.tokens < ctx.tracker_tokens;
    const auto saved = saves ? std::optional(percent_saved(ctx.tokens, ctx.tracker_tokens)) : std::nullopt;
    text.line(ledger_line(ctx.tokens, "trackers", ctx.tracker_tokens, saved));
  }
  return text.joined();
}

}  // namespace tarnvel::resume
