/*
 * Finds the command that starts each IDE. A declaration in the environment settles it; otherwise
 * the search asks the `Host` for a command on its search path and then tries the standard places
 * of its platform. Either way `probes` shapes the answer, with one entry for each of `IDES`, and
 * `launcher_for` and `ides_offer` read from that. `probe_ides` keeps the last search in static
 * variables under a mutex.
 */
#include "tarnvel/core/ides/discovery.h"

#include <algorithm>
#include <cstdint>
#include <mutex>

#include "tarnvel/base/command_line.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

namespace tarnvel::ides {

namespace {

/// How the JetBrains products name their programs and folders.
struct JetBrainsNames {
  std::string_view id;
  std::string_view stem;      // of the launcher's file name
  std::string_view app;       // on macOS
  std::string_view prefixes;  // of install folders: in lower case, separated by "|"
};
constexpr JetBrainsNames JETBRAINS[] = {
    {"rider", "rider", "Rider", "jetbrains rider|rider"},
    {"intellij", "idea", "IntelliJ IDEA", "intellij idea|intellij-idea"},
    {"pycharm", "pycharm", "PyCharm", "pycharm"},
};
// Stands in `PLACES` for all of the products above, whose names are then filled in.
constexpr std::string_view ANY_JETBRAINS = "jetbrains";

/// `%NAME%` at the start is a variable, "~" the home folder; `{stem}` and `{app}` are JetBrains names.
struct Place {
  Platform platform;
  std::string_view ide;
  std::string_view path;
};
// For one IDE the order counts: the first place that exists is taken.
constexpr Place PLACES[] = {
    {Platform::WINDOWS, "vscode", "%LOCALAPPDATA%/Programs/Microsoft VS Code/bin/code.cmd"},
    {Platform::WINDOWS, "vscode", "%ProgramFiles%/Microsoft VS Code/bin/code.cmd"},
    {Platform::WINDOWS, "cursor", "%LOCALAPPDATA%/Programs/cursor/resources/app/bin/cursor.cmd"},
    {Platform::WINDOWS, "windsurf", "%LOCALAPPDATA%/Programs/Windsurf/bin/windsurf.cmd"},
    {Platform::WINDOWS, ANY_JETBRAINS, "%LOCALAPPDATA%/JetBrains/Toolbox/scripts/{stem}.cmd"},

    {Platform::MACOS, "vscode", "/Applications/Visual Studio Code.app/Contents/Resources/app/bin/code"},
    {Platform::MACOS, "cursor", "/Applications/Cursor.app/Contents/Resources/app/bin/cursor"},
    {Platform::MACOS, "windsurf", "/Applications/Windsurf.app/Contents/Resources/app/bin/windsurf"},
    {Platform::MACOS, ANY_JETBRAINS, "%LOCALAPPDATA%/JetBrains/Toolbox/scripts/{stem}"},
    {Platform::MACOS, ANY_JETBRAINS, "/Applications/{app}.app/Contents/MacOS/{stem}"},

    {Platform::OTHER, "vscode", "/usr/bin/code"},
    {Platform::OTHER, "vscode", "/snap/bin/code"},
    {Platform::OTHER, "vscode", "~/.local/bin/code"},
    {Platform::OTHER, "cursor", "/usr/bin/cursor"},
    {Platform::OTHER, "cursor", "~/.local/bin/cursor"},
    {Platform::OTHER, "windsurf", "/usr/bin/windsurf"},
    {Platform::OTHER, "windsurf", "~/.local/bin/windsurf"},
    {Platform::OTHER, ANY_JETBRAINS, "%LOCALAPPDATA%/JetBrains/Toolbox/scripts/{stem}"},
    {Platform::OTHER, ANY_JETBRAINS, "/usr/bin/{stem}"},
    {Platform::OTHER, ANY_JETBRAINS, "~/.local/bin/{stem}"},
    {Platform::OTHER, ANY_JETBRAINS, "/snap/bin/{stem}"},
};
/// Where JetBrains products are installed on Windows.
constexpr std::string_view INSTALL_ROOTS[] = {
    "%ProgramFiles%/JetBrains",
    "%LOCALAPPDATA%/Programs",
    "%LOCALAPPDATA%/JetBrains/Toolbox/apps",
};

// Null for an IDE of another maker, which callers also use to tell the two kinds apart.
const JetBrainsNames* jetbrains_names(std::string_view ide_id) {
  const auto* found = std::ranges::find(JETBRAINS, ide_id, &JetBrainsNames::id);
  return found == std::end(JETBRAINS) ? nullptr : found;
}

std::string launcher_program(const JetBrainsNames& names) { return std::string(names.stem) + "64.exe"; }

/// Nothing when the path begins with a variable that is not set.
std::optional<fs::path> env_path(std::string_view path, const Host& host) {
  // Takes off "~/", so a path must have both characters. The slash has to go: a path that begins
  // with one would replace the home folder instead of being added to it.
  if (path.starts_with('~')) return host.home / path.substr(2);
  if (!path.starts_with('%')) return fs::path(path);
  // In "%ProgramFiles%/JetBrains" the second "%" is at 13: the name is the 12 characters from 1,
  // and the rest begins at 15, behind the slash.
  const std::size_t end = path.find('%', 1);
  const std::string value = host.env(std::string(path.substr(1, end - 1)));
  if (value.empty()) return std::nullopt;
  return (fs::path(value) / path.substr(end + 2)).make_preferred();
}

/// Orders the installs of a product: by version, then full editions above free ones.
struct Version {
  std::vector<std::int64_t> numbers;
  bool full_edition = true;

