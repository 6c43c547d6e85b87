// Replaces one section of an arbitrary card, as its editor does: the new text must read back, and all other
// sections must stay.

#include <fuzzer/FuzzedDataProvider.h>

#include "tarnvel/core/mutate.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/sections.h"
#include "tests/fuzz/expect.h"
#include "tests/fuzz/scratch_hub.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace tarnvel;
  static const ScratchHub hub;
  const fs::path card = hub.path() / "cards/web/a.md";
  FuzzedDataProvider input(data, size);
  const auto choice = input.ConsumeIntegral<std::uint8_t>();
  const std::string text = decode_lossy(input.ConsumeRandomLengthString(60));
  const std::string body = fold_newlines(decode_lossy(input.ConsumeRemainingBytesAsString()));
  hub.write("cards/web/a.md", "---\ncard: {key: A-1}\n---\n" + body);

  const List before = sections::section_map(read_text(card)).list();
  if (before.empty()) return 0;
  const std::size_t edited = choice % before.size();
  const Value& section = before[edited];
  // Of several sections with one heading the first is edited.
  const auto same_heading = [&](const Value& other) {
    return sections::normalize_heading(other.get("heading").text()) ==
           sections::normalize_heading(section.get("heading").text());
  };
  if (std::ranges::count_if(before, same_heading) > 1) return 0;
  const Value edit =
      Map{{"heading", section.get("heading")}, {"base_sha", section.get("sha")}, {"text", text}};
  show("text", text);
  show("before", read_text(card));
  List after;
  try {
    after = mutate::edit_sections(card, List{edit}, {.actor_kind = "agent"}).sections.list();
  } catch (const ValueError&) {
    return 0;  // a heading without words
  } catch (const sections::SectionError&) {
    return 0;  // the log
  } catch (const request::RequestLocked&) {
    return 0;
  }
  show("after", read_text(card));
  expect(literal(after) == literal(sections::section_map(read_text(card))),
         "the result tells what is stored");

  // Headings in the new text make sections of their own; the log may have been added at the end.
  const std::string canonical = sections::canonical_text(text);
  if (("\n" + canonical).find("\n## ") != std::string::npos) return 0;
  expect(after.size() >= before.size(), "no section is lost");
  for (std::size_t i = 0; i < before.size(); ++i) {
    expect(after[i].get("heading") == before[i].get("heading"), "headings stay");
    if (truthy(before[i].get("writable")) && i + 1 < before.size()) {
      expect(after[i].get("text") == (i == edited ? Value(canonical) : before[i].get("text")), "texts stay");
    }
  }
  return 0;
}
