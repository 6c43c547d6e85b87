/*
 * Gives tests a scratch folder and changed environment variables, both undone by destructors, and
 * runs git with settings that do not depend on the machine. `make_repository` builds on `git`,
 * which reports failures to the running test and does not throw for them.
 */
#include "tests/support/folder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <random>

#include "tarnvel/base/files.h"
#include "tarnvel/base/port/process.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

namespace tarnvel::testing {

void set_variable(const std::string& name, const std::optional<std::string>& value) {
  set_env(name, value);
  if (name == "HOME" && HOST_STYLE == Style::WINDOWS) set_env("USERPROFILE", value);
}

Folder::Folder() {
  std::random_device random;
  do {
    // `create_directory` is false when the folder exists already, so a number in use leads to
    // another try and never to a shared folder.
    path_ = resolve(fs::temp_directory_path()) / ("tarnvel-test-" + std::to_string(random()));
  } while (!fs::create_directory(path_));
  fs::permissions(path_, fs::perms::owner_all);
}

Folder::~Folder() { remove_tree(path_); }

fs::path Folder::write(std::string_view name, std::string_view bytes) const {
  fs::path file = *this / name;
  fs::create_directories(file.parent_path());
  std::ofstream out(file, std::ios::binary);
  out.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  // A stream keeps its errors to itself; without this check a full disk would show only as a
  // puzzling test failure later.
  if (!out.flush()) throw std::runtime_error("cannot write " + file.string());
  return file;
}

fs::path Folder::write_card(std::string_view name, std::string_view fields, std::string_view body) const {
  return write("cards/" + std::string(name),
               "---\ncard: {" + std::string(fields) + "}\n---\n" + std::string(body));
}

std::string Folder::read(std::string_view name) const {
  std::ifstream in(path_ / name, std::ios::binary);
  // A file that did not open yields no characters, so missing and empty look the same.
  return {std::istreambuf_iterator<char>(in), {}};
}

Env::Env(std::string name, std::optional<std::string> value)
    : name_(std::move(name)), old_(port::variable(name_)) {
  set_variable(name_, value);
}

Env::~Env() { set_variable(name_, old_); }

std::string git(const fs::path& folder, const std::vector<std::string>& args) {
  std::vector<std::string> words = {"git", "-C", folder.string()};
  // The home folder of the tests has no git settings, and a commit needs an author.
  for (const char* setting : {"user.name=Tester", "user.email=tester@example.org", "commit.gpgsign=false"}) {
    words.insert(words.end(), {"-c", setting});
  }
  words.insert(words.end(), args.begin(), args.end());
  const RunResult result = run(words);
  std::string out = result.out + result.err;
  EXPECT_TRUE(result.ok()) << join(words, " ") << "\n" << result.error << out;
  if (out.ends_with('\n')) out.pop_back();
  return out;
}

void make_repository(const fs::path& folder) {
  git(folder, {"init", "-q", "-b", "main"});
  git(folder, {"add", "-A"});
  git(folder, {"commit", "-q", "--allow-empty", "-m", "first"});
}

}  // namespace tarnvel::testing
