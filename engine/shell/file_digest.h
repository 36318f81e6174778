// The SHA-256 of a file that is still being written, worked out beside the writer so that it doesn't slow it
// down.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"

namespace tarv::shell {

class FileDigest {
 public:
  // The file stays open as long as this lives.
  explicit FileDigest(const fs::File& file) : thread_([this, &file] { follow(file); }) {}
  ~FileDigest() { end(true); }

  // So many bytes of the file are final now.
  void grown(std::uint64_t size);
  // Of all these bytes. Waits until they have been read.
  Result<digest::Bytes32> finish();

 private:
  void follow(const fs::File& file);
  void end(bool early);

  std::mutex mutex_;
  std::condition_variable changed_;
  std::uint64_t size_ = 0;
  bool ended_ = false;
  bool early_ = false;  // nobody wants to know any more
  Result<digest::Bytes32> digest_ = fail(Error::Canceled);
  std::jthread thread_;
};

}  // namespace tarv::shell
