// What the model sees of MCP servers: names, searches, results and errors.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "engine/mcp/tools/call_errors.h"
#include "engine/mcp/tools/call_result.h"
#include "engine/mcp/tools/parameter_headers.h"
#include "engine/mcp/tools/ranking.h"
#include "engine/mcp/tools/tool.h"

namespace tarv::mcp_tools {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Pair;

// Covers both kinds of names: readable ones where nothing can be mistaken, and ones with a hash
// where a character, the length or another server's name stands in the way.
TEST(McpToolNames, AreFitForProvidersAndNeverShared) {
  ToolNames names;
  names.setServers({"github", "my server", "a", "a_b"});
  EXPECT_EQ(names.assign("github", "create_issue"), "mcp_github_create_issue");
  // Asking again for the same tool gives the same name instead of McpToolNameTaken.
  EXPECT_EQ(names.assign("github", "create_issue"), "mcp_github_create_issue");
  EXPECT_THAT(*names.assign("my server", "run"), MatchesRegex("mcp_my_server_run_[0-9a-f]{16}"));
  // "a" with "b_c" and "a_b" with "c" would meet.
  EXPECT_NE(names.assign("a", "b_c"), names.assign("a_b", "c"));
  // The plain name would have 11 + 70 = 81 bytes; cut to 47, with '_' and 16 digits, it has
  // exactly 64.
  EXPECT_EQ(names.assign("github", std::string(70, 'x'))->size(), 64u);
  EXPECT_EQ(names.serverOf("mcp_github_create_issue"), "github");
  EXPECT_TRUE(mayBelongTo(*names.assign("my server", "run"), "my server"));
  // '-' is kept when names are sanitized, so "git-hub" and "github" begin differently, and the
  // name has no hash that would allow a shortened beginning.
  EXPECT_FALSE(mayBelongTo("mcp_github_create_issue", "git-hub"));
}

TEST(McpTools, HaveTitlesThatFitIntoALine) {
  const auto titleOf = [](std::string_view members) {
    const auto entry =
        json::parse(fmt::format(R"({{"name":"a","inputSchema":{{"type":"object"}},{}}})", members));
    return readTool(*entry)->title;
  };
  EXPECT_EQ(titleOf(R"("title":"\t Make it \n")"), "Make it");
  // The line break is inside the title, where trimming doesn't reach, so the title from the
  // annotations takes its place.
  EXPECT_EQ(titleOf(R"("title":"a\nb","annotations":{"title":"Make it"})"), "Make it");
  // Both fail: the first is blank, and the second holds an escape character that could control a
  // terminal.
  EXPECT_EQ(titleOf(R"("title":" ","annotations":{"title":"\u001b[2K"})"), "");
  std::string longTitle = "a";
  for (int i = 0; i < 150; ++i) longTitle += "ä";
  // One byte for 'a' and two for each "ä": 200 bytes would end inside a character, so 1 + 99 * 2 =
  // 199 remain.
  EXPECT_EQ(titleOf(fmt::format(R"("title":"{}")", longTitle)), longTitle.substr(0, 199));
}

TEST(McpRanking, FindsByNameAndByWhatToolsDo) {
  using capability_rank::Candidate;
  // The expected places are indexes into this list, so its order is part of the test.
  const std::vector<Candidate> tools{
      {.name = "forecast", .group = "sky", .texts = {"Weather forecast for a city"}},
      {.name = "create_issue", .group = "github", .texts = {"Opens an issue"}},
      {.name = "list_issues", .group = "github", .texts = {"Lists open issues"}},
      {.name = "wetter", .group = "de", .texts = {"Погода в городе"}}};
  const auto places = [&](std::string_view query) {
    return capability_rank::rank({.query = query}, tools)->places;
  };
  EXPECT_THAT(places("weather forecast"), ElementsAre(0));
  // The query is in small letters and the text has a capital, so case has to be ignored beyond
  // ASCII as well.
  EXPECT_THAT(places("погода"), ElementsAre(3));
  EXPECT_THAT(places("github issue"), ElementsAre(1, 2));
  EXPECT_THAT(places("nothing like it"), ElementsAre());
  // Without words the order is by name: create_issue, forecast, list_issues, wetter.
  EXPECT_THAT(places(""), ElementsAre(1, 0, 2, 3));

  // The first page takes places 1, 0 and 2, which leaves 3 for the page behind the cursor.
  const auto first = capability_rank::rank({.query = "", .pageSize = 3}, tools);
  const capability_rank::Request next{.query = "", .pageSize = 3, .cursor = first->nextCursor};
  EXPECT_THAT(capability_rank::rank(next, tools)->places, ElementsAre(3));
  // The same cursor with one candidate fewer: its position might now mean another tool, so it is
  // refused.
  EXPECT_EQ(capability_rank::rank(next, std::span(tools).first(3)).error(), Error::StaleCursor);
  // A cursor holds only for the query that it came from.
  EXPECT_EQ(capability_rank::rank({.query = "x", .cursor = first->nextCursor}, tools).error(),
            Error::InvalidCursor);
}

TEST(McpResults, LoseNoTextToWhatCannotBeShown) {
  // The first text says the same as "structuredContent", apart from a blank, and is missing from
  // the expected result; "kept" says something else and stays. The image has 6 MiB of data, and
  // none of it may turn up in the text.
  json::Value result = *json::parse(fmt::format(
      R"({{"content":[{{"type":"text","text":"[1, 2]"}},{{"type":"text","text":"kept"}},)"
      R"({{"type":"image","mimeType":"image/png","data":"{}"}},)"
      R"({{"type":"resource","resource":{{"uri":"a:b","blob":"AAAA"}}}}],"structuredContent":[1,2]}})",
      std::string(6u << 20, 'A')));
  const auto taken = takeResult(result);
  ASSERT_TRUE(taken);
  EXPECT_TRUE(taken->images.empty());
  EXPECT_EQ(
      writeModelResult("s", "t", result, 1000),
      R"({"server":"s","tool":"t","result":{"content":[{"type":"text","text":"kept"},)"
      R"({"type":"image","mimeType":"image/png","delivery":"image content"},)"
      R"({"type":"resource","resource":{"uri":"a:b","delivery":"binary resource content was not sent to the )"
      R"(model"}}],"structuredContent":[1,2]}})");
  // A structured result with a lone "result" text is printed as that text, without JSON around it.
  json::Value structured = *json::parse(R"({"structuredContent":{"result":"only"}})");
  ASSERT_TRUE(takeResult(structured));
  EXPECT_EQ(writePlainResult(structured, 100), "only\n");
}

