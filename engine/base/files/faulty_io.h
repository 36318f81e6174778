// For tests of everything that stores files: an I/O object whose nth change to the disk goes wrong.
//
//   faultAtEveryChange(FaultyIo::Fault::powerCut, [&] { store.save(older); },
//                      [&] { (void)store.save(newer); },
//                      [&] { EXPECT_THAT(Store::load(), AnyOf(older, newer)); });
#pragma once

#include "engine/base/files/io.h"

namespace tarv {

class FaultyIo : public Io {
 public:
  enum class Fault : std::uint8_t {
    fails,     // that change is refused, the next ones work
    stops,     // that change and all after it are refused: a killed process, a full disk
    powerCut,  // the same, half of a write is done, and what was not synced before it is lost
  };

  // Changes count from 1. Reading is not counted and always works.
  FaultyIo(int change, Fault fault, Error error = Error::NoSpaceLeft)
      : change_(change), fault_(fault), error_(error) {}

  bool struck() const { return count_ >= change_; }

  Result<native::Handle> open(const native::Handle& folder, std::string_view path,
                              const native::OpenOptions& options) override;
  Result<std::size_t> writeAt(const native::Handle& file, std::string_view bytes,
                              std::uint64_t offset) override;
  Result<std::size_t> write(const native::Handle& file, std::string_view bytes) override;
  Result<> sync(const native::Handle& file) override;
  Result<> setLength(const native::Handle& file, std::uint64_t length) override;
  Result<> setMode(const native::Handle& file, std::uint32_t mode) override;
  Result<> makeFolder(const native::Handle& folder, std::string_view path, std::uint32_t mode) override;
  Result<> makeLink(std::string_view target, const native::Handle& folder, std::string_view path) override;
  Result<> rename(const native::Handle& fromFolder, std::string_view from, const native::Handle& toFolder,
                  std::string_view to, bool replace) override;
  Result<> exchange(const native::Handle& folder, std::string_view one, std::string_view other) override;
  Result<> removeFile(const native::Handle& folder, std::string_view path) override;
  Result<> removeFolder(const native::Handle& folder, std::string_view path) override;

 private:
  struct Unsynced {
    native::Handle file;
    std::string content;  // as the disk has it
  };

  bool goesWrong();
  void remember(const native::Handle& file);
  void losePower();

  const int change_;
  const Fault fault_;
  const Error error_;
  std::atomic<int> count_ = 0;
  std::mutex mutex_;
  std::map<std::uint64_t, Unsynced> unsynced_;
};

// Runs `change` with a fault at its first change to the disk, then at its second, until it makes no more.
// `prepare` runs before and `check` after each, with everything working.
void faultAtEveryChange(FaultyIo::Fault fault, const std::function<void()>& prepare,
                        const std::function<void()>& change, const std::function<void()>& check);

}  // namespace tarv
