// The engine's one door to files and clocks. Everything that fs, durable and clock do goes through
// runtime::io(), which a test replaces: see faulty_io.h.
#pragma once

#include "engine/base/system/system_error.h"
#include "native/file.h"
#include "native/file_lock.h"

namespace tarv {

// Each operation does what its namesake in native/file.h does, and may be called from any thread.
class Io {
 public:
  constexpr Io() = default;
  constexpr virtual ~Io() = default;

  virtual Result<native::Handle> open(const native::Handle& folder, std::string_view path,
                                      const native::OpenOptions& options);
  virtual Result<native::FileInfo> stat(const native::Handle& file);
  virtual Result<native::FileInfo> statAt(const native::Handle& folder, std::string_view path,
                                          bool followLinks);
  virtual Result<std::size_t> readAt(const native::Handle& file, std::span<char> buffer,
                                     std::uint64_t offset);
  virtual Result<std::size_t> writeAt(const native::Handle& file, std::string_view bytes,
                                      std::uint64_t offset);
  virtual Result<std::size_t> write(const native::Handle& file, std::string_view bytes);
  virtual Result<> sync(const native::Handle& file);
  virtual Result<> setLength(const native::Handle& file, std::uint64_t length);
  virtual Result<> setMode(const native::Handle& file, std::uint32_t mode);
  virtual Result<> makeFolder(const native::Handle& folder, std::string_view path, std::uint32_t mode);
  virtual Result<> makeLink(std::string_view target, const native::Handle& folder, std::string_view path);
  virtual Result<> rename(const native::Handle& fromFolder, std::string_view from,
                          const native::Handle& toFolder, std::string_view to, bool replace);
  virtual Result<> exchange(const native::Handle& folder, std::string_view one, std::string_view other);
  virtual Result<> removeFile(const native::Handle& folder, std::string_view path);
  virtual Result<> removeFolder(const native::Handle& folder, std::string_view path);
  virtual Result<std::vector<native::Entry>> list(const native::Handle& folder);
  virtual Result<std::string> readLink(const native::Handle& folder, std::string_view path);
  virtual Result<std::string> realPath(const native::Handle& folder, std::string_view path);
  virtual Result<bool> tryLock(const native::Handle& file, native::LockKind kind);

  virtual std::int64_t now();        // nanoseconds since 1970, UTC
  virtual std::int64_t monotonic();  // nanoseconds of the clock that all processes share and nobody sets
  virtual void sleep(std::int64_t nanoseconds);
};

namespace runtime {

Io& io();

// Puts another object in the door's place until the end of the scope. For tests, before threads start.
class UseIo {
 public:
  explicit UseIo(Io& io);
  ~UseIo();
  UseIo(const UseIo&) = delete;
  UseIo& operator=(const UseIo&) = delete;

 private:
  Io* before_;
};

}  // namespace runtime
}  // namespace tarv
