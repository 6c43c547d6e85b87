/*
 * Writes the plugin's files into a repository, checks whether they are stale, or mirrors them to
 * another folder, depending on the words after the repository's folder. The exit code is 0 when
 * done or up to date, 1 when stale or on an exception, and 2 for words it does not know.
 */
#include <iostream>
#include <string>
#include <vector>

#include "tarnvel/base/errors.h"
#include "tarnvel/playbooks.h"

namespace tarnvel {
namespace {

void print(std::string_view what, const std::vector<std::string>& paths) {
  for (const std::string& path : paths) std::cout << what << " " << path << "\n";
}

/// `words`: the repository's folder, then what to do.
int run(const std::vector<std::string>& words) {
  if (words.size() == 1) {
    print("written", playbooks::write_plugin(words[0]));
    return 0;
  }
  if (words.size() == 2 && words[1] == "--check") {
    const std::string stale = playbooks::plugin_check(words[0]);
    if (!stale.empty()) std::cerr << stale << "\n";
    return stale.empty() ? 0 : 1;
  }
  if (words.size() == 3 && words[1] == "--mirror") {
    const auto changes = playbooks::write_mirror(words[0], words[2]);
    print("written", changes.written);
    print("deleted", changes.deleted);
    return 0;
  }
  std::cerr << "usage: tools/build_plugin [--check | --mirror DIR]\n";
  return 2;
}

}  // namespace
}  // namespace tarnvel

int main(int count, char** words) {
  try {
    // The program's own name is skipped, so the repository's folder is words[0].
    return tarnvel::run({words + 1, words + count});
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
