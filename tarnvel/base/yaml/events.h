#pragma once

#include <yaml.h>

#include <string_view>

#include "tarnvel/base/value.h"

/// What the parts of `yaml` share.
namespace tarnvel::yaml {

/// What libyaml reports of a text, piece by piece.
class Events {
 public:
  /// `text` must stay alive.
  explicit Events(std::string_view text);
  ~Events();
  Events(const Events&) = delete;
  Events& operator=(const Events&) = delete;

  /// The next event, valid until the following call; `ParseError` where the text is no YAML. Not to be
  /// called again after the event that ends the stream.
  const yaml_event_t& next();

 private:
  [[noreturn]] void fail() const;

  std::string_view text_;
  yaml_parser_t parser_;
  yaml_event_t event_{};
};

/// `<problem> (line L, column C)`, both counted from 0 in the mark.
[[noreturn]] void fail_at(std::string_view problem, const yaml_mark_t& mark);

inline std::string_view scalar_text(const yaml_event_t& event) {
  return {reinterpret_cast<const char*>(event.data.scalar.value), event.data.scalar.length};
}

/// The value of a scalar without quotes, by the types of YAML 1.1, with its spelling as source. What has
/// the form of a date but is no real day, and numbers of other bases beyond 64 bits, stay text.
Value plain_value(std::string_view s);

}  // namespace tarnvel::yaml
