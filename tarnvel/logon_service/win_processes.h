#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// Reads the command lines of processes on Windows from their own memory, which starts no program.
namespace tarnvel::logon_service {

struct ProcessRow {
  std::int64_t pid = 0;
  std::string command_line;

  bool operator==(const ProcessRow&) const = default;
};

/// The calls of Windows that it takes.
class ProcessApi {
 public:
  using Handle = std::intptr_t;
  using Address = std::uint64_t;
  struct Entry {
    std::uint32_t pid = 0;
    std::string image_name;
  };

  virtual ~ProcessApi() = default;
  /// 8 or 4 bytes, in the reading process.
  virtual std::size_t pointer_width() const = 0;
  virtual int last_error() const = 0;

  /// Of all processes; 0 or -1 when it fails.
  virtual Handle snapshot() = 0;
  virtual std::optional<Entry> first(Handle snapshot) = 0;
  virtual std::optional<Entry> next(Handle snapshot) = 0;
  /// 0 when it is refused.
  virtual Handle open(std::uint32_t access, std::uint32_t pid) = 0;
  /// 0 when it is not told.
  virtual Address environment_block(Handle process) = 0;
  /// The bytes that could be read, `size` at most; nothing when the call fails.
  virtual std::optional<std::string> read(Handle process, Address address, std::size_t size) = 0;
  virtual void close(Handle handle) = 0;
};

/// Of every process whose program could be the engine, this one included; those that cannot be read are left
/// out. `OsError` when the processes cannot be listed at all.
std::vector<ProcessRow> _win_process_cmdlines(ProcessApi& api);

}  // namespace tarnvel::logon_service
