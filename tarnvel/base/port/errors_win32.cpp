/*
 * Translates Windows and Winsock error codes into `errno` values, so that callers test the same
 * numbers on every system. Several codes share one value, so the translation cannot be turned
 * back. `throw_last_error` sends the current error through the same table before it throws.
 */
#include <winsock2.h>

#include <cerrno>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/win32.h"

namespace tarnvel {

int error_number(DWORD error) {
  switch (error) {
    case ERROR_SUCCESS:
      return 0;
    case ERROR_FILE_NOT_FOUND:
    case ERROR_PATH_NOT_FOUND:
    case ERROR_INVALID_DRIVE:
    case ERROR_INVALID_NAME:
    case ERROR_BAD_PATHNAME:
    case ERROR_BAD_NETPATH:
    case ERROR_BAD_NET_NAME:
      return ENOENT;
    case ERROR_DIRECTORY:
      return ENOTDIR;
    case ERROR_FILE_EXISTS:
    case ERROR_ALREADY_EXISTS:
      return EEXIST;
    case ERROR_ACCESS_DENIED:
    case WSAEACCES:
      return EACCES;
    // Kept apart from EACCES, though the Windows file calls retry on both, since either may pass
    // when another program lets go.
    case ERROR_SHARING_VIOLATION:
    case ERROR_USER_MAPPED_FILE:
      return EBUSY;
    // A lock that another holds arrives here as EAGAIN, which `File::try_lock` turns into
    // EWOULDBLOCK.
    case ERROR_LOCK_VIOLATION:
    case WSAEWOULDBLOCK:
      return EAGAIN;
    case ERROR_WRITE_PROTECT:
      return EROFS;
    case ERROR_DISK_FULL:
    case ERROR_HANDLE_DISK_FULL:
      return ENOSPC;
    case ERROR_DIR_NOT_EMPTY:
      return ENOTEMPTY;
    case ERROR_NOT_SAME_DEVICE:
      return EXDEV;
    case ERROR_FILENAME_EXCED_RANGE:
      return ENAMETOOLONG;
    case ERROR_CANT_RESOLVE_FILENAME:
      return ELOOP;
    case ERROR_BAD_EXE_FORMAT:
    case ERROR_EXE_MACHINE_TYPE_MISMATCH:
      return ENOEXEC;
    case ERROR_NOT_ENOUGH_MEMORY:
    case ERROR_OUTOFMEMORY:
    case WSAENOBUFS:
      return ENOMEM;
    case ERROR_TOO_MANY_OPEN_FILES:
    case WSAEMFILE:
      return EMFILE;
    case ERROR_INVALID_PARAMETER:
    case WSAEINVAL:
      return EINVAL;
    case ERROR_BROKEN_PIPE:
    case ERROR_NO_DATA:
    case WSAESHUTDOWN:
      return EPIPE;
    case WSAEADDRINUSE:
      return EADDRINUSE;
    case WSAECONNREFUSED:
      return ECONNREFUSED;
    case WSAECONNRESET:
      return ECONNRESET;
    case WSAECONNABORTED:
      return ECONNABORTED;
    case WSAETIMEDOUT:
      return ETIMEDOUT;
    case WSAENETDOWN:
    case WSAENETUNREACH:
      return ENETUNREACH;
    case WSAEHOSTUNREACH:
      return EHOSTUNREACH;
    // A code without a case still counts as a failure: 0 is for ERROR_SUCCESS alone.
    default:
      return EIO;
  }
}

// Call it straight after the failed call, before another one can change the error.
void throw_last_error(std::string_view what) { throw_os_error(error_number(), what); }

}  // namespace tarnvel
