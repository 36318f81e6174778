// The whole stream of updates that a client gets for one turn, and again when it loads the session.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <future>

#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

// The search goes on behind the inserted text, so a replacement that contains `from` is not
// replaced again without end. `from` must not be empty.
void replaceAll(std::string& text, std::string_view from, std::string_view to) {
  for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
    text.replace(at, from.size(), to);
}

// One line for each update. Messages are numbered as they begin; their pieces stand in one line.
std::string transcript(const std::vector<json::Value>& updates, const Tarv& tarv) {
  // `open` names the message whose line is still being written; it is empty when the next piece
  // has to begin a line.
  std::string lines, open;
  std::map<std::string, std::size_t> messages;
  // A copy on purpose, as the values that change from run to run are overwritten below.
  for (json::Value update : updates) {
    const std::string kind = text(update, "sessionUpdate");
    if (update.find("updatedAt")) update.set("updatedAt", "now");
    // How long a command took differs each time, like the date above. The rest of its result is
    // compared as it is.
    if (json::Value* command = update.find("command_result")) command->set("duration_ms", 0);
    // Just the arrival of the command list is checked, not what is in it.
    if (kind == "available_commands_update") update.set("availableCommands", json::Array());
    if (!kind.ends_with("_chunk")) {
      std::string line = "\n" + json::toText(update);
      // The waiting notice may come several times with fewer seconds, depending on timing. The
      // first one in the whole stream is kept and later ones are dropped.
      if (line.contains("\"state\":\"waiting\"") && lines.contains("\"state\":\"waiting\""))
        continue;  // a countdown
      lines += line;
      // After any other update, even the same message starts a new line, so the text shows where
      // it was interrupted.
      open.clear();
      continue;
    }
    // The six letters are those of "_chunk": agent_message_chunk becomes agent_message.
    std::string who = kind.substr(0, kind.size() - 6);
    // Real ids differ with each run. A new one gets the next number, the first being 1, and a
    // known one keeps its own.
    if (const std::string* id = json::stringMember(update, "messageId"))
      who += fmt::format(" {}", messages.try_emplace(*id, messages.size() + 1).first->second);
    if (const json::Value* meta = update.find("_meta")) who += " " + json::toText(*meta);
    if (std::exchange(open, who) != who) lines += "\n" + who + ": ";
    lines += text(*update.find("content"), "text");
  }
  // The workspace lies elsewhere in each run, so its path is replaced by a fixed one.
  replaceAll(lines, tarv.workspace.path(), "/work");
  return lines + "\n";
}

// clang-format off
constexpr std::string_view asItHappened = R"~(
{"sessionUpdate":"available_commands_update","availableCommands":[]}
{"sessionUpdate":"session_info_update","_meta":{"tarv":{"modelResponseRecovery":{"state":"waiting","attempt":1,"cause":"server","message":"Gateway error · retrying in 1s (try 2)"}}}}
{"sessionUpdate":"session_info_update","_meta":{"tarv":{"modelResponseRecovery":{"state":"retrying","attempt":1,"cause":"server","message":"Gateway error · retrying (try 2)"}}}}
{"sessionUpdate":"session_info_update","_meta":{"tarv":{"modelResponseRecovery":null}}}
agent_thought: The file first.


