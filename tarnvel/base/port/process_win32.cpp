/*
 * Asks Win32 about this process, its user, its environment and its neighbours, with text going
 * through `narrow` and `wide` between the system's UTF-16 and the program's UTF-8.
 * `prepare_process` has to run before the standard streams are used, since it makes them binary
 * and puts the console buffers under `std::cin`, `std::cout` and `std::cerr` where there is a
 * console. `on_interrupt` leaves its handler in an atomic, from which `on_console_event` takes it
 * on a thread of the system's.
 */
#include "tarnvel/base/win32.h"
// These need <windows.h> before them.
#include <fcntl.h>
#include <io.h>
#include <lmcons.h>
#include <sddl.h>
#include <shellapi.h>
#include <tlhelp32.h>
#include <userenv.h>

#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <iostream>

#include "tarnvel/base/port/file.h"
#include "tarnvel/base/port/process.h"

namespace tarnvel {

namespace {

Handle token_of(HANDLE process) {
  HANDLE token = nullptr;
  OpenProcessToken(process, TOKEN_QUERY, &token);
  return Handle(token);
}

}  // namespace

// The user's SID as text, such as S-1-5-18 for the system's account, and not a name; empty when
// the token cannot be had.
std::string user_of(HANDLE process) {
  // The SID lies behind the struct that points to it, so the buffer has room for both and the
  // struct's alignment.
  alignas(TOKEN_USER) std::array<char, sizeof(TOKEN_USER) + SECURITY_MAX_SID_SIZE> user;
  DWORD size = 0;
  wchar_t* text = nullptr;
  if (!GetTokenInformation(token_of(process).get(), TokenUser, user.data(), user.size(), &size) ||
      !ConvertSidToStringSidW(reinterpret_cast<TOKEN_USER*>(user.data())->User.Sid, &text)) {
    return "";
  }
  std::string id = narrow(text);
  LocalFree(text);
  return id;
}

}  // namespace tarnvel

namespace tarnvel::port {

namespace {

// Only a console has a mode, so this is false for a file, a pipe and NUL.
bool is_console(DWORD stream) {
  DWORD mode = 0;
  return GetConsoleMode(GetStdHandle(stream), &mode);
}

/// A console takes bytes by its code page, which is not ours to change; UTF-16 it takes as it is.
class ConsoleOutput : public std::streambuf {
 public:
  explicit ConsoleOutput(DWORD stream) : console_(GetStdHandle(stream)) {}

 private:
  // There is no put area, so single characters come here and nothing waits for a flush.
  int_type overflow(int_type c) override {
    if (traits_type::eq_int_type(c, traits_type::eof())) return traits_type::not_eof(c);
    const char byte = traits_type::to_char_type(c);
    return xsputn(&byte, 1) == 1 ? c : traits_type::eof();
  }

  // Each call is converted by itself: the bytes of one character have to come together.
  std::streamsize xsputn(const char* bytes, std::streamsize count) override {
    const std::wstring text = wide({bytes, static_cast<std::size_t>(count)});
    DWORD written = 0;
    // `written` counts UTF-16 units and the stream expects bytes: "é" is one unit but two bytes,
    // and returning 1 would look like a failed write.
    return WriteConsoleW(console_, text.data(), static_cast<DWORD>(text.size()), &written, nullptr) ? count
                                                                                                    : 0;
  }

  const HANDLE console_;
};

/// The same for what is typed. Lines end in LF, and Ctrl-Z ends the input.
class ConsoleInput : public std::streambuf {
  int_type underflow() override {
    std::array<wchar_t, 4096> typed;
    DWORD count = 0;
    // Typed "ab" arrives as "ab\r\n" and becomes "ab\n". A piece that held only the CR leaves
    // nothing, and then the next one is read, as the stream needs at least one character.
    do {
      // Ctrl-Z counts only at the start of what was read; further on it is passed along as a
      // character.
      if (!ReadConsoleW(GetStdHandle(STD_INPUT_HANDLE), typed.data(), typed.size(), &count, nullptr) ||
          count == 0 || typed[0] == L'\x1A') {
        return traits_type::eof();
      }
      line_ = narrow({typed.data(), count});
      std::erase(line_, '\r');
    } while (line_.empty());
    setg(line_.data(), line_.data(), line_.data() + line_.size());
    return traits_type::to_int_type(line_[0]);
  }

