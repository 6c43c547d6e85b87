/*
 * Runs the writers of IDE projects on temporary folders and git repositories and compares what
 * they leave on disk. Several tests write twice, because a second run with the same input must
 * report no change. Others cover the helpers for names, project references and ignore lists, and
 * the limits on what may be touched: people's own files, committed solutions and targets of links.
 */
#include "tarnvel/playbooks/ide_files.h"

#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::playbooks {
namespace {

using tarnvel::testing::Folder;
using tarnvel::testing::git;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

/// A machine with a hub and two of its three repositories.
class IdeFiles : public ::testing::Test {
 protected:
  IdeFiles() {
    base.write("hub/tarnvel.yml", "");
    // The `&` has to be escaped in XML but not in a solution. The GUID is in lower case with
    // blanks around it; the solution must show it trimmed and in upper case.
    base.write("R&D/api/src/Api.csproj",
               "<ProjectGuid> {0f0f0f0f-aaaa-bbbb-cccc-0123456789ab} </ProjectGuid>");
    base.write("web/index.html", "");
    cfg.code_repos = {
        {"api", (base / "R&D/api").string()}, {"web", (base / "web").string()}, {"gone", "/gone"}};
  }
  // Resolved like the paths in the outcomes, since the temporary folder may itself be reached
  // through a link.
  std::string path(std::string_view name) const { return resolve(base / name).string(); }

  // Has to stand before `cfg`, whose initializer uses it: members are initialized in the order of
  // their declaration.
  Folder base;
  Config cfg{base / "hub", "shop", "Bücher"};
};

TEST_F(IdeFiles, every_ide_gets_its_project_once) {
  git(base / "hub", {"init"});
  for (const auto& [ide, write] : WORKSPACE_GENERATORS) {
    const WorkspaceOutcome first = write(cfg, {});
    // These two share the workspace file of VS Code, which has been written by the time their turn
    // comes, so their first run changes nothing.
    const bool same_file = ide == "cursor" || ide == "windsurf";
    EXPECT_EQ(first.changed, !same_file) << ide;
    EXPECT_TRUE(fs::exists(first.path)) << ide;
    EXPECT_THAT(json_line(to_json(first.folders.at(0))),
                StartsWith(R"({"name": "Bücher · hub", "path": )" + json_line(path("hub"))));
    // The hub, "api" and "web"; "gone" is reported as missing instead.
    EXPECT_EQ(first.folders.size(), 3U);
    ASSERT_EQ(first.missing.size(), 1U);
    EXPECT_EQ(first.missing[0].path, "/gone");
    EXPECT_FALSE(write(cfg, {}).changed) << ide;
    // An empty list is not the same as `{}`: it asks for the hub alone, while `{}` falls back to
    // the repositories of `cfg`.
    EXPECT_EQ(write(cfg, std::vector<config::CodeRepo>()).folders.size(), 1U);
    // Puts the full list back, or the next IDE with the same file would find a change.
    write(cfg, {});
  }
  // Whatever the writers left must be ignored by git. The two files excluded here are untracked
  // and would show up otherwise.
  EXPECT_EQ(git(base / "hub", {"status", "--porcelain", "--", ":!.gitignore", ":!tarnvel.yml"}), "");
  // An entry that the caller passes in throws here, whereas the missing "/gone" of `cfg` is merely
  // reported.
  EXPECT_THROW(write_workspace_file(cfg, {{{"", "/x"}}}), LookupError);
}

// The list passed in replaces that of `cfg`, so "api" does not appear. The file is named after the
// project id, not the display name, and "ü" is written unescaped.
TEST_F(IdeFiles, the_code_workspace_lists_folders) {
  const WorkspaceOutcome outcome = write_workspace_file(cfg, {{{"web", path("web")}}});
  EXPECT_EQ(outcome.path, path("hub/shop.code-workspace"));
  EXPECT_EQ(base.read("hub/shop.code-workspace"),
            fill(R"({
  "folders": [
    {
      "name": "Bücher · hub",
      "path": {hub}
    },
    {
      "name": "web",
      "path": {web}
    }
  ],
  "settings": {
    "files.exclude": {
      "**/site": true,
      "**/__pycache__": true
    }
  }
}
)",
                 {{"hub", json_line(path("hub"))}, {"web", json_line(path("web"))}}));
}