agent_message 1: I look.
{"sessionUpdate":"usage_update","used":15,"size":50000}
{"sessionUpdate":"session_info_update","_meta":{"tarv":{"modelResponseRecovery":{"state":"recovered","attempt":2,"cause":"server"}}}}
{"sessionUpdate":"tool_call","toolCallId":"call_2_1","name":"read_file","title":"Reading a.txt","kind":"read","status":"pending","rawInput":{"path":"a.txt"},"_meta":{"tarv":{"toolCall":{"internal":false}}}}
{"sessionUpdate":"tool_call_update","toolCallId":"call_2_1","status":"in_progress"}
{"sessionUpdate":"tool_call_update","toolCallId":"call_2_1","status":"completed","content":[{"type":"content","content":{"type":"text","text":"<path>a.txt</path>\n<content>\n1\told\n</content>"}}]}
{"sessionUpdate":"usage_update","used":15,"size":50000}
{"sessionUpdate":"tool_call","toolCallId":"call_3_1","name":"edit_file","title":"Editing a.txt","kind":"edit","status":"pending","rawInput":{"path":"a.txt","old_string":"old","new_string":"new"},"_meta":{"tarv":{"toolCall":{"internal":false}}}}
{"sessionUpdate":"tool_call_update","toolCallId":"call_3_1","status":"in_progress"}
{"sessionUpdate":"tool_call_update","toolCallId":"call_3_1","status":"completed","content":[{"type":"content","content":{"type":"text","text":"edited a.txt (4 bytes)"}},{"type":"diff","path":"/work/a.txt","oldText":"old\n","newText":"new\n"}]}
user_message 2 {"tarv":{"steering":{"requestId":4,"inputId":"words-1"}}}: Be quick.
{"sessionUpdate":"usage_update","used":15,"size":50000}
{"sessionUpdate":"tool_call","toolCallId":"call_4_1","name":"shell","title":"Running cat a.txt","kind":"execute","status":"pending","rawInput":{"action":"run","command":"cat a.txt"},"_meta":{"tarv":{"toolCall":{"internal":false}}}}
{"sessionUpdate":"tool_call_update","toolCallId":"call_4_1","status":"in_progress"}
{"sessionUpdate":"tool_call_update","toolCallId":"call_4_1","content":[{"type":"content","content":{"type":"text","text":"new\n"}}]}
{"sessionUpdate":"tool_call_update","toolCallId":"call_4_1","status":"completed","content":[{"type":"content","content":{"type":"text","text":"new\n"}}],"command_result":{"kind":"command","command":"cat a.txt","cwd":"/work","exit_code":0,"signal":null,"timed_out":false,"duration_ms":0,"stdout_bytes":4,"stderr_bytes":0,"truncated":false,"output_file":null,"stdout_file":null,"stderr_file":null}}
{"sessionUpdate":"usage_update","used":15,"size":50000}
{"sessionUpdate":"tool_call","toolCallId":"call_5_1","name":"read_file","title":"Reading missing.txt","kind":"read","status":"pending","rawInput":{"path":"missing.txt"},"_meta":{"tarv":{"toolCall":{"internal":false}}}}
{"sessionUpdate":"tool_call_update","toolCallId":"call_5_1","status":"in_progress"}
{"sessionUpdate":"tool_call_update","toolCallId":"call_5_1","status":"failed","content":[{"type":"content","content":{"type":"text","text":"{\"error\":{\"type\":\"tool_execution_failed\",\"tool_name\":\"read_file\",\"message\":\"read_file failed\",\"details\":{\"field\":\"path\",\"path\":\"missing.txt\",\"error\":\"FileNotFound\"},\"suggestion\":\"Run glob_files to dis"}}]}
agent_message 3: Done.
{"sessionUpdate":"usage_update","used":1000,"size":50000}
{"sessionUpdate":"session_info_update","title":"Mend a.txt","updatedAt":"now"}
{"sessionUpdate":"usage_update","used":1000,"size":50000}
)~";

