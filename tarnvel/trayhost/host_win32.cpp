#include <windows.h>
// It needs the one above.
#include <shellapi.h>

#include <algorithm>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/win32.h"
#include "tarnvel/trayhost/host.h"

namespace tarnvel::trayhost::host {

namespace {

template <typename Native>
Native native(Win32Api::Handle handle) {
  return reinterpret_cast<Native>(handle);
}

Win32Api::Handle portable(void* handle) { return reinterpret_cast<Win32Api::Handle>(handle); }

class SystemApi : public Win32Api {
 public:
  int last_error() override { return static_cast<int>(GetLastError()); }

  std::vector<Handle> enum_windows() override {
    std::vector<Handle> windows;
    EnumWindows(collect_window, reinterpret_cast<LPARAM>(&windows));
    return windows;
  }
  bool is_window_visible(Handle window) override { return IsWindowVisible(native<HWND>(window)); }
  std::string window_text(Handle window) override {
    std::wstring text(GetWindowTextLengthW(native<HWND>(window)) + 1, L'\0');
    text.resize(GetWindowTextW(native<HWND>(window), text.data(), static_cast<int>(text.size())));
    return narrow(text);
  }
  bool is_iconic(Handle window) override { return IsIconic(native<HWND>(window)); }
  void show_window(Handle window, int command) override { ShowWindow(native<HWND>(window), command); }
  void set_foreground_window(Handle window) override { SetForegroundWindow(native<HWND>(window)); }
  void post_message(Handle window, unsigned id) override { PostMessageW(native<HWND>(window), id, 0, 0); }

  void register_class(const std::string& name, Procedure procedure) override {
    procedure_ = std::move(procedure);
    const std::wstring class_name = wide(name);
    WNDCLASSW window_class = {};
    window_class.lpfnWndProc = call_procedure;
    window_class.hInstance = GetModuleHandleW(nullptr);
    window_class.lpszClassName = class_name.c_str();
    RegisterClassW(&window_class);
  }
  Handle create_window(const std::string& class_name, const std::string& title) override {
    return portable(CreateWindowExW(0, wide(class_name).c_str(), wide(title).c_str(), 0, 0, 0, 0, 0, nullptr,
                                    nullptr, GetModuleHandleW(nullptr), nullptr));
  }
  void destroy_window(Handle window) override { DestroyWindow(native<HWND>(window)); }
  std::intptr_t def_window_proc(const Message& message) override {
    return DefWindowProcW(native<HWND>(message.window), message.id, message.wparam, message.lparam);
  }
  bool dispatch_next_message() override {
    MSG message = {};
    if (GetMessageW(&message, nullptr, 0, 0) <= 0) return false;
    TranslateMessage(&message);
    DispatchMessageW(&message);
    return true;
  }
  void post_quit_message() override { PostQuitMessage(0); }

  Handle create_popup_menu() override { return portable(CreatePopupMenu()); }
  void append_menu(Handle menu, unsigned flags, unsigned id, const std::string& label) override {
    AppendMenuW(native<HMENU>(menu), flags, id, wide(label).c_str());
  }
  Point cursor_pos() override {
    POINT point = {};
    GetCursorPos(&point);
    return {point.x, point.y};
  }
  unsigned track_popup_menu(Handle menu, unsigned flags, Point at, Handle window) override {
    return TrackPopupMenu(native<HMENU>(menu), flags, at.x, at.y, 0, native<HWND>(window), nullptr);
  }
  void destroy_menu(Handle menu) override { DestroyMenu(native<HMENU>(menu)); }

  int system_metric(int index) override { return GetSystemMetrics(index); }
  Handle load_icon(const fs::path& file, int size) override {
    return portable(LoadImageW(nullptr, file.c_str(), IMAGE_ICON, size, size, LR_LOADFROMFILE));
  }
  Handle create_bitmap(int size, unsigned bits_per_pixel, std::string_view bits) override {
    return portable(CreateBitmap(size, size, 1, bits_per_pixel, bits.data()));
  }
  void delete_object(Handle bitmap) override { DeleteObject(native<HGDIOBJ>(bitmap)); }
  Handle create_icon(Handle mask, Handle color) override {
    ICONINFO info = {TRUE, 0, 0, native<HBITMAP>(mask), native<HBITMAP>(color)};
    return portable(CreateIconIndirect(&info));
  }
  void destroy_icon(Handle icon) override { DestroyIcon(native<HICON>(icon)); }
  void notify_icon(unsigned operation, const Notification& data) override {
    NOTIFYICONDATAW record = {};
    record.cbSize = sizeof record;
    record.hWnd = native<HWND>(data.window);
    record.uID = data.id;
    record.uFlags = data.flags;
    record.uCallbackMessage = data.callback_message;
    record.hIcon = native<HICON>(data.icon);
    std::copy_n(data.tip.begin(), std::min(data.tip.size(), std::size(record.szTip) - 1), record.szTip);
    Shell_NotifyIconW(operation, &record);
  }

 private:
  static BOOL CALLBACK collect_window(HWND window, LPARAM list) {
    reinterpret_cast<std::vector<Handle>*>(list)->push_back(portable(window));
    return TRUE;
  }
  static LRESULT CALLBACK call_procedure(HWND window, UINT id, WPARAM wparam, LPARAM lparam) {
    return procedure_({portable(window), id, wparam, lparam});
  }

  static inline Procedure procedure_;
};

/// While its handle is open, the id cannot become another process's.
class SystemProcess : public Process {
 public:
  explicit SystemProcess(std::int64_t pid)
      : handle_(OpenProcess(SYNCHRONIZE | PROCESS_TERMINATE, FALSE, static_cast<DWORD>(pid))) {}

  bool wait(double seconds) override {
    return WaitForSingleObject(handle_.get(), static_cast<DWORD>(seconds * 1000)) != WAIT_TIMEOUT;
  }
  void terminate() override { TerminateProcess(handle_.get(), 15); }

 private:
  Handle handle_;
};

}  // namespace

Win32Api* win32_api() {
  static SystemApi api;
  return &api;
}

std::unique_ptr<Bus> session_bus() { throw OsError("this system has no session bus"); }

std::unique_ptr<Process> open_process(std::int64_t pid) { return std::make_unique<SystemProcess>(pid); }

}  // namespace tarnvel::trayhost::host
