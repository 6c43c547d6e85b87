/*
 * Checks the answers against temporary repositories made with the real git, and against plain
 * folders, where they must be empty. Commits get fixed dates, so ages can be compared as exact
 * numbers. Ages and top-level folders stay cached for the whole process, so each test works in a
 * folder of its own.
 */
#include "tarnvel/core/git_facts.h"

#include <gtest/gtest.h>

#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::git_facts {
namespace {

using testing::Env;
using testing::Folder;
using testing::git;

void commit_on(const Folder& repo, const std::string& day, const std::string& file) {
  // The log is read by committer date, so this is the date that counts, not the author's.
  const Env date("GIT_COMMITTER_DATE", day + "T12:00:00Z");
  repo.write(file, day);
  git(repo.path(), {"add", "-A"});
  git(repo.path(), {"commit", "-q", "-m", day});
}

TEST(GitFacts, answers_are_empty_outside_a_repository) {
  Folder folder;
  folder.write("a.md", "a");
  EXPECT_EQ(branch_of(folder.path()), "");
  EXPECT_EQ(origin_of(folder / "missing"), "");
  EXPECT_EQ(toplevel_of(folder / "a.md"), "");
  EXPECT_TRUE(file_ages(folder.path()).empty());
  EXPECT_EQ(age_days(folder / "a.md"), std::nullopt);
}

TEST(GitFacts, branch_and_origin) {
  Folder repo;
  repo.write("a.md", "a");
  testing::make_repository(repo.path());
  EXPECT_EQ(origin_of(repo.path()), "");
  git(repo.path(), {"remote", "add", "origin", "https://example.org/büro.git"});
  git(repo.path(), {"checkout", "-q", "-b", "über"});
  EXPECT_EQ(origin_of(repo.path()), "https://example.org/büro.git");
  EXPECT_EQ(branch_of(repo.path()),
            "\uFFFD\uFFFD"
            "ber");
}

TEST(GitFacts, a_file_is_as_old_as_its_newest_commit) {
  Folder repo;
  git(repo.path(), {"init", "-q"});
  commit_on(repo, "2025-03-01", "docs/old.md");
  commit_on(repo, "2025-03-01", "docs/twice.md");
  commit_on(repo, "2025-03-08", "docs/twice.md");
  // Two days after the day used below, hence the age -2.
  commit_on(repo, "2025-03-13", "docs/ahead.md");
  repo.write("docs/new.md", "never committed");
  SKIP_WITHOUT_LINKS();
  // A link inside the repository whose target lies outside: it resolves out of the folder and has
  // no age.
  fs::create_symlink("/etc/hostname", repo / "docs/outside.md");

  const FileAges& ages = file_ages(repo / "docs", parse_date("2025-03-11"));
  EXPECT_EQ(ages, (FileAges{{"docs/old.md", 10}, {"docs/twice.md", 3}, {"docs/ahead.md", -2}}));
  // The same address proves that the history was not read again, although the day differs.
  EXPECT_EQ(&file_ages(repo.path(), parse_date("2026-01-01")), &ages);
  // Counted from 2025-03-11, the day of the first call, and not from the local date.
  EXPECT_EQ(age_days(repo / "docs/twice.md"), 3);
  EXPECT_EQ(age_days(repo / "docs/new.md"), std::nullopt);
  EXPECT_EQ(age_days(repo / "docs/outside.md"), std::nullopt);
}

TEST(GitFacts, a_path_that_leaves_a_repository_is_in_none) {
  Folder folder;
  folder.write("out/a.md", "a");
  // Only `repo` becomes a repository; `out` lies beside it.
  testing::make_repository(folder.write("repo/a.md", "a").parent_path());
  SKIP_WITHOUT_LINKS();
  fs::create_directory_symlink("../out", folder / "repo/link");
  EXPECT_NE(toplevel_of(folder / "out/../repo"), "");
  EXPECT_EQ(toplevel_of(folder / "repo/../out"), "");
  EXPECT_EQ(toplevel_of(folder / "repo/link/a.md"), "");
}

}  // namespace
}  // namespace tarnvel::git_facts
