/*
 * Checks the type text for whole schemas: parentheses around a choice in an array, the cut after
 * twelve values, quoted and optional members, an object without "type", a constant, and a schema
 * that is just true.
 */
#include "engine/mcp/tools/schema_text.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(SchemaText, ReadsAsPeopleWriteTypes) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"type":"array","items":{"type":["string","null"]}})", "(string | null)[]"},
      {R"({"enum":["a","b"]})", R"("a" | "b")"},
      {R"({"enum":[1,2,3,4,5,6,7,8,9,10,11,12,13]})", "1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9 | 10 | 11 | 12 | …"},
      {R"({"properties":{"id":{"type":"string"},"first name":{}},"required":["id"]})",
       R"({id: string, "first name"?: any})"},
      {R"({"const":{"a":1}})", R"({"a":1})"},
      {"true", "any"},
  };
  for (const auto& [schema, text] : cases)
    EXPECT_EQ(schema_text::describe(*json::parse(schema)), text) << schema;
}

}  // namespace
}  // namespace tarv
