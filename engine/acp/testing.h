// The client's end of the protocol, for tests.
#pragma once

#include <mutex>

#include "engine/base/system/output.h"

namespace tarv::acp::test {

// What the server writes to its client, line by line.
class ClientLines final : public output::Sink {
 public:
  Result<> write(std::string_view text) override {
    const std::lock_guard lock(mutex_);
    if (broken) return fail(Error::OutputReaderGone);
    text_ += text;
    return {};
  }
  std::string lines() {
    const std::lock_guard lock(mutex_);
    return std::exchange(text_, {});
  }

  bool broken = false;

 private:
  std::mutex mutex_;
  std::string text_;
};

}  // namespace tarv::acp::test
