/*
 * Turns an index into one line of JSON and back. For reading, `IndexReader` takes RapidJSON's
 * events and tells from the depth and the last key where a value belongs, while `IndexText` hides
 * the term counts from the parser. Both work on one stream, since the reader tells it in the
 * middle of the parse what to cut. The cut pieces are scanned afterwards, in parallel, and matched
 * to their sections by order. A value that the handler refuses ends the parse, and then no index
 * is returned, not even a part of one.
 */
#include "tarnvel/core/kb_search/index_file.h"

#include <rapidjson/reader.h>

#include <algorithm>
#include <charconv>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"

namespace tarnvel::kb_search {
namespace {

/// The text of an index as RapidJSON reads it. Nine tenths of it are the counts of terms, a million numbers
/// and more: those can be cut out, so that the parser sees `{}` in their place.
class IndexText {
 public:
  using Ch = char;

  // Both ends of the cut start at the end of the text, so `Take` skips nothing before `cut_object`
  // has been called.
  explicit IndexText(std::string_view text)
      : start_(text.data()), at_(start_), end_(start_ + text.size()), cut_start_(end_), cut_end_(end_) {}

  char Peek() const { return at_ == end_ ? '\0' : *at_; }
  char Take() {
    const char c = *at_++;
    // This happens just after the opening brace was taken, so the next `Peek` shows the closing
    // one.
    if (at_ == cut_start_) at_ = cut_end_;
    return c;
  }
  std::size_t Tell() const { return static_cast<std::size_t>(at_ - start_); }

  /// The inside of the next object, which must hold no other objects.
  std::string_view cut_object() {
    // The stream stands behind the key `"tf"` here, its value still unread. From `{"a": 1}` the
    // caller gets `"a": 1`, a view into the text and no copy. The cut ends at the first closing
    // brace, whatever stands around it.
    cut_start_ = std::min(std::find(at_, end_, '{') + 1, end_);
    cut_end_ = std::find(cut_start_, end_, '}');
    return {cut_start_, cut_end_};
  }

  // Asked for by RapidJSON, which only calls them to write.
  char* PutBegin() { return nullptr; }
  void Put(char) {}
  void Flush() {}
  std::size_t PutEnd(char*) { return 0; }

 private:
  const char *start_, *at_, *end_, *cut_start_, *cut_end_;
};

/// Fills an index from the pieces of its JSON. Anything unexpected ends the reading.
class IndexReader : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, IndexReader> {
 public:
  IndexReader(IndexText& text, KbIndex& index) : text_(text), index_(index) {}

  /// The counts of each section, in order, as they stand in the text.
  const std::vector<std::string_view>& terms() const { return terms_; }

  // The base class sends events without a method of their own here, such as booleans and
  // fractions, so they end the parse.
  bool Default() { return false; }

  bool StartObject() {
    if (depth_ == INDEX && key_ != "files") return false;
    // The section must exist before its keys arrive, as `section()` takes the last one.
    if (depth_ == SECTIONS) file().sections.emplace_back();
    return depth_ != FILE && enter();
  }
  bool StartArray() { return depth_ == FILE && key_ == "sections" && enter(); }
  bool EndObject(rapidjson::SizeType) { return leave(); }
  bool EndArray(rapidjson::SizeType) { return leave(); }

  // In `files` the keys are paths, so each adds the entry that the following values fill. A key at
  // depth `TERMS` is refused: the counts were cut out, so none should show up there.
  bool Key(const char* text, rapidjson::SizeType length, bool) {
    key_.assign(text, length);
    if (depth_ == FILES) index_.files.emplace_back(key_, KbFileEntry());
    if (depth_ == SECTION && key_ == "tf") terms_.push_back(text_.cut_object());
    return depth_ != TERMS && valid_utf8(key_);
  }

  bool String(const char* text, rapidjson::SizeType length, bool) {
    std::string* place = text_place();
    if (place) place->assign(text, length);
    // Without a place the key is unknown at this depth, and the parse ends.
    return place && valid_utf8(*place);
  }

