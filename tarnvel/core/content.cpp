/*
 * Serves content from the install's data folder through one `Service` for the whole process, which
 * `set_service` can swap. A procedure passes through three steps: shared parts are put in,
 * optional parts are cut and the steps renumbered, and last the values are filled in. Files are
 * found through `installed_file`, which turns a bad name and a missing file into the same error.
 */
#include "tarnvel/core/content.h"

#include <atomic>

#include "tarnvel/base/files.h"
#include "tarnvel/core/registry.h"

namespace tarnvel::content {
namespace {

Service built_in;
std::atomic<Service*> current = &built_in;

/// A file of the install by its plain name; `missing` is the message when it is not there.
fs::path installed_file(const std::string& folder, const std::string& name, const std::string& missing) {
  const fs::path file = data_folder() / folder / name;
  // The name is checked first, so for one like `../secret` the disk is not asked at all.
  if (!is_plain_name(name) || !is_file(file)) throw ContentUnavailable(missing);
  return file;
}

/// Every `{>name}` replaced by the text that several procedures share.
std::string with_shared_parts(std::string_view text) {
  static const Pattern PART_RE(R"(\{>([a-z-]+)\})");
  return PART_RE.replace(text, [&](const Pattern::Match& match) {
    const std::string name(group_text(text, match, 1));
    const fs::path file =
        installed_file("procedures/parts", name + ".md", "the part " + name + " is not in this install");
    // Trimmed, so that the file's last line end does not split the line that holds the mark.
    return std::string(trim(read_text(file)));
  });
}

/// A line without the parts that the values leave out; nothing when it held only such parts.
std::optional<std::string> chosen_parts(std::string_view line, const Fields& values) {
  static const Pattern MARK_RE(R"(\{(?:([?!])([a-z_]+)|/)\})");
  std::string kept;
  std::vector<bool> wanted;  // of the parts that are open, the innermost last
  bool left_out = false;
  std::size_t from = 0;
  const auto take_until = [&](std::size_t end) {
    // One unwanted part among the open ones is enough to drop the text, so a part nested in it
    // stays out whatever its own value.
    const bool keep = !contains(wanted, false);
    if (keep) kept += line.substr(from, end - from);
    left_out = left_out || !keep;
  };
  for (const Pattern::Match& match : MARK_RE.all(line)) {
    take_until(match[0].start);
    from = match[0].end;
    const std::string_view sign = group_text(line, match, 1);
    if (!sign.empty()) {
      // Looked up through `fill`, so a name that `values` lacks is an error and not the same as an
      // empty value.
      const std::string value = fill("{" + std::string(group_text(line, match, 2)) + "}", values);
      // `?` wants a value that is not empty, `!` an empty one.
      wanted.push_back(value.empty() == (sign == "!"));
    } else if (!wanted.empty()) {
      wanted.pop_back();
    }
  }
  take_until(line.size());
  // A line with only `{?code}` vanishes when `code` is empty, but stays as a blank line when it is
  // set.
  if (left_out && trim(kept).empty()) return std::nullopt;
  return kept;
}

/// The lines that are left, without double gaps between them, and their steps counted anew.
std::string fitted(std::string_view text, const Fields& values) {
  static const Pattern STEP_RE(R"(^[0-9]+(?=\. ))");
  std::vector<std::string> lines;
  int steps = 0;
  bool after_left_out = false;
  for (const std::string_view part : lines_lf(text)) {
    const std::optional<std::string> line = chosen_parts(part, values);
    // When lines go from between two blank ones, the second blank goes too. Double gaps that the
    // text itself has are kept.
    const bool double_gap = after_left_out && line == "" && !lines.empty() && lines.back().empty();
    after_left_out = !line || double_gap;
    if (after_left_out) continue;
    // Counts over the whole text: if step 2 is left out, `3. ` becomes `2. `. Indented numbers are
    // not touched.
    lines.push_back(STEP_RE.replace(*line, [&](const Pattern::Match&) { return std::to_string(++steps); }));
  }
  return join(lines, "\n");
}

}  // namespace

std::vector<fs::path> Service::pack_roots() { return {}; }

CloudRef Service::resolve(const fs::path& hub, const std::string&) {
  return {registry::entry_of(registry::guid_of(hub)).get("cloud")};
}

std::optional<fs::path> Service::packs_root(const Value&) { return std::nullopt; }

fs::path Service::pack(const fs::path&, const std::string&, std::optional<std::int64_t>) {
  throw ContentUnavailable("no content service is set up on this machine");
}

std::vector<Value> Service::packs_catalog() {
  throw ContentUnavailable("no content service is set up on this machine");
}

std::string Service::procedure(const std::string& role, const Fields& values) {
  const fs::path file =
      installed_file("procedures", role + ".md", "the procedure of " + role + " is not in this install");
  // Values come last, so that braces or a leading number in them are not taken for marks or steps.
  return fill(fitted(with_shared_parts(read_text(file)), values), values);
}

fs::path Service::ui_file(const std::string& name) {
  return installed_file("site", name, name + " is not in this install");
}

std::optional<fs::path> Service::companion() {
  const fs::path folder = data_folder() / "dovrask_content";
  if (!is_dir(folder)) return std::nullopt;
  return folder;
}

Service& service() { return *current; }

// Only the pointer is kept, so the caller still owns `replacement` and has to keep it alive while
// it is in use.
void set_service(Service* replacement) { current = replacement ? replacement : &built_in; }

}  // namespace tarnvel::content
