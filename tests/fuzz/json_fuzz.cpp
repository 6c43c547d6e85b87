// Reads arbitrary bytes as JSON and checks that all writers keep what was read.

#include <cstdint>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tests/fuzz/expect.h"

namespace {

using namespace tarnvel;

void check_writers(const Value& v) {
  // Each writer has its own way to escape and lay out, but all must lead back to an equal value.
  for (const std::string& text : {json_line(v), json_line_ascii(v), json_pretty(v), json_sorted(v),
                                  json_canonical(v), json_island(v)}) {
    expect(valid_utf8(text), "writers give UTF-8");
    expect(json_parse(text) == v, "what was written reads back");
  }
  // Printable ASCII without `<` cannot close the script element around it, and needs no knowledge
  // of the page's encoding.
  for (char c : json_island(v)) expect(c >= ' ' && c <= '~' && c != '<', "an island is safe in a page");
  expect(literal(json_parse(json_line(v))) == literal(v), "also in order and kind");
}

void check_text(std::string_view s) {
  std::string written = json_line(s);
  expect(valid_utf8(written), "any bytes become UTF-8");
  std::string read = json_parse(written).text();
  // Bytes that are not UTF-8 cannot come back, since the writer had to give valid text; only valid
  // input must return unchanged.
  expect(!valid_utf8(s) || read == s, "a text reads back");
  // Cuts off the quotes: `"ab"` has 4 bytes, so 2 are taken from position 1.
  expect(json_unescape(written.substr(1, written.size() - 2)) == read, "json_unescape reads the same");
  // Raw input may hold broken escapes that no writer makes. The result does not matter, only that
  // the call returns.
  json_unescape(s);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::string_view input(reinterpret_cast<const char*>(data), size);
  // The `try` stands inside the loop, so that text refused by one parser still reaches the other.
  for (auto* parse : {json_parse, json_parse_any}) {
    try {
      check_writers(parse(input));
    } catch (const ParseError&) {
    }
  }
  check_text(input);
  return 0;
}
