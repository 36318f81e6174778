/*
 * Hands out a file's lines one by one as views into a growing buffer. A line already buffered is
 * returned at once; otherwise the consumed front is dropped and more is read behind the unfinished
 * line.
 */
#include "engine/sessions/previous/event_lines.h"

namespace tarv::sessions {

Result<std::optional<std::string_view>> EventLines::next() {
  constexpr std::size_t longestLine = 67'108'864;
  constexpr std::size_t block = 65'536;
  for (std::size_t searched = at_;;) {
    const std::size_t end = buffer_.find('\n', searched);
    if (end != buffer_.npos) {
      std::string_view line(buffer_.data() + at_, end - at_);
      at_ = end + 1;
      return line;
    }
    // Moves the unfinished line to the front, which ends the life of the view handed out before.
    // at_ becomes 0 in the same step.
    buffer_.erase(0, std::exchange(at_, 0));
    if (buffer_.size() > longestLine) return fail(Error::EventFrameTooLarge);
    searched = buffer_.size();
    const std::size_t wanted = std::max(block, searched);  // long lines are read in few steps
    // Caps the read at end_, so a limit of 100 with 90 bytes read asks for 10.
    buffer_.resize(searched + std::min<std::uint64_t>(wanted, end_ - offset_));
    const auto read = fs::readAllAt(file_, std::span(buffer_).subspan(searched), offset_);
    buffer_.resize(searched + read.value_or(0));
    if (!read) return fail(read.error());
    if (*read == 0) return std::nullopt;
    offset_ += *read;
  }
}

}  // namespace tarv::sessions
