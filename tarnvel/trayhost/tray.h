#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"

/// The icon by which the app shows on a desktop; the back-ends that need none; the choice among them.
namespace tarnvel::trayhost {

class App;

/// Of every status window, which is found by it.
inline constexpr char WINDOW_TITLE[] = "Dovrask runner";

struct Rgb {
  std::uint8_t red = 0, green = 0, blue = 0;

  bool operator==(const Rgb&) const = default;
};
/// Of "green", "amber", "blue" and "grey"; other names are grey.
Rgb rgb_of(std::string_view color);

fs::path ui_dir();
fs::path icon_dir();
/// The picture that the installation has for a colour, of the kind ".png" or ".ico"; "" when it has none, and
/// the tray draws a disc.
fs::path icon_file(std::string_view color, std::string_view kind);

/// What an icon shows.
struct Look {
  std::string color = "grey";
  std::string tip = "Dovrask runner — starting";

  bool operator==(const Look&) const = default;
};

struct MenuEntry {
  std::string command, label;  // both "-" in a separator

  bool is_separator() const { return command == "-"; }
  bool operator==(const MenuEntry&) const = default;
};

class Tray {
 public:
  virtual ~Tray() = default;
  virtual std::string_view kind() const = 0;

  /// From any thread, at any time.
  virtual void set(const Look& look) = 0;
  /// Once, on the main thread, until the app's `stop_all` is set and `quit` called.
  virtual void loop() = 0;
  /// From any other thread.
  virtual void quit() {}
  /// Takes the icon away; on the main thread, after `loop`.
  virtual void close() {}

  /// From any thread: brings the window with that title to the front, and says whether there is one.
  virtual bool focus_window(const std::string& title);
  /// From any thread: asks the windows with that title to close, and counts them.
  virtual int close_windows(const std::string& title);

  /// Whether the back-end has a window of its own for the status page.
  virtual bool has_window() const { return false; }
  /// From any thread: shows the page there, else in a browser. The word that tells how.
  virtual std::string open_window(const std::string& url);
};

/// Shows nothing and records what a real one would be asked.
class TrayStub : public Tray {
 public:
  using Call = std::vector<std::string>;

  explicit TrayStub(App& app);
  std::string_view kind() const override { return "stub"; }
  void set(const Look& look) override;
  void loop() override;
  void close() override;
  bool focus_window(const std::string& title) override;
  int close_windows(const std::string& title) override;

  /// The app's menu as it would open now; it is recorded too.
  std::vector<MenuEntry> menu();
  std::vector<Call> calls() const;
  std::vector<std::vector<MenuEntry>> menus() const;

 private:
  void record(Call call);

  App& app_;
  mutable std::mutex mutex_;
  std::vector<Call> calls_;
  std::vector<std::vector<MenuEntry>> menus_;
};

/// For a desktop without a tray: says so, once, on standard output.
class TrayNone : public Tray {
 public:
  explicit TrayNone(App& app);
  std::string_view kind() const override { return "none"; }
  void set(const Look&) override {}
  void loop() override;

 private:
  App& app_;
};

/// Builds a back-end for an app that has no status server yet.
using TrayMaker = std::function<std::unique_ptr<Tray>(App&)>;

/// The back-ends that a system offers; one that throws, or is empty, is passed over.
struct TrayMakers {
  TrayMaker win32, cocoa, pystray;
};
/// The first that can be built, else a `TrayNone`. With `TARNVEL_TRAY_STUB` set, a `TrayStub`.
std::unique_ptr<Tray> make_tray(App& app, const TrayMakers& makers);
/// The same with those of this system.
std::unique_ptr<Tray> make_tray(App& app);
/// The macOS back-end stands above this module; the program hands it over at its start.
void set_cocoa_maker(TrayMaker maker);

}  // namespace tarnvel::trayhost