// A loaded session tells what remains, not how it went: no thought, retries, usage, in_progress
// steps or partial output. The user's prompt now comes first, so "Done." is message 4 here and 3
// above. The steering words have lost their request number, as that request belongs to the past.
constexpr std::string_view loadedAgain = R"~(
user_message 1: Mend a.txt
agent_message 2: I look.
{"sessionUpdate":"tool_call","toolCallId":"call_2_1","name":"read_file","title":"Reading a.txt","kind":"read","status":"pending","rawInput":{"path":"a.txt"},"_meta":{"tarv":{"toolCall":{"internal":false}}}}
{"sessionUpdate":"tool_call_update","toolCallId":"call_2_1","status":"completed","content":[{"type":"content","content":{"type":"text","text":"<path>a.txt</path>\n<content>\n1\told\n</content>"}}]}
{"sessionUpdate":"tool_call","toolCallId":"call_3_1","name":"edit_file","title":"Editing a.txt","kind":"edit","status":"pending","rawInput":{"path":"a.txt","old_string":"old","new_string":"new"},"_meta":{"tarv":{"toolCall":{"internal":false}}}}
{"sessionUpdate":"tool_call_update","toolCallId":"call_3_1","status":"completed","content":[{"type":"content","content":{"type":"text","text":"edited a.txt (4 bytes)"}},{"type":"diff","path":"/work/a.txt","oldText":"old\n","newText":"new\n"}]}
user_message 3 {"tarv":{"steering":{"requestId":null}}}: Be quick.
{"sessionUpdate":"tool_call","toolCallId":"call_4_1","name":"shell","title":"Running cat a.txt","kind":"execute","status":"pending","rawInput":{"action":"run","command":"cat a.txt"},"_meta":{"tarv":{"toolCall":{"internal":false}}}}
{"sessionUpdate":"tool_call_update","toolCallId":"call_4_1","status":"completed","content":[{"type":"content","content":{"type":"text","text":"new\n"}}]}
{"sessionUpdate":"tool_call","toolCallId":"call_5_1","name":"read_file","title":"Reading missing.txt","kind":"read","status":"pending","rawInput":{"path":"missing.txt"},"_meta":{"tarv":{"toolCall":{"internal":false}}}}
{"sessionUpdate":"tool_call_update","toolCallId":"call_5_1","status":"failed","content":[{"type":"content","content":{"type":"text","text":"{\"error\":{\"type\":\"tool_execution_failed\",\"tool_name\":\"read_file\",\"message\":\"read_file failed\",\"details\":{\"field\":\"path\",\"path\":\"missing.txt\",\"error\":\"FileNotFound\"},\"suggestion\":\"Run glob_files to dis"}}]}
agent_message 4: Done.
{"sessionUpdate":"session_info_update","title":"Mend a.txt","updatedAt":"now"}
)~";
// clang-format on

TEST(AcpUpdates, TellAWholeTurnInItsOrder) {
  std::promise<void> asked, steered;  // so that the words come in at the same place each time
  // The script runs through a failed request, a reading, an edit, a command, a tool that fails and
  // the end. The 503 counts as the first request, so the first tool call is call_2_1. The last
  // usage, 900 and 100, gives the 1000 in the expected text.
  ScriptedModel model({
      failure(503, "{}"),
      think("The file first.").say("I ").say("look.").call("read_file", R"({"path":"a.txt"})"),
      [&](const ModelRequest&) {
        // Tells the test that the third request has come in, then holds its answer until the
        // steering has been sent. Thus the words always fall between the reading and the edit's
        // result.
        asked.set_value();
        steered.get_future().wait();
        // The words are on their way but perhaps not read yet; the half second gives the server
        // time for that before the edit arrives.
        return call("edit_file", R"({"path":"a.txt","old_string":"old","new_string":"new"})")
            .after(std::chrono::milliseconds(500));
      },
      call("shell", R"({"action":"run","command":"cat a.txt"})"),
      call("read_file", R"({"path":"missing.txt"})"),
      say("Done.").usage(900, 100),
  });
  Tarv tarv;
  // This window is the size of 50000 in each usage update.
  tarv.useModel(model, Wire::responses, {{"model_defaults", json::Object{{"context_window", 50000}}}});
  tarv.workspace.write("a.txt", "old\n");
  Editor client(tarv);
  client.capabilities = R"({"session":{"notices":{}},"libtarv":{}})";
  client.open();
  // Leaves out what came while the session was opened.
  client.updates.clear();

  const std::int64_t prompt = client.request("session/prompt", client.prompt("Mend a.txt"));
  asked.get_future().wait();
  std::string words = client.prompt("Be quick.");
  // Takes off the closing brace so that _meta can be added as a last member; the text added below
  // closes the object again.
  words.pop_back();
  // Sent without waiting: the model is held until `steered` is set, so the turn can't move on
  // before that.
  client.request("session/prompt", words + R"(,"_meta":{"tarv":{"steer":true,"inputId":"words-1"}}})");
  steered.set_value();
  const json::Value answer = client.answer(prompt);
  EXPECT_EQ(text(*answer.find("result"), "stopReason"), "end_turn") << json::toText(answer);
  EXPECT_EQ(transcript(client.updates, tarv), asItHappened);

  // From here on, just what loading brings is collected.
  client.updates.clear();
  client.ask("session/load", fmt::format(R"({{"sessionId":"{}","cwd":"{}","mcpServers":[]}})", client.session,
                                         tarv.workspace.path()));
  EXPECT_EQ(transcript(client.updates, tarv), loadedAgain);
}

