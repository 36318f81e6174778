/*
 * Cuts a byte stream into lines. readMore() appends pieces to one buffer, and next() takes
 * complete lines from its front, skipping blank ones. A line over the limit is reduced to its
 * first 4096 bytes and marked, and the lines after it come through whole.
 */
#include "engine/acp/serve/line_reader.h"

#include "engine/base/text/text.h"
#include "native/pipes.h"

namespace tarv {

LineReader::LineReader(const native::Handle& input, CancelToken stop, std::size_t longest)
    : input_(input), stop_(std::move(stop)), longest_(longest) {
  native::widenPipe(input);  // messages with images come in large pieces
}

bool LineReader::readMore() {
  constexpr std::size_t piece = 256 << 10;
  if (!native::waitReadable(input_, -1, stop_)) return false;
  const std::size_t before = buffer_.size();
  buffer_.resize(before + piece);
  const auto got = native::readSome(input_, std::span(buffer_).subspan(before));
  // Cuts the buffer back to what really arrived; a failed read counts as zero bytes and ends the
  // input.
  buffer_.resize(before + got.value_or(0));
  return got.value_or(0) > 0;
}

bool LineReader::waitForInput(std::int64_t milliseconds) const {
  // A cancelled wait counts too, since next() then returns at once with nothing.
  return !buffer_.empty() || native::waitReadable(input_, milliseconds, stop_) || stop_.cancelled();
}

std::optional<LineReader::Line> LineReader::next() {
  constexpr std::size_t beginning = 4096;
  std::size_t searched = 0;
  std::string cut;  // of a line that is too long
  for (;;) {
    const std::size_t end = buffer_.find('\n', searched);
    if (end != buffer_.npos) {
      if (cut.empty() && end > longest_) cut = buffer_.substr(0, beginning);
      const bool tooLong = !cut.empty();
      Line line{.text = tooLong ? std::move(cut) : buffer_.substr(0, end), .tooLong = tooLong};
      buffer_.erase(0, end + 1);
      // A large message's room is not kept for small ones.
      if (buffer_.capacity() > 1 << 20) buffer_.shrink_to_fit();
      searched = 0;
      cut.clear();
      if (text::isBlank(line.text)) continue;
      return line;
    }
    // No newline yet and already too long: the beginning is kept once, and later pieces are
    // dropped as they come.
    if (buffer_.size() > longest_) {
      if (cut.empty()) cut = buffer_.substr(0, beginning);
      buffer_.clear();
    }
    searched = buffer_.size();
    if (!readMore()) return std::nullopt;
  }
}

}  // namespace tarv
