// Where the files lie, and whose they are.

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

// The start folder counts as one of the six: from repo/1/2/3/4/5 the sixth folder looked at is
// repo, and from one level deeper it is out of reach.
constexpr int FOLDERS_TO_SEARCH = 6;

// A marker without a version gives no digits here and so counts as version 1.
std::int64_t version_of(std::string_view digits) { return parse_int(digits).value_or(1); }

}  // namespace

std::optional<fs::path> find_repo_root(const fs::path& start) {
  return repository::nearest_top(start, FOLDERS_TO_SEARCH);
}

fs::path base_folder(const fs::path& hub) { return find_repo_root(hub).value_or(hub); }

fs::path skills_root(const fs::path& hub) { return base_folder(hub) / ".claude" / "skills"; }

fs::path agents_root(const fs::path& hub) { return base_folder(hub) / ".agents" / "skills"; }

fs::path agents_md_path(const fs::path& hub) { return base_folder(hub) / "AGENTS.md"; }

std::optional<std::string> generated_text(const fs::path& file) {
  // Written to, a link to nothing would make a file wherever a stranger's repository wants one.
  if (!is_file(file)) return is_link(file) ? std::optional(std::string()) : std::nullopt;
  // Carriage returns stay in the text, so a file with CRLF line ends differs from a freshly
  // rendered one until the caller evens them out.
  return read_text(file, {.lossy = true, .keep_cr = true});
}

void delete_path(const fs::path& path) {
  if (!remove_tree(path)) throw OsError("cannot delete: " + path.string());
}

// Judges whole decoded characters, not bytes, and refuses the empty id as well. "x$(touch y)"
// fails at the "$".
void require_harmless_id(std::string_view pid) {
  bool harmless = !pid.empty();
  for (std::size_t pos = 0; pos < pid.size();) {
    const char32_t c = next_char(pid, pos);
    harmless &= is_word(c) || c == '-' || c == '.';
  }
  if (!harmless) {
    throw ValueError("skills need a project id of letters, digits, \"-\", \"_\" and \".\", got " +
                     literal(pid));
  }
}

// marker_of reads this line back, so project, version and shape must keep their order and the
// blanks between them.
std::string _marker(std::string_view pid, std::string_view shape) {
  return fill(
      "<!-- tarnvel:generated project={pid} v{version} shape={shape} — the procedure is served by the engine "
      "(`dovrask --project {pid} playbook <role>`); re-emit with `dovrask agent install`; hand-edits are "
      "overwritten on re-emit -->",
      {{"pid", std::string(pid)},
       {"version", std::to_string(SKILLS_VERSION)},
       {"shape", std::string(shape)}});
}

std::optional<SkillMarker> marker_of(std::string_view text) {
  // Version and shape are optional but only in this order: "project=acme shape=agents v3" gives
  // version 1, because the "v3" comes too late.
  static const Pattern MARKER_RE(R"(<!--[ \t\r\n]*tarnvel:generated[ \t\r\n]+project=([a-z0-9-]+))"
                                 R"((?:[ \t\r\n]+v([0-9]+))?(?:[ \t\r\n]+shape=(stub|full|agents))?)");
  const auto match = MARKER_RE.search(text);
  if (!match) return std::nullopt;
  SkillMarker marker{std::string(group_text(text, *match, 1)), version_of(group_text(text, *match, 2))};
  if ((*match)[3].matched) marker.shape = group_text(text, *match, 3);
  return marker;
}

// The version is required here and the word agents-md must stand before it, so a skill's marker
// never matches. The reverse does not hold: marker_of finds the project in an AGENTS.md marker
// too, but reads it as version 1.
std::optional<SkillMarker> agents_md_marker_of(std::string_view text) {
  static const Pattern AGENTS_MD_MARKER_RE(
      R"(<!--[ \t\r\n]*tarnvel:generated[ \t\r\n]+project=([a-z0-9-]+)[ \t\r\n]+agents-md[ \t\r\n]+v([0-9]+))");
  const auto match = AGENTS_MD_MARKER_RE.search(text);
  if (!match) return std::nullopt;
  return SkillMarker{std::string(group_text(text, *match, 1)), version_of(group_text(text, *match, 2)), ""};
}

}  // namespace tarnvel::playbooks
