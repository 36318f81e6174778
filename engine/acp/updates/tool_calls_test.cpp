/*
 * Drives ToolCallUpdates with announcements, events, output and results, and compares the JSON
 * lines that reach a recording client. Together the cases pin the life of a call: one
 * announcement, at most one closing, and nothing at all once an announcement has failed. Reading
 * lines() also empties the record, so a second reading in a test sees just what came after the
 * first. The calls share one tool table and the workspace "/work".
 */
#include "engine/acp/updates/tool_calls.h"

#include <gtest/gtest.h>

#include "engine/acp/updates/testing.h"
#include "engine/shell/rows.h"
#include "engine/tools/rows.h"

namespace tarv::acp {
namespace {

using Kind = ToolEvent::Kind;

// Lent to the objects under test, so it lives as long as the program.
const std::vector<ToolDef> tools{toolRows::readFile, toolRows::editFile, shell::toolRow(),
                                 toolRows::readToolResult};

struct ToolCalls : testing::Test {
  test::RecordedUpdates client;
  // Must stay below `client`: members are built in the order of declaration, and this one is
  // handed the client. With clientAppends set, each piece of output is sent as it comes and not as
  // the whole so far.
  ToolCallUpdates calls{
      {.updates = client, .tools = {.tools = tools, .workspace = "/work"}, .clientAppends = true}};
};

// The arguments default to an empty object, so that a test names them just where the title or the
// raw input matters.
ToolEvent event(Kind kind, std::string id, std::string name, std::string arguments = "{}") {
  return {
      .kind = kind, .callId = std::move(id), .toolName = std::move(name), .arguments = std::move(arguments)};
}

// An update without a status, as sent while a call still runs. The text goes into the JSON as it
// is, so a caller must pass it already escaped.
std::string text(std::string_view id, std::string_view text) {
  return fmt::format(R"({{"sessionUpdate":"tool_call_update","toolCallId":"{}",)"
                     R"("content":[{{"type":"content","content":{{"type":"text","text":"{}"}}}}]}})"
                     "\n",
                     id, text);
}
// The same update with a status, as sent when a call closes. Here too the text must come escaped.
std::string ended(std::string_view id, std::string_view status, std::string_view text) {
  return fmt::format(R"({{"sessionUpdate":"tool_call_update","toolCallId":"{}","status":"{}",)"
                     R"("content":[{{"type":"content","content":{{"type":"text","text":"{}"}}}}]}})"
                     "\n",
                     id, status, text);
}

TEST_F(ToolCalls, AreAnnouncedOnceAndClosedOnce) {
  const ToolCall call{.id = "c1", .name = "read_file", .arguments = R"({ "path": "a.txt" })"};
  EXPECT_TRUE(calls.announce(call));
  // The call is known already, so this adds the in_progress line and no second tool_call.
  calls.onEvent(event(Kind::started, "c1", "read_file", call.arguments));
  ToolEvent end = event(Kind::ended, "c1", "read_file", call.arguments);
  end.text = "content";
  calls.onEvent(end);
  // The repeated end and the closeOpen after it must add nothing, as the first end has closed c1.
  calls.onEvent(end);
  calls.closeOpen("Cancelled");
  // The blanks in the arguments are gone from rawInput: they are written anew as compact JSON.
  EXPECT_EQ(client.lines(),
            R"({"sessionUpdate":"tool_call","toolCallId":"c1","name":"read_file","title":"Reading a.txt",)"
            R"("kind":"read","status":"pending","rawInput":{"path":"a.txt"},)"
            R"("_meta":{"tarv":{"toolCall":{"internal":false}}}})"
            "\n"
            R"({"sessionUpdate":"tool_call_update","toolCallId":"c1","status":"in_progress"})"
            "\n" +
                ended("c1", "completed", "content"));
}

TEST_F(ToolCalls, ShowOutputInWholeCharacters) {
  calls.onEvent(event(Kind::started, "c1", "shell"));
  client.take();
  // The euro sign is the three bytes e2 82 ac. The first two are held back and just "a" is shown.
  calls.output("c1", OutputStream::standardOutput, "a\xe2\x82");
  // The other stream comes between the parts of the character and must not mix with them. Its
  // escape sequences for bold are dropped, which leaves "b".
  calls.output("c1", OutputStream::standardError, "\x1b[1mb\x1b[0m");
  calls.output("c1", OutputStream::standardOutput, "\xac");
  // No byte follows to complete this one, so it is shown in the end as the written-out escape
  // \xe2.
  calls.output("c1", OutputStream::standardOutput, "\xe2");
  calls.onResult({.id = "c1", .name = "shell"},
                 {.output = ToolOutput::success(
                      R"({"state":"completed","output_truncated":true,"output_delta":"end"})")});
  // The end event has no text of its own. The closing text comes from the result given before it:
  // output_delta "end", then the truncation mark on a new line.
  ToolEvent end = event(Kind::ended, "c1", "shell");
  end.commandRecord = R"({"kind":"command"})";
  calls.onEvent(end);
  const std::string last = ended("c1", "completed", R"(end\n... output truncated ...)");
  // Cutting two characters takes the closing brace and the line break off `last`, so that
  // command_result can be added as one more member of the same object.
  EXPECT_EQ(client.lines(), text("c1", "a") + text("c1", "b") + text("c1", "€") + text("c1", R"(\\xe2)") +
                                last.substr(0, last.size() - 2) +
                                R"(,"command_result":{"kind":"command"}})"
                                "\n");
}

// Editors put new content in the place of the old.
TEST(ToolCallsOfEditors, ShowTheOutputSoFar) {
  test::RecordedUpdates client;
  // Without clientAppends each update holds all output so far: "one ", then "one two". The end has
  // no text, so it repeats what was gathered.
  ToolCallUpdates calls({.updates = client, .tools = {.tools = tools, .workspace = "/work"}});
  calls.onEvent(event(Kind::started, "c1", "shell"));
  client.take();
  calls.output("c1", OutputStream::standardOutput, "one ");
  calls.output("c1", OutputStream::standardOutput, "two");
  calls.onEvent(event(Kind::ended, "c1", "shell"));
  EXPECT_EQ(client.lines(), text("c1", "one ") + text("c1", "one two") + ended("c1", "completed", "one two"));
}

TEST_F(ToolCalls, OpenOnesAreClosedWithTheTurn) {
  calls.onEvent(event(Kind::started, "c1", "read_file"));
  calls.onEvent(event(Kind::started, "c2", "read_file"));
  calls.close("c1", ToolCallStatus::completed, "done");
  client.take();
  // c1 was closed before, so just c2 is left to fail with the given text.
  calls.closeOpen("Cancelled");
  EXPECT_EQ(client.lines(), ended("c2", "failed", "Cancelled"));
}

TEST_F(ToolCalls, SearchesOfTheProviderAreWebSearches) {
  // A search that the provider runs is shown from its announcement, even with empty arguments. The
  // read_file announced next is not shown yet, hence the single line counted below.
  calls.onEvent(event(Kind::announced, "s1", "exa_search", ""));
  calls.onEvent(event(Kind::announced, "s2", "read_file", ""));
  const std::string shown = client.lines();
  EXPECT_TRUE(shown.contains(R"("name":"web_search","title":"Searching web","kind":"search")")) << shown;
  EXPECT_EQ(std::ranges::count(shown, '\n'), 1);
  ToolEvent end = event(Kind::ended, "s1", "exa_search");
  // The raw "{}" is not shown; a fixed sentence stands in its place.
  end.text = "{}";
  calls.onEvent(end);
  EXPECT_EQ(client.lines(), ended("s1", "completed", "Web search completed"));
}

TEST_F(ToolCalls, OfSubagentsNameThem) {
  // The name between the first and second colon goes before the title. An empty name, or an id
  // without a second colon, leaves the title as it is.
  for (const auto& [id, title] :
       {std::pair("subagent:scout:7", "scout: Reading a.txt"), std::pair("subagent::7", "Reading a.txt"),
        std::pair("subagent:x", "Reading a.txt")}) {
    EXPECT_TRUE(calls.announce({.id = id, .name = "read_file", .arguments = R"({"path":"a.txt"})"}));
    EXPECT_TRUE(client.lines().contains(fmt::format(R"("title":"{}")", title))) << id;
  }
}

TEST_F(ToolCalls, WhoseAnnouncementFailedStaySilent) {
  client.broken = true;
  EXPECT_FALSE(calls.announce({.id = "c1", .name = "read_file"}));
  client.broken = false;
  // The client works again, yet the same id stays refused: updates to a call that the client never
  // heard of would mean nothing to it. For the same reason closeOpen sends nothing.
  EXPECT_FALSE(calls.announce({.id = "c1", .name = "read_file"}));
  calls.closeOpen("Cancelled");
  EXPECT_EQ(client.lines(), "");
}

}  // namespace
}  // namespace tarv::acp
