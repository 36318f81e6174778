// Where a stream reader gets its bytes: an HTTP body, a pipe, a text in a test.
#pragma once

#include <string_view>

#include "engine/base/error.h"

namespace tarv::net {

class ByteSource {
 public:
  virtual ~ByteSource() = default;
  // The next piece, valid until the next call; empty at the end.
  virtual Result<std::string_view> read() = 0;
  // Called by a reader that got something whole out of the bytes.
  virtual void noteProgress() {}
};

// A text that arrives in pieces of one size.
class TextSource final : public ByteSource {
 public:
  explicit TextSource(std::string_view text, std::size_t pieceSize = std::string_view::npos)
      : rest_(text), pieceSize_(pieceSize) {}
  Result<std::string_view> read() override {
    const auto piece = rest_.substr(0, pieceSize_);
    rest_.remove_prefix(piece.size());
    return piece;
  }

 private:
  std::string_view rest_;
  std::size_t pieceSize_;
};

}  // namespace tarv::net
