#pragma once

#include <exception>
#include <memory>
#include <string>
#include <string_view>

/// Captured output, swallowed errors, ending the process.
///
/// Everything the program prints goes through `std::cout` and `std::cerr`.
namespace tarnvel {

/// While it lives, `std::cout` and `std::cerr` of all threads write into one buffer, in order.
/// Captures may nest, but not overlap otherwise.
class Capture {
 public:
  Capture();
  ~Capture();
  Capture(const Capture&) = delete;
  Capture& operator=(const Capture&) = delete;

  std::string text() const;

 private:
  struct Buffers;
  std::unique_ptr<Buffers> buffers_;
};

/// From now on, people's texts cannot steer a terminal that we print on: it shows control characters, apart
/// from tabs and line ends, as signs. What goes to a file or another program stays as it is. For the start of
/// the program.
void guard_terminal();

/// Asks the person at the terminal; only "y" and "yes" agree. False without asking where no terminal is at
/// both ends: so a program, or an agent, cannot answer for a person.
bool person_agrees(std::string_view question);

/// Prints `<what>: Type: message` on standard error: for failures that must not stop the main action.
void swallowed(std::string_view what, const std::exception& error);

/// Flushes both streams and ends the process at once, without running destructors that living threads
/// could still need.
[[noreturn]] void leave(int code);

}  // namespace tarnvel
