/*
 * Builds what stands above a card's text and runs the rewriting of that text. A card's front
 * matter becomes a work record, from which the badge takes its headline, caption and colour; the
 * same record's stage decides whether the review form follows. The Markdown then passes through
 * the rewriting steps, whose order matters. Nothing is kept between calls.
 */
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/request.h"
#include "tarnvel/render/common.h"
#include "tarnvel/render/injections.h"

namespace tarnvel::injections {
namespace {

using config::Config;
using schedule::hfmt;

// The empty line at the end closes the HTML block, so that Markdown is read again after it.
constexpr char BADGE[] =
    R"(<div style="float:right;margin:0 0 8px 16px;padding:8px 20px;text-align:center;)"
    R"(background:var(--md-code-bg-color);border:2px solid {color};border-radius:12px">)"
    R"(<div style="font-size:2em;font-weight:800;line-height:1.1;color:{color}">{big}</div>)"
    R"(<div style="font-size:.7em;letter-spacing:.06em;text-transform:uppercase;opacity:.75">{sub}</div>)"
    "</div>\n\n";

struct Caption {
  std::string sub, color;
};

/// Hours on a card of a type that nobody estimates are compared with no default.
bool is_rated(const Config& cfg, const cards::CardRecord& card) {
  return card.estimated || !cfg.unscheduled_types.contains(card.type);
}

std::string headline(const Config& cfg, const cards::CardRecord& card) {
  if (common::is_checklist(cfg)) {
    return card.spent > 0 ? "⏱ " + hfmt(card.spent) + "h spent" : std::to_string(card.progress) + "%";
  }
  // An empty `spent` means that no hours are logged; the estimate then stands alone, even on a
  // card that is not rated.
  const std::string spent = card.spent > 0 ? hfmt(card.spent) + "h" : "", estimate = common::est_cell(card);
  if (spent.empty()) return "⏱ " + estimate;
  return "⏱ " + spent + (is_rated(cfg, card) ? " / " + estimate : "");
}

Caption caption(const Config& cfg, const cards::CardRecord& card) {
  const bool checklist = common::is_checklist(cfg), rated = !checklist && is_rated(cfg, card);
  if (card.bucket == "totest") return {"🧪 manager test pending", common::ORANGE};
  if (card.bucket == "revise") return {"🔁 revision requested — see Progress log", common::DEEP_ORANGE};
  if (card.bucket == "done") {
    // The test for spent hours also guards the division. With 1 hour estimated and 8 spent this
    // gives 12%.
    const std::string eff =
        rated && card.spent > 0 ? " · efficiency " + fixed(100 * card.est / card.spent, 0) + "%" : "";
    return {"✅ done" + eff, common::GREEN};
  }
  if (card.bucket != "inprog") return {checklist ? "not started" : "estimated effort", common::VIOLET};

  const std::string progress = std::to_string(card.progress);
  if (!rated) return {progress + "% in progress", common::BLUE};
  // With an estimate of 10 hours, 7.9 spent is blue, 8 is already orange, 10 is still orange and
  // 10.1 is red.
  return {progress + "% · ~" + common::hour_figure(card.remaining) + " left",
          card.spent < 0.8 * card.est ? common::BLUE
          : card.spent <= card.est    ? common::ORANGE
                                      : common::RED};
}

}  // namespace

std::string transform_page(const Config& cfg, std::string_view markdown, const Value& meta) {
  const Value& card = meta.get("card");
  // Without a key the page is no card's and stays as it is, even if it has a status.
  if (!truthy(card.get("key"))) return std::string(markdown);

  std::string out = _card_badge(cfg, card);
  if (cards::work_of(cfg, card).bucket == "totest")
    out += _review_block(cfg, text_form(card.get("key")), card);
  // The rules must be folded first: their fold ends at the "**Progress log:**" line, which the
  // table then replaces with a heading of its own.
  std::string body = _progress_log_table(_collapse_execution_rules(markdown));
  if (request::has_request(markdown)) {
    // This runs last, so the folded rules and the log table end up inside the fold of their
    // section, indented once more.
    body = _fold_technical_sections(body);
    out += _readmode_toggle(cfg);
  }
  return out + body;
}

std::string _card_badge(const Config& cfg, const Value& card) {
  const cards::CardRecord work = cards::work_of(cfg, card);
  const auto [sub, color] = caption(cfg, work);
  return fill(BADGE, {{"color", color}, {"big", headline(cfg, work)}, {"sub", sub}});
}

}  // namespace tarnvel::injections
