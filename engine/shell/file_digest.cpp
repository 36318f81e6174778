#include "engine/shell/file_digest.h"

namespace tarv::shell {

namespace {

constexpr std::size_t readBytes = 1 << 18;

}  // namespace

void FileDigest::grown(std::uint64_t size) {
  std::lock_guard guard(mutex_);
  size_ = size;
  changed_.notify_one();
}

void FileDigest::end(bool early) {
  std::lock_guard guard(mutex_);
  ended_ = true;
  early_ |= early;
  changed_.notify_one();
}

Result<digest::Bytes32> FileDigest::finish() {
  end(false);
  if (thread_.joinable()) thread_.join();
  return digest_;
}

void FileDigest::follow(const fs::File& file) {
  digest::Sha256 digest;
  std::string buffer;
  for (std::uint64_t position = 0;; position += buffer.size()) {
    std::uint64_t left;
    {
      std::unique_lock lock(mutex_);
      changed_.wait(lock, [&] { return ended_ || size_ - position >= readBytes; });
      left = size_ - position;
      if (early_) return;
    }
    if (left == 0) break;
    buffer.resize(std::min<std::uint64_t>(left, readBytes));
    auto got = fs::readAllAt(file, buffer, position);
    if (!got || *got < buffer.size()) {
      digest_ = fail(got ? Error::UnexpectedEndOfReplay : got.error());
      return;
    }
    digest.update(buffer);
  }
  digest_ = digest.finish();
}

}  // namespace tarv::shell
