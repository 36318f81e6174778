#include "engine/tools/line_search.h"

#include "engine/base/text/utf8.h"

namespace tarv {
namespace {

constexpr std::size_t bufferBytes = 256u << 10;

std::uint64_t countFeeds(std::string_view text) {
  std::uint64_t feeds = 0;
  while (!text.empty()) {
    // Counts that fit a byte let the compiler look at many bytes at once.
    const std::string_view part = text.substr(0, 128);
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
  longStart_.clear();
  std::uint64_t offset = 0;
  std::size_t kept = 0;  // an unfinished line from the block before
  for (bool first = true;; first = false) {
    if (!first) TRY(options_.control.check());
    const std::size_t room = buffer_.size() - kept;
    const std::size_t length = TRY(fs::readAllAt(file, std::span(buffer_).subspan(kept), offset));
    offset += length;
    const std::string_view block(buffer_.data(), kept + length);
    const bool ends = length < room;
    if (first && ends && literal_.find(block) == block.npos) return result_;

    const std::size_t feed = block.rfind('\n');
    std::size_t used = ends ? block.size() : feed == block.npos ? 0 : feed + 1;
    bool going;
    if (!longStart_.empty() || (used == 0 && !ends)) {
      // Up to the line's end, if it is here.
      const std::size_t lineEnd = std::min(block.find('\n'), block.size());
      const bool complete = ends || lineEnd < block.size();
      used =
          complete ? std::min(lineEnd + 1, block.size()) : utf8::prefixLenAtBoundary(block, block.size() - 4);
      going = searchLongLine(block.substr(0, complete ? lineEnd : used), complete);
      if (complete && ends && used < block.size()) {
        going = going && searchLines(block.substr(used));
        used = block.size();
      }
    } else {
      going = searchLines(block.substr(0, used));
    }
    if (!going) return LineSearchResult();
    if (ends || result_.lines.size() >= options_.maxLines) return std::move(result_);
    kept = block.size() - used;
    std::memmove(buffer_.data(), buffer_.data() + used, kept);
  }
}

// False when this is no text.
bool LineSearch::searchLines(std::string_view text) {
  if (!text::isValidUtf8(text)) return false;
  std::size_t counted = 0;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t found = literal_.find(text, at);
    if (found == text.npos || found == text.size()) break;
    const std::size_t before = found == 0 ? text.npos : text.rfind('\n', found - 1);
    const std::size_t start = before == text.npos ? 0 : before + 1;
    const std::size_t end = std::min(text.find('\n', found), text.size());
    at = end + 1;
    if (found + literal_.literal().size() > end) continue;  // the pattern holds a line feed: no line has it
    lineNumber_ += countFeeds(text.substr(counted, start - counted));
    counted = start;
    add(text.substr(start, end - start));
    if (result_.lines.size() >= options_.maxLines) return true;
  }
  lineNumber_ += countFeeds(text.substr(counted));
  return true;
}

void LineSearch::add(std::string_view line) {
  ++result_.count;
  if (!options_.countOnly)
    result_.lines.push_back({lineNumber_, std::string(line.substr(0, options_.lineBytes + 1))});
}

bool LineSearch::searchLongLine(std::string_view piece, bool ends) {
  if (!text::isValidUtf8(piece)) return false;
  if (longStart_.empty()) {
    longStart_ = piece.substr(0, options_.lineBytes + 1);
    seam_.clear();
    longMatched_ = false;
  }
  const std::size_t overlap = literal_.literal().size() - !literal_.literal().empty();
  longMatched_ = longMatched_ || literal_.find(piece) != piece.npos ||
                 literal_.find(seam_ + std::string(piece.substr(0, overlap))) != piece.npos;
  seam_ = piece.substr(piece.size() - std::min(piece.size(), overlap));
  if (!ends) return true;
  if (longMatched_) add(longStart_);
  ++lineNumber_;
  longStart_.clear();
  return true;
}

}  // namespace tarv
