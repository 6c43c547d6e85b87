/*
 * Puts the file functions through what only POSIX offers: forked writers that are killed or
 * compete, modes, links, pipes and changes of user. In most tests a child writes or holds a lock
 * while the parent watches, ends it or waits for it, and then checks the folder or the exit
 * status. Children end by a signal or `_exit`, so that none returns into the test runner and
 * repeats the remaining tests. Where a holder must be ready first, it makes a file named `held`
 * after taking its lock, and the parent waits for that.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <future>
#include <random>
#include <thread>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using testing::Folder;

// Asks with `lstat`, so a link would give its own mode and not that of its target. The mask drops
// the file type and keeps the permission bits, for example 0100640 becomes 0640.
unsigned mode(const fs::path& path) {
  struct stat info = {};
  EXPECT_EQ(lstat(path.c_str(), &info), 0) << path;
  return info.st_mode & 07777;
}

TEST(WriteText, AKilledProcessLeavesTheOldFileOrTheNewOne) {
  Folder folder;
  const fs::path file = folder / "card.md";
  // Length and letter both differ, so a cut text or a mixture of the two equals neither.
  const std::string texts[] = {std::string(400'000, 'a') + "\n", std::string(300'000, 'b') + "\n"};
  write_text(file, texts[0]);
  std::mt19937 random(7);
  int seen[2] = {};
  for (int round = 0; round < 100; ++round) {
    fs::file_time_type known = fs::last_write_time(file);
    // Waits until the file's time differs from the last one seen and returns the moment it
    // noticed. `known` is first read before the fork, so even the child's first write counts as a
    // change.
    const auto next_write = [&] {
      while (fs::last_write_time(file) == known) std::this_thread::yield();
      known = fs::last_write_time(file);
      return std::chrono::steady_clock::now();
    };
    const pid_t writer = fork();
    if (writer == 0) {
      while (true) {
        for (const std::string& text : texts) write_text(file, text);
      }
    }
    // The kills come at any moment of some writes, however slow the machine is just then.
    const auto first = next_write(), second = next_write();
    // The gap between two writes is the measure, and the draw stretches it to anything from zero
    // to just under four gaps. With a gap of 2 ms and a draw of 500 the pause is 4 * 2 * 500 /
    // 1000 = 4 ms.
    std::this_thread::sleep_for(4 * (second - first) * (random() % 1000) / 1000);
    kill(writer, SIGKILL);
    // Only after this is the writer surely gone, and the file read next can no longer change.
    waitpid(writer, nullptr, 0);
    const std::string now = read_bytes(file);
    ASSERT_TRUE(now == texts[0] || now == texts[1]) << now.size() << " bytes in round " << round;
    // The comparison serves as the index: false counts the first text, true the second.
    ++seen[now == texts[1]];
  }
  EXPECT_GT(std::min(seen[0], seen[1]), 5) << "the kills came at the same moment each time";
}

TEST(WriteText, ReadersSeeOneWholeTextWhileItChanges) {
  Folder folder;
  const fs::path file = folder / "card.md";
  write_text(file, "old");
  const pid_t writer = fork();
  if (writer == 0) {
    // The lengths are 1, 101, 201 and so on, so every whole text leaves 1 when divided by 100 and
    // ends in LF. The reader below needs no more than that to notice a cut one.
    for (std::size_t size = 0; size < 1000; ++size) write_text(file, std::string(size * 100, 'x') + "\n");
    _exit(0);
  }
  int status = 0;
  // With `WNOHANG` the result is 0 as long as the child runs, so reading goes on for exactly that
  // time.
  while (waitpid(writer, &status, WNOHANG) == 0) {
    const std::string text = read_bytes(file);
    ASSERT_TRUE(text == "old" || (text.size() % 100 == 1 && text.ends_with('\n'))) << text.size();
  }
  EXPECT_EQ(list_names(folder.path()), std::vector<std::string>{"card.md"});
}

TEST(WriteText, KeepsTheModeAndWritesThroughLinks) {
  Folder folder;
  const fs::path file = folder.write("real/card.md", "old");
  chmod(file.c_str(), 0640);
  fs::create_symlink("real/card.md", folder / "link.md");
  // The target is missing, but its folder exists: writing through this link has to create
  // `real/new.md`.
  fs::create_symlink("real/new.md", folder / "dangling.md");

  write_text(folder / "link.md", "new");
  write_text(folder / "dangling.md", "fresh");
  EXPECT_TRUE(fs::is_symlink(folder / "link.md"));
  EXPECT_EQ(folder.read("real/card.md"), "new");
  EXPECT_EQ(mode(file), 0640u);
  EXPECT_EQ(folder.read("real/new.md"), "fresh");

  // Here the link itself gives way to a regular file, and its former target keeps "new". The
  // joined string checks both contents at once.
  write_own(folder / "link.md", "mine");
  EXPECT_FALSE(fs::is_symlink(folder / "link.md"));
  EXPECT_EQ(folder.read("link.md") + folder.read("real/card.md"), "minenew");

  // A new file gets what the mask leaves of 0666: without 027 that is 0640. The mask belongs to
  // the whole process, so it is put back before anything is checked.
  const mode_t mask = umask(027);
  write_text(folder / "made.md", "");
  umask(mask);
  EXPECT_EQ(mode(folder / "made.md"), 0640u);
}

TEST(WriteText, AFileOfOursIsWrittenThroughNoLinkThatComesMeanwhile) {
  Folder folder;
  const fs::path page = folder.write("page", ""), kept = folder.write("kept", "kept");
  std::atomic<bool> over = false;
  std::thread attacker([&] {
    std::error_code taken;
    while (!over) {
      // A link cannot be created over an existing name, so it is made beside the page and renamed
      // onto it in one step. Errors land in `taken`; an exception that left the thread would end
      // the whole program.
      fs::create_symlink(kept, folder / "link", taken);
      fs::rename(folder / "link", page, taken);
    }
  });
  // Stops at the first round in which the file behind the link has changed. Without flushing, a
  // thousand rounds stay quick.
  for (int i = 0; i < 1000 && folder.read("kept") == "kept"; ++i) write_own(page, "ours", Flush::NO);
  over = true;
  attacker.join();
  EXPECT_EQ(folder.read("kept"), "kept");
}

/// Root may write everywhere, so these are tried as somebody else.
TEST(WriteText, WritesInPlaceWhereTheFolderIsClosed) {
  if (getuid() != 0) GTEST_SKIP() << "needs root to become another user";
  Folder folder;
  const fs::path file = folder.write("closed/card.md", "a longer old text");
  // The other user must be able to pass through the test folder to reach `closed`.
  ASSERT_EQ(chmod(folder.path().c_str(), 0755), 0);
  // Only the file changes hands, its folder does not. The other user may therefore write into the
  // file but make nothing beside it.
  ASSERT_EQ(chown(file.c_str(), 65534, 65534), 0);
  const pid_t pid = fork();
  if (pid == 0) {
    // The group goes first, since a process that has given up root may no longer change it.
    if (setgid(65534) != 0 || setuid(65534) != 0) _exit(2);
    try {
      write_text(file, "new");
      write_text(folder / "closed/other.md", "new");
    } catch (const OsError& error) {
      // Expects `EACCES` from the second write, as a new file cannot be made in place of a
      // temporary one. The first write failing the same way would also give 0; the check of the
      // content at the end rules that out.
      _exit(error.code() == EACCES ? 0 : 3);
    }
    _exit(4);
  }
  int status = 0;
  waitpid(pid, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(folder.read("closed/card.md"), "new");
}

TEST(AppendLine, LinesOfSeveralProcessesStayWhole) {
  Folder folder;
  const fs::path file = folder / "log";
  for (const char letter : {'a', 'b', 'c'}) {
    if (fork() == 0) {
      for (int i = 0; i < 300; ++i) append_line(file, std::string(500, letter));
      _exit(0);
    }
  }
  // `wait` fails once no child is left, which ends the loop.
  while (wait(nullptr) > 0) {
  }
  const std::string text = read_bytes(file);
  ASSERT_EQ(text.size(), 3u * 300 * 501);
  // The first byte of each stretch of 501 tells which writer it must come from entirely. Two
  // interleaved lines would mix letters or shift an LF.
  for (std::size_t line = 0; line < text.size(); line += 501) {
    ASSERT_EQ(text.substr(line, 501), std::string(500, text[line]) + "\n");
  }
}

TEST(PrivateFiles, BelongToTheirOwnerOnly) {
  Folder folder;
  private_folder(folder / "deep/ledger");
  EXPECT_EQ(mode(folder / "deep/ledger"), 0700u);
  fs::create_directory(folder / "open");
  // A folder that exists already is narrowed too, not just accepted.
  private_folder(folder / "open");
  EXPECT_EQ(mode(folder / "open"), 0700u);
  EXPECT_THROW(private_folder(folder.write("file", "")), OsError);

  const fs::path file = folder.write("token", "old");
  write_private(file, "secret");
  EXPECT_EQ(mode(file), 0600u);
  EXPECT_EQ(folder.read("token"), "secret");
}

TEST(RemoveTree, TakesEverythingButWhatLinksPointTo) {
  Folder folder;
  folder.write("kept/file", "precious");
  folder.write("tree/a/b/file", "");
  fs::create_directory_symlink(folder / "kept", folder / "tree/a/link");
  fs::create_directory_symlink(folder / "kept", folder / "top");
  EXPECT_TRUE(remove_tree(folder / "tree"));
  // With the slash at the end the system would look through the link into `kept`. Still only the
  // link may go.
  EXPECT_TRUE(remove_tree(folder / "top/"));
  EXPECT_TRUE(remove_tree(folder / "missing/too"));
  EXPECT_EQ(list_names(folder.path()), std::vector<std::string>{"kept"});
  EXPECT_EQ(folder.read("kept/file"), "precious");
  EXPECT_FALSE(remove_tree(""));
  EXPECT_FALSE(remove_tree("/"));
}

TEST(RemoveTree, GivesItselfTheRights) {
  if (getuid() != 0) GTEST_SKIP() << "needs root to become another user";
  Folder folder;
  folder.write("tree/shut/deep/file", "");
  // Goes from the deepest name up to the test folder itself, the empty name. That one keeps 0700
  // because removing `tree` needs write access to its parent; all below get mode 0, so the child
  // has to open each level before it can empty it.
  for (const char* name : {"tree/shut/deep/file", "tree/shut/deep", "tree/shut", "tree", ""}) {
    ASSERT_EQ(chown((folder / name).c_str(), 65534, 65534), 0);
    chmod((folder / name).c_str(), *name ? 0 : 0700);
  }
  const pid_t pid = fork();
  if (pid == 0) {
    const bool other = setgid(65534) == 0 && setuid(65534) == 0;
    _exit(other && remove_tree(folder / "tree") ? 0 : 1);
  }
  int status = 0;
  waitpid(pid, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_FALSE(fs::exists(folder / "tree"));
}

TEST(FileLock, KeepsOthersOutUntilItsHolderEnds) {
  Folder folder;
  const fs::path file = folder / "hub.lock";
  {
    const FileLock lock(file, 0);
    // A second lock is refused within the same process as well, so the lock belongs to its object
    // and not to the process.
    EXPECT_THROW(FileLock(file, 0.05), OsError);
  }
  const pid_t holder = fork();
  if (holder == 0) {
    const FileLock lock(file, 0);
    folder.write("held", "");
    pause();
  }
  while (!fs::exists(folder / "held")) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_THROW(FileLock(file, 0), OsError);
  // The holder lives on for about 50 ms, so the lock below has to wait for its death instead of
  // finding the file free.
  const auto killer = std::async(std::launch::async, [&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    kill(holder, SIGKILL);
  });
  const FileLock lock(file, 10);
  waitpid(holder, nullptr, 0);
}

/// Runs `write` in a process that is killed in the middle of it: its file outgrows what it may write.
void die_in(const auto& write) {
  const pid_t writer = fork();
  if (writer == 0) {
    const rlimit few_bytes = {4, 4};
    // `SIGKILL` cannot be caught, so no cleanup runs and the temporary file stays behind. The
    // first 4 bytes still fit; the write after them raises `SIGXFSZ`.
    signal(SIGXFSZ, [](int) { raise(SIGKILL); });
    setrlimit(RLIMIT_FSIZE, &few_bytes);
    write();
    _exit(0);
  }
  int status = 0;
  waitpid(writer, &status, 0);
  ASSERT_TRUE(WIFSIGNALED(status));
}

TEST(TemporaryFiles, OfKilledWritersGoWithTheNextWrite) {
  Folder folder;
  // The first name carries the number of a process that is still running, the second lacks the
  // suffix. Neither counts as a leftover, so both must survive.
  const std::vector<std::string> others = {".b.md." + std::to_string(getppid()) + "-0.tarnvel-tmp",
                                           ".notes.2024.tmp"};
  for (const std::string& name : others) folder.write(name, "");
  die_in([&] { write_text(folder / "a.md", "a long text"); });
  // The two above and the dead writer's temporary file; `a.md` itself never came into being.
  ASSERT_EQ(list_names(folder.path()).size(), 3u);
  create_new(folder / "c.md", "");
  EXPECT_EQ(list_names(folder.path()), (std::vector<std::string>{others[0], others[1], "c.md"}));
}

TEST(TemporaryFiles, MayBeDeletedByWhoeverDoesNotSeeTheirWriter) {
  Folder folder;
  // Repeats `write` until the other thread has deleted a temporary file under it. The writer must
  // get over that by itself, since an exception would fail the test.
  const auto write_until_deleted = [&](const auto& write) {
    std::atomic<bool> deleted = false;
    const auto other = std::async(std::launch::async, [&] {
      while (!deleted) {
        for (const std::string& name : list_names(folder.path())) {
          if (name.ends_with(".tarnvel-tmp") && remove_file(folder / name)) deleted = true;
        }
      }
    });
    while (!deleted) write();
  };
  write_until_deleted([&] { write_text(folder / "card.md", "new"); });
  EXPECT_EQ(folder.read("card.md"), "new");
  write_until_deleted([&] { create_free(folder.path(), "new.md", "new"); });
  for (const std::string& name : list_names(folder.path())) EXPECT_EQ(folder.read(name), "new") << name;
}

TEST(TemporaryFiles, OfSecretsAreNeverOfferedToGit) {
  Folder folder;
  folder.write(".gitignore", "token\n");
  testing::make_repository(folder.path());
  die_in([&] { write_private(folder / "token", "a long secret"); });
  // `.git`, `.gitignore` and the leftover, whose name the rule for `token` does not cover.
  ASSERT_EQ(list_names(folder.path()).size(), 3u);
  testing::git(folder.path(), {"add", "-A"});
  EXPECT_EQ(testing::git(folder.path(), {"status", "--porcelain", "-uall"}), "");
  write_private(folder / "token", "secret");
  EXPECT_EQ(list_names(folder.path()), (std::vector<std::string>{".git", ".gitignore", "token"}));
}

TEST(FolderLock, HoldsUnderEveryNameUntilItsHolderEndsAndLeavesNothing) {
  Folder folder;
  make_folders(folder / "hub");
  fs::create_directory_symlink("hub", folder / "link");
  const pid_t holder = fork();
  if (holder == 0) {
    const FolderLock lock(folder / "link", 0);
    folder.write("held", "");
    pause();
  }
  while (!fs::exists(folder / "held")) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // The holder came through the link, this attempt uses the real name: both must meet in the same
  // lock.
  EXPECT_THROW(FolderLock(folder / "hub", 0.01), OsError);
  EXPECT_NO_THROW(FolderLock(folder.path(), 0));
  EXPECT_THROW(FolderLock(folder / "missing", 0), FileMissing);
  kill(holder, SIGKILL);
  const FolderLock lock(folder / "hub", 10);
  waitpid(holder, nullptr, 0);
  EXPECT_TRUE(list_names(folder / "hub").empty());
}

TEST(SpecialFiles, AreWrittenInPlaceAndNeverRead) {
  Folder folder;
  // Replacing the name, as for a regular file, would turn the device into one when the test runs
  // as root.
  write_text("/dev/null", "x");
  EXPECT_TRUE(fs::is_character_file("/dev/null"));
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  // Opening a pipe without a writer normally blocks, so this also shows that the call does not
  // hang.
  EXPECT_THROW(read_bytes(folder / "pipe"), OsError);
  // Files in `/proc` report a size of 0, so the reader has to go on to the end whatever the size
  // says.
  EXPECT_NE(read_bytes("/proc/self/status").find("Pid:"), std::string::npos) << "claims to be empty";
}

TEST(CreateNew, TakesALinkToNothingForAName) {
  Folder folder;
  fs::create_symlink("nowhere", folder / "link");
  // The name is taken although nothing exists behind it, so a check that follows links would miss
  // it.
  EXPECT_THROW(create_new(folder / "link", "second"), FileExists);
  EXPECT_EQ(list_names(folder.path()), std::vector<std::string>{"link"});
}

}  // namespace
}  // namespace tarnvel