TEST_F(IdeFiles, a_jetbrains_project_has_a_module_for_each_folder) {
  open_in_jetbrains(cfg, {}, "pycharm");
  EXPECT_EQ(base.read("hub/.idea/api.iml"), fill(R"(<?xml version="1.0" encoding="UTF-8"?>
<module type="PYTHON_MODULE" version="4">
  <component name="NewModuleRootManager">
    <content url="file://{base}/R&amp;D/api" />
    <orderEntry type="sourceFolder" forTests="false" />
  </component>
</module>
)",
                                                 {{"base", resolve(base.path()).generic_string()}}));
  // The hub is given relative to the module, unlike "api" above with its absolute path.
  EXPECT_THAT(base.read("hub/.idea/B-cher-hub.iml"), HasSubstr("<content url=\"file://$MODULE_DIR$\" />"));
  EXPECT_EQ(base.read("hub/.idea/.name"), "Bücher · hub\n");
  EXPECT_THAT(base.read("hub/.idea/modules.xml"), HasSubstr(R"(    <modules>
      <module fileurl="file://$PROJECT_DIR$/.idea/B-cher-hub.iml" filepath="$PROJECT_DIR$/.idea/B-cher-hub.iml" />
      <module fileurl="file://$PROJECT_DIR$/.idea/api.iml" filepath="$PROJECT_DIR$/.idea/api.iml" />
)"));

  // Lies in the same folder but is none of the generated files, so the next run must neither
  // rewrite nor delete it.
  base.write("hub/.idea/workspace.xml", "the IDE's own");
  // "web!" is cleaned to "web", which is taken, and becomes "web-2"; "東京" has no usable character
  // and becomes "module".
  cfg.code_repos = {{"web", path("web")}, {"web!", path("web")}, {"東京", path("web")}};
  EXPECT_TRUE(open_in_jetbrains(cfg, {}, "pycharm").changed);
  // "api" is no longer listed, so its module file is gone and reads as empty.
  EXPECT_EQ(base.read("hub/.idea/api.iml"), "");
  EXPECT_NE(base.read("hub/.idea/web-2.iml"), "");
  EXPECT_NE(base.read("hub/.idea/module.iml"), "");
  EXPECT_EQ(base.read("hub/.idea/workspace.xml"), "the IDE's own");
}

// A run of unusable characters becomes one dash, and dots and dashes at the ends go. Dashes
// already in the name stay: in `a - b` each blank gives one more, hence three.
TEST(IdeaModuleName, IsSafeInFileNames) {
  EXPECT_EQ(_idea_module_name("Acme · hub"), "Acme-hub");
  EXPECT_EQ(_idea_module_name("web app (beta)"), "web-app-beta");
  EXPECT_EQ(_idea_module_name("..a - b_1.x-"), "a---b_1.x");
  EXPECT_EQ(_idea_module_name("東京"), "module");
}

