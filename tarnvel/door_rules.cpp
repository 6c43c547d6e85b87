#include "tarnvel/door_rules.h"

#include <algorithm>
#include <cmath>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"

namespace tarnvel::door_rules {

const Map DEFAULTS = {
    {"output", "release-note"}, {"mode", "create"}, {"depth", 1}, {"ide", "vscode"}, {"open", true}};

const std::vector<Door> DOOR_TYPES = {
    {"jobs", {"=type"}},
    {"chat", {"chat"}},
    {"verify-runner", {"chat"}},
    {"discover", {"discovery"}},
    {"intake", {"intake"}},
    {"breakdown", {"intake"}},
    {"hierarchy", {"intake"}},
    {"knowledge", {"knowledge"}},
    {"ingest", {"knowledge"}},
    {"ingest/confirm", {"knowledge"}},
    {"release/[^/]+/write", {"communicate"}},
    {"scope/[^/]+/check", {"scopecheck"}},
    {"card/[^/]+", {"implement", "scopecheck"}},
    {"card/[^/]+/sections", {"scopecheck"}},
    {"chat/[^/]+/answer", {"chat"}},
    {"jobs/[^/]+/answer", {std::begin(AGENT_TYPES), std::end(AGENT_TYPES)}},
};

namespace {

/// The patterns' only expression holds a "/" itself.
constexpr std::string_view ANY = "[^/]+", ANY_SEGMENT = "*";

bool matches(std::string_view pattern, std::string_view door) {
  const std::string segments = replace_all(pattern, ANY, ANY_SEGMENT);
  return std::ranges::equal(split(segments, "/"), split(door, "/"), [](auto wanted, auto segment) {
    return wanted == ANY_SEGMENT ? !segment.empty() : wanted == segment;
  });
}

std::string second_segment(std::string_view door) { return percent_decode(split(door, "/").at(1)); }

std::string_view card_field(std::string_view jtype) { return jtype == "implement" ? "card_key" : "key"; }

bool is_compared(std::string_view key) { return !contains(CLOUD_STAMPS, key) && !contains(NORMALIZED, key); }

std::string first_difference(const Map& asked, const Map& params) {
  // An empty key would read as no problem, and hide every difference behind it.
  const auto named = [](const std::string& key) { return key.empty() ? "params" : key; };
  for (const auto& [key, value] : asked) {
    if (is_compared(key) && !(params.has(key) && equal(params.get(key), value))) return named(key);
  }
  for (const auto& [key, value] : params) {
    if (is_compared(key) && !asked.has(key) && truthy(value) && !equal(value, DEFAULTS.get(key)))
      return named(key);
  }
  return "";
}

/// The JSON writers would turn such a text into one that can be written, and two texts into one message.
bool holds_bad_text(const Value& value) {
  return !valid_utf8(value.text()) || std::ranges::any_of(value.list(), holds_bad_text) ||
         std::ranges::any_of(value.map(), [](const Map::Entry& entry) {
           return !valid_utf8(entry.first) || holds_bad_text(entry.second);
         });
}

std::string seconds_text(const Value& ts) {
  if (ts.is_int()) return text_form(ts);
  if (ts.is_real() && std::isfinite(ts.real()))
    return text_form(whole_number(fixed(std::trunc(ts.real()), 0)));
  if (parse_int(ts.text())) return text_form(whole_number(trim(ts.text())));
  throw ValueError("the time of a request must be a whole number of seconds, not " + literal(ts));
}

}  // namespace

std::vector<std::string_view> door_types(std::string_view door, const Value& body) {
  const auto row = std::ranges::find_if(DOOR_TYPES, [&](const Door& d) { return matches(d.pattern, door); });
  if (row == DOOR_TYPES.end()) return {};
  if (row->types.front() != "=type") return row->types;
  for (const std::string_view type : AGENT_TYPES) {
    if (type == body.get("type").text()) return {type};
  }
  for (const std::string_view type : MACHINE_TYPES) {
    if (type == body.get("type").text()) return {type};
  }
  return {};
}

std::string bind_problem(std::string_view door, std::string_view jtype, const Value& params,
                         const Value& body) {
  if (is_card_door(door)) {
    const bool same = card_of_params(jtype, params) == upper(trim(second_segment(door)));
    return same ? "" : std::string(card_field(jtype));
  }
  if (door == "chat")
    return field_text(params.get("text")) == trimmed_text(body.get("message")) ? "" : "text";
  return door == "jobs" ? first_difference(body.get("params").map(), params.map()) : "";
}

bool is_card_door(std::string_view door) {
  return matches("card/[^/]+", door) || matches("card/[^/]+/sections", door) ||
         matches("scope/[^/]+/check", door);
}

std::string answered_job(std::string_view door) {
  return matches("jobs/[^/]+/answer", door) || matches("chat/[^/]+/answer", door) ? second_segment(door) : "";
}

std::string card_of_params(std::string_view jtype, const Value& params) {
  return upper(trimmed_text(params.get(card_field(jtype))));
}

std::string mandate_of(const Value& params) {
  return params.get("mandate").text() == "ground" ? "ground" : "";
}

std::string canon(const Value& value) { return json_canonical(value); }

std::string message(std::string_view hub_guid, std::string_view door, const Value& body, const Value& ts,
                    std::string_view nonce) {
  std::string bytes = join({std::string(DOMAIN_TAG), std::string(hub_guid), std::string(door),
                            sha256_hex(canon(body)), seconds_text(ts), std::string(nonce)},
                           "\n");
  if (!valid_utf8(bytes) || holds_bad_text(body)) {
    throw ValueError("a request that holds a text which is no UTF-8 cannot be signed");
  }
  return bytes;
}

}  // namespace tarnvel::door_rules
