/*
 * Makes scripts startable under Wine by putting an .exe of the same name beside them, and refuses
 * to make a `Twin`.
 */
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tests/support/system.h"

namespace tarnvel::testing {

/// Under Wine, where tests/windows/bridge_win32.cpp runs the script as Linux does.
fs::path write_program(const fs::path& file, std::string_view script) {
  make_folders(file.parent_path());
  write_text(file, script);
  if (run({"chmod", "+x", file.string()}).code != 0) throw OsError("chmod failed on " + file.string());
  const fs::path program = path_text(file) + ".exe";
  // The .exe is a copy of the `sh` found on the PATH and does not depend on the script's text, so
  // one that exists can stay.
  if (!is_file(program)) write_text(program, read_bytes(which("sh").value()), Flush::NO);
  return program;
}

fs::path program_for(const fs::path& script, const fs::path& folder) {
  return write_program(folder / script.filename(), read_bytes(script));
}

std::string script_path(const fs::path& path) {
  // "Z:\tmp\a" becomes "Z:/tmp/a" and, without its root name of two characters, "/tmp/a".
  return path.generic_string().substr(path.root_name().string().size());
}

Twin::Twin(const std::function<void()>&) { throw std::logic_error("this test has to be skipped on Windows"); }

Twin::~Twin() = default;

bool Twin::succeeded() { return false; }

}  // namespace tarnvel::testing
