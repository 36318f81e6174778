/*
 * Checks both halves of the client's tools: how declarations become rows, and how a row's parser
 * makes a request that runs through the context's `runHostTool`. A lambda stands for the client
 * there, so no server is needed. The refusals are a table of declarations and the error that each
 * must give.
 */
#include "engine/acp/host_tools.h"

#include <gtest/gtest.h>

#include "engine/conversation/tool_context.h"

namespace tarv {
namespace {

Result<HostTools> read(std::string_view declarations) {
  // The parsed list is gone when this returns, so the tests also show that HostTools keeps its own
  // copy of what it needs.
  const json::Value list = *json::parse(declarations);
  return HostTools::read(&list);
}

TEST(HostTools, AreCarriedOutByTheClient) {
  const auto host =
      read(R"([{"name":"read_file","description":"Reads","inputSchema":{"type":"object"},"idempotent":true},)"
           R"({"name":"notify","description":"Tells","inputSchema":{},"commandAction":"start"}])");
  ASSERT_TRUE(host);
  const std::vector<ToolDef> tools = host->rows();
  std::string names;
  for (const ToolDef& tool : tools)
    names += std::string(tool.name()) + (tool.declaredReadOnly ? "(reads) " : " ");
  // "notify" says neither "idempotent" nor "writes", so it counts as a tool that writes.
  EXPECT_EQ(names, "read_file(reads) notify ");

  ToolContext context;
  context.tools = tools;
  context.callId = "c1";
  context.toolName = "notify";
  // The odd spaces would be lost if the arguments were parsed and written again on their way.
  const std::string written = R"({ "text" : "hi" })";
  context.runHostTool = [&](const ToolCall& call) -> Result<ToolOutput> {
    EXPECT_EQ(call.arguments, written) << "as the model wrote them";
    return ToolOutput::success(call.id + call.name);
  };
  const ToolDef* notify = ToolDef::find(tools, "notify");
  EXPECT_EQ(notify->commandAction, "start");
  auto request = notify->parse(context, written);
  ASSERT_TRUE(request);
  EXPECT_FALSE((*request)->readOnly());
  EXPECT_EQ((*request)->run(context)->text, "c1notify");
  // The same request runs once more, now with nobody to carry it out: that is a failed output for
  // the model, not an error.
  context.runHostTool = nullptr;
  EXPECT_TRUE((*request)->run(context)->failed);
  // An array is valid JSON, but arguments have to be an object.
  EXPECT_FALSE(notify->parse(context, "[1]"));
}

TEST(HostTools, AreRefusedWhenTheyAreNone) {
  // The long texts are one byte over the limit of 65536. The second "a" lacks a description and a
  // schema, yet the duplicate is what gets reported.
  const std::pair<std::string, Error> cases[] = {
      {"{}", Error::InvalidHostTool},
      {"[7]", Error::InvalidHostTool},
      {R"([{"name":"a.b"}])", Error::InvalidHostToolName},
      {R"([{"name":"a","description":"","inputSchema":[]}])", Error::InvalidHostTool},
      {R"([{"name":"a","description":"","inputSchema":{}},{"name":"a"}])", Error::DuplicateHostToolName},
      {R"([{"name":"a","providerExecuted":true}])", Error::UnsupportedProviderTool},
      {R"([{"name":"a","description":")" + std::string(65537, 'x') + R"(","inputSchema":{}}])",
       Error::HostToolDescriptionTooLarge},
      {R"([{"name":"a","description":"","inputSchema":{"x":")" + std::string(65537, 'x') + R"("}}])",
       Error::HostToolSchemaTooLarge},
  };
  for (const auto& [text, error] : cases) {
    const auto host = read(text);
    // A list that is accepted by mistake shows up as Error::None. The cut keeps the long cases out
    // of the message.
    EXPECT_EQ(host ? Error::None : host.error(), error) << text.substr(0, 80);
  }
  EXPECT_TRUE(read("[]")->empty());
  // Accepted, although such a tool gets no row.
  EXPECT_TRUE(read(R"([{"name":"web_search","providerExecuted":true}])"));
}

}  // namespace
}  // namespace tarv
