/*
 * Speaks D-Bus through libdbus, which is loaded at run time; on macOS asking for the bus just
 * throws. Going out, `append` and its helpers walk a signature and the values side by side and
 * write them into a message. Coming in, `read_value` and `read_all` turn the arguments into values
 * without needing a signature. `SessionBus` connects and registers in its constructor, then sends
 * at once, and receives and answers only inside `serve`, which therefore has to be called again
 * and again.
 */
#include "tarnvel/base/errors.h"
#include "tarnvel/trayhost/host.h"

#ifdef __APPLE__

std::unique_ptr<tarnvel::trayhost::Bus> tarnvel::trayhost::host::session_bus() {
  throw OsError("this system has no session bus");
}

#else

#include <dbus/dbus.h>
#include <dlfcn.h>

#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

/// A function of libdbus. The library is loaded when the first is needed: linked, it would slow every
/// command.
#define DBUS(function) (reinterpret_cast<decltype(&dbus_##function)>(symbol("dbus_" #function)))

namespace tarnvel::trayhost::host {

namespace {

void* symbol(const char* name) {
  // Loaded once, at the first call from whichever thread. A failed load is remembered too, so each
  // later call throws as well.
  static void* const library = dlopen("libdbus-1.so.3", RTLD_NOW | RTLD_LOCAL);
  void* found = library ? dlsym(library, name) : nullptr;
  if (!found) throw OsError("libdbus is not installed");
  return found;
}

struct Release {
  void operator()(DBusMessage* message) const { DBUS(message_unref)(message); }
  void operator()(DBusConnection* connection) const {
    // A private connection has to be closed before its last reference goes; libdbus forbids this
    // for shared ones.
    DBUS(connection_close)(connection);
    DBUS(connection_unref)(connection);
  }
};
using MessagePtr = std::unique_ptr<DBusMessage, Release>;

/// Cuts the first whole type off a signature.
std::string_view take_type(std::string_view& signature) {
  std::size_t length = 0;
  for (int depth = 0; length < signature.size();) {
    const char c = signature[length++];
    depth += (c == '(' || c == '{') - (c == ')' || c == '}');
    // An a is no whole type without what follows it, and inside brackets nothing ends before the
    // last one closes. From "a{sv}u" this takes "a{sv}" and leaves "u".
    if (depth == 0 && c != 'a') break;
  }
  const std::string_view type = signature.substr(0, length);
  signature.remove_prefix(length);
  return type;
}

void append(DBusMessageIter& out, std::string_view type, const Value& value);

void append_all(DBusMessageIter& out, std::string_view signature, const List& values) {
  // Each value uses up one type, so there must not be more values than types. For a structure the
  // signature still ends in its bracket, as in "is)", which two values never reach.
  for (const Value& value : values) append(out, take_type(signature), value);
}

// `content` is the signature of what an array or a variant holds; for structures and map entries
// libdbus wants null. Nothing may be added to `out` until the inner part is closed.
void append_container(DBusMessageIter& out, int kind, const char* content,
                      const std::function<void(DBusMessageIter&)>& fill) {
  DBusMessageIter inner;
  DBUS(message_iter_open_container)(&out, kind, content, &inner);
  fill(inner);
  DBUS(message_iter_close_container)(&out, &inner);
}

void append_items(DBusMessageIter& out, std::string_view type, const Value& items) {
  // Bytes go as one block. The library wants the address of the pointer to them, not the pointer.
  if (type == "y") {
    const char* bytes = items.text().data();
    DBUS(message_iter_append_fixed_array)
    (&out, DBUS_TYPE_BYTE, &bytes, static_cast<int>(items.text().size()));
  }
  // Here `type` is that of an entry, such as "{sv}", so key and item are handed on as a list of
  // two.
  for (const auto& [key, item] : items.map()) append(out, type, List{key, item});
  for (const Value& item : items.list()) append(out, type, item);
}

void append(DBusMessageIter& out, std::string_view type, const Value& value) {
  // The type without its first letter: for "a{sv}" that is "{sv}", the type of the items. It is
  // copied because the library needs a text that ends in a zero.
  const std::string rest(type.substr(1));
  switch (type[0]) {
    case 'a':
      return append_container(out, DBUS_TYPE_ARRAY, rest.c_str(),
                              [&](auto& inner) { append_items(inner, rest, value); });
    case '(':
    case '{':
      return append_container(out, type[0] == '(' ? DBUS_TYPE_STRUCT : DBUS_TYPE_DICT_ENTRY, nullptr,
                              [&](auto& inner) { append_all(inner, rest, value.list()); });
    case 'v': {
      // A variant carries its own signature, as the first of the two items that `Bus::variant`
      // puts together.
      const std::string& content = value.list().at(0).text();
      return append_container(out, DBUS_TYPE_VARIANT, content.c_str(),
                              [&](auto& inner) { append(inner, content, value.list().at(1)); });
    }
    case 's':
    case 'o': {
      // The library ends the process for a text that is no UTF-8.
      const std::string text = decode_lossy(value.text());
      const char* start = text.c_str();
      DBUS(message_iter_append_basic)(&out, type[0], &start);
      return;
    }
    default: {
      // `b`, `i` and `u` are all four bytes wide, so one variable serves them. A negative number
      // keeps its bits: -1 is stored as 0xFFFFFFFF, which a reader of `i` takes for -1 again.
      const auto number = static_cast<dbus_uint32_t>(to_int(value));
      DBUS(message_iter_append_basic)(&out, type[0], &number);
    }
  }
}

List read_all(DBusMessageIter& in);

Value read_value(DBusMessageIter& in, int type) {
  if (DBUS(type_is_container)(type)) {
    DBusMessageIter inner;
    DBUS(message_iter_recurse)(&in, &inner);
    List items = read_all(inner);
    // A variant holds exactly one value, which takes its place. A map arrives as a list of lists
    // of two.
    return type == DBUS_TYPE_VARIANT ? items.at(0) : Value(std::move(items));
  }
  // Types that are not read give null instead of being skipped, so the arguments after them keep
  // their index.
  if (!contains(std::string_view("biuso"), type)) return {};
  DBusBasicValue basic = {};
  DBUS(message_iter_get_basic)(&in, &basic);
  if (type == 's' || type == 'o') return std::string(basic.str);
  if (type == 'b') return basic.bool_val != 0;
  return type == 'i' ? Value(basic.i32) : Value(basic.u32);
}

List read_all(DBusMessageIter& in) {
  List values;
  // The type is 0 at the end of a message or container, which ends the loop.
  while (const int type = DBUS(message_iter_get_arg_type)(&in)) {
    values.push_back(read_value(in, type));
    DBUS(message_iter_next)(&in);
  }
  return values;
}

Bus::Message read_message(DBusMessage* raw) {
  // A header field may be absent, such as the interface of a call; the library then gives null,
  // from which no string may be made.
  const auto text = [](const char* start) { return std::string(start ? start : ""); };
  DBusMessageIter in;
  // Without arguments this reports false, but the iterator is then at its end, and `read_all`
  // gives an empty list.
  DBUS(message_iter_init)(raw, &in);
  return {{text(DBUS(message_get_path)(raw)), text(DBUS(message_get_interface)(raw)),
           text(DBUS(message_get_member)(raw))},
          read_all(in)};
}

/// Left to itself, the library would start a bus that no panel is on.
std::string session_address() {
  if (std::string named = env("DBUS_SESSION_BUS_ADDRESS"); !named.empty()) return named;
  const std::string folder = env("XDG_RUNTIME_DIR");
  if (folder.empty()) throw OsError("there is no session bus");
  // A bare ~ has to be escaped as well in a D-Bus address. The folder /run/user/1000 gives
  // unix:path=/run/user/1000/bus.
  return "unix:path=" + replace_all(percent_encode(folder + "/bus"), "~", "%7E");
}

class SessionBus : public Bus {
 public:
  SessionBus() {
    const std::string address = session_address();
    connection_.reset(DBUS(connection_open_private)(address.c_str(), nullptr));
    // Until it is registered, a connection has no name and the bus passes none of its messages on.
    // If this fails, the member already owns the connection, so the throw closes it.
    if (!connection_ || !DBUS(bus_register)(connection_.get(), nullptr)) {
      throw OsError("cannot connect to the session bus: " + address);
    }
  }

