/*
 * Compares whole summary lines for small bodies, so that any change in wording, order or spacing
 * shows.
 */
#include "engine/providers/gateway_diagnostics.h"

#include <gtest/gtest.h>

namespace tarv::gateway {
namespace {

TEST(GatewayDiagnostics, TellWhatWasRefused) {
  // The path comes once as a bare array and once inside an object, and the kinds once from the
  // message and once from a member; the last two have nothing to tell.
  const std::pair<std::string, std::string> errors[] = {
      {R"({"error":{"message":"Invalid input: expected string, received number","param":["prompt",3,"content"]}})",
       "path=prompt.3.content expected=string received=number"},
      {R"({"error":{"param":{"path":["tools",0,"inputSchema"]},"expected":"object"}})",
       "path=tools.0.inputSchema expected=object"},
      {R"({"error":{"message":"no"}})", ""},
      {"<html>", ""},
  };
  for (const auto& [body, summary] : errors) EXPECT_EQ(validationSummary(body), summary);
}

TEST(GatewayDiagnostics, ShowTheShapeOfARequestAndNoWordOfIt) {
  // "SECRET" must not appear, while the role "user and" does, as user_and.
  EXPECT_EQ(requestSummary(
                R"({"prompt":[{"role":"system","content":"SECRET"},{"role":"user and","content":[{},{}]},7],)"
                R"("tools":[1,2,3],"toolChoice":{"type":"auto"},"providerOptions":{"a":1}})"),
            "bytes=160 prompt_count=3 prompt.0 role=system content=string prompt.1 role=user_and "
            "content=array parts=2 "
            "prompt.2 entry=number tools=array tools_count=3 toolChoice=auto providerOptions=object "
            "providerOptions_count=1");
  EXPECT_EQ(requestSummary("{"), "bytes=1 parse_error=SyntaxError");
  // One 0 and 14 more make 15 entries: 0 to 11 are described, and 3 are omitted.
  std::string many = "{\"prompt\":[0";
  for (int i = 0; i < 14; ++i) many += ",0";
  EXPECT_TRUE(requestSummary(many + "]}").ends_with(" prompt.11 entry=number prompt_omitted=3"));
}

}  // namespace
}  // namespace tarv::gateway
