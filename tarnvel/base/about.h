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
/// Of the running engine; replaceable in tests.
const InterpreterInfo& interpreter_info();
void set_interpreter_info(InterpreterInfo info);

}  // namespace tarnvel
