/*
 * Times how `classify` copes with pairs of long texts that share many lines, and prints the tier
 * it gives beside each time. No bound is checked.
 */
#include <cstdio>
#include <string>

#include "tarnvel/base/clock.h"
#include "tarnvel/core/replan_watch.h"

namespace tarnvel::bench {
namespace {

/// A text of `count` pieces.
std::string text_of(int count, const auto& piece) {
  std::string text;
  for (int i = 0; i < count; ++i) text += piece(i);
  return text;
}

void measure(const char* name, const std::string& before, const std::string& after) {
  const double start = mono_now();
  const std::string tier = replan_watch::classify(before, after).tier;
  std::printf("%-32s %10.2f ms  %s\n", name, (mono_now() - start) * 1000, tier.c_str());
}

void measure_all() {
  const auto line = [](int i) { return "- line " + std::to_string(i) + "\n"; };
  const std::string all_equal = text_of(4000, [](int) { return "- a\n"; });
  // Even lines stay and odd ones become "- new", so both texts have 4000 lines.
  measure("every other line replaced", text_of(4000, line),
          text_of(2000, [&](int i) { return line(2 * i) + "- new\n"; }));
  measure("equal lines against pairs", all_equal, text_of(2000, [](int) { return "- a\n- b\n"; }));
  // Runs of 88, 87 and so on down to 1 equal line, each closed by "- b", make 3916 + 88 = 4004
  // lines. A line takes 4 bytes, so each cut falls on a line end.
  measure("equal lines against shrinking runs", all_equal,
          text_of(88, [&](int i) { return all_equal.substr(0, 4 * (88 - i)) + "- b\n"; }));
}

}  // namespace
}  // namespace tarnvel::bench

int main() { tarnvel::bench::measure_all(); }
