/*
 * Checks a command line against its usage text and keeps it as words and options. Shape takes the
 * usage apart; the constructor then walks once through what was given, and looks for missing or
 * surplus parts at the end. The typed getters read an option's text only when asked, so a
 * malformed date or number is refused at that moment and not while parsing.
 */
#include <algorithm>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/cli/command.h"

namespace tarnvel::cli {

namespace {

// Marks a usage part that may be repeated: an option given several times, or words without limit.
constexpr std::string_view MORE = "…";

struct Option {
  std::string_view name;
  bool takes_value, required, repeats;
};

/// A usage text, taken apart.
struct Shape {
  std::vector<Option> options;
  std::vector<std::string_view> required_words;
  std::size_t most_words = 0;

  explicit Shape(std::string_view usage) {
    const auto parts = split_space(usage);
    for (std::size_t i = 0; i < parts.size(); ++i) {
      const std::string_view name = bare(parts[i]);
      const bool optional = parts[i].starts_with('[');
      if (!name.starts_with("--")) {
        if (!optional) required_words.push_back(name);
        // A repeated word must be the last one in a usage, since adding 1 to SIZE_MAX would wrap
        // to 0.
        most_words = parts[i].ends_with(MORE) ? SIZE_MAX : most_words + 1;
        continue;
      }
      // "[--list]" closes its bracket at once and so takes no value, while "[--hub" is followed by
      // "DIR]", which is skipped as its value. The mark for repeating is then looked for at the
      // end of the value.
      const bool takes_value = !parts[i].ends_with(']') && i + 1 < parts.size();
      if (takes_value) ++i;
      options.push_back({name, takes_value, !optional, parts[i].ends_with(MORE)});
    }
  }

  const Option& option(std::string_view name) const {
    const auto found = std::ranges::find(options, name, &Option::name);
    if (found == options.end()) throw UsageError("unknown option " + std::string(name));
    return *found;
  }

 private:
  static std::string_view bare(std::string_view part) {
    // Goes first because the mark stands behind the bracket: "[WORD]…" becomes "[WORD]" and then
    // "WORD".
    if (part.ends_with(MORE)) part.remove_suffix(MORE.size());
    if (part.starts_with('[')) part.remove_prefix(1);
    if (part.ends_with(']')) part.remove_suffix(1);
    return part;
  }
};

}  // namespace

Arguments::Arguments(std::string_view usage, std::span<const std::string> given, Order order) {
  const Shape shape(usage);
  bool options_ended = false;
  for (std::size_t i = 0; i < given.size(); ++i) {
    const std::string& text = given[i];
    // An empty text and a lone "-" are words too.
    if (options_ended || text.size() < 2 || text[0] != '-') {
      words_.push_back(text);
      // With OPTIONS_FIRST the first word ends the options, so what follows it is kept as words,
      // dashes included.
      options_ended |= order == Order::OPTIONS_FIRST;
      continue;
    }
    if (text == "--") {
      options_ended = true;
      continue;
    }
    const std::size_t equals = text.find('=');
    const std::string name = text.substr(0, equals);
    const Option& option = shape.option(name);
    if (has(name) && !option.repeats) throw UsageError(name + " is given twice");
    std::string value;
    if (equals != std::string::npos) {
      if (!option.takes_value) throw UsageError(name + " takes no value");
      value = text.substr(equals + 1);
    } else if (option.takes_value) {
      if (++i == given.size()) throw UsageError(name + " needs a value");
      // Taken as it is, even if it starts with a dash: "--port -5" gives "-5".
      value = given[i];
    }
    options_.emplace_back(name, std::move(value));
  }

  if (words_.size() < shape.required_words.size()) {
    // With two required words and one given, index 1 names the second.
    throw UsageError(std::string(shape.required_words[words_.size()]) + " is missing");
  }
  // The word at index most_words is the first one too many.
  if (words_.size() > shape.most_words) throw UsageError("too many words: " + words_[shape.most_words]);
  for (const Option& option : shape.options) {
    if (option.required && !has(option.name)) throw UsageError(std::string(option.name) + " is missing");
  }
}

const std::string& Arguments::word(std::size_t index) const {
  // Static, so that the reference stays valid after the call.
  static const std::string NONE;
  return index < words_.size() ? words_[index] : NONE;
}

bool Arguments::has(std::string_view option) const { return value(option).has_value(); }

std::optional<std::string> Arguments::value(std::string_view option) const {
  // The first one wins if an option was repeated; values() gives them all.
  for (const auto& [name, value] : options_) {
    if (name == option) return value;
  }
  return std::nullopt;
}

std::vector<std::string> Arguments::values(std::string_view option) const {
  std::vector<std::string> values;
  for (const auto& [name, value] : options_) {
    if (name == option) values.push_back(value);
  }
  return values;
}

std::optional<Date> Arguments::date(std::string_view option) const {
  const auto text = value(option);
  if (!text) return std::nullopt;
  const auto date = parse_date(*text);
  // Writing the date back and comparing admits only the spelling that date_text() uses.
  if (!date || date_text(*date) != *text) {
    throw UsageError(std::string(option) + " needs a date like 2025-06-30, got " + *text);
  }
  return date;
}

std::optional<double> Arguments::number(std::string_view option) const {
  const auto text = value(option);
  if (!text) return std::nullopt;
  const auto number = parse_finite(*text);
  if (!number) throw UsageError(std::string(option) + " needs a number, got " + *text);
  return number;
}

std::optional<std::int64_t> Arguments::whole_number(std::string_view option) const {
  const auto text = value(option);
  if (!text) return std::nullopt;
  const auto number = parse_int(*text);
  if (!number) throw UsageError(std::string(option) + " needs a whole number, got " + *text);
  return number;
}

}  // namespace tarnvel::cli
