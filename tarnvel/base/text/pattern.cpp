// Regular expressions.

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <array>
#include <mutex>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

// One deleter for three PCRE2 types: the type of the pointer picks the overload.
struct Free {
  void operator()(pcre2_code* code) const { pcre2_code_free(code); }
  void operator()(pcre2_match_data* data) const { pcre2_match_data_free(data); }
  void operator()(pcre2_compile_context* context) const { pcre2_compile_context_free(context); }
};
using CodePointer = std::unique_ptr<pcre2_code, Free>;
using DataPointer = std::unique_ptr<pcre2_match_data, Free>;

std::string reason(int error) {
  // Filled with zeros, so the text has an end even when PCRE2 writes no message.
  std::array<PCRE2_UCHAR, 256> text{};
  pcre2_get_error_message(error, text.data(), text.size());
  return reinterpret_cast<const char*>(text.data());
}

// Only a line feed counts as a newline, so a carriage return is an ordinary character for `.` and
// `$`. PCRE2_UCP makes \w, \d and \b follow Unicode, and PCRE2_MATCH_INVALID_UTF lets a text with
// bad bytes be searched instead of refused.
CodePointer compile(std::string_view expression, std::uint32_t options) {
  std::unique_ptr<pcre2_compile_context, Free> context(pcre2_compile_context_create(nullptr));
  pcre2_set_newline(context.get(), PCRE2_NEWLINE_LF);
  int error = 0;
  std::size_t place = 0;
  CodePointer code(pcre2_compile(reinterpret_cast<PCRE2_SPTR>(expression.data()), expression.size(),
                                 options | PCRE2_UTF | PCRE2_UCP | PCRE2_MATCH_INVALID_UTF, &error, &place,
                                 context.get()));
  if (!code) {
    throw ValueError("The pattern " + std::string(expression) + " is wrong at position " +
                     std::to_string(place) + ": " + reason(error) + ".");
  }
  // Where this fails, the expression is interpreted: slower, with the same result.
  pcre2_jit_compile(code.get(), PCRE2_JIT_COMPLETE);
  return code;
}

}  // namespace

// A once_flag can't be moved, so this lives behind a pointer, and moving a Pattern only hands the
// pointer over. The expression and options are kept for the second compilation.
struct Pattern::Code {
  std::string expression;
  std::uint32_t options;
  CodePointer search;
  /// Made when first needed. To anchor `search` at match time would switch its machine code off.
  CodePointer anchored;
  std::once_flag anchored_once;

  const pcre2_code* anchored_code() {
    // The const methods of one Pattern may run in several threads: one of them compiles while the
    // others wait. If compiling throws, the flag stays open and the next call tries again.
    std::call_once(anchored_once, [this] { anchored = compile(expression, options | PCRE2_ANCHORED); });
    return anchored.get();
  }
};

namespace {

// Sized from the pattern, with a pair of offsets for each group and one for the whole match. So
// pcre2_match has no cause to return 0, its sign for too little room.
DataPointer make_data(const pcre2_code* code) {
  return DataPointer(pcre2_match_data_create_from_pattern(code, nullptr));
}

std::optional<Pattern::Match> find(const pcre2_code* code, pcre2_match_data* data, std::string_view s,
                                   std::size_t from, std::uint32_t options = 0) {
  // PCRE2 reports such an offset as an error, which would be thrown below. Here it just means no
  // match.
  if (from > s.size()) return {};
  if (s.empty()) s = "";  // PCRE2 refuses a null pointer
  auto attempt = [&](std::uint32_t more) {
    return pcre2_match(code, reinterpret_cast<PCRE2_SPTR>(s.data()), s.size(), from, options | more, data,
                       nullptr);
  };
  int count = attempt(0);
  // The machine code has a small stack of its own. The interpreter doesn't use it and may still
  // find the answer.
  if (count == PCRE2_ERROR_JIT_STACKLIMIT) count = attempt(PCRE2_NO_JIT);
  if (count == PCRE2_ERROR_NOMATCH) return {};
  // A search that gave up says nothing about the text, so it must not pass for "no match".
  if (count <= 0) throw ValueError("the text is too intricate to be searched (" + reason(count) + ")");
  const std::size_t* offsets = pcre2_get_ovector_pointer(data);
  // Has an entry for each group, while `count` reaches only to the last group that took part. With
  // `(?<key>\w+)=(\d+)?` on "b=" the count is 2, and entry 2 stays unmatched.
  Pattern::Match match(pcre2_get_ovector_count(data));
  for (std::size_t i = 0; i < static_cast<std::size_t>(count); ++i) {
    if (offsets[2 * i] != PCRE2_UNSET) match[i] = {offsets[2 * i], offsets[2 * i + 1], true};
  }
  return match;
}

}  // namespace

