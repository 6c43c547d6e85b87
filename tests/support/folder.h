#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What many tests need: a folder of their own, files in it, git, changed environment variables.
///
/// Every test program starts with an empty home folder and an empty hub registry of its own, so no test
/// touches those of the person who runs it.
namespace tarnvel::testing {

/// A new, empty folder that vanishes with the object.
class Folder {
 public:
  Folder();
  ~Folder();
  Folder(const Folder&) = delete;
  Folder& operator=(const Folder&) = delete;

  const std::filesystem::path& path() const { return path_; }
  std::filesystem::path operator/(std::string_view name) const { return (path_ / name).make_preferred(); }
  /// Writes the bytes, parent folders included; returns the whole path.
  std::filesystem::path write(std::string_view name, std::string_view bytes) const;
  /// Writes `cards/<name>`, a card with fields such as `key: K-1, task: Form`.
  std::filesystem::path write_card(std::string_view name, std::string_view fields,
                                   std::string_view body = "") const;
  /// The file's bytes; "" when it is missing.
  std::string read(std::string_view name) const;

 private:
  std::filesystem::path path_;
};

/// Sets an environment variable for good; HOME means the home folder on every system.
void set_variable(const std::string& name, const std::optional<std::string>& value);
/// Sets an environment variable (nothing: removes it) while it lives.
class Env {
 public:
  Env(std::string name, std::optional<std::string> value);
  ~Env();
  Env(const Env&) = delete;
  Env& operator=(const Env&) = delete;

 private:
  std::string name_;
  std::optional<std::string> old_;
};

/// Runs git in `folder` as a fixed author; its output without the last LF. A failure fails the test.
std::string git(const std::filesystem::path& folder, const std::vector<std::string>& args);
/// `git init`, then everything in the folder committed.
void make_repository(const std::filesystem::path& folder);

}  // namespace tarnvel::testing