  // The stream reads straight from this, so it may change only in `underflow`, when all of it is
  // used up.
  std::string line_;
};

std::atomic<void (*)()> interrupt_handler;

// Runs beside the program's threads, not in place of one. FALSE passes the event on to the next
// handler, TRUE ends it here.
BOOL WINAPI on_console_event(DWORD event) {
  if (event != CTRL_C_EVENT && event != CTRL_BREAK_EVENT && event != CTRL_CLOSE_EVENT) return FALSE;
  interrupt_handler.load()();
  // When the window is closed, the system ends us on return, or else after some seconds.
  if (event == CTRL_CLOSE_EVENT) Sleep(INFINITE);
  return TRUE;
}

}  // namespace

// The words come from the system's UTF-16 command line, because `argv` has them in the code page.
// Word 0 is the program.
std::vector<std::string> arguments(int, char**) {
  int count = 0;
  wchar_t** const words = CommandLineToArgvW(GetCommandLineW(), &count);
  std::vector<std::string> out;
  for (int i = 1; i < count; ++i) out.push_back(narrow(words[i]));
  LocalFree(words);
  return out;
}

std::optional<std::string> variable(const std::string& name) {
  const std::wstring key = wide(name);
  // Without a buffer the call returns the size including the final null: 1 for an empty variable,
  // 0 for one that does not exist.
  if (GetEnvironmentVariableW(key.c_str(), nullptr, 0) == 0) return std::nullopt;
  return narrow(
      text_from([&](wchar_t* text, DWORD size) { return GetEnvironmentVariableW(key.c_str(), text, size); }));
}

void set_variable(const std::string& name, const std::optional<std::string>& value) {
  const std::wstring key = wide(name), text = wide(value.value_or(""));
  // The C library keeps a copy of its own, in which no value is empty.
  _wputenv((key + L'=' + text).c_str());
  // This has to come second: "NAME=" makes `_wputenv` remove the variable from the system's
  // environment too, and an empty value would be lost.
  SetEnvironmentVariableW(key.c_str(), value ? text.c_str() : nullptr);
}

std::map<std::string, std::string> variables() {
  std::map<std::string, std::string> out;
  wchar_t* const block = GetEnvironmentStringsW();
  // The block is a row of null-terminated entries, and an empty one ends it.
  for (const wchar_t* entry = block; *entry; entry += wcslen(entry) + 1) {
    const std::wstring_view text = entry;
    const std::size_t equals = text.find(L'=');
    // Entries without a name hold the current folder of each drive.
    if (equals == 0 || equals == text.npos) continue;
    // A copy, since `CharUpperW` changes the text in place: "Path" becomes "PATH".
    std::wstring name(text.substr(0, equals));
    out.emplace(narrow(CharUpperW(name.data())), narrow(text.substr(equals + 1)));
  }
  FreeEnvironmentStringsW(block);
  return out;
}

std::int64_t own_pid() { return GetCurrentProcessId(); }

// Searches a snapshot of all processes for our own row; 0 when there is none. The parent may have
// ended since, and its number may belong to another process.
std::int64_t parent_pid() {
  const Handle snapshot(CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0));
  PROCESSENTRY32W entry = {};
  // Without the size `Process32FirstW` fails.
  entry.dwSize = sizeof entry;
  for (BOOL more = Process32FirstW(snapshot.get(), &entry); more;
       more = Process32NextW(snapshot.get(), &entry)) {
    if (entry.th32ProcessID == GetCurrentProcessId()) return entry.th32ParentProcessID;
  }
  return 0;
}

std::filesystem::path own_program() {
  return real_path(
             text_from([](wchar_t* text, DWORD size) { return GetModuleFileNameW(nullptr, text, size); }))
      .value;
}

std::string user_name() {
  // `UNLEN` does not count the final null.
  std::array<wchar_t, UNLEN + 1> name;
  DWORD size = name.size();
  return GetUserNameW(name.data(), &size) ? narrow(name.data()) : "";
}

std::filesystem::path user_home() {
  std::array<wchar_t, MAX_PATH> folder;
  DWORD size = folder.size();
  return GetUserProfileDirectoryW(token_of(GetCurrentProcess()).get(), folder.data(), &size) ? folder.data()
                                                                                             : L"";
}