Pattern::Pattern(std::string_view expression, unsigned flags) : code_(std::make_unique<Code>()) {
  code_->expression = expression;
  code_->options = (flags & CASELESS ? PCRE2_CASELESS : 0) | (flags & MULTILINE ? PCRE2_MULTILINE : 0) |
                   (flags & DOT_ALL ? PCRE2_DOTALL : 0);
  code_->search = compile(expression, code_->options);
}

Pattern::~Pattern() = default;
Pattern::Pattern(Pattern&&) noexcept = default;
Pattern& Pattern::operator=(Pattern&&) noexcept = default;

std::optional<Pattern::Match> Pattern::search(std::string_view s, std::size_t from) const {
  const pcre2_code* code = code_->search.get();
  // The whole text is passed along with the offset, not a cut piece, so `^`, \b and lookbehind
  // still see what lies before `from`.
  return find(code, make_data(code).get(), s, from);
}

std::optional<Pattern::Match> Pattern::match_at(std::string_view s, std::size_t from) const {
  const pcre2_code* code = code_->anchored_code();
  return find(code, make_data(code).get(), s, from);
}

// One block of match data serves all rounds. For `x*` on "abxé" the matches are empty at 0 and 1,
// "x" from 2 to 3, then empty at 3 and 5.
std::vector<Pattern::Match> Pattern::all(std::string_view s) const {
  std::vector<Match> matches;
  const pcre2_code* code = code_->search.get();
  DataPointer data = make_data(code);
  std::uint32_t options = 0;
  std::size_t pos = 0;
  while (auto match = find(code, data.get(), s, pos, options)) {
    // The position is not moved on after an empty match. The option set below keeps the loop from
    // finding the same one forever, and a longer match at this place is still found.
    pos = match->front().end;
    // After an empty match the next one must lie further on or hold something.
    options = match->front().start == pos ? PCRE2_NOTEMPTY_ATSTART : 0;
    matches.push_back(std::move(*match));
  }
  return matches;
}

std::string Pattern::replace(std::string_view s,
                             const std::function<std::string(const Match&)>& replacement) const {
  std::string out;
  std::size_t pos = 0;
  // The matches are complete before the first call of `replacement`, and what it returns is not
  // searched.
  for (const Match& match : all(s)) {
    out.append(s, pos, match.front().start - pos).append(replacement(match));
    pos = match.front().end;
  }
  return out.append(s, pos);
}

std::size_t Pattern::group(std::string_view name) const {
  // PCRE2 wants a name that ends in a zero byte, which a view does not promise; hence the copy.
  int number = pcre2_substring_number_from_name(code_->search.get(),
                                                reinterpret_cast<PCRE2_SPTR>(std::string(name).c_str()));
  // Unknown and ambiguous names give negative numbers and become 0. As 0 is also the whole match
  // in group_text, callers should test for it first.
  return number > 0 ? static_cast<std::size_t>(number) : 0;
}

std::string_view group_text(std::string_view s, const Pattern::Match& match, std::size_t group) {
  // A group that took no part and one that matched nothing look alike here; `matched` tells them
  // apart. `s` must be the text that was searched, since the match holds only offsets.
  if (group >= match.size() || !match[group].matched) return {};
  return s.substr(match[group].start, match[group].end - match[group].start);
}

}  // namespace tarnvel
