// Files and folders as the system gives them, every name taken relative to an open folder.
// A name may be a whole path, relative or absolute, of any length; it never holds a NUL byte.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "native/errors.h"
#include "native/handle.h"

namespace tarv::native {

// The folder that relative paths start from: the process's current one.
inline constexpr Handle currentFolder{-100};

enum class Access : std::uint8_t {
  read,
  write,
  readWrite,
  append,
  pass,  // only to look at it and to reach what lies below: needs no right to read it
};
enum class Create : std::uint8_t { no, ifMissing, newOnly };

struct OpenOptions {
  Access access = Access::read;
  Create create = Create::no;
  bool truncate = false;
  bool folder = false;        // it must be a folder (else ENOTDIR)
  bool followLinks = true;    // for the last name only; a refused link is ELOOP, or ENOTDIR for a folder
  std::uint32_t mode = 0666;  // of a file made here, less the umask
};

enum class FileKind : std::uint8_t { regular, folder, link, other };

struct FileInfo {
  FileKind kind = FileKind::other;
  std::uint32_t mode = 0;  // the permission bits, 07777
  bool ours = false;       // the user who runs this process owns it
  std::uint64_t size = 0;
  std::uint64_t links = 0;
  std::int64_t modifiedNs = 0;
  std::int64_t changedNs = 0;
  std::uint64_t id = 0;  // equal ids are the same object, as long as somebody holds it open

  bool isFile() const { return kind == FileKind::regular; }
  bool isFolder() const { return kind == FileKind::folder; }
  bool isLink() const { return kind == FileKind::link; }
  bool isPrivate() const { return ours && (mode & 077) == 0; }
  bool othersCanWrite() const { return (mode & 022) != 0; }
  bool readOnly() const { return (mode & 0200) == 0; }
};

struct Entry {
  std::string name;
  FileKind kind = FileKind::other;
};

// Never waits for the other end of a named pipe: look at the kind before reading.
Result<Handle> open(const Handle& folder, std::string_view path, const OpenOptions& options = {});
Result<FileInfo> stat(const Handle& file);
Result<FileInfo> statAt(const Handle& folder, std::string_view path, bool followLinks);

// One call each: they may move fewer bytes than asked for; 0 bytes read is the end of the file.
Result<std::size_t> readAt(const Handle& file, std::span<char> buffer, std::uint64_t offset);
Result<std::size_t> writeAt(const Handle& file, std::string_view bytes, std::uint64_t offset);
// At the handle's own position, or at the end when it was opened to append.
Result<std::size_t> write(const Handle& file, std::string_view bytes);

Result<> sync(const Handle& file);
Result<> setLength(const Handle& file, std::uint64_t length);
Result<> setMode(const Handle& file, std::uint32_t mode);
// Gives a file the owner and group of another, as far as this process may. Clears the set-id bits.
void copyOwner(const Handle& from, const Handle& to);
// The same for its access list, security label and the user's own attributes. Comes before setMode().
void copyAttributes(const Handle& from, const Handle& to);

Result<> makeFolder(const Handle& folder, std::string_view path, std::uint32_t mode);
Result<> makeLink(std::string_view target, const Handle& folder, std::string_view path);
// Replaces what stands at the new name, in one step; with `replace` off that is EEXIST.
Result<> rename(const Handle& fromFolder, std::string_view from, const Handle& toFolder, std::string_view to,
                bool replace = true);
// Swaps what stands at two names of a folder, in one step. EOPNOTSUPP: this file system can't.
Result<> exchange(const Handle& folder, std::string_view one, std::string_view other);
Result<> removeFile(const Handle& folder, std::string_view path);
Result<> removeFolder(const Handle& folder, std::string_view path);

// Without "." and "..", in the system's order.
Result<std::vector<Entry>> list(const Handle& folder);
Result<std::string> readLink(const Handle& folder, std::string_view path);
// The absolute path without links; an empty path names the folder itself.
Result<std::string> realPath(const Handle& folder, std::string_view path);

}  // namespace tarv::native
