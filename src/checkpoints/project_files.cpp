/*
 * Reads, replaces and removes single project entries without following links. Paths are walked
 * folder by folder from the root's handle, and the last name is handled relative to its opened
 * parent. A replacement is written whole to a file beside the target and then exchanged with it;
 * what comes out is compared with what the caller had found, and goes back if it differs. A
 * removal moves the entry aside and compares it in the same way.
 */
#include "src/checkpoints/project_files.h"

#include "engine/base/files/io.h"
#include "engine/base/git/checked_run.h"
#include "native/birth.h"
#include "native/paths.h"
#include "src/checkpoints/staging.h"

namespace tarv::checkpoints {

using native::Access;
using native::Create;
using runtime::io;

namespace {

constexpr native::OpenOptions plain_folder{.folder = true, .followLinks = false};

// The folder that holds the last name of the path.
Result<fs::Folder> open_above(const fs::Folder& root, std::string_view path, bool make) {
  fs::Folder folder = TRY(fs::openDir(root, "."));
  // For "a/b/c.txt" this opens a, then b inside it, and leaves c.txt to the caller; a path without
  // a slash gives the root itself.
  for (std::size_t slash; (slash = path.find('/')) != std::string_view::npos; path.remove_prefix(slash + 1)) {
    const std::string_view name = path.substr(0, slash);
    auto next = fs::open(folder, name, plain_folder);
    // A link or a file in the folder's place stays an error. A folder just made is opened with the
    // same options, so a link put there meanwhile isn't followed either.
    if (!next && next.error() == Error::FileNotFound && make) {
      TRY(fs::makeDir(folder, name));
      next = fs::open(folder, name, plain_folder);
    }
    folder = TRY(std::move(next));
  }
  return folder;
}

DiskFile read_entry(const fs::Folder& folder, std::string_view name) {
  const auto info = fs::statPath(folder, name);
  if (!info) return {.kind = info.error() == Error::FileNotFound ? DiskFile::absent : DiskFile::unreadable};
  // A folder counts as absent. If a new file should go there, the rename that may not overwrite
  // finds it in the way, and it is left alone.
  if (info->isFolder()) return {};
  auto content = info->isLink()   ? fs::readLink(folder, name)
                 : info->isFile() ? fs::readFile(folder, name, {.limit = largest_file, .followLinks = false})
                                  : fail(Error::DurablePathUnsafe);
  if (!content) return {.kind = DiskFile::unreadable};
  return {.kind = info->isLink() ? DiskFile::link : DiskFile::file,
          .content = std::move(*content),
          .is_program = info->isFile() && (info->mode & 0100) != 0,
          .is_private = info->isFile() && info->isPrivate()};
}

// Owner, rights and attributes stay those of the file that is replaced.
Result<> take_over(const fs::Folder& folder, std::string_view old, const fs::File& file, bool is_program) {
  const auto before = fs::open(folder, old, {.followLinks = false});
  const auto info = before ? fs::statFile(*before) : fail(before.error());
  if (!info || !info->isFile()) return {};
  native::copyOwner(*before, file);
  native::copyAttributes(*before, file);
  constexpr std::uint32_t may_run = 0111, may_read = 0444;
  const std::uint32_t rights = info->mode & ~may_run;
  // An old 0640 that becomes a program may be run by those who may read it: 0440 >> 2 is 0110,
  // which makes 0750. Run bits already there stay as they are.
  const std::uint32_t runs =
      (info->mode & may_run) != 0 ? info->mode & may_run : (info->mode & may_read) >> 2;
  return io().setMode(file, is_program ? rights | runs : rights);
}

Result<> write_entry(const fs::Folder& folder, const std::string& name, const DiskFile& wanted,
                     std::string_view old) {
  if (wanted.kind == DiskFile::link) return io().makeLink(wanted.content, folder, name);
  const std::uint32_t mode = (wanted.is_program ? 0777 : 0666) & (wanted.is_private ? 0700 : 0777);
  const fs::File file =
      TRY(fs::open(folder, name, {.access = Access::write, .create = Create::newOnly, .mode = mode}));
  // Comes before the content, which so doesn't stand for a moment under wider rights than the
  // final ones.
  TRY(take_over(folder, old, file, wanted.is_program));
  TRY(fs::writeAll(file, wanted.content));
  // The data has to be on disk before a rename gives it the real name, or a power cut could leave
  // that name with an empty file.
  return fs::sync(file);
}

// Moves first and compares afterwards: a late save under the name then can't slip in between the
// check and the deletion.
Replaced remove_entry(const fs::Folder& folder, const std::string& name, const DiskFile& found,
                      const std::string& aside) {
  if (!io().rename(folder, name, folder, aside, false)) return Replaced::failed;
  const bool is_same = read_entry(folder, aside).same_content(found);
  if (is_same && io().removeFile(folder, aside)) return Replaced::done;
  // Doesn't overwrite: a file that has taken the name meanwhile stays, the entry remains aside,
  // and the outcome is `failed`.
  const bool is_back = io().rename(folder, aside, folder, name, false).has_value();
  return is_back && !is_same ? Replaced::changed_meanwhile : Replaced::failed;
}

// `aside` holds the new content.
Replaced swap_entries(const fs::Folder& folder, const std::string& name, const DiskFile& found,
                      const std::string& aside) {
  const auto remove_aside = [&](Replaced outcome) {
    (void)io().removeFile(folder, aside);
    return outcome;
  };
  if (found.kind == DiskFile::absent) {
    const auto placed = io().rename(folder, aside, folder, name, false);
    if (placed) return Replaced::done;
    return remove_aside(placed.error() == Error::PathAlreadyExists ? Replaced::changed_meanwhile
                                                                   : Replaced::failed);
  }
  // After the exchange `aside` holds what stood at the name. If the name is gone meanwhile, the
  // comparison further down reports the change.
  if (io().exchange(folder, aside, name)) {
    if (read_entry(folder, aside).same_content(found)) return remove_aside(Replaced::done);
    // What was written in the last moment goes back; if it can't, it stays in its file beside.
    return io().exchange(folder, aside, name) ? remove_aside(Replaced::changed_meanwhile) : Replaced::failed;
  }
  // Some file systems can't swap.
  if (!read_entry(folder, name).same_content(found)) return remove_aside(Replaced::changed_meanwhile);
  return io().rename(folder, aside, folder, name, true) ? Replaced::done : remove_aside(Replaced::failed);
}

}  // namespace

PathKinds::Found PathKinds::look(const std::string& path) {
  if (!git::isSafePath(path)) return {.kind = Found::refused};
  for (std::size_t slash = path.find('/'); slash != std::string::npos; slash = path.find('/', slash + 1)) {
    if (!is_plain_folder(path.substr(0, slash))) return {};
  }
  const auto info = fs::statPath(root_, path);
  if (!info) return {.kind = info.error() == Error::FileNotFound ? Found::missing : Found::refused};
  const auto kind = info->isLink()     ? Found::link
                    : info->isFolder() ? Found::folder
                    : info->isFile()   ? Found::file
                                       : Found::refused;
  return {.kind = kind, .info = *info};
}

bool PathKinds::is_plain_folder(const std::string& path) {
  // Answers stay as long as this object lives, failures included, so it suits a single pass and
  // not a time in which folders come and go.
  const auto [entry, is_new] = folders_.try_emplace(path, false);
  if (is_new) {
    const auto info = fs::statPath(root_, path);
    entry->second = info && info->isFolder();
  }
  return entry->second;
}

DiskFile read_disk_file(const fs::Folder& root, const std::string& path) {
  if (!git::isSafePath(path)) return {.kind = DiskFile::unreadable};
  const auto folder = open_above(root, path, false);
  if (folder) return read_entry(*folder, paths::name(path));
  // With a folder on the way gone, or a file or link in its place, nothing of the project can
  // stand at the path.
  const bool is_gone = folder.error() == Error::FileNotFound || folder.error() == Error::NotDir ||
                       folder.error() == Error::SymLinkLoop;
  return {.kind = is_gone ? DiskFile::absent : DiskFile::unreadable};
}

Replaced replace_disk_file(const fs::Folder& root, const std::string& path, const DiskFile& found,
                           const DiskFile& wanted, const std::string& mark) {
  const bool goes = wanted.kind == DiskFile::absent;
  if (goes && found.kind == DiskFile::absent) return Replaced::done;
  if (!git::isSafePath(path) || found.kind == DiskFile::unreadable) return Replaced::failed;
  const auto folder = open_above(root, path, !goes);
  if (!folder) return Replaced::failed;
  const std::string name(paths::name(path)), aside = ".tarv-undo-" + mark;
  if (goes) return remove_entry(*folder, name, found, aside);
  if (!write_entry(*folder, aside, wanted, name)) {
    (void)io().removeFile(*folder, aside);
    return Replaced::failed;
  }
  return swap_entries(*folder, name, found, aside);
}

void remove_new_folders(const fs::Folder& root, std::string_view path, std::int64_t since_ns) {
  // Goes from the deepest folder up, for "a/b/c.txt" first a/b and then a, and ends at the first
  // that is older, not empty or can't be examined.
  for (std::size_t slash; (slash = path.rfind('/')) != std::string_view::npos;) {
    path = path.substr(0, slash);
    const auto above = open_above(root, path, false);
    const auto folder = above ? fs::open(*above, paths::name(path), plain_folder) : fail(above.error());
    // A folder that can't be opened counts as born at 0, which for a positive `since_ns` ends the
    // walk before `above` is used.
    const auto born = folder ? native::bornNs(*folder) : native::Result<std::int64_t>(0);
    if (!born || *born < since_ns || !io().removeFolder(*above, paths::name(path))) return;
  }
}

}  // namespace tarv::checkpoints
