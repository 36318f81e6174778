// The client's messages as they come in, one a line.
#pragma once

#include <optional>
#include <string>

#include "engine/base/cancel.h"
#include "native/handle.h"

namespace tarv {

class LineReader {
 public:
  // Room for the images that one prompt may bring, as text.
  static constexpr std::size_t longestLine = 64u << 20;

  struct Line {
    std::string text;
    bool tooLong = false;  // only its beginning is here
  };

  LineReader(const native::Handle& input, CancelToken stop, std::size_t longest = longestLine);

  // Waits for the next line that isn't blank. Nothing when the input has ended, or on `stop`.
  std::optional<Line> next();
  // Whether next() has something to do by then.
  bool waitForInput(std::int64_t milliseconds) const;

 private:
  bool readMore();

  const native::Handle& input_;
  const CancelToken stop_;
  const std::size_t longest_;
  std::string buffer_;
};

}  // namespace tarv