std::tm local_time(std::time_t time) {
  std::tm local{};
  localtime_s(&local, &time);
  return local;
}

// A process can still be opened after its end while somebody holds a handle to it. Its object is
// signalled by then, so only a wait of no length that times out means that it runs.
bool is_alive(int pid) {
  const Handle process(OpenProcess(SYNCHRONIZE, FALSE, static_cast<DWORD>(pid)));
  return process ? WaitForSingleObject(process.get(), 0) == WAIT_TIMEOUT
                 : GetLastError() == ERROR_ACCESS_DENIED;
}

std::optional<double> start_time(int pid) {
  // This limited right is granted for many processes that refuse the full one.
  const Handle process(OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, static_cast<DWORD>(pid)));
  FILETIME started, ended, kernel, user;
  if (!process || !GetProcessTimes(process.get(), &started, &ended, &kernel, &user)) return std::nullopt;
  return std::chrono::duration<double>(since_1970(started)).count();
}

void prepare_process() {
  for (FILE* stream : {stdin, stdout, stderr}) {
    // A program without a console starts without them.
    if (_fileno(stream) < 0 || _get_osfhandle(_fileno(stream)) < 0) {
      std::freopen("NUL", stream == stdin ? "r" : "w", stream);
    }
    // In text mode LF would go out as CR LF, and Ctrl-Z would end a file. It comes after
    // `freopen`, which opens in text mode.
    _setmode(_fileno(stream), _O_BINARY);
  }
  // Never destroyed, as the streams are not.
  if (is_console(STD_INPUT_HANDLE)) std::cin.rdbuf(new ConsoleInput);
  if (is_console(STD_OUTPUT_HANDLE)) std::cout.rdbuf(new ConsoleOutput(STD_OUTPUT_HANDLE));
  if (is_console(STD_ERROR_HANDLE)) std::cerr.rdbuf(new ConsoleOutput(STD_ERROR_HANDLE));
  // A drive without a disk is an error, and no question in a window.
  SetErrorMode(SEM_FAILCRITICALERRORS);
}

bool is_terminal(Stream stream) {
  return is_console(stream == Stream::INPUT    ? STD_INPUT_HANDLE
                    : stream == Stream::OUTPUT ? STD_OUTPUT_HANDLE
                                               : STD_ERROR_HANDLE);
}

HiddenTyping::HiddenTyping() {
  DWORD mode = 0;
  const HANDLE input = GetStdHandle(STD_INPUT_HANDLE);
  if (!GetConsoleMode(input, &mode)) return;
  // Set only for a console, so the destructor leaves anything else alone.
  mode_ = mode;
  SetConsoleMode(input, mode & ~static_cast<DWORD>(ENABLE_ECHO_INPUT));
}

HiddenTyping::~HiddenTyping() {
  if (mode_) SetConsoleMode(GetStdHandle(STD_INPUT_HANDLE), static_cast<DWORD>(*mode_));
}

void exit_now(int code) {
  // ExitProcess would run the libraries' clean-up, which may wait for locks of the threads it has just ended.
  TerminateProcess(GetCurrentProcess(), static_cast<UINT>(code));
  // Reached only if the call above fails; it also keeps the promise not to return.
  std::_Exit(code);
}

void on_interrupt(void (*handler)()) {
  // The old handler is null only the first time, so the system is told once and later calls just
  // swap the handler. It is stored before that, so no event finds it missing.
  if (!interrupt_handler.exchange(handler)) SetConsoleCtrlHandler(on_console_event, TRUE);
}

void name_thread(const std::string& name) {
  // Not in every version of Windows 10.
  using Describe = HRESULT(WINAPI*)(HANDLE, const wchar_t*);
  // Looked up once, by name: linked directly, a missing function would keep the program from
  // starting. Where it is missing, threads stay unnamed.
  static const auto describe = reinterpret_cast<Describe>(
      reinterpret_cast<void (*)()>(GetProcAddress(GetModuleHandleW(L"kernel32"), "SetThreadDescription")));
  if (describe) describe(GetCurrentThread(), wide(name).c_str());
}

}  // namespace tarnvel::port
