#include "tarnvel/base/win32.h"
// These need <windows.h> before them.
#include <aclapi.h>
#include <sddl.h>
#include <winioctl.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "tarnvel/base/port/file.h"

namespace tarnvel::port {

namespace {

using Kind = FileFacts::Kind;

constexpr DWORD SHARE_ALL = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
constexpr std::size_t MOST_AT_ONCE = 1 << 30;

HANDLE id(std::intptr_t handle) { return reinterpret_cast<HANDLE>(handle); }

int error_of(BOOL done) { return done ? 0 : error_number(); }

bool has_attribute(const fs::path& path, DWORD wanted) {
  const DWORD attributes = GetFileAttributesW(path.c_str());
  return attributes != INVALID_FILE_ATTRIBUTES && (attributes & wanted);
}

/// Virus scanners, indexers and readers hold files for moments, and a deleted file keeps its name while they
/// do. Repeats a step, which returns its error, while that may be why it fails.
int patiently(DWORD milliseconds, const auto& step) {
  const ULONGLONG end = GetTickCount64() + milliseconds;
  for (DWORD pause = 1;; pause = std::min<DWORD>(2 * pause, 16)) {
    const int error = step();
    if ((error != EACCES && error != EBUSY && error != ENOTEMPTY) || GetTickCount64() >= end) return error;
    Sleep(pause);
  }
}

constexpr DWORD BRIEFLY = 200, LONG = 2000;

/// Only to ask about it; folders too.
Handle look_at(const fs::path& path, DWORD flags = 0) {
  return Handle(CreateFileW(path.c_str(), FILE_READ_ATTRIBUTES, SHARE_ALL, nullptr, OPEN_EXISTING,
                            FILE_FLAG_BACKUP_SEMANTICS | flags, nullptr));
}

FileFacts facts_from(const auto& info) {
  return {info.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY ? Kind::FOLDER : Kind::FILE,
          static_cast<std::uint64_t>(info.nFileSizeHigh) << 32 | info.nFileSizeLow,
          since_1970(info.ftLastWriteTime)};
}

Result<FileFacts> facts_of_open(HANDLE file) {
  if (GetFileType(file) != FILE_TYPE_DISK) return {{Kind::OTHER}};
  BY_HANDLE_FILE_INFORMATION info;
  if (!GetFileInformationByHandle(file, &info)) return {{}, error_number()};
  return {facts_from(info)};
}

/// Without the prefix that the kernel's names have, as people and other programs write it.
fs::path usual_form(std::wstring_view name) {
  if (!name.starts_with(L"\\\\?\\") && !name.starts_with(L"\\??\\")) return name;
  const std::wstring_view rest = name.substr(4);
  if (rest.starts_with(L"UNC\\")) return L"\\" + std::wstring(rest.substr(3));
  return rest.size() > 1 && rest[1] == L':' ? rest : name;
}

/// Rights, from the system's notation for them.
class Rights {
 public:
  explicit Rights(const std::string& text) {
    ConvertStringSecurityDescriptorToSecurityDescriptorW(wide(text).c_str(), SDDL_REVISION_1,
                                                         &attributes_.lpSecurityDescriptor, nullptr);
  }
  ~Rights() { LocalFree(attributes_.lpSecurityDescriptor); }
  Rights(const Rights&) = delete;
  Rights& operator=(const Rights&) = delete;

  explicit operator bool() const { return attributes_.lpSecurityDescriptor != nullptr; }
  SECURITY_ATTRIBUTES* get() { return &attributes_; }

