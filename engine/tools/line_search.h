// Finds the lines of one open file that hold a text.
#pragma once

#include <string_view>
#include <vector>

#include "engine/base/call_control.h"
#include "engine/base/files/files.h"
#include "engine/tools/literal_search.h"

namespace tarv {

struct MatchingLine {
  std::uint64_t number = 0;  // from 1
  std::string text;
};

struct LineSearchResult {
  std::vector<MatchingLine> lines;
  std::uint64_t count = 0;
};

// Keeps its buffer from file to file; for one thread.
class LineSearch {
 public:
  struct Options {
    bool countOnly = false;
    std::size_t lineBytes = 2000;
    std::size_t maxLines = 2000;
    CallControl control;
  };
  LineSearch(const LiteralSearch& literal, const Options& options);

  // A file with a NUL byte or bad UTF-8 in it is no text and has no matches.
  Result<LineSearchResult> search(const fs::File& file);

 private:
  bool searchLines(std::string_view text);
  void add(std::string_view line);
  bool searchLongLine(std::string_view piece, bool ends);

  const LiteralSearch& literal_;
  const Options options_;
  std::vector<char> buffer_;

  LineSearchResult result_;
  std::uint64_t lineNumber_ = 1;
  // Of a line that is longer than the buffer.
  std::string longStart_;
  std::string seam_;
  bool longMatched_ = false;
};

}  // namespace tarv
