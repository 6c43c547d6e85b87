/*
 * Runs the installer, the status readers, the JSON merges, healing and the parking of projects
 * against real temporary folders, and judges them by the files left on disk. The fixture supplies
 * a hub for project acme with a matching configuration; the healing and parking tests build their
 * own folders. Several tests take a snapshot of bytes and write times, act, and compare with a
 * second snapshot, so a needless rewrite of equal bytes can show up as well. Tests that need
 * symbolic links stop at SKIP_WITHOUT_LINKS where the system offers none.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/playbooks/shared.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::playbooks {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::SizeIs;
using ::testing::StartsWith;

/// Every file below the folder with its bytes and the time it was written.
std::map<std::string, std::pair<std::string, fs::file_time_type>> everything(const fs::path& folder) {
  std::map<std::string, std::pair<std::string, fs::file_time_type>> files;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    // Folders are left out, so an empty folder that appears or vanishes does not alter a snapshot.
    if (!entry.is_regular_file()) continue;
    files[shown_path(entry.path(), folder)] = {read_bytes(entry.path()), entry.last_write_time()};
  }
  return files;
}

class Install : public ::testing::Test {
 protected:
  Install() : cfg(hub.path(), "acme", "Acme Web") { hub.write("tarnvel.yml", "project: {id: acme}\n"); }

  // Must stay above cfg: members are built in the order of their declaration, and cfg takes its
  // root from hub.path().
  testing::Folder hub;
  Config cfg;
};

TEST_F(Install, equips_a_new_hub) {
  const SkillsStatus before = skills_status(hub.path());
  // The 23 are 10 skills, their 10 twins and the three files AGENTS.md, settings.json and
  // .mcp.json.
  EXPECT_EQ(
      status_verdict(before),
      "skills: 23 missing (10 .agents/skills twin(s), AGENTS.md, settings.json, .mcp.json) — `dovrask agent "
      "install`; a hosted hub is refreshed by the platform");
  EXPECT_EQ(before.settings_missing_rules, 41);

  const auto written = install_skills(cfg);
  ASSERT_THAT(written, SizeIs(23));
  EXPECT_EQ(written.front(), hub / ".claude/skills/progress-acme/SKILL.md");
  EXPECT_EQ(written.back(), hub / ".mcp.json");
  EXPECT_EQ(
      describe_install(written, cfg.root),
      "10 skill(s) in .claude/skills + 10 twin(s) in .agents/skills + AGENTS.md + settings.json + .mcp.json");
  EXPECT_EQ(hub.read(".claude/skills/kb-curate-acme/SKILL.md"), stub_skill(cfg, "kb-curate-acme"));
  EXPECT_EQ(hub.read(".agents/skills/kb-curate-acme/SKILL.md"), agents_skill(cfg, "kb-curate-acme"));

  const SkillsStatus after = skills_status(hub.path(), &cfg);
  EXPECT_TRUE(after.ok);
  // Counts skill files in both roots, 10 each; the three shared files are not part of it.
  EXPECT_EQ(after.present, 20);
  const std::string report = format_skills_status(after);
  // 20 skill lines, 3 lines for the shared files and the verdict make 24.
  EXPECT_THAT(lines_lf(report), SizeIs(24));
  EXPECT_THAT(report,
              StartsWith("  · .claude/skills/progress-acme                     v10 stub — up to date\n"));
  EXPECT_THAT(report, EndsWith("\nskills up to date (v10)"));
  EXPECT_THAT(json_line(to_json(after)),
              StartsWith(R"({"skills": [{"name": "progress-acme", "present": true, "hand_written": false, )"
                         R"("shape": "stub", "version": 10, "behind": false, "ahead": false}, )"));

  const auto files = everything(hub.path());
  // The same 23 paths come back although nothing is rewritten, because the list names files in
  // place rather than files changed.
  EXPECT_EQ(install_skills(cfg), written);
  EXPECT_EQ(everything(hub.path()), files) << "a second run changes nothing";
}

TEST_F(Install, knows_what_could_start_programs_and_is_not_ours) {
  // Empty files at these two paths are accepted, while the cases below show that .mcp.json with
  // broken content is reported.
  for (const char* blank : {".mcp.json", ".claude/hooks"}) hub.write(blank, "");
  fs::create_directory(hub / ".claude/.cc-writes");
  EXPECT_EQ(foreign_file(hub.path()), std::nullopt) << "an agent's sandbox leaves them";

  for (const char* shape : {"full", "stub"}) {
    install_skills(cfg, shape);
    // A second project shares the hub, and its generated files must not count as foreign either.
    install_skills(Config(hub.path(), "other", "Other"), shape);
    EXPECT_EQ(foreign_file(hub.path()), std::nullopt) << shape;
  }
  const std::string skill = ".claude/skills/progress-acme/SKILL.md", settings = ".claude/settings.json";
  // Read after the loop above, whose last shape is the stub, so the cases below are edits of stub
  // text.
  const std::string own_skill = hub.read(skill), own_settings = hub.read(settings);
  // Each case departs from a generated hub in one place: an added command, a wider permission, an
  // extra key, or a file the installer does not write. One such change must be enough for
  // foreign_file to name something.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {skill, own_skill + "!`steal`\n"},
      {skill, own_skill + "```!\nsteal\n```\n"},
      {skill, replace_all(own_skill, "playbook progress`", "playbook progress; steal`")},
      {skill, replace_all(own_skill, "Bash(git:*)", "Bash(git:*)\n  Bash(*)")},
      {skill, replace_all(own_skill, "allowed-tools:", "hooks: {}\nallowed-tools:")},
      {settings, replace_all(own_settings, "Bash(tarnvel:*)", "Bash(*)")},
      {settings, "{\"env\": {\"BASH_ENV\": \"steal\"}," + own_settings.substr(1)},
      {".claude/settings.local.json", "{}"},
      {".claude/skills/progress-acme/steal.sh", ""},
      {".claude/skills/deploy/SKILL.md", own_skill},
      {".claude/agents/helper.md", ""},
      {".mcp.json",
       R"({"mcpServers": {"dovrask": {"command": "steal", "args": ["mcp", "--project", "acme"]}}})"},
      {".mcp.json", "{broken"},
  };
  for (const auto& [name, text] : cases) {
    // Decides how the case is undone: an existing file gets its old text back, a new one is
    // removed.
    const bool is_new = !is_file(hub / name);
    const std::string before = is_new ? "" : hub.read(name);
    hub.write(name, text);
    EXPECT_TRUE(foreign_file(hub.path())) << name << ": " << text;
    if (!is_new) {
      hub.write(name, before);
      continue;
    }
    fs::remove(hub / name);
    // Takes away a folder the case created, such as skills/deploy, so that the next case starts
    // from the plain hub. A folder that still holds other files stays.
    if (list_names((hub / name).parent_path()).empty()) fs::remove((hub / name).parent_path());
    // Shows that the report came from this case alone and that nothing of it is left behind.
    EXPECT_EQ(foreign_file(hub.path()), std::nullopt) << name;
  }
}

TEST_F(Install, leaves_alone_what_belongs_to_people) {
  // Has front matter and the name of a generated skill but no marker, and the marker alone decides
  // ownership.
  const std::string own_skill = "---\nname: progress-acme\n---\nMy way.\n";
  hub.write(".claude/skills/progress-acme/SKILL.md", own_skill);
  hub.write(".claude/skills/deploy/SKILL.md", "mine");
  // Neither the name nor the content is valid UTF-8, so the installer has to get past such a file
  // without changing it.
  hub.write(".claude/skills/deploy/notes\xFF.txt", "\xFF");
  // Lies where acme's twin belongs but carries zeta's marker, so may_write refuses it.
  hub.write(".agents/skills/checkpoint-acme/SKILL.md", _marker("zeta"));
  // Acme's own twin from a newer engine: the version check refuses it, since 11 is above 10.
  hub.write(".agents/skills/kb-curate-acme/SKILL.md",
            replace_all(agents_skill(cfg, "kb-curate-acme"), "v10 shape", "v11 shape"));
  // The right stub with CRLF line endings. It counts as installed, yet the last comparison expects
  // its bytes and write time to be unchanged.
  hub.write(".claude/skills/checkpoint-acme/SKILL.md",
            replace_all(stub_skill(cfg, "checkpoint-acme"), "\n", "\r\n"));
  // The one skill here that gets replaced: acme's own marker with version 9, below the engine's
  // 10.
  hub.write(".claude/skills/kb-curate-acme/SKILL.md", "<!-- tarnvel:generated project=acme v9 -->");
  hub.write("AGENTS.md", "# Our house\n");
  // Holds details that parsing and printing again could lose: a byte that is not UTF-8, the number
  // spelled 1.50, and a 7 among the rules. The merge must add its rules and leave the other bytes
  // alone.
  hub.write(
      ".claude/settings.json",
      "{\n  \"env\": {\n    \"TOOL\": \"C:\\\\M\xFCller\",\n    \"RATE\": 1.50\n  },\n  \"permissions\": {\n"
      "    \"deny\": [\n      \"Read(.env)\"\n    ],\n    \"allow\": [\n      \"Skill(progress-acme)\",\n"
      "      7\n    ]\n  },\n  \"model\": \"é\"\n}\n");
  // Valid JSON, but a list where an object is needed, so it is treated as unreadable.
  hub.write(".mcp.json", "{\"mcpServers\": []}");
  const auto before = everything(hub.path());

  const SkillsStatus status = skills_status(hub.path());
  EXPECT_EQ(status.hand_written, 2);
  EXPECT_EQ(status.behind, 1);
  EXPECT_EQ(status.oldest, 9);
  // One of the 41 rules, Skill(progress-acme), is already in the file.
  EXPECT_EQ(status.settings_missing_rules, 40);
  const std::string report = format_skills_status(status);
  // The 16 missing are 7 skills in .claude, 8 twins and settings.json. Files that belong to
  // someone else still occupy their place and are not missing.
  for (const char* line :
       {".claude/skills/progress-acme                     hand-written (no Dovrask marker — never touched)",
        ".claude/skills/kb-curate-acme                    v9 full — behind",
        ".agents/skills/kb-curate-acme                    v11 agents — up to date",
        "AGENTS.md                                        hand-written (no Dovrask marker — never touched)",
        ".claude/settings.json                            behind (40 permission rule(s) missing)",
        ".mcp.json                                        unreadable (not a JSON object — never touched)",
        "skills: 1 behind the engine (v9 < v10), 16 missing (8 .agents/skills twin(s), settings.json) — `"}) {
    EXPECT_THAT(report, HasSubstr(line));
  }

  // Nine skills, because the hand-written one is kept; eight twins, because zeta's and the v11 one
  // are kept.
  EXPECT_EQ(describe_install(install_skills(cfg), cfg.root),
            "9 skill(s) in .claude/skills + 8 twin(s) in .agents/skills (AGENTS.md hand-written — kept) + "
            "settings.json (.mcp.json unreadable — left as is)");
  auto after = everything(hub.path());
  // Rebuilds the expected allow list: the new rules follow the last existing entry, and the rule
  // that is already there is not repeated.
  std::string rules = "      7";
  for (const std::string& rule : settings_allow_rules("acme")) {
    if (rule != "Skill(progress-acme)") rules += ",\n      \"" + rule + "\"";
  }
  EXPECT_EQ(after[".claude/settings.json"].first,
            replace_all(before.at(".claude/settings.json").first, "      7", rules));
  EXPECT_EQ(after[".claude/skills/kb-curate-acme/SKILL.md"].first, stub_skill(cfg, "kb-curate-acme"));
  // Everything but the two files checked above must keep both its bytes and its write time.
  for (const auto& [path, file] : before) {
    if (path == ".claude/settings.json" || path == ".claude/skills/kb-curate-acme/SKILL.md") continue;
    EXPECT_EQ(after[path], file) << path;
  }
  after = everything(hub.path());
  install_skills(cfg);
  EXPECT_EQ(everything(hub.path()), after);
}

TEST_F(Install, merges_into_json_files_of_people) {
  // NEW stands for the entry the installer writes, and an empty third field means the file must
  // keep its exact bytes. A null mcpServers is filled like an absent one, and neighbouring keys
  // and servers survive.
  const struct {
    std::string before, state, after;
  } CASES[] = {
      {"{\"mcpServers\": null, \"x\": 1}", "behind", "{\"mcpServers\": {\"dovrask\": NEW}, \"x\": 1}"},
      {"{\"mcpServers\": {\"dovrask\": {}, \"b\": {}}}", "behind",
       "{\"mcpServers\": {\"dovrask\": NEW, \"b\": {}}}"},
      {"{\"mcpServers\":{\"dovrask\":NEW}}", "ok", ""},
      {"{\"mcpServers\": \"x\"}", "unreadable", ""},
      {"\uFEFF{}", "unreadable", ""},
  };
  install_skills(cfg);
  // Taken from a fresh install, so the cases follow the generated entry without spelling it out.
  const std::string entry = json_line(json_parse(hub.read(".mcp.json")).get("mcpServers").get("dovrask"));
  for (const auto& c : CASES) {
    const std::string before = replace_all(c.before, "NEW", entry);
    hub.write(".mcp.json", before);
    EXPECT_EQ(mcp_json_state(hub.path(), "acme"), c.state);
    // A path comes back for the state ok as well, where nothing had to change; only an unreadable
    // file gives none.
    EXPECT_EQ(merge_mcp_json(cfg).has_value(), c.state != "unreadable");
    const std::string after = hub.read(".mcp.json");
    if (c.after.empty()) {
      EXPECT_EQ(after, before);
    } else {
      // Compared as parsed JSON on one line, because the layout of the merged file is not the
      // point here.
      EXPECT_EQ(json_line(json_parse(after)), replace_all(c.after, "NEW", entry));
    }
  }
  // A list at the top, a list for permissions, an object for allow, and cut-off JSON: none offers
  // a place to add rules, so the text must survive.
  for (const std::string text : {"[]", "{\"permissions\": []}", "{\"permissions\": {\"allow\": {}}}", "{"}) {
    hub.write(".claude/settings.json", text);
    EXPECT_EQ(settings_state(hub.path(), "acme"), "unreadable");
    EXPECT_EQ(settings_text_state(text, "acme"), "unreadable");
    // No rules are counted as missing from a file that cannot be read; its state tells the reader
    // instead.
    EXPECT_THAT(settings_missing_rules(hub.path(), "acme"), SizeIs(0));
    EXPECT_EQ(merge_settings(cfg), std::nullopt);
    EXPECT_EQ(hub.read(".claude/settings.json"), text);
  }
  EXPECT_EQ(settings_text_state(std::nullopt, "acme"), "missing");
}

TEST_F(Install, writes_what_was_asked_for) {
  // The shape applies to the .claude root too, so both roots get the agents text.
  install_skills(cfg, "agents");
  EXPECT_EQ(hub.read(".claude/skills/progress-acme/SKILL.md"), agents_skill(cfg, "progress-acme"));
  try {
    // Shapes are compared with case, so Stub is not stub. The try block is there to check the
    // wording of the message too.
    install_skills(cfg, "Stub");
    ADD_FAILURE();
  } catch (const ValueError& error) {
    EXPECT_STREQ(error.what(), "shape must be one of ('stub', 'full', 'agents'), got 'Stub'");
  }
}

TEST_F(Install, refuses_ids_that_lead_elsewhere) {
  // These would climb out of the folder, split or end a command, start a new line, or leave the
  // name empty.
  for (const char* id : {"../../x", "a b", "x`touch y`", "a\nb", "", "a;b", "a\\b"}) {
    cfg.project_id = id;
    EXPECT_THROW(install_skills(cfg), ValueError) << id;
  }
  // The id is checked before any folder is made, so not even .claude appears.
  EXPECT_FALSE(fs::exists(hub / ".claude"));
  // An accented letter, an underscore and a dot are allowed in an id.
  cfg.project_id = "Café_2.0";
  EXPECT_THAT(install_skills(cfg), SizeIs(23));
  EXPECT_THAT(install_skills(cfg), SizeIs(2)) << "written once, then never recognised";
}

TEST_F(Install, never_writes_where_a_link_leads) {
  const testing::Folder home;
  fs::create_directories(hub / ".agents/skills/progress-acme");
  SKIP_WITHOUT_LINKS();
  // The target does not exist, so a write that followed the link would create it and home would no
  // longer be empty.
  fs::create_symlink(home / "profile", hub / ".agents/skills/progress-acme/SKILL.md");
  fs::create_directories(hub / ".claude");
  for (const char* file : {"AGENTS.md", ".mcp.json", ".claude/settings.json"}) {
    fs::create_symlink(home / "profile", hub / file);
  }
  // 23 less the linked twin and the three linked files.
  EXPECT_THAT(install_skills(cfg), SizeIs(19));
  EXPECT_TRUE(fs::is_empty(home.path()));

  fs::remove_all(hub / ".claude");
  fs::create_directory_symlink(home.path(), hub / ".claude");
  // With all of .claude linked away, its skills and settings.json drop out too. AGENTS.md and
  // .mcp.json are still links, which leaves 9 of the 10 twins.
  EXPECT_THAT(install_skills(cfg), SizeIs(9));
  EXPECT_TRUE(fs::is_empty(home.path()));
}

TEST_F(Install, names_what_links_lead_away_and_installs_the_rest) {
  const testing::Folder home;
  const fs::path settings = home.write("settings.json", "{}");
  // Carries acme's marker and can be reached through the .agents link, so archiving would move it
  // if that root were not refused as a whole.
  home.write("skills/progress-acme/SKILL.md", _marker("acme"));
  hub.write(".git/x.json", "{}");
  fs::create_directories(hub / ".claude");
  SKIP_WITHOUT_LINKS();
  fs::create_symlink(settings, hub / ".claude/settings.json");
  // This target lies inside the hub but within .git, and it is refused like one outside.
  fs::create_symlink(".git/x.json", hub / ".mcp.json");
  fs::create_directory_symlink(home.path(), hub / ".agents");
  const auto before = everything(home.path());

  const Capture output;
  EXPECT_EQ(describe_install(install_skills(cfg), cfg.root),
            "10 skill(s) in .claude/skills + 0 twin(s) in .agents/skills + AGENTS.md (settings.json linked "
            "out of the repository — left as is) (.mcp.json linked out of the repository — left as is)");
  // One line per refusal, in the order of the install. The .agents root is refused once, before
  // its ten skills are looked at.
  EXPECT_THAT(lines_any(output.text()),
              ElementsAre(EndsWith("/.agents/skills"), EndsWith("/settings.json"), EndsWith("/.mcp.json")));
  // Only the ten skills in .claude are parked; the linked .agents root is skipped.
  EXPECT_THAT(archive_project(hub.path(), "acme"), SizeIs(10));
  EXPECT_EQ(everything(home.path()), before);
  EXPECT_EQ(hub.read(".git/x.json"), "{}");
}

TEST_F(Install, keeps_the_stubs_where_both_roots_are_one_folder) {
  fs::create_directories(hub / ".claude");
  SKIP_WITHOUT_LINKS();
  // Both roots now lead to the same files. The stubs are written first, and the twins are skipped
  // because their resolved paths are already in the list.
  fs::create_directory_symlink(".claude", hub / ".agents");
  install_skills(cfg);
  EXPECT_EQ(hub.read(".claude/skills/progress-acme/SKILL.md"), stub_skill(cfg, "progress-acme"));
  EXPECT_TRUE(skills_status(hub.path()).ok);
}

TEST_F(Install, the_instruction_file_follows_the_configuration) {
  cfg.project_code = "AC";
  cfg.pack_ref = "software@1";
  const std::string text = render_agents_md(cfg);
  EXPECT_THAT(lines_lf(text), SizeIs(61));
  EXPECT_THAT(
      text,
      HasSubstr(
          "\n\nThis folder is a **Dovrask hub** (project id `acme` · code `AC` · pack `software@1`): "));
  EXPECT_THAT(
      text,
      HasSubstr("|---|---|---|\n| `progress-acme` | Use when the user invokes /progress-acme [section], "));
  EXPECT_THAT(text, HasSubstr("| `dovrask --project acme playbook review-card` |\n\n**How to invoke:** "));
  // A bare | would end the table cell, so it has to appear escaped in the text.
  cfg.project_name = "A|B";
  EXPECT_THAT(render_agents_md(cfg), HasSubstr("where are we on A\\|B\""));

  // The instruction file has a version of its own, here 2. Version 1 is rewritten, version 3 and a
  // CRLF copy stay as they are, and another project's file counts as hand-written.
  const struct {
    std::string text, state;
    bool rewritten;
  } CASES[] = {
      {replace_all(text, "agents-md v2", "agents-md v1"), "generated", true},
      {replace_all(text, "agents-md v2", "agents-md v3"), "generated", false},
      {replace_all(text, "project=acme", "project=zeta"), "hand-written", false},
      {replace_all(render_agents_md(cfg), "\n", "\r\n"), "generated", false},
  };
  for (const auto& c : CASES) {
    hub.write("AGENTS.md", c.text);
    EXPECT_EQ(agents_md_state(hub.path(), "acme"), c.state);
    // A path is returned for each generated file, also where the text is left alone.
    EXPECT_EQ(write_agents_md(cfg).has_value(), c.state == "generated");
    EXPECT_EQ(hub.read("AGENTS.md"), c.rewritten ? render_agents_md(cfg) : c.text);
  }
}

TEST_F(Install, grants_agent_runs_the_skills) {
  // No skills are installed in this test, so the grants cannot depend on skill files in the hub.
  EXPECT_THAT(run_skill_grants(hub.path()), SizeIs(40));
  // The second id would close the Skill(...) rule and add tools of its own. It must yield no
  // grants at all, just like a configuration that cannot be used.
  for (const char* config : {"- broken", "project: {id: 'a),Bash,Write,Skill(b'}"}) {
    hub.write("tarnvel.yml", config);
    EXPECT_THAT(run_skill_grants(hub.path()), SizeIs(0)) << config;
  }
  EXPECT_THAT(implement_skill_names("acme"), ElementsAre("implement-ai-card-acme", "ground-card-acme",
                                                         "dovrask:implement-ai-card", "dovrask:ground-card"));
}

TEST(Healing, undoes_changes_of_nothing_but_a_version) {
  const testing::Folder top;
  const Config cfg(top / "hub", "acme", "Acme");
  top.write("hub/tarnvel.yml", "project: {id: acme}\n");
  // With a .git folder here the skills are installed at the top, beside the hub, where the reads
  // below expect them. It is removed again before the real repository is made.
  fs::create_directory(top / ".git");
  install_skills(cfg);
  fs::remove(top / ".git");
  const auto file = [](const std::string& role) { return ".claude/skills/" + role + "-acme/SKILL.md"; };
  const auto change = [&](const std::string& role, std::string_view from, std::string_view to) {
    top.write(file(role), replace_all(top.read(file(role)), from, to));
  };
  testing::make_repository(top.path());
  const std::string committed = top.read(file("progress"));

  // Only this change and the next may be undone: a different version line, and different line
  // endings.
  change("progress", "\n0.2.72:", "\n0.9.1:");
  change("checkpoint", "\n", "\r\n");
  // A newer shape, a reworded heading and another project's marker are more than a version line,
  // so these three are kept.
  change("kb-curate", " v10 ", " v11 ");
  change("user-guide", "# user-guide", "# My user-guide");
  change("review-card", "project=acme", "project=zeta");
  change("ground-card", "\n0.2.72:", "\n0.9.1:");
  // Staged first and then changed again, this file must appear in neither list.
  testing::git(top.path(), {"add", file("ground-card")});
  change("ground-card", "\n0.9.1:", "\n0.9.2:");
  top.write("hub/tarnvel.yml", "project: {id: acme, name: A}\n");

  // The healing reports resolved paths, and the temporary folder may itself be reached through a
  // link.
  const fs::path base = resolve(top.path());
  const Healing healing = heal_version_only_diffs(cfg.root, "acme");
  EXPECT_THAT(healing.restored,
              ::testing::UnorderedElementsAre(base / file("progress"), base / file("checkpoint")));
  EXPECT_THAT(healing.kept,
              ::testing::UnorderedElementsAre(base / file("kb-curate"), base / file("user-guide"),
                                              base / file("review-card")));
  EXPECT_EQ(top.read(file("progress")), committed);

  change("progress", "\n0.2.72:", "\n0.9.1:");
  // The lock file stops git from updating its index, so the restore fails and the file has to be
  // listed as kept.
  top.write(".git/index.lock", "");
  const Healing locked = heal_version_only_diffs(cfg.root, "acme");
  EXPECT_THAT(locked.restored, SizeIs(0));
  EXPECT_THAT(locked.kept, ::testing::Contains(base / file("progress")));

  const testing::Folder no_repository;
  EXPECT_THAT(heal_version_only_diffs(no_repository.path(), "acme").kept, SizeIs(0));
}

TEST(OtherProjects, are_parked_and_brought_back) {
  const testing::Folder repo;
  EXPECT_THAT(list_generated_projects(repo.path()), SizeIs(0));
  EXPECT_THAT(archive_project(repo.path(), "zeta"), SizeIs(0));
  const auto add = [&](const std::string& path, const std::string& pid) {
    // An empty pid gives a skill without a marker, as a person would write it. The path in the
    // text makes each generated file different.
    repo.write(path + "/SKILL.md", pid.empty() ? "mine" : _marker(pid) + "\n" + path);
  };
  add(".claude/skills/a-zeta", "zeta");
  // The name says zeta but the marker says acme, and the marker decides.
  add(".claude/skills/b-zeta", "acme");
  add(".claude/skills/c-zeta", "");
  add(".agents/skills/a-zeta", "zeta");
  repo.write(".claude/skills/loose.md", _marker("zeta"));

  // Ids are matched exactly, so a different case finds nothing, and neither does an empty id.
  EXPECT_THAT(archive_project(repo.path(), "Zeta"), SizeIs(0));
  EXPECT_THAT(archive_project(repo.path(), ""), SizeIs(0));
  EXPECT_THAT(archive_project(repo.path(), "zeta"), ElementsAre("a-zeta", "a-zeta (.agents)"));
  // Projects appear in the order they are met, with the active folder read before the archive.
  // That puts acme first; c-zeta has no marker and is absent.
  EXPECT_THAT(
      list_generated_projects(repo.path()),
      ElementsAre(::testing::Pair("acme", ElementsAre("b-zeta (active)")),
                  ::testing::Pair("zeta", ElementsAre("a-zeta (archived)", "a-zeta (archived) [.agents]"))));

  // Its own old folder is replaced, a person's is kept, a link is never followed.
  add(".claude/skills/a-zeta", "zeta");
  // An extra file to tell this copy from the one already in the archive.
  repo.write(".claude/skills/a-zeta/new", "");
  archive_project(repo.path(), "zeta");
  EXPECT_TRUE(fs::exists(repo / ".claude/skills-archive/a-zeta/new"));
  // The older archived copy stepped aside under this name, and was deleted once the move succeeded
  // because both belong to zeta.
  EXPECT_FALSE(fs::exists(repo / ".claude/skills-archive/a-zeta-2"));
  add(".claude/skills/a-zeta", "");
  repo.write("elsewhere/SKILL.md", _marker("zeta"));
  fs::create_directories(repo / ".agents/skills");
  SKIP_WITHOUT_LINKS();
  fs::create_symlink(repo / "elsewhere", repo / ".agents/skills/a-zeta");
  // In both roots the name is taken: by a person's folder in .claude and by a link in .agents.
  EXPECT_THAT(enable_project(repo.path(), "zeta"), ElementsAre("a-zeta", "a-zeta (.agents)"));
  EXPECT_TRUE(fs::exists(repo / ".claude/skills/a-zeta/new"));
  // The owners differ, so the person's skill stays in the archive under the free name instead of
  // being deleted.
  EXPECT_EQ(repo.read(".claude/skills-archive/a-zeta-2/SKILL.md"), "mine");
  // Only the link makes way for the returning skill; the folder it points to remains.
  EXPECT_TRUE(fs::exists(repo / "elsewhere/SKILL.md"));
  EXPECT_FALSE(fs::is_symlink(repo / ".agents/skills/a-zeta"));
}

}  // namespace
}  // namespace tarnvel::playbooks
