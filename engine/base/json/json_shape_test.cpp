/*
 * Compares whole shapes with their expected text, one case for each limit or special form that
 * previewShape() has.
 */
#include "engine/base/json/json_shape.h"

#include <gtest/gtest.h>

namespace tarv::json {
namespace {

TEST(JsonShape, ShowsNoWordOfTheText) {
  // In the first case x lies at depth 2 and so shows a count only; in the second the seventh
  // member, g, turns into dots.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"path":"a.txt","lines":[1,2],"opts":{"x":{"y":1}}})",
       "<object_fields=3 values=[<string_bytes=5>,<array_len=2>,<object_fields=1 "
       "values=[<object_fields=1>]>]>"},
      {R"({"a":1,"b":1,"c":1,"d":1,"e":1,"f":null,"g":true})",
       "<object_fields=7 values=[<number>,<number>,<number>,<number>,<number>,<null>,...]>"},
      {"{}", "<object_fields=0>"},
      {R"({"secret":"abc)", "<invalid-json bytes=14>"},
      {"", "<empty>"},
  };
  for (const auto& [text, shape] : cases) EXPECT_EQ(previewShape(text), shape);
}

}  // namespace
}  // namespace tarv::json
