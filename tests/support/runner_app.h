#pragma once

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/trayhost/app.h"
#include "tests/support/agent.h"

namespace tarnvel::testing {

/// A port on which nothing listened a moment ago.
inline int free_port() { return HttpServer(0, {}).port(); }

/// A runner app in a folder of its own. Scripts play the engine and the desktop's programs: they write their
/// arguments to `ran`, and a runner process only waits for its end.
class RunnerApp : public ::testing::Test {
 protected:
  RunnerApp() {
    engine("");
    for (const char* name : {"msedge", "xdg-open"}) program(name, "");
    options.port = free_port();
    options.open_win = false;
    options.tray = [](trayhost::App& owner) { return std::make_unique<trayhost::TrayStub>(owner); };
  }

  ~RunnerApp() override {
    if (!app_) return;
    app_->stop_all.set();
    app_->stop_runner();
    EXPECT_TRUE(eventually([&] { return app_.use_count() == 1; }));
    app_.reset();
  }

  /// Made from `options` when first asked for.
  trayhost::App& app() {
    if (!app_) app_ = std::make_shared<trayhost::App>(options);
    return *app_;
  }
  trayhost::TrayStub& stub() { return dynamic_cast<trayhost::TrayStub&>(app().tray()); }

  fs::path program(const std::string& name, const std::string& script) {
    const std::string record = "echo " + name + " \"$@\" >>'" + script_path(folder / "ran") + "'\n";
    return write_program(folder / "bin" / name, "#!/bin/sh\n" + record + script + "\n");
  }
  void engine(const std::string& script) {
    options.program = program("engine", "if [ \"$4\" = start ]; then exec cat; fi\n" + script).string();
  }
  /// The calls since the last look, once there is one.
  std::string ran() {
    EXPECT_TRUE(eventually([&] { return folder.read("ran").ends_with('\n'); }));
    std::string calls(trim(folder.read("ran")));
    remove_file(folder / "ran");
    return calls;
  }

  /// The app's notes without their time.
  std::vector<std::string> notes() {
    std::vector<std::string> texts = app().notes();
    for (std::string& text : texts) text.erase(0, sizeof "2025-03-05 14:05:09");
    return texts;
  }
  bool noted(const std::string& text) {
    return eventually([&] { return contains(notes(), text); });
  }

  const Folder folder;
  const Env own_folder{"TARNVEL_REGISTRY_DIR", folder.path().string()};
  const Env path{"PATH", path_with(folder / "bin")};
  const Env no_service{"INVOCATION_ID", std::nullopt};
  const NoAgent no_agent;
  trayhost::AppOptions options;

 private:
  std::shared_ptr<trayhost::App> app_;
};

}  // namespace tarnvel::testing
