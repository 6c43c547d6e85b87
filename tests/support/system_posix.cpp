/*
 * Scripts run here as they are, so only their rights need setting. `Twin` forks: the constructor
 * returns in the parent alone, and either `succeeded` or the destructor collects the child.
 */
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <utility>

#include "tests/support/system.h"

namespace tarnvel::testing {

fs::path write_program(const fs::path& file, std::string_view script) {
  fs::create_directories(file.parent_path());
  std::ofstream(file, std::ios::binary) << script;
  fs::permissions(file, fs::perms::owner_all | fs::perms::group_exec | fs::perms::others_exec,
                  fs::perm_options::add);
  return file;
}

fs::path program_for(const fs::path& script, const fs::path&) { return script; }

std::string script_path(const fs::path& path) { return path.string(); }

Twin::Twin(const std::function<void()>& work) : pid_(fork()) {
  if (pid_ < 0) throw std::runtime_error("no second process");
  if (pid_ > 0) return;
  try {
    work();
  } catch (...) {
    // `_exit` keeps the child from going on with the parent's tests, destructors and exit
    // handlers.
    _exit(1);
  }
  _exit(0);
}

Twin::~Twin() {
  if (pid_ == 0) return;
  kill(pid_, SIGKILL);
  waitpid(pid_, nullptr, 0);
}

bool Twin::succeeded() {
  int status = -1;
  // With `pid_` at 0 the destructor does not signal a number that may belong to another process by
  // then.
  waitpid(std::exchange(pid_, 0), &status, 0);
  return status == 0;
}

}  // namespace tarnvel::testing