// Shows the three kinds of entry. The hub and "web" have no .NET project and get a wrapper, while
// "api" becomes a solution folder with its project nested inside. Wrappers have `ActiveCfg` lines
// but no `Build.0`, so the IDE never builds them. Their GUIDs are constants here although the base
// folder is temporary, so they must not depend on where it lies.
TEST_F(IdeFiles, a_solution_shows_projects_and_other_folders) {
  write_sln_file(cfg);
  EXPECT_EQ(base.read("hub/shop.sln"), R"(Microsoft Visual Studio Solution File, Format Version 12.00
# Visual Studio Version 17
VisualStudioVersion = 17.0.31903.59
MinimumVisualStudioVersion = 10.0.40219.1
Project("{9A19103F-16F7-4668-BE54-9A1E7A4F7556}") = "Bücher · hub", ".tarnvel-vs\B-cher-hub.csproj", "{5B64EEA6-C466-5E57-9EC6-5190C2C99CBA}"
EndProject
Project("{2150E333-8FDC-42A3-9474-1A3956D46DE8}") = "api", "api", "{F63C6E96-35D4-5D2C-86CF-D6B0E43A9EE1}"
EndProject
Project("{9A19103F-16F7-4668-BE54-9A1E7A4F7556}") = "Api", "..\R&D\api\src\Api.csproj", "{0F0F0F0F-AAAA-BBBB-CCCC-0123456789AB}"
EndProject
Project("{9A19103F-16F7-4668-BE54-9A1E7A4F7556}") = "web", ".tarnvel-vs\web.csproj", "{D7077E92-6A0A-50B3-A4A8-F52E96101EEC}"
EndProject
Global
	GlobalSection(SolutionConfigurationPlatforms) = preSolution
		Debug|Any CPU = Debug|Any CPU
		Release|Any CPU = Release|Any CPU
	EndGlobalSection
	GlobalSection(ProjectConfigurationPlatforms) = postSolution
		{5B64EEA6-C466-5E57-9EC6-5190C2C99CBA}.Debug|Any CPU.ActiveCfg = Debug|Any CPU
		{5B64EEA6-C466-5E57-9EC6-5190C2C99CBA}.Release|Any CPU.ActiveCfg = Release|Any CPU
		{0F0F0F0F-AAAA-BBBB-CCCC-0123456789AB}.Debug|Any CPU.ActiveCfg = Debug|Any CPU
		{0F0F0F0F-AAAA-BBBB-CCCC-0123456789AB}.Debug|Any CPU.Build.0 = Debug|Any CPU
		{0F0F0F0F-AAAA-BBBB-CCCC-0123456789AB}.Release|Any CPU.ActiveCfg = Release|Any CPU
		{0F0F0F0F-AAAA-BBBB-CCCC-0123456789AB}.Release|Any CPU.Build.0 = Release|Any CPU
		{D7077E92-6A0A-50B3-A4A8-F52E96101EEC}.Debug|Any CPU.ActiveCfg = Debug|Any CPU
		{D7077E92-6A0A-50B3-A4A8-F52E96101EEC}.Release|Any CPU.ActiveCfg = Release|Any CPU
	EndGlobalSection
	GlobalSection(NestedProjects) = preSolution
		{0F0F0F0F-AAAA-BBBB-CCCC-0123456789AB} = {F63C6E96-35D4-5D2C-86CF-D6B0E43A9EE1}
	EndGlobalSection
	GlobalSection(SolutionProperties) = preSolution
		HideSolutionNode = FALSE
	EndGlobalSection
EndGlobal
)");
  const std::string wrapper = base.read("hub/.tarnvel-vs/B-cher-hub.csproj");
  EXPECT_THAT(wrapper, HasSubstr("<FolderRoot>" + path("hub") + "\\</FolderRoot>"));
  EXPECT_THAT(wrapper,
              HasSubstr(R"("$(FolderRoot)**\*" Exclude="$(FolderRoot)**\.git\**;$(FolderRoot)**\.idea\**;)"
                        R"($(FolderRoot)**\.tarnvel-vs\**;$(FolderRoot)**\.venv\**;)"));
  // The folder's `&` must be escaped, as the project file is XML.
  EXPECT_THAT(render_folder_project(base / "R&D"), HasSubstr(path_text("/R&amp;D") + "\\</FolderRoot>"));
}

// The hub is its own code repository here. After the first run it also holds `shop.sln`, which the
// search for projects can come across; the second run must still give the same text.
TEST_F(IdeFiles, a_solution_does_not_list_itself) {
  base.write("hub/Zoo.csproj", "");
  cfg.code_repos = {{"zoo", path("hub")}};
  write_sln_file(cfg);
  const std::string solution = base.read("hub/shop.sln");
  EXPECT_THAT(solution, HasSubstr(R"("Zoo", "Zoo.csproj")"));
  EXPECT_FALSE(write_sln_file(cfg).changed);
  EXPECT_EQ(base.read("hub/shop.sln"), solution);
}

// `shop.sln` is committed before the first run and so belongs to the team; ours moves to another
// name. The second round must settle on that name again, although the file now exists, and find
// nothing to change.
TEST_F(IdeFiles, a_solution_of_the_code_in_the_same_folder_stays) {
  base.write("hub/shop.sln", "the team's own");
  testing::make_repository(base / "hub");
  for (const bool changed : {true, false}) {
    const WorkspaceOutcome outcome = write_sln_file(cfg);
    EXPECT_EQ(outcome.path.filename(), "shop-hub.sln");
    EXPECT_EQ(outcome.changed, changed);
  }
  EXPECT_EQ(base.read("hub/shop.sln"), "the team's own");
}

// Double quotes enclose the names in a solution, so those inside a name become single ones. The
// wrapper's file name goes through the stricter cleaning and loses them.
TEST(RenderSln, QuotesOnlyWhatTheFormatQuotes) {
  const Folder hub;
  EXPECT_THAT(render_sln(hub.path(), {{"The \"Big\" Shop", hub.path().string()}}).text,
              HasSubstr("\") = \"The 'Big' Shop\", \".tarnvel-vs\\The-Big-Shop.csproj\", \"{"));
}

