/*
 * Checks how calls and their outputs are turned into views: the cut of long outputs, the names of
 * MCP tools, the masking of arguments and the titles of reads of saved results. All but the first
 * test go through ToolViewer, and the last one depends on the order in which it views its calls.
 */
#include "engine/acp/updates/tool_view.h"

#include <gtest/gtest.h>

#include "engine/tools/rows.h"

namespace tarv::acp {
namespace {

// ToolViewer keeps a span of these and no copy, so they must outlive each viewer.
const std::vector<ToolDef> tools{toolRows::readFile, toolRows::readToolResult};

TEST(ToolView, OutputsAreCutToABeginning) {
  const std::string denied =
      R"({"error":{"type":"tool_permission_denied","message":")" + std::string(300, 'x') + "\"}}";
  const std::string letters(300, 'a');
  struct Case {
    std::string_view tool;
    std::string output;
    bool failed;
    std::string shown;
  };
  // 199 letters and a two-byte "é" make 201 bytes; a cut at 200 would split the "é", so 199
  // remain. The refusal is whole when the call failed and cut when it did not. In the shell case
  // with a notice the output ends its own line, so the mark follows without another break. "Not
  // executed" is no shell answer and is shown as it is.
  const Case cases[] = {
      {"read_file", letters, false, letters.substr(0, 200)},
      {"read_file", std::string(199, 'a') + "é", false, std::string(199, 'a')},
      {"read_file", "a\xff", false, "binary or non-utf8 tool output omitted"},
      {"read_file", denied, true, denied},
      {"read_file", denied, false, denied.substr(0, 200)},
      {"shell", R"({"state":"running","output_delta":")" + letters + "\"}", false,
       letters.substr(0, 200) + "\n... output truncated ..."},
      {"shell", R"({"state":"running","notice":"Slow.","output_delta":"a\n","output_truncated":true})", false,
       "Slow.\na\n... output truncated ..."},
      {"shell", "Not executed", true, "Not executed"},
  };
  for (const Case& one : cases) EXPECT_EQ(outputPreview(one.tool, one.output, one.failed), one.shown);
}

TEST(ToolView, McpToolsAreKnownByTheirServer) {
  ToolViewer viewer({.tools = tools, .workspace = "/work", .identity = [](std::string_view name) {
                       return name == "mcp_a"   ? std::optional(ToolIdentity{"files", "list", "List files"})
                              : name == "mcp_b" ? std::optional(ToolIdentity{"files", "list", std::nullopt})
                                                : std::nullopt;
                     }});
  // Arguments that are no JSON leave the input unset but do not harm the title.
  const ToolCallView titled = viewer.view({.id = "1", .name = "mcp_a", .arguments = "no JSON"});
  EXPECT_EQ(titled.title, "List files");
  EXPECT_EQ(titled.mcp->server, "files");
  EXPECT_FALSE(titled.input);
  // Without a title of its own the tool goes by its bare name.
  EXPECT_EQ(viewer.view({.id = "1", .name = "mcp_b"}).title, "list");
  // The identity function alone decides: a name that merely looks like an MCP tool's gets no
  // identity.
  EXPECT_EQ(viewer.view({.id = "1", .name = "mcp_files_list"}).mcp, std::nullopt);
}

TEST(ToolView, InputsShowNoSecrets) {
  ToolViewer viewer({.tools = tools, .workspace = "/work"});
  // The tool is not in the table, and its arguments are masked all the same. Just the value is
  // replaced, so the text stays JSON.
  const auto view =
      viewer.view({.id = "1", .name = "other", .arguments = R"({"api_key":"sk-12345678901234567890"})"});
  EXPECT_EQ(view.input, R"({"api_key":"[REDACTED]"})");
}

TEST(ToolView, ReadsOfSavedResultsNameTheirSource) {
  ToolViewer viewer({.tools = tools, .workspace = "/work"});
  const std::string handle = "result-" + std::string(64, 'a') + ".txt";
  const ToolCall read{.id = "2", .name = "read_tool_result", .arguments = R"({"handle":")" + handle + "\"}"};
  // No call has given the handle yet, so it is reported as unknown.
  EXPECT_EQ(viewer.view(read).unknownHandle, handle);
  const ToolResult saved{.callId = "1", .output = "begin", .outputHandle = handle};
  // Viewing this call with its result files big.txt under the handle, which is what changes the
  // title of the same read below.
  const auto first =
      viewer.view({.id = "1", .name = "read_file", .arguments = R"({"path":"big.txt"})"}, &saved);
  EXPECT_EQ(first.content, "begin");
  EXPECT_EQ(first.status, ToolCallStatus::completed);
  const auto second = viewer.view(read);
  EXPECT_EQ(second.title, "Reading more output from big.txt");
  EXPECT_TRUE(second.internal);
  EXPECT_TRUE(second.unknownHandle.empty());
}

}  // namespace
}  // namespace tarv::acp
