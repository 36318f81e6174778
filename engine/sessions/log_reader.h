// Reads a session's log line by line from either end. Each line's check value, head and number in the
// sequence are checked, so that the end of a log cut short by a crash is told from damage.
#pragma once

#include "engine/base/files/files.h"
#include "engine/sessions/log_record.h"
#include "engine/sessions/log_state.h"

namespace tarv::sessions {

// Valid until the reader's next call.
struct LogLine {
  std::uint64_t offset = 0;
  std::string_view line;  // with its line feed
  RecordHead head;

  std::uint64_t end() const { return offset + line.size(); }
  LogPosition position() const { return {head.seq, offset}; }
};

// From a position towards the end. An unfinished last line, or a whole one that fails its checks, ends the
// log quietly: its write was cut short.
class LogReader {
 public:
  // `from.seq` is the number that the first line must carry; 0 when it is not known.
  LogReader(const fs::File& file, LogPosition from, std::uint64_t limit)
      : file_(file), limit_(limit), bufferOffset_(from.offset), expected_(from.seq) {}

  // Nothing at the end of the log. Corrupt: damagedAt() tells where the bad line begins.
  Result<std::optional<LogLine>> next();
  std::uint64_t damagedAt() const { return damagedAt_; }

  // Damaged lines are left out instead; passedDamage() tells whether some were since it was last asked.
  void passOverDamage() { passesOver_ = true; }
  bool passedDamage() { return std::exchange(passed_, false); }

 private:
  const fs::File& file_;
  bool passesOver_ = false, passed_ = false;
  std::uint64_t limit_;
  std::string buffer_;
  std::uint64_t bufferOffset_;
  std::size_t at_ = 0;
  std::uint64_t expected_;
  std::uint64_t damagedAt_ = 0;
};

// From `end`, which must follow a line feed, towards the beginning.
class LogTailReader {
 public:
  // `expected` is the number of the line that ends there; 0 when it is not known.
  LogTailReader(const fs::File& file, std::uint64_t end, std::uint64_t expected = 0)
      : file_(file), end_(end), bufferOffset_(end), expected_(expected) {}

  // Nothing at the beginning of the file. Corrupt: damagedAt() tells where the bad line begins.
  Result<std::optional<LogLine>> previous();
  std::uint64_t damagedAt() const { return damagedAt_; }
  void passOverDamage() { passesOver_ = true; }  // as above

 private:
  const fs::File& file_;
  bool passesOver_ = false;
  std::uint64_t end_;  // of what was not returned yet
  std::string buffer_;
  std::uint64_t bufferOffset_;
  std::uint64_t expected_;
  std::uint64_t damagedAt_ = 0;
};

// The length of the file up to its last line feed. Corrupt when there is none within the length of two lines.
Result<std::uint64_t> completeLength(const fs::File& file);

struct LogEnd {
  std::uint64_t length = 0;
  unsigned version = 1;  // of the last record
};
// Where a log can be written on: before an unfinished last line, and before the first of the last three lines
// that a crash or the disk has spoilt, unless a turn ended after it.
Result<LogEnd> soundEnd(const fs::File& log);

// Whether a turn ends in that part of the log, as far as its lines can be read.
Result<bool> holdsTurnEnd(const fs::File& log, std::uint64_t from, std::uint64_t to);

}  // namespace tarv::sessions
