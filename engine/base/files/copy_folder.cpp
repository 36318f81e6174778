/*
 * Copies a folder tree entry by entry, through open folders and names within them instead of full
 * paths. entries() lists a folder and asks the options about each entry; one() sends files to
 * file() and comes back to entries() for folders. One Copy object serves the whole tree, so its
 * counts of files and bytes are totals, not per folder.
 */
#include "engine/base/files/copy_folder.h"

#include <array>

namespace tarv::fs {
namespace {

constexpr int mostLevels = 64;

class Copy {
 public:
  explicit Copy(const CopyOptions& options) : options_(options) {}

  // `path` is the folder's own, with a slash at its end.
  Result<> entries(const Folder& source, const Folder& target, const std::string& path, int level) {
    if (level >= mostLevels) return fail(Error::TooDeep);
    for (const Entry& entry : TRY(fs::list(source))) {
      const std::string entryPath = path + entry.name;
      // Refusing a folder leaves out all that is in it, since it is never opened.
      if (options_.takes && !options_.takes(entryPath)) continue;
      const Result<> copied = one(source, target, entry, entryPath, level);
      // An error inside a folder is offered to `skips` for the entry itself and, if refused, again
      // for each folder above it.
      if (!copied && !(options_.skips && options_.skips(entryPath, copied.error()))) return copied;
    }
    // Comes after the entries, so that their names in this folder are flushed too.
    return options_.flush ? fs::sync(target) : Result<>();
  }

 private:
  Result<> one(const Folder& source, const Folder& target, const Entry& entry, const std::string& path,
               int level) {
    if (entry.kind == FileKind::link) return fail(Error::SymLinkLoop);
    if (entry.kind == FileKind::regular) return file(source, target, entry.name);
    if (entry.kind != FileKind::folder) return fail(Error::DurablePathUnsafe);
    // Opened before the target folder is made, so a failure here leaves no empty folder behind.
    const Folder from = TRY(fs::open(source, entry.name, {.folder = true, .followLinks = false}));
    TRY(makeDir(target, entry.name, options_.isPrivate ? 0700 : 0755));
    return entries(from, TRY(openDir(target, entry.name)), path + '/', level + 1);
  }

  Result<> file(const Folder& source, const Folder& target, const std::string& name) {
    // Counted before the file is opened, so files that then fail and are skipped use up the limit
    // as well.
    if (++files_ > options_.mostFiles) return fail(Error::TooMany);
    const File from = TRY(fs::open(source, name, {.followLinks = false}));
    const FileInfo info = TRY(statFile(from));
    // The kind in the listing may be out of date by now; this asks the file that was really
    // opened.
    if (!info.isFile()) return fail(Error::DurablePathUnsafe);
    // The owner can always read and write the copy, and others never get write access: 0444
    // becomes 0644, 0775 becomes 0755, and for a private copy 0755 becomes 0700.
    const std::uint32_t mode = (info.mode & (options_.isPrivate ? 0700 : 0755)) | 0600;
    const File to = TRY(fs::open(
        target, name, {.access = native::Access::write, .create = native::Create::newOnly, .mode = mode}));
    Result<> copied = content(from, to);
    if (copied && options_.flush) copied = fs::sync(to);
    // Removes the partial copy. The outcome is ignored so that the first error is the one
    // returned.
    if (!copied) (void)deleteFile(target, name);
    return copied;
  }

  Result<> content(const File& from, const File& to) {
    std::array<char, 65536> buffer;
    for (std::uint64_t at = 0;;) {
      const std::size_t got = TRY(readAllAt(from, buffer, at));
      if (got == 0) return {};
      // Checked before the write, so no more than mostBytes ever reach the target.
      if ((bytes_ += got) > options_.mostBytes) return fail(Error::StreamTooLong);
      TRY(writeAllAt(to, {buffer.data(), got}, at));
      at += got;
    }
  }

  // Only a reference: the options must outlive the Copy, as they do in copyFolder().
  const CopyOptions& options_;
  std::size_t files_ = 0;
  std::uint64_t bytes_ = 0;
};

}  // namespace

// Other errors, such as TooMany or TooDeep, are not matched and still end the copy.
bool isNoFile(const std::string&, Error error) {
  return error == Error::SymLinkLoop || error == Error::DurablePathUnsafe;
}

Result<> copyFolder(const Folder& source, const Folder& target, const CopyOptions& options) {
  return Copy(options).entries(source, target, "", 0);
}

}  // namespace tarv::fs
