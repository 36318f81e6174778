/*
 * Replaces files by way of a temporary file in the same folder: the new content is written in full
 * under another name, flushed and renamed over the old entry. writeFileAtomic does this for
 * private state and tells by its error on which side of the rename it failed; replaceFileInPlace
 * goes to the end of a link first and carries the old mode over. In both a TemporaryFile removes
 * the new file on every early return before the rename. The functions for folders make what is
 * missing and take access away from others.
 */
#include "engine/base/files/durable.h"

#include <fmt/format.h>

#include "engine/base/digest/random_hex.h"
#include "engine/base/files/io.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::durable {

using native::Access;
using native::Create;
using runtime::io;

void checkMutationHook() {
  // _Exit runs no destructors and no exit handlers, so the process ends as abruptly as after a
  // kill.
  if (env::get("TARV_TEST_FAIL_ON_DURABLE_MUTATION") == "1") std::_Exit(86);
}

namespace {

// Removes a leftover of a write that was cut off: a regular file with one hard link, nothing else.
void removeTempFile(const fs::Folder& folder, std::string_view name) {
  auto info = io().statAt(folder, name, false);
  if (info && info->isFile() && info->links == 1) (void)io().removeFile(folder, name);
}

// For "state" this gives ".state.tmp." and random hex digits, which keep two writers of one file
// apart. The name stays in the same folder, as the rename needs.
std::string temporaryName(std::string_view name) {
  return fmt::format(".{}.tmp.{}", name, digest::randomHex(16));
}

Error asUnsafe(Error error) {
  return error == Error::SymLinkLoop || error == Error::NotDir ? Error::DurablePathUnsafe : error;
}

// A new file on its way to its place; removed unless it arrives.
class TemporaryFile {
 public:
  // Only a reference to the folder is kept, so the folder must outlive this object.
  TemporaryFile(const fs::Folder& folder, std::string name) : folder_(folder), name_(std::move(name)) {}
  ~TemporaryFile() {
    if (!placed_) removeTempFile(folder_, name_);
  }
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;

  Result<> moveTo(std::string_view name) {
    TRY(io().rename(folder_, name_, folder_, name, true));
    // Reached only after a successful rename; after a failed one the destructor still removes the
    // file.
    placed_ = true;
    return {};
  }

 private:
  const fs::Folder& folder_;
  std::string name_;
  bool placed_ = false;
};

// Everything up to the moment when the new content stands.
Result<> writeAndRename(const fs::Folder& folder, std::string_view name, std::string_view bytes,
                        const WriteOptions& options) {
  std::string temporary = temporaryName(name);
  fs::File file = TRY(
      io().open(folder, temporary, {.access = Access::readWrite, .create = Create::newOnly, .mode = 0600}));
  // Made after the open succeeded: if the name was already taken, that file belongs to someone
  // else and must stay.
  TemporaryFile guard(folder, temporary);
  // The umask can change the mode given to open, so it is set and checked here, before any content
  // is in the file.
  TRY(fs::makePrivate(file));
  TRY(fs::writeAll(file, bytes));
  if (options.beforeRename) TRY(options.beforeRename(file));
  // Must come before the rename, or a power cut could leave the new name with content that never
  // reached the disk.
  if (options.flush) TRY(io().sync(file));
  return guard.moveTo(name);
}

}  // namespace