 private:
  SECURITY_ATTRIBUTES attributes_ = {sizeof(SECURITY_ATTRIBUTES), nullptr, FALSE};
};

/// Everything for our user, nothing from the folder above; a folder hands that on to what is made in it.
Rights owner_only(bool for_folder) {
  return Rights(std::string("D:P(A;") + (for_folder ? "OICI" : "") + ";FA;;;" + user_of(GetCurrentProcess()) +
                ")");
}

Result<std::intptr_t> open_file(const fs::path& path, DWORD access, DWORD disposition,
                                SECURITY_ATTRIBUTES* rights) {
  HANDLE file = INVALID_HANDLE_VALUE;
  const int error = patiently(BRIEFLY, [&] {
    file = CreateFileW(path.c_str(), access, SHARE_ALL, rights, disposition, 0, nullptr);
    const int failure = error_of(file != INVALID_HANDLE_VALUE);
    if (failure != EACCES || !has_attribute(path, FILE_ATTRIBUTE_DIRECTORY)) return failure;
    return disposition == CREATE_NEW ? EEXIST : EISDIR;
  });
  return {reinterpret_cast<std::intptr_t>(file), error};
}

/// As POSIX does it, also while others have the target open. Only newer systems can, and not on every disk.
bool replace_open_file(const fs::path& from, const fs::path& to) {
  constexpr auto RENAME_WITH_FLAGS = static_cast<FILE_INFO_BY_HANDLE_CLASS>(22);
  constexpr DWORD REPLACE = 1, AS_POSIX = 2;
  const Handle file(CreateFileW(from.c_str(), DELETE, SHARE_ALL, nullptr, OPEN_EXISTING, 0, nullptr));
  const std::wstring& name = to.native();
  std::vector<char> bytes(sizeof(FILE_RENAME_INFO) + name.size() * sizeof(wchar_t));
  const DWORD flags = REPLACE | AS_POSIX, length = static_cast<DWORD>(name.size() * sizeof(wchar_t));
  std::memcpy(bytes.data(), &flags, sizeof flags);
  std::memcpy(bytes.data() + offsetof(FILE_RENAME_INFO, FileNameLength), &length, sizeof length);
  std::memcpy(bytes.data() + offsetof(FILE_RENAME_INFO, FileName), name.data(), length);
  return file && SetFileInformationByHandle(file.get(), RENAME_WITH_FLAGS, bytes.data(),
                                            static_cast<DWORD>(bytes.size()));
}

/// Locks here bar reading and writing, so ours is on a byte that no file has.
OVERLAPPED locked_place() {
  OVERLAPPED place = {};
  place.OffsetHigh = 0x7FFF'0000;
  return place;
}

/// What tells the folder from every other on this machine, under whatever path.
Result<std::wstring> identity_of(const fs::path& folder) {
  const Handle opened = look_at(folder);
  BY_HANDLE_FILE_INFORMATION info;
  if (!opened || !GetFileInformationByHandle(opened.get(), &info)) return {{}, error_number()};
  if (!(info.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY)) return {{}, ENOTDIR};
  return {std::to_wstring(info.dwVolumeSerialNumber) + L"-" + std::to_wstring(info.nFileIndexHigh) + L"-" +
          std::to_wstring(info.nFileIndexLow)};
}

}  // namespace

FileFacts facts_of(const fs::path& path) {
  WIN32_FILE_ATTRIBUTE_DATA info;
  if (!GetFileAttributesExW(path.c_str(), GetFileExInfoStandard, &info)) return {};
  if (!(info.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT)) return facts_from(info);
  if (const Handle target = look_at(path)) return facts_of_open(target.get()).value;
  // The stand-ins of programs from the Store can be started, but not opened.
  return GetLastError() == ERROR_CANT_ACCESS_FILE ? facts_from(info) : FileFacts();
}

std::optional<std::chrono::nanoseconds> change_time(const fs::path& path) {
  FILE_BASIC_INFO info;
  if (!GetFileInformationByHandleEx(look_at(path).get(), FileBasicInfo, &info, sizeof info))
    return std::nullopt;
  // Not every file system keeps the first.
  const LARGE_INTEGER time = info.ChangeTime.QuadPart != 0 ? info.ChangeTime : info.LastWriteTime;
  return since_1970({time.LowPart, static_cast<DWORD>(time.HighPart)});
}

void set_write_time(const fs::path& path, std::chrono::nanoseconds time) {
  FILE_BASIC_INFO changes = {};
  changes.LastWriteTime.QuadPart = TICKS_TO_1970 + time.count() / 100;
  const Handle file(
      CreateFileW(path.c_str(), FILE_WRITE_ATTRIBUTES, SHARE_ALL, nullptr, OPEN_EXISTING, 0, nullptr));
  SetFileInformationByHandle(file.get(), FileBasicInfo, &changes, sizeof changes);
}

bool is_runnable(const fs::path& path) {
  const auto is_ours = [ending = path.extension()](const wchar_t* known) {
    return _wcsicmp(ending.c_str(), known) == 0;
  };
  return std::ranges::any_of(std::initializer_list{L".exe", L".com", L".cmd", L".bat"}, is_ours) &&
         facts_of(path).kind == Kind::FILE;
}

Result<fs::path> real_path(const fs::path& path) {
  const Handle file = look_at(path);
  if (!file) return {{}, error_number()};
  std::wstring name = text_from(
      [&](wchar_t* text, DWORD size) { return GetFinalPathNameByHandleW(file.get(), text, size, 0); });
  // Some disks' drivers do not tell.
  if (name.empty()) {
    name = text_from(
        [&](wchar_t* text, DWORD size) { return GetFullPathNameW(path.c_str(), size, text, nullptr); });
  }
  const fs::path real = usual_form(name);
  return {real.has_filename() || !real.has_relative_path() ? real : real.parent_path()};
}

/// Symbolic links and junctions.
std::optional<fs::path> link_target(const fs::path& path) {
  struct Link {
    DWORD kind;
    WORD size, reserved, target_start, target_bytes, shown_start, shown_bytes;
    wchar_t names[MAXIMUM_REPARSE_DATA_BUFFER_SIZE / sizeof(wchar_t)];
  } link;
  DWORD size = 0;
  if (!has_attribute(path, FILE_ATTRIBUTE_REPARSE_POINT) ||
      !DeviceIoControl(look_at(path, FILE_FLAG_OPEN_REPARSE_POINT).get(), FSCTL_GET_REPARSE_POINT, nullptr, 0,
                       &link, sizeof link, &size, nullptr) ||
      (link.kind != IO_REPARSE_TAG_SYMLINK && link.kind != IO_REPARSE_TAG_MOUNT_POINT)) {
    return std::nullopt;
  }
  // A symbolic link has four bytes of flags before its names.
  const std::size_t start =
      (link.target_start + (link.kind == IO_REPARSE_TAG_SYMLINK ? 4u : 0u)) / sizeof(wchar_t);
  return usual_form({link.names + start, link.target_bytes / sizeof(wchar_t)});
}

std::vector<std::string> names_in(const fs::path& folder) {
  std::vector<std::string> names;
  if (folder.empty()) return names;
  WIN32_FIND_DATAW entry;
  const HANDLE listing = FindFirstFileExW((folder / "*").c_str(), FindExInfoBasic, &entry,
                                          FindExSearchNameMatch, nullptr, FIND_FIRST_EX_LARGE_FETCH);
  if (listing == INVALID_HANDLE_VALUE) return names;
  do {
    const std::wstring_view name = entry.cFileName;
    if (name != L"." && name != L"..") names.push_back(narrow(name));
  } while (FindNextFileW(listing, &entry));
  FindClose(listing);
  return names;
}

int replace(const fs::path& from, const fs::path& to) {
  if (has_attribute(to, FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_DIRECTORY)) return EACCES;
  return patiently(LONG, [&] {
    const int error = error_of(MoveFileExW(from.c_str(), to.c_str(), MOVEFILE_REPLACE_EXISTING));
    return error == EACCES && replace_open_file(from, to) ? 0 : error;
  });
}

int name_new(const fs::path& from, const fs::path& to) {
  return patiently(LONG, [&] { return error_of(MoveFileExW(from.c_str(), to.c_str(), 0)); });
}

int exchange(const fs::path&, const fs::path&) { return ENOTSUP; }

bool remove_all(const fs::path& folder, const std::string& name) {
  const fs::path entry = folder / name;
  if (has_attribute(entry, FILE_ATTRIBUTE_DIRECTORY) && !link_target(entry)) {
    bool emptied = true;
    for (const std::string& inner : names_in(entry)) emptied &= remove_all(entry, inner);
    if (!emptied) return false;
  }
  const int error = remove_file(entry);
  return error == 0 || error == ENOENT;
}

/// Also an empty folder, as which a link to one counts here. Git marks its objects as read-only.
int remove_file(const fs::path& path) {
  if (has_attribute(path, FILE_ATTRIBUTE_READONLY)) SetFileAttributesW(path.c_str(), FILE_ATTRIBUTE_NORMAL);
  const auto remove = has_attribute(path, FILE_ATTRIBUTE_DIRECTORY) ? RemoveDirectoryW : DeleteFileW;
  return patiently(BRIEFLY, [&] { return error_of(remove(path.c_str())); });
}

int make_private_folder(const fs::path& folder) {
  Rights rights = owner_only(true);
  return rights ? error_of(CreateDirectoryW(folder.c_str(), rights.get())) : EACCES;
}

bool is_of_another_user(const fs::path&) {
  // No folder here is open to everybody unless a person has made it so.
  return false;
}

void close_to_others(const fs::path& folder) {
  Rights rights = owner_only(true);
  if (rights) {
    SetFileSecurityW(folder.c_str(), DACL_SECURITY_INFORMATION | PROTECTED_DACL_SECURITY_INFORMATION,
                     rights.get()->lpSecurityDescriptor);
  }
}

int File::open(const fs::path& path, Purpose purpose) {
  const auto with = [&](DWORD access, DWORD disposition, SECURITY_ATTRIBUTES* rights = nullptr) {
    const auto [handle, error] = open_file(path, access, disposition, rights);
    handle_ = handle;
    return error;
  };
  const auto privately = [&](DWORD access, DWORD disposition) {
    Rights rights = owner_only(false);
    return rights ? with(access, disposition, rights.get()) : EACCES;
  };
  switch (purpose) {
    case Purpose::READ:
      return with(GENERIC_READ, OPEN_EXISTING);
    case Purpose::OVERWRITE:
      return with(GENERIC_WRITE, TRUNCATE_EXISTING);
    case Purpose::APPEND: {
      if (const int error = with(GENERIC_READ | FILE_APPEND_DATA, OPEN_ALWAYS)) return error;
      // Not everywhere is finding the end and writing there one step: writers take turns until they close.
      OVERLAPPED place = locked_place();
      LockFileEx(id(handle_), LOCKFILE_EXCLUSIVE_LOCK, 0, 1, 0, &place);
      return 0;
    }
    case Purpose::CREATE:
      return with(GENERIC_WRITE, CREATE_NEW);
    case Purpose::CREATE_PRIVATE:
      return privately(GENERIC_WRITE, CREATE_NEW);
    case Purpose::LOCK:
      return privately(GENERIC_READ | GENERIC_WRITE, OPEN_ALWAYS);
  }
  return EINVAL;
}

int File::create_like(const fs::path& path, const fs::path& model) {
  SECURITY_ATTRIBUTES rights = {sizeof rights, nullptr, FALSE};
  // A disk without rights gives none.
  GetNamedSecurityInfoW(model.c_str(), SE_FILE_OBJECT, DACL_SECURITY_INFORMATION, nullptr, nullptr, nullptr,
                        nullptr, &rights.lpSecurityDescriptor);
  const auto [handle, error] = open_file(path, GENERIC_WRITE, CREATE_NEW, &rights);
  LocalFree(rights.lpSecurityDescriptor);
  handle_ = handle;
  return error;
}

int File::close() { return handle_ == -1 ? 0 : error_of(CloseHandle(id(release()))); }

Result<FileFacts> File::facts() const { return facts_of_open(id(handle_)); }

Result<std::size_t> File::read(char* buffer, std::size_t size) const {
  DWORD got = 0;
  const int error = error_of(
      ReadFile(id(handle_), buffer, static_cast<DWORD>(std::min(size, MOST_AT_ONCE)), &got, nullptr));
  return {got, error};
}

int File::write(std::string_view bytes) const {
  while (!bytes.empty()) {
    DWORD written = 0;
    const auto size = static_cast<DWORD>(std::min(bytes.size(), MOST_AT_ONCE));
    if (!WriteFile(id(handle_), bytes.data(), size, &written, nullptr)) return error_number();
    bytes.remove_prefix(written);
  }
  return 0;
}

int File::flush() const {
  if (FlushFileBuffers(id(handle_))) return 0;
  return GetLastError() == ERROR_INVALID_FUNCTION || GetLastError() == ERROR_NOT_SUPPORTED ? 0
                                                                                           : error_number();
}

int File::try_lock() const {
  OVERLAPPED place = locked_place();
  const int error =
      error_of(LockFileEx(id(handle_), LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY, 0, 1, 0, &place));
  return error == EAGAIN ? EWOULDBLOCK : error;
}

void File::unlock_and_close(std::intptr_t handle) {
  // Closing alone leaves it to the system when the lock ends.
  OVERLAPPED place = locked_place();
  UnlockFileEx(Handle(id(handle)).get(), 0, 1, 0, &place);
}

/// Folders cannot be locked, and one that is open cannot be moved: a mutex with the folder's identity for its
/// name stands in, which every user may wait for and release.
Result<std::intptr_t> try_lock_folder(const fs::path& folder) {
  const auto [identity, unknown] = identity_of(folder);
  if (unknown) return {-1, unknown};
  Rights everybody("D:(A;;0x100001;;;WD)S:(ML;;NW;;;ME)");
  Handle mutex(CreateMutexExW(everybody.get(), (L"Global\\tarnvel-" + identity).c_str(), 0,
                              SYNCHRONIZE | MUTEX_MODIFY_STATE));
  if (!mutex) return {-1, error_number()};
  // That of a holder who has ended is ours as well.
  const DWORD outcome = WaitForSingleObject(mutex.get(), 0);
  if (outcome == WAIT_TIMEOUT) return {-1, EWOULDBLOCK};
  if (outcome == WAIT_FAILED) return {-1, error_number()};
  // The last holder may just have moved the folder away.
  if (identity_of(folder).value != identity) {
    ReleaseMutex(mutex.get());
    return try_lock_folder(folder);
  }
  return {reinterpret_cast<std::intptr_t>(mutex.release())};
}

void unlock_folder(std::intptr_t lock) { ReleaseMutex(Handle(id(lock)).get()); }

}  // namespace tarnvel::port
