/*
 * Runs read_tool_result against a small store in memory and checks the exact text of windows,
 * queries and errors, then the titles that describe such calls. The store is a map behind the
 * context's readSaved function, and there is no session folder, so handles of command output
 * aren't covered. A helper takes each call through parse, check and run and returns the text of
 * the step that stopped it, so one table can hold mistakes from all three.
 */
#include <gtest/gtest.h>

#include "engine/conversation/tool_context.h"
#include "engine/tools/result_handles.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

TEST(ReadToolResult, ReadsWhatWasSaved) {
  // The transparent comparison lets find take a string_view without building a string first.
  std::map<std::string, std::string, std::less<>> saved{
      {"result-a.txt", "one\ntwö\nError: three\n"},
      {"compacted-T7.txt", "a call"},
      {"image-result-b.txt", R"([{"type":"image","mimeType":"image/gif","data":"R0lGODlhAQABAAAAACw="}])"}};
  ToolContext context;
  context.readSaved = [&](std::string_view name) -> Result<std::string> {
    const auto found = saved.find(name);
    // BlobNotFound is the error that the tool translates into ResultHandleNotFound; another one
    // would reach the answer unchanged.
    return found == saved.end() ? fail(Error::BlobNotFound) : Result<std::string>(found->second);
  };
  const auto read = [&](std::string_view arguments) {
    auto request = toolRows::readToolResult.parse(context, arguments);
    if (!request) return request.error().text;
    if (auto mistake = (*request)->check(context)) return *mistake;
    return (*request)->run(context)->text;
  };
  // The first text has 22 bytes: 4 for "one", 5 for "twö" with its two-byte letter and 13 for the
  // last line, newlines included. The first case also shows that a handle is trimmed and may lack
  // its ending.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"handle":" result-a\n","byte_count":3})",
       "<tool_result handle=\"result-a.txt\" start_byte=\"1\" end_byte=\"3\" "
       "total_bytes=\"22\">\none\n</tool_result>"},
      // Bytes 7 and 8 are one letter.
      {R"({"handle":"result-a","start_byte":5,"byte_count":3})",
       "<tool_result handle=\"result-a.txt\" start_byte=\"5\" end_byte=\"6\" "
       "total_bytes=\"22\">\ntw\n</tool_result>"},
      {R"({"handle":"result-a","start_byte":500})",
       "<tool_result handle=\"result-a.txt\" start_byte=\"23\" end_byte=\"22\" "
       "total_bytes=\"22\">\n\n</tool_result>"},
      {R"({"handle":"result-a","query":" Error "})",
       "<tool_result_query handle=\"result-a.txt\">\nquery: \"Error\"\n3|Error: three\n</tool_result_query>"},
      {R"({"handle":"result-a","query":"error"})",
       "<tool_result_query handle=\"result-a.txt\">\nquery: \"error\"\n(no matches)\n</tool_result_query>"},
      {R"({"handle":"result-a","query":"  "})",
       "read_tool_result failed for handle result-a.txt: InvalidQuery"},
      {R"({"handle":"t7"})",
       "<tool_result handle=\"compacted-T7.txt\" start_byte=\"1\" end_byte=\"6\" total_bytes=\"6\">\na call\n"
       "</tool_result>"},
      {R"({"handle":"../result-a"})", "read_tool_result failed for handle ../result-a: InvalidHandle"},
      {R"({"handle":" "})", "read_tool_result field \"handle\" must not be empty"},
      {R"({"handle":"result-a","start_byte":0})",
       "read_tool_result field \"start_byte\" must be a positive integer"},
      {R"({"search":["a","b","c","d"]})",
       "read_tool_result field \"search\" must be 1 to 3 non-empty strings"},
  };
  for (const auto& [arguments, text] : cases) EXPECT_EQ(read(arguments), text) << arguments;
  // Only part of the text is compared, as the advice after it is long.
  EXPECT_TRUE(read(R"({"handle":"result-b"})").contains("ResultHandleNotFound. No exact match"));
  auto images = toolRows::readToolResult.parse(context, R"({"handle":"image-result-b"})");
  // The helper above returns text alone, so the attached picture needs a run of its own. It can do
  // without check because the handle is known to parse.
  EXPECT_EQ((*images)->run(context)->images.size(), 1u);
}

TEST(ResultHandles, SayWhatACallReads) {
  const auto title = [](std::string_view arguments, std::string_view source = {}) {
    // The source is the command that the output came from; it is empty unless a case gives one.
    return resultHandles::readTitle(*json::parse(arguments), source);
  };
  EXPECT_EQ(title(R"({"handle":"result-a"})", "npm test"), "more output from npm test");
  // With neither a source nor a query there is nothing to tell, so the title is empty.
  EXPECT_EQ(title(R"({"handle":"result-a"})"), "");
  EXPECT_EQ(title(R"({"handle":"result-a","query":"x"})"), "saved output for \"x\"");
  EXPECT_EQ(title(R"({"handle":"m7"})"), "earlier turn");
  // An id needs a known letter and a whole number from 1 up. The last one has twenty digits and is
  // too large for 64 bits, so it must be refused and not wrap around to another record.
  for (const char* id : {"T", "T0", "tx1", "T1.5", "X1", "T99999999999999999999"})
    EXPECT_FALSE(resultHandles::parseRecord(id)) << id;
}

}  // namespace
}  // namespace tarv
