/*
 * Passes each file and clock operation on to its native namesake, with fromSystem turning the
 * outcome of those that can fail into a Result. The objects hold no state; what is shared is one
 * atomic pointer to the Io in use. io() reads that pointer at every call, and UseIo swaps it for a
 * scope, so code that goes through io() can be tested with another object.
 */
#include "engine/base/files/io.h"

#include "native/clock.h"

namespace tarv {

using native::Handle;

Result<Handle> Io::open(const Handle& folder, std::string_view path, const native::OpenOptions& options) {
  return fromSystem(native::open(folder, path, options));
}
Result<native::FileInfo> Io::stat(const Handle& file) {
  return fromSystem(native::stat(file));
}
Result<native::FileInfo> Io::statAt(const Handle& folder, std::string_view path, bool followLinks) {
  return fromSystem(native::statAt(folder, path, followLinks));
}
Result<std::size_t> Io::readAt(const Handle& file, std::span<char> buffer, std::uint64_t offset) {
  return fromSystem(native::readAt(file, buffer, offset));
}
// The count may be smaller than the number of bytes given, so whoever needs all of them must go on
// from there.
Result<std::size_t> Io::writeAt(const Handle& file, std::string_view bytes, std::uint64_t offset) {
  return fromSystem(native::writeAt(file, bytes, offset));
}
Result<std::size_t> Io::write(const Handle& file, std::string_view bytes) {
  return fromSystem(native::write(file, bytes));
}
Result<> Io::sync(const Handle& file) {
  return fromSystem(native::sync(file));
}
Result<> Io::setLength(const Handle& file, std::uint64_t length) {
  return fromSystem(native::setLength(file, length));
}
Result<> Io::setMode(const Handle& file, std::uint32_t mode) {
  return fromSystem(native::setMode(file, mode));
}
Result<> Io::makeFolder(const Handle& folder, std::string_view path, std::uint32_t mode) {
  return fromSystem(native::makeFolder(folder, path, mode));
}
Result<> Io::makeLink(std::string_view target, const Handle& folder, std::string_view path) {
  return fromSystem(native::makeLink(target, folder, path));
}
Result<> Io::rename(const Handle& fromFolder, std::string_view from, const Handle& toFolder,
                    std::string_view to, bool replace) {
  return fromSystem(native::rename(fromFolder, from, toFolder, to, replace));
}
Result<> Io::exchange(const Handle& folder, std::string_view one, std::string_view other) {
  return fromSystem(native::exchange(folder, one, other));
}
Result<> Io::removeFile(const Handle& folder, std::string_view path) {
  return fromSystem(native::removeFile(folder, path));
}
Result<> Io::removeFolder(const Handle& folder, std::string_view path) {
  return fromSystem(native::removeFolder(folder, path));
}
Result<std::vector<native::Entry>> Io::list(const Handle& folder) {
  return fromSystem(native::list(folder));
}
Result<std::string> Io::readLink(const Handle& folder, std::string_view path) {
  return fromSystem(native::readLink(folder, path));
}
// HomeDir::open and realPathOfFolder pass an empty path to ask for the folder itself.
Result<std::string> Io::realPath(const Handle& folder, std::string_view path) {
  return fromSystem(native::realPath(folder, path));
}
// A lock held elsewhere is the value false and not an error; acquireLockFile waits on the one and
// gives up on the other.
Result<bool> Io::tryLock(const Handle& file, native::LockKind kind) {
  return fromSystem(native::tryLock(file, kind));
}

std::int64_t Io::now() {
  return native::wallClock();
}
// Meant for measuring spans, as the lock's time limit does; a changed wall clock would stretch or
// cut them.
std::int64_t Io::monotonic() {
  return native::monotonicClock();
}
// Part of Io so that a replacement can let waits pass without real time.
void Io::sleep(std::int64_t nanoseconds) {
  native::sleepFor(nanoseconds);
}

namespace runtime {
namespace {

// constinit sets up the object and the pointer before any code runs, so io() works even in the
// constructors of globals. The pointer is never null.
constinit Io systemIo;
constinit std::atomic<Io*> current{&systemIo};

}  // namespace

Io& io() {
  // Acquire pairs with the exchange in UseIo: a thread that sees the new pointer also sees the
  // object behind it fully built.
  return *current.load(std::memory_order_acquire);
}

// Swaps and remembers the former object in one step. Nested scopes must end in reverse order, or
// an object that is gone could be put back, and `io` must outlive the scope.
UseIo::UseIo(Io& io) : before_(current.exchange(&io)) {}
UseIo::~UseIo() {
  current.store(before_);
}

}  // namespace runtime
}  // namespace tarv
