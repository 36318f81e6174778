/*
 * Reads a file block by block into one buffer and gathers the lines that hold the literal.
 * search() keeps an unfinished last line at the buffer's front for the next read, gives whole
 * lines to searchLines() and pieces of a line that outgrows the buffer to searchLongLine(). Both
 * report through add(), which relies on lineNumber_ being that of the matching line. The state of
 * a long line lives in members from block to block, so search() resets its flag for each file.
 */
#include "engine/tools/line_search.h"

#include "engine/base/text/fold_case.h"
#include "engine/base/text/utf8.h"

namespace tarv {
namespace {

constexpr std::size_t bufferBytes = 256u << 10;

std::uint64_t countFeeds(std::string_view text) {
  std::uint64_t feeds = 0;
  while (!text.empty()) {
    // Counts that fit a byte let the compiler look at many bytes at once.
    const std::string_view part = text.substr(0, 128);
    // A part has at most 128 feeds, so a count that reaches up to 255 can't overflow.
    std::uint8_t count = 0;
    for (const char c : part) count = static_cast<std::uint8_t>(count + (c == '\n'));
    feeds += count;
    text.remove_prefix(part.size());
  }
  return feeds;
}

}  // namespace

LineSearch::LineSearch(const LiteralSearch& literal, const Options& options)
    : literal_(literal), options_(options), buffer_(bufferBytes) {}

Result<LineSearchResult> LineSearch::search(const fs::File& file) {
  result_ = {};
  lineNumber_ = 1;
  inLongLine_ = false;
  std::uint64_t offset = 0;
  std::size_t kept = 0;  // an unfinished line from the block before
  for (bool first = true;; first = false) {
    if (!first) TRY(options_.control.check());
    const std::size_t room = buffer_.size() - kept;
    const std::size_t length = TRY(fs::readAllAt(file, std::span(buffer_).subspan(kept), offset));
    offset += length;
    const std::string_view block(buffer_.data(), kept + length);
    const bool ends = length < room;
    // A small file without a match ends here, before the NUL check and the counting of lines.
    // Folded literals can't take this way, as the block is not folded yet.
    if (first && ends && !literal_.wantsFoldedText() && literal_.find(block) == block.npos) return result_;
    if (!isText(block)) return LineSearchResult{.binary = true};

    const std::size_t feed = block.rfind('\n');
    std::size_t used = ends ? block.size() : feed == block.npos ? 0 : feed + 1;
    if (inLongLine_ || (used == 0 && !ends)) {
      // Up to the line's end, if it is here.
      const std::size_t lineEnd = std::min(block.find('\n'), block.size());
      const bool complete = ends || lineEnd < block.size();
      // Without the line's end, the last few bytes stay for the next block, so that no character
      // is cut in two.
      used =
          complete ? std::min(lineEnd + 1, block.size()) : utf8::prefixLenAtBoundary(block, block.size() - 4);
      searchLongLine(block.substr(0, complete ? lineEnd : used), complete);
      // After the last block nothing more is read, so the lines behind the long one are searched
      // now. Otherwise they are kept for the next round.
      if (complete && ends && used < block.size()) {
        searchLines(block.substr(used));
        used = block.size();
      }
    } else {
      searchLines(block.substr(0, used));
    }
    if (ends || result_.lines.size() >= options_.maxLines) return std::move(result_);
    kept = block.size() - used;
    std::memmove(buffer_.data(), buffer_.data() + used, kept);
  }
}

void LineSearch::searchLines(std::string_view text) {
  // Places found in the folded text are used in the original, so folding has to keep the length.
  const std::string folded = literal_.wantsFoldedText() ? text::foldCase(text) : std::string();
  const std::string_view searched = literal_.wantsFoldedText() ? folded : text;
  std::size_t counted = 0;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t found = literal_.find(searched, at);
    if (found == text.npos || found == text.size()) break;
    const std::size_t before = found == 0 ? text.npos : text.rfind('\n', found - 1);
    const std::size_t start = before == text.npos ? 0 : before + 1;
    const std::size_t end = std::min(text.find('\n', found), text.size());
    at = end + 1;
    lineNumber_ += countFeeds(text.substr(counted, start - counted));
    counted = start;
    add(around(text.substr(start, end - start), found - start));
    if (result_.lines.size() >= options_.maxLines) return;
  }
  lineNumber_ += countFeeds(text.substr(counted));
}

// One byte more than is shown tells that the line goes on.
std::string LineSearch::around(std::string_view line, std::size_t match) const {
  if (options_.countOnly) return {};
  const std::size_t most = options_.lineBytes;
  if (line.size() <= most || match + literal_.literal().size() <= most)
    return std::string(line.substr(0, most + 1));
  const std::size_t start = utf8::prefixLenAtBoundary(line, match - std::min(match, most / 4));
  // Three dots and most - 2 bytes make most + 1, again one byte too many. With 2000 bytes and a
  // match at 5000, the text starts near 4500.
  return "..." + std::string(line.substr(start, most - 2));
}

void LineSearch::add(std::string text) {
  ++result_.count;
  if (!options_.countOnly) result_.lines.push_back({lineNumber_, std::move(text)});
}

void LineSearch::searchLongLine(std::string_view piece, bool ends) {
  if (!inLongLine_) {
    seam_.clear();
    longMatch_.reset();
    inLongLine_ = true;
  }
  if (!longMatch_) {
    // What began in the piece before may end in this one.
    const std::string text = seam_ + std::string(piece);
    const std::size_t found = literal_.find(literal_.wantsFoldedText() ? text::foldCase(text) : text);
    if (found != text.npos) longMatch_ = around(text, found);
    // One byte less than the literal: for six bytes the seam is five. A match across two pieces is
    // found, while the seam alone can never hold one.
    const std::size_t overlap = literal_.literal().size() - !literal_.literal().empty();
    seam_ = text.substr(text.size() - std::min(text.size(), overlap));
  }
  if (!ends) return;
  if (longMatch_) add(std::move(*longMatch_));
  ++lineNumber_;
  inLongLine_ = false;
}

}  // namespace tarv
