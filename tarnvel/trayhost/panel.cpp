#include "tarnvel/trayhost/panel.h"

#include <algorithm>
#include <cmath>

#include "tarnvel/base/text.h"
#include "tarnvel/trayhost/app.h"

namespace tarnvel::trayhost {

namespace {

using Body = Bus::Body;
using Reply = std::optional<Body>;

constexpr char BUS[] = "org.freedesktop.DBus";
constexpr char PROPERTIES[] = "org.freedesktop.DBus.Properties";
constexpr char WATCHER[] = "org.kde.StatusNotifierWatcher";
constexpr char ITEM[] = "org.kde.StatusNotifierItem", ITEM_PATH[] = "/StatusNotifierItem";
constexpr char MENU[] = "com.canonical.dbusmenu", MENU_PATH[] = "/MenuBar";

/// How soon the loop notices a new look, and the end of the app.
constexpr double GLANCE = 0.25;
/// How often it looks for changes of the menu, in seconds.
constexpr double MENU_PAUSE = 2;
constexpr int ICON_SIZE = 64;

/// Alpha, red, green and blue of each pixel, row by row: a disc with a smooth edge.
std::string disc_pixels(Rgb color) {
  constexpr double CENTRE = (ICON_SIZE - 1) / 2.0, RADIUS = 28;
  std::string pixels;
  for (int y = 0; y < ICON_SIZE; ++y) {
    for (int x = 0; x < ICON_SIZE; ++x) {
      const double covered = std::clamp(RADIUS + 0.5 - std::hypot(x - CENTRE, y - CENTRE), 0.0, 1.0);
      const Rgb shown = covered > 0 ? color : Rgb();
      for (const int byte : {static_cast<int>(covered * 255), +shown.red, +shown.green, +shown.blue}) {
        pixels += static_cast<char>(byte);
      }
    }
  }
  return pixels;
}

Value text(const std::string& content) { return Bus::variant("s", content); }

Map item_properties(const Look& look) {
  // A panel that cannot show the named file takes the pixels.
  const fs::path file = icon_file(look.color, ".png");
  const Value pixmap = List{ICON_SIZE, ICON_SIZE, disc_pixels(rgb_of(look.color))};
  return {{"Category", text("ApplicationStatus")},
          {"Id", text("tarnvel-runner")},
          {"Title", text(look.tip)},
          {"Status", text("Active")},
          {"IconName", text(file.stem().string())},
          {"IconThemePath", text(file.parent_path().string())},
          {"IconPixmap", Bus::variant("a(iiay)", List(1, pixmap))},
          {"ToolTip", Bus::variant("(sa(iiay)ss)", List{"", List(), look.tip, ""})},
          {"ItemIsMenu", Bus::variant("b", true)},
          {"Menu", Bus::variant("o", MENU_PATH)}};
}

Map menu_properties() {
  return {{"Version", Bus::variant("u", 3)}, {"Status", text("normal")}, {"TextDirection", text("ltr")}};
}

Reply answer_for_properties(const Bus::Message& call, const Map& properties) {
  if (call.member.name == "GetAll") return Body{"a{sv}", {properties}};
  const Value* wanted = properties.find(call.argument(1).text());
  return call.member.name == "Get" && wanted ? Reply({"v", List(1, *wanted)}) : std::nullopt;
}

/// An entry keeps its id for good, for a panel may still show an older menu; 0 is the menu itself.
class Menu {
 public:
  explicit Menu(App& app) : app_(app) { show(app.menu_items()); }

  /// Grows with each change.
  int revision() const { return revision_; }

  /// False when nothing has changed.
  bool refresh() {
    try {
      return show(app_.menu_items());
    } catch (const std::exception&) {
      // Whoever refreshes the icon stumbles over the same file, and notes it.
      return false;
    }
  }

  Reply answer(const Bus::Message& call) {
    const std::string& method = call.member.name;
    const Value subject = call.argument(0);
    if (method == "GetLayout") {
      refresh();
      return Body{"u(ia{sv}av)", {revision_, layout(subject.integer(), call.argument(1).integer())}};
    }
    if (method == "GetGroupProperties") return Body{"a(ia{sv})", List(1, group(subject.list()))};
    if (method == "GetProperty") {
      const Value wanted = properties(subject.integer()).get(call.argument(1).text());
      return wanted.is_null() ? std::nullopt : Reply({"v", List(1, wanted)});
    }
    if (method == "AboutToShow") return Body{"b", {refresh()}};
    if (method == "AboutToShowGroup") return Body{"aiai", {refresh() ? List(1, 0) : List(), List()}};
    if (method == "Event") {
      on_event(call.arguments);
      return Body();
    }
    if (method == "EventGroup") {
      for (const Value& event : subject.list()) on_event(event.list());
      return Body{"ai", List(1, List())};
    }
    return std::nullopt;
  }

