/*
 * Produces the interactive parts of a card's page: the form for a manager's review, and the bar
 * that switches between manager and developer view. Each is a constant template whose named places
 * are filled from the configuration and, for the form, from the card's key and status. The label
 * of the accept button needs the most work, since it follows the rules for status moves. The
 * `data-` attributes tie the HTML to its scripts, so a name changed on one side must change on the
 * other.
 */
#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/render/injections.h"

namespace tarnvel::injections {
namespace {

// The second piece has its own delimiter because its text contains `)"`, which would end a plain
// raw string. The line breaks at the end stand in an ordinary literal, since a raw one would keep
// the backslashes.
constexpr char REVIEW_FORM[] =
    R"(<div data-{prefix}-review data-key="{key}" style="clear:both;border:2px solid #ff9800;)"
    R"html(border-radius:12px;padding:12px 16px;margin:6px 0 18px 0;background:var(--md-code-bg-color)">)html"
    R"(<b>🧪 Manager review</b> — test this card, then accept it or send it back.<br>)"
    R"(<textarea data-rv="comment" rows="2" )"
    R"(placeholder="Review comment — REQUIRED for Revise: explain exactly what must change" )"
    R"(style="width:100%;margin:10px 0 6px 0;padding:8px;{field}"></textarea>)"
    R"(<input data-rv="reviewer" placeholder="Your name" style="padding:6px 8px;{field}"> )"
    R"(<input data-rv="code" type="password" placeholder="Access code" style="padding:6px 8px;{field}">)"
    R"(<div style="margin-top:10px">)"
    R"(<button data-rv="accept" style="{button}background:#00c853">{accept}</button>)"
    R"(<button data-rv="revise" style="{button}background:#ff5722">🔁 Revise</button>)"
    R"(<span data-rv="msg" style="margin-left:8px;font-size:.85em"></span></div></div>)"
    "\n\n";
constexpr char FIELD_STYLE[] =
    "border:1px solid rgba(128,128,128,.4);border-radius:6px;background:var(--md-default-bg-color);"
    "color:var(--md-typeset-color)";
// The semicolon at the end is needed: the template puts `background:` directly behind this style.
constexpr char BUTTON_STYLE[] =
    "border:0;border-radius:8px;padding:8px 18px;font-weight:700;cursor:pointer;color:#fff;margin-right:8px;";

// One line break at the end is enough here, because the script follows directly and brings the
// empty line after it.
constexpr char TOGGLE_BAR[] =
    R"(<div data-{prefix}-readmode style="clear:both;display:flex;flex-wrap:wrap;gap:8px;align-items:center;)"
    R"(margin:0 0 14px 0;font-size:.85em"><span style="opacity:.7">View:</span>)"
    R"(<button type="button" data-rm="manager" style="{button}">👔 Manager view</button>)"
    R"(<button type="button" data-rm="dev" style="{button}">🛠 Developer view</button>)"
    R"(<span style="opacity:.6">— manager view folds the technical sections; remembered on this browser)"
    "</span></div>\n";
// These are the colours of a button that is not chosen. The script sets background, border colour
// and text colour again for both buttons whenever a view is applied.
constexpr char TOGGLE_STYLE[] =
    "border:1px solid rgba(128,128,128,.4);border-radius:8px;padding:4px 12px;font:inherit;font-weight:600;"
    "cursor:pointer;background:transparent;color:inherit";

