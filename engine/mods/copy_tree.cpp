/*
 * Copies a folder into another and stops at the first entry that is refused, fails or passes a
 * limit. copyTree() starts a Copy, whose folder() calls itself for subfolders and file() for
 * files, while two counters run over the whole tree. What was written before a failure stays in
 * the target, so clearing it away is up to the caller.
 */
#include "engine/mods/copy_tree.h"

#include <array>

#include "engine/base/files/io.h"

namespace tarv::mods {
namespace {

constexpr int mostLevels = 64;
constexpr std::size_t mostFiles = 4096;
constexpr std::uint64_t mostBytes = 64u << 20;

// An entry can change after it was listed. These errors say that it is not of the expected kind,
// so they become a refusal and not a system failure.
ModFailure openFailure(Error error, ModRefusal otherKind) {
  return error == Error::SymLinkLoop || error == Error::NotDir || error == Error::DurablePathUnsafe
             ? ModFailure(otherKind)
             : ModFailure(error);
}

class Copy {
 public:
  Changed<void> folder(const fs::Folder& source, const fs::Folder& target, int level) {
    // The top is level 0, so 63 folders within each other pass and the 64th does not.
    if (level >= mostLevels) return std::unexpected(ModRefusal::limitsExceeded);
    for (const fs::Entry& entry : TRY(fs::list(source))) {
      if (level == 0 && entry.name == ".git") continue;
      if (level == 0 && entry.name == sourceRecordName)
        return std::unexpected(ModRefusal::reservedSourceFile);
      if (entry.kind == fs::FileKind::folder) {
        const auto from = fs::open(source, entry.name, {.folder = true, .followLinks = false});
        if (!from) return std::unexpected(openFailure(from.error(), ModRefusal::symlink));
        TRY(fs::makeDir(target, entry.name, 0755));
        const fs::Folder to = TRY(fs::openDir(target, entry.name));
        TRY(folder(*from, to, level + 1));
      } else if (entry.kind == fs::FileKind::regular) {
        if (++files_ > mostFiles) return std::unexpected(ModRefusal::limitsExceeded);
        TRY(file(source, target, entry.name));
      } else {
        return std::unexpected(entry.kind == fs::FileKind::link ? ModRefusal::symlink
                                                                : ModRefusal::specialFile);
      }
    }
    return {};
  }

 private:
  Changed<void> file(const fs::Folder& source, const fs::Folder& target, std::string_view name) {
    const auto from = fs::open(source, name, {.followLinks = false});
    if (!from) return std::unexpected(openFailure(from.error(), ModRefusal::symlink));
    const fs::FileInfo info = TRY(fs::statFile(*from));
    // Asks the opened file itself, since the kind in the listing may be out of date.
    if (!info.isFile()) return std::unexpected(ModRefusal::specialFile);
    // Keeps the run bits, lets the owner read and write, and nobody else write: 0555 becomes 0755,
    // and 0666 becomes 0644.
    const fs::File to = TRY(fs::open(target, name,
                                     {.access = native::Access::write,
                                      .create = native::Create::newOnly,
                                      .mode = (info.mode & 0755) | 0600}));
    std::array<char, 65536> buffer;
    for (std::uint64_t at = 0;;) {
      const std::size_t got = TRY(fs::readAllAt(*from, buffer, at));
      if (got == 0) break;
      // Counts what was really read, before it is written, so a file that grows meanwhile can't
      // get past the limit.
      if ((bytes_ += got) > mostBytes) return std::unexpected(ModRefusal::limitsExceeded);
      TRY(fs::writeAllAt(to, {buffer.data(), got}, at));
      at += got;
    }
    TRY(fs::sync(to));
    return {};
  }

  std::size_t files_ = 0;
  std::uint64_t bytes_ = 0;
};

}  // namespace

Changed<void> copyTree(const fs::Folder& source, const fs::Folder& target) {
  return Copy().folder(source, target, 0);
}

}  // namespace tarv::mods
