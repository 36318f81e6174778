/*
 * Helpers for files and folders on top of the I/O object that io() gives at each call, so an
 * object put in its place by a test is used here too. Names are looked up from an open folder.
 * Many functions pass one call through; the others add loops around short reads and writes, checks
 * of what kind of file is there, and walks over whole paths and trees. Errors go back to the
 * caller as they come, except where a check gives its own or the two functions at the end
 * translate them.
 */
#include "engine/base/files/files.h"

#include "engine/base/files/io.h"
#include "native/paths.h"

namespace tarv::fs {

using native::Access;
using native::Create;
using runtime::io;

Result<File> open(const Folder& folder, std::string_view name, const OpenOptions& options) {
  return io().open(folder, name, options);
}

Result<File> openFile(const Folder& folder, std::string_view name, bool writable) {
  return io().open(folder, name, {.access = writable ? Access::readWrite : Access::read});
}

Result<Folder> openDir(const Folder& folder, std::string_view name) {
  return io().open(folder, name, {.folder = true});
}

Result<> makePrivate(const File& file) {
  // A folder needs the execute bit as well, or its owner could not enter it.
  std::uint32_t mode = TRY(io().stat(file)).isFolder() ? 0700 : 0600;
  // Asks for the mode afterwards, because a file system can accept the change and not keep it.
  if (!io().setMode(file, mode) || !TRY(io().stat(file)).isPrivate()) {
    return fail(Error::PrivateStatePermissionsUnsupported);
  }
  return {};
}

// Sets the mode that the file already has, which alters no permission but is refused on a
// read-only file system. Any other error, such as that of a file owned by someone else, counts as
// not frozen.
bool isFrozen(const File& file) {
  const auto info = io().stat(file);
  const auto same = info ? io().setMode(file, info->mode) : fail(info.error());
  return !same && same.error() == Error::ReadOnlyFileSystem;
}

Result<File> openRegularFile(const Folder& folder, std::string_view name, const RegularFileOptions& options) {
  auto isWanted = [&](const FileInfo& info) {
    return info.isFile() && (options.severalLinks || info.links == 1);
  };
  // Looked at before it is opened, because opening a device can already do something.
  if (!isWanted(TRY(io().statAt(folder, name, options.followLinks)))) return fail(Error::DurablePathUnsafe);
  File file = TRY(io().open(folder, name, {.access = options.access, .followLinks = options.followLinks}));
  // Checked once more on the open file, since the entry may have been exchanged after the first
  // look.
  if (!isWanted(TRY(io().stat(file)))) return fail(Error::DurablePathUnsafe);
  return file;
}

// Describes a link itself, while statTarget describes what it leads to.
Result<FileInfo> statPath(const Folder& folder, std::string_view name) {
  return io().statAt(folder, name, false);
}
Result<FileInfo> statTarget(const Folder& folder, std::string_view name) {
  return io().statAt(folder, name, true);
}
Result<FileInfo> statFile(const File& file) {
  return io().stat(file);
}
Result<std::uint64_t> fileLength(const File& file) {
  return TRY(io().stat(file)).size;
}
// False for a link that leads nowhere, and also when the lookup fails for another reason than a
// missing entry.
bool exists(const Folder& folder, std::string_view name) {
  return io().statAt(folder, name, true).has_value();
}

Result<std::string> readFile(const Folder& folder, std::string_view name, const ReadOptions& options) {
  auto opened = io().open(folder, name, {.followLinks = options.followLinks});
  if (!opened) {
    bool refusedLink = !options.followLinks && opened.error() == Error::SymLinkLoop;
    return fail(refusedLink ? Error::DurablePathUnsafe : opened.error());
  }
  // The checks are made on the open file, so they hold for the very file that is read below,
  // whatever happens to its name.
  FileInfo info = TRY(io().stat(*opened));
  if (info.isFolder()) return fail(Error::IsDir);
  if (!info.isFile()) return fail(Error::DurablePathUnsafe);
  if (options.ownerOnly) {
    // A second hard link would be another name for the same content, outside the caller's view.
    if (info.links != 1) return fail(Error::DurablePathUnsafe);
    if (!info.isPrivate()) return fail(Error::PrivateStatePermissionsUnsupported);
  }
  return readWhole(*opened, options.limit);
}

Result<std::string> readWhole(const File& file, std::size_t limit) {
  std::uint64_t size = TRY(fileLength(file));
  if (size > limit) return fail(Error::StreamTooLong);
  // One byte more than the size shows the end with the first read; files of /proc say 0 and have content.
  std::string text;
  std::size_t length = 0;
  // A file of 5000 bytes gets room for 5001 and is done in one round. One that says 0 but has
  // 10,000 gets 4096, 4096 and 8192, as the room doubles the length from then on.
  std::size_t room = std::max<std::size_t>(size + 1, 4096);
  for (;;) {
    text.resize(length + room);
    std::size_t got = TRY(readAllAt(file, {text.data() + length, room}, length));
    length += got;
    // The size above may have been 0 or the file may have grown, so the limit is checked against
    // what was read.
    if (length > limit) return fail(Error::StreamTooLong);
    // readAllAt fills the room unless the file ends, so less than that is the end.
    if (got < room) break;
    room = length;
  }
  text.resize(length);
  return text;
}

// One read may give less than asked for, so this goes on until the buffer is full or the file
// ends. A result shorter than the buffer is no error.
Result<std::size_t> readAllAt(const File& file, std::span<char> buffer, std::uint64_t offset) {
  std::size_t length = 0;
  while (length < buffer.size()) {
    std::size_t got = TRY(io().readAt(file, buffer.subspan(length), offset + length));
    if (got == 0) break;
    length += got;
  }
  return length;
}

Result<> writeAllAt(const File& file, std::string_view bytes, std::uint64_t offset) {
  while (!bytes.empty()) {
    std::size_t written = TRY(io().writeAt(file, bytes, offset));
    // Without this a write that takes nothing would repeat forever.
    if (written == 0) return fail(Error::InputOutput);
    bytes.remove_prefix(written);
    offset += written;
  }
  return {};
}

// Writes at the handle's own position, which moves along with each call, so unlike writeAllAt it
// needs no offset.
Result<> writeAll(const File& file, std::string_view bytes) {
  while (!bytes.empty()) {
    std::size_t written = TRY(io().write(file, bytes));
    if (written == 0) return fail(Error::InputOutput);
    bytes.remove_prefix(written);
  }
  return {};
}

// The old content is gone once the file is open, so an error later leaves only part of the new.
// `mode` matters only when the file is made here.
Result<> writeFile(const Folder& folder, std::string_view name, std::string_view bytes, std::uint32_t mode) {
  File file = TRY(io().open(
      folder, name, {.access = Access::write, .create = Create::ifMissing, .truncate = true, .mode = mode}));
  return writeAll(file, bytes);
}

Result<> writeNewFile(std::string_view path, std::string_view bytes) {
  // An existing file is an error and keeps its content.
  File file = TRY(io().open(here, path, {.access = Access::write, .create = Create::newOnly}));
  TRY(writeAll(file, bytes));
  return io().sync(file);
}

Result<> makeDir(const Folder& folder, std::string_view name, std::uint32_t mode) {
  return io().makeFolder(folder, name, mode);
}

Result<> makePathRecursive(std::string_view path) {
  auto make = [](const Folder& folder, std::string_view name) -> Result<> {
    auto made = io().makeFolder(folder, name, 0777);
    return made || made.error() == Error::PathAlreadyExists ? Result<>() : made;
  };
  // Often only the last folder is missing, or none, and this one call is enough. Only
  // FileNotFound, a missing folder further up, leads to the walk.
  auto made = make(here, path);
  if (made || made.error() != Error::FileNotFound) return made;
  // Down from the top, one open folder after the other: no path is too deep for this.
  Folder folder =
      TRY(io().open(here, path.starts_with('/') ? "/" : ".", {.access = Access::pass, .folder = true}));
  for (;;) {
    // Skips repeated slashes and those at the end: "a//b/" gives "a", then "b", then an empty
    // name, which ends the loop. The minimum covers a rest without any other character.
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    std::string_view name = path.substr(0, path.find('/'));
    path.remove_prefix(name.size());
    if (name.empty()) return {};
    TRY(make(folder, name));
    // make accepts an entry that already exists; if that is a file, opening it as a folder fails
    // here.
    folder = TRY(io().open(folder, name, {.access = Access::pass, .folder = true}));
  }
}

Result<> renameEntry(const Folder& fromFolder, std::string_view from, const Folder& toFolder,
                     std::string_view to) {
  return io().rename(fromFolder, from, toFolder, to, true);
}

Result<> deleteFile(const Folder& folder, std::string_view name) {
  return io().removeFile(folder, name);
}

Result<> deleteTree(const Folder& folder, std::string_view name) {
  // Files and links go with this call, so a link to a folder is removed and its target left alone.
  // A missing entry counts as done.
  auto removed = io().removeFile(folder, name);
  if (removed || removed.error() == Error::FileNotFound) return {};
  if (removed.error() != Error::IsDir) return removed;
  // Another process may add to the folder or remove from it meanwhile.
  for (;;) {
    // If a link has taken the folder's place meanwhile, following it would delete the content of
    // another folder.
    auto opened = io().open(folder, name, {.folder = true, .followLinks = false});
    if (!opened && opened.error() == Error::FileNotFound) return {};
    Folder below = TRY(std::move(opened));
    for (auto& entry : TRY(io().list(below))) TRY(deleteTree(below, entry.name));
    removed = io().removeFolder(folder, name);
    if (removed || removed.error() == Error::FileNotFound) return {};
    // Something was added after the list was read, so the folder is listed and emptied again.
    if (removed.error() != Error::DirNotEmpty) return removed;
  }
}

Result<std::vector<Entry>> list(const Folder& folder) {
  auto entries = TRY(io().list(folder));
  // The system gives entries in no fixed order; sorted by name they come the same way each time.
  std::ranges::sort(entries, {}, &Entry::name);
  return entries;
}

Result<std::string> readLink(const Folder& folder, std::string_view name) {
  return io().readLink(folder, name);
}
Result<> sync(const File& file) {
  return io().sync(file);
}

// Reduces the many errors of the system to the few that a store tells apart. What is not listed
// becomes Io.
Error toStoreError(Error error) {
  switch (error) {
    case Error::DiskQuota:
    case Error::NoSpaceLeft:
      return Error::NoSpace;
    case Error::FileTooBig:
      return Error::TooBig;
    case Error::AccessDenied:
    case Error::PermissionDenied:
    case Error::SymLinkLoop:
    case Error::NotDir:
    case Error::BadPathName:
    case Error::IsDir:
      return Error::Refused;
    case Error::Canceled:
      return Error::Canceled;
    case Error::PathAlreadyExists:
    case Error::DirNotEmpty:
      return Error::AlreadyExists;
    case Error::FileNotFound:
      return Error::NotFound;
    case Error::ReadOnlyFileSystem:
      return Error::ReadOnly;
    default:
      return Error::Io;
  }
}

// Takes both the system's errors and those of toStoreError. NotFound, AlreadyExists and Canceled
// have no case here and become Io.
Error toStdFileError(Error error) {
  switch (error) {
    case Error::TooBig:
    case Error::FileTooBig:
      return Error::FileTooBig;
    case Error::NoSpace:
    case Error::NoSpaceLeft:
      return Error::NoSpaceLeft;
    case Error::Refused:
    case Error::AccessDenied:
      return Error::AccessDenied;
    case Error::ReadOnly:
    case Error::ReadOnlyFileSystem:
      return Error::ReadOnlyFileSystem;
    default:
      return Error::Io;
  }
}

}  // namespace tarv::fs
