/*
 * Checks how launchers are found: by the `TARNVEL_IDES` declaration, by commands on the search
 * path and in the standard places of a platform. The first two tests set real environment
 * variables through `Env`. The others hand a `Host` made by `Machine` to `standard_paths` or
 * `find_launchers`, so that the rules of Windows and macOS can run elsewhere.
 */
#include "tarnvel/core/ides/discovery.h"

#include <gmock/gmock.h>

#include <map>

#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::ides {
namespace {

using tarnvel::testing::Env;
using tarnvel::testing::Folder;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::Field;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// An IDE without a launcher has an empty path, so an id missing from the probes gets a text of its
// own.
std::string path_of(const std::vector<IdeProbe>& probes, std::string_view id) {
  for (const IdeProbe& probe : probes) {
    if (probe.id == id) return probe.path;
  }
  return "no such IDE";
}

/// A machine made of a folder: `commands` are on its search path.
class Machine : public Folder {
 public:
  // The functions keep `this` and read the maps when they are called, so the machine must outlive
  // the host.
  Host host(Platform platform) const {
    return {
        platform,
        [this](const std::string& name) { return variables.contains(name) ? variables.at(name) : ""; },
        *this / "home",
        [this](const std::string& name) {
          return commands.contains(name) ? std::optional<fs::path>(commands.at(name)) : std::nullopt;
        },
    };
  }
  std::string found(std::string_view ide, Platform platform = Platform::WINDOWS) const {
    const std::string path = path_of(find_launchers(host(platform)), ide);
    return path.empty() ? "" : fs::relative(path, this->path()).generic_string();
  }

