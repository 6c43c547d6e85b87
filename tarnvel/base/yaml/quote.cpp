#include <fmt/format.h>

#include <algorithm>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/base/yaml/events.h"

namespace tarnvel {

namespace {

/// Characters beyond ASCII that libyaml refuses or takes for line ends.
bool needs_escape(char32_t c) {
  return (c >= 0x7F && c <= 0x9F) || c == 0x2028 || c == 0x2029 || c == 0xFEFF || c == 0xFFFE || c == 0xFFFF;
}

/// Whether `s` is so plain that every reader takes it as it stands, anywhere: words of letters, digits and
/// a few harmless marks, with blanks between them.
bool is_harmless(std::string_view s) {
  const auto is_inner = [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) || contains(std::string_view(" -_./"), c);
  };
  return !s.empty() && is_ascii_letter(s.front()) && s.back() != ' ' &&
         std::all_of(s.begin(), s.end(), is_inner);
}

/// Whether libyaml reads the text as exactly these events.
bool reads_as(const std::string& text, std::initializer_list<yaml_event_type_t> types,
              std::string_view plain) {
  try {
    yaml::Events events(text);
    bool found = false;
    for (const yaml_event_type_t type : types) {
      const yaml_event_t& event = events.next();
      if (event.type != type) return false;
      if (type != YAML_SCALAR_EVENT) continue;
      const auto& scalar = event.data.scalar;
      found = scalar.style == YAML_PLAIN_SCALAR_STYLE && !scalar.anchor && !scalar.tag &&
              yaml::scalar_text(event) == plain;
    }
    return found;
  } catch (const ParseError&) {
    return false;
  }
}

bool is_one_plain_scalar(std::string_view s, Place place) {
  if (s.empty()) return false;
  if (is_harmless(s)) return true;
  if (place == Place::BLOCK) {
    return reads_as(
        fmt::format("k: {}", s),
        {YAML_STREAM_START_EVENT, YAML_DOCUMENT_START_EVENT, YAML_MAPPING_START_EVENT, YAML_SCALAR_EVENT,
         YAML_SCALAR_EVENT, YAML_MAPPING_END_EVENT, YAML_DOCUMENT_END_EVENT, YAML_STREAM_END_EVENT},
        s);
  }
  // The blank stands for those that people put before a closing brace.
  return reads_as(
      fmt::format("[{} ]", s),
      {YAML_STREAM_START_EVENT, YAML_DOCUMENT_START_EVENT, YAML_SEQUENCE_START_EVENT, YAML_SCALAR_EVENT,
       YAML_SEQUENCE_END_EVENT, YAML_DOCUMENT_END_EVENT, YAML_STREAM_END_EVENT},
      s);
}

/// Whether a text that people will see may stand bare: stricter than YAML asks, so that they can add a
/// comment or a second item without quotes.
bool may_stay_bare(std::string_view s) {
  return !s.empty() && trim(s).size() == s.size() && s.find_first_of(":#{}[],&*?|>'\"%@`\n") == s.npos &&
         plain_ok(s, Place::BLOCK, ReadAs::SPELLED);
}

/// In double quotes, with escapes that keep the text readable; `line_end` stands for LF and CR LF.
std::string quoted(std::string_view s, std::string_view line_end) {
  std::string out = "\"";
  for (std::size_t pos = 0; pos < s.size();) {
    const char32_t c = next_char(s, pos);
    if (c == '\\' || c == '"') {
      out += '\\';
      append_char(out, c);
    } else if (c == '\n') {
      out += line_end;
    } else if (c == '\r' && s.substr(pos).starts_with('\n')) {
      continue;
    } else if ((c < 0x20 && c != '\t') || needs_escape(c)) {
      const auto code = static_cast<std::uint32_t>(c);
      out += c <= 0xFF ? fmt::format("\\x{:02x}", code) : fmt::format("\\u{:04x}", code);
    } else {
      append_char(out, c);
    }
  }
  return out + '"';
}

}  // namespace

std::string yaml_quote(std::string_view s) {
  // JSON escapes the rest alike; only lone surrogates mean nothing in YAML.
  const std::string json = json_line(s);
  std::string out;
  for (std::size_t pos = 0; pos < json.size();) {
    const std::size_t start = pos;
    const char32_t c = next_char(json, pos);
    if (c == '\\') {
      ++pos;
      const bool surrogate = json[start + 1] == 'u' && json[start + 2] == 'd';
      if (surrogate) pos = start + 6;
      out += surrogate ? "\uFFFD" : std::string_view(json).substr(start, pos - start);
    } else if (needs_escape(c)) {
      out += fmt::format("\\u{:04x}", static_cast<std::uint32_t>(c));
    } else {
      append_char(out, c);
    }
  }
  return out;
}

bool plain_ok(std::string_view s, Place place, ReadAs as) {
  if (!is_one_plain_scalar(s, place)) return false;
  if (as == ReadAs::SPELLED) return true;
  const Value v = yaml::plain_value(s);
  return as == ReadAs::TEXT ? v.is_text() : truthy(v) && text_form(v) == s;
}

std::string yaml_scalar(std::string_view s, Place place, ReadAs as) {
  return plain_ok(s, place, as) ? std::string(s) : yaml_quote(s);
}

bool key_ok(std::string_view s) {
  try {
    const Value document = yaml_load(std::string(s) + ": 0");
    return document.map().size() == 1 && document.map().begin()->first == s;
  } catch (const ParseError&) {
    return false;
  }
}

std::string card_scalar(std::string_view s) { return may_stay_bare(s) ? std::string(s) : quoted(s, " "); }

std::string config_scalar(std::string_view s) { return may_stay_bare(s) ? std::string(s) : config_quoted(s); }

std::string config_quoted(std::string_view s) { return quoted(replace_all(s, "\r", ""), "\\n"); }

}  // namespace tarnvel
