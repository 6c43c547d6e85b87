/*
 * Starts a new pack from a skeleton and checks a pack named by path or by reference. pack_new
 * settles id, root and texts before it touches the disk, so a refused id or a missing root leaves
 * no folder behind. It returns the path of the new pack.yml, which validate_target accepts as it
 * stands, as it does the version folder. Values from the caller reach the skeleton either quoted
 * by yaml_text or, for the title in a comment line, cleaned by comment_text.
 */
#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/packs/shared.h"

namespace tarnvel::packs {
namespace {

/// For a comment line: characters that would end it, or that YAML refuses anywhere, become blanks.
std::string comment_text(std::string_view s) {
  std::string text;
  // next_char moves pos forward itself, hence no step in the loop head.
  for (std::size_t pos = 0; pos < s.size();) {
    const char32_t c = next_char(s, pos);
    // A name such as "a\nid: b" must become "a id: b" here; with its line break kept, the second
    // half would stand in the skeleton as a real key.
    const bool refused = c == 0x2028 || c == 0x2029 || c == 0xFEFF || c == 0xFFFE || c == 0xFFFF;
    append_char(text, is_control(c) || refused ? U' ' : c);
  }
  return text;
}

// ReadAs::TEXT makes values like "no", "007" or "2024-01-01" load again as text, not as a boolean,
// number or date.
std::string yaml_text(std::string_view s) { return yaml_scalar(s, Place::BLOCK, ReadAs::TEXT); }

}  // namespace

fs::path pack_new(std::string_view pack_id, const NewPack& options) {
  const std::string id(trim(pack_id));
  // The id becomes a folder name below root, and is_id admits neither slash nor dot, so "../a"
  // cannot lead out of it.
  if (!is_id(id)) {
    throw PackError("invalid pack id " + literal(pack_id) +
                    " (expected kebab-case: a lowercase letter/digit, then a-z 0-9 dashes)");
  }
  // An explicit root wins over the environment variable; with both empty there is no default to
  // fall back on.
  const fs::path root = options.root.empty() ? fs::path(env("TARNVEL_PACKS_DIR")) : options.root;
  if (root.empty()) {
    throw ValueError(
        "no target dir — pass --dir or set TARNVEL_PACKS_DIR (pack new never writes into the engine's "
        "built-in packs)");
  }

  const std::string name = trimmed_text(options.name, display_name(id));
  // The card type is derived from the task type: "Month-End Close" gives the id month-end-close,
  // whose display name is "Month End Close".
  const std::string card_type = slug(options.task_type, "task");
  const std::string text =
      fill(PACK_SKELETON, {{"id", yaml_text(id)},
                           {"folder", id},
                           {"domain", yaml_text(trimmed_text(options.domain, "general"))},
                           {"task_type", yaml_text(trimmed_text(options.task_type, "task"))},
                           {"name", yaml_text(name)},
                           {"title", comment_text(name)},
                           {"card_type", yaml_text(card_type)},
                           {"card_type_name", yaml_text(display_name(card_type))}});

  const fs::path file = root / id / "1" / "pack.yml";
  make_folders(file.parent_path());
  try {
    // The existing file is noticed by create_new itself, so its content stays as it was. The error
    // is thrown again with the same type and code, but with advice for the user.
    create_new(file, text);
  } catch (const FileExists& e) {
    throw FileExists(
        path_text(file) +
            " already exists — a published version is immutable (§6 G2); author a new version dir by "
            "hand or choose another id",
        e.code());
  }
  return file;
}

Pack validate_target(std::string_view target) {
  const fs::path path(target);
  // The disk is asked first: what exists there is a path, and the rest must parse as a reference
  // such as ops@1.
  if (!tarnvel::exists(path)) return load_pack(target);
  const fs::path file = is_dir(path) ? path / "pack.yml" : path;
  if (!is_file(file)) refuse(path, "no pack.yml here (point at a pack.yml or its version dir)");

  // Also for "." and a bare file name the folders' real names count.
  const fs::path folder = normalized(fs::absolute(file)).parent_path();
  std::optional<PackRef> place;
  // Folder names are passed on for comparison only below a version folder: other/1/pack.yml gives
  // the id other and version 1, while draft/ops.yml gives no place at all.
  if (const auto version = version_of(folder.filename().string())) {
    place = PackRef{folder.parent_path().filename().string(), version};
  }
  return _validate(read_pack(file), file, place);
}

}  // namespace tarnvel::packs
