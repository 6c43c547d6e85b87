#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"

/// What the fuzz targets share.
namespace tarnvel {

/// Ends the program, so that the fuzzer keeps the input, when something does not hold.
inline void expect(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "broken: %s\n", what);
  std::abort();
}

/// Prints a text to which an input has led, when the environment has a variable `SHOW`: for looking into what
/// a fuzzer has found.
inline void show(const char* name, std::string_view text) {
  if (std::getenv("SHOW")) std::fprintf(stderr, "== %s\n%s\n", name, std::string(text).c_str());
}

/// The value without the blanks and line ends in its texts: those that end a block of text in YAML come and
/// go with what stands below it.
inline std::string squeezed(const Value& v) {
  std::string shown = literal(v);
  for (const char* blank : {" ", "\\n", "\\t"}) shown = replace_all(shown, blank, "");
  return shown;
}

}  // namespace tarnvel
