/*
 * Turns a system error number into the engine's error by one switch over errno values.
 * fromSystem() sends the error of a failed native result through it, so its callers deal with
 * engine errors alone. The mapping loses detail: some numbers share one error, and the number
 * itself is not kept.
 */
#include "engine/base/system/system_error.h"

#include <cerrno>

namespace tarv {

Error errorFromSystem(native::SystemError error) {
  switch (static_cast<int>(error)) {
    case 0:
      return Error::None;
    case ENOENT:
      return Error::FileNotFound;
    case EEXIST:
      return Error::PathAlreadyExists;
    case ENOTDIR:
      return Error::NotDir;
    case EISDIR:
      return Error::IsDir;
    case ENOTEMPTY:
      return Error::DirNotEmpty;
    // EACCES and EPERM stay apart: executing a file without execute permission gives EACCES, and
    // so AccessDenied.
    case EACCES:
      return Error::AccessDenied;
    case EPERM:
      return Error::PermissionDenied;
    case ELOOP:
      return Error::SymLinkLoop;
    case EILSEQ:
      return Error::BadPathName;
    case ENAMETOOLONG:
      return Error::NameTooLong;
    case EROFS:
      return Error::ReadOnlyFileSystem;
    case ENOSPC:
      return Error::NoSpaceLeft;
    case EDQUOT:
      return Error::DiskQuota;
    case EFBIG:
      return Error::FileTooBig;
    case EIO:
      return Error::InputOutput;
    case EBUSY:
      return Error::DeviceBusy;
    case ETXTBSY:
      return Error::FileBusy;
    case ENODEV:
    case ENXIO:
      return Error::NoDevice;
    case EXDEV:
      return Error::CrossDevice;
    case EMLINK:
      return Error::LinkQuotaExceeded;
    case EMFILE:
      return Error::ProcessFdQuotaExceeded;
    case ENFILE:
      return Error::SystemFdQuotaExceeded;
    case ENOMEM:
      return Error::SystemResources;
    // On Linux EWOULDBLOCK is the same number, so a case of its own would not compile.
    case EAGAIN:
      return Error::WouldBlock;
    case ESPIPE:
      return Error::Unseekable;
    case ENOEXEC:
      return Error::InvalidExe;
    case ESRCH:
      return Error::ProcessNotFound;
    case ENOLCK:
      return Error::LockUnsupported;
    case EOPNOTSUPP:
      return Error::OperationUnsupported;
    case ECANCELED:
      return Error::Canceled;
    case EPIPE:
      return Error::BrokenPipe;

    case EADDRINUSE:
      return Error::AddressInUse;
    case EADDRNOTAVAIL:
      return Error::AddressUnavailable;
    case EAFNOSUPPORT:
      return Error::AddressFamilyUnsupported;
    case ENETDOWN:
      return Error::NetworkDown;
    case ENETUNREACH:
      return Error::NetworkUnreachable;
    case EHOSTUNREACH:
      return Error::HostUnreachable;
    case ECONNREFUSED:
      return Error::ConnectionRefused;
    case ECONNRESET:
      return Error::ConnectionResetByPeer;
    case ECONNABORTED:
      return Error::ConnectionAborted;
    case ETIMEDOUT:
      return Error::ConnectionTimedOut;
    case ENOTCONN:
      return Error::SocketUnconnected;
    // A non-blocking connect reports the first when it starts, and the second when asked again
    // before it is done.
    case EINPROGRESS:
    case EALREADY:
      return Error::ConnectionPending;
    case EMSGSIZE:
      return Error::MessageOversize;
    // A number without a case, such as EINVAL, ends here, and the caller can no longer tell which
    // one it was.
    default:
      return Error::Unexpected;
  }
}

}  // namespace tarv
