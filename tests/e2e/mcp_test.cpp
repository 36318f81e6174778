// Tools of MCP servers, from the configuration to the model, through the whole program.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

// The scripted server stands beside tarv.
std::string serverProgram() {
  // Everything after the last slash is replaced, so the path must hold one: /out/tarv gives
  // /out/scripted-mcp-server.
  const std::string tarv = Tarv::program();
  return tarv.substr(0, tarv.rfind('/')) + "/scripted-mcp-server";
}

// Replaces the whole configuration in the home folder. The manner is the server's one argument;
// "solely" also sets its process apart from servers that other tests have started with "older",
// which serverRuns() relies on.
void configure(Tarv& tarv, std::string_view manner = "older") {
  tarv.home.write(".tarv/mcp.json",
                  fmt::format(R"({{"mcpServers":{{"things":{{"command":"{}","args":["{}"]}}}}}})",
                              serverProgram(), manner));
}

bool serverRuns() {
  // pgrep -f compares whole command lines. The shell's own line has the program's path but not
  // followed by "solely", so it doesn't match itself. pgrep fails when it finds nothing, hence the
  // || true; empty output then means that no such server runs.
  return !shell({"pgrep -f \"$0 solely\" || true", serverProgram()}).empty();
}

ModelAnswer toolbox(std::string arguments) {
  return call("toolbox", std::move(arguments));
}

