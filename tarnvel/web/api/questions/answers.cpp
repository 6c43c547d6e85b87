/*
 * Checks people's answers against the questions an agent sent, and turns both into lines for
 * people and messages for the agent. `validate` runs the check: the answers as a whole, then
 * question by question, down to the single picks. A refusal travels up as a `ValueError` and
 * becomes a status and a reason there. The untrimmed question text is the key throughout, in the
 * request, in the resulting map and in the lines made from it, so it must not be tidied in one
 * place alone.
 */
#include <algorithm>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/web/api/questions.h"

namespace tarnvel::questions {
namespace {

constexpr std::size_t QUOTED_MAX = 120;

/// The key of its answer: untrimmed.
std::string text_of(const Value& question) { return field_text(question.get("question")); }

std::string as_quoted(std::string_view text) { return literal(first(text, QUOTED_MAX)); }

std::vector<std::string> _labels(const Value& question) {
  std::vector<std::string> labels;
  for (const Value& option : question.get("options").list()) {
    if (truthy(option.get("label"))) labels.push_back(text_form(option.get("label")));
  }
  return labels;
}

/// Also those that the agent sent as plain texts.
bool is_offered(const Value& question, const std::string& pick) {
  const List& options = question.get("options").list();
  return std::ranges::any_of(options, [&](const Value& option) {
    // `pick` is trimmed already, so the label must be too; apart from that they must match
    // exactly.
    return trimmed_text(option.is_map() ? option.get("label") : option) == pick;
  });
}

/// The trimmed picks, without empty ones. `ValueError` for an answer of the wrong shape.
std::vector<std::string> picks_of(const Value& question, const Value& answer) {
  // A bare answer becomes a list of one, so both kinds of question share the loop below.
  List given = answer.is_list() ? answer.list() : List{answer};
  if (!truthy(question.get("multiSelect"))) {
    // A single choice takes exactly one text. Two picks, or a number, are cleared here and then
    // refused by the caller as not answered.
    if (given.size() != 1 || !given[0].is_text()) given.clear();
  } else if (!answer.is_list() && !answer.is_text()) {
    throw ValueError("answer " + as_quoted(text_of(question)) + " with a list of its options");
  }
  std::vector<std::string> picks;
  for (const Value& entry : given) {
    // Repeated picks are kept: "A" and " A " give "A" twice.
    if (std::string pick = trimmed_text(entry); !pick.empty()) picks.push_back(std::move(pick));
  }
  return picks;
}

/// `ValueError` with the reason of a refusal.
std::string normalised(const Value& question, const Value& answer) {
  const std::vector<std::string> picks = picks_of(question, answer);
  if (picks.empty()) throw ValueError("the question " + as_quoted(text_of(question)) + " is not answered");

  // What is left after the offered options is the person's own text, and one such entry is
  // allowed. With Postgres and SQLite on offer, "Postgres" and "use both" pass as "Postgres, use
  // both"; two unlisted texts do not.
  std::vector<std::string> free = picks;
  std::erase_if(free, [&](const std::string& pick) { return is_offered(question, pick); });
  if (free.size() > 1) {
    throw ValueError(as_quoted(text_of(question)) + ": only the listed options plus one free-text answer");
  }
  // Measured after trimming; exactly `OTHER_MAX` characters still pass.
  if (!free.empty() && length(free[0]) > OTHER_MAX) {
    throw ValueError("a free-text answer is at most " + std::to_string(OTHER_MAX) + " characters");
  }
  return join(picks, ", ");
}

Map normalised(const List& questions, const Value& answers) {
  if (!answers.is_map()) throw ValueError("answers must name each question with its answer");
  // Unknown names are refused before any answer is looked at. The comparison is exact, blanks
  // included.
  for (const auto& [text, answer] : answers.map()) {
    if (std::ranges::find(questions, text, text_of) == questions.end()) {
      throw ValueError("no such question in this request: " + as_quoted(text));
    }
  }
  Map norm;
  for (const Value& question : questions) {
    // The first bad answer throws, so a partly filled map never gets out. Questions with the same
    // text read the same answer.
    norm.set(text_of(question), normalised(question, answers.get(text_of(question))));
  }
  return norm;
}

/// A part for each question.
template <typename Part>
std::string parts_line(const List& questions, const Part& part) {
  std::vector<std::string> parts;
  for (const Value& question : questions) parts.push_back(part(question));
  return join(parts, " ; ");
}

}  // namespace

List drawable(const List& questions) {
  List drawn;
  for (const Value& question : questions) {
    std::string header = trimmed_text(question.get("header")), text = trimmed_text(question.get("question"));
    // `text` is empty here, so the swap moves the header into its place and leaves the header
    // empty: "Storage" without a question is drawn as the question "Storage".
    if (text.empty()) text.swap(header);
    List options;
    for (const Value& option : question.get("options").list()) {
      const std::string label = trimmed_text(option.is_map() ? option.get("label") : option);
      if (label.empty()) continue;
      options.push_back(Map{{"label", label}, {"description", trimmed_text(option.get("description"))}});
    }
    // Stays as the agent sent it, even when the header was moved, because `validate` looks the
    // answer up under this text.
    drawn.push_back(Map{{"key", text_of(question)},
                        {"header", header},
                        {"question", text},
                        {"multiSelect", truthy(question.get("multiSelect"))},
                        {"options", std::move(options)}});
  }
  return drawn;
}

Answered validate(const List& questions, const Value& answers) {
  try {
    return {.norm = normalised(questions, answers)};
  } catch (const ValueError& refused) {
    // `norm` stays unset, which is what makes `accepted` false.
    return {.status = 400, .why = refused.message()};
  }
}

std::string question_line(const List& questions) {
  return "❓ question for you: " + parts_line(questions, [](const Value& question) {
           const std::string head = trimmed_text(question.get("header")),
                             labels = join(_labels(question), " · ");
           return (head.empty() ? "" : head + " — ") + trimmed_text(question.get("question")) +
                  (labels.empty() ? "" : " (" + labels + ")");
         });
}

std::string answers_line(const List& questions, const Map& norm) {
  // `norm` must come from these same questions, as `validate` makes it.
  return parts_line(questions, [&](const Value& question) { return norm.get(text_of(question)).text(); });
}

std::string late_message(const List& questions, const Map& norm, bool work) {
  // Follows the order of the questions, not that of the map. The text is trimmed for reading, but
  // looked up untrimmed.
  const std::string answers = parts_line(questions, [&](const Value& question) {
    return "Answer to your question \"" + trimmed_text(question.get("question")) +
           "\": " + norm.get(text_of(question)).text();
  });
  return work ? answers + " — continue the work with this answer." : answers;
}

std::string _fmt_wait(double seconds) {
  // Rounded before the unit is chosen: 59.6 becomes 60 and so "1 min". 90 is no whole minute and
  // stays "90 s"; 0 is below 60 and gives "0 s".
  const auto whole = static_cast<std::int64_t>(round_even(seconds));
  return whole >= 60 && whole % 60 == 0 ? std::to_string(whole / 60) + " min" : std::to_string(whole) + " s";
}

}  // namespace tarnvel::questions
