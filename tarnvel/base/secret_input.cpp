#include "tarnvel/base/secret_input.h"

#include <iostream>

#include "tarnvel/base/port/process.h"

namespace tarnvel {

std::string read_secret(std::string_view question) {
  const port::HiddenTyping hidden;
  if (hidden.on_terminal()) std::cerr << question << std::flush;
  std::string line;
  std::getline(std::cin, line);
  if (hidden.on_terminal()) std::cerr << "\n";
  return line;
}

}  // namespace tarnvel
