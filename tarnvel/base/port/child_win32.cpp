#include "tarnvel/base/win32.h"
// These need <windows.h> before them.
#include <objbase.h>
#include <shellapi.h>

#include <array>
#include <atomic>
#include <cerrno>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/port/child.h"
#include "tarnvel/base/port/process.h"

namespace tarnvel::port {

namespace {

using Clock = std::chrono::steady_clock;

constexpr DWORD PIPE_BYTES = 65536;
/// As a shell tells of a process that was killed.
constexpr UINT KILLED_STATUS = 137;

SECURITY_ATTRIBUTES inheritable() { return {sizeof(SECURITY_ATTRIBUTES), nullptr, TRUE}; }

DWORD milliseconds_to(const Deadline& deadline) {
  return deadline ? static_cast<DWORD>(poll_timeout(deadline)) : INFINITE;
}

Handle open_null() {
  SECURITY_ATTRIBUTES handed_on = inheritable();
  Handle null(CreateFileW(L"NUL", GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE,
                          &handed_on, OPEN_EXISTING, 0, nullptr));
  if (!null) throw_last_error("NUL");
  return null;
}

/// Our end of a pipe, with at most one transfer under way. It has a name, since only such pipes can be waited
/// for.
class PipeEnd {
 public:
  PipeEnd() = default;
  ~PipeEnd() { close(); }

  /// Returns the child's end.
  Handle open(bool we_read) {
    static std::atomic<unsigned> count = 0;
    const std::wstring name = L"\\\\.\\pipe\\tarnvel-" + std::to_wstring(GetCurrentProcessId()) + L"-" +
                              std::to_wstring(Clock::now().time_since_epoch().count()) + L"-" +
                              std::to_wstring(++count);
    // With one instance, and that the first, nobody can come between the two ends unnoticed.
    pipe_ = Handle(CreateNamedPipeW(name.c_str(),
                                    (we_read ? PIPE_ACCESS_INBOUND : PIPE_ACCESS_OUTBOUND) |
                                        FILE_FLAG_OVERLAPPED | FILE_FLAG_FIRST_PIPE_INSTANCE,
                                    PIPE_REJECT_REMOTE_CLIENTS, 1, PIPE_BYTES, PIPE_BYTES, 0, nullptr));
    if (!pipe_) throw_last_error("pipe");
    done_ = Handle(CreateEventW(nullptr, TRUE, FALSE, nullptr));
    if (!done_) throw_last_error("pipe");
    SECURITY_ATTRIBUTES handed_on = inheritable();
    Handle other(CreateFileW(
        name.c_str(), we_read ? GENERIC_WRITE | FILE_READ_ATTRIBUTES : GENERIC_READ | FILE_WRITE_ATTRIBUTES,
        0, &handed_on, OPEN_EXISTING, 0, nullptr));
    if (!other) throw_last_error("pipe");
    return other;
  }

  explicit operator bool() const { return static_cast<bool>(pipe_); }
  /// Signalled when the transfer has ended.
  HANDLE done() const { return done_.get(); }

  /// Both close the pipe when it is broken.
  void begin_read() { begun(ReadFile(pipe_.get(), buffer_.data(), PIPE_BYTES, nullptr, fresh_transfer())); }
  void begin_write(std::string_view bytes) {
    const std::size_t size = bytes.copy(buffer_.data(), PIPE_BYTES);
    begun(WriteFile(pipe_.get(), buffer_.data(), static_cast<DWORD>(size), nullptr, fresh_transfer()));
  }

  /// The bytes that went through; closes the pipe when it is broken.
  std::string_view finish() {
    DWORD size = 0;
    under_way_ = false;
    if (!GetOverlappedResult(pipe_.get(), &transfer_, &size, TRUE)) pipe_.close();
    return {buffer_.data(), size};
  }

  void close() {
    if (under_way_) {
      CancelIoEx(pipe_.get(), &transfer_);
      finish();
    }
    pipe_.close();
  }

 private:
  OVERLAPPED* fresh_transfer() {
    transfer_ = {};
    transfer_.hEvent = done_.get();
    return &transfer_;
  }

  void begun(BOOL at_once) {
    under_way_ = at_once || GetLastError() == ERROR_IO_PENDING;
    if (!under_way_) pipe_.close();
  }

