// What nobody has read yet of a running command's output: its beginning and its end, however much there was.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv::shell {

class OutputExcerpt {
 public:
  explicit OutputExcerpt(std::size_t limit) : headRoom_((limit + 1) / 2), tailRoom_(limit / 2) {}

  void append(std::string_view bytes);
  // Whether take() would leave something out.
  bool cut() const { return size_ > headRoom_ + tailRoom_; }
  // The text, "[... N bytes truncated ...]" in place of what is missing. With `more` to come, half a
  // character at its end waits for its other half.
  std::string take(bool more);

 private:
  std::size_t headRoom_;
  std::size_t tailRoom_;
  std::string head_;
  std::string tail_;        // up to twice its room, so that it is seldom moved
  std::uint64_t size_ = 0;  // of all that came since the last take
};

}  // namespace tarv::shell
