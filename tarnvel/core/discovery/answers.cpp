/*
 * Puts a request to the agent and turns its free text into plan data of a known form. An answer
 * passes in a fixed order: the JSON is found in the text, its shape is checked, the fields are
 * tidied, which drops whatever is not copied by name, and last the lists are cut to their limits.
 * Nothing is written here, so a failure at any step only throws.
 */
#include <algorithm>

#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/discovery/shared.h"

namespace tarnvel::discovery {
namespace {

constexpr std::size_t LONGEST_TITLE = 200, MOST_SECTIONS = 40, MOST_CARDS = 200;

Value parse_or_null(std::string_view text) {
  try {
    return json_parse(text);
  } catch (const ParseError&) {
    return {};
  }
}

/// The last block of JSON, else all between the outermost braces; null when neither reads.
Value json_in(std::string_view answer) {
  // The closing fence must start a line, after blanks at most, so backticks inside a JSON string,
  // where line breaks are escaped, do not end the block.
  static const Pattern BLOCK(R"(```json[ \t\r]*\n(.*?)\n[ \t]*```)", Pattern::DOT_ALL | Pattern::CASELESS);
  if (const std::vector<Pattern::Match> blocks = BLOCK.all(answer); !blocks.empty()) {
    return parse_or_null(group_text(answer, blocks.back(), 1));
  }
  const std::size_t open = answer.find('{'), close = answer.rfind('}');
  // rfind gives npos when there is no closing brace, and npos is greater than any position, so the
  // first comparison alone would pass. For "} {" open is 2 and close is 0, which gives null.
  return open < close && close != std::string_view::npos
             ? parse_or_null(answer.substr(open, close - open + 1))
             : Value();
}

Map tidy_card(const Value& entry) {
  Map card = {{"title", _title(entry.get("title"))}};
  const auto keep = [&](std::string_view key, Value value) {
    if (truthy(value)) card.set(key, std::move(value));
  };
  // Text that is no number and negative values both become 0, which keep drops: "3" is stored as
  // 3, -1 leaves no hours.
  keep("hours", number_value(std::max(0.0, parse_finite(text_form(entry.get("hours"))).value_or(0))));
  keep("layer", _title(entry.get("layer")));
  keep("summary", trimmed_text(entry.get("summary")));
  List depends;
  if (truthy(entry.get("depends"))) {
    for (const std::string& name : mutate::_as_list(entry.get("depends"))) depends.push_back(_title(name));
  }
  keep("depends", depends);
  keep("story", _title(entry.get("story")));
  return card;
}

List tidy_cards(const List& cards) {
  List tidy;
  for (const Value& card : cards) tidy.push_back(tidy_card(card));
  return tidy;
}

void cut(List& list, std::size_t most) { list.resize(std::min(list.size(), most)); }

}  // namespace

Value ask_agent(const AgentCall& call, const harness::AgentAsk& ask, std::string_view what,
                const std::function<bool(const Value&)>& fits) {
  if (!call) throw RuntimeError("no agent available on this machine");
  const harness::AgentReply reply = call(ask);
  if (!reply.ok) throw RuntimeError(reply.error);
  Value answer = json_in(reply.text);
  if (!answer.is_map() || !fits(answer)) {
    throw ValueError("the agent's answer holds no " + std::string(what) + " — try again");
  }
  return answer;
}

// An empty list passes, so that ask_for_cards can report the agent's note as the reason.
bool are_cards(const Value& cards) {
  return cards.is_list() && std::ranges::all_of(cards.list(), [](const Value& card) {
           return !trim(card.get("title").text()).empty();
         });
}

std::string _title(const Value& text) {
  // Trimmed after the cut, which can end on a space.
  return std::string(trim(first(collapse(field_text(text)), LONGEST_TITLE)));
}

List tidy_sections(const Value& plan) {
  List sections;
  for (const Value& section : plan.get("sections").list()) {
    sections.push_back(Map{{"name", _title(section.get("name"))},
                           {"title", _title(section.get("title"))},
                           {"cards", tidy_cards(section.get("cards").list())}});
  }
  return sections;
}

Map ask_for_cards(const AgentCall& call, const harness::AgentAsk& ask) {
  const Value answer =
      ask_agent(call, ask, "cards", [](const Value& v) { return are_cards(v.get("cards")); });
  const std::string note = trimmed_text(answer.get("note"));
  List cards = tidy_cards(answer.get("cards").list());
  if (cards.empty()) throw ValueError("the agent's answer holds no cards — " + field_text(note, "try again"));
  cut(cards, MOST_CARDS);
  return {{"cards", cards}, {"note", note}};
}

List ask_for_plan(const AgentCall& call, const harness::AgentAsk& ask) {
  List sections = tidy_sections(ask_agent(call, ask, "plan", validate_shape));
  cut(sections, MOST_SECTIONS);
  std::size_t room = MOST_CARDS;
  for (Value& section : sections) {
    List& cards = section["cards"].make_list();
    // The limit is for the whole plan: with 150 and 100 cards, room falls to 50 and the second
    // section keeps its first 50. Cutting first keeps the subtraction from wrapping.
    cut(cards, room);
    room -= cards.size();
  }
  return sections;
}

}  // namespace tarnvel::discovery
