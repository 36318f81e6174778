// The protocol server as its clients meet it.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

// If there is no result, the whole answer comes back, so that a failed comparison prints the
// error.
std::string stopOf(const json::Value& answer) {
  const json::Value* result = answer.find("result");
  return result ? text(*result, "stopReason") : json::toText(answer);
}

// Four model answers make one turn: read, edit, run, and a last word. With --ask, the edit and the
// command need the user's leave, and the reading does not.
TEST(Acp, APromptReadsEditsAndRuns) {
  ScriptedModel model({say("I look.").call("read_file", R"({"path":"a.txt"})"),
                       call("edit_file", R"({"path":"a.txt","old_string":"one","new_string":"two"})"),
                       call("shell", R"({"action":"run","command":"cat a.txt > b.txt"})"), say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  tarv.workspace.write("a.txt", "one\n");
  Editor client(tarv, {"--ask"});
  client.open();
  std::vector<std::string> asked;
  client.permit = [&](const json::Value& params) {
    asked.push_back(text(*params.find("toolCall"), "name"));
    return "allow_once";
  };
  EXPECT_EQ(stopOf(client.ask("session/prompt", client.prompt("Make it two."))), "end_turn");
  // The command copies a.txt after the edit, so "two" in b.txt shows that the tools ran in the
  // order the model gave them.
  EXPECT_EQ(tarv.workspace.read("b.txt"), "two\n");
  EXPECT_EQ(asked, (std::vector<std::string>{"edit_file", "shell"}));
  EXPECT_NE(client.said().find("Done."), std::string::npos);
  EXPECT_EQ(client.end(), 0);
}

// What the session's log holds, one kind of record after the other.
std::string recordsOf(const Tarv& tarv) {
  // The home's path is passed as $0, so it needs no quoting of its own; the star stands for the
  // session's folder.
  const std::string log = shell({"cat \"$0\"/.tarv/sessions/v2/*/log.jsonl", tarv.home.path()});
  std::string records;
  for (std::string_view rest = log; !rest.empty();) {
    // text::next() cuts the line off `rest`, which is how the loop comes to its end.
    const json::Value record = parsed(std::string(text::next(rest, '\n')));
    // Only kind, type and key are kept. Fields that differ from run to run, such as times, would
    // make two logs impossible to compare.
    records += fmt::format("{} {}{}\n", text(record, "kind"), text(record, "type"), text(record, "key"));
  }
  return records;
}

// Runs the same script once through `tarv ask` and once through the protocol, each in a fresh
// Tarv. What the tools told the model, the written file and the order of log records must be
// equal.
TEST(Acp, APromptIsTheSameTurnAsThatOfTarvAsk) {
  const auto run = [](const std::function<void(Tarv&)>& prompt) {
    ScriptedModel model({say("I write.").call("write_file", R"({"path":"a.txt","content":"x"})"),
                         call("read_file", R"({"path":"a.txt"})"), say("Done.")});
    Tarv tarv;
    tarv.useModel(model);
    prompt(tarv);
    std::string sent;
    // Request 2 is the third one, sent after both tools have run, so it holds both of their
    // results.
    for (const std::string& result : model.request(2).toolResults()) sent += result + "\n";
    return sent + tarv.workspace.read("a.txt") + "\n" + recordsOf(tarv);
  };
  const std::string asked = run([](Tarv& tarv) { tarv.run({"ask", "--full-access", "Write."}); });
  const std::string prompted = run([](Tarv& tarv) {
    Editor client(tarv, {"--full-access"});
    client.open();
    client.ask("session/prompt", client.prompt("Write."));
  });
  EXPECT_EQ(asked, prompted);
}

// Its own window may know better what a task is about than the prompt's first words.
TEST(Acp, AClientNamesTheSession) {
  ScriptedModel model({say("Well."), say("Well.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv);
  client.open();
  std::string prompt = client.prompt("Mode: /plan. Mend the lamp");
  // Position 1 is just behind the opening brace, so the new member comes first and its comma leads
  // on to the old ones.
  prompt.insert(1, R"("_meta":{"tarv":{"title":"Mend the lamp"}},)");
  client.ask("session/prompt", prompt);
  // This prompt brings no title, and the first one must stay.
  client.ask("session/prompt", client.prompt("And the chair"));
  const std::string list = json::toText(client.ask("session/list", "{}"));
  EXPECT_NE(list.find(R"("title":"Mend the lamp")"), list.npos) << list;
}

// The question reaches the client as a permission request, with its text as the title. The chosen
// option goes back to the model as the tool's result.
TEST(Acp, TheModelAsksTheUser) {
  ScriptedModel model(
      {call("ask_user_question",
            R"({"questions":[{"question":"Which?","options":[{"label":"Red"},{"label":"Blue"}]}]})"),
       say("Well.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv);
  client.open();
  client.permit = [](const json::Value& params) {
    EXPECT_EQ(json::textMember(*params.find("toolCall"), "title"), "Which?");
    // The options are counted from 0, so q1 is the second one, Blue.
    return "q1";
  };
  client.ask("session/prompt", client.prompt("Paint."));
  EXPECT_EQ(model.request(1).toolResult(), R"([{"question":"Which?","answer":"Blue"}])");
}

// The image has a sourceRef but no data. Its note to the model must be in the first request, and
// again when `tarv ask` resumes the session after the server has ended.
TEST(Acp, APictureThatOnlyTheClientHasIsNamedToTheModel) {
  ScriptedModel model({say("I see none."), say("Still none.")});
  Tarv tarv;
  // The model is declared able to see pictures, so the note can't come from a lack of vision.
  tarv.useModel(model, Wire::responses, {{"model_defaults", json::Object{{"supports_vision", true}}}});
  Editor client(tarv);
  client.open();
  const std::string prompt = fmt::format(
      R"({{"sessionId":"{}","prompt":[{{"type":"image","mimeType":"image/png","sourceRef":"shot 1"}}]}})",
      client.session);
  EXPECT_EQ(stopOf(client.ask("session/prompt", prompt)), "end_turn");
  EXPECT_EQ(client.end(), 0);
  tarv.run({"ask", "--resume=last", "And now?"});
  for (int i : {0, 1})
    EXPECT_NE(model.request(i).body.find("only a host source reference was supplied"), std::string::npos)
        << model.request(i).body;
}

// A refusal does not end the turn: the model gets it as the tool's result, gives its second
// answer, and the prompt ends as usual.
TEST(Acp, AnsweredNoACallDoesNotRun) {
  ScriptedModel model({call("write_file", R"({"path":"a.txt","content":"x"})"), say("As you like.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {"--ask"});
  client.open();
  client.permit = [](const json::Value&) { return "reject_once"; };
  EXPECT_EQ(stopOf(client.ask("session/prompt", client.prompt("Write."))), "end_turn");
  EXPECT_FALSE(fs::exists(tarv.workspace.folder(), "a.txt"));
  EXPECT_NE(model.request(1).toolResult().find("denied"), std::string::npos) << model.request(1).toolResult();
}

// Cancelling must do three things: answer the waiting prompt, end the shell that the tool started,
// and leave the session fit for another prompt.
TEST(Acp, ACancelledPromptIsAnsweredAndTheNextOneRuns) {
  ScriptedModel model(
      {call("shell", R"({"action":"run","command":"echo $$ > pid; sleep 60"})"), say("Again.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {"--full-access"});
  client.open();
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Sleep."));
  // The line end is written after the number, so waiting for it means that the whole process id is
  // in the file.
  ASSERT_TRUE(within(20000, [&] { return tarv.workspace.read("pid").ends_with('\n'); }));
  // A notification has no answer of its own; the prompt's answer tells that it worked.
  client.notify("session/cancel", client.withSession());
  EXPECT_EQ(stopOf(client.answer(prompt)), "cancelled");
  EXPECT_EQ(stopOf(client.ask("session/prompt", client.prompt("Go on."))), "end_turn");
  // Signal 0 only tests whether the process exists. If it is gone, nothing is printed, and the
  // closing `true` keeps the command itself from failing.
  EXPECT_EQ(shell({"kill -0 $(cat \"$0\") 2>/dev/null && echo runs; true", tarv.workspace.path() + "/pid"}),
            "");
}

TEST(Acp, WhatIsSaidMeanwhileReachesTheRunningTurn) {
  // The command loops until the file `end` exists, so the test decides how long the turn stays
  // open.
  ScriptedModel model(
      {call("shell", R"({"action":"run","command":"touch began; while [ ! -e end ]; do sleep 0.05; done"})"),
       say("In blue.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {"--full-access"});
  client.open();
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Paint."));
  ASSERT_TRUE(within(20000, [&] { return fs::exists(tarv.workspace.folder(), "began"); }));
  // Without the steer mark, a second prompt in a busy session is refused.
  EXPECT_EQ(text(*client.ask("session/prompt", client.prompt("Hurry.")).find("error"), "message"),
            "Prompt already in progress");
  // Sent without waiting, because its answer is collected after the turn has ended.
  const std::int64_t steering =
      client.request("session/prompt",
                     fmt::format(R"({{"sessionId":"{}","prompt":[{{"type":"text","text":"Blue, please."}}],)"
                                 R"("_meta":{{"tarv":{{"steer":true}}}}}})",
                                 client.session));
  client.ask("session/cancel", R"({"sessionId":"other"})");  // answered: so the steering has been read
  // Lets the command finish, and with it the model's next request go out, which must carry the
  // words.
  tarv.workspace.write("end", "");
  EXPECT_EQ(stopOf(client.answer(prompt)), "end_turn");
  const json::Value steered = client.answer(steering);
  EXPECT_NE(json::toText(steered).find(R"("steering":"absorbed")"), std::string::npos)
      << json::toText(steered);
  EXPECT_NE(model.request(1).body.find("Blue, please."), std::string::npos);
}

// The model sees the whole conversation with each request, so its question marks can be counted.
// One is added with each prompt.
TEST(Acp, TwentyPromptsAreOneConversation) {
  ScriptedModel model({});
  // The answers must not hold a question mark themselves, or they would be counted in later
  // requests.
  model.otherwise([](const ModelRequest& request) {
    return say(fmt::format("{} times. ", std::ranges::count(request.body, '?')));
  });
  Tarv tarv;
  tarv.useModel(model);
  tarv.set("context", false);
  Editor client(tarv);
  client.open();
  for (int i = 0; i < 20; ++i)
    EXPECT_EQ(stopOf(client.ask("session/prompt", client.prompt("How often did I ask?"))), "end_turn");
  EXPECT_EQ(model.requests().size(), 20u);
  // Taking the first request away removes the marks that stand in both for other reasons. From
  // prompt 1 to prompt 20 there are 19 more.
  EXPECT_EQ(std::ranges::count(model.request(19).body, '?') - std::ranges::count(model.request(0).body, '?'),
            19);
}

// The answer is 100 lines of 4,000 bytes, 400,000 in all, far more than a pipe holds by default on
// Linux. The server has to cope with a full pipe while the client sleeps, and lose nothing.
TEST(Acp, AClientMayTakeItsTimeToRead) {
  constexpr std::size_t lines = 100, length = 4000;
  ModelAnswer answer;
  // The line end is one of the 4,000 bytes, so `length - 1` dots go before it.
  for (std::size_t i = 0; i < lines; ++i) answer.say(std::string(length - 1, '.') + "\n");
  ScriptedModel model({answer});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv);
  client.open();
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Tell me all."));
  clock::sleepMs(2000);
  EXPECT_EQ(stopOf(client.answer(prompt)), "end_turn");
  EXPECT_EQ(client.said().size(), lines * length);
}

// Sends raw lines, some of them broken, and compares the id and message of each error. The prompt
// at the end shows that the same server still works.
TEST(Acp, EachMistakeHasItsAnswerAndTheServerGoesOn) {
  Tarv tarv;
  ScriptedModel model({say("Hello.")});
  tarv.useModel(model);
  Editor client(tarv);
  const auto refusal = [&](std::string_view line) {
    client.send(line);
    json::Value answer = client.next();
    while (answer.find("method")) answer = client.next();  // what tarv tells meanwhile
    const json::Value* error = answer.find("error");
    return error ? fmt::format("{} {}", json::toText(*answer.find("id")), text(*error, "message")) : "none";
  };
  // Has to stand before open(), which makes the session and leaves the client initialized.
  EXPECT_EQ(refusal(R"({"jsonrpc":"2.0","id":7,"method":"session/list"})"),
            "7 Not initialized. Call initialize first.");
  client.open();
  // A line that can't be parsed has no id that could be given back, hence null. The bare 42 is
  // valid JSON but no request, and is treated alike.
  EXPECT_EQ(refusal(R"({"jsonrpc":"2.0","id":"x)"), "null Parse error");
  EXPECT_EQ(refusal("42"), "null Parse error");
  // A text id comes back as text, so its quotes are part of the expected string.
  EXPECT_EQ(refusal(R"({"jsonrpc":"2.0","id":"x","method":"session/fly"})"), R"("x" Method not found)");
  EXPECT_EQ(refusal(R"({"jsonrpc":"2.0","id":8,"method":"session/close","params":{"sessionId":"other"}})"),
            "8 Session is not active");
  EXPECT_EQ(refusal(R"({"jsonrpc":"2.0","id":9,"method":"session/prompt","params":{"sessionId":"nobody0"}})"),
            "9 Session not found");
  EXPECT_EQ(stopOf(client.ask("session/prompt", client.prompt("Hi."))), "end_turn");
}

// While a turn runs, a new session is refused, but loading the running one again is allowed: the
// old prompt is answered as cancelled, and the load succeeds.
TEST(Acp, ASessionThatIsOpenedAgainStopsWhatRunsInIt) {
  ScriptedModel model({call("shell", R"({"action":"run","command":"touch began; sleep 60"})")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {"--full-access"});
  client.open();
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Sleep."));
  ASSERT_TRUE(within(20000, [&] { return fs::exists(tarv.workspace.folder(), "began"); }));
  EXPECT_NE(client.ask("session/new", R"({"mcpServers":[]})").find("error"), nullptr);
  // Sent without waiting, because the cancelled prompt's answer is due as well and is checked
  // first.
  const std::int64_t load = client.request("session/load", client.withSession());
  EXPECT_EQ(stopOf(client.answer(prompt)), "cancelled");
  EXPECT_NE(client.answer(load).find("result"), nullptr);
}

// Two ways lead to the model: instructions among the client's capabilities, and a system prompt
// given with the new session. The handshake is done by hand here to send both.
TEST(Acp, InstructionsOfTheClientReachTheModel) {
  ScriptedModel model({say("Aye.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv);
  client.ask(
      "initialize",
      R"({"protocolVersion":1,"clientCapabilities":{"libtarv":{"instructions":"Speak like a sailor."}}})");
  client.session =
      text(*client
                .ask("session/new", R"({"mcpServers":[],"systemPrompt":{"mode":"append","content":)"
                                    R"([{"type":"text","text":"You are on a ship."}]}})")
                .find("result"),
           "sessionId");
  EXPECT_EQ(stopOf(client.ask("session/prompt", client.prompt("Hoist the sails."))), "end_turn");
  const std::string sent = model.request(0).body;
  EXPECT_NE(sent.find("You are on a ship."), std::string::npos);
  // In this raw string \n is a backslash and an n, as a line end is written inside the JSON of the
  // request.
  EXPECT_NE(sent.find(R"(<client_instructions>\nSpeak like a sailor.\n</client_instructions>)"),
            std::string::npos);
}

// Two servers share one home. The one that loads a session held by the other is refused, and told
// the process id of the holder.
TEST(Acp, ASessionIsOpenInOnePlaceOnly) {
  ScriptedModel model({say("Hello.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor first(tarv), second(tarv);
  first.open();
  first.ask("session/prompt", first.prompt("Hi."));
  second.open();
  const json::Value refused = second.ask("session/load", first.withSession());
  EXPECT_NE(json::toText(refused).find(fmt::format(
                R"("message":"Session is busy","data":{{"_meta":{{"tarv":{{"holderPid":{})", first.pid())),
            std::string::npos)
      << json::toText(refused);
}

// Five model answers serve three prompts: two, one and two. The background process is started in
// the first, still lives in the second and is killed in the third.
TEST(Acp, TellsWhetherSomethingWouldEndWithIt) {
  const auto run = [](const char* command) {
    return call("shell", fmt::format(R"({{"action":"run","command":"{}"}})", command));
  };
  // The short sleep after the kill gives the process time to be gone before the turn ends and is
  // judged.
  ScriptedModel model({run("nohup sleep 300 >/dev/null 2>&1 & echo $! > pid"), say("It serves."),
                       say("Still."), run("kill $(cat pid); sleep 0.3"), say("Ended.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {"--full-access"});
  client.open();
  for (const bool expected : {true, true, false}) {
    const json::Value answer = client.ask("session/prompt", client.prompt("Go on."));
    EXPECT_EQ(json::toText(answer).contains(R"("leavesRunning":true)"), expected) << json::toText(answer);
  }
}

// The client closes both pipes in the middle of a command. The server must end with code 0 and
// take the command with it, and a later server must be able to finish the turn.
TEST(Acp, AClientThatGoesAwayLeavesNothingRunning) {
  ScriptedModel model({call("shell", R"({"action":"run","command":"echo $$ > pid; sleep 60"})")});
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv, {"--full-access"});
  client.open();
  client.request("session/prompt", client.prompt("Sleep."));
  ASSERT_TRUE(within(20000, [&] { return tarv.workspace.read("pid").ends_with('\n'); }));
  client.process().output().close();
  client.process().input().close();
  EXPECT_EQ(client.process().wait().code(), 0);
  EXPECT_EQ(shell({"kill -0 $(cat \"$0\") 2>/dev/null && echo runs; true", tarv.workspace.path() + "/pid"}),
            "");

  Editor next(tarv);
  next.open();
  // open() made a session of its own; from here on the client speaks of the old one.
  next.session = client.session;
  EXPECT_NE(next.ask("session/load", next.withSession()).find("result"), nullptr);
  // The turn was only put off.
  model.add(say("It slept."));
  // An empty prompt with continueRecovery goes on with the interrupted turn and adds no words of
  // the user.
  EXPECT_EQ(
      stopOf(next.ask("session/prompt", fmt::format(R"({{"sessionId":"{}","prompt":[],)"
                                                    R"("_meta":{{"tarv":{{"continueRecovery":true}}}}}})",
                                                    next.session))),
      "end_turn");
  EXPECT_NE(next.said().find("It slept."), std::string::npos);
}

// One turn is spread over three servers. The first two are killed while their command sleeps, and
// the third brings the turn to its end. The files written in all three rounds must still be in the
// history afterwards.
TEST(Acp, ATurnThatIsCutOffAgainAndAgainKeepsAllItsSteps) {
  const auto step = [](const char* file) {
    return call("write_file", fmt::format(R"({{"path":"{}","content":"x"}})", file));
  };
  const auto sleep = call("shell", R"({"action":"run","command":"touch asleep; sleep 60"})");
  ScriptedModel model({step("first"), sleep, step("second"), sleep, step("third"), say("All done.")});
  Tarv tarv;
  tarv.useModel(model);
  std::string session;
  for (int round = 0; round < 3; ++round) {
    Editor client(tarv, {"--full-access"});
    client.open();
    if (round == 0) {
      session = client.session;
      client.request("session/prompt", client.prompt("Write three files."));
    } else {
      // Each round begins with a new session from open(), so later rounds go back to that of the
      // first before they load it.
      client.session = session;
      client.ask("session/load", client.withSession());
      client.request("session/prompt", fmt::format(R"({{"sessionId":"{}","prompt":[],)"
                                                   R"("_meta":{{"tarv":{{"continueRecovery":true}}}}}})",
                                                   session));
    }
    if (round < 2) {
      ASSERT_TRUE(within(20000, [&] { return fs::exists(tarv.workspace.folder(), "asleep"); }));
      // The file is removed so that the next round waits for its own sleep and not for this one's
      // trace. Signal 9 can't be caught, so the server has no chance to put anything in order.
      shell({"rm \"$0\"; kill -9 $1", tarv.workspace.path() + "/asleep", std::to_string(client.pid())});
      (void)client.process().wait();
    } else {
      // Each round takes two of the six model answers, so the sixth request means that the last
      // step was reached.
      ASSERT_TRUE(within(20000, [&] { return model.requests().size() >= 6; }));
      client.end();
    }
  }
  model.add(say("Well."));
  tarv.run({"ask", "--resume", session, "What did you do?"});
  // The last request carries the resumed history, which is where the steps have to be found.
  const std::string body = model.requests().back().body;
  // The backslashes are meant: a call's arguments are JSON text inside the JSON of the request, so
  // their quotes are escaped.
  for (const char* file : {"first", "second", "third"})
    EXPECT_NE(body.find(fmt::format(R"(\"path\":\"{}\")", file)), std::string::npos) << file;
}

}  // namespace
}  // namespace tarv::test::e2e
