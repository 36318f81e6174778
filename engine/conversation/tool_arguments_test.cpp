/*
 * Checks which arguments come out of a "request" member and which repeated names are refused.
 */
#include "engine/conversation/tool_arguments.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(ToolArguments, areTakenOutOfTheirRequestMember) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"path":"a"})", R"({"path":"a"})"},
      {R"({"request":{"path":"a"},"path":"b"})", R"({"path":"a"})"},
      {R"({"request":"{\"path\":\"a\"}"})", R"({"path":"a"})"},
      {R"({"request":"{\"path\":1,\"path\":2}"})", ""},
      {R"({"request":"[1]"})", ""},
      {R"({"request":"path"})", ""},
      {R"({"request":7})", ""},
  };
  for (auto [text, expected] : cases) {
    auto arguments = conversation::unwrapRequestArgs(*json::parse(text));
    // An empty expectation means no value; it can't be mistaken for an object, whose text is at
    // least "{}".
    EXPECT_EQ(arguments ? json::toText(*arguments) : "", expected) << text;
  }
}

TEST(ToolArguments, mayNotNameAMemberTwice) {
  // The repeated "b" lies in an object within an array, so the search must descend through both.
  EXPECT_EQ(conversation::parseUniqueJson(R"([{"a":{"b":1,"c":2,"b":3}}])").error(), Error::DuplicateField);
  EXPECT_TRUE(conversation::parseUniqueJson(R"({"a":{"a":1},"b":{"a":2}})"));
}

}  // namespace
}  // namespace tarv
