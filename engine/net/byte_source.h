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

}  // namespace tarv::net