 private:
  bool show(const std::vector<MenuEntry>& entries) {
    std::vector<std::int64_t> ids;
    for (const MenuEntry& entry : entries) {
      // A separator stands there more than once.
      std::int64_t id = 1;
      while (id <= std::ssize(known_) &&
             (known_[static_cast<std::size_t>(id - 1)] != entry || contains(ids, id)))
        ++id;
      if (id > std::ssize(known_)) known_.push_back(entry);
      ids.push_back(id);
    }
    if (ids == shown_) return false;
    shown_ = std::move(ids);
    ++revision_;
    return true;
  }

  /// Null unless the menu has it now.
  const MenuEntry* entry(std::int64_t id) const {
    return contains(shown_, id) ? &known_[static_cast<std::size_t>(id - 1)] : nullptr;
  }

  Map properties(std::int64_t id) const {
    const MenuEntry* found = entry(id);
    if (!found) return {{"children-display", text("submenu")}};
    if (found->is_separator()) return {{"type", text("separator")}};
    // A single one would mark the key that chooses the entry.
    return {{"label", text(replace_all(found->label, "_", "__"))}};
  }

  List layout(std::int64_t id, std::int64_t depth) const {
    List children;
    if (id == 0 && depth != 0) {
      for (const std::int64_t child : shown_)
        children.push_back(Bus::variant("(ia{sv}av)", layout(child, 0)));
    }
    return {id, properties(id), std::move(children)};
  }

  /// No ids stand for all.
  List group(const List& ids) const {
    List found;
    const auto add = [&](std::int64_t id) {
      if (ids.empty() || contains(ids, Value(id))) found.push_back(List{id, properties(id)});
    };
    add(0);
    for (const std::int64_t id : shown_) add(id);
    return found;
  }

  void on_event(const List& event) {
    if (event.size() < 2 || event[1].text() != "clicked") return;
    // An account's entry says its position, which may be another's by now.
    refresh();
    if (const MenuEntry* chosen = entry(event[0].integer())) app_.command_in_background(chosen->command);
  }

  App& app_;
  std::vector<MenuEntry> known_;     // their ids count from 1
  std::vector<std::int64_t> shown_;  // ids
  int revision_ = 0;
};

void watch_for_panels(Bus& bus) {
  const std::string rule = "type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='";
  bus.call(BUS, {"/org/freedesktop/DBus", BUS, "AddMatch"}, {"s", {rule + WATCHER + "'"}});
}

bool tells_of_a_new_panel(const Bus::Message& message) {
  return message.member.name == "NameOwnerChanged" && truthy(message.argument(2));
}

void register_with_panel(Bus& bus) {
  bus.call(WATCHER, {"/StatusNotifierWatcher", WATCHER, "RegisterStatusNotifierItem"}, {"s", {bus.name()}});
}

}  // namespace

void TrayPystray::set(const Look& look) {
  const std::lock_guard lock(mutex_);
  change_ = look;
}

void TrayPystray::loop() {
  const std::unique_ptr<Bus> bus = std::move(bus_);
  take_change();
  Map item = item_properties(app_.look());
  Menu menu(app_);

  const Bus::Handler handler = [&](const Bus::Message& message) -> Reply {
    const auto& [path, interface_name, name] = message.member;
    if (interface_name == PROPERTIES)
      return answer_for_properties(message, path == MENU_PATH ? menu_properties() : item);
    if (interface_name == MENU) return menu.answer(message);
    if (interface_name == BUS && tells_of_a_new_panel(message)) register_with_panel(*bus);
    // Refusing a click on the icon itself makes panels open the menu.
    return std::nullopt;
  };
  watch_for_panels(*bus);
  register_with_panel(*bus);
  int told = menu.revision();
  double next_look = mono_now() + MENU_PAUSE;
  while (!app_.stop_all.is_set()) {
    if (const std::optional<Look> look = take_change()) {
      item = item_properties(*look);
      for (const char* news : {"NewIcon", "NewTitle", "NewToolTip"}) bus->signal({ITEM_PATH, ITEM, news});
    }
    if (mono_now() >= next_look) {
      menu.refresh();
      next_look = mono_now() + MENU_PAUSE;
    }
    if (std::exchange(told, menu.revision()) != menu.revision())
      bus->signal({MENU_PATH, MENU, "LayoutUpdated"}, {"ui", {menu.revision(), 0}});
    bus->serve(GLANCE, handler);
  }
}

std::optional<Look> TrayPystray::take_change() {
  const std::lock_guard lock(mutex_);
  return std::exchange(change_, std::nullopt);
}

}  // namespace tarnvel::trayhost
