// Texts for other places: templates, HTML, addresses.

#include <algorithm>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

// One pass over the source, so the ampersand of a replacement just written is not escaped again.
// Text that already holds "&lt;" comes out as "&amp;lt;".
std::string escaped(std::string_view s, bool quotes, bool apostrophes) {
  std::string out;
  out.reserve(s.size() + s.size() / 8);
  for (char c : s) {
    if (c == '&') {
      out += "&amp;";
    } else if (c == '<') {
      out += "&lt;";
    } else if (c == '>') {
      out += "&gt;";
    } else if (c == '"' && quotes) {
      out += "&quot;";
    } else if (c == '\'' && apostrophes) {
      out += "&#x27;";
    } else {
      out += c;
    }
  }
  return out;
}

/// The name when `s` starts with `{name}`, else "".
std::string_view field_at(std::string_view s) {
  // Starts behind the brace, which the caller has checked. "{}" and "{a b}" both give an empty
  // name, the second because the scan stops at the blank.
  std::size_t end = 1;
  while (end < s.size() && (is_ascii_letter(s[end]) || is_ascii_digit(s[end]) || s[end] == '_')) ++end;
  return end < s.size() && s[end] == '}' ? s.substr(1, end - 1) : std::string_view();
}

}  // namespace

std::string slug(std::string_view s, std::string_view fallback) {
  std::string out;
  for (char c : lower(s)) {
    if ((c >= 'a' && c <= 'z') || is_ascii_digit(c)) {
      out += c;
    } else if (!out.empty() && out.back() != '-') {
      // Nothing is written at the start or after another dash, so a run of other bytes becomes one
      // dash and at most one is left to drop at the end.
      out += '-';
    }
  }
  if (out.ends_with('-')) out.pop_back();
  return out.empty() ? std::string(fallback) : out;
}

// Values go straight to the output and are not scanned again, so a value that holds "{id}" stays
// as it is.
std::string fill(std::string_view text, const Fields& values, bool braces) {
  std::string out;
  out.reserve(text.size());
  for (std::size_t pos = 0; pos < text.size();) {
    std::size_t brace = std::min(text.find_first_of("{}", pos), text.size());
    out.append(text, pos, brace - pos);
    pos = brace;
    if (pos == text.size()) break;
    std::string_view rest = text.substr(pos);
    // Must come before the search for a field: with `braces` set, "{{id}}" gives "{id}" and not
    // the value of id.
    if (braces && (rest.starts_with("{{") || rest.starts_with("}}"))) {
      out += rest.front();
      pos += 2;
      continue;
    }
    std::string_view name = rest.front() == '{' ? field_at(rest) : std::string_view();
    // A brace that opens no proper field is plain text. Only that one byte is passed, so in
    // "{{id}}" without `braces` the second brace still opens a field.
    if (name.empty()) {
      out += rest.front();
      ++pos;
      continue;
    }
    auto value = std::find_if(values.begin(), values.end(), [&](const auto& v) { return v.first == name; });
    if (value == values.end()) {
      throw LookupError("The text asks for {" + std::string(name) + "}, which has no value.",
                        std::string(name));
    }
    out += value->second;
    pos += name.size() + 2;
  }
  return out;
}

std::string escape_markup(std::string_view s) { return escaped(s, false, false); }

std::string escape_attribute(std::string_view s) { return escaped(s, true, false); }

std::string escape_html(std::string_view s) { return escaped(s, true, true); }

std::string percent_encode(std::string_view s) {
  constexpr std::string_view DIGITS = "0123456789ABCDEF";
  std::string out;
  for (char c : s) {
    if (is_ascii_letter(c) || is_ascii_digit(c) ||
        std::string_view("-._~").find(c) != std::string_view::npos) {
      out += c;
    } else {
      // Where char is signed, a byte such as 0xC3 is negative and would give a wrong index after
      // the shift.
      auto byte = static_cast<unsigned char>(c);
      out.append({'%', DIGITS[byte >> 4], DIGITS[byte & 15]});
    }
  }
  return out;
}

std::string percent_decode(std::string_view s) {
  std::string out;
  out.reserve(s.size());
  for (std::size_t i = 0; i < s.size(); ++i) {
    int high = -1, low = -1;
    // Both digits must lie inside the text, so a "%4" at the end is copied unchanged. So is "%zz".
    if (s[i] == '%' && i + 2 < s.size()) high = hex_value(s[i + 1]), low = hex_value(s[i + 2]);
    if (high >= 0 && low >= 0) {
      out += static_cast<char>(high * 16 + low);
      i += 2;
    } else {
      out += s[i];
    }
  }
  // Decoded bytes need not be UTF-8: "%FF" ends up as U+FFFD.
  return decode_lossy(std::move(out));
}

}  // namespace tarnvel
