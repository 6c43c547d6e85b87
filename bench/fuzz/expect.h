#pragma once

#include <cstdlib>
#include <iostream>

/// Ends the program, so that the fuzzer keeps the input, when something does not hold.
inline void expect(bool holds, const char* what) {
  if (holds) return;
  std::cerr << "broken: " << what << std::endl;
  std::abort();
}
