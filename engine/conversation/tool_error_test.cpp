/*
 * Pins down the JSON of tool errors: its order, its optional members, its masking and how an
 * engine error is named in it.
 */
#include "engine/conversation/tool_error.h"

#include <gtest/gtest.h>

#include "engine/conversation/error_body.h"

namespace tarv {
namespace {

TEST(ToolError, isWrittenForTheModelWithoutSecrets) {
  // Without details or a suggestion both members are missing, not empty, and quotes in the message
  // are escaped.
  EXPECT_EQ(
      conversation::formatToolError({.toolName = "read_file", .message = "it \"failed\""}),
      R"({"error":{"type":"tool_execution_failed","tool_name":"read_file","message":"it \"failed\""}})");

  const std::string url = "https://example.org/?token=masked-before";
  const std::string error =
      conversation::formatToolError({.toolName = "web_fetch",
                                     .message = "refused with password=hunter2secret",
                                     .details = {{.key = "max_bytes", .value = 10485760},
                                                 {.key = "retry", .value = false},
                                                 {.key = "url", .value = url, .safeAsItIs = true}},
                                     .suggestion = ""});
  // Asks only that the secret is gone, so the wording of the mask may change.
  EXPECT_EQ(error.find("hunter2secret"), std::string::npos) << error;
  // Comparing the end fixes the order of the details, the number and boolean without quotes, the
  // marked address unchanged and the empty suggestion kept.
  EXPECT_TRUE(error.ends_with(R"(,"details":{"max_bytes":10485760,"retry":false,"url":")" + url +
                              R"("},"suggestion":""}})"))
      << error;
}

TEST(ToolError, ofAnEngineErrorNamesIt) {
  const std::string error = conversation::failureResult("shell", Error::BrokenPipe);
  // isExecutionFailure has to recognise what failureResult writes, so a change to the form of one
  // must suit the other.
  EXPECT_TRUE(conversation::isExecutionFailure(error));
  EXPECT_NE(error.find(R"("details":{"error":"BrokenPipe"})"), std::string::npos) << error;
}

}  // namespace
}  // namespace tarv
