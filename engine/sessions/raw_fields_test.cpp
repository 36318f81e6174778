/*
 * Checks the object splitter, the check for a single value and the number reader, mostly with
 * tables of short texts that are printed when they fail.
 */
#include "engine/sessions/raw_fields.h"

#include <gtest/gtest.h>

namespace tarv::sessions {
namespace {

TEST(RawFields, KeepsValuesAsTheyStand) {
  RawFields fields;
  // The brace inside a string and the escaped quote must not end the value of b early.
  ASSERT_TRUE(fields.splitObject(R"( {"a": 1 ,"b":{"x":["}",{}],"y":"\"]"}, "a":2,"t":"\u00e9"} )"));
  ASSERT_EQ(fields.members().size(), 4u);
  EXPECT_EQ(fields.rawValue("a"), "1");
  EXPECT_EQ(fields.rawValue("b"), R"({"x":["}",{}],"y":"\"]"})");
  // x is a member of the nested object, and only the outermost level is split.
  EXPECT_FALSE(fields.rawValue("x"));
  EXPECT_TRUE(fields.splitObject("{}"));
  EXPECT_TRUE(fields.members().empty());
}

TEST(RawFields, RefusesWhatIsNoObject) {
  RawFields fields;
  for (const char* text : {"", "[]", "{", R"({"a"})", R"({"a":})", R"({"a":1,})", R"({"a":1 "b":2})",
                           R"({a:1})", R"({"a":01})", R"({"a":"\x"})", R"({"a":[1,]})", R"({"a":{"b":1]})",
                           R"({"a":tru})", "{\"a\":\"line\nfeed\"}", R"({"a":1}})"})
    EXPECT_EQ(fields.splitObject(text).error(), Error::BadBody) << text;
}

TEST(RawFields, AcceptsOneWholeValue) {
  for (const char* text : {"1", "-1.5e+3", "null", R"("")", "[]", R"([{"a":[[]]},"b"])"})
    EXPECT_TRUE(validateRawValue(text)) << text;
  for (const char* text : {"", " 1", "1 ", "1 2", "[1", "{]", "nul", "+1", ".5"})
    EXPECT_EQ(validateRawValue(text).error(), Error::InvalidArgument) << text;
  // Fails by exhausting the call stack if the scan ever takes a call frame per level.
  std::string deep(100'000, '[');
  EXPECT_TRUE(validateRawValue(deep + std::string(deep.size(), ']')));
  // One byte over the limit; as digits alone it would be a valid number.
  EXPECT_EQ(validateRawValue(std::string(0x3f0001, '1')).error(), Error::TooLarge);
}

TEST(RawFields, ReadsWholeNumbersHoweverTheyAreWritten) {
  // 18446744073709551615 is 2^64 - 1 and has twenty digits, so it takes the path with overflow
  // checks; one more must be refused.
  const std::pair<const char*, std::optional<std::uint64_t>> cases[] = {
      {"0", 0},       {"-0", 0},      {"1e3", 1000},      {"100.0", 100}, {"1.25e2", 125},
      {"12e-1", {}},  {"120e-1", 12}, {"1.5", {}},        {"1e40", {}},   {"-1", {}},
      {"0e99999", 0}, {"07", {}},     {" 5 ", 5},         {"5.0", 5},     {"18446744073709551615", ~0ull},
      {"\"5\"", {}},  {"", {}},       {"1e99999999", {}}, {"0.000", 0},   {"18446744073709551616", {}}};
  for (const auto& [text, value] : cases) EXPECT_EQ(parseU64Number(text), value) << text;
}

}  // namespace
}  // namespace tarv::sessions
