/*
 * Wraps the system's file calls, most of them answering with a Result in place of errno. Calls
 * that take a name go through onPath(): CallPath turns folder and name into a descriptor and a
 * text that the system accepts, and the call is repeated while signals interrupt it. Reads,
 * writes, sync and setLength() work on an open handle and use repeated() instead. rename() and
 * exchange() need two names, so they build the second CallPath themselves.
 */
#include "native/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cstring>
#include <memory>

namespace tarv::native {

// The header writes the number out; this ties it to the constant that the *at calls know. As it is
// negative, Handle doesn't try to close it.
static_assert(currentFolder.fd() == AT_FDCWD);

void Handle::closeFd(int fd) {
  ::close(fd);
}

namespace {

// A path as system calls take it: ended by NUL and shorter than PATH_MAX. What is longer is walked down to,
// folder by folder.
class CallPath {
 public:
  // Each round opens the longest leading part that fits and goes on below it. With a PATH_MAX of
  // 4096, take 5000 characters whose last slash within reach is at 4090: the first 4090 are opened
  // as a folder, and the 909 behind the slash become the new path.
  CallPath(const Handle& folder, std::string_view path) : fd_(folder.fd()) {
    // The system would stop at the NUL and act on another, shorter name.
    if (path.contains('\0')) {
      error_ = EILSEQ;
      return;
    }
    while (path.size() >= sizeof text_) {
      auto cut = path.rfind('/', sizeof text_ - 1);
      // No folder part to split off: a single name fills the whole buffer.
      if (cut == path.npos || cut == 0) {
        error_ = ENAMETOOLONG;
        return;
      }
      copy(path.substr(0, cut));
      // O_PATH needs no right to read the folder. The new one is opened relative to the old before
      // the assignment closes the old.
      walked_ = Handle(::openat(fd_, text_, O_PATH | O_DIRECTORY | O_CLOEXEC));
      if (!walked_) {
        error_ = errno;
        return;
      }
      fd_ = walked_.fd();
      // All slashes at the cut must go, because a rest that began with one would start again at
      // the root. min() covers the case that nothing but slashes is left.
      path.remove_prefix(std::min(path.find_first_not_of('/', cut), path.size()));
    }
    copy(path);
  }

  int error() const { return error_; }
  int fd() const { return fd_; }
  const char* text() const { return text_; }

 private:
  void copy(std::string_view path) {
    std::memcpy(text_, path.data(), path.size());
    text_[path.size()] = '\0';
  }