// Once "web" has a project of its own, the solution refers to that and the wrapper is deleted. The
// note has another ending and stays.
TEST_F(IdeFiles, wrappers_that_are_no_longer_needed_go) {
  write_sln_file(cfg);
  base.write("hub/.tarnvel-vs/notes.txt", "mine");
  base.write("web/Web.fsproj", "");
  EXPECT_TRUE(write_sln_file(cfg).changed);
  EXPECT_FALSE(fs::exists(base / "hub/.tarnvel-vs/web.csproj"));
  EXPECT_EQ(base.read("hub/.tarnvel-vs/notes.txt"), "mine");
  EXPECT_THAT(base.read("hub/shop.sln"), HasSubstr(R"("Web", "..\web\Web.fsproj")"));
}

TEST(FindProjects, TakesThoseOfTheFirstUsableSolution) {
  const Folder base;
  const auto found = [&] {
    std::vector<std::string> names;
    for (const fs::path& file : _find_projects(base / "repo"))
      names.push_back(*below(file, resolve(base.path())));
    return names;
  };
  // Ends its lines with CRLF, while the folder entry further down uses LF; both must be
  // understood.
  const auto entry = [](const std::string& path) {
    return "Project(\"{9A19103F-16F7-4668-BE54-9A1E7A4F7556}\") = \"x\", \"" + path +
           "\", \"{1}\"\r\nEndProject\r\n";
  };
  // Without a solution, only projects near the top count: `a/b/B.vbproj` is found,
  // `a/b/c/deep.csproj` lies one level too deep. `bin` and hidden folders are skipped. A folder
  // named `dir.csproj` is not taken for a project, but the one inside it is found.
  for (const char* file :
       {"repo/B.CSPROJ", "repo/a/b/B.vbproj", "repo/a/b/c/deep.csproj", "repo/bin/x.csproj",
        "repo/.hidden/x.csproj", "repo/dir.csproj/In.fsproj", "other/O.csproj", "repo/x.txt"}) {
    base.write(file, "");
  }
  std::vector<std::string> in_order = {"repo/B.CSPROJ", "repo/a/b/B.vbproj", "repo/dir.csproj/In.fsproj"};
  if (HOST_STYLE == Style::WINDOWS) std::swap(in_order[0], in_order[1]);  // letter case does not count
  EXPECT_THAT(found(), ::testing::ElementsAreArray(in_order));

  // The folder type is in lower case here and must still be recognized, or `B.CSPROJ` would count
  // as a project of this solution.
  const std::string folder =
      "Project(\"{2150e333-8fdc-42a3-9474-1a3956d46de8}\") = \"x\", \"B.CSPROJ\", \"{1}\"\nEndProject\n";
  // Nothing in it is usable: a project that does not exist, a file of another kind and a solution
  // folder. The search therefore moves on to the next solution.
  base.write("repo/a.sln", entry("gone.csproj") + entry("x.txt") + folder);
  // Starts with a byte order mark. Its projects lie too deep or outside the repository, so they
  // can only come from the solution and not from a search of the folders.
  base.write("repo/b.sln", "\ufeff" + entry("a\\b\\c\\deep.csproj") + entry("..\\other\\O.csproj"));
  // Must not be used, since `b.sln` already gave projects.
  base.write("repo/c.sln", entry("B.CSPROJ"));
  EXPECT_THAT(found(), ElementsAre("repo/a/b/c/deep.csproj", "other/O.csproj"));
  EXPECT_THAT(_find_projects(base / "gone"), IsEmpty());
}

// The style is passed in, so the Windows cases run on every host. Between two drives there is no
// relative path, and the reference stays absolute.
TEST(SlnRef, KnowsDrives) {
  using Pair = std::pair<std::string, std::string>;
  EXPECT_EQ(_sln_ref("/w/api/A.csproj", "/w/hub", Style::POSIX),
            Pair("..\\api\\A.csproj", "../api/A.csproj"));
  EXPECT_EQ(_sln_ref(R"(C:\w\api\A.csproj)", R"(C:\w\hub)", Style::WINDOWS),
            Pair("..\\api\\A.csproj", "../api/A.csproj"));
  EXPECT_EQ(_sln_ref(R"(D:\api\A.csproj)", R"(C:\w\hub)", Style::WINDOWS),
            Pair("D:\\api\\A.csproj", "D:/api/A.csproj"));
}

