// The search behind regex_search: the lines of many files that match a pattern.
#pragma once

#include <string>
#include <vector>

#include "engine/base/call_control.h"
#include "engine/base/text/regex.h"
#include "engine/tools/file_scan.h"

namespace tarv::code_tools {

struct RegexQuery {
  const regex::Program& program;  // for lines
  std::size_t mostLines = 0;      // that are kept; all are counted
  std::size_t lineBytes = 2000;   // of each, and one more to tell that it was longer
  CallControl control;
};

struct RegexMatch {
  std::size_t file = 0;  // its index
  std::uint64_t line = 0;
  std::string text;
};

struct RegexOutcome {
  std::vector<RegexMatch> matches;  // in the order of the files
  std::vector<std::size_t> files;   // those with a match
  std::uint64_t lines = 0;          // that match
  std::uint64_t searched = 0;       // files
  std::uint64_t tooLarge = 0, binary = 0, unreadable = 0;
  bool withheld = false;  // files were left out because of mayShow
};

Result<RegexOutcome> scanFiles(const RegexQuery& query, std::span<const walk::File* const> files,
                               const fileScan::Options& options);
RegexOutcome scanFile(const RegexQuery& query, const fs::File& file);

}  // namespace tarv::code_tools
