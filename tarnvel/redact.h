#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/value.h"

/// Removes code from texts that leave the machine.
///
/// Code is what is marked as such: fences, runs of three backticks, `<pre>` elements, indented blocks. Marks
/// reach over lines, so clean a text whole, before anything splits, flattens or cuts it. No text makes
/// anything here fail, and time grows with its length only.
namespace tarnvel::redact {

inline constexpr std::string_view PLACEHOLDER = "[code omitted by the workspace setting — {n} line{s}]";
inline constexpr std::string_view LINE_PLACEHOLDER = "[code omitted by the workspace setting]";

struct Stripped {
  std::string text;
  std::size_t count = 0;  // pieces of code replaced

  bool operator==(const Stripped&) const = default;
};
/// Every piece of code replaced by `PLACEHOLDER`; all else stays as it is. Any thread.
Stripped strip_code(std::string_view text);

/// Makes whole texts of the pieces in which a writer is interrupted, so that a fenced block that one piece
/// leaves open and a later one closes is found. A fence that is never closed costs the later pieces no word.
/// One caller at a time.
class Pieces {
 public:
  /// The texts that can be cleaned now, each by itself. None when only a later piece can tell whether this
  /// one is code: it is held back.
  std::vector<std::string> feed(std::string piece);
  /// Those held back, when they can wait no longer.
  std::vector<std::string> flush();

 private:
  std::string fence_;  // the mark of the open one
  std::vector<std::string> held_;
};

/// Removes code from lines as they arrive, holding none back. One caller at a time.
class LineFilter {
 public:
  /// What to send in the line's place; nothing inside a fence, which lasts to its closing line or to a line
  /// that begins with a symbol such as "✔". A text with line breaks goes through `strip_code` instead.
  std::optional<std::string> feed(std::string_view line);
  /// Pieces of code replaced so far.
  std::size_t blocks() const { return blocks_; }

 private:
  std::string fence_;  // the mark of the open one
  std::size_t blocks_ = 0;
};
/// One line through a filter of its own.
std::string strip_code_line(std::string_view line);

/// Cleans what is posted about one job, and turns answers to its cleaned questions back. One caller at a
/// time.
class Outbound {
 public:
  /// A summary that cleaning made longer is cut to `limit` characters; 0: never.
  explicit Outbound(std::size_t limit = 0) : limit_(limit) {}

  /// Pieces of code removed so far.
  std::size_t blocks() const { return pieces_ + stream_.blocks(); }

  std::string text(std::string_view text);
  /// Through one `LineFilter` for all calls, without the lines that it drops.
  std::vector<std::string> stream(const std::vector<std::string>& lines);
  /// Each line by itself: the lines between two fences pass.
  std::vector<std::string> lines(const std::vector<std::string>& lines);
  /// Every text in it, at any depth; keys stay.
  Value clean(const Value& value);
  /// As `clean`. Texts under `question` and `label` stay apart from each other and are remembered.
  Value questions(const std::string& qid, const Value& questions);
  /// Rows {`qid`, `answers`} with the remembered texts as they were before cleaning.
  List answers(const Value& rows) const;
  /// A post to a path that ends in "/status", "/trail" or "/question"; others pass.
  Value body(std::string_view path, const Value& body);

 private:
  /// From a cleaned text to the one it was made from.
  using Originals = std::map<std::string, std::string, std::less<>>;

  Value deep(const Value& value, Originals& originals, std::string_view key);

  std::size_t limit_;
  std::size_t pieces_ = 0;
  LineFilter stream_;
  std::map<std::string, Originals> back_;  // by question id
};

}  // namespace tarnvel::redact
