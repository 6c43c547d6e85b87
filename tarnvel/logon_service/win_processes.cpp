/*
 * Takes a snapshot of all processes, opens those whose image name fits, and follows pointers
 * through each one's memory to its command line. A process that refuses at any step is left out,
 * while a listing that fails throws. All system calls go through `ProcessApi`, and `Opened` closes
 * each handle that was really obtained.
 */
#include "tarnvel/logon_service/win_processes.h"

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/utf16.h"

namespace tarnvel::logon_service {

namespace {

using Address = ProcessApi::Address;
using Handle = ProcessApi::Handle;

constexpr std::uint32_t QUERY_AND_READ = 0x410;

/// Closes a handle on every way out.
class Opened {
 public:
  Opened(ProcessApi& api, Handle handle) : api_(api), handle_(handle) {}
  ~Opened() { api_.close(handle_); }
  Opened(const Opened&) = delete;
  Opened& operator=(const Opened&) = delete;

 private:
  ProcessApi& api_;
  Handle handle_;
};

std::uint64_t little_endian(std::string_view bytes) {
  std::uint64_t number = 0;
  // Starts at the last byte: `34 12` gives 0x1234. The cast keeps bytes from 0x80 up from turning
  // negative and flooding the higher bits. No bytes give 0, which the caller takes for a null
  // pointer.
  for (auto byte = bytes.rbegin(); byte != bytes.rend(); ++byte) number = number << 8 | std::uint8_t(*byte);
  return number;
}

std::vector<ProcessApi::Entry> list_processes(ProcessApi& api) {
  const Handle snapshot = api.snapshot();
  // Checked before `Opened` takes over, so a failed handle is never closed.
  if (snapshot == 0 || snapshot == -1) throw OsError("CreateToolhelp32Snapshot failed", api.last_error());
  const Opened opened(api, snapshot);

  std::optional<ProcessApi::Entry> entry = api.first(snapshot);
  if (!entry) throw OsError("Process32FirstW failed", api.last_error());
  std::vector<ProcessApi::Entry> entries;
  for (; entry; entry = api.next(snapshot)) entries.push_back(*entry);
  return entries;
}

/// The environment block points to the parameters, and those hold the text's length and address.
std::optional<std::string> read_command_line(ProcessApi& api, Handle process) {
  const std::size_t width = api.pointer_width();
  const Address parameters_offset = width == 8 ? 32 : 16;
  const Address command_line_offset = width == 8 ? 112 : 64;

  const Address block = api.environment_block(process);
  if (block == 0) return std::nullopt;
  const Address parameters = little_endian(api.read(process, block + parameters_offset, width).value_or(""));
  if (parameters == 0) return std::nullopt;
  const std::string record = api.read(process, parameters + command_line_offset, 2 * width).value_or("");
  // A short read has to stop here, or the address would be built from missing bytes. With 8-byte
  // pointers the length is in bytes 0 and 1 and the address in 8 to 15; with 4-byte ones the
  // address is in 4 to 7.
  if (record.size() != 2 * width) return std::nullopt;

  // Counted in bytes, not characters: `tarnvel` has 14.
  const std::size_t length = little_endian(record.substr(0, 2));
  const Address text = little_endian(record.substr(width));
  if (length == 0 || text == 0) return std::nullopt;
  const std::optional<std::string> bytes = api.read(process, text, length);
  return bytes ? std::optional(from_utf16_bytes(*bytes)) : std::nullopt;
}

}  // namespace

std::vector<ProcessRow> _win_process_cmdlines(ProcessApi& api) {
  std::vector<ProcessRow> rows;
  for (const ProcessApi::Entry& entry : list_processes(api)) {
    const std::string image = lower(entry.image_name);
    // Sorted out by name before anything is opened. `TARNVELW.EXE` passes, `my-tarnvel.exe` does
    // not.
    if (!image.starts_with("python") && !image.starts_with("tarnvel")) continue;
    const Handle process = api.open(QUERY_AND_READ, entry.pid);
    if (process == 0) continue;
    const Opened opened(api, process);
    if (auto command_line = read_command_line(api, process))
      rows.push_back({entry.pid, std::move(*command_line)});
  }
  return rows;
}

}  // namespace tarnvel::logon_service
