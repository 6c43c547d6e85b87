#include <windows.h>
// These need the one above.
#include <tlhelp32.h>
#include <winternl.h>

#include "tarnvel/base/utf16.h"
#include "tarnvel/logon_service/host.h"

namespace tarnvel::logon_service::host {

namespace {

HANDLE native(ProcessApi::Handle handle) { return reinterpret_cast<HANDLE>(handle); }

class SystemProcessApi : public ProcessApi {
 public:
  std::size_t pointer_width() const override { return sizeof(void*); }
  int last_error() const override { return static_cast<int>(GetLastError()); }

  Handle snapshot() override {
    return reinterpret_cast<Handle>(CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0));
  }
  std::optional<Entry> first(Handle snapshot) override { return step(Process32FirstW, snapshot); }
  std::optional<Entry> next(Handle snapshot) override { return step(Process32NextW, snapshot); }

  Handle open(std::uint32_t access, std::uint32_t pid) override {
    return reinterpret_cast<Handle>(OpenProcess(access, FALSE, pid));
  }

  Address environment_block(Handle process) override {
    PROCESS_BASIC_INFORMATION basics = {};
    ULONG size = 0;
    const NTSTATUS status =
        NtQueryInformationProcess(native(process), ProcessBasicInformation, &basics, sizeof basics, &size);
    return status == 0 ? reinterpret_cast<std::uintptr_t>(basics.PebBaseAddress) : 0;
  }

  std::optional<std::string> read(Handle process, Address address, std::size_t size) override {
    std::string bytes(size, '\0');
    SIZE_T got = 0;
    const auto* source = reinterpret_cast<const void*>(static_cast<std::uintptr_t>(address));
    if (!ReadProcessMemory(native(process), source, bytes.data(), size, &got)) return std::nullopt;
    bytes.resize(got);
    return bytes;
  }

  void close(Handle handle) override { CloseHandle(native(handle)); }

 private:
  static std::optional<Entry> step(decltype(&Process32FirstW) walk, Handle snapshot) {
    PROCESSENTRY32W entry = {};
    entry.dwSize = sizeof entry;
    if (!walk(native(snapshot), &entry)) return std::nullopt;
    return Entry{entry.th32ProcessID, from_utf16(reinterpret_cast<const char16_t*>(entry.szExeFile))};
  }
};

}  // namespace

std::optional<std::uint32_t> user_number() { return std::nullopt; }

std::unique_ptr<ProcessApi> process_api() { return std::make_unique<SystemProcessApi>(); }

}  // namespace tarnvel::logon_service::host