  int error_ = 0;
  int fd_;
  // Keeps the folder that fd_ refers to open after a walk; empty when the path fitted at once.
  Handle walked_;
  char text_[PATH_MAX];
};

// Calls `operation(fd, text)`, which answers -1 on failure.
template <class Operation>
Result<int> onPath(const Handle& folder, std::string_view path, Operation operation) {
  // Has to live until the operation is over: it owns the text and perhaps the descriptor.
  CallPath call(folder, path);
  if (call.error()) return failure(call.error());
  int answer;
  // The operation must leave errno as its failing call set it; the loop and lastFailure() both
  // read it.
  do {
    answer = operation(call.fd(), call.text());
  } while (answer < 0 && errno == EINTR);
  if (answer < 0) return lastFailure();
  return answer;
}

Result<> nothing(Result<int> result) {
  if (!result) return std::unexpected(result.error());
  return {};
}

// For calls on an open handle. A transfer that was cut off midway answers with its count, not -1,
// so it is returned and not repeated.
template <class Operation>
auto repeated(Operation operation) {
  decltype(operation()) answer;
  do {
    answer = operation();
  } while (answer < 0 && errno == EINTR);
  return answer;
}

Result<> done(int answer) {
  if (answer < 0) return lastFailure();
  return {};
}

Result<std::size_t> moved(ssize_t answer) {
  if (answer < 0) return lastFailure();
  return static_cast<std::size_t>(answer);
}

FileKind kindOf(unsigned mode) {
  switch (mode & S_IFMT) {
    case S_IFREG:
      return FileKind::regular;
    case S_IFDIR:
      return FileKind::folder;
    case S_IFLNK:
      return FileKind::link;
    default:
      return FileKind::other;
  }
}

std::int64_t nanoseconds(const statx_timestamp& time) {
  return time.tv_sec * 1'000'000'000 + time.tv_nsec;
}

// For one and the same hash, different values give different results: multiplying by an odd number
// modulo 2^64 and the xor with the shifted upper half can both be undone. So two inodes of one
// device don't share an id.
std::uint64_t mix(std::uint64_t hash, std::uint64_t value) {
  hash = (hash ^ value) * 0x9e3779b97f4a7c15u;
  return hash ^ (hash >> 32);
}

FileInfo infoOf(const struct statx& found) {
  // Asked once per process; a later change of the effective user doesn't show in `ours`.
  static const uid_t self = geteuid();
  // No birth time: on overlayfs a folder gets a new one when the first file in it changes.
  std::uint64_t device = makedev(found.stx_dev_major, found.stx_dev_minor);
  // Inode numbers are unique only within a file system, so the id takes in the device too.
  return {
      .kind = kindOf(found.stx_mode),
      .mode = found.stx_mode & 07777u,
      .ours = found.stx_uid == self,
      .size = found.stx_size,
      .links = found.stx_nlink,
      .modifiedNs = nanoseconds(found.stx_mtime),
      .changedNs = nanoseconds(found.stx_ctime),
      .id = mix(mix(1, device), found.stx_ino),
  };
}

constexpr unsigned wanted = STATX_BASIC_STATS;

}  // namespace

Result<Handle> open(const Handle& folder, std::string_view path, const OpenOptions& options) {
  // O_NONBLOCK keeps the open of a named pipe from waiting, and O_NOCTTY keeps a terminal from
  // becoming the controlling one. O_NONBLOCK stays on the handle, so reading an empty pipe that
  // has a writer gives EAGAIN.
  int flags = O_CLOEXEC | O_NOCTTY | O_NONBLOCK;
  switch (options.access) {
    case Access::read:
      flags |= O_RDONLY;
      break;
    case Access::write:
      flags |= O_WRONLY;
      break;
    case Access::readWrite:
      flags |= O_RDWR;
      break;
    case Access::pass:
      // Beside O_PATH the kernel heeds only O_CLOEXEC, O_DIRECTORY and O_NOFOLLOW: create and
      // truncate have no effect here.
      flags |= O_PATH;
      break;
    case Access::append:
      flags |= O_WRONLY | O_APPEND;
      break;
  }
  if (options.create != Create::no) flags |= O_CREAT;
  // With O_EXCL a link at the last name counts as existing, even one that leads nowhere.
  if (options.create == Create::newOnly) flags |= O_EXCL;
  if (options.truncate) flags |= O_TRUNC;
  if (options.folder) flags |= O_DIRECTORY;
  if (!options.followLinks) flags |= O_NOFOLLOW;
  auto fd =
      onPath(folder, path, [&](int at, const char* text) { return ::openat(at, text, flags, options.mode); });
  if (!fd) return std::unexpected(fd.error());
  return Handle(*fd);
}

Result<FileInfo> stat(const Handle& file) {
  struct statx found;
  if (::statx(file.fd(), "", AT_EMPTY_PATH, wanted, &found) < 0) return lastFailure();
  return infoOf(found);
}

Result<FileInfo> statAt(const Handle& folder, std::string_view path, bool followLinks) {
  struct statx found;
  int flags = followLinks ? 0 : AT_SYMLINK_NOFOLLOW;
  auto answer = onPath(folder, path,
                       [&](int at, const char* text) { return ::statx(at, text, flags, wanted, &found); });
  if (!answer) return std::unexpected(answer.error());
  return infoOf(found);
}

// Leaves the handle's own position alone, so it doesn't disturb a write() on the same handle.
Result<std::size_t> readAt(const Handle& file, std::span<char> buffer, std::uint64_t offset) {
  return moved(
      repeated([&] { return ::pread(file.fd(), buffer.data(), buffer.size(), static_cast<off_t>(offset)); }));
}

// On Linux a handle opened with Access::append ignores the offset and adds at the end.
Result<std::size_t> writeAt(const Handle& file, std::string_view bytes, std::uint64_t offset) {
  return moved(
      repeated([&] { return ::pwrite(file.fd(), bytes.data(), bytes.size(), static_cast<off_t>(offset)); }));
}

Result<std::size_t> write(const Handle& file, std::string_view bytes) {
  return moved(repeated([&] { return ::write(file.fd(), bytes.data(), bytes.size()); }));
}

Result<> sync(const Handle& file) {
  return done(repeated([&] { return ::fsync(file.fd()); }));
}

Result<> setLength(const Handle& file, std::uint64_t length) {
  return done(repeated([&] { return ::ftruncate(file.fd(), static_cast<off_t>(length)); }));
}

// Reports no failure. When owner and group together are refused, the second try passes -1 as the
// owner, which leaves that unchanged and sets the group alone.
void copyOwner(const Handle& from, const Handle& to) {
  struct ::stat info;
  if (::fstat(from.fd(), &info) != 0) return;
  // The group alone may be allowed where the owner is not.
  if (::fchown(to.fd(), info.st_uid, info.st_gid) != 0)
    static_cast<void>(::fchown(to.fd(), static_cast<uid_t>(-1), info.st_gid) != 0);
}

void copyAttributes(const Handle& from, const Handle& to) {
  constexpr std::string_view accessList = "system.posix_acl_access";
  // The new file may have inherited one from its folder.
  ::fremovexattr(to.fd(), accessList.data());
  // Linux limits both the list of names and a single value to 64 KiB, so no call needs a second
  // try with more room.
  std::string names(64u << 10, '\0'), value = names;
  const ssize_t length = ::flistxattr(from.fd(), names.data(), names.size());
  // The names stand one behind another, each with its NUL: after "user.a" at 0 the next begins at
  // 7. A failed listing gives -1, and the loop doesn't run.
  for (ssize_t at = 0; at < length;) {
    const std::string_view name = names.data() + at;
    at += static_cast<ssize_t>(name.size()) + 1;
    // Whatever else a file carries stays behind, its capabilities (security.capability) for one.
    if (!name.starts_with("user.") && name != accessList && name != "security.selinux") continue;
    const ssize_t size = ::fgetxattr(from.fd(), name.data(), value.data(), value.size());
    if (size >= 0) ::fsetxattr(to.fd(), name.data(), value.data(), static_cast<std::size_t>(size), 0);
  }
}

Result<> setMode(const Handle& file, std::uint32_t mode) {
  return done(::fchmod(file.fd(), mode));
}

Result<> makeFolder(const Handle& folder, std::string_view path, std::uint32_t mode) {
  return nothing(onPath(folder, path, [&](int at, const char* text) { return ::mkdirat(at, text, mode); }));
}

Result<> makeLink(std::string_view target, const Handle& folder, std::string_view path) {
  // symlinkat() needs a NUL at the end, which a string_view doesn't promise. The target is stored
  // as text and need not exist.
  std::string stored(target);
  return nothing(
      onPath(folder, path, [&](int at, const char* text) { return ::symlinkat(stored.c_str(), at, text); }));
}

namespace {

// For file systems that know no rename to a free name (NFS, 9p). A hard link never takes a name that is in
// use; folders have none, so that all we can do is look first.
int moveToFreeName(int fromFolder, const char* from, int toFolder, const char* to) {
  // Claiming the new name and finding it taken are one step here. Until the old name is removed,
  // the file has both.
  if (::linkat(fromFolder, from, toFolder, to, 0) == 0) {
    ::unlinkat(fromFolder, from, 0);
    return 0;
  }
  if (errno == EEXIST) return -1;
  struct ::stat info;
  // A find becomes EEXIST. Only ENOENT, a free name, lets the rename go ahead; other failures of
  // the look are passed on.
  if (::fstatat(toFolder, to, &info, AT_SYMLINK_NOFOLLOW) == 0) errno = EEXIST;
  return errno == ENOENT ? ::renameat(fromFolder, from, toFolder, to) : -1;
}

}  // namespace

Result<> rename(const Handle& fromFolder, std::string_view from, const Handle& toFolder, std::string_view to,
                bool replace) {
  // Resolved outside the lambda, because onPath() may run that more than once.
  CallPath target(toFolder, to);
  if (target.error()) return failure(target.error());
  return nothing(onPath(fromFolder, from, [&](int at, const char* text) {
    const int answer = ::renameat2(at, text, target.fd(), target.text(),
                                   replace ? 0 : static_cast<unsigned>(RENAME_NOREPLACE));
    // EINVAL is how a file system refuses RENAME_NOREPLACE. Moving a folder into itself gives it
    // too, and then fails in the fallback as well.
    if (answer == 0 || replace || errno != EINVAL) return answer;
    return moveToFreeName(at, text, target.fd(), target.text());
  }));
}

Result<> exchange(const Handle& folder, std::string_view one, std::string_view other) {
  CallPath target(folder, other);
  if (target.error()) return failure(target.error());
  return nothing(onPath(folder, one, [&](int at, const char* text) {
    const int answer = ::renameat2(at, text, target.fd(), target.text(), RENAME_EXCHANGE);
    // EINVAL from the file system and ENOSYS from a kernel without the call become the one code
    // that means "not supported".
    if (answer < 0 && (errno == EINVAL || errno == ENOSYS)) errno = EOPNOTSUPP;
    return answer;
  }));
}

// A link is removed itself, not what it points to.
Result<> removeFile(const Handle& folder, std::string_view path) {
  return nothing(onPath(folder, path, [](int at, const char* text) { return ::unlinkat(at, text, 0); }));
}

// Only an empty folder can be removed.
Result<> removeFolder(const Handle& folder, std::string_view path) {
  return nothing(
      onPath(folder, path, [](int at, const char* text) { return ::unlinkat(at, text, AT_REMOVEDIR); }));
}

Result<std::vector<Entry>> list(const Handle& folder) {
  // A handle of its own, so that two lists of one folder don't share a position.
  int fd = ::openat(folder.fd(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (fd < 0) return lastFailure();
  std::unique_ptr<DIR, int (*)(DIR*)> stream(::fdopendir(fd), ::closedir);
  if (!stream) {
    // After a failed fdopendir() the descriptor is still ours to close, and close() may change
    // errno.
    int code = errno;
    ::close(fd);
    return failure(code);
  }
  std::vector<Entry> entries;
  for (;;) {
    // readdir() answers null at the end and on failure alike; only errno tells them apart. It is
    // cleared in each round because the work on the entry before may have set it.
    errno = 0;
    dirent* found = ::readdir(stream.get());
    if (!found) break;
    std::string_view name = found->d_name;
    if (name == "." || name == "..") continue;
    // DTTOIF moves the type to its place in a mode: DT_DIR, 4, becomes 4 << 12 = 040000, which is
    // S_IFDIR.
    FileKind kind = kindOf(DTTOIF(found->d_type));
    if (found->d_type == DT_UNKNOWN) {
      if (auto info = statAt(folder, name, false)) kind = info->kind;
    }
    entries.push_back({std::string(name), kind});
  }
  if (errno) return lastFailure();
  return entries;
}

Result<std::string> readLink(const Handle& folder, std::string_view path) {
  char target[PATH_MAX];
  auto length = onPath(folder, path, [&](int at, const char* text) {
    // No NUL is written behind the target; the length alone tells where it ends.
    return static_cast<int>(::readlinkat(at, text, target, sizeof target));
  });
  if (!length) return std::unexpected(length.error());
  return std::string(target, static_cast<std::size_t>(*length));
}

// Opens the object and lets the kernel name it: its link below /proc/self/fd holds the absolute
// path with all links resolved. So /proc must be mounted, but no right to read the object is
// needed.
Result<std::string> realPath(const Handle& folder, std::string_view path) {
  if (path.empty()) path = ".";
  auto fd =
      onPath(folder, path, [](int at, const char* text) { return ::openat(at, text, O_PATH | O_CLOEXEC); });
  if (!fd) return std::unexpected(fd.error());
  Handle found(*fd);
  auto real = readLink(currentFolder, "/proc/self/fd/" + std::to_string(found.fd()));
  // The system names what was deleted in the meantime with a mark behind its old path.
  if (real && real->ends_with(" (deleted)")) {
    // A living file may have a name that really ends like this, so the link count decides.
    auto info = stat(found);
    if (!info || info->links == 0) return failure(ENOENT);
  }
  return real;
}

}  // namespace tarv::native