TEST(Mcp, TheModelFindsAndRunsAServersTools) {
  // Six calls and a closing answer make seven requests. The last one, number 6, carries the six
  // results in the order of the calls.
  ScriptedModel model({toolbox(R"({"open":"things"})"), toolbox(R"({"search":"shows echo"})"),
                       toolbox(R"({"open":"mcp_things_echo"})"),
                       toolbox(R"({"run":"mcp_things_echo","arguments":{"text":"hello"}})"),
                       toolbox(R"({"run":"mcp_things_picture"})"), toolbox(R"({"run":"mcp_things_nothing"})"),
                       say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  configure(tarv);
  const Ended ended = tarv.run({"ask", "--full-access", "say hello"});
  EXPECT_EQ(ended.status, 0) << ended.errors;
  ASSERT_EQ(model.requests().size(), 7u);
  // A request names the server but none of its tools; the model learns of them through toolbox.
  // The line break is looked for as a backslash and an n because the body is JSON.
  EXPECT_THAT(model.request(0).body,
              AllOf(HasSubstr("MCP servers\\n- things"), Not(HasSubstr("mcp_things"))));
  const std::vector<std::string> results = model.request(6).toolResults();
  ASSERT_EQ(results.size(), 6u);
  EXPECT_THAT(results[0], AllOf(HasSubstr("Tools of MCP server things"), HasSubstr("mcp_things_grow")));
  EXPECT_THAT(results[1], HasSubstr(R"("name":"mcp_things_echo")"));
  EXPECT_THAT(results[2], AllOf(HasSubstr("Be kind."), HasSubstr("Run it with toolbox run")));
  EXPECT_THAT(results[3], HasSubstr("hello"));
  // The picture comes to the model as words, and in the next line a tool that doesn't exist gives
  // a result the model can read instead of ending the turn.
  EXPECT_THAT(results[4], HasSubstr("a dot"));
  EXPECT_THAT(results[5], HasSubstr("No tool named mcp_things_nothing"));
}

TEST(Mcp, NoServerRunsThatNobodyNeeds) {
  ScriptedModel model({say("Hello.")});
  Tarv tarv;
  tarv.useModel(model);
  // One that would leave a trace.
  tarv.home.write(".tarv/mcp.json", R"({"mcpServers":{"trace":{"command":"touch","args":["started"]}}})");
  EXPECT_EQ(tarv.run({"ask", "--full-access", "how are you doing today"}).status, 0);
  // Both folders are searched, so the trace is found whichever of them the server would have been
  // started in.
  EXPECT_EQ(shell({"find \"$0\" \"$1\" -name started", tarv.home.path(), tarv.workspace.path()}), "");
}

// Also when tarv itself has no time to end them.
TEST(Mcp, NothingIsLeftRunning) {
  ScriptedModel model({toolbox(R"({"run":"mcp_things_sleep"})")});
  Tarv tarv;
  tarv.useModel(model);
  configure(tarv, "solely");
  process::Child run = tarv.start({"ask", "--full-access", "rest a little"});
  // Waits for the server to appear first. Otherwise the last check would also pass if it had never
  // been started.
  EXPECT_TRUE(within(20000, serverRuns));
  // This signal can't be caught, so tarv does nothing more for its server, which still has to be
  // gone within 10 seconds.
  shell({"kill -9 \"$0\"", std::to_string(run.pid())});
  EXPECT_TRUE(within(10000, [] { return !serverRuns(); }));
}

TEST(Mcp, AServerThatDiesIsNamedAndTheTurnGoesOn) {
  ScriptedModel model(
      {toolbox(R"({"run":"mcp_things_die"})"), toolbox(R"({"run":"mcp_things_echo"})"), say("So it is.")});
  Tarv tarv;
  tarv.useModel(model);
  configure(tarv);
  const Ended ended = tarv.run({"ask", "--full-access", "break it"});
  EXPECT_EQ(ended.output, "So it is.\n");
  // The dead server makes a result that names it and the reason. The next request shows that the
  // model could go on and make another call.
  EXPECT_THAT(model.request(1).toolResult(),
              HasSubstr("MCP server 'things' ended the call: its process exited"));
  EXPECT_THAT(model.request(2).toolResult(), HasSubstr("mcp_things_echo"));
}

TEST(Mcp, AServersQuestionReachesThePersonAtTheTerminal) {
  ScriptedModel model({toolbox(R"({"run":"mcp_things_ask"})"), say("I see.")});
  Tarv tarv;
  tarv.useModel(model);
  configure(tarv);
  // Typing 2 skips the optional name, and 3 at the closing choice declines the whole question. The
  // server is told so, and its answer comes back as the tool's result.
  const std::string screen =
      tarv.runAtTerminal("ask --full-access who", "Choose a number", "2\n", {}, {"Choose Submit", "3\n"});
  EXPECT_THAT(screen, AllOf(HasSubstr("MCP server things: choose how to fill name (optional)."),
                            HasSubstr("Reason: Which name?"), HasSubstr("  2. Skip")));
  EXPECT_THAT(model.request(1).toolResult(), HasSubstr("decline"));
}

// The client brings a server, answers its question, and is told whose tool runs.
TEST(Mcp, AnEditorBringsServersAndAnswersTheirQuestions) {
  // The model calls the tool by its own name, without toolbox. That works because alwaysLoaded
  // below puts it into every request, as the check of request 0 shows.
  ScriptedModel model({call("mcp_mine_ask", "{}"), say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {"--full-access"});
  // The client says that it can show forms, so the server's question is sent to it as
  // elicitation/create.
  client.capabilities = R"({"elicitation":{"form":{}}})";
  client.mcpServers = fmt::format(
      R"([{{"name":"mine","command":"{}","args":["older"],"env":[],"_meta":{{"tarv":{{"alwaysLoaded":true}}}}}}])",
      serverProgram());
  // Asks for events that include content; the checks below look for the form's schema and the
  // answer Ada in them.
  client.wishes = R"(,"hooks":{"captureContent":true})";
  client.open();
  // Sent without waiting for the answer, because the server's question arrives while the prompt is
  // still open and the loop has to answer it.
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Ask me my name."));
  std::string question, events;
  int questions = 0;
  for (;;) {
    const json::Value message = client.next();
    // Ends the test if no message comes, as the loop is otherwise left only by the answer to the
    // prompt.
    ASSERT_FALSE(message.isNull());
    const json::Value* id = message.find("id");
    if (text(message, "method") == "elicitation/create") {
      question = text(*message.find("params"), "message");
      // An answer that doesn't fit the form is asked for again.
      const std::string name = ++questions == 1 ? "5" : "\"Ada\"";
      // The answer must carry the id of the question, copied as it came, for tarv to match the
      // two.
      client.send(
          fmt::format(R"({{"jsonrpc":"2.0","id":{},"result":{{"action":"accept","content":{{"name":{}}}}}}})",
                      json::toText(*id), name));
    } else if (!message.find("method") && id && id->integer() == prompt) {
      break;
    } else if (text(message, "method") == "libtarv/hook") {
      const json::Value& event = *message.find("params");
      events += text(event, "type") + json::toText(*event.find("data")) + '\n';
    }
  }
  EXPECT_THAT(question, HasSubstr("Which name?"));
  // The number 5 doesn't fit the form and brings the question back; "Ada" settles it.
  EXPECT_EQ(questions, 2);
  EXPECT_THAT(model.request(0).body, HasSubstr("mcp_mine_ask"));
  EXPECT_THAT(model.request(1).toolResult(), HasSubstr("Ada"));
  // A client that watches hears of the server's part, too.
  EXPECT_THAT(events, AllOf(HasSubstr(R"("server":"mine","tool":"ask","transport":"stdio")"),
                            ContainsRegex(R"(mcp.request.*"requestIdKind":"jsonrpc")"),
                            ContainsRegex(R"(wait.start.*"kind":"mcp_form".*"schemaJson":"\{.*name)"),
                            ContainsRegex(R"(wait.end.*"outcome":"accepted".*Ada)"),
                            ContainsRegex(R"(mcp.end.*"status":"success")")));
  EXPECT_EQ(client.end(), 0);
}

TEST(Mcp, WhatIsTooMuchForEveryRequestStaysInTheToolbox) {
  ScriptedModel model({toolbox(R"({"run":"mcp_mine_echo","arguments":{"text":"hello"}})"), say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  // With 20 bytes for schemas, the tools of the client's server don't get into the requests. They
  // must still run through toolbox, and the client must be told that they were left out.
  tarv.set("context_limits", json::Object{{"mcp_selected_schema_bytes", 20}});
  Editor client(tarv, {"--full-access"});
  client.mcpServers =
      fmt::format(R"([{{"name":"mine","command":"{}","args":["older"],"env":[]}}])", serverProgram());
  client.open();
  client.ask("session/prompt", client.prompt("Say hello."));
  EXPECT_THAT(model.request(0).body, Not(HasSubstr("mcp_mine_")));
  EXPECT_THAT(model.request(1).toolResult(), HasSubstr("hello"));
  EXPECT_THAT(client.said(), HasSubstr("MCP tools that load at start didn't fit"));
}

TEST(Mcp, AnOpenSessionTakesOverAChangedConfiguration) {
  // The second prompt takes two answers, the call and "One.". Request 0 therefore belongs to the
  // first prompt, 1 and 2 to the second and 3 to the third.
  ScriptedModel model({say("None."), toolbox(R"({"run":"mcp_things_echo","arguments":{"text":"hello"}})"),
                       say("One."), say("None again.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {"--full-access"});
  client.open();
  client.ask("session/prompt", client.prompt("Which servers are there?"));
  // Written between two prompts of the open session, which takes it over with the next prompt. The
  // manner "solely" lets serverRuns() find this server.
  configure(tarv, "solely");
  client.ask("session/prompt", client.prompt("And now?"));
  EXPECT_TRUE(serverRuns());
  // An empty configuration must also end the server that is already running. It may take a moment,
  // so the check waits.
  tarv.home.write(".tarv/mcp.json", "{}");
  client.ask("session/prompt", client.prompt("And now?"));
  EXPECT_TRUE(within(10000, [] { return !serverRuns(); }));
  // While no server is configured, the request doesn't mention toolbox at all.
  EXPECT_THAT(model.request(0).body, Not(HasSubstr("toolbox")));
  EXPECT_THAT(model.request(1).body, HasSubstr("MCP servers\\n- things"));
  EXPECT_THAT(model.request(2).toolResult(), HasSubstr("hello"));
  EXPECT_EQ(client.end(), 0);
}

TEST(Mcp, ACommandOfTheAgentUsesTheSessionsTools) {
  const std::string call = Tarv::program() + " mcp call ";
  // The command is placed inside a JSON string further down, so its double quotes carry
  // backslashes, which are gone again when the shell gets it.
  const std::string command = call + "search echo; " + call + R"(mcp_things_echo '{\"text\":\"hello\"}'; )" +
                              call + "help mcp_things_echo; " + call + "read_file";
  // The local string named call hides the function, so the function is reached through its
  // namespace.
  ScriptedModel model(
      {test::call("shell", fmt::format(R"({{"action":"run","command":"{}"}})", command)), say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  configure(tarv);
  EXPECT_EQ(tarv.run({"ask", "--full-access", "script it"}).status, 0);
  // One expected text for each of the four commands, in their order. A built-in tool such as
  // read_file isn't run this way but gets an explanation.
  EXPECT_THAT(model.request(1).toolResult(),
              AllOf(HasSubstr("mcp_things_echo\\t"), HasSubstr("hello"), HasSubstr("count?: integer"),
                    HasSubstr("read_file is a built-in tool")));
}

// An editor shows no question between prompts: it comes with the next one.
TEST(Mcp, ACommandThatGoesOnAsksDuringTheNextPrompt) {
  // The command goes into JSON as it is, so its double quotes must come with backslashes. The
  // yield time says how long the tool waits for the command before the turn goes on without it.
  const auto shell = [](std::string_view command, int yield) {
    return test::call("shell",
                      fmt::format(R"({{"action":"run","command":"{}","yield_time_ms":{}}})", command, yield));
  };
  // The file asks appears just before the tool is called, which tells the test how far the command
  // has come.
  const std::string call =
      "touch asks; " + Tarv::program() + R"( mcp call mcp_things_echo '{\"text\":\"hi\"}')";
  // After 500 ms the first command is left running, still waiting for go. Its output goes to part
  // and is moved to told when complete, so neither the second command nor the test can read half
  // of it. The second command keeps the next prompt open while the first one's question is
  // answered.
  ScriptedModel model({shell("until [ -e go ]; do sleep 0.1; done; " + call + " > part; mv part told", 500),
                       say("It runs."), shell("until [ -e told ]; do sleep 0.1; done; cat told", 20000),
                       say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  configure(tarv);
  // With --ask the tool call needs a permission; with --full-access there would be no question to
  // hold back.
  Editor client(tarv, {"--ask"});
  client.open();
  client.ask("session/prompt", client.prompt("Begin."));
  // Written after the first prompt has ended, so that the tool is called while no prompt is open.
  tarv.workspace.write("go", "");
  // The pause of a second after this gives the call time to raise its question before the next
  // prompt begins.
  EXPECT_TRUE(within(20000, [&] { return fs::exists(tarv.workspace.folder(), "asks"); }));
  (void)CancelToken().waitFor(1000);
  client.ask("session/prompt", client.prompt("And now?"));
  EXPECT_TRUE(within(20000, [&] { return fs::exists(tarv.workspace.folder(), "told"); }));
  EXPECT_THAT(tarv.workspace.read("told"), HasSubstr("hi"));
  // The call came from a command and not from the model, yet the editor must see it as a tool call
  // with an id of its own that is completed.
  const auto ended = [](const json::Value& update) {
    return text(update, "toolCallId") == "mcp-call-1" && text(update, "status") == "completed";
  };
  EXPECT_TRUE(std::ranges::any_of(client.updates, ended));
  EXPECT_EQ(client.end(), 0);
}

TEST(Mcp, StatusListsTheServers) {
  Tarv tarv;
  configure(tarv);
  // A server from the home folder belongs to the profile and needs no approval, hence
  // admission=not_applicable.
  EXPECT_THAT(
      tarv.run({"status"}).output,
      AllOf(HasSubstr("mcp_servers=1 mcp_configuration_issues=0\n"),
            HasSubstr(
                "mcp_server=things source=profile scope=profile admission=not_applicable transport=stdio ")));
  const json::Value status = parsed(tarv.run({"status", "--json"}).output);
  // Ends the test if the member is missing, as the next line follows the pointer.
  ASSERT_NE(status.find("mcp"), nullptr);
  EXPECT_EQ(status.find("mcp")->find("servers")->array()->size(), 1u);
}

}  // namespace
}  // namespace tarv::test::e2e
