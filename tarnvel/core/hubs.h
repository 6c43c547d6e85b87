#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/core/config.h"

/// Finds hubs on this machine and names their working copies.
///
/// A hub folder is one that holds `tarnvel.yml`. Everything is read afresh at every call.
namespace tarnvel::hubs {

/// The id that the hub's configuration declares, trimmed; nothing when it declares none or cannot be read.
std::optional<std::string> project_id_of(const fs::path& hub);

/// The nearest hub folder at or above `start` (nothing: the working folder), absolute. Here and below, one
/// that another user has put into a folder which everybody may write to counts only once it is registered.
std::optional<fs::path> nearest_hub(const std::optional<fs::path>& start = {});

/// The hub folder of a project, absolute: the hub around `start` (nothing: the working folder), else the
/// registered one, else one found near `start`, which is then registered. Throws `ExitRequest` with a
/// message when there is none or more than one. Of several registered ones, a copy in a linked work tree of
/// git does not count beside the hub itself, and one in the repository around `start` comes before the
/// others. For the agent of a cloud job the runner's clone comes before all.
fs::path resolve_project(std::string_view pid, const std::optional<fs::path>& start = {});

/// A hub folder of the project whose configuration is no YAML, so that the look-ups above pass it over: the
/// one that lies nearer to `start` than any other, else a registered one. Nothing in most cases.
std::optional<fs::path> unreadable_hub(std::string_view pid, const std::optional<fs::path>& start = {});

/// The hubs that a repository holds below its folder. Of several those nearest to the top count, for it may
/// keep others as examples.
std::vector<fs::path> hubs_below(const fs::path& repository);

/// The folder of the git repository around `path`, in a linked work tree that of the main one; nothing
/// outside.
std::optional<fs::path> main_checkout(const fs::path& path);

/// Takes the other listings of the project out of the registry, so that `dest` is its only hub: all, or those
/// that `may_go` says yes to. The folders of the removed listings. `OsError` when the registry cannot be
/// written.
std::vector<fs::path> retire_other_listings(std::string_view pid, const fs::path& dest,
                                            const std::function<bool(const fs::path&)>& may_go = {});

/// "SHOP-0d9f3c1e": the readable folder name of a working copy.
std::string clone_folder_name(const config::Config& cfg, std::string_view guid);
/// Whether a folder of that name is a working copy of the hub: named by its guid or by a readable name.
bool folder_matches_guid(std::string_view name, std::string_view guid);
/// The hub's working copy inside `root`; nothing when there is none, or `root` cannot be listed.
std::optional<fs::path> find_working_copy_folder(const fs::path& root, std::string_view guid);
/// Gives the working copy its readable name. Its path afterwards, and a line for the user: empty when
/// there was nothing to do, else what happened or why the folder stays where it is.
std::pair<fs::path, std::string> rename_to_readable(const fs::path& dest, const config::Config& cfg,
                                                    std::string_view guid);

}  // namespace tarnvel::hubs