Result<> writeFileAtomic(const fs::Folder& folder, std::string_view name, std::string_view bytes,
                         const WriteOptions& options) {
  checkMutationHook();
  // Two errors keep their own meaning for the caller; the others become one code, with the real
  // reason in `cause`.
  auto notReplaced = [&](Error error) {
    if (error == Error::DurablePathUnsafe || error == Error::PrivateStatePermissionsUnsupported)
      return fail(error);
    if (options.cause) *options.cause = error;
    return fail(Error::DurableReplacePreRenameFailed);
  };
  if (!paths::isEntryName(name)) return fail(Error::DurablePathUnsafe);
  // A link is not followed here, so it shows up as a link and fails the isFile check.
  auto target = io().statAt(folder, name, false);
  if (target) {
    if (!target->isFile()) return fail(Error::DurablePathUnsafe);  // other links keep the old content
    if (target->readOnly()) return fail(Error::AccessDenied);
  } else if (target.error() == Error::AccessDenied) {
    return fail(Error::AccessDenied);
  } else if (target.error() != Error::FileNotFound) {
    return notReplaced(asUnsafe(target.error()));
  }

  if (auto written = writeAndRename(folder, name, bytes, options); !written)
    return notReplaced(written.error());

  auto stands = io().statAt(folder, name, false);
  // Looked up again by name, so this judges what stands in the folder now. The steps after it run
  // only while all before them succeeded.
  bool sound = stands && stands->isFile() && stands->links == 1 && stands->isPrivate() && !stands->readOnly();
  // Without this a crash of the machine could bring the old content back.
  if (sound && options.flush) sound = io().sync(folder).has_value();
  if (sound && options.afterRename) sound = options.afterRename(folder).has_value();
  if (!sound) return fail(Error::DurableReplacePostRenameFailed);
  return {};
}

Result<> replaceFileInPlace(std::string_view path, std::string_view bytes) {
  checkMutationHook();
  // A link, often into a repository of settings, stays one: the file that it leads to is replaced, or made.
  std::string target;
  std::optional<std::uint32_t> mode;
  if (auto info = io().statAt(fs::here, path, true)) {
    if (info->isFolder()) return fail(Error::IsDir);
    if (!info->isFile()) return fail(Error::DurablePathUnsafe);
    if (info->readOnly()) return fail(Error::AccessDenied);
    mode = info->mode;
    target = TRY(io().realPath(fs::here, path));
  } else if (info.error() == Error::FileNotFound) {
    // Either nothing is there or a link leads to a missing file; the file has to be made at the
    // link's target.
    target = TRY(fs::resolveMissingTail(paths::isAbsolute(path) ? path : paths::join({".", path})));
  } else {
    return fail(info.error());
  }
  // The folder of the target, not of the link: a rename cannot cross from one file system to
  // another.
  fs::Folder folder = TRY(io().open(fs::here, paths::parent(target).value_or("."), {.folder = true}));
  std::string name(paths::name(target));
  std::string temporary = temporaryName(name);
  fs::File file = TRY(io().open(
      folder, temporary, {.access = Access::write, .create = Create::newOnly, .mode = mode.value_or(0666)}));
  TemporaryFile guard(folder, temporary);
  // With a umask of 022 a file created with 0775 would get 0755, so the old mode is set once more.
  if (mode) TRY(io().setMode(file, *mode));
  TRY(fs::writeAll(file, bytes));
  TRY(io().sync(file));
  TRY(guard.moveTo(name));
  // An error from here does not undo the rename: the new content already stands.
  return io().sync(folder);
}

Result<fs::Folder> openPrivateDir(const fs::Folder& folder, std::string_view name) {
  checkMutationHook();
  if (!paths::isEntryName(name)) return fail(Error::DurablePathUnsafe);
  auto opened = io().open(folder, name, {.folder = true});
  if (!opened && opened.error() == Error::FileNotFound) {
    auto made = io().makeFolder(folder, name, 0700);
    // Another process may have made the folder since the failed open; then it is simply opened.
    if (!made && made.error() != Error::PathAlreadyExists) return fail(made.error());
    opened = io().open(folder, name, {.folder = true});
  }
  if (!opened) return fail(asUnsafe(opened.error()));
  TRY(fs::makePrivate(*opened));
  return opened;
}

// Climbs until a folder opens, then makes the missing ones on the way back. With only "/a" there,
// "/a/b/c" first makes "/a/b", then "c" in it. A parent that exists is just opened and keeps its
// mode.
Result<fs::Folder> openPrivatePath(std::string_view path) {
  const std::string_view parent = paths::parent(path).value_or("/");
  auto above = fs::openDir(fs::here, parent);
  if (!above && above.error() == Error::FileNotFound) above = openPrivatePath(parent);
  return openPrivateDir(TRY(std::move(above)), paths::name(path));
}

Result<> validateField(std::string_view text) {
  bool fits = text::isValidUtf8Bounded(text, 1024) && text::isOneLine(text) && text::trim(text) == text;
  if (!fits) return fail(Error::InvalidDurableField);
  return {};
}

}  // namespace tarv::durable