  std::map<std::string, std::string> variables, commands;
};

/// With the usual Windows folders.
class WindowsMachine : public Machine {
 public:
  WindowsMachine() {
    variables = {{"ProgramFiles", (*this / "Programs").string()},
                 {"LOCALAPPDATA", (*this / "Local").string()}};
  }
};

TEST(Ides, ADeclarationReplacesTheSearch) {
  {
    // In a list the id itself becomes the path; "emacs" and 5 match no IDE and are dropped, which
    // leaves six probes.
    const Env list("TARNVEL_IDES", R"( ["emacs", 5, "vscode"] )");
    const auto probes = probe_ides(true);
    ASSERT_THAT(probes, SizeIs(6));
    EXPECT_EQ(probes[0], (IdeProbe{"vscode", "VS Code", "microsoft", "vscode"}));
    EXPECT_EQ(probes[3], (IdeProbe{"rider", "Rider", "jetbrains", ""}));
    EXPECT_EQ(ides_offer()[0], (IdeOffer{"vscode", "VS Code", true}));
    EXPECT_EQ(ides_offer()[1], (IdeOffer{"cursor", "Cursor", false}));
  }
  // An object gives the launcher itself, which is not checked for existence; `[]`, null and IDEs
  // left out mean no launcher.
  const Env object("TARNVEL_IDES", R"({"rider": "/opt/no such/rider", "pycharm": [], "cursor": null})");
  EXPECT_EQ(launcher_for("rider"), "/opt/no such/rider");
  EXPECT_EQ(launcher_for("pycharm") + launcher_for("cursor") + launcher_for("vscode"), "");
  EXPECT_EQ(launcher_for("Rider"), "");
  EXPECT_THAT(ides_offer(std::vector<IdeProbe>()), IsEmpty());
  // Empty declarations are declarations too: they leave every IDE without a launcher instead of
  // starting a search.
  for (const char* none : {"[]", "{}"}) {
    const Env declared("TARNVEL_IDES", none);
    EXPECT_THAT(probe_ides(), Each(Field(&IdeProbe::path, "")));
  }
}

TEST(Ides, TheSearchIsDoneOnce) {
  const Folder bin;
  const fs::path code = testing::write_program(bin / "code", "#!/bin/sh\n");
  const Env path("PATH", bin.path().string());
  for (const char* unusable : {"", "  ", "vscode", "5", "\"vscode\"", "null"}) {
    const Env declared("TARNVEL_IDES", unusable);
    EXPECT_EQ(path_of(probe_ides(true), "vscode"), code.string()) << unusable;
  }
  // The kept result outlives the file until `probe_ides(true)` searches again. The last check asks
  // only for another path, as the machine running the test may have VS Code in a standard place.
  fs::remove(code);
  EXPECT_EQ(launcher_for("vscode"), code.string());
  EXPECT_NE(path_of(probe_ides(true), "vscode"), code.string());
}

TEST(Ides, StandardPlacesOfEachPlatform) {
  Machine machine;
  const auto places = [&](std::string_view ide, Platform platform) {
    std::vector<std::string> texts;
    for (const fs::path& place : standard_paths(ide, machine.host(platform)))
      texts.push_back(place.generic_string());
    return texts;
  };
  const std::string home = (machine / "home").generic_string();
  EXPECT_THAT(places("vscode", Platform::OTHER),
              ElementsAre("/usr/bin/code", "/snap/bin/code", home + "/.local/bin/code"));
  EXPECT_THAT(places("intellij", Platform::OTHER),
              ElementsAre("/usr/bin/idea", home + "/.local/bin/idea", "/snap/bin/idea"));
  EXPECT_THAT(places("intellij", Platform::MACOS),
              ElementsAre("/Applications/IntelliJ IDEA.app/Contents/MacOS/idea"));
  EXPECT_THAT(places("vscode", Platform::WINDOWS), IsEmpty());
  EXPECT_THAT(places("emacs", Platform::OTHER), IsEmpty());

  machine.variables = {{"LOCALAPPDATA", "/local"}};
  EXPECT_THAT(places("vscode", Platform::WINDOWS),
              ElementsAre("/local/Programs/Microsoft VS Code/bin/code.cmd"));
  EXPECT_THAT(places("rider", Platform::WINDOWS), ElementsAre("/local/JetBrains/Toolbox/scripts/rider.cmd"));
  // The variable counts on macOS as well, where it puts the Toolbox script before the application.
  EXPECT_THAT(places("rider", Platform::MACOS), ElementsAre("/local/JetBrains/Toolbox/scripts/rider",
                                                            "/Applications/Rider.app/Contents/MacOS/rider"));
}

TEST(Ides, CommandsComeBeforeStandardPlaces) {
  WindowsMachine machine;
  machine.write("Local/Programs/cursor/resources/app/bin/cursor.cmd", "");
  machine.commands = {{"cursor", (machine / "bin/cursor.PS1").string()}};
  EXPECT_EQ(machine.found("cursor"), "Local/Programs/cursor/resources/app/bin/cursor.cmd")
      << "a PowerShell script cannot be started like a program";

  // The ending is accepted in capitals. A rider64.exe beside the script is preferred once it
  // exists, and a `rider64` command goes before both.
  machine.commands = {{"rider", (machine / "rider/bin/rider.BAT").string()}};
  EXPECT_EQ(machine.found("rider"), "rider/bin/rider.BAT");
  machine.write("rider/bin/rider64.exe", "");
  EXPECT_EQ(machine.found("rider"), "rider/bin/rider64.exe");
  machine.commands["rider64"] = (machine / "other/rider64.exe").string();
  EXPECT_EQ(machine.found("rider"), "other/rider64.exe");
}

TEST(Ides, TheBestJetBrainsInstallOnWindows) {
  WindowsMachine machine;
  // Each is better than those before.
  const std::string installs[] = {
      "Programs/JetBrains/PyCharm/bin/pycharm64.exe",
      "Local/JetBrains/Toolbox/apps/PyCharm-P/ch-0/233.13135.103/bin/pycharm64.exe",
      "Local/JetBrains/Toolbox/apps/PyCharm-P/ch-1/241.9.155/bin/pycharm64.exe",
      "Local/JetBrains/Toolbox/apps/PyCharm-P/ch-1/241.15989.155/bin/pycharm64.exe",
      "Local/Programs/PyCharm Reduced 2024.1/bin/pycharm64.exe",
      "Programs/JetBrains/pycharm Community Edition 2024.1/bin/pycharm64.exe",
      "Local/Programs/PyCharm 2024.1/bin/pycharm64.exe",
      "Programs/JetBrains/PyCharm Community Edition 2024.1.2/bin/pycharm64.exe",
  };
  // Earlier installs stay on the disk, so each step is a choice among all so far. The version
  // counts before the edition: 241.15989.155 beats 241.9.155, though as text 15989 sorts before 9,
  // and Community 2024.1.2 beats the plain 2024.1, which beats Community 2024.1.
  for (const std::string& install : installs) {
    machine.write(install, "");
    EXPECT_EQ(machine.found("pycharm"), install);
  }
  // Each 2030 would win by its number, but the first name does not begin with the IDE's, the
  // second has the Toolbox layout outside the Toolbox folder, and the third is under `old`, not a
  // `ch-` folder.
  machine.write("Programs/JetBrains/My PyCharm 2030/bin/pycharm64.exe", "");
  machine.write("Programs/JetBrains/PyCharm/ch-0/2030/bin/pycharm64.exe", "");
  machine.write("Local/JetBrains/Toolbox/apps/PyCharm-P/old/2030/bin/pycharm64.exe", "");
  EXPECT_EQ(machine.found("pycharm"), std::end(installs)[-1]) << "other folders are not looked at";
  EXPECT_EQ(machine.found("rider"), "");
}

}  // namespace
}  // namespace tarnvel::ides
