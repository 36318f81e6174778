/*
 * Feeds sent arguments to repair with the real definitions of four file tools and compares the
 * text that comes out. Each row of the table gives a tool, what was sent and what is expected,
 * where an empty text means that the call must come back unchanged. The rows cover the single
 * fixes, mixtures of them, and inputs that must be left alone because their meaning is unclear or
 * the tool takes them already.
 */
#include "engine/agent/calls/input_repair.h"

#include <gtest/gtest.h>

#include "engine/tools/rows.h"

namespace tarv::toolInput {
namespace {

TEST(InputRepair, PutsArgumentsRight) {
  const ToolDef& read = toolRows::readFile;
  const ToolDef& grep = toolRows::grepFiles;
  const ToolDef& write = toolRows::writeFile;
  const ToolDef& edit = toolRows::editFile;
  struct Case {
    const ToolDef& tool;
    // Compared as text, so the order of members counts: a renamed field is removed and set anew,
    // which puts it last, while a value fixed under its own name keeps its place.
    std::string sent, repaired;  // empty: stays as it was
  };
  // Rows with links use the delimiter -, because the )" at the end of a link would close a plain
  // raw string.
  const Case cases[] = {
      {read, R"({"file_path":"a"})", R"({"path":"a"})"},
      {read, R"({"path": "a", "file_path":"b"})", ""},
      {read, R"({"filename":"a","filepath":"b"})", ""},
      {read, R"({"path":"a","start_line":"10","limit":5})", R"({"path":"a","start_line":10,"line_count":5})"},
      {read, R"({"path":"a","start_line":3.0})", R"({"path":"a","start_line":3})"},
      {read, R"({"path":"a","start_line":3.5})", ""},
      {read, R"({"path":"a","start_line":" None "})", R"({"path":"a"})"},
      {read, R"({"path":null})", ""},
      {read, R"("{\"path\":\"a\"}")", R"({"path":"a"})"},
      {read, R"("[1]")", ""},
      {read, R"({"arguments":"{\"path\":\"a\"}"})", R"({"path":"a"})"},
      {read, R"-({"path":"[src/a.cpp](http://src/a.cpp)"})-", R"({"path":"src/a.cpp"})"},
      {read, R"-({"path":"[a](http://b)"})-", ""},
      {read, R"-({"path":"x[[a](http://a)/[b](https://b)."})-", R"({"path":"x[a/b."})"},
      {grep, R"({"query":"x","case_insensitive":" TRUE "})", R"({"case_insensitive":true,"pattern":"x"})"},
      // Tools take these as they are, but would look for something else, or elsewhere.
      {grep, R"({"pattern":"x","-i":true,"glob":"*.c"})",
       R"({"pattern":"x","include":"*.c","case_insensitive":true})"},
      {grep, R"({"pattern":"x","include":"","path":""})", R"({"pattern":"x"})"},
      {read, R"({"path":"a","offset":3,"limit":5})", R"({"path":"a","start_line":3,"line_count":5})"},
      {grep, R"({"pattern":"x","head_limit":0})", R"({"pattern":"x"})"},
      {write, R"({"path":"file:///home/u/a%20b.txt","content":""})",
       R"({"path":"/home/u/a b.txt","content":""})"},
      {edit, R"({"path":"a","old_string":"x","new_string":""})", ""},
      {grep, R"({"text":"x"})", R"({"pattern":"x"})"},
      {write, R"({"path":"a","text":"x"})", R"({"path":"a","content":"x"})"},
      {write, "not JSON", ""},
      {edit, R"({"path":"a","edits":[{"oldText":"x","new_string":"y","replace_all":"true"}]})",
       R"({"path":"a","edits":[{"new_string":"y","replace_all":true,"old_string":"x"}]})"},
      {edit, R"({"path":"a","edits":"[{\"old_string\":\"x\",\"new_str\":\"y\"}]"})",
       R"({"path":"a","edits":[{"old_string":"x","new_string":"y"}]})"},
  };
  for (const Case& one : cases) {
    // New for each row, so that nothing a tool keeps in it reaches the next.
    ToolContext context;
    ToolCall call{.id = "1", .name = std::string(one.tool.name()), .arguments = one.sent};
    if (one.sent.starts_with('"')) call.argumentsState = ArgumentsState::nonObjectJson;  // as the gateway says
    repair(call, one.tool, context, "model");
    // Only a repaired call has to be usable; one that stays as sent may be broken, like the text
    // that is not JSON.
    EXPECT_TRUE(call.usable() || one.repaired.empty());
    EXPECT_EQ(call.arguments, one.repaired.empty() ? one.sent : one.repaired) << one.sent;
  }
}

}  // namespace
}  // namespace tarv::toolInput