  bool operator>(const Version& other) const {
    // Numbers compare from the left, so 2024.1 is above 2023.3, and 2024.1.2 above 2024.1. The
    // edition decides only between equal numbers.
    return numbers == other.numbers ? full_edition > other.full_edition : numbers > other.numbers;
  }
};

/// Of the dotted number at the end of a folder's name.
Version folder_version(std::string_view name) {
  const std::string lowered = lower(name);
  const auto holds = [&](std::string_view word) { return lowered.find(word) != std::string::npos; };
  Version version = {{}, !holds("community") && !holds("edu")};

  const std::string_view text = trim_right(name);
  std::size_t start = text.size();
  const auto digit_at = [&](std::size_t pos) { return pos < text.size() && is_ascii_digit(text[pos]); };
  // Steps back from the end over digits, and over a dot only between two digits. "PyCharm
  // 2024.1.2" leaves "2024.1.2"; "Rider" leaves nothing, and an install without numbers sorts
  // below those with some.
  while (start > 0 && (digit_at(start - 1) ||
                       (text[start - 1] == '.' && digit_at(start) && start > 1 && digit_at(start - 2)))) {
    --start;
  }
  for (const std::string_view number : split(text.substr(start), ".")) {
    if (const auto value = parse_int(number)) version.numbers.push_back(*value);
  }
  return version;
}

/// The launchers of all installs on Windows, the best first.
std::vector<fs::path> jetbrains_installs(const JetBrainsNames& names, const Host& host) {
  struct Install {
    Version version;
    fs::path launcher;
  };
  std::vector<Install> installs;
  const auto add = [&](const fs::path& folder) {
    fs::path launcher = folder / "bin" / launcher_program(names);
    // False tells the caller that this is no install itself, so that it looks further down.
    if (!is_file(launcher)) return false;
    installs.push_back({folder_version(folder.filename().string()), std::move(launcher)});
    return true;
  };

  for (const std::string_view place : INSTALL_ROOTS) {
    const fs::path root = env_path(place, host).value_or("");
    for (const std::string& name : list_names(root)) {
      const auto begins = [lowered = lower(name)](std::string_view prefix) {
        return lowered.starts_with(prefix);
      };
      // A folder with another name is passed over without a look inside. One with the launcher in
      // it is done; any other is searched as the Toolbox lays it out, with builds in folders
      // "ch-...".
      if (std::ranges::none_of(split(names.prefixes, "|"), begins) || add(root / name)) continue;
      for (const std::string& channel : list_names(root / name)) {
        if (!channel.starts_with("ch-")) continue;
        // The version is read from the build's folder here, not from the product's.
        for (const std::string& build : list_names(root / name / channel)) add(root / name / channel / build);
      }
    }
  }
  // Stable, so installs that rank the same stay in the order of `INSTALL_ROOTS`.
  std::ranges::stable_sort(installs, std::greater(), &Install::version);

  std::vector<fs::path> launchers;
  for (Install& install : installs) launchers.push_back(std::move(install.launcher));
  return launchers;
}

std::string find_launcher(const IdeEntry& ide, const Host& host) {
  const JetBrainsNames* names = jetbrains_names(ide.id);
  for (const std::string_view name : split_space(ide.exes)) {
    const std::optional<fs::path> match = host.which(std::string(name));
    // A PowerShell script does not start like a program, so the next name is tried.
    if (!match || suffix(match->string()) == ".ps1") continue;
    // For a script such as bin/rider.bat the program bin/rider64.exe beside it is preferred; where
    // there is none, the script stays the answer.
    if (names && is_windows_script(fs::path(*match).string())) {
      const fs::path program = match->parent_path() / launcher_program(*names);
      if (is_file(program)) return program.string();
    }
    return match->string();
  }
  // Reached only when no command name gave a launcher. An empty result means that the IDE is not
  // there.
  const std::vector<fs::path> places = standard_paths(ide.id, host);
  const auto found = std::ranges::find_if(places, is_file);
  return found == places.end() ? "" : found->string();
}

std::vector<IdeProbe> probes(const std::function<std::string(const IdeEntry&)>& launcher_of) {
  std::vector<IdeProbe> all;
  // An IDE without a launcher stays in the list with an empty path, so callers can still offer it
  // as not found.
  for (const IdeEntry& ide : IDES) all.push_back({ide.id, ide.label, ide.vendor, launcher_of(ide)});
  return all;
}

/// Nothing when the environment declares no IDEs.
std::optional<std::vector<IdeProbe>> declared() {
  Value declaration;
  try {
    // Text that is no JSON counts as no declaration, and the machine is searched instead; the same
    // goes below for JSON that is neither an object nor a list.
    declaration = json_parse(trim(env(std::string(IDES_ENV))));
  } catch (const ParseError&) {
    return std::nullopt;
  }
  if (declaration.is_map()) {
    // The launcher is taken as written, with no check here that it exists.
    return probes([&](const IdeEntry& ide) { return field_text(declaration.get(ide.id)); });
  }
  if (!declaration.is_list()) return std::nullopt;
  return probes([&](const IdeEntry& ide) {
    const bool named = contains(declaration.list(), Value(ide.id));
    // In a list the id itself serves as the launcher: ["rider"] gives the path "rider" for Rider
    // and none for the others.
    return std::string(named ? ide.id : "");
  });
}

}  // namespace

const IdeEntry* ide_entry(std::string_view ide_id) {
  const auto* found = std::ranges::find(IDES, ide_id, &IdeEntry::id);
  return found == IDES.end() ? nullptr : found;
}

std::vector<IdeProbe> probe_ides(bool force) {
  static std::mutex mutex;
  static std::optional<std::vector<IdeProbe>> probed;

  // Read anew at each call and before the kept search, so a changed declaration counts at once,
  // even without `force`. It is not stored.
  if (auto given = declared()) return *std::move(given);
  if (!force) {
    const std::scoped_lock lock(mutex);
    if (probed) return *probed;
  }
  // The search touches many folders and runs without the lock. Two threads may both search; the
  // later result replaces the earlier.
  std::vector<IdeProbe> found = find_launchers(this_host());
  const std::scoped_lock lock(mutex);
  probed = found;
  return found;
}

std::string launcher_for(std::string_view ide_id) {
  for (const IdeProbe& probe : probe_ides()) {
    if (probe.id == ide_id) return probe.path;
  }
  return "";
}

std::vector<IdeOffer> ides_offer(const std::optional<std::vector<IdeProbe>>& probed) {
  std::vector<IdeOffer> offers;
  // Both branches give a vector of their own, which lives until the loop ends.
  for (const IdeProbe& probe : probed ? *probed : probe_ides()) {
    offers.push_back({probe.id, probe.label, !probe.path.empty()});
  }
  return offers;
}

Host this_host() {
#if defined(_WIN32)
  constexpr Platform PLATFORM = Platform::WINDOWS;
#elif defined(__APPLE__)
  constexpr Platform PLATFORM = Platform::MACOS;
#else
  constexpr Platform PLATFORM = Platform::OTHER;
#endif
  // The search reaches the variables, the home folder and the search path only through this value,
  // so another `Host` can stand in for this machine.
  return {PLATFORM, env, home_folder(), which};
}

std::vector<fs::path> standard_paths(std::string_view ide_id, const Host& host) {
  const JetBrainsNames* names = jetbrains_names(ide_id);
  std::vector<fs::path> paths;
  for (const Place& place : PLACES) {
    // A JetBrains product matches the shared rows only, not a row under its own id; the others
    // match by id.
    if (place.platform != host.platform || place.ide != (names ? ANY_JETBRAINS : ide_id)) continue;
    // For "intellij" the macOS row becomes "/Applications/IntelliJ IDEA.app/Contents/MacOS/idea".
    const std::string path =
        names ? fill(place.path, {{"stem", std::string(names->stem)}, {"app", std::string(names->app)}})
              : std::string(place.path);
    // A place whose variable is not set drops out, so the result may be shorter than the table.
    if (auto usable = env_path(path, host)) paths.push_back(*std::move(usable));
  }
  // Added behind the fixed places: a script of the Toolbox wins over the installs, which come with
  // the newest first.
  if (names && host.platform == Platform::WINDOWS) {
    std::ranges::move(jetbrains_installs(*names, host), std::back_inserter(paths));
  }
  return paths;
}

std::vector<IdeProbe> find_launchers(const Host& host) {
  return probes([&](const IdeEntry& ide) { return find_launcher(ide, host); });
}

}  // namespace tarnvel::ides
