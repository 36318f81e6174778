/*
 * Reads files whole and collects the lines that match a pattern. For many files, each visitor that
 * the scan asks for gets a Scanner with its own buffer and outcome, so threads share no results
 * while they search; scanFiles merges the outcomes afterwards and restores the order of the files.
 * A single file goes through one Scanner as index 0.
 */
#include "engine/code/regex_scan.h"

#include <deque>

#include "engine/base/text/utf8.h"

namespace tarv::code_tools {
namespace {

constexpr std::size_t mostBytes = 2 << 20;
constexpr std::size_t blockBytes = 64 << 10;  // between two looks at whether the search is to end

// For one thread.
class Scanner {
 public:
  // Room for one byte over the limit, so a larger file shows itself by a length above mostBytes.
  explicit Scanner(const RegexQuery& query) : query_(query), buffer_(mostBytes + 1) {}

  void search(std::size_t index, const fs::File& file) {
    const auto length = fs::readAllAt(file, buffer_, 0);
    if (!length) {
      ++found.unreadable;
    } else if (*length > mostBytes) {
      ++found.tooLarge;
    } else if (const std::string_view text(buffer_.data(), *length); !text::isValidUtf8(text)) {
      ++found.binary;
    } else {
      ++found.searched;
      searchText(index, text.contains('\r') ? withoutReturns(*length) : text);
    }
  }

  RegexOutcome found;

 private:
  // "$" has to find the end of a line whatever ends it.
  std::string_view withoutReturns(std::size_t length) {
    // The text is packed in place, as kept never passes i: "a\r\nb\r" becomes "a\nb". A return
    // inside a line stays.
    std::size_t kept = 0;
    for (std::size_t i = 0; i < length; ++i) {
      const bool ends = i + 1 == length || buffer_[i + 1] == '\n';
      if (buffer_[i] != '\r' || !ends) buffer_[kept++] = buffer_[i];
    }
    return {buffer_.data(), kept};
  }

  void searchText(std::size_t index, std::string_view text) {
    std::uint64_t number = 1;
    std::size_t counted = 0;  // up to here
    std::string_view block;   // from the text's beginning to the end of a line
    for (std::size_t at = 0; at < text.size();) {
      if (at >= block.size()) {
        if (!query_.control.check()) return;
        // A block runs from the beginning of the text to the first newline at least 64 KiB past
        // at, or to the end of the text. It takes in that newline, so no line is split between two
        // blocks.
        block = text.substr(0, text.find('\n', at + blockBytes));
        if (block.size() < text.size()) block = text.substr(0, block.size() + 1);
      }
      const std::size_t match = query_.program.find(block, at);
      // A match right behind the last newline is no line of this block. If more text follows, the
      // next block starts there and finds it again; at the end of the text there is no such line.
      if (match == text.npos || (match == block.size() && block.ends_with('\n'))) {
        at = block.size();
        continue;
      }
      // For match 0, match - 1 would wrap around and search the whole text. On the first line
      // rfind finds nothing, and npos + 1 gives 0.
      const std::size_t start = match == 0 ? 0 : text.rfind('\n', match - 1) + 1;
      const std::size_t end = std::min(text.find('\n', match), text.size());
      if (found.files.empty() || found.files.back() != index) found.files.push_back(index);
      ++found.lines;
      if (found.matches.size() < query_.mostLines) {
        // Newlines are counted from the last kept line on, not from the beginning each time.
        number += static_cast<std::uint64_t>(std::ranges::count(text.substr(counted, start - counted), '\n'));
        counted = start;
        const std::string_view line = text.substr(start, end - start);
        found.matches.push_back({index, number, std::string(line.substr(0, query_.lineBytes + 1))});
      }
      // Going on behind the line counts it once, however many matches it has.
      at = end + 1;
    }
  }

  const RegexQuery& query_;
  std::vector<char> buffer_;
};

}  // namespace

Result<RegexOutcome> scanFiles(const RegexQuery& query, std::span<const walk::File* const> files,
                               const fileScan::Options& options) {
  // A deque leaves its elements in place as it grows, and the visitors hold references to them.
  std::deque<Scanner> scanners;
  const auto scanned = TRY(fileScan::run(files, options, [&]() -> fileScan::Visit {
    return [&query, &scanner = scanners.emplace_back(query)](std::size_t index, const fs::File& file) {
      if (query.control.check()) scanner.search(index, file);
      return true;
    };
  }));
  RegexOutcome all{.unreadable = scanned.unreadable, .withheld = scanned.withheld};
  for (Scanner& scanner : scanners) {
    RegexOutcome& part = scanner.found;
    std::ranges::move(part.matches, std::back_inserter(all.matches));
    std::ranges::copy(part.files, std::back_inserter(all.files));
    all.lines += part.lines;
    all.searched += part.searched;
    all.tooLarge += part.tooLarge;
    all.binary += part.binary;
    all.unreadable += part.unreadable;
  }
  // Each thread has kept its first ones, so the first of all are among them.
  std::ranges::stable_sort(all.matches, {}, &RegexMatch::file);
  all.matches.resize(std::min(all.matches.size(), query.mostLines));
  std::ranges::sort(all.files);
  return all;
}

RegexOutcome scanFile(const RegexQuery& query, const fs::File& file) {
  Scanner scanner(query);
  scanner.search(0, file);
  return std::move(scanner.found);
}

}  // namespace tarv::code_tools
