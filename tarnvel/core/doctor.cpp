/*
 * Works out how far a hub has come by looking for its documents, sections and planned cards, in
 * that order. Every check leaves a line in the result, passed or not, while the next step names
 * only the first thing that is missing. The level depends on knowledge and sections; cards affect
 * the next step alone.
 */
#include "tarnvel/core/doctor.h"

#include <algorithm>
#include <array>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"

namespace tarnvel::doctor {
namespace {

constexpr std::string_view MAIN_PAGE = "execution-plan.md", TESTING_PAGE = "runtime-testing.md";

// A page of nothing but white space counts as missing, and so does one that cannot be read.
bool has_text(const fs::path& file) {
  try {
    return !trim(read_text(file, {.lossy = true})).empty();
  } catch (const OsError&) {
    return false;
  }
}

/// Pages that tell about the code: those every hub has by itself do not count.
std::size_t count_code_pages(const fs::path& docs) {
  constexpr std::array<std::string_view, 5> OTHERS = {MAIN_PAGE, TESTING_PAGE, "README.md", "summary.md",
                                                      "requirements-inbox.md"};
  return static_cast<std::size_t>(std::ranges::count_if(list_names(docs), [&](const std::string& name) {
    return suffix(name) == ".md" && !name.starts_with('_') && !contains(OTHERS, name) && is_file(docs / name);
  }));
}

/// Stops at the first one.
bool has_card(const fs::path& section) {
  std::error_code error;
  // With the error code, a section that is missing or is a plain file ends the search with false
  // instead of an exception. `increment` is used for the same reason, as `++` would throw.
  fs::recursive_directory_iterator entry(section, fs::directory_options::skip_permission_denied, error);
  for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
    const std::string name = entry->path().filename().string();
    if (suffix(name) == ".md" && !name.starts_with('_')) return true;
  }
  return false;
}

bool has_cards(const fs::path& sections) {
  return std::ranges::any_of(list_names(sections), [&](const std::string& name) {
    return !name.starts_with('_') && has_card(sections / name);
  });
}

std::string knowledge_prompt(const config::Config& cfg) {
  return "In the hub folder " + cfg.root.string() +
         ": read tarnvel.yml, docs/README.md, docs/requirements-inbox.md if it exists, the knowledge sources "
         "and the code repositories. Then write the documents that docs/README.md lists. Change no code.";
}

}  // namespace

Diagnosis diagnose(const config::Config& cfg) {
  const fs::path docs = cfg.root / "docs";
  Diagnosis result;
  // Returns `ok` so that the caller can record a check and keep its outcome in one step.
  const auto check = [&](bool ok, std::string text) {
    result.checks.push_back({ok, std::move(text)});
    return ok;
  };

  bool knowledge = check(has_text(docs / MAIN_PAGE), "docs/" + std::string(MAIN_PAGE));
  // A hub without code repositories needs the main page only, and the two further checks do not
  // appear in its list.
  if (!cfg.code_repos.empty()) {
    const bool testing = check(is_file(docs / TESTING_PAGE), "docs/" + std::string(TESTING_PAGE));
    const std::size_t pages = count_code_pages(docs);
    const bool code = check(pages > 0, std::to_string(pages) + " page(s) on the code in docs/");
    // All three results are already in variables, so the short circuit of `&&` cannot keep a check
    // off the list.
    knowledge = knowledge && testing && code;
  }
  const bool sections = check(!cfg.sections.empty(), std::to_string(cfg.sections.size()) + " section(s)");
  const bool cards = check(has_cards(cfg.cards), "planned cards");

  // Sections without knowledge give no level. Knowledge and sections without cards give "L1", with
  // the cards as the next step.
  if (knowledge) {
    result.maturity = sections ? "L1" : "L0";
    result.level_name = sections ? "sections" : "knowledge";
  }
  if (!knowledge) {
    result.next_step = "write the project bible — board › Knowledge › Build Knowledge";
    result.next_prompt = knowledge_prompt(cfg);
  } else if (!sections) {
    result.next_step = "define the sections — board › Plan";
  } else if (!cards) {
    result.next_step = "plan the first cards — board › Plan, or /build-functional-card-" + cfg.project_id;
  }
  return result;
}

}  // namespace tarnvel::doctor
