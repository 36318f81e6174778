// What has changed in one file of the project, and how changes are taken back. Both run git: not for the main
// thread.
#pragma once

#include "src/text/edit_diff.h"
#include "src/text/highlight.h"
#include "src/text/outcome.h"

namespace tarv::project {

struct DiffRow {
  char kind = ' ';  // '@' begins a part of the file, '-' and '+' lines went and came, ' ' lines stayed
  std::uint32_t old_line = 0, new_line = 0;  // 0: none
  std::string text;                          // of '@': what the part belongs to, "fn main()"
  std::vector<syntax::Token> tokens;
};
struct FileDiff {
  std::vector<DiffRow> rows;
  std::size_t more = 0;  // rows beyond those
};

// Against the last commit. Where git knows nothing, `known` is what the caller knows of the change.
FileDiff file_diff(const std::string& folder, const std::string& path, std::vector<diff::DiffLine> known);

// A file as it was when the user was asked about it.
struct FileStamp {
  std::string path;
  std::int64_t changed_ns = 0;  // 0: there was no such file
  std::uint64_t size = 0;
  bool operator==(const FileStamp&) const = default;
};
// The files that git can set back, or only that one.
std::vector<FileStamp> revertible_files(const std::string& folder, const std::string& only = "");
// Sets them back, but for those that have changed since; their names are the answer.
Outcome<std::vector<std::string>> revert_files(const std::string& folder,
                                               const std::vector<FileStamp>& files);

}  // namespace tarv::project
