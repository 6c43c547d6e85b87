#include "tarnvel/base/yaml/events.h"

#include <fmt/format.h>

#include <new>

#include "tarnvel/base/text.h"

namespace tarnvel::yaml {

Events::Events(std::string_view text) : text_(text) {
  if (!yaml_parser_initialize(&parser_)) throw std::bad_alloc();
  // Told the encoding, the parser neither guesses it nor skips a byte-order mark.
  if (text_.starts_with("\uFEFF")) text_.remove_prefix(3);
  yaml_parser_set_encoding(&parser_, YAML_UTF8_ENCODING);
  yaml_parser_set_input_string(&parser_, reinterpret_cast<const unsigned char*>(text_.data()), text_.size());
}

Events::~Events() {
  yaml_event_delete(&event_);
  yaml_parser_delete(&parser_);
}

const yaml_event_t& Events::next() {
  yaml_event_delete(&event_);
  if (!yaml_parser_parse(&parser_, &event_)) fail();
  return event_;
}

void Events::fail() const {
  if (parser_.error == YAML_MEMORY_ERROR) throw std::bad_alloc();
  // For bad characters it gives only the byte.
  if (parser_.error == YAML_READER_ERROR) {
    throw ParseError(fmt::format("{} ({})", parser_.problem, place_text(text_, parser_.problem_offset)));
  }
  std::string problem = parser_.problem;
  // An open quote or bracket is noticed only lines below.
  if (parser_.context && parser_.context_mark.line != parser_.problem_mark.line) {
    problem += fmt::format(" {} from line {}", parser_.context, parser_.context_mark.line + 1);
  }
  fail_at(problem, parser_.problem_mark);
}

void fail_at(std::string_view problem, const yaml_mark_t& mark) {
  throw ParseError(fmt::format("{} (line {}, column {})", problem, mark.line + 1, mark.column + 1));
}

}  // namespace tarnvel::yaml