  bool Int(int n) { return number(n); }
  bool Uint(unsigned n) { return number(n); }
  bool Int64(std::int64_t n) { return number(n); }
  // An age may be null, for a file whose age is not known; the optional then stays empty.
  bool Null() { return depth_ == FILE && key_ == "age"; }

 private:
  /// What the innermost open brace or bracket holds.
  enum Depth { NOTHING, INDEX, FILES, FILE, SECTIONS, SECTION, TERMS, TOO_DEEP };

  // The depths are numbered in the order of nesting, so a step in or out is plus or minus one: a
  // section's object leads from `SECTIONS` (4) to `SECTION` (5).
  bool enter() {
    depth_ = static_cast<Depth>(depth_ + 1);
    return depth_ != TOO_DEEP;
  }
  bool leave() {
    depth_ = static_cast<Depth>(depth_ - 1);
    return true;
  }

  KbFileEntry& file() { return index_.files.back().second; }
  KbSection& section() { return file().sections.back(); }

  std::string* text_place() {
    if (depth_ == INDEX && key_ == "built_at") return &index_.built_at;
    if (depth_ == INDEX && key_ == "head") return &older_;
    if (depth_ == FILE && key_ == "sha") return &file().sha;
    if (depth_ == FILE && key_ == "class") return &file().file_class;
    if (depth_ == SECTION && key_ == "heading") return &section().heading;
    if (depth_ == SECTION && key_ == "first_line") return &section().first_line;
    return nullptr;
  }

  int* number_place() {
    if (depth_ == INDEX && key_ == "version") return &older_number_;
    if (depth_ == INDEX && key_ == "scanned") return &index_.scanned;
    if (depth_ == INDEX && key_ == "sections") return &index_.sections;
    if (depth_ == FILE && key_ == "tokens") return &file().tokens;
    // `emplace` makes the optional hold a number, which `number` then overwrites.
    if (depth_ == FILE && key_ == "age") return &file().age.emplace();
    if (depth_ != SECTION) return nullptr;
    if (key_ == "level") return &section().level;
    if (key_ == "line_start") return &section().line_start;
    if (key_ == "line_end") return &section().line_end;
    if (key_ == "tokens") return &section().tokens;
    if (key_ == "dl") return &section().dl;
    // Older versions stored the whole length apart, behind the other one.
    if (key_ == "all_terms") return &section().dl;
    return nullptr;
  }

  bool number(std::int64_t n) {
    if (depth_ == FILE && key_ == "bytes") {
      file().bytes = n;
      return true;
    }
    int* place = number_place();
    if (place) *place = static_cast<int>(n);
    // Comparing after the cast catches what does not fit an int: 3000000000 would become
    // -1294967296, differ from `n` and end the parse.
    return place && *place == n;
  }

