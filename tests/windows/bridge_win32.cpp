// Lets tests under Wine run the machine's own programs, which Wine starts without handing on their streams or
// their status. Under the name NAME.exe it runs the script NAME beside it, else Linux's program NAME.
//
// A program under Wine is a Linux process, and so it can call that kernel itself.
//
// Tests start thousands of them, and Wine takes three times as long for a program that needs a library such
// as SHELL32 or USER32. So what it uses of the base must not bring one.

#include <fcntl.h>
#include <io.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <iostream>
#include <sstream>
#include <thread>

#include "tarnvel/base/text.h"
#include "tarnvel/base/win32.h"

namespace tarnvel {
namespace {

using Words = std::vector<std::string>;

enum class Linux : std::int64_t {
  READ = 0,
  WRITE = 1,
  CLOSE = 3,
  POLL = 7,
  PIPE = 22,
  DUP2 = 33,
  FORK = 57,
  EXECVE = 59,
  WAIT4 = 61,
  SETSID = 112,
  EXIT = 231,
};

/// An error comes as a negative number.
template <typename A = int, typename B = int, typename C = int>
int call(Linux number, A a = {}, B b = {}, C c = {}) {
  const auto word = [](auto value) {
    if constexpr (std::is_pointer_v<decltype(value)>) {
      return reinterpret_cast<std::int64_t>(value);
    } else {
      return static_cast<std::int64_t>(value);
    }
  };
  constexpr std::int64_t INTERRUPTED = -4;
  std::int64_t result = INTERRUPTED;
  while (result == INTERRUPTED) {
    asm volatile("xor %%r10d, %%r10d; syscall"
                 : "=a"(result)
                 : "a"(word(number)), "D"(word(a)), "S"(word(b)), "d"(word(c))
                 : "rcx", "r10", "r11", "cc", "memory");
  }
  return static_cast<int>(result);
}

struct Pipe {
  Pipe() { call(Linux::PIPE, this); }
  int read_end = -1, write_end = -1;
};

/// Wine's drive Z: is the machine's root. A path may be a whole word, or an option's value.
std::string for_linux(std::string word) {
  const std::size_t start = word.starts_with('-') ? word.find('=') + 1 : 0;
  const std::string drive = word.substr(start, 3);
  if (std::ranges::count(std::array{"z:\\", "Z:\\", "z:/", "Z:/"}, drive) == 0) return word;
  return word.substr(0, start) + replace_all(word.substr(start + 2), "\\", "/");
}

std::string path_for_linux(std::string_view folders) {
  std::string out;
  for (const std::string_view folder : split(folders, ";")) {
    if (const std::string own = for_linux(std::string(folder)); own.starts_with('/')) out += own + ":";
  }
  return out + "/usr/local/bin:/usr/bin:/bin";
}

Words variables_for_linux() {
  Words out;
  for (const wchar_t* entry = GetEnvironmentStringsW(); *entry; entry += wcslen(entry) + 1) {
    const std::string text = narrow(entry);
    const std::size_t equals = text.find('=');
    // Entries without a name hold the current folder of each drive.
    if (equals == 0 || equals == text.npos) continue;
    // On Windows the case of a name does not count.
    std::string name = text.substr(0, equals);
    std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::toupper(c); });
    const std::string value = text.substr(equals + 1);
    out.push_back(name + "=" + (name == "PATH" ? path_for_linux(value) : for_linux(value)));
  }
  return out;
}

std::vector<const char*> pointers(const Words& words) {
  std::vector<const char*> out;
  for (const std::string& word : words) out.push_back(word.c_str());
  out.push_back(nullptr);
  return out;
}

/// In a session of its own. The streams are closed here.
int start(Words words, std::initializer_list<int> streams) {
  const std::string folder =
      narrow(text_from([](wchar_t* text, DWORD size) { return GetCurrentDirectoryW(size, text); }));
  words.insert(words.begin(), {"/usr/bin/env", "--default-signal", "-C", for_linux(folder)});
  const Words variables = variables_for_linux();
  const std::vector<const char*> argv = pointers(words), envp = pointers(variables);
  const int pid = call(Linux::FORK);
  if (pid == 0) {
    // Nothing of Wine may run in this copy of the process.
    constexpr int MOST_OPEN = 256;
    int next = 0;
    for (const int stream : streams) call(Linux::DUP2, stream, next++);
    while (next < MOST_OPEN) call(Linux::CLOSE, next++);
    call(Linux::SETSID);
    call(Linux::EXECVE, argv[0], argv.data(), envp.data());
    call(Linux::EXIT, 127);
  }
  for (const int stream : streams) call(Linux::CLOSE, stream);
  return pid;
}

