#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/core/packs.h"

/// What the sources of `packs` share with each other, and with their tests.
namespace tarnvel::packs {

/// Throws the `PackError` `<path>: <what>`; an empty path is left out.
[[noreturn]] void refuse(const fs::path& path, const std::string& what);
/// The items, none for an empty value; `PackError` `<where> must be a list, got …` for any other.
const List& list_of(const Value& raw, const std::string& where, const fs::path& path);
/// The same for a mapping.
const Map& map_of(const Value& raw, const std::string& where, const fs::path& path);
/// `PackError` of `complaint` and the first key that is not allowed.
void allow_keys(const Map& entry, std::initializer_list<std::string_view> allowed,
                const std::string& complaint, const fs::path& path);

/// The number of a version folder; nothing for a name that is not made of digits.
std::optional<std::int64_t> version_of(std::string_view folder_name);

/// Readers of the blocks of a `pack.yml`; `where` names the place in messages.
Transitions transitions_of(const Value& raw, const std::vector<PackStatus>& statuses,
                           const std::string& where, const fs::path& path);
std::vector<WorkflowPreset> _presets_of(const Value& raw, const fs::path& path);
std::vector<PackField> _fields_of(const Value& raw, const std::string& where, const fs::path& path,
                                  bool forbid_core_ids = true);
std::optional<PackIntake> _intake_of(const Value& raw, const fs::path& path);
std::vector<PackField> _evidence_of(const Value& raw, const std::string& where, const fs::path& path);
std::vector<std::string> _checklist_of(const Value& raw, const std::string& where, const fs::path& path);

/// Checks a whole document. `folder` is the id and version that its place on the disk demands; nothing for
/// a file that lies outside a version folder.
Pack _validate(const Value& data, const fs::path& path, const std::optional<PackRef>& folder);

/// Reads a `pack.yml`; `PackError` when it is not valid YAML.
Value read_pack(const fs::path& file);

/// The folder names in a folder, sorted; `OsError` when it cannot be listed.
std::vector<std::string> subfolders(const fs::path& folder);
/// The companion package's packs: while they are there, the content service is never asked.
std::optional<fs::path> _companion_root();
/// The existing folders that hold packs; the first one wins. `prefer` comes first among the served ones.
std::vector<fs::path> _search_roots(const std::optional<fs::path>& prefer = std::nullopt);
using VersionIndex = std::map<std::int64_t, fs::path>;
/// Version → `pack.yml`.
VersionIndex _versions_of(const std::string& pack_id, const std::optional<fs::path>& prefer = std::nullopt);

/// Lets the content service place a pack; the version it served, nothing when it need not be asked. An
/// answer, and a failure (`PackUnavailable`), hold for a minute.
std::optional<std::int64_t> _serve(const std::string& pack_id, std::optional<std::int64_t> version,
                                   const fs::path& hub, double now = mono_now());

/// The text of a new `pack.yml`, for `fill`.
extern const char* const PACK_SKELETON;

/// How often `catalog` has read the packs.
int catalog_builds();

}  // namespace tarnvel::packs
