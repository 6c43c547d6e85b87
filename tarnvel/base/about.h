#pragma once

#include <string>

/// The program's version, addresses and installation.
namespace tarnvel {

extern const char* const ENGINE_VERSION;
extern const char* const PLUGIN_HOMEPAGE;
extern const char* const PLUGIN_REPOSITORY;
extern const char* const TRIAL_URL;
extern const char* const INSTALL_COMMAND;
extern const char* const UPGRADE_COMMAND;
extern const char* const BUILD_BOARD_COMMAND;
extern const char* const BUILD_PLUGIN_COMMAND;

struct InterpreterInfo {
  std::string implementation;  // "dovrask"
  int major = 0, minor = 0;
  std::string platform;  // "linux-x86_64"
};
/// Of the running engine.
const InterpreterInfo& interpreter_info();
/// For tests.
void set_interpreter_info(InterpreterInfo info);

struct PackageInfo {
  std::string launcher;  // starts the engine without a console window, on Windows; else ""
  std::string version;
  std::string kind;  // "archive" (a folder of its own, which updates itself), "system" or "source"
};
/// How the running engine is installed.
const PackageInfo& package_info();
/// For tests.
void set_package_info(PackageInfo info);

}  // namespace tarnvel
