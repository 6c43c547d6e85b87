// Writes arbitrary texts as YAML scalars, which must read back alike, and reads arbitrary YAML, where the
// lines of each key must hold that key and nothing else.

#include <cstdint>

#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tests/fuzz/expect.h"

namespace {

using namespace tarnvel;

/// The scalar as read behind a key, with a comment behind it, and between others in braces.
Value read_scalar(const std::string& scalar) {
  Value v = yaml_load("k: " + scalar + "   # note\nl: { m: " + scalar + ", n: " + scalar + " }\n");
  expect(v.map().size() == 2 && v.get("l").map().size() == 2, "a scalar stays one");
  expect(literal(v.get("k")) == literal(v.get("l").get("n")), "a scalar reads alike anywhere");
  return v.get("k");
}

void check_scalars(const std::string& s) {
  expect(read_scalar(yaml_quote(s)).text() == s, "yaml_quote");
  expect(yaml_load("k: " + yaml_scalar(s, Place::BLOCK, ReadAs::TEXT)).get("k").text() == s,
         "a text stays one");
  expect(text_form(yaml_load("[" + yaml_scalar(s, Place::FLOW, ReadAs::SAME) + ", x]").list().at(0)) == s,
         "a text prints alike");
  std::string without_returns = replace_all(s, "\r", "");
  expect(source_text(read_scalar(card_scalar(s))) == replace_all(replace_all(s, "\r\n", " "), "\n", " "),
         "card_scalar");
  expect(source_text(read_scalar(config_scalar(s))) == without_returns, "config_scalar");
  expect(read_scalar(config_quoted(s)).text() == without_returns, "config_quoted");
}

void check_span(const std::string& text, const Value& mapping, std::vector<std::string> path) {
  auto span = key_span(text, path);
  if (!span) return;
  expect(span->line + span->indent <= span->value && span->value <= span->end && span->end <= text.size(),
         "a span lies in the text");
  // Anchors tie keys together, directives the whole text.
  if (text.find_first_of("*%") != std::string::npos) return;
  Value alone = yaml_load(text.substr(span->line, span->end - span->line));
  expect(alone.map().size() == 1 && squeezed(alone.get(path.back())) == squeezed(mapping.get(path.back())),
         "a span holds one key");
  for (std::size_t i = 0; i < span->items.size(); ++i) {
    const ItemSpan& item = span->items[i];
    Value one = yaml_load(text.substr(item.line, item.end - item.line));
    expect(squeezed(one) == squeezed(List{mapping.get(path.back()).list().at(i)}), "an item's lines hold it");
  }
  // A comment below the key may come to stand below a block of text, and join it.
  if (text.find('#') != std::string::npos && text.find_first_of("|>") != std::string::npos) return;
  Value rest = yaml_load(text.substr(0, span->line) + text.substr(span->end));
  for (std::size_t i = 0; i + 1 < path.size(); ++i) rest = Value(rest.get(path[i]));
  for (const auto& [key, value] : mapping.map()) {
    if (key != path.back()) expect(squeezed(rest.get(key)) == squeezed(value), "other keys lie outside");
  }
}

void check_spans(const std::string& text, const Value& mapping, const std::vector<std::string>& path) {
  for (const auto& [key, value] : mapping.map()) {
    std::vector<std::string> deeper = path;
    deeper.push_back(key);
    check_span(text, mapping, deeper);
    if (deeper.size() < 3) check_spans(text, value, deeper);
  }
}

void check_front_matter(std::string_view text) {
  auto front = front_matter(text);
  if (!front) return;
  expect(text.substr(front->yaml_start, front->yaml.size()) == front->yaml, "where the YAML lies");
  expect(front->yaml_start + front->yaml.size() + front->fence.size() == front->end, "the parts meet");
  expect(front->fence.starts_with("\n---"), "the fence");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::string input(reinterpret_cast<const char*>(data), size);
  check_front_matter(input);
  if (valid_utf8(input)) check_scalars(input);
  try {
    Value document = yaml_load(input);
    check_spans(input, document, {});
  } catch (const ParseError&) {
  }
  return 0;
}
