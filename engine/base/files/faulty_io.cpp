/*
 * Counts the calls that change the disk and lets them fail at a chosen number, or from it on; what
 * does not fail goes on to Io. For a power cut, remember keeps a file's content before its first
 * unsynced change, sync drops what was kept, and losePower writes it back. faultAtEveryChange
 * repeats a piece of work with a rising number until a run ends before its fault is reached.
 */
#include "engine/base/files/faulty_io.h"

#include "engine/base/files/files.h"

namespace tarv {

using native::Handle;

// Counts as it answers, so a change must ask exactly once. With change_ 3 the third call goes
// wrong; the fourth works again under `fails` and is refused under the other two.
bool FaultyIo::goesWrong() {
  int now = ++count_;
  if (now == change_ && fault_ == Fault::powerCut) losePower();
  return fault_ == Fault::fails ? now == change_ : now >= change_;
}

// Keeps what the disk holds of a file that is about to change.
void FaultyIo::remember(const Handle& file) {
  std::lock_guard guard(mutex_);
  auto info = Io::stat(file);
  // Later changes find the file already kept. Keeping it again would take unsynced content for
  // that of the disk.
  if (fault_ != Fault::powerCut || !info || unsynced_.contains(info->id)) return;
  // Opens the same file a second time, since the given handle may be for writing only. The new
  // handle still works after the file is renamed.
  std::string own = "/proc/self/fd/" + std::to_string(file.fd());
  auto readable = Io::open(fs::here, own, {.access = native::Access::readWrite});
  if (!readable) return;
  std::string content(info->size, '\0');
  for (std::size_t done = 0; done < content.size();) {
    auto got = Io::readAt(*readable, std::span(content).subspan(done), done);
    if (!got || *got == 0) break;
    done += *got;
  }
  unsynced_[info->id] = {std::move(*readable), std::move(content)};
}

// Brings back contents only: renames, modes and new entries stay as they are. A new file that was
// never synced was kept as empty and becomes empty again.
void FaultyIo::losePower() {
  std::lock_guard guard(mutex_);
  for (auto& [id, lost] : unsynced_) {
    (void)Io::setLength(lost.file, 0);
    (void)Io::writeAt(lost.file, lost.content, 0);
  }
  unsynced_.clear();
}

Result<Handle> FaultyIo::open(const Handle& folder, std::string_view path,
                              const native::OpenOptions& options) {
  // An open that creates counts only if nothing is there yet; one of an existing file without
  // truncation changes nothing.
  bool changes =
      options.truncate || (options.create != native::Create::no && !Io::statAt(folder, path, true));
  if (!changes) return Io::open(folder, path, options);
  if (goesWrong()) return fail(error_);
  // Has to come before the real open, which throws the old content away.
  if (options.truncate) {
    if (auto before = Io::open(folder, path, {.access = native::Access::readWrite})) remember(*before);
  }
  return Io::open(folder, path, options);
}

Result<std::size_t> FaultyIo::writeAt(const Handle& file, std::string_view bytes, std::uint64_t offset) {
  if (!goesWrong()) {
    remember(file);
    return Io::writeAt(file, bytes, offset);
  }
  // The unsynced content is already rolled back by now, and half of this write lands on top: of
  // 200,000 bytes, 100,000. Later writes have a higher count and leave nothing.
  if (fault_ == Fault::powerCut && count_ == change_)
    (void)Io::writeAt(file, bytes.substr(0, bytes.size() / 2), offset);
  return fail(error_);
}

Result<std::size_t> FaultyIo::write(const Handle& file, std::string_view bytes) {
  if (!goesWrong()) {
    remember(file);
    return Io::write(file, bytes);
  }
  if (fault_ == Fault::powerCut && count_ == change_)
    (void)Io::write(file, bytes.substr(0, bytes.size() / 2));
  return fail(error_);
}

Result<> FaultyIo::sync(const Handle& file) {
  if (goesWrong()) return fail(error_);
  auto info = TRY(Io::stat(file));
  std::lock_guard guard(mutex_);
  // From here on the present content counts as the disk's, and the next change keeps it anew. For
  // a folder nothing was kept.
  unsynced_.erase(info.id);
  return {};  // nothing pulls the plug on a test, so the disk need not be waited for
}

Result<> FaultyIo::setLength(const Handle& file, std::uint64_t length) {
  if (goesWrong()) return fail(error_);
  remember(file);
  return Io::setLength(file, length);
}

Result<> FaultyIo::setMode(const Handle& file, std::uint32_t mode) {
  return goesWrong() ? fail(error_) : Io::setMode(file, mode);
}
Result<> FaultyIo::makeFolder(const Handle& folder, std::string_view path, std::uint32_t mode) {
  return goesWrong() ? fail(error_) : Io::makeFolder(folder, path, mode);
}
Result<> FaultyIo::makeLink(std::string_view target, const Handle& folder, std::string_view path) {
  return goesWrong() ? fail(error_) : Io::makeLink(target, folder, path);
}
Result<> FaultyIo::rename(const Handle& fromFolder, std::string_view from, const Handle& toFolder,
                          std::string_view to, bool replace) {
  return goesWrong() ? fail(error_) : Io::rename(fromFolder, from, toFolder, to, replace);
}
Result<> FaultyIo::exchange(const Handle& folder, std::string_view one, std::string_view other) {
  return goesWrong() ? fail(error_) : Io::exchange(folder, one, other);
}
Result<> FaultyIo::removeFile(const Handle& folder, std::string_view path) {
  return goesWrong() ? fail(error_) : Io::removeFile(folder, path);
}
Result<> FaultyIo::removeFolder(const Handle& folder, std::string_view path) {
  return goesWrong() ? fail(error_) : Io::removeFolder(folder, path);
}

void faultAtEveryChange(FaultyIo::Fault fault, const std::function<void()>& prepare,
                        const std::function<void()>& change, const std::function<void()>& check) {
  for (int number = 1;; ++number) {
    prepare();
    FaultyIo io(number, fault);
    {
      // Ends before the check, which therefore reads and cleans up without faults.
      runtime::UseIo use(io);
      change();
    }
    check();
    // Fewer changes than `number` were made, so each has had its fault. Work with three changes
    // takes four rounds.
    if (!io.struck()) return;
  }
}

}  // namespace tarv
