/*
 * Reads checked lines from a log in blocks, forward with LogReader and backward with
 * LogTailReader, and finds where the usable part of a log ends. Each reader keeps a buffer that
 * its returned lines point into, the number that the next line must carry, and the place of the
 * last damage. soundEnd starts from the length that completeLength gives, checks the last three
 * lines, and asks holdsTurnEnd whether the log may be cut at a bad one.
 */
#include "engine/sessions/log_reader.h"

#include <algorithm>

#include "engine/sessions/line.h"

namespace tarv::sessions {
namespace {

constexpr std::size_t blockBytes = 65'536;

// The checked line; nothing when it is bad. `expected` 0 accepts any number.
std::optional<LogLine> check(std::string_view line, std::uint64_t offset, std::uint64_t expected) {
  auto body = verifyLineCrc(line);
  if (!body) return std::nullopt;
  auto head = parseHead(*body);
  if (!head || (expected != 0 && head->seq != expected)) return std::nullopt;
  return LogLine{offset, line, *head};
}

}  // namespace

Result<std::optional<LogLine>> LogReader::next() {
  for (;;) {
    std::size_t feed = buffer_.find('\n', at_);
    if (feed != std::string::npos) {
      std::string_view line = std::string_view(buffer_).substr(at_, feed + 1 - at_);
      std::uint64_t offset = bufferOffset_ + at_;
      at_ = feed + 1;
      auto checked = check(line, offset, expected_);
      if (checked) {
        expected_ = checked->head.seq + 1;
        return checked;
      }
      if (offset + line.size() >= limit_) return std::nullopt;
      damagedAt_ = offset;
      if (passesOver_) {
        passed_ = true;
        // How many records were lost is unknown, so the next good line sets the number anew.
        expected_ = 0;
        continue;
      }
      return fail(Error::Corrupt);
    }
    std::uint64_t readTo = bufferOffset_ + buffer_.size();
    if (readTo >= limit_) return std::nullopt;
    if (buffer_.size() - at_ > maxLineBytes) {
      damagedAt_ = bufferOffset_ + at_;
      return fail(Error::Corrupt);
    }
    // Lines that were already returned are dropped here, which ends the life of the views into
    // them.
    buffer_.erase(0, at_);
    bufferOffset_ += at_;
    at_ = 0;
    std::size_t kept = buffer_.size();
    // A long line is read in growing steps, so that it is not moved once for each block.
    std::size_t step = std::max(blockBytes, kept);
    // With 10 bytes kept, up to 65,536 more are read; with 100,000 kept, up to another 100,000.
    // The limit is not crossed.
    buffer_.resize(kept + static_cast<std::size_t>(std::min<std::uint64_t>(limit_ - readTo, step)));
    std::size_t read = TRY(fs::readAllAt(file_, std::span(buffer_).subspan(kept), readTo));
    buffer_.resize(kept + read);
    if (read == 0) return std::nullopt;
  }
}

Result<std::optional<LogLine>> LogTailReader::previous() {
  if (end_ == 0) return std::nullopt;
  for (;;) {
    auto unread = static_cast<std::size_t>(end_ - bufferOffset_);
    if (unread > 0) {
      if (buffer_[unread - 1] != '\n') return fail(Error::Corrupt);
      // Starting at unread - 2 skips the line's own line feed. In "a\nbc\n" unread is 5 and the
      // feed at 1 is found, so the last line starts at 2.
      std::size_t before = unread > 1 ? buffer_.rfind('\n', unread - 2) : std::string::npos;
      if (before != std::string::npos || bufferOffset_ == 0) {
        std::size_t start = before == std::string::npos ? 0 : before + 1;
        auto checked =
            check(std::string_view(buffer_).substr(start, unread - start), bufferOffset_ + start, expected_);
        // A sequence that would go on below 1 is refused by the next line's own head.
        if (!checked || (checked->head.seq == 1 && checked->offset != 0)) {
          damagedAt_ = bufferOffset_ + start;
          // Before offset 0 there is no line to go on to, so a bad first line is an error even
          // when damage is passed over.
          if (!passesOver_ || damagedAt_ == 0) return fail(Error::Corrupt);
          end_ = damagedAt_;
          expected_ = 0;
          continue;
        }
        // After number 1 this becomes 0, which would accept any number, but end_ is then 0 too and
        // nothing more is read.
        expected_ = checked->head.seq - 1;
        end_ = checked->offset;
        return checked;
      }
      if (unread > maxLineBytes) return fail(Error::Corrupt);
    }
    std::size_t step =
        static_cast<std::size_t>(std::min<std::uint64_t>(bufferOffset_, std::max(blockBytes, unread)));
    std::string block(step, '\0');
    std::size_t read = TRY(fs::readAllAt(file_, block, bufferOffset_ - step));
    if (read < step) return fail(Error::Io);
    // Lines already returned are cut off the end before the older block goes in front. The offset
    // moves back by the same step, so that places in the buffer still match those in the file.
    buffer_.resize(unread);
    buffer_.insert(0, block);
    bufferOffset_ -= step;
  }
}

Result<std::uint64_t> completeLength(const fs::File& file) {
  constexpr std::size_t chunkBytes = 4096;
  constexpr std::uint64_t scanLimit = 0x410000;  // a line and a margin
  std::uint64_t length = TRY(fs::fileLength(file));
  std::string chunk;
  for (std::uint64_t end = length; end > 0 && length - end <= scanLimit;) {
    std::uint64_t start = end - std::min<std::uint64_t>(end, chunkBytes);
    chunk.resize(static_cast<std::size_t>(end - start));
    if (TRY(fs::readAllAt(file, chunk, start)) < chunk.size()) return fail(Error::Io);
    // In a file of 10,000 bytes the first chunk starts at 5,904, and a last feed at 3,096 within
    // it gives the length 9,001.
    if (std::size_t feed = chunk.rfind('\n'); feed != std::string::npos) return start + feed + 1;
    if (start == 0) return 0;
    end = start;
  }
  if (length == 0) return 0;
  return fail(Error::Corrupt);
}

Result<LogEnd> soundEnd(const fs::File& log) {
  LogEnd end{.length = TRY(completeLength(log))};
  std::string tail;
  std::uint64_t start = end.length;
  // A fourth line feed is needed, because the third line from the end begins just after it.
  while (start > 0 && std::ranges::count(tail, '\n') <= 3 && tail.size() <= 3 * maxLineBytes) {
    std::string block(
        static_cast<std::size_t>(std::min<std::uint64_t>(start, std::max(blockBytes, tail.size()))), '\0');
    start -= block.size();
    if (TRY(fs::readAllAt(log, block, start)) < block.size()) return fail(Error::Io);
    tail.insert(0, block);
  }
  std::size_t at = tail.size();
  for (int lines = 0; lines < 3 && at > 0; ++lines) {
    std::size_t before = at > 1 ? tail.rfind('\n', at - 2) : std::string::npos;
    at = before == std::string::npos ? 0 : before + 1;
  }
  for (std::size_t feed; at < tail.size(); at = feed + 1) {
    feed = tail.find('\n', at);
    auto line = check(std::string_view(tail).substr(at, feed + 1 - at), start + at, 0);
    // A bad line with a turn's end after it stays within the length, and the loader passes over it
    // later.
    if (!line && TRY(holdsTurnEnd(log, start + at, end.length))) continue;
    if (!line) {
      end.length = start + at;
      break;
    }
    end.version = line->head.version;
  }
  return end;
}

Result<bool> holdsTurnEnd(const fs::File& log, std::uint64_t from, std::uint64_t to) {
  std::string text;
  for (std::uint64_t at = from; at < to;) {
    std::size_t kept = text.size();
    text.resize(kept + static_cast<std::size_t>(std::min<std::uint64_t>(to - at, blockBytes)));
    std::size_t read = TRY(fs::readAllAt(log, std::span(text).subspan(kept), at));
    if (read == 0) break;
    text.resize(kept + read);
    at += read;
    std::size_t done = 0;
    for (std::size_t feed; (feed = text.find('\n', done)) != std::string::npos; done = feed + 1) {
      auto line = check(std::string_view(text).substr(done, feed + 1 - done), 0, 0);
      if (line && (line->head.kindName == "turn_committed" || line->head.kindName == "turn_interrupted"))
        return true;
    }
    // The beginning of an unfinished line is kept, so that a line split between two blocks is
    // still checked whole.
    text.erase(0, done);
  }
  return false;
}

}  // namespace tarv::sessions