  std::string name() const override { return DBUS(bus_get_unique_name)(connection_.get()); }

  void call(const std::string& destination, const Member& method, const Body& body) override {
    const MessagePtr message(DBUS(message_new_method_call)(
        destination.c_str(), method.path.c_str(), method.interface_name.c_str(), method.name.c_str()));
    DBUS(message_set_no_reply)(message.get(), true);
    send(message, body);
  }

  void signal(const Member& member, const Body& body) override {
    send(MessagePtr(DBUS(message_new_signal)(member.path.c_str(), member.interface_name.c_str(),
                                             member.name.c_str())),
         body);
  }

  void serve(double seconds, const Handler& handler) override {
    // Messages already read from the socket would not wake the wait below, and would lie there for
    // up to `seconds`.
    const bool waiting =
        DBUS(connection_get_dispatch_status)(connection_.get()) == DBUS_DISPATCH_DATA_REMAINS;
    DBUS(connection_read_write)(connection_.get(), waiting ? 0 : static_cast<int>(seconds * 1000));
    while (const MessagePtr message{DBUS(connection_pop_message)(connection_.get())}) {
      // Replies and errors match neither line and are dropped, which fits calls that ask for no
      // reply.
      const int type = DBUS(message_get_type)(message.get());
      if (type == DBUS_MESSAGE_TYPE_SIGNAL) handler(read_message(message.get()));
      if (type == DBUS_MESSAGE_TYPE_METHOD_CALL) reply(message.get(), handler(read_message(message.get())));
    }
    // Checked last, so that what came before the connection broke is still handled.
    if (!DBUS(connection_get_is_connected)(connection_.get())) throw OsError("the session bus is gone");
  }

 private:
  void send(const MessagePtr& message, const Body& body) {
    DBusMessageIter out;
    DBUS(message_iter_init_append)(message.get(), &out);
    append_all(out, body.signature, body.values);
    // Only puts the message in the queue; what cannot be written at once goes out during a later
    // `serve`. The library keeps its own reference, so ours may go.
    DBUS(connection_send)(connection_.get(), message.get(), nullptr);
  }

  void reply(DBusMessage* call, const std::optional<Body>& body) {
    // The handler has run by now; only the answer is left out when the caller wants none.
    if (DBUS(message_get_no_reply)(call)) return;
    // No body means that the handler does not know the call, and the caller gets an error at once
    // instead of waiting for its time limit.
    send(MessagePtr(body ? DBUS(message_new_method_return)(call)
                         : DBUS(message_new_error)(call, DBUS_ERROR_UNKNOWN_METHOD, "not offered here")),
         body.value_or(Body()));
  }

  std::unique_ptr<DBusConnection, Release> connection_;
};

}  // namespace

std::unique_ptr<Bus> session_bus() { return std::make_unique<SessionBus>(); }

}  // namespace tarnvel::trayhost::host

#endif