TEST(EnsureWorkspaceIgnored, AddsTheLineOnce) {
  const std::string block =
      "# per-developer IDE workspace (absolute machine paths) — card 140\n*.code-workspace\n";
  const std::pair<std::string, std::string> cases[] = {
      {"", block},
      {" \n\n", block},
      {"site/\n\n\n", "site/\n\n" + block},
      {"a\r\n/*.code-workspace\r\n", "a\n/*.code-workspace\n\n" + block},
      {"*.code-workspace\r\n", "*.code-workspace\r\n"},
  };
  const Folder hub;
  for (const auto& [before, after] : cases) {
    hub.write(".gitignore", before);
    _ensure_workspace_ignored(hub.path());
    EXPECT_EQ(hub.read(".gitignore"), after);
  }
}

TEST(EnsureWorkspaceIgnored, TakesCommittedFilesOutOfGit) {
  const Folder hub;
  // Git quotes names with such characters in its output, and brackets are wildcards in its path
  // arguments, so both directions are tried. Windows allows neither quotes nor tabs in file names.
  const char* const odd =
      HOST_STYLE == Style::WINDOWS ? "sub/Bücher [x].code-workspace" : "sub/Bücher \"1\"\t[x].code-workspace";
  for (const char* name : {"a.code-workspace", odd, "x.txt"}) hub.write(name, "x");
  tarnvel::testing::make_repository(hub.path());
  _ensure_workspace_ignored(hub.path());
  EXPECT_EQ(git(hub.path(), {"ls-files"}), "x.txt");
  // Taken out of git, but still on disk.
  EXPECT_EQ(hub.read(odd), "x");
}

TEST(EnsureKbIndexIgnored, LeavesTheHubsListAloneWhilePossible) {
  const Folder hub;
  hub.write("docs/_kb_index.json", "{}");
  ensure_kb_index_ignored(hub.path());
  // Without a git repository there is no list to add to, and none is created.
  EXPECT_FALSE(fs::exists(hub / ".gitignore"));

  git(hub.path(), {"init"});
  hub.write(".git/info/exclude", "*.tmp\n\n");
  // The second round must not add the line again.
  for (int i = 0; i < 2; ++i) {
    ensure_kb_index_ignored(hub.path());
    EXPECT_EQ(hub.read(".git/info/exclude"), "*.tmp\ndocs/_kb_index.json\n");
    EXPECT_FALSE(fs::exists(hub / ".gitignore"));
  }

  // Forced, as the index is ignored by now. For a committed index the line goes into the hub's
  // `.gitignore`, and the file is taken out of git.
  git(hub.path(), {"add", "--force", "docs"});
  ensure_kb_index_ignored(hub.path());
  EXPECT_THAT(hub.read(".gitignore"),
              StartsWith("# the knowledge index, rebuilt by every `tarnvel build` —"));
  EXPECT_EQ(git(hub.path(), {"ls-files"}), "");
}

// A link in place of the file that the IDE opens makes the writer throw. Links in place of side
// files are only reported, and the rest of the project is still written.
TEST_F(IdeFiles, links_lead_no_write_out_of_the_repository) {
  const fs::path profile = base.write("home/profile", "mine");
  // Has the ending of the wrappers, so a cleanup that followed the folder link would delete it.
  base.write("home/Mine.csproj", "mine");
  fs::create_directories(base / "hub/.idea");
  SKIP_WITHOUT_LINKS();
  for (const char* name : {".gitignore", ".idea/.name", "shop.code-workspace"}) {
    fs::create_symlink(profile, base / "hub" / name);
  }
  fs::create_directory_symlink(base / "home", base / "hub/.tarnvel-vs");

  const Capture output;
  EXPECT_THROW(write_workspace_file(cfg), ValueError);
  EXPECT_TRUE(write_sln_file(cfg).changed);
  EXPECT_TRUE(open_in_jetbrains(cfg, {}, "pycharm").changed);
  for (const char* name : {"/.gitignore\n", "/.name\n", "/.tarnvel-vs\n"})
    EXPECT_THAT(output.text(), HasSubstr(name));
  // Nothing was added behind the links and nothing deleted.
  EXPECT_THAT(list_names(base / "home"), ElementsAre("Mine.csproj", "profile"));
  EXPECT_EQ(base.read("home/profile"), "mine");
}

}  // namespace
}  // namespace tarnvel::playbooks
