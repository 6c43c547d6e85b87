/*
 * Holds what the build says about the engine and finds out how the running copy is installed. Both
 * descriptions are worked out at the first call that needs them and then kept in a slot, which the
 * setters overwrite.
 */
#include "tarnvel/base/about.h"

#include <cstdio>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/value.h"

namespace tarnvel {

// The build gives the values.
const char* const ENGINE_VERSION = TARNVEL_VERSION;
const char* const PLUGIN_HOMEPAGE = TARNVEL_HOMEPAGE;
const char* const PLUGIN_REPOSITORY = TARNVEL_PLUGIN_REPOSITORY;
const char* const TRIAL_URL = TARNVEL_TRIAL_URL;
const char* const INSTALL_COMMAND = TARNVEL_INSTALL_COMMAND;
const char* const UPGRADE_COMMAND = TARNVEL_UPGRADE_COMMAND;
const char* const BUILD_BOARD_COMMAND = "tools/build_board";
const char* const BUILD_PLUGIN_COMMAND = "tools/build_plugin";

namespace {

InterpreterInfo find_interpreter_info() {
  InterpreterInfo info;
  info.implementation = "dovrask";
  // Of "2.7.1" this takes 2 and 7; a number that cannot be read stays 0.
  std::sscanf(ENGINE_VERSION, "%d.%d", &info.major, &info.minor);
  info.platform = TARNVEL_PLATFORM;
  return info;
}

PackageInfo find_package_info() {
  const fs::path program = own_program();
  // Two levels up: for /opt/x/bin/engine this is /opt/x/release.json.
  const fs::path release = program.parent_path().parent_path() / "release.json";
  if (is_file(release)) {
    std::string version;
    try {
      version = field_text(json_parse(read_bytes(release)).get("version"));
    } catch (const Error&) {
      // A damaged file still tells the kind.
    }
    // The file's presence alone makes it an archive; without a readable version the built-in one
    // stands in.
    return {"", version.empty() ? ENGINE_VERSION : version, "archive"};
  }
  return {"", ENGINE_VERSION, below(program, "/usr") ? "system" : "source"};
}

InterpreterInfo& interpreter_slot() {
  // The accessors return references into this object, so a setter also changes what earlier
  // callers see. Nothing locks it.
  static InterpreterInfo info = find_interpreter_info();
  return info;
}

PackageInfo& package_slot() {
  static PackageInfo info = find_package_info();
  return info;
}

}  // namespace

const InterpreterInfo& interpreter_info() { return interpreter_slot(); }
void set_interpreter_info(InterpreterInfo info) { interpreter_slot() = std::move(info); }

const PackageInfo& package_info() { return package_slot(); }
void set_package_info(PackageInfo info) { package_slot() = std::move(info); }

}  // namespace tarnvel
