#pragma once

#include <stdlib.h>
#include <unistd.h>

#include <string>

#include "tarnvel/base/files.h"

namespace tarnvel {

/// An empty folder for a hub, with a home folder beside it: nothing of the person who runs the fuzzer is
/// touched. Best started with a `TMPDIR` in memory.
class ScratchHub {
 public:
  ScratchHub() : folder_(fs::temp_directory_path() / ("tarnvel-fuzz-" + std::to_string(getpid()))) {
    make_folders(path());
    setenv("HOME", (folder_ / "home").c_str(), 1);
    setenv("TARNVEL_REGISTRY_DIR", (folder_ / "registry").c_str(), 1);
  }
  ~ScratchHub() { remove_tree(folder_); }
  ScratchHub(const ScratchHub&) = delete;
  ScratchHub& operator=(const ScratchHub&) = delete;

  fs::path path() const { return folder_ / "hub"; }
  void write(std::string_view name, std::string_view bytes) const {
    make_folders((path() / name).parent_path());
    write_text(path() / name, bytes);
  }

 private:
  fs::path folder_;
};

}  // namespace tarnvel
