/*
 * Runs `_win_process_cmdlines` against a fake Windows in which a process's memory is a map from
 * addresses to bytes, so both pointer widths can be tested on one machine. The fake notes which
 * pids were asked for and counts open handles, which lets the tests check the name filter and the
 * closing as well as the rows.
 */
#include "tarnvel/logon_service/win_processes.h"

#include <gmock/gmock.h>

#include <map>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/utf16.h"

namespace tarnvel::logon_service {
namespace {

using ::testing::ElementsAre;

/// A process's handle is its id.
class FakeProcesses : public ProcessApi {
 public:
  // TEXT has its top bit set yet fits into 4 bytes, so an address that is sign-extended on the way
  // finds nothing.
  static constexpr Address BLOCK = 0x1000, PARAMETERS = 0x2000, TEXT = 0x8000'3000;

  explicit FakeProcesses(std::size_t width) : width_(width) {}

  /// Gives the process's memory, by address.
  std::map<Address, std::string>& add(std::uint32_t pid, const std::string& image, const std::string& text) {
    entries.push_back({pid, image});
    // Behind the length stands the buffer's size.
    const std::string lengths = (bytes(text.size(), 2) + "\xFF\xFF\xAA\xAA\xAA\xAA").substr(0, width_);
    // Pieces are found by their exact address only, so a wrong offset reads nothing. `beyond`
    // would show up in the result if more than the given length were read. Tests take pieces out
    // through the returned reference.
    return memory[pid] = {{BLOCK + (width_ == 8 ? 32 : 16), bytes(PARAMETERS, width_)},
                          {PARAMETERS + (width_ == 8 ? 112 : 64), lengths + bytes(TEXT, width_)},
                          {TEXT, text + "beyond"}};
  }

  std::size_t pointer_width() const override { return width_; }
  int last_error() const override { return 5; }
  Handle snapshot() override {
    // Only a valid handle is counted, so closing a failed one would bring the count to -1.
    if (snapshot_handle > 0) ++open_handles;
    return snapshot_handle;
  }
  std::optional<Entry> first(Handle snapshot) override { return next(snapshot); }
  // `first` shares this position and nothing rewinds it, so one fake serves a single listing.
  std::optional<Entry> next(Handle) override {
    return position_ < entries.size() ? std::optional(entries[position_++]) : std::nullopt;
  }
  Handle open(std::uint32_t access, std::uint32_t pid) override {
    asked.push_back(pid);
    // Refuses any other access mask, and processes that are listed without memory.
    if (access != 0x410 || !memory.contains(pid)) return 0;
    ++open_handles;
    return pid;
  }
  // Emptied memory stands for a process whose block is not told.
  Address environment_block(Handle process) override { return memory.at(process).empty() ? 0 : BLOCK; }
  std::optional<std::string> read(Handle process, Address address, std::size_t size) override {
    const auto found = memory.at(process).find(address);
    return found == memory.at(process).end() ? std::nullopt : std::optional(found->second.substr(0, size));
  }
  void close(Handle) override { --open_handles; }

  Handle snapshot_handle = 999;
  std::vector<Entry> entries;
  std::map<Handle, std::map<Address, std::string>> memory;
  std::vector<std::uint32_t> asked;
  int open_handles = 0;

 private:
  static std::string bytes(std::uint64_t number, std::size_t count) {
    std::string out;
    // Lowest byte first: 0x2000 in 4 bytes is `00 20 00 00`.
    for (; out.size() < count; number >>= 8) out += static_cast<char>(number & 0xFF);
    return out;
  }

  std::size_t width_;
  std::size_t position_ = 0;
};

TEST(WindowsProcesses, are_read_with_both_pointer_widths_and_passed_over_when_they_refuse) {
  for (const std::size_t width : {4, 8}) {
    FakeProcesses api(width);
    const std::string text = to_utf16_bytes("tarnvel -m é");
    api.add(1, "py.exe", text);
    api.add(2, "my-tarnvel.exe", text);
    api.add(3, "TARNVELW.EXE", text);
    // Listed without memory, so opening it is refused. Each of the next three fails one step later
    // or elsewhere: 5 has no environment block, 6 has no text at its address, and 7 has a length
    // of 0.
    api.entries.push_back({4, "tarnvel.exe"});
    api.add(5, "tarnvel.exe", text).clear();
    api.add(6, "tarnvel.exe", text).erase(FakeProcesses::TEXT);
    api.add(7, "tarnvel.exe", "");
    // 401 bytes, or 0x191, so both bytes of the length are needed. The odd last byte is half a
    // character and comes out as the replacement character.
    api.add(8, "python3.12.exe", to_utf16_bytes(std::string(200, 'a')) + "b");

    EXPECT_THAT(_win_process_cmdlines(api),
                ElementsAre(ProcessRow{3, "tarnvel -m é"}, ProcessRow{8, std::string(200, 'a') + "�"}));
    // 1 and 2 are missing because their names do not begin as required; they must not even be
    // opened.
    EXPECT_THAT(api.asked, ElementsAre(3, 4, 5, 6, 7, 8));
    EXPECT_EQ(api.open_handles, 0);
  }
}

TEST(WindowsProcesses, that_cannot_be_listed_are_an_error_and_leave_no_handle) {
  // 0 and -1 fail at the snapshot itself. 9 is a valid handle, but the fake has no entries, so the
  // first one is missing and the open snapshot must still be closed.
  for (const auto& [handle, message] : std::map<int, const char*>{{0, "CreateToolhelp32Snapshot failed"},
                                                                  {-1, "CreateToolhelp32Snapshot failed"},
                                                                  {9, "Process32FirstW failed"}}) {
    FakeProcesses api(8);
    api.snapshot_handle = handle;
    EXPECT_THAT([&] { _win_process_cmdlines(api); }, ::testing::ThrowsMessage<OsError>(message));
    EXPECT_EQ(api.open_handles, 0);
  }
}

}  // namespace
}  // namespace tarnvel::logon_service