// The bridge lets it pass only exactly as it stands here: no "<" inside, and no tab, which Markdown expands.
constexpr char TOGGLE_SCRIPT[] = R"js(<script>
(function () {
  var KEY = "tarnvelCardView", BAR = "[data-{prefix}-readmode]";
  function stored() {
    try { return localStorage.getItem(KEY) === "dev" ? "dev" : "manager"; } catch (e) { return "manager"; }
  }
  function store(view) {
    try { localStorage.setItem(KEY, view); } catch (e) { /* the choice holds for this page only */ }
  }
  function apply(view) {
    document.querySelectorAll("details.tarnvel-tech").forEach(function (fold) {
      if (view === "dev") fold.setAttribute("open", ""); else fold.removeAttribute("open");
    });
    document.querySelectorAll(BAR + " [data-rm]").forEach(function (button) {
      var on = button.getAttribute("data-rm") === view;
      button.style.background = on ? "#2962ff" : "transparent";
      button.style.borderColor = on ? "#2962ff" : "rgba(128,128,128,.4)";
      button.style.color = on ? "#fff" : "inherit";
      button.setAttribute("aria-pressed", on ? "true" : "false");
    });
  }
  document.querySelectorAll(BAR).forEach(function (bar) {
    if (bar.getAttribute("data-bound")) return;
    bar.setAttribute("data-bound", "1");
    bar.addEventListener("click", function (event) {
      var button = event.target.closest && event.target.closest("[data-rm]");
      if (!button) return;
      store(button.getAttribute("data-rm"));
      apply(button.getAttribute("data-rm"));
    });
  });
  apply(stored());
  // The folds stand below this script: while the page is still being read, they are not there yet.
  if (document.readyState === "loading") {
    document.addEventListener("DOMContentLoaded", function () { apply(stored()); });
  }
})();
</script>)js";

using Statuses = std::vector<config::StatusEntry>;

/// The statuses that may follow the card's own: all others of its type where nothing rules that.
Statuses next_statuses(const config::Config& cfg, const Value& card) {
  const std::string type = trimmed_text(card.get("type"));
  // The status is brought to its configured name first, since an alias would match neither a rule
  // nor a table entry. If "Tasting" has the alias "tried", a card with "Tried" is held to the
  // rules of "Tasting".
  const std::string status = cfg.status_name(card.get("status"), type);
  const config::Transitions& rules = cfg.transitions_for(type);
  // A copy, because entries are erased from it below.
  Statuses next = cfg.status_table_for(type);
  const auto rule = std::ranges::find(rules, status, &config::Transitions::value_type::first);
  // The card's own status always goes. The others go only when a rule exists for that status and
  // does not list them; a status without a rule may move to any other.
  std::erase_if(next, [&](const config::StatusEntry& entry) {
    return entry.name == status || (rule != rules.end() && !contains(rule->second, entry.name));
  });
  return next;
}

/// A card that may not be closed yet goes on to the next review. Without a card nothing rules that.
std::string accept_label(const config::Config& cfg, const Value& card) {
  // `all` holds the closing statuses of the whole configuration, while `next` holds what this card
  // may move to, in any stage.
  const Statuses all = cfg.stage_statuses("done"), next = card.is_null() ? all : next_statuses(cfg, card);
  const std::string closed = config::first_status(next, "done"),
                    review = config::first_status(next, "totest");
  // If "Tasting" may move only to "Chef's tasting" and "Open", no closing status is left and the
  // button reads "➡ Chef's tasting". Once closing is allowed, it wins over a further review.
  if (closed.empty() && !review.empty()) return "➡ " + escape_attribute(review);
  // When the card can reach neither a closing status nor a review, the first closing status of the
  // configuration is named, or "Done" if there is none.
  return "✅ Accept → " + escape_attribute(field_text(closed, all.empty() ? "Done" : all.front().name));
}

}  // namespace

std::string _review_block(const config::Config& cfg, std::string_view key, const Value& card) {
  // The key and the label are escaped because they come from the card and the configuration; a key
  // `K"1` would otherwise end its attribute early.
  return fill(REVIEW_FORM, {{"prefix", cfg.dom_prefix},
                            {"key", escape_attribute(key)},
                            {"field", FIELD_STYLE},
                            {"button", BUTTON_STYLE},
                            {"accept", accept_label(cfg, card)}});
}

std::string _readmode_toggle(const config::Config& cfg) {
  // The bar must come before its script, which looks for it as soon as it runs and then marks it
  // as bound, so that a second run adds no second click handler.
  return fill(TOGGLE_BAR, {{"prefix", cfg.dom_prefix}, {"button", TOGGLE_STYLE}}) + readmode_script(cfg) +
         "\n\n";
}

std::string readmode_script(const config::Config& cfg) {
  return fill(TOGGLE_SCRIPT, {{"prefix", cfg.dom_prefix}});
}

}  // namespace tarnvel::injections
