// The search behind grep_files: one literal text in many files at once.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/call_control.h"
#include "engine/base/git/walk.h"
#include "engine/tools/glob_matcher.h"

namespace tarv::grepScan {

inline constexpr std::size_t maxMatches = 2000;

struct Query {
  std::string pattern;
  bool ignoreCase = false;
  bool countOnly = false;
  bool filesOnly = false;        // one match of each file is enough
  std::size_t lineBytes = 2000;  // of a matching line that are kept, and one more to tell that it was longer
  std::optional<GlobMatcher> include;
  CallControl control;
  std::function<bool(std::string_view path)> mayShow;  // an empty slot: every file
};

struct Match {
  std::string path;  // relative to the searched folder
  std::uint64_t line = 0;
  std::string text;
};

struct Outcome {
  std::vector<Match> matches;  // in the order of the files; none when only counting
  bool capped = false;         // there may be more than maxMatches
  bool withheld = false;       // files were left out because of mayShow
  std::uint64_t binary = 0;    // files that may hold the text, but are none
  std::uint64_t lines = 0;     // counting only
  std::uint64_t files = 0;
};

// Files that can't be read or are links out of the workspace are left out.
Result<Outcome> scanTree(const walk::Listing& listing, std::string_view folder, std::string_view workspace,
                         const Query& query);
// A file that the caller named.
Result<Outcome> scanFile(std::string_view path, const Query& query);

}  // namespace tarv::grepScan
