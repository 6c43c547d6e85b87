#include <utility>

#include "tarnvel/base/text.h"
#include "tarnvel/redact.h"
#include "tarnvel/redact/marks.h"

namespace tarnvel::redact {

namespace {

enum class Fences { NONE_AT_ALL, PAIRED, UNPAIRED };

/// Of the lines that begin with this mark. When they pair up, the writer has begun afresh; to take the first
/// for the end of the old block would turn the new one inside out.
Fences fences_in(std::string_view text, std::string_view mark) {
  Fences fences = Fences::NONE_AT_ALL;
  for (const std::string_view line : lines_lf(text)) {
    if (!opened_mark(line).starts_with(mark)) continue;
    if (fences == Fences::UNPAIRED && !closes(line, mark)) break;
    fences = fences == Fences::UNPAIRED ? Fences::PAIRED : Fences::UNPAIRED;
  }
  return fences;
}

}  // namespace

std::vector<std::string> Pieces::feed(std::string piece) {
  const Fences fences = fence_.empty() ? Fences::PAIRED : fences_in(piece, fence_);
  held_.push_back(std::move(piece));
  if (fences == Fences::NONE_AT_ALL) return {};
  if (fences == Fences::UNPAIRED) held_ = {fence_ + "\n" + join(held_, "\n")};
  fence_ = unclosed_mark(held_.back());
  return flush();
}

std::vector<std::string> Pieces::flush() { return std::exchange(held_, {}); }

}  // namespace tarnvel::redact
