// Adds, renames and removes sections of hubs with arbitrary `tarnvel.yml` texts: the list must say so
// afterwards, and nothing else may change.

#include <fuzzer/FuzzedDataProvider.h>

#include "tarnvel/base/yaml.h"
#include "tarnvel/core/section_list.h"
#include "tests/fuzz/expect.h"
#include "tests/fuzz/scratch_hub.h"

namespace {

using namespace tarnvel;
using config::Section;

/// Everything in the file but its sections.
std::string others(const fs::path& hub) {
  // Read from the disk each time, so that a comparison sees what a change really wrote. Being
  // squeezed, it does not notice blanks.
  Map document = yaml_load(read_bytes(hub / config::CONFIG_FILENAME)).map();
  document.erase("sections");
  return squeezed(document);
}

// Name, title and aliases in the order of the list, so comparing two results also catches sections
// that changed places. Sections named `except` are left out; by default those are the ones with an
// empty name.
std::string shown(const std::vector<Section>& sections, std::string_view except = "") {
  std::string text;
  for (const Section& section : sections) {
    if (section.name != except) text += literal(List{section.name, section.title, section.aliases});
  }
  return text;
}

// The pointer leads into `sections` and holds only as long as that vector does; null when no
// section has the name.
const Section* find(const std::vector<Section>& sections, std::string_view name) {
  const auto found = std::ranges::find(sections, name, &Section::name);
  return found == sections.end() ? nullptr : &*found;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const ScratchHub hub;
  FuzzedDataProvider input(data, size);
  // Name and title are cut from the front, at most 10 and 20 bytes, before the rest becomes the
  // file. Decoding makes all three valid UTF-8, so a difference found later does not come from bad
  // bytes.
  const std::string name = decode_lossy(input.ConsumeRandomLengthString(10));
  const std::string title = decode_lossy(input.ConsumeRandomLengthString(20));
  const std::string text = fold_newlines(decode_lossy(input.ConsumeRemainingBytesAsString()));
  // Anchors tie keys together. Line ends that only YAML knows hide keys.
  if (text.find('&') != text.npos || lines_any(text).size() < lines_unicode(text).size()) return 0;
  // A text that is no configuration, or a name or title that is refused, ends the run quietly. A
  // broken `expect` is not caught here, since it aborts instead of throwing.
  try {
    hub.write("tarnvel.yml", text);
    show("name and title", literal(List{name, title}));
    show("before", text);
    const std::vector<Section> before = config::load_config(hub.path()).sections;
    // The functions get the name as it came, but the list is searched for the trimmed one: ` web `
    // must act on `web`.
    const std::string wanted(trim(name));
    // Entries are told by their first line, which may say less than the whole entry.
    const auto is_plain = [&](const Section& section) {
      return text.find("- name: " + section.name) != text.npos;
    };
    // Leaves before anything is changed. A list with `- {name: web}` is dropped, as it nowhere
    // says `- name: web`.
    if (!std::ranges::all_of(before, is_plain)) return 0;
    // Taken before the first change; `now` holds each later state against it.
    const std::string rest = others(hub.path());
    const auto now = [&] {
      expect(others(hub.path()) == rest, "other keys stay");
      return config::load_config(hub.path()).sections;
    };

    const bool renamed = scaffold::rename_section(hub.path(), name, title);
    std::vector<Section> after = now();
    // The section that was asked for is left out on both sides, as its title may differ.
    expect(shown(after, wanted) == shown(before, wanted), "other sections keep their titles");
    if (renamed) expect(find(after, wanted)->title == trim(title), "a new title reads back");
    if (!renamed) expect(shown(after) == shown(before), "not renamed, not changed");

    // The title is also given as an alias, so arbitrary text has to be written inside a list as
    // well.
    const bool added = !scaffold::ensure_sections(hub.path(), {{name, title, {title, "x"}}}).empty();
    const std::vector<Section> more = now();
    expect(added == (more.size() > after.size()), "an added section is there");
    // If nothing was added, no name is left out, and the list must equal the one before.
    expect(shown(more, added ? wanted : "") == shown(after), "sections are added to the others");

    scaffold::delete_section(hub.path(), name);
    expect(shown(now(), wanted) == shown(more, wanted), "no other section is deleted");
  } catch (const ValueError&) {
  }
  // The hub is kept for the next input, which overwrites `tarnvel.yml` but would still find old
  // card folders. Standing behind the `try`, this also runs after a refusal.
  remove_tree(hub.path() / "cards");
  return 0;
}
