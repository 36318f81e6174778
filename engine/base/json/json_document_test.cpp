/*
 * Parses small texts and checks what the fields give back: values of each kind, absent members,
 * decoded escapes, and repeated names with and without the refusal.
 */
#include "engine/base/json/json_document.h"

#include <gtest/gtest.h>

namespace tarv::json {
namespace {

TEST(JsonDocument, ReadsFieldsInPlace) {
  Document document;
  const std::string text =
      R"( {"type":"delta", "index":3,"a":[1,{"b":null},"x\n\ud83d\ude00"],"off":false,"big":9223372036854775808} )";
  const Field event = document.parse(text).value();
  EXPECT_EQ(event["type"].text(), "delta");
  EXPECT_EQ(event["index"].count(), 3u);
  EXPECT_EQ(event["off"].boolean(), false);
  // The number is 2^63, one more than count() can give.
  EXPECT_EQ(event["big"].count(), std::nullopt);
  EXPECT_FALSE(event["none"]["deeper"].exists());
  EXPECT_EQ(event["a"].size(), 3u);
  auto element = event["a"].elements().begin();
  EXPECT_EQ((*element).count(), 1u);
  EXPECT_TRUE((*++element)["b"].exists());
  EXPECT_FALSE((*element)["b"].given());
  EXPECT_EQ((*++element).text(), "x\n\U0001F600");
  EXPECT_EQ(toText(event["a"].value()), "[1,{\"b\":null},\"x\\n\U0001F600\"]");
}

TEST(JsonDocument, RefusesRepeatedNamesWhereAsked) {
  Document document(Repeats::refused);
  for (const auto text : {R"({"a":1,"\u0061":2})", R"([{"b":{"a":1,"c":2,"a":3}}])"}) {
    EXPECT_EQ(document.parse(text).error(), Error::DuplicateField) << text;
    EXPECT_TRUE(Document().parse(text)) << text;
  }
  // The same name in different objects is no repeat.
  EXPECT_TRUE(document.parse(R"({"a":{"a":1},"b":{"a":1}})"));
}

}  // namespace
}  // namespace tarv::json