// The model begins an answer and never ends it, so the turn has no next step that could take in
// the steering words. After the server is killed, a new one must show them to the user.
TEST(AcpUpdates, WordsThatNoTurnHasTakenInAreNotLost) {
  ScriptedModel model({ModelAnswer().say("I ").hang()});
  Tarv tarv;
  tarv.useModel(model);
  std::string session;
  {
    Editor client(tarv);
    session = client.open();
    client.request("session/prompt", client.prompt("Mend it."));
    // Reads until the first words of the model have come, so the steering is sent when the request
    // is already under way. Null means that the server has ended, and stops the loop.
    while (client.said().empty() && !client.next().isNull()) {
    }
    std::string words = client.prompt("The other file, too.");
    words.pop_back();
    client.request("session/prompt", words + R"(,"_meta":{"tarv":{"steer":true}}})");
    client.ask("session/list", "{}");  // it has read the words by then
    // An abrupt end, in place of closing the pipes, while the words are still waiting.
    client.process().terminate(true);
  }
  Editor client(tarv);
  // The handshake alone, since open() would also make a new session.
  client.ask("initialize", R"({"protocolVersion":1,"clientCapabilities":{}})");
  client.ask("session/load", fmt::format(R"({{"sessionId":"{}","cwd":"{}","mcpServers":[]}})", session,
                                         tarv.workspace.path()));
  // The notice gives the words in full, so that the user can send them again.
  EXPECT_TRUE(client.said().contains(
      "1 prompt you sent before tarv stopped was not delivered:\n\nThe other file, too."))
      << client.said();
}

// The desktop's own tools stand beside the engine's.
TEST(AcpUpdates, ClientsCarryOutTheirTools) {
  // The model gives `times` as the text "2", though the client's schema wants an integer.
  ScriptedModel model({call("notify", R"({"text":"hi","times":"2"})"), say("Told.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv);
  // The client describes its tool here, with name, schema and whether it writes, before open()
  // makes the session.
  client.capabilities =
      R"({"libtarv":{"tools":[{"name":"notify","description":"Tells the user",)"
      R"("inputSchema":{"type":"object","properties":{"times":{"type":"integer"}}},"writes":false}]}})";
  client.open();
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Tell me."));
  json::Value asked;
  // Other messages, such as updates, are passed over until the server asks for the tool. If it
  // ends first, the null message stops the test.
  while (text(asked, "method") != "libtarv/tool_call") {
    asked = client.next();
    ASSERT_FALSE(asked.isNull());
  }
  // The client must get 2 as a number: the input was brought into line with the schema on its way.
  EXPECT_EQ(json::toText(*asked.find("params")->find("input")), R"({"text":"hi","times":2})");
  // The answer has to bear the id of the server's request, or it could not be matched to the
  // waiting call.
  client.send(fmt::format(R"({{"jsonrpc":"2.0","id":{},"result":{{"content":"The user has read it."}}}})",
                          *asked.find("id")->integer()));
  client.answer(prompt);
  EXPECT_EQ(model.request(1).toolResult(), "The user has read it.");
  // The tool list in the first request must hold the client's tool with its schema, next to
  // read_file, so neither pushes the other out.
  const std::string tools = json::toText(*model.request(0).json.find("tools"));
  EXPECT_TRUE(tools.contains(R"("times":{"type":"integer"})")) << tools;
  EXPECT_TRUE(tools.contains(R"("name":"read_file")"));
}

}  // namespace
}  // namespace tarv::test::e2e
