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
  bool binary = false;  // it was left out
};

// Keeps its buffer from file to file; for one thread.
class LineSearch {
 public:
  struct Options {
    bool countOnly = false;
    std::size_t lineBytes = 2000;
    std::size_t maxLines = 2000;
    bool binaryToo = false;
    CallControl control;
  };
  LineSearch(const LiteralSearch& literal, const Options& options);

  // A file with a NUL byte in it is no text. Of long lines the part around the match is kept.
  Result<LineSearchResult> search(const fs::File& file);

 private:
  bool isText(std::string_view text) const { return options_.binaryToo || !text.contains('\0'); }
  void searchLines(std::string_view text);
  void searchLongLine(std::string_view piece, bool ends);
  std::string around(std::string_view line, std::size_t match) const;
  void add(std::string text);

  const LiteralSearch& literal_;
  const Options options_;
  std::vector<char> buffer_;

  LineSearchResult result_;
  std::uint64_t lineNumber_ = 1;
  // Of a line that is longer than the buffer.
  bool inLongLine_ = false;
  std::string seam_;
  std::optional<std::string> longMatch_;
};

}  // namespace tarv
