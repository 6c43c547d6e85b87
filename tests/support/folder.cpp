#include "tests/support/folder.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <array>
#include <cstdio>
#include <fstream>
#include <iterator>

namespace tarnvel::testing {

namespace fs = std::filesystem;

namespace {

std::string shell_quoted(std::string_view word) {
  std::string out = "'";
  for (char c : word) out += c == '\'' ? std::string("'\\''") : std::string(1, c);
  return out + "'";
}

}  // namespace

Folder::Folder() {
  std::string pattern = (fs::temp_directory_path() / "tarnvel-test-XXXXXX").string();
  if (!mkdtemp(pattern.data())) throw std::runtime_error("no temporary folder: " + pattern);
  path_ = fs::canonical(pattern);
}

Folder::~Folder() {
  std::error_code ignored;
  fs::remove_all(path_, ignored);
}

fs::path Folder::write(std::string_view name, std::string_view bytes) const {
  fs::path file = path_ / name;
  fs::create_directories(file.parent_path());
  std::ofstream out(file, std::ios::binary);
  out.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  if (!out.flush()) throw std::runtime_error("cannot write " + file.string());
  return file;
}

fs::path Folder::write_card(std::string_view name, std::string_view fields, std::string_view body) const {
  return write("cards/" + std::string(name),
               "---\ncard: {" + std::string(fields) + "}\n---\n" + std::string(body));
}

std::string Folder::read(std::string_view name) const {
  std::ifstream in(path_ / name, std::ios::binary);
  return {std::istreambuf_iterator<char>(in), {}};
}

Env::Env(std::string name, std::optional<std::string> value) : name_(std::move(name)) {
  if (const char* old = getenv(name_.c_str())) old_ = old;
  if (value) {
    setenv(name_.c_str(), value->c_str(), 1);
  } else {
    unsetenv(name_.c_str());
  }
}

Env::~Env() {
  if (old_) {
    setenv(name_.c_str(), old_->c_str(), 1);
  } else {
    unsetenv(name_.c_str());
  }
}

std::string git(const fs::path& folder, const std::vector<std::string>& args) {
  std::string command = "git -C " + shell_quoted(folder.string()) +
                        " -c user.name=Tester -c user.email=tester@example.org -c commit.gpgsign=false";
  for (const auto& arg : args) command += " " + shell_quoted(arg);
  command += " 2>&1";
  FILE* pipe = popen(command.c_str(), "r");
  std::string out;
  std::array<char, 4096> buffer;
  while (std::size_t got = fread(buffer.data(), 1, buffer.size(), pipe)) out.append(buffer.data(), got);
  int status = pclose(pipe);
  EXPECT_EQ(status, 0) << command << "\n" << out;
  if (out.ends_with('\n')) out.pop_back();
  return out;
}

void make_repository(const fs::path& folder) {
  git(folder, {"init", "-q", "-b", "main"});
  git(folder, {"add", "-A"});
  git(folder, {"commit", "-q", "--allow-empty", "-m", "first"});
}

}  // namespace tarnvel::testing
