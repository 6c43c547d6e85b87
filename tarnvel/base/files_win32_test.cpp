/*
 * Checks the file functions and locks against Windows itself: wide names, sharing modes, access
 * lists and read-only files. The lock tests work as a pair: `KeepOthersOutUntilTheirHolderEnds`
 * starts this program again with `HOLD` set, and `AreHeld` takes the locks in that second process
 * until it is ended.
 */
#include "tarnvel/base/win32.h"
// These need <windows.h> before them.
#include <aclapi.h>
#include <gtest/gtest.h>
#include <sddl.h>

#include <iostream>
#include <thread>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/threads.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using testing::Env;
using testing::Folder;

TEST(Names, AreTheSystemsOwnInEveryScript) {
  Folder folder;
  make_folders(folder / "Grüße");
  write_text(folder / "Grüße/日本 😀.md", "text");
  // Spelled with escapes and asked for through the wide API, so that it proves the name on disk
  // without relying on the functions under test.
  const std::wstring name = folder.path().native() + L"\\Gr\u00FC\u00DFe\\\u65E5\u672C \U0001F600.md";
  EXPECT_NE(GetFileAttributesW(name.c_str()), INVALID_FILE_ATTRIBUTES);
  EXPECT_EQ(list_names(folder / "Grüße"), std::vector<std::string>{"日本 😀.md"});
  // `gone` does not exist and is cancelled by the `..` behind it; the missing `new` and `x` stay
  // in the result.
  EXPECT_EQ(resolve(folder.path().generic_string() + "/Grüße/gone/../new/x").string(),
            folder.path().string() + "\\Grüße\\new\\x");
  // Letter case is ignored beyond ASCII too: `Ü` counts as `ü`.
  EXPECT_TRUE(is_inside(folder / "GRÜßE/new", folder / "grüße"));
}

TEST(WriteText, WaitsForWhoHoldsTheFileForAMoment) {
  Folder folder;
  const fs::path file = folder.write("card.md", "old");
  // Shares reading only, so until this handle is closed nobody can write, rename or delete the
  // file.
  Handle scanner(
      CreateFileW(file.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
  ASSERT_TRUE(scanner);
  // Lets go after 100 ms, so the write below has to keep trying. The thread is joined before
  // `scanner`, which was declared earlier, is destroyed.
  const std::jthread leaves([&] { Sleep(100), scanner.close(); });
  write_text(file, "new");
  EXPECT_EQ(folder.read("card.md"), "new");
  EXPECT_EQ(list_names(folder.path()), std::vector<std::string>{"card.md"});
}

TEST(AppendLine, LinesOfSeveralWritersStayWhole) {
  Folder folder;
  parallel_for(3, [&](std::size_t writer) {
    for (int i = 0; i < 100; ++i) append_line(folder / "log", std::string(500, "abc"[writer]));
  });
  const std::string text = folder.read("log");
  ASSERT_EQ(text.size(), 3u * 100 * 501);
  for (std::size_t line = 0; line < text.size(); line += 501) {
    ASSERT_EQ(text.substr(line, 501), std::string(500, text[line]) + "\n");
  }
}

/// Whether its rights name "everybody".
bool is_open(const fs::path& path) {
  PSECURITY_DESCRIPTOR rights = nullptr;
  wchar_t* text = nullptr;
  GetNamedSecurityInfoW(path.c_str(), SE_FILE_OBJECT, DACL_SECURITY_INFORMATION, nullptr, nullptr, nullptr,
                        nullptr, &rights);
  EXPECT_TRUE(ConvertSecurityDescriptorToStringSecurityDescriptorW(
      rights, SDDL_REVISION_1, DACL_SECURITY_INFORMATION, &text, nullptr));
  // In this notation an entry ends with its account, and `WD` stands for everyone, as in
  // `(A;;FA;;;WD)`.
  const bool open = narrow(text).find(";WD)") != std::string::npos;
  // The system allocated both blocks and wants them back through `LocalFree`.
  LocalFree(text);
  LocalFree(rights);
  return open;
}

TEST(PrivateFiles, BelongToTheirOwnerOnlyAndStaySo) {
  Folder folder;
  const fs::path token = folder.write("open/token", "old");
  if (!is_open(token)) GTEST_SKIP() << "new files are closed to others here anyway";
  write_private(token, "secret");
  EXPECT_FALSE(is_open(token));
  // Replacing the content must not bring back the rights that a new file would inherit from the
  // folder.
  write_text(token, "another");
  EXPECT_FALSE(is_open(token));
  for (const char* name : {"open", "deep/ledger"}) {
    private_folder(folder / name);
    EXPECT_FALSE(is_open(folder / name)) << name;
  }
}

TEST(RemoveTree, TakesReadOnlyFilesToo) {
  Folder folder;
  // Windows refuses to delete a file with this attribute until it is cleared.
  ASSERT_TRUE(SetFileAttributesW(folder.write("tree/.git/objects/ab", "").c_str(), FILE_ATTRIBUTE_READONLY));
  EXPECT_TRUE(remove_tree(folder / "tree"));
  EXPECT_TRUE(remove_tree(folder / "missing/too"));
  EXPECT_TRUE(list_names(folder.path()).empty());
}

/// For the process that the next test starts.
TEST(Locks, AreHeld) {
  // In an ordinary run the variable is unset and the test passes without doing anything.
  if (env("HOLD").empty()) return;
  const FileLock file(fs::path(env("HOLD")) / "lock", 0);
  // Reaches the same folder by a detour and in other letter case than the parent uses.
  const FolderLock folder(env("HOLD") + "/../HUB", 0);
  // `endl` flushes, without which the line could stay in the buffer while the parent waits for it.
  std::cout << "held" << std::endl;
  // Nobody sets this event; the limit ends the process if the parent does not.
  Event().wait(60);
}

TEST(Locks, KeepOthersOutUntilTheirHolderEnds) {
  Folder folder;
  make_folders(folder / "hub");
  const Env hold("HOLD", (folder / "hub").string());
  Child holder({own_program().string(), "--gtest_filter=Locks.AreHeld"});
  // The test runner of the child prints lines of its own first, which are skipped.
  while (!holder.read_line().value().starts_with("held")) {
  }
  EXPECT_THROW(FileLock(folder / "hub/lock", 0.01), OsError);
  EXPECT_THROW(FolderLock(folder / "hub", 0.01), OsError);
  EXPECT_NO_THROW(FolderLock(folder.path(), 0));
  EXPECT_THROW(FolderLock(folder / "missing", 0), FileMissing);
  holder.end_tree();
  EXPECT_NO_THROW(FileLock(folder / "hub/lock", 10));
  const FolderLock lock(folder / "hub", 10);
  EXPECT_NO_THROW(fs::rename(folder / "hub", folder / "moved")) << "the holder may move it";
}

}  // namespace
}  // namespace tarnvel
