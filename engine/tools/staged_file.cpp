/*
 * Writes new content to a file with a random name in the target's folder and keeps a note of it in
 * the home folder. create comes first, then write; holds checks the result before it is used. At
 * the end remove deletes what stands under the name, or letGo leaves it there, and both clear the
 * note. A run that is killed does neither, so clearLeftStages later goes through the notes whose
 * lock is free.
 */
#include "engine/tools/staged_file.h"

#include "engine/base/digest/random_hex.h"
#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/files/io.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"

namespace tarv::fileMutation {
namespace {

// clearLeftStages asks for this prefix before it deletes a file that a note names.
constexpr std::string_view prefix = ".tarv-stage-";
constexpr std::string_view notesFolder = "staged";

Result<HomeDir> openHome() {
  const auto home = env::homeDir();
  if (!home) return fail(Error::HomeNotSet);
  return HomeDir::open(*home, HomeDir::Access::read);
}

}  // namespace

Result<> StagedFile::create(const fs::Folder& folder, std::string_view path, const fs::File& replaces) {
  const std::string name = std::string(prefix) + digest::randomHex(16);
  std::optional<std::uint32_t> mode;
  if (replaces) mode = TRY(fs::statFile(replaces)).mode;
  folder_ = &folder;
  name_ = name;
  // Comes before the file exists, so a run killed in between leaves a note without a file, not a
  // file that nobody knows of. It needs name_, which is set above.
  leaveNote(path);
  auto file = fs::open(folder, name,
                       {.access = native::Access::readWrite,
                        .create = native::Create::newOnly,
                        .followLinks = false,
                        .mode = mode ? *mode & 0700 : 0666});
  if (!file) {
    remove();
    return fail(file.error());
  }
  file_ = std::move(*file);
  if (!replaces) return {};
  native::copyOwner(replaces, file_);
  native::copyAttributes(replaces, file_);
  return runtime::io().setMode(file_, *mode);
}

Result<> StagedFile::write(std::string_view content, const CancelToken& cancel) {
  // Cancelling is noticed between pieces of 64 KiB. Empty content skips the loop but is still
  // synced.
  constexpr std::size_t chunk = 64u << 10;
  for (std::size_t at = 0; at < content.size(); at += chunk) {
    TRY(checkCancelled(cancel));
    TRY(fs::writeAllAt(file_, content.substr(at, chunk), at));
  }
  return fs::sync(file_);
}

Result<bool> StagedFile::holds(std::string_view content) const {
  const fs::FileInfo named = TRY(fs::statPath(*folder_, name_));
  const fs::FileInfo ours = TRY(fs::statFile(file_));
  // The name must lead to the open file and no second link may exist, as the content could be
  // changed through it.
  if (named.id != ours.id || named.links != 1 || ours.size != content.size()) return false;
  // Asks for one byte more than expected, so a file that has grown since the size was taken
  // doesn't compare equal.
  return TRY(fs::readWhole(file_, content.size() + 1)) == content;
}

void StagedFile::remove() {
  if (name_.empty()) return;
  const auto gone = fs::deleteFile(*folder_, name_);
  // Dropping note_ first keeps letGo from deleting the note on disk, which clearLeftStages needs
  // to try again.
  if (!gone && gone.error() != Error::FileNotFound) note_.reset();  // a later run sees to it
  letGo();
}

void StagedFile::letGo() {
  if (note_) (void)fs::deleteFile(notes_, name_);
  note_.reset();
  // With the name empty, a later remove, the destructor's included, does nothing.
  name_.clear();
}

// Gives up quietly at each step: staging goes on without a note, and only the cleaning after a
// killed run is lost.
void StagedFile::leaveNote(std::string_view folderPath) {
  auto home = openHome();
  if (!home || !home->folder) return;
  auto notes = durable::openPrivateDir(home->folder, notesFolder);
  if (!notes) return;
  notes_ = std::move(*notes);
  auto note = fs::acquireLockFile(notes_, name_, 0);
  if (!note) return;
  note_ = std::move(*note);
  (void)fs::writeAllAt(note_->file(), paths::join({folderPath, name_}), 0);
}

void clearLeftStages() {
  auto home = openHome();
  if (!home || !home->folder) return;
  auto notes = fs::openDir(home->folder, notesFolder);
  const auto entries = notes ? fs::list(*notes) : fail(notes.error());
  if (!entries) return;
  for (const fs::Entry& entry : *entries) {
    auto note = fs::openRegularFile(*notes, entry.name);
    if (!note || !fs::lockFile(*note).value_or(false)) continue;  // its run is still there
    const std::string path = fs::readWhole(*note, 1u << 20).value_or("");
    // The path must end in the note's own name, so a damaged note doesn't get some other file
    // deleted.
    if (entry.name.starts_with(prefix) && paths::name(path) == entry.name)
      (void)fs::deleteFile(fs::here, path);
    (void)fs::deleteFile(*notes, entry.name);
  }
}

}  // namespace tarv::fileMutation