void pass_input(int to) {
  std::array<char, 4096> buffer;  // as much as a pipe takes whole
  DWORD got = 0;
  while (ReadFile(GetStdHandle(STD_INPUT_HANDLE), buffer.data(), buffer.size(), &got, nullptr) && got > 0 &&
         call(Linux::WRITE, to, buffer.data(), got) > 0) {
  }
  call(Linux::CLOSE, to);
}

/// Hands on both outputs until the child has ended and nothing more is there. Its status, as a shell tells
/// it.
int pass_output(int child, int output, int errors, std::ostream& output_to) {
  struct Watched {
    int fd;
    short wanted = 1, found = 0;
  } watched[] = {{output}, {errors}};
  constexpr int GLANCE_MS = 20, NO_HANG = 1;
  int status = 0;
  for (bool ended = false;;) {
    const bool open = watched[0].fd >= 0 || watched[1].fd >= 0;
    ended = ended || call(Linux::WAIT4, child, &status, open ? NO_HANG : 0) == child;
    if (call(Linux::POLL, &watched[0], 2, ended ? 0 : GLANCE_MS) == 0 && ended) break;
    for (Watched& pipe : watched) {
      if (!pipe.found) continue;
      std::array<char, 65536> buffer;
      const int got = call(Linux::READ, pipe.fd, buffer.data(), buffer.size());
      if (got > 0) (pipe.fd == output ? output_to : std::cerr).write(buffer.data(), got).flush();
      if (got <= 0) pipe.fd = -1;
    }
  }
  const int signal = status & 0x7F;
  return signal ? 128 + signal : status >> 8;
}

/// Git for Windows names folders as "Z:/…".
std::string with_drives(const std::string& lines) {
  return replace_all(replace_all("\n" + lines, "\n/", "\nZ:/"), "\nworktree /", "\nworktree Z:/").substr(1);
}

int run(Words words) {
  const std::wstring program =
      text_from([](wchar_t* text, DWORD size) { return GetModuleFileNameW(nullptr, text, size); });
  const std::wstring script = program.substr(0, program.rfind(L'.'));
  const std::string name = narrow(script.substr(script.rfind(L'\\') + 1));
  const bool names_folders = name == "git" && (std::ranges::count(words, "rev-parse") > 0 ||
                                               std::ranges::count(words, "worktree") > 0);
  const bool is_script = GetFileAttributesW(script.c_str()) != INVALID_FILE_ATTRIBUTES;
  words.insert(words.begin(), is_script ? narrow(script) : name);
  // Git may be told to ask a Windows program for credentials.
  for (std::string& word : words) word = replace_all(for_linux(word), "!'Z:/", "!/usr/lib/wine/wine64 '/");

  const Pipe input, output, errors, life;
  const int child = start(words, {input.read_end, output.write_end, errors.write_end});
  // When we are killed, the child's family goes with us.
  const int watch = start({"sh", "-c", "read -r _ || kill -KILL -" + std::to_string(child)}, {life.read_end});
  std::thread(pass_input, input.write_end).detach();

  std::ostringstream held;
  const int status = pass_output(child, output.read_end, errors.read_end, names_folders ? held : std::cout);
  std::cout << with_drives(held.str()) << std::flush;
  call(Linux::WRITE, life.write_end, &"\n"[0], 1);
  call(Linux::WAIT4, watch);
  return status;
}

}  // namespace
}  // namespace tarnvel

/// The C library is not to look for files that a word's stars name.
extern "C" {
int _dowildcard = 0;
}

int wmain(int argc, wchar_t** argv) {
  using namespace tarnvel;
  for (FILE* stream : {stdin, stdout, stderr}) _setmode(_fileno(stream), _O_BINARY);
  Words words;
  for (int i = 1; i < argc; ++i) words.push_back(narrow(argv[i]));
  // Nothing is cleaned up: a thread may still wait for input.
  TerminateProcess(GetCurrentProcess(), static_cast<UINT>(run(words)));
  return 0;
}
