#pragma once

#include <cstdlib>
#include <iostream>
#include <string>

#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"

/// What the fuzz targets share.
namespace tarnvel {

/// Ends the program, so that the fuzzer keeps the input, when something does not hold.
inline void expect(bool holds, const char* what) {
  if (holds) return;
  std::cerr << "broken: " << what << std::endl;
  std::abort();
}

/// The value without the blanks and line ends in its texts: those that end a block of text in YAML come and
/// go with what stands below it.
inline std::string squeezed(const Value& v) {
  std::string shown = literal(v);
  for (const char* blank : {" ", "\\n", "\\t"}) shown = replace_all(shown, blank, "");
  return shown;
}

}  // namespace tarnvel
