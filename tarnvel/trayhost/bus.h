#pragma once

#include <functional>
#include <optional>
#include <string>

#include "tarnvel/base/value.h"

namespace tarnvel::trayhost {

/// A connection to D-Bus, for one thread at a time.
///
/// Its types as values: `b`, `i`, `u`, `s` and `o` as themselves, `ay` as a text of bytes, `a{s…}` as a map,
/// other arrays and structures as lists, a variant as `variant` makes it. In what is received, every
/// container is a list and a variant is its content.
class Bus {
 public:
  struct Body {
    std::string signature;
    List values;
  };
  struct Member {
    std::string path, interface_name, name;
  };
  /// A call or a signal that has come.
  struct Message {
    Member member;
    List arguments;

    /// Null when there are fewer.
    Value argument(std::size_t index) const { return index < arguments.size() ? arguments[index] : Value(); }
  };
  /// Gives the reply to a call; nothing for one that it does not know.
  using Handler = std::function<std::optional<Body>(const Message&)>;

  static Value variant(const std::string& signature, Value content) {
    return List{signature, std::move(content)};
  }

  virtual ~Bus() = default;
  /// What the bus calls this connection.
  virtual std::string name() const = 0;
  /// Asks for no reply.
  virtual void call(const std::string& destination, const Member& method, const Body& body) = 0;
  virtual void signal(const Member& member, const Body& body = {}) = 0;
  /// Hands over what has come, or comes first within that time. `OsError` once the bus is gone.
  virtual void serve(double seconds, const Handler& handler) = 0;
};

}  // namespace tarnvel::trayhost
