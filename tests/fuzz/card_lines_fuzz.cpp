// Changes single keys of arbitrary front matter: the new value must read back, and nothing else may change.

#include <fuzzer/FuzzedDataProvider.h>

#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_lines.h"
#include "tests/fuzz/expect.h"

namespace {

using namespace tarnvel;

// A fixed set, so that keys in the input often match and values are replaced, not just added.
constexpr std::string_view KEYS[] = {"status", "task", "labels", "estimateHours", "deadline", "foo"};

/// What people see of a value: an inline block may be rewritten, with its texts in quotes.
std::string seen(const Value& v) {
  std::string shown;
  if (v.is_list()) {
    for (const Value& item : v.list()) shown += seen(item) + ",";
    return "[" + shown + "]";
  }
  if (v.is_map()) {
    for (const auto& [key, item] : v.map()) shown += key + ":" + seen(item) + ",";
    return "{" + shown + "}";
  }
  return v.is_null() ? "" : collapse(source_text(v));
}

// A `card` block that is empty once the key is gone is dropped as well, so having no block and
// having an empty one compare as equal.
Map without(const Map& front_matter, std::string_view key) {
  Map others = front_matter;
  if (others.get("card").is_map()) others["card"].make_map().erase(key);
  if (!truthy(others.get("card")) || !others.get("card").is_map()) others.erase("card");
  return others;
}

// Looks each line up anywhere in `after`, so moved lines do not count as lost, and neither do
// blank ones.
std::size_t lost_lines(std::string_view before, std::string_view after) {
  const auto lines = lines_lf(after);
  return std::ranges::count_if(
      lines_lf(before), [&](std::string_view line) { return !trim(line).empty() && !contains(lines, line); });
}

}  // namespace

// Sets one key and, apart from that, removes it, both times from the same front matter. A refusal
// leaves the strings that were not reached empty, and the checks below go by that: no changed text
// means nothing to check.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  FuzzedDataProvider input(data, size);
  const std::string key(input.PickValueInArray(KEYS));
  const std::string text = decode_lossy(input.ConsumeRandomLengthString(40));
  const std::string fm = fold_newlines(decode_lossy(input.ConsumeRemainingBytesAsString()));

  std::optional<Map> before;
  std::string rendered, changed, dropped;
  bool was_there = false;
  try {
    before = mutate::load_front_matter(fm);
    rendered = mutate::_fmt(key, text);
    changed = mutate::_set_mapping_values(fm, "card", {{key, rendered}}, true);
    std::tie(dropped, was_there) = mutate::_drop_mapping_key(fm, "card", key);
  } catch (const ValueError&) {
  }
  show("new value", key + ": " + rendered);
  show("before", fm);
  show("with the value", changed);
  show("without the key", dropped);
  if (changed.empty()) return 0;
  // The front matter could not be read but was changed all the same, so only lines can be
  // compared: at most that of the key and that of its block may differ.
  if (!before) {
    expect(lost_lines(fm, changed) <= 2, "of broken YAML only the lines of the key and its block change");
    return 0;
  }

  const auto after = mutate::load_front_matter(changed);
  expect(after.has_value(), "the card can still be read");
  // Reads the written form under a key of its own, so the check is that it means the same inside
  // the card as it does alone.
  const Value wanted = yaml_load("k: " + rendered).get("k");
  expect(literal(after->get("card").get(key)) == literal(wanted), "the value reads back");
  expect(seen(without(*after, key)) == seen(without(*before, key)), "nothing else changes");

  // Nothing was removed, or the removal was refused.
  if (!was_there) return 0;
  const auto rest = mutate::load_front_matter(dropped);
  expect(rest && !rest->get("card").map().has(key), "a removed key is gone");
  expect(seen(without(*rest, key)) == seen(without(*before, key)), "only the key is removed");
  return 0;
}