TEST(McpResults, AreCutBetweenCharacters) {
  std::string words;
  // Each round adds a character of two bytes and a quote that JSON has to escape, so a cut at a
  // careless place would break either the character or the escape.
  for (int i = 0; i < 5000; ++i) words += "é\"";
  json::Value result =
      json::Object{{"content", json::Array{json::Object{{"type", "text"}, {"text", words}}}}};
  ASSERT_TRUE(takeResult(result));
  const std::string text = writeModelResult("s", "t", result, 2000);
  EXPECT_LE(text.size(), 2000u);
  // The lower bound makes sure that the room is used and not given away by cutting far too much.
  EXPECT_GT(text.size(), 1900u);
  // Parsing shows that the shortened answer is still complete JSON, closing brackets included.
  const auto read = json::parse(text);
  ASSERT_TRUE(read) << text;
  EXPECT_THAT(text, HasSubstr("mcp tool result truncated for s/t"));
}

TEST(McpErrors, SayWhatToChange) {
  // Servers word the same error in different ways. Paths through a schema lose their "properties"
  // steps, so the second case gives user.age; a number in a path becomes an index, as in
  // items[0].qty; an empty path means the arguments as a whole; and a text that isn't understood
  // gets a general sentence.
  const std::pair<const char*, const char*> cases[] = {
      {R"(validating /properties/count: type: 1 has type "string", want "integer")",
       "arguments rejected: count is a string, the schema wants an integer"},
      {R"(validating /properties/user/properties/age: has type "string", want number)",
       "arguments rejected: user.age is a string, the schema wants a number"},
      {R"(bad [{"expected":"number","received":"string","path":["items",0,"qty"]}])",
       "arguments rejected: items[0].qty is a string, the schema wants a number"},
      {R"([{"expected":"object","path":[]}])", "arguments rejected: the arguments object must be an object"},
      {"no idea", "the server rejected the call's parameters (-32602)"},
  };
  for (const auto& [message, text] : cases)
    EXPECT_EQ(describeCallError(std::string("MCP protocol error -32602: ") + message), text) << message;
  // Only -32602 is about the arguments; for another code there is nothing to advise.
  EXPECT_EQ(describeCallError("MCP protocol error -32603: x"), std::nullopt);
  // Only the JSON data at the end is taken off; the earlier "data=b" belongs to the message.
  EXPECT_EQ(withoutData(R"(MCP protocol error 5: a; data=b; data={"x":1})"),
            "MCP protocol error 5: a; data=b");
}

TEST(McpParameterHeaders, AreTakenFromTheArguments) {
  // One marked parameter is at the top and one inside an object, so the search has to go down into
  // nested properties.
  constexpr std::string_view schema =
      R"({"properties":{"region":{"type":"string","x-mcp-header":"Region"},"o":{"type":"object","properties":)"
      R"({"n":{"type":"integer","x-mcp-header":"Number"}}}}})";
  EXPECT_THAT(parameterHeaders(schema, R"({"region":"eu-west","o":{"n":5}})"),
              ElementsAre(Pair("Region", "eu-west"), Pair("Number", "5")));
  // A null value gives no header, and neither does the argument "o", which is absent here.
  EXPECT_THAT(parameterHeaders(schema, R"({"region":null})"), ElementsAre());
  // The array is marked, but it has no plain text form like a string or a number, so no header
  // comes of it.
  EXPECT_THAT(parameterHeaders(R"({"properties":{"a":{"type":"array","x-mcp-header":"A"}}})", R"({"a":[]})"),
              ElementsAre());
}

}  // namespace
}  // namespace tarv::mcp_tools
