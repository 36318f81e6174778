/*
 * Writes small JSON files into a test folder, runs the JSON query tool on them and compares its
 * answers, often in full. The file is named f throughout: a test writes it before it calls query,
 * while read writes it anew on each call. One test calls parseJsonPath directly, to see the steps
 * that a path is split into.
 */
#include "engine/code/json_path.h"
#include "engine/code/testing.h"

namespace tarv::code_tools {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

class JsonQuery : public ToolTest {
 protected:
  std::string query(std::string_view path) {
    std::string arguments;
    // The writer escapes the path, so one with quotes of its own, such as ["a.b"]['c"d'], still
    // makes valid arguments.
    json::JsonWriter(arguments).beginObject().member("path", "f").member("query", path).endObject();
    return run(parseJsonQuery, arguments);
  }
  // The answer to a query of the whole file, when it holds this.
  std::string read(std::string_view content) {
    folder.write("f", content);
    return run(parseJsonQuery, R"({"path":"f"})");
  }
};

TEST_F(JsonQuery, ReadsOneValueAsItStandsInTheFile) {
  // Key 7 stands twice and the later value, 2, is the answer. 1.10 has to keep its zero, and
  // 18446744073709551616 is one more than an unsigned 64-bit number holds.
  folder.write("f", R"({"scripts": {"build": "tsc"}, "items": [{"n": 1.10}, 18446744073709551616], "e": [],
                        "a.b": {"c\"d": true}, "7": null, "7": 2})");
  const std::pair<const char*, const char*> cases[] = {
      {"scripts.build", "[json] f $.scripts.build = a string\n\"tsc\"\n"},
      {"scripts", "[json] f $.scripts = an object with 1 keys\n{\n  \"build\": \"tsc\"\n}\n"},
      {"items.0.n", "[json] f $.items[0].n = a number\n1.10\n"},
      {"$.items[ 1 ]", "[json] f $.items[1] = a number\n18446744073709551616\n"},
      {".e", "[json] f $.e = an array with 0 items\n[]\n"},
      {R"(["a.b"]['c"d'])", "[json] f $[\"a.b\"][\"c\\\"d\"] = a boolean\ntrue\n"},
      {"['7']", "[json] f $.7 = a number\n2\n"},
  };
  for (const auto& [path, answer] : cases) EXPECT_EQ(query(path), answer);
  EXPECT_THAT(query(" $. "), HasSubstr("f $ = an object with 5 keys\n"));
}

TEST_F(JsonQuery, TellsWhereAPathEnds) {
  folder.write("f", R"({"a": null, "b": [1], "c": {}, "d<": "x"})");
  const std::pair<const char*, const char*> cases[] = {
      {"b[1]", "$.b has 1 items, so it has no item [1]."},
      {"c[0]", "$.c is an object, not an array, so it has no item [0]."},
      {"x", "$ has no key x. Its keys: a, b, c, d&lt;"},
      {"c.x", "$.c has no key x; it is an empty object."},
      {"a.x", "$.a is null, not an object, so it has no key x."},
  };
  for (const auto& [path, answer] : cases) EXPECT_EQ(query(path), std::string("json_query: ") + answer);
  EXPECT_THAT(query("a..b"), HasSubstr("must be a path such as a.b[0].c, [\"key.with.dots\"]"));
}

TEST_F(JsonQuery, RefusesWhatIsNoPath) {
  for (const char* path : {"a.", "a..b", "a.[0]", "[]", "[-1]", "[1.5]", "[0x10]", "[abc]", "[\"a\"",
                           "[\"a\\", "[\"a\"x]", "[ \"a\" ]", "["})
    EXPECT_FALSE(parseJsonPath(path)) << path;
  // A number in brackets becomes an index, here with a sign and an underscore in it, while digits
  // after a dot stay a text key, however long.
  const std::vector<JsonStep> steps = {"a", 1000u, "-1", "99999999999999999999"};
  EXPECT_EQ(parseJsonPath("a[+1_000].-1.99999999999999999999"), steps);
}

TEST_F(JsonQuery, ReadsOverComments) {
  EXPECT_EQ(read("\xef\xbb\xbf{\"a\": \"//\", // note, }\n\"b\": [1, 2, /* 3 */ ],}"),
            "[json] f $ = an object with 2 keys (read as JSON with comments)\n"
            "{\n  \"a\": \"//\",\n  \"b\": [\n    1,\n    2\n  ]\n}\n");
  EXPECT_EQ(read(R"({"q": "/*\","})"), "[json] f $ = an object with 1 keys\n{\n  \"q\": \"/*\\\",\"\n}\n");
}

TEST_F(JsonQuery, NamesThePlaceOfAMistake) {
  // Columns count from one: in {"a": 1} x the x is the tenth character. A comment that never ends
  // is placed where it opens.
  const std::pair<std::string, const char*> cases[] = {
      {"", "the file ends early at line 1, column 1."},
      {"{\"a\": 1} x", "unexpected character at line 1, column 10."},
      {"{\n \"a\" 1}", "unexpected character at line 2, column 6."},
      {"{\n \"a\": \"x", "the file ends early at line 2, column 9."},
      {"[1, , 2]", "unexpected character at line 1, column 5."},
      {"[1 /* ]", "unexpected character at line 1, column 4."},
      {std::string(300, '['), "it nests deeper than 256 levels."},
  };
  for (const auto& [content, mistake] : cases)
    EXPECT_EQ(read(content), std::string("json_query: f is not valid JSON: ") + mistake);
}

TEST_F(JsonQuery, CutsLongValuesBetweenCharacters) {
  // The opening quote and 24574 x fill 24575 bytes, so a cut at 24576 would split the two bytes of
  // the last letter. The answer has to end before that letter.
  const std::string answer = read('"' + std::string((24 << 10) - 2, 'x') + "\xc3\xa9\"");
  EXPECT_THAT(answer, EndsWith("xx\n... cut at 24 KiB of 24 KiB; query a narrower path to see the rest.\n"));
}

}  // namespace
}  // namespace tarv::code_tools
