#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <string_view>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/process.h"

/// For tests that are to hold on Windows too.
namespace tarnvel::testing {

/// Makes a script, "#!" line included, a program that can be started as `file`, and by that name when its
/// folder is on the PATH. Returns the path that `which` then gives. Parent folders are made.
fs::path write_program(const fs::path& file, std::string_view script);

/// The same for a script of the repository; `folder` may take what that needs.
fs::path program_for(const fs::path& script, const fs::path& folder);

/// The PATH as it is, with `folder` in front.
inline std::string path_with(const fs::path& folder) {
  return folder.string() + PATH_SEPARATOR + env("PATH");
}

/// The path as a script has to spell it.
std::string script_path(const fs::path& path);

/// A copy of this process that does `work` and ends. Windows has none: see SKIP_WITHOUT_TWINS.
class Twin {
 public:
  explicit Twin(const std::function<void()>& work);
  /// Kills it when it still runs.
  ~Twin();
  Twin(const Twin&) = delete;
  Twin& operator=(const Twin&) = delete;

  bool runs() const { return pid_alive(pid_); }
  /// Waits for its end. False when the work threw.
  bool succeeded();

 private:
  int pid_ = 0;
};

}  // namespace tarnvel::testing

/// Ends a test that cannot hold there, with the reason.
#define SKIP_ON_WINDOWS(reason) \
  if (::tarnvel::HOST_STYLE == ::tarnvel::Style::WINDOWS) GTEST_SKIP() << (reason)

#define SKIP_WITHOUT_LINKS() SKIP_ON_WINDOWS("links cannot be made here")
#define SKIP_WITHOUT_TWINS() SKIP_ON_WINDOWS("a process cannot copy itself here")
#define SKIP_WITHOUT_MODES() SKIP_ON_WINDOWS("rights are no POSIX modes here")
