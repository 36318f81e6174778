/*
 * Walks a folder, stores its regular files with a session and notes under which old path each can
 * be found again. The walk first makes a flat list; up to four threads then work through it, and
 * each entry ends with either a blob or a cause. Last, the entries are split into those moved and
 * those left out. A source file that can't be read costs only itself, while an error of the store
 * ends the whole run.
 */
#include "engine/sessions/conversion/side_files.h"

#include <algorithm>
#include <thread>

#include "engine/base/system/trace.h"
#include "engine/sessions/blobs.h"
#include "native/threads.h"

namespace tarv::sessions {
namespace {

// The top folder is level 0. Eight folders nested below it are still listed; a ninth is reported
// as tooDeep.
constexpr int deepest = 8;

struct SideFile {
  std::string path;
  std::string blob;                   // once it is stored
  std::optional<LeftOutCause> cause;  // why it isn't
  std::uint64_t bytes = 0;
};

using Names = std::span<const std::string_view>;

// `path` is the folder's own, with a slash at its end.
void findFiles(const fs::Folder& folder, const std::string& path, Names passOver, int level,
               std::vector<SideFile>& found) {
  const auto entries = fs::list(folder);
  // A folder that can't be listed becomes one entry of its own, and the loop below then has
  // nothing to do.
  if (!entries) found.push_back({.path = path, .cause = LeftOutCause::unreadable});
  for (const fs::Entry& entry : entries.value_or(std::vector<fs::Entry>())) {
    if (std::ranges::find(passOver, entry.name) != passOver.end()) continue;
    SideFile file{.path = path + entry.name};
    if (entry.kind == fs::FileKind::folder) {
      const auto below = fs::open(folder, entry.name, {.folder = true, .followLinks = false});
      if (below && level < deepest) {
        // The names to pass over count at the top only: a folder further down may hold an entry of
        // the same name, and it is carried over.
        findFiles(*below, file.path + '/', {}, level + 1, found);
        continue;
      }
      file.cause = below ? LeftOutCause::tooDeep : LeftOutCause::unreadable;
    } else if (entry.kind != fs::FileKind::regular) {
      file.cause = LeftOutCause::notRegular;
    }
    found.push_back(std::move(file));
  }
}

// Tells whose error it was when storing failed, as that both reads the source and writes the
// store. A block that comes back shorter than what should remain counts as unreadable, so a file
// that has shrunk does, too.
bool isReadable(const fs::File& file, std::uint64_t size) {
  std::string block(blobs::maxInlineBytes, '\0');
  for (std::uint64_t at = 0; at < size; at += block.size())
    if (fs::readAllAt(file, block, at).value_or(0) < std::min<std::uint64_t>(block.size(), size - at))
      return false;
  return true;
}

// Errors are those of the store: a file that can't be read is no reason to end.
Result<> store(Session& session, const fs::Folder& from, SideFile& file) {
  const auto source = fs::openRegularFile(from, file.path, {.severalLinks = true});
  const auto size = source ? fs::fileLength(*source) : fail(source.error());
  if (!size) {
    file.cause = LeftOutCause::unreadable;
    return {};
  }
  // Set before the limit is checked, so that a file left out as too large is reported with its
  // size.
  file.bytes = *size;
  if (*size > blobs::maxBytes) {
    file.cause = LeftOutCause::tooLarge;
    return {};
  }
  auto stored = session.storeFile(*source, *size);
  if (!stored && isReadable(*source, *size)) return fail(stored.error());
  if (stored)
    file.blob = std::move(*stored);
  else
    file.cause = LeftOutCause::unreadable;
  return {};
}

// Several at a time: most are small, and the disk takes them together.
Result<> storeAll(Session& session, const fs::Folder& from, std::vector<SideFile>& files) {
  std::atomic<std::size_t> next = 0;
  std::atomic<Error> failure = Error::None;
  const auto work = [&] {
    // The counter gives each index to one thread, which is why entries are changed without a lock.
    // After a failure no thread takes another file.
    for (std::size_t i; failure == Error::None && (i = next++) < files.size();)
      if (!files[i].cause)
        if (const auto stored = store(session, from, files[i]); !stored) failure = stored.error();
  };
  {
    std::vector<std::jthread> others;
    // This thread works as well: one file needs no helper, two need one, and four or more get
    // three. The block's end joins them before the failure is read.
    native::addHelpers(others, std::clamp<std::size_t>(files.size(), 1, 4) - 1, work);
    work();
  }
  return failure == Error::None ? Result<>() : fail(failure);
}

}  // namespace

Result<std::vector<std::string>> carrySideFiles(Session& session, const fs::Folder& from,
                                                std::span<const std::string_view> passOver,
                                                std::vector<LeftOutFile>& leftOut) {
  std::vector<SideFile> files;
  findFiles(from, "", passOver, 0, files);
  TRY(storeAll(session, from, files));

  std::map<std::string, std::string> moved;
  std::vector<std::string> paths;
  for (SideFile& file : files) {
    if (!file.cause) {
      // Copied here because the next line moves the path away.
      paths.push_back(file.path);
      moved.emplace(std::move(file.path), std::move(file.blob));
      continue;
    }
    log::trace("convert", "event=left_out session={} file={} cause={}", session.id(), file.path,
               leftOutCauseNames[static_cast<std::size_t>(*file.cause)]);
    leftOut.push_back({session.id(), std::move(file.path), *file.cause, file.bytes});
  }
  if (!moved.empty()) TRY(session.addMoved(moved));
  return paths;
}

}  // namespace tarv::sessions
