#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// The hubs of this machine and user, the trash, and how long it is kept.
///
/// Reading never fails on a broken list. Changes are safe between threads and processes and fail with
/// `OsError`.
namespace tarnvel::registry {

/// guid → entry {`path`, `state`, `cloud`, …}, in the order of registration; `state` is "active" or
/// "trashed". Entries without a path are left out.
Map list_hubs(std::string_view state = "active");
/// Lists the folder, or makes its listing active again; the guid. `guid` is taken for a new listing when
/// it is well-formed and free.
std::string register_hub(const fs::path& hub, std::string_view cloud = "", std::string_view guid = "");
void unregister(std::string_view guid);
/// `LookupError` for an unknown guid.
void trash_hub(std::string_view guid);
void restore_hub(std::string_view guid);

/// Whether it is well-formed: 8 to 64 ASCII letters, digits, "_" and "-".
bool is_guid(std::string_view guid);
/// "" for a folder that is not listed.
std::string guid_of(const fs::path& hub);
/// Empty for an unknown guid.
Map entry_of(std::string_view guid);

/// Days that a trashed hub is kept; nothing: for ever.
std::optional<double> get_retention();
/// `ValueError` unless 0 to 36,500.
void set_retention(std::optional<double> days);

/// The folder of this user's machine files.
fs::path registry_folder();
/// The list itself.
fs::path _registry_file();

// ---- The runner's own hubs
//
// Cloud jobs work in clones of their own, which nobody else is offered: lists leave out what lies below a
// folder "runner-hubs".

/// Names a list that counts in place of this user's, for the runner and its agents.
inline constexpr const char* LIST_ENV = "TARNVEL_HUB_LIST";
/// Whether it does in this process.
bool is_runners();
/// Writes such a list, of one hub. Relative paths that lead out of it count from `stands_for`, a person's
/// clone of the same hub; empty when there is none.
void write_runners_list(const fs::path& list, const fs::path& hub, std::string_view cloud,
                        std::string_view guid, const fs::path& stands_for);
/// That clone, else the hub itself.
fs::path place_among_code(const fs::path& hub);

bool is_runners_clone(const fs::path& folder);
/// This user's active hubs, whichever list counts.
Map persons_hubs();

}  // namespace tarnvel::registry