  IndexText& text_;
  KbIndex& index_;
  std::vector<std::string_view> terms_;
  Depth depth_ = NOTHING;
  std::string older_;  // what older versions stored as well
  int older_number_ = 0;
  std::string key_;
};

/// From `"term": 3, "other": 1`.
TermCounts read_terms(std::string_view text, const std::optional<std::vector<std::string>>& wanted) {
  TermCounts counts;
  // With an empty list no term can match, so the scan is spared.
  if (wanted && wanted->empty()) return counts;
  const char* at = text.data();
  const char* const end = at + text.size();
  const auto skip_to_quote = [&] {
    while (at != end && *at != '"') ++at;
    return at;
  };
  // RapidJSON never saw this text, so every step checks for the end itself. For `"term": 3,
  // "other": 1` the first round takes `term` and 3 and stops at the comma; the next one looks for
  // a quote from there.
  while (skip_to_quote() != end) {
    const char* const start = ++at;
    const std::string_view term(start, static_cast<std::size_t>(skip_to_quote() - start));
    // Past the closing quote, or the next round would take it for an opening one. A skipped term
    // relies on this too, as its count is passed over by the search for the next quote.
    if (at != end) ++at;
    if (wanted && !contains(*wanted, term)) continue;
    while (at != end && !is_ascii_digit(*at)) ++at;
    // Stays 0 when no digit follows or the number does not fit.
    int count = 0;
    at = std::from_chars(at, end, count).ptr;
    counts.emplace_back(term, count);
  }
  return counts;
}

std::string json_text(std::string_view text) { return json_line(text); }
// Begins with a comma, so it can only follow another member, not open an object.
std::string member(std::string_view name, std::int64_t n) {
  return ", \"" + std::string(name) + "\": " + std::to_string(n);
}

void write_section(const KbSection& section, std::string& out) {
  out += "{\"heading\": " + json_text(section.heading) + member("level", section.level) +
         member("line_start", section.line_start) + member("line_end", section.line_end) +
         member("tokens", section.tokens) + ", \"first_line\": " + json_text(section.first_line) +
         ", \"tf\": {";
  // Terms hold nothing that JSON would escape.
  const char* separator = "\"";
  // A term must hold no quote and no closing brace: `read_terms` ends a term at the next quote,
  // and `cut_object` ends the counts at the first brace.
  for (const auto& [term, count] : section.tf) {
    out.append(separator).append(term).append("\": ").append(std::to_string(count));
    separator = ", \"";
  }
  out += "}" + member("dl", section.dl) + "}";
}

std::string file_text(const std::string& path, const KbFileEntry& file) {
  std::string out = json_text(path) + ": {\"sha\": " + json_text(file.sha) + member("bytes", file.bytes) +
                    member("tokens", file.tokens) + ", \"class\": " + json_text(file.file_class) +
                    ", \"sections\": [";
  for (const KbSection& section : file.sections) {
    if (&section != &file.sections.front()) out += ", ";
    write_section(section, out);
  }
  return out += "], \"age\": " + (file.age ? std::to_string(*file.age) : "null") + "}";
}

}  // namespace

// The cut pieces point into `text`, which must therefore live until this returns. The index itself
// keeps copies.
std::optional<KbIndex> read_index(std::string_view text,
                                  const std::optional<std::vector<std::string>>& wanted) {
  KbIndex index;
  IndexText stream(text);
  IndexReader handler(stream, index);
  if (rapidjson::Reader().Parse(stream, handler).IsError()) return {};

  // Pointers are taken only now that the parse is over, because a growing vector would have moved
  // its sections.
  std::vector<KbSection*> sections;
  for (auto& [path, file] : index.files) {
    for (KbSection& section : file.sections) sections.push_back(&section);
  }
  // The n-th piece belongs to the n-th section. A section without `tf` would shift all later
  // counts, so differing numbers mean no index.
  if (sections.size() != handler.terms().size()) return {};
  parallel_for(sections.size(),
               [&](std::size_t i) { sections[i]->tf = read_terms(handler.terms()[i], wanted); });
  return index;
}

std::string write_index(const KbIndex& index) {
  std::vector<std::string> files(index.files.size());
  // Each task fills its own slot, so the files keep their order whichever is done first.
  // `is_current` compares them by position and depends on that.
  parallel_for(files.size(), [&](std::size_t i) {
    files[i] = (i > 0 ? ", " : "") + file_text(index.files[i].first, index.files[i].second);
  });
  const std::string start = "{\"built_at\": " + json_text(index.built_at) + ", \"files\": {";
  const std::string end = "}" + member("scanned", index.scanned) + member("sections", index.sections) + "}";

  // The lengths are summed first so that the joined text is allocated once.
  std::size_t size = start.size() + end.size();
  for (const std::string& file : files) size += file.size();
  std::string out;
  out.reserve(size);
  out += start;
  for (const std::string& file : files) out += file;
  out += end;
  return out;
}

}  // namespace tarnvel::kb_search
