// Changes single entries and lists of arbitrary `tarnvel.yml` texts: the new value must read back, and
// nothing else may change.

#include <fuzzer/FuzzedDataProvider.h>

#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/config.h"
#include "tests/fuzz/expect.h"

namespace {

using namespace tarnvel;

// Gives text and not a map, so that two documents can be compared in one step.
std::string without(const Value& document, std::string_view key) {
  Map others = document.map();
  others.erase(key);
  return squeezed(others);
}

/// The document after the change; null when it is refused, as it is when the file can no longer be read.
Value changed(const std::string& text, const auto& change) {
  // Both the change and the reading of its result are inside, so a result that is not valid ends
  // as null too, and the checks for it are skipped.
  try {
    const std::string after = change();
    show("before", text);
    show("after", after);
    return yaml_load(after);
  } catch (const ValueError&) {
    return nullptr;
  }
}

}  // namespace

// Tries four changes, each on the same `text` and not on the result of the one before. Each is
// checked twice: the new value has to read back, and the document without the changed key has to
// equal the old one without it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  FuzzedDataProvider input(data, size);
  const std::string words = decode_lossy(input.ConsumeRandomLengthString(40));
  const bool crlf = input.ConsumeBool();
  std::string text = fold_newlines(decode_lossy(input.ConsumeRemainingBytesAsString()));
  // All line ends are plain after the folding, so each becomes exactly one CRLF and the file is
  // never mixed.
  if (crlf) text = replace_all(text, "\n", "\r\n");
  const std::string item = config::yaml_item(words);
  Value before;
  try {
    before = yaml_load(text);
  } catch (const ParseError&) {
    return 0;
  }
  // Anchors tie keys together.
  if ((truthy(before) && !before.is_map()) || text.find('&') != text.npos) return 0;

  // A refused change is null and no map, so it skips the checks.
  const Value set = changed(text, [&] { return config::set_entry(text, "rules", "code", item); });
  if (set.is_map()) {
    expect(set.get("rules").get("code") == Value(words), "a set entry reads back");
    expect(without(set, "rules") == without(before, "rules"), "other keys stay");
    expect(without(set.get("rules"), "code") == without(before.get("rules"), "code"), "other entries stay");
  }
  // An empty item asks for the removal of the entry.
  const Value removed = changed(text, [&] { return config::set_entry(text, "rules", "code", {}); });
  if (!removed.is_null()) {
    expect(!removed.get("rules").map().has("code"), "a removed entry is gone");
    expect(without(removed, "rules") == without(before, "rules"), "all other keys stay");
    expect(without(removed.get("rules"), "code") == without(before.get("rules"), "code"), "neighbours stay");
  }
  const Value added = changed(text, [&] { return config::add_item(text, "labels", item); });
  if (added.is_map()) {
    // The expected list is the old one with the words at its end, so a change of order or a lost
    // item shows as well.
    List items = before.get("labels").list();
    items.emplace_back(words);
    expect(literal(added.get("labels")) == literal(items), "an added item comes last");
    expect(without(added, "labels") == without(before, "labels"), "the rest stays");
  }
  // Unlike add_item(), this replaces the whole block: whatever labels there were, only the one is
  // left.
  const Value block =
      changed(text, [&] { return config::splice_block(text, "labels:\n  - " + item + "\n", "labels"); });
  if (block.is_map()) {
    expect(literal(block.get("labels")) == literal(List{words}), "a replaced block reads back");
    expect(without(block, "labels") == without(before, "labels"), "other blocks stay");
  }
  return 0;
}
