/*
 * Checks that addDefinition reads tools from JSON, replaces a known tool in its place and turns
 * down definitions that don't fit.
 */
#include "engine/providers/tools.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(ToolDefinitions, ComeFromJson) {
  std::vector<ToolDeclaration> list;
  const auto add = [&](std::string_view definition) {
    return providers::addDefinition(list, "draw", definition);
  };
  EXPECT_TRUE(add(R"({"name":"draw","title":"x","description":"Draws","inputSchema":{}})"));
  EXPECT_TRUE(providers::addDefinition(list, "sing", R"({"name":"sing","description":"","inputSchema":{}})"));
  EXPECT_TRUE(add(R"({"name":"draw","description":"Draws better","inputSchema":{"type":"object"}})"));
  // In turn: a name that differs only in case, a description that is no string, a schema wrapped
  // in a string, and JSON that is no object.
  for (const char* broken : {R"({"name":"Draw","description":"","inputSchema":{}})",
                             R"({"name":"draw","description":1,"inputSchema":{}})",
                             R"({"name":"draw","description":"","inputSchema":"{}"})", "[]"})
    EXPECT_EQ(add(broken).error(), Error::InvalidToolSchema) << broken;
  ASSERT_EQ(list.size(), 2u);
  EXPECT_EQ(list[0].description, "Draws better");
}

}  // namespace
}  // namespace tarv
