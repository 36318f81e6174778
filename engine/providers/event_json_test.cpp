/*
 * Checks the JSON reader that the stream decoders use: first the values it gives back, then the
 * texts it turns down. A parsed field refers to the EventJson that made it, so each test keeps one
 * alive while it looks at results, and the second test reuses it after failures.
 */
#include "engine/providers/event_json.h"

#include <gtest/gtest.h>

namespace tarv::providers {
namespace {

TEST(EventJson, ReadsFieldsInPlace) {
  EventJson json;
  const std::string text =
      R"( {"type":"delta", "index":3,"a":[1,{"b":null},"x\n\ud83d\ude00"],"off":false,"big":9223372036854775808} )";
  const Field event = json.parse(text).value();
  EXPECT_EQ(event["type"].text(), "delta");
  EXPECT_EQ(event["index"].count(), 3u);
  EXPECT_EQ(event["off"].boolean(), false);
  // The number is 2^63, one above the largest signed 64-bit value: it is well-formed JSON, but
  // count() gives nothing.
  EXPECT_EQ(event["big"].count(), std::nullopt);
  // A missing field can be asked for its own fields, so a chain of names needs no check at each
  // step.
  EXPECT_FALSE(event["none"]["deeper"].exists());
  EXPECT_EQ(event["a"].size(), 3u);
  auto element = event["a"].elements().begin();
  EXPECT_EQ((*element).count(), 1u);
  EXPECT_TRUE((*++element)["b"].exists());
  EXPECT_FALSE((*element)["b"].given());
  EXPECT_EQ((*++element).text(), "x\n\U0001F600");
  EXPECT_EQ(json::toText(event["a"].value()), "[1,{\"b\":null},\"x\\n\U0001F600\"]");
}

TEST(EventJson, RefusesWhatTheEngineRefuses) {
  // One bracket more than the 64 levels that the last line accepts. The case with "x" in front
  // shows that depth is judged before syntax.
  const std::string deep(65, '[');
  const struct {
    std::string text;
    Error error;
  } cases[] = {
      {"", Error::SyntaxError},
      {"{", Error::SyntaxError},
      {"{\"a\"}", Error::SyntaxError},
      {"[1,]", Error::SyntaxError},
      {"[1 2]", Error::SyntaxError},
      {"\"a\nb\"", Error::SyntaxError},
      {"\"\\x\"", Error::SyntaxError},
      {"\"\\", Error::SyntaxError},
      {"01", Error::SyntaxError},
      {"1.", Error::SyntaxError},
      {"-", Error::SyntaxError},
      {"tru", Error::SyntaxError},
      {"\"\xff\"", Error::SyntaxError},
      {"{} {}", Error::SyntaxError},
      {deep, Error::TooDeep},
      {"x" + deep, Error::TooDeep},
      {R"({"a":1,"\u0061":2})", Error::DuplicateField},
  };
  EventJson json;
  for (const auto& c : cases) {
    const auto parsed = json.parse(c.text);
    ASSERT_FALSE(parsed) << c.text;
    EXPECT_EQ(parsed.error(), c.error) << c.text;
  }
  EXPECT_TRUE(json.parse(std::string(64, '[') + std::string(64, ']')));
}

}  // namespace
}  // namespace tarv::providers
