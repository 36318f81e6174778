#include "engine/tools/arguments.h"

#include <gtest/gtest.h>

#include "engine/conversation/tool_context.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

// What the model is told about its arguments; empty when they are right.
std::string mistake(const ToolDef& tool, std::string_view arguments) {
  ToolContext context;
  auto request = tool.parse(context, arguments);
  if (!request) return request.error().text;
  return (*request)->check(context).value_or("");
}

TEST(Arguments, EveryMistakeHasItsSentence) {
  using namespace toolRows;
  struct Case {
    const ToolDef& tool;
    std::string_view arguments, sentence;
  };
  const Case cases[] = {
      {readFile, "{", "read_file arguments must be valid JSON"},
      {readFile, R"({"path":"a","path":"b"})", "read_file arguments must be valid JSON"},
      {readFile, R"("{\"path\":\"a\"}")", "read_file arguments must be an object"},
      {readFile, "{}", "read_file requires string field \"path\""},
      {readFile, R"({"file":"a"})", "read_file requires string field \"path\""},
      {readFile, R"({"path":7})", "read_file field \"path\" must be a string"},
      {readFile, R"({"path":"a","start_line":1.5})",
       "read_file field \"start_line\" must be a positive integer"},
      {readFile, R"({"path":"a","start_line":"3"})",
       "read_file field \"start_line\" must be a positive integer"},
      {readFile, R"({"path":"a","line_count":null})",
       "read_file field \"line_count\" must be a positive integer"},
      {readFile, R"({"path":"a","start_line":0,"line_count":0})", ""},
      {readFile, R"({"request":{"path":"a"}})", ""},
      {readFile, R"({"request":"{\"path\":\"a\"}"})", ""},
      {grepFiles, R"({"pattern":"a","mode":"Count"})",
       "grep_files field \"mode\" must be one of matches, files_with_matches, count"},
      {grepFiles, R"({"pattern":"a","mode":1})", "grep_files field \"mode\" must be a string"},
      {grepFiles, R"({"pattern":"a","case_insensitive":"yes"})",
       "grep_files field \"case_insensitive\" must be a boolean"},
      {grepFiles, R"({"pattern":"a","head_limit":0})",
       "grep_files field \"head_limit\" must be a positive integer"},
      {grepFiles, R"({"pattern":"a","offset":-1})",
       "grep_files field \"offset\" must be a non-negative integer"},
      {grepFiles, R"({"pattern":"","path":null,"include":null,"mode":null,"case_insensitive":null})", ""},
      {globFiles, R"({"pattern":["a"]})", "glob_files field \"pattern\" must be a string"},
      {globFiles, R"({"pattern":"a","mode":"files"})",
       "glob_files field \"mode\" must be one of matches, count"},
      {writeFile, R"({"path":"a"})", "write_file requires string field \"content\""},
      {writeFile, R"({"path":"a","content":{}})", "write_file field \"content\" must be a string"},
      {writeFile, R"({"path":"a","content":""})", ""},
      {editFile, R"({"path":"a"})", "edit_file requires string field \"old_string\""},
      {editFile, R"({"path":"a","old_string":"a"})", "edit_file requires string field \"new_string\""},
      {editFile, R"({"path":"a","old_string":"a","new_string":"b","replace_all":"true"})",
       "edit_file field \"replace_all\" must be a boolean"},
      {editFile, R"({"path":"a","old_string":"a","new_string":"b","edits":[]})", ""},
      {editFile, R"({"path":"a","old_string":"a","new_string":"b","edits":null})",
       "edit_file takes either old_string and new_string, or edits, not both. Put every replacement in "
       "edits."},
      {editFile, R"({"path":"a","old_string":"","edits":[{"old_string":"a","new_string":"b"}]})", ""},
      {editFile, R"({"path":"a","edits":"[]"})", "edit_file field \"edits\" must be a non-empty array"},
      {editFile, R"({"path":"a","edits":["x"]})", "edit_file each entry in \"edits\" must be an object"},
  };
  for (const Case& c : cases) EXPECT_EQ(mistake(c.tool, c.arguments), c.sentence) << c.arguments;

  const std::string longText((4u << 20) + 1, 'x');
  EXPECT_EQ(mistake(writeFile, R"({"path":"a","content":")" + longText + "\"}"),
            "write_file failed: content exceeds the 4 MiB preparation limit");
  EXPECT_EQ(mistake(editFile, R"({"path":"a","old_string":"x","new_string":")" + longText + "\"}"),
            "edit_file failed: new_string exceeds the 4 MiB preparation limit");
  std::string many = R"({"path":"a","edits":[{})";
  for (int i = 0; i < 64; ++i) many += ",{}";
  EXPECT_EQ(mistake(editFile, many + "]}"),
            "edit_file field \"edits\" supports at most 64 replacements per call");
}

}  // namespace
}  // namespace tarv
