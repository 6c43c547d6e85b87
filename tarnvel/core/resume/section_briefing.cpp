/*
 * Builds and prints the briefing of one section, and holds the budget and token helpers that the
 * hub briefing uses as well. resume_context resolves the section, takes header and stories from
 * the summary, and reads next step, blockers and changelog from the section's tracker.
 * format_resume turns the result into text without touching a file. As with the hub, the size is
 * estimated from a rendering without the ledger, so it has to come last.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/resume/shared.h"
#include "tarnvel/core/summary.h"
#include "tarnvel/core/trackers.h"

namespace tarnvel::resume {
namespace {

// At most three entries of the changelog, and at most 300 characters of each.
constexpr std::size_t CHANGELOG_KEEP = 3, CHANGELOG_HEAD = 300;
constexpr std::string_view STORIES = "== STORIES";

/// What the briefing repeats of the summary.
void add_summary(const summary::Section& section, SectionBriefing& ctx) {
  ctx.header = section.header;
  if (!section.next.empty()) ctx.next = "next: " + section.next;
  for (const summary::Node& node : section.nodes) ctx.stories.push_back("   " + node.line);
}

// The first paragraph is kept whole, while each later one is cut to its first line and PARA_HEAD
// characters. "Clean up" followed by "later." in a second paragraph is shown as "Clean up".
NextStep read_next_step(const Blocks& tracker, bool has_cards) {
  NextStep step;
  std::vector<std::string> paragraphs = _paragraphs(_block(tracker, "immediate next step"));
  // The section's cards have overtaken it.
  if (has_cards && !paragraphs.empty() && collapse(paragraphs.front()) == trackers::FIRST_STEP)
    paragraphs.erase(paragraphs.begin());
  // Also true when the only paragraph was the one just removed; the empty step is then printed as
  // "(none recorded)".
  if (paragraphs.empty()) return step;
  step.first = paragraphs.front();
  for (auto paragraph = paragraphs.begin() + 1; paragraph != paragraphs.end(); ++paragraph) {
    // A paragraph is a run of lines that are not blank, so it has a first line to take.
    step.others.emplace_back(first(lines_lf(*paragraph).front(), PARA_HEAD));
  }
  return step;
}

/// The newest entries stand first.
std::vector<std::string> read_changelog(std::string_view tracker) {
  // The lines are views into the tracker's text, which must live until the entries have been
  // copied out.
  const Lines lines = lines_lf(tracker);
  const auto heading =
      std::ranges::find_if(lines, [](std::string_view line) { return line.starts_with("## Changelog"); });
  if (heading == lines.end()) return {};
  std::vector<std::string> entries;
  // Index of the line below the heading. The heading is matched by its beginning, so "## Changelog
  // (newest first)" is found too.
  const auto start = static_cast<std::size_t>(heading - lines.begin()) + 1;
  for (const auto& [begin, end] : knowledge::_changelog_entries(lines, start)) {
    if (entries.size() == CHANGELOG_KEEP) break;
    const std::string entry = joined(lines.begin() + begin, lines.begin() + end);
    entries.emplace_back(first(trim(entry), CHANGELOG_HEAD));
  }
  return entries;
}

}  // namespace

// 999 stays "999" and 1000 becomes "1.0k". Halves go by the binary value: 1250 is exactly 1.25 and
// rounds to the even 1.2k, while 1050 is stored a little above 1.05 and gives 1.1k.
std::string _k(int n) { return n >= 1000 ? fixed(n / 1000.0, 1) + "k" : std::to_string(n); }

// other_tokens must not be 0, which both callers check first. 125 of 1000 is 12.5 %, rounded to
// the even 12, so 88 are saved. More tokens than the other side give a negative number: 1200
// against 1000 is -20.
int percent_saved(int tokens, int other_tokens) {
  return 100 - static_cast<int>(round_even(100.0 * tokens / other_tokens));
}

std::string ledger_line(int tokens, std::string_view others, int other_tokens, std::optional<int> saved) {
  std::string line = "📏 context ≈ " + _k(tokens) + " tokens (" + std::string(others) + " " + _k(other_tokens);
  if (saved) line += " — " + std::to_string(*saved) + " % saved";
  return line + ")";
}

Budget read_budget(const Config& cfg) {
  const knowledge::BudgetReport report = knowledge::budget_report(cfg.root);
  Budget budget{"ok — no governed file over the cap", {}};
  if (!report.ok) {
    budget.verdict = "❌ " + std::to_string(report.breaches.size()) +
                     " governed file(s) over the cap: " + join(report.breaches, ", ");
  }
  for (const knowledge::BudgetRow& row : report.rows) {
    // Files near the cap are listed apart from the breaches, and only if they are governed. A
    // budget can thus be ok and still carry warnings.
    if (row.governed && row.verdict == "warn") budget.warn.push_back(row.path);
  }
  return budget;
}

SectionBriefing resume_context(const Config& cfg, std::string_view section) {
  SectionBriefing ctx;
  // Aliases end here in the name of the folder, and an unknown section throws. All that follows
  // compares and builds paths with ctx.section, not with the argument.
  ctx.section = playbooks::section_folder(cfg, section);
  const cards::Sections sections = cards::collect(cfg);
  // Tells read_next_step whether the standard first step is out of date; a section without cards
  // keeps it.
  const bool has_cards = std::ranges::any_of(sections, [&](const cards::SectionCards& one) {
    return one.section == ctx.section && !one.cards.empty();
  });
  add_summary(summary::section_state(cfg, sections, schedule::key_buckets(sections), ctx.section), ctx);

  const fs::path path = tracker_path(cfg, ctx.section);
  // Without a tracker the empty text goes through the same steps and gives no next step, no
  // blockers, no changelog and 0 tokens. A tracker that is not valid UTF-8 throws and ends the
  // briefing.
  const std::string tracker = repository::is_page(path) ? read_text(path, {.keep_cr = true}) : "";
  const Blocks blocks = _tracker_blocks(tracker);
  ctx.next_step = read_next_step(blocks, has_cards);
  ctx.blockers = open_blockers(blocks);
  ctx.changelog = read_changelog(tracker);
  Budget budget = read_budget(cfg);
  ctx.budget = std::move(budget.verdict);
  ctx.budget_warn = std::move(budget.warn);
  ctx.tracker = path.string();
  ctx.tracker_tokens = knowledge::est_tokens(tracker);
  ctx.tokens = knowledge::est_tokens(format_resume(ctx, false));
  return ctx;
}

std::string format_resume(const SectionBriefing& ctx, bool ledger) {
  // The second line is there even without a next step, and is then empty.
  std::vector<std::string> lines = {ctx.header, ctx.next.empty() ? "" : "   " + ctx.next};
  // Adds the lines, or the placeholder if there are none and one was given. The empty string at
  // the head of a list makes the blank line above a heading.
  const auto add = [&](const std::vector<std::string>& more, std::string_view none = "") {
    if (more.empty() && !none.empty()) lines.emplace_back(none);
    lines.insert(lines.end(), more.begin(), more.end());
  };
  if (!ctx.stories.empty()) {
    add({"", std::string(STORIES)});
    add(ctx.stories);
  }
  add({"", "== IMMEDIATE NEXT STEP (tracker)",
       ctx.next_step.first.empty() ? "(none recorded)" : ctx.next_step.first});
  for (const std::string& other : ctx.next_step.others) lines.push_back("  · earlier: " + other);
  add({"", "== OPEN BLOCKERS (" + std::to_string(ctx.blockers.size()) + ")"});
  add(ctx.blockers, "(none open)");
  add({"", "== LAST CHANGELOG"});
  add(ctx.changelog, "(none)");
  add({"", "== KNOWLEDGE BUDGET", ctx.budget});
  if (!ctx.budget_warn.empty()) lines.push_back("⚠ 80 %: " + join(ctx.budget_warn, ", "));
  lines.push_back("tracker on demand: " + ctx.tracker);
  if (ledger) {
    // Only a tracker of 0 tokens leaves the saving out. Unlike the hub's ledger, this one also
    // shows a loss, as a negative percentage.
    const auto saved =
        ctx.tracker_tokens != 0 ? std::optional(percent_saved(ctx.tokens, ctx.tracker_tokens)) : std::nullopt;
    lines.push_back(ledger_line(ctx.tokens, "tracker", ctx.tracker_tokens, saved));
  }
  return join(lines, "\n");
}

}  // namespace tarnvel::resume
