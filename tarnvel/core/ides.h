#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// Finds and starts IDEs; finds the local clones of cloud hubs.
///
/// Never fails: what is not there is left out or told in the answer. Any thread.
namespace tarnvel::ides {

struct IdeEntry {
  std::string_view id, label, vendor;
  std::string_view exes;  // names of the launcher command, the best first, separated by blanks
  std::string_view kind;  // what it opens: "workspace", "sln" or "folder"
};
inline constexpr std::array<IdeEntry, 6> IDES = {{
    {"vscode", "VS Code", "microsoft", "code", "workspace"},
    {"cursor", "Cursor", "cursor", "cursor", "workspace"},
    {"windsurf", "Windsurf", "windsurf", "windsurf", "workspace"},
    {"rider", "Rider", "jetbrains", "rider64 rider", "sln"},
    {"intellij", "IntelliJ IDEA", "jetbrains", "idea64 idea", "folder"},
    {"pycharm", "PyCharm", "jetbrains", "pycharm64 pycharm charm", "folder"},
}};
inline constexpr auto IDE_IDS = [] {
  std::array<std::string_view, IDES.size()> ids;
  std::ranges::transform(IDES, ids.begin(), &IdeEntry::id);
  return ids;
}();
/// Null for an unknown id; letter case matters.
const IdeEntry* ide_entry(std::string_view ide_id);

/// Declares the IDEs instead of looking for them: a JSON list of ids, or an object {id: launcher}.
inline constexpr std::string_view IDES_ENV = "TARNVEL_IDES";

struct IdeProbe {
  std::string_view id, label, vendor;
  std::string path;  // the launcher; empty when the IDE is not on this machine

  bool operator==(const IdeProbe&) const = default;
};
/// All of `IDES`, in their order: as declared, else as found. The machine is searched once in the life of
/// the process, and again with `force`.
std::vector<IdeProbe> probe_ides(bool force = false);
/// "" for an unknown id and an IDE that is not there.
std::string launcher_for(std::string_view ide_id);

struct IdeOffer {
  std::string_view id, label;
  bool found = false;

  bool operator==(const IdeOffer&) const = default;
};
/// For people to choose from; of `probe_ides()` unless results are given.
std::vector<IdeOffer> ides_offer(const std::optional<std::vector<IdeProbe>>& probed = {});

struct Launch {
  bool opened = false;
  std::string note;  // one line for the user
};
/// Opens a file or folder in the IDE, which goes on without us.
Launch launch(std::string_view ide_id, const fs::path& target);

/// Cloud hub id → folder of the hub's clone on this machine. The first of several clones counts: listed hubs
/// come before those in the hubs folder (`TARNVEL_HUBS_DIR`), and the runner's own clones are left out. An
/// answer holds for a minute, unless `force` asks for a new one.
Map hubs_census(bool force = false);

}  // namespace tarnvel::ides
