/*
 * Checks that `collect_file_changes` merges calls by file, in order of first touch, and lets the
 * last call decide the state.
 */
#include "src/state/file_changes.h"

#include <gtest/gtest.h>

namespace tarv::app {
namespace {

TEST(FileChanges, AddUpByFile) {
  const auto call = [](std::string kind, std::string status, std::vector<ToolCallDiff> diffs,
                       const char* input = "{}") {
    return ToolCallEntry{.kind = std::move(kind),
                         .status = std::move(status),
                         .diffs = std::move(diffs),
                         .raw_input = json::parse(input).value()};
  };
  // Seven calls leave three files: the read and the edit that names no file drop out, and "a.c"
  // and "/work/a/a.c" are one. The first edit of it adds and removes a line and the second adds
  // one, hence +2 -1 and three lines. "new.c" has no diff, so its two lines come from the content.
  const std::vector<ChatItem> items = {
      UserMessage{"go"},
      call("edit", "failed", {{"a.c", "one\ntwo\n", "one\n2\n"}}),
      call("read", "completed", {}, R"({"path":"b.c"})"),
      call("edit", "in_progress", {}, R"({"path":"new.c","content":"a\nb\n"})"),
      call("edit", "completed", {{"/work/a/a.c", std::nullopt, "x\n"}}),
      call("delete", "completed", {}, R"({"path":"old.c"})"),
      call("edit", "completed", {}),
  };
  const auto changes = collect_file_changes(items, "/work/a");
  ASSERT_EQ(changes.size(), 3u);
  EXPECT_EQ(changes[0].path, "a.c");
  EXPECT_EQ(changes[0].added, 2u);
  EXPECT_EQ(changes[0].removed, 1u);
  EXPECT_FALSE(changes[0].failed) << "the last call counts";
  EXPECT_EQ(changes[0].lines.size(), 3u);
  EXPECT_EQ(changes[1].added, 2u);
  EXPECT_TRUE(changes[1].running);
  EXPECT_TRUE(changes[2].deleted);
}

}  // namespace
}  // namespace tarv::app
