/*
 * Checks which stored tool results count as failures, either by their opening words or as a JSON
 * error body.
 */
#include "engine/conversation/error_body.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(ErrorBody, isRecognisedInStoredTexts) {
  const std::string failed = R"({"error":{"type":"tool_execution_failed","tool_name":"shell"}})";
  // The type's name alone is not enough: with a trailing "x" the text is no JSON, and a plain
  // string under "error" has no type member.
  const std::pair<std::string, bool> cases[] = {
      {failed, true},
      {failed + "x", false},
      {"Tool read_file failed: no such file", true},
      {"tool read_file failed: no such file", false},
      {"read_file failed: tool_execution_failed", false},
      {R"({"error":"tool_execution_failed"})", false},
      {R"({"error":{"type":"tool_permission_denied"}})", false},
      {"", false},
  };
  for (const auto& [text, isFailure] : cases)
    EXPECT_EQ(conversation::isExecutionFailure(text), isFailure) << text;
  EXPECT_TRUE(conversation::parseErrorBody(R"({"error":{"type":"tool_review_held"}})", "tool_review_held"));
}

}  // namespace
}  // namespace tarv
