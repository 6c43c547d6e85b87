/*
 * Runs the runtime lookup against the real registry functions, with both hives redirected to
 * scratch keys so that what is installed here cannot sway the result. The scratch keys lie under
 * the user's own hive and are deleted with their guards, and the lookup reads them through the
 * ordinary predefined handles.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/process.h"
#include "tarnvel/base/win32.h"
#include "tarnvel/win_shell.h"

namespace tarnvel::win_shell {
namespace {

/// While it lives, this process sees an empty key of its own in the place of the hive.
class ScratchHive {
 public:
  ScratchHive(HKEY hive, const std::string& name)
      : hive_(hive), name_(wide("Software\\tarnvel-test-" + std::to_string(own_pid()) + name)) {
    // This handle stays outside the redirection, so a key can still be made and deleted while
    // HKEY_CURRENT_USER points elsewhere.
    RegOpenCurrentUser(KEY_ALL_ACCESS, &user_);
    RegCreateKeyW(user_, name_.c_str(), &key_);
    EXPECT_EQ(RegOverridePredefKey(hive_, key_), ERROR_SUCCESS);
  }
  ~ScratchHive() {
    // Null gives the hive back before the key it pointed to is deleted.
    RegOverridePredefKey(hive_, nullptr);
    RegDeleteTreeW(user_, name_.c_str());
    RegCloseKey(key_);
  }

  void set(const std::string& key, const wchar_t* name, DWORD number) const {
    RegSetKeyValueW(key_, wide(key).c_str(), name, REG_DWORD, &number, sizeof number);
  }
  void set(const std::string& key, const wchar_t* name, const std::wstring& text) const {
    // The size is in bytes and includes the closing zero: "120.0.1" has 7 characters, so 2 * 8 =
    // 16.
    RegSetKeyValueW(key_, wide(key).c_str(), name, REG_SZ, text.c_str(),
                    2 * static_cast<DWORD>(text.size() + 1));
  }

 private:
  HKEY hive_, user_ = nullptr, key_ = nullptr;
  std::wstring name_;
};

TEST(RealRegistry, TellsOfTheRuntime) {
  const std::string framework = R"(SOFTWARE\Microsoft\NET Framework Setup\NDP\v4\Full)";
  const std::string client = R"(Microsoft\EdgeUpdate\Clients\{F3017226-FE2A-4295-8BDF-00C3A9A7E4C5})";
  const ScratchHive machine(HKEY_LOCAL_MACHINE, "-machine"), user(HKEY_CURRENT_USER, "-user");
  EXPECT_EQ(webview2_runtime(), "");

  machine.set(R"(SOFTWARE\WOW6432Node\)" + client, L"pv", L"120.0.1");
  machine.set(framework, L"Release", 394801);
  EXPECT_EQ(webview2_runtime(), "") << "the framework is too old";
  machine.set(framework, L"Release", 528040);
  EXPECT_EQ(webview2_runtime(), "120.0.1");
  // The user's hive is asked first, so its version wins over the machine's.
  user.set(R"(SOFTWARE\)" + client, L"pv", L"121.0.2");
  EXPECT_EQ(webview2_runtime(), "121.0.2");
}

}  // namespace
}  // namespace tarnvel::win_shell
