// Files as the engine uses them: whole reads and writes by name in an open folder, through runtime::io().
//
// A name may be a path, relative to the folder or absolute: fs::readFile(fs::here, path). All of fs, durable
// and paths fail with the same names: FileNotFound, PathAlreadyExists, AccessDenied, SymLinkLoop, NoSpaceLeft
// ...
#pragma once

#include "engine/base/error.h"
#include "native/file.h"

namespace tarv::fs {

using File = native::Handle;
using Folder = native::Handle;
using native::Entry;
using native::FileInfo;
using native::FileKind;
using native::OpenOptions;

// The folder that relative paths start from: the process's current one.
inline constexpr const Folder& here = native::currentFolder;

Result<File> open(const Folder& folder, std::string_view name, const OpenOptions& options);
Result<File> openFile(const Folder& folder, std::string_view name, bool writable = false);
Result<Folder> openDir(const Folder& folder, std::string_view name);

// Takes away everybody else's access: mode 0600, or 0700 for a folder. PrivateStatePermissionsUnsupported
// when it is not ours to change.
Result<> makePrivate(const File& file);

// Whether it lies on a read-only file system, where nobody can change it and no mode can be set.
bool isFrozen(const File& file);

struct RegularFileOptions {
  native::Access access = native::Access::read;
  bool followLinks = false;
  bool severalLinks = false;  // accept a file with other hard links
};
// Opens nothing but a regular file: DurablePathUnsafe for a link, folder, pipe or device.
Result<File> openRegularFile(const Folder& folder, std::string_view name,
                             const RegularFileOptions& options = {});

// The entry itself, never what a link leads to.
Result<FileInfo> statPath(const Folder& folder, std::string_view name);
// What the name leads to.
Result<FileInfo> statTarget(const Folder& folder, std::string_view name);
Result<FileInfo> statFile(const File& file);
Result<std::uint64_t> fileLength(const File& file);
bool exists(const Folder& folder, std::string_view name);

struct ReadOptions {
  std::size_t limit = 64u << 20;  // a longer file is StreamTooLong
  bool followLinks = true;        // else a link is DurablePathUnsafe
  // A file of ours with one hard link (else DurablePathUnsafe) that nobody else may touch (else
  // PrivateStatePermissionsUnsupported).
  bool ownerOnly = false;
};
// The whole content. IsDir for a folder, DurablePathUnsafe for a pipe or device.
Result<std::string> readFile(const Folder& folder, std::string_view name, const ReadOptions& options = {});
Result<std::string> readWhole(const File& file, std::size_t limit);

// A missing file as no value instead of an error: auto text = TRY(fs::ifExists(fs::readFile(folder, name)));
template <class T>
Result<std::optional<T>> ifExists(Result<T> result) {
  if (result) return std::optional<T>(std::move(*result));
  if (result.error() == Error::FileNotFound) return std::optional<T>();
  return fail(result.error());
}

// Fills the buffer unless the file ends before; the number of bytes read.
Result<std::size_t> readAllAt(const File& file, std::span<char> buffer, std::uint64_t offset);
// All of the bytes or an error.
Result<> writeAllAt(const File& file, std::string_view bytes, std::uint64_t offset);
// The same at the handle's own position, or at the end of a file opened to append.
Result<> writeAll(const File& file, std::string_view bytes);

// Creates or replaces the content in place: for files that may be lost. What must survive a crash is written
// by durable.h.
Result<> writeFile(const Folder& folder, std::string_view name, std::string_view bytes,
                   std::uint32_t mode = 0666);
// Creates the file, flushed to the disk; PathAlreadyExists leaves what stands there alone.
Result<> writeNewFile(std::string_view path, std::string_view bytes);

// A folder that exists already is PathAlreadyExists here and success there.
Result<> makeDir(const Folder& folder, std::string_view name, std::uint32_t mode = 0777);
Result<> makePathRecursive(std::string_view path);

// Replaces what has the new name, in one step.
Result<> renameEntry(const Folder& fromFolder, std::string_view from, const Folder& toFolder,
                     std::string_view to);
Result<> deleteFile(const Folder& folder, std::string_view name);
// A file, a link or a folder with everything in it; links are removed, never followed. A missing one is
// success.
Result<> deleteTree(const Folder& folder, std::string_view name);

// Sorted by name.
Result<std::vector<Entry>> list(const Folder& folder);
Result<std::string> readLink(const Folder& folder, std::string_view name);
Result<> sync(const File& file);

// The eight names in which the session store reports file errors (NotFound, Refused, NoSpace ...), and back.
Error toStoreError(Error error);
Error toStdFileError(Error error);

}  // namespace tarv::fs