  Handle pipe_, done_;
  OVERLAPPED transfer_ = {};
  bool under_way_ = false;
  std::array<char, PIPE_BYTES> buffer_;
};

/// Sorted without regard to letter case, each name once, as the system wants it.
std::wstring environment_block(const std::map<std::string, std::string>& variables) {
  const auto before = [](const std::wstring& a, const std::wstring& b) {
    return CompareStringOrdinal(a.c_str(), -1, b.c_str(), -1, TRUE) == CSTR_LESS_THAN;
  };
  std::map<std::wstring, std::wstring, decltype(before)> sorted;
  // Without it a program finds neither sockets nor random numbers.
  sorted[L"SYSTEMROOT"] = wide(variable("SYSTEMROOT").value_or(""));
  for (const auto& [name, value] : variables) sorted[wide(name)] = wide(value);
  std::wstring block;
  for (const auto& [name, value] : sorted) block += name + L'=' + value + L'\0';
  return block;
}

struct Started {
  Handle process, thread;
  DWORD pid = 0;
};

/// Starts the program with these three files and no others, and with a console that nobody sees. No process
/// when it fails.
Started spawn(const Launch& launch, HANDLE input, HANDLE output, HANDLE errors, DWORD flags) {
  // A handle may stand in the list only once.
  std::vector<HANDLE> handed_on = {input};
  for (HANDLE handle : {output, errors}) {
    if (handle != handed_on.back()) handed_on.push_back(handle);
  }
  SIZE_T size = 0;
  InitializeProcThreadAttributeList(nullptr, 1, 0, &size);
  std::vector<char> attributes(size);

  STARTUPINFOEXW startup = {};
  startup.StartupInfo.cb = sizeof startup;
  startup.StartupInfo.dwFlags = STARTF_USESTDHANDLES;
  startup.StartupInfo.hStdInput = input;
  startup.StartupInfo.hStdOutput = output;
  startup.StartupInfo.hStdError = errors;
  startup.lpAttributeList = reinterpret_cast<LPPROC_THREAD_ATTRIBUTE_LIST>(attributes.data());
  InitializeProcThreadAttributeList(startup.lpAttributeList, 1, 0, &size);
  UpdateProcThreadAttribute(startup.lpAttributeList, 0, PROC_THREAD_ATTRIBUTE_HANDLE_LIST, handed_on.data(),
                            handed_on.size() * sizeof(HANDLE), nullptr, nullptr);

  std::wstring line = wide(launch.command_line), block = launch.env ? environment_block(*launch.env) : L"";
  PROCESS_INFORMATION made = {};
  CreateProcessW(launch.program.c_str(), line.data(), nullptr, nullptr, TRUE,
                 flags | CREATE_NO_WINDOW | CREATE_UNICODE_ENVIRONMENT | EXTENDED_STARTUPINFO_PRESENT,
                 launch.env ? block.data() : nullptr, launch.cwd.empty() ? nullptr : launch.cwd.c_str(),
                 &startup.StartupInfo, &made);
  const DWORD error = GetLastError();
  DeleteProcThreadAttributeList(startup.lpAttributeList);
  SetLastError(error);
  return {Handle(made.hProcess), Handle(made.hThread), made.dwProcessId};
}

[[noreturn]] void fail_start(const Launch& launch) {
  if (GetLastError() == ERROR_DIRECTORY) throw_os_error(ENOENT, launch.cwd.string());
  throw_last_error(launch.argv[0]);
}

/// What a member starts belongs to the job too, unless it is started to go on alone. All members may end with
/// the last handle, which the system closes for us when we are killed.
void set_limits(const Handle& job, bool ends_with_handle) {
  JOBOBJECT_EXTENDED_LIMIT_INFORMATION limits = {};
  limits.BasicLimitInformation.LimitFlags =
      JOB_OBJECT_LIMIT_BREAKAWAY_OK | (ends_with_handle ? JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE : 0);
  SetInformationJobObject(job.get(), JobObjectExtendedLimitInformation, &limits, sizeof limits);
}

}  // namespace

struct Family::State {
  Handle job{CreateJobObjectW(nullptr, nullptr)};
  Started child;
  PipeEnd input, output, errors;
};

Family::Family(const Launch& launch, bool with_input, bool join_streams) : state_(std::make_unique<State>()) {
  State& state = *state_;
  set_limits(state.job, launch.ends_with_us);
  const Handle in = with_input ? state.input.open(false) : open_null();
  const Handle out = state.output.open(true);
  const Handle err = join_streams ? Handle() : state.errors.open(true);
  // It must not start anything before it is in the job.
  state.child = spawn(launch, in.get(), out.get(), (join_streams ? out : err).get(), CREATE_SUSPENDED);
  if (!state.child.process) fail_start(launch);
  AssignProcessToJobObject(state.job.get(), state.child.process.get());
  ResumeThread(state.child.thread.get());
}

/// What an ended child has left running goes on.
Family::~Family() { set_limits(state_->job, false); }

std::int64_t Family::pid() const { return state_->child.pid; }

bool Family::write(std::string_view bytes, Deadline deadline) {
  PipeEnd& input = state_->input;
  while (input && !bytes.empty()) {
    input.begin_write(bytes);
    // What an ended child leaves behind may hold its input open without ever reading it.
    const HANDLE watched[] = {input.done(), state_->child.process.get()};
    if (input && WaitForMultipleObjects(2, watched, FALSE, milliseconds_to(deadline)) == WAIT_OBJECT_0) {
      bytes.remove_prefix(input.finish().size());
    } else {
      input.close();
    }
  }
  return bytes.empty();
}

void Family::close_input() { state_->input.close(); }

int Family::collect(const Sink& output, const Sink& errors, std::chrono::milliseconds last_output) {
  State& state = *state_;
  const HANDLE process = state.child.process.get();
  const auto is_signalled = [](HANDLE handle) { return WaitForSingleObject(handle, 0) == WAIT_OBJECT_0; };
  const std::pair<PipeEnd&, const Sink&> pipes[] = {{state.output, output}, {state.errors, errors}};
  for (auto& [pipe, sink] : pipes) {
    if (pipe) pipe.begin_read();
  }

  Deadline last_call;
  while (state.output || state.errors) {
    if (!last_call && is_signalled(process)) last_call = Clock::now() + last_output;
    if (last_call && Clock::now() >= *last_call) break;
    std::vector<HANDLE> watched;
    if (!last_call) watched.push_back(process);
    for (auto& [pipe, sink] : pipes) {
      if (pipe) watched.push_back(pipe.done());
    }
    WaitForMultipleObjects(static_cast<DWORD>(watched.size()), watched.data(), FALSE,
                           milliseconds_to(last_call));
    for (auto& [pipe, sink] : pipes) {
      if (!pipe || !is_signalled(pipe.done())) continue;
      sink(pipe.finish());
      if (pipe) pipe.begin_read();
    }
  }

  DWORD status = 0;
  WaitForSingleObject(process, INFINITE);
  GetExitCodeProcess(process, &status);
  return static_cast<int>(status);
}

bool Family::ask_to_end() { return false; }

void Family::kill() {
  TerminateJobObject(state_->job.get(), KILLED_STATUS);
  // Should the system have refused it a place in the job.
  TerminateProcess(state_->child.process.get(), KILLED_STATUS);
}

std::int64_t start_detached(const Launch& launch) {
  const Handle null = open_null();
  // The job that we are in may not let anybody go.
  for (const DWORD flags : {CREATE_BREAKAWAY_FROM_JOB, 0}) {
    const Started child = spawn(launch, null.get(), null.get(), null.get(), flags);
    if (child.process) return child.pid;
  }
  fail_start(launch);
}

bool open_on_desktop(const std::string& what) {
  const HRESULT joined = CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED | COINIT_DISABLE_OLE1DDE);
  const std::wstring name = wide(what);
  SHELLEXECUTEINFOW request = {};
  request.cbSize = sizeof request;
  request.fMask = SEE_MASK_NOASYNC | SEE_MASK_FLAG_NO_UI;
  request.lpFile = name.c_str();
  request.nShow = SW_SHOWNORMAL;
  const bool opened = ShellExecuteExW(&request);
  if (SUCCEEDED(joined)) CoUninitialize();
  return opened;
}

}  // namespace tarnvel::port
