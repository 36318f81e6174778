/*
 * Reads folders in blocks into one buffer that serves folder after folder. start() names an open
 * folder; each next() hands out one entry and refills the buffer when it is used up.
 */
#include "native/entry_reader.h"

#include <dirent.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace tarv::native {

EntryReader::EntryReader() : buffer_(std::make_unique_for_overwrite<char[]>(size)) {}

void EntryReader::start(const Handle& folder) {
  // Drops entries not yet handed out. Reading begins at the handle's own position, which isn't
  // rewound.
  folder_ = &folder;
  at_ = end_ = 0;
}

Result<std::optional<EntryReader::View>> EntryReader::next() {
  for (;;) {
    if (at_ == end_) {
      const long length = ::syscall(SYS_getdents64, folder_->fd(), buffer_.get(), size);
      if (length < 0) return lastFailure();
      if (length == 0) return std::nullopt;
      at_ = 0;
      end_ = static_cast<std::size_t>(length);
    }
    const auto* entry = reinterpret_cast<const dirent64*>(buffer_.get() + at_);
    // Records differ in length, so each one tells how far the next is.
    at_ += entry->d_reclen;
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    switch (entry->d_type) {
      case DT_REG:
        return View{name, FileKind::regular};
      case DT_DIR:
        return View{name, FileKind::folder};
      case DT_LNK:
        return View{name, FileKind::link};
      case DT_UNKNOWN:
        // Some file systems leave the type out; only then does an entry cost a call of its own.
        if (auto info = statAt(*folder_, name, false)) return View{name, info->kind};
        return View{name, FileKind::other};
      default:
        return View{name, FileKind::other};
    }
  }
}

}  // namespace tarv::native
