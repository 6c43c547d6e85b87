/*
 * Times strip_code and strip_code_line on texts of about 10 MB, among them many that repeat
 * openings without an end, where a careless search would start over again and again. Each text is
 * measured twice: as it is, and with its line ends turned into blanks. The slowest result of the
 * whole table decides the exit status, so a single slow text is enough to fail.
 */
#include <algorithm>
#include <cstdio>
#include <functional>
#include <string>

#include "tarnvel/base/clock.h"
#include "tarnvel/redact.h"

namespace tarnvel::bench {
namespace {

constexpr std::size_t SIZE = 10'000'000;
constexpr double ALLOWED = 1000;  // milliseconds

// Appends whole pieces, so the result may pass SIZE by less than one piece. An empty piece would
// never end the loop.
std::string repeated(std::string_view piece, std::string text = "") {
  while (text.size() < SIZE) text += piece;
  return text;
}

/// No run is closed, and each would be searched for to the end of the line.
std::string ever_shorter_runs() {
  std::string text = "x";
  // Runs of 4470 down to 3 backticks, each with a blank, add up to 9,997,150 bytes, close to SIZE.
  for (std::size_t size = 4470; size >= 3; --size) text += std::string(size, '`') + " ";
  return text;
}

/// The best of several runs, in milliseconds: the others were disturbed.
double best_time(const std::function<void()>& work) {
  double best = 1e9;
  for (int run = 0; run < 3; ++run) {
    const double start = mono_now();
    work();
    best = std::min(best, (mono_now() - start) * 1000);
  }
  return best;
}

}  // namespace
}  // namespace tarnvel::bench

/// Fails when any text takes longer than a second.
int main() {
  using namespace tarnvel::bench;
  const std::pair<const char*, std::string> texts[] = {
      {"prose", repeated("Nothing here is code — only words, line after line.\n")},
      {"one run of backticks", repeated("`", "x")},
      {"runs on one line", repeated("``` ", "x")},
      {"ever shorter runs", ever_shorter_runs()},
      {"empty fences", repeated("~~~\n")},
      {"runs that open blocks", repeated("x```y\n")},
      {"all three passes at once", repeated("~~~\n", "<pre></pre>a<pre>\n\tb\n")},
      {"a fence never closed", repeated("\n", "```")},
      {"tildes behind blanks", repeated("  x   ~~~")},
      {"tags never ended", repeated("<pre ", "x")},
      {"elements never closed", repeated("<pre>", "x")},
      {"closing tags never ended", repeated("</pre    ", "x<pre>")},
      {"empty elements", repeated("<pre></pre>")},
      {"blank rows", repeated("\n", "x<pre>\t")},
      {"indented blocks", repeated("\ta\n\tb\n\tc\nd\n")},
      {"bytes that are no UTF-8", repeated("\xFF\t\xE2\x80")},
  };
  double worst = 0;
  std::printf("%-28s %12s %12s\n", "10 MB of", "whole, ms", "one line, ms");
  for (const auto& entry : texts) {
    std::string line = entry.second;
    // One byte replaces one byte, so both columns measure texts of the same size.
    std::ranges::replace(line, '\n', ' ');
    const double whole = best_time([&] { tarnvel::redact::strip_code(entry.second); });
    const double single = best_time([&] { tarnvel::redact::strip_code_line(line); });
    std::printf("%-28s %12.0f %12.0f\n", entry.first, whole, single);
    worst = std::max({worst, whole, single});
  }
  return worst > ALLOWED ? 1 : 0;
}
