// Gives arbitrary bytes to the removal of code: as words, and as the code of every kind of block.

#include <cstdint>

#include "tarnvel/redact.h"
#include "tests/fuzz/expect.h"

namespace {

using namespace tarnvel;

void check_as_words(std::string_view s) {
  const redact::Stripped stripped = redact::strip_code(s);
  // Holds both ways: a count of 0 with a changed text is as wrong as a count of 1 with the same
  // text.
  expect((stripped.count == 0) == (stripped.text == s), "the count tells whether anything changed");
  expect(!valid_utf8(s) || valid_utf8(stripped.text), "no character is cut");
  // A fence, an element or an indented block needs at least one of these characters, so a text
  // without them must come through with a count of 0.
  expect(s.find_first_of("`~<\t ") != s.npos || stripped.count == 0, "without marks nothing is code");

  // One filter for all lines, in order: whether a line is code depends on the lines fed before it.
  redact::LineFilter filter;
  for (const std::string_view line : lines_lf(s)) {
    const std::size_t before = filter.blocks();
    const std::optional<std::string> sent = filter.feed(line);
    // No value means that the line is held back, which is allowed. A line that is sent must be
    // unchanged exactly when the count of blocks did not grow.
    expect(!sent || (*sent == line) == (filter.blocks() == before), "the filter counts what it changes");
    expect(!sent || !valid_utf8(line) || valid_utf8(*sent), "the filter cuts no character");
  }
}

void check_as_code(const std::string& s) {
  // The whole block must shrink to a single note between its neighbours. The count of three lines
  // catches rest of the code that slipped through between the note's start and end.
  const auto is_removed = [](const std::string& block) {
    const std::string text = redact::strip_code("before\n" + block + "\nafter").text;
    return text.starts_with("before\n[code omitted") && text.ends_with("]\nafter") &&
           lines_unicode(text).size() == 3;
  };
  for (const char mark : {'`', '~'}) {
    // Longer than any run of the mark in `s`, so that nothing in `s` can close the block early:
    // with two backticks in `s` the fence has 5.
    const std::string fence(std::ranges::count(s, mark) + 3, mark);
    expect(is_removed(fence + "\n" + s + "\n" + fence), "a fenced block is removed");
  }

  // Without these characters the text can neither open a fence of its own nor end the element
  // before `</pre>`.
  std::string plain = s;
  std::erase_if(plain, [](char c) { return c == '`' || c == '~' || c == '<'; });
  expect(is_removed("<pre>" + plain + "</pre>"), "an element is removed");
  // The fixed rows `a`, `b` and `c` keep the block at three indented lines or more, even when `s`
  // is empty, and put code at both its ends.
  std::string indented = "\ta\n\tb\n";
  for (const std::string_view row : lines_unicode(plain)) indented.append("    ").append(row) += '\n';
  expect(is_removed(indented + "\tc"), "an indented block is removed");
}

void check_answers(const std::string& s) {
  // The same object must send the questions and take the answers, as it has to lead what was sent
  // back to the original labels.
  redact::Outbound outbound;
  // The labels differ only inside their code. When that is removed they could look alike, yet each
  // must find its own way back.
  const List labels = {"a " + s + " ```1```", "a " + s + " ```2```"};
  const Value sent = outbound.questions("q", Map{{"label", labels}}).get("label");
  const List rows = outbound.answers(List{Map{{"qid", "q"}, {"answers", Map{{"which", sent}}}}});
  expect(rows.at(0).get("answers").get("which") == Value(labels), "answers come back as they were offered");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string s(reinterpret_cast<const char*>(data), size);
  check_as_words(s);
  check_as_code(s);
  check_answers(s);
  return 0;
}
