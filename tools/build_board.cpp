#include <algorithm>
#include <iostream>
#include <iterator>
#include <string>
#include <vector>

#include "tarnvel/base/files.h"
#include "tarnvel/ui/board_assembler.h"

namespace tarnvel {
namespace {

/// `words`: the repository's folder, then what to do.
int run(const std::vector<std::string>& words) {
  const bool splits = words.size() == 2 && words[1] == "--split";
  if (words.size() != 1 && !splits) {
    std::cerr << "usage: tools/build_board [--split]\n";
    return 2;
  }
  const fs::path ui = fs::path(words[0]) / "tarnvel/ui", parts = ui / "board";
  // The runner's page shares parts with the board: its folder links to them. So only a page that was edited
  // may be cut.
  std::vector<std::string> pages = {"board", "runner"}, edited;
  std::ranges::copy_if(pages, std::back_inserter(edited), [&](const std::string& name) {
    return splits && !board_assembler::check(ui / name, ui / (name + ".html")).empty();
  });
  for (const std::string& name : edited) {
    for (const std::string& change :
         board_assembler::write_split(read_text(ui / (name + ".html")), ui / name)) {
      std::cout << change << "\n";
    }
  }
  for (const std::string& name : pages) {
    const std::string file = name + ".html";
    const bool wrote = board_assembler::write_if_changed(ui / name, ui / file);
    std::cout << file + (wrote ? " rebuilt\n" : " is up to date\n");
  }

  const auto too_long = board_assembler::over_cap(parts);
  for (const auto& [name, lines] : too_long) {
    std::cerr << name << " has " << lines << " lines, more than " << board_assembler::CAP_LINES << "\n";
  }
  return too_long.empty() ? 0 : 1;
}

}  // namespace
}  // namespace tarnvel

int main(int count, char** words) {
  try {
    return tarnvel::run({words + 1, words + count});
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
