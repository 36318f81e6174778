/*
 * Tests reading, comparing, changing and writing of values through the public functions. Many
 * cases go from text to value and back, so a failure there may lie in the parser or in the writer.
 * Tables of texts name the failing one in the message.
 */
#include "engine/base/json/json_preview.h"

#include <gtest/gtest.h>

namespace tarv::json {
namespace {

Error parseError(std::string_view text) {
  // Right up to the end of its memory, so that a read beyond it is noticed.
  std::vector<char> exact(text.begin(), text.end());
  // The view covers exactly the vector's bytes, with no zero behind them as a string would have.
  auto value = parse({exact.data(), exact.size()});
  return value ? Error::None : value.error();
}

TEST(Json, KeepsOrderDuplicatesAndNumbersAsWritten) {
  // These texts hold no blanks and no needless escapes, so writing them again must give the same
  // bytes. 1E+400 fits no double, which shows that numbers are kept as text.
  for (std::string_view text : {
           R"({"z":1.0,"a":1e3,"z":123456789012345678901234567890,"m":[-0,0.10,1E+400],"e":{},"f":[]})",
           R"([null,true,false,"",[[]],{"":{"a b":"é😀"}}])",
           R"("alone")",
           "-12.5e-7",
           "true",
       }) {
    auto value = parse(text);
    ASSERT_TRUE(value) << text;
    EXPECT_EQ(toText(*value), text);
  }
  // Of several members with one name, find() takes the last, unlike Field::operator[], which takes
  // the first.
  EXPECT_EQ(parse(R"({"a":1,"b":2,"a":3})")->find("a")->integer(), 3);
}

TEST(Json, DecodesStrings) {
  struct Case {
    std::string_view text, expected;
  };
  for (auto [text, expected] : {
           Case{R"("\"\\\/\b\f\n\r\t")", "\"\\/\b\f\n\r\t"},
           Case{R"("\u00e9\u20AC\ud83d\ude00!")", "é€😀!"},
           Case{R"("a\ud800b\udc00\ud800\ud800\udc00")", "a\ufffdb\ufffd\ufffd\U00010000"},
           Case{"  \"blanks \"\t\r\n", "blanks "},
           Case{"\"\x7f\"", "\x7f"},
       }) {
    auto value = parse(text);
    ASSERT_TRUE(value) << text;
    EXPECT_EQ(*value->string(), expected);
    EXPECT_EQ(parseStringValue(text), expected);
  }
  // The length is given because the zero would otherwise end the expected text.
  EXPECT_EQ(*parse(R"("\u0000x")")->string(), std::string_view("\0x", 2));
}

TEST(Json, RefusesWhatIsNotOneJsonText) {
  for (std::string_view text : {
           "",
           " ",
           "1 2",
           "[1,]",
           "[,1]",
           "[1 2]",
           "{\"a\":1,}",
           "{\"a\"}",
           "{\"a\" 1}",
           "{a:1}",
           "{1:1}",
           "[1}",
           "[",
           "]",
           "[1],[2]",
           "1,2",
           "[[1]",
           "{\"a\":[}",
           "01",
           "1.",
           ".5",
           "-",
           "+1",
           "1e",
           "1.e3",
           "tru",
           "truefalse",
           "nul",
           "NaN",
           "\"",
           "\"\\\"",
           "\"\\",
           "\"\\x\"",
           "\"\\u12g4\"",
           "\"\\u12\"",
           "\"a\nb\"",
           "\"\xff\"",
           "\"a\"b",
           "\"a\"\"b\"",
           "1\"a\"",
           "/**/1",
           "'a'",
           "{\"a\":1}}",
           "{\"a\":1 \"b\":2}",
           "{\"a\":\"b\":1}",
           "[\"a\":1]",
           "{,}",
           "{\"a\":,}",
           "[1]x",
           "{\"a\\q\":1}",
           "{\"a\",\"b\"}",
       }) {
    EXPECT_EQ(parseError(text), Error::SyntaxError) << text;
  }
  // Length 2 keeps the zero byte in the text, where it counts as something left over after the 1.
  EXPECT_EQ(parseError({"1\0", 2}), Error::SyntaxError);
}

TEST(Json, RefusesDeepNestingAndOnlyThat) {
  auto nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  auto deepest = parse(nested(256));
  ASSERT_TRUE(deepest);
  // Depth counts arrays within each other, so 256 of them are deeper than 255 but not than 256,
  // the most that parse() takes here.
  EXPECT_TRUE(valueNestsDeeperThan(*deepest, 255));
  EXPECT_FALSE(valueNestsDeeperThan(*deepest, 256));
  EXPECT_EQ(parse(nested(257)).error(), Error::TooDeep);
  EXPECT_EQ(parse(std::string(5'000'000, '[')).error(), Error::TooDeep);
  // Brackets inside strings don't count, and the \" in the first string doesn't end it. What
  // remains is the outer array with [1] and [2] in it, two levels.
  EXPECT_FALSE(textNestsDeeperThan(R"(["[[[\"[[","\\",[1],[2]])", 2));
  // Here the second backslash is itself escaped, so the quote after it does end the string and the
  // three levels are seen.
  EXPECT_TRUE(textNestsDeeperThan(R"(["\\",[[1]]])", 2));
  EXPECT_FALSE(textNestsDeeperThan("\"[[[", 0));
  // An empty array is a level of its own; a plain value is none.
  EXPECT_TRUE(valueNestsDeeperThan(Array(), 0));
  EXPECT_FALSE(valueNestsDeeperThan(1, 0));
}

TEST(Json, ReadsNumbersOnlyWhereTheyFit) {
  EXPECT_EQ(parse("-9223372036854775808")->integer(), INT64_MIN);
  // 2^63 is one above the largest signed number, while 2^64 - 1 below still fits the unsigned one.
  EXPECT_EQ(parse("9223372036854775808")->integer(), std::nullopt);
  EXPECT_EQ(parse("18446744073709551615")->unsignedInteger(), UINT64_MAX);
  EXPECT_EQ(parse("-1")->unsignedInteger(), std::nullopt);
  EXPECT_EQ(parse("1.0")->integer(), std::nullopt);
  EXPECT_EQ(parse("2.50e1")->real(), 25);
  EXPECT_EQ(parse("1e999")->real(), std::nullopt);
  EXPECT_EQ(parse("\"1\"")->integer(), std::nullopt);
}

TEST(Json, ComparesValues) {
  auto equal = [](std::string_view a, std::string_view b) { return valuesEqual(*parse(a), *parse(b)); };
  EXPECT_TRUE(equal(R"({"a":1,"b":[1,2.50]})", R"({ "b" : [1,2.5e0], "a" : 1 })"));
  EXPECT_FALSE(equal("[1,2]", "[2,1]"));
  EXPECT_FALSE(equal("1", "1.0"));
  // As doubles these two would be equal, so the comparison has to look at the digits.
  EXPECT_FALSE(equal("12345678901234567890123", "12345678901234567890124"));
  EXPECT_FALSE(equal(R"({"a":1})", R"({"a":1,"b":1})"));
  // Where a name repeats, its last value is what gets compared.
  EXPECT_TRUE(equal(R"({"a":1,"a":2})", R"({"a":2})"));
}

TEST(Json, ChangesMembersInPlace) {
  Value value = *parse(R"({"a":1,"b":2,"c":3,"b":4})");
  // An existing name keeps its place and a new one goes to the end. remove() then takes both
  // members named b, so a second call finds none.
  value.set("a", "x");
  value.set("d", Array{1, true, nullptr, 0.5});
  EXPECT_EQ(toText(value), R"({"a":"x","b":2,"c":3,"b":4,"d":[1,true,null,0.5]})");
  EXPECT_TRUE(value.remove("b"));
  EXPECT_FALSE(value.remove("b"));
  EXPECT_EQ(toIndentedText(value),
            "{\n  \"a\": \"x\",\n  \"c\": 3,\n  \"d\": [\n    1,\n    true,\n    null,\n    0.5\n  ]\n}");
}

TEST(Json, APreviewTakesNoMoreMemoryThanItShows) {
  // Each of the thousand numbers stands on a line of its own behind 400 blanks, which makes the
  // whole over 400,000 bytes long.
  std::string deep = std::string(200, '[') + "{\"a\":1}";
  for (int i = 0; i < 1000; ++i) deep += ",2";
  const Value value = *parse(deep + std::string(200, ']'));
  const std::string whole = toIndentedText(value);
  const Preview shown = preview(value, 1000);
  EXPECT_EQ(shown.text, whole.substr(0, 1000));
  EXPECT_EQ(shown.size, whole.size());
  // The capacity would give it away if the whole text had been built first and cut afterwards.
  EXPECT_LT(shown.text.capacity(), 5000);
}

TEST(Json, WritesStrings) {
  auto written = [](std::string_view text, bool asciiOnly) {
    std::string out;
    writeString(out, text, asciiOnly);
    return out;
  };
  // The byte 0x7f stays as it is here, but is escaped below, where plain ASCII is asked for.
  EXPECT_EQ(written("\"\\\t\x01\x1b/é\x7f", false), "\"\\\"\\\\\\t\\u0001\\u001b/é\x7f\"");
  EXPECT_EQ(written("é😀\x7f.", true), R"("\u00e9\ud83d\ude00\u007f.")");
}

TEST(JsonWriter, SeparatesMembersAndItems) {
  std::string out;
  std::optional<int> absent;
  std::string text = "t";
  // The absent optional leaves out its name and comma as well, so b is followed directly by c.
  JsonWriter(out)
      .beginObject()
      .member("a", 1)
      .key("b")
      .beginArray()
      .value("x")
      .value(true)
      .beginObject()
      .endObject()
      .null()
      .endArray()
      .member("none", absent)
      .member("c", text)
      .member("d", std::optional(2.5))
      .member("e", *parse("[1,2]"))
      .key("f")
      .raw("{}")
      .endObject();
  EXPECT_EQ(out, R"({"a":1,"b":["x",true,{},null],"c":"t","d":2.5,"e":[1,2],"f":{}})");
}

}  // namespace
}  // namespace tarv::json
