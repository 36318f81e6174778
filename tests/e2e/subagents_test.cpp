// An agent hands out work, goes on, and hears the results.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// A subagent knows its own name.
std::string agentOf(const ModelRequest& request) {
  // The body is raw JSON, so the quotes around the name are escaped. The name ends at the next
  // backslash: from "You are the subagent \"w3\"" this cuts out w3. The lead's requests lack the
  // phrase and give an empty name.
  constexpr std::string_view before = "You are the subagent \\\"";
  const std::size_t at = request.body.find(before);
  if (at == std::string::npos) return "";
  const std::size_t start = at + before.size();
  return request.body.substr(start, request.body.find('\\', start) - start);
}

// Empty parts are left out, so the action wait without an agent becomes {"action":"wait"}.
std::string subagent(std::string_view action, const std::string& agent, const std::string& message = {}) {
  json::Value arguments{json::Object{{"action", action}}};
  if (!agent.empty()) arguments.set("agent", agent);
  if (!message.empty()) arguments.set("message", message);
  return json::toText(arguments);
}

// Counts matches that don't overlap, as each search starts behind the last match. The part must
// not be empty, or the search would find the same place for ever.
std::size_t count(std::string_view text, std::string_view part) {
  std::size_t found = 0;
  for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + part.size())) ++found;
  return found;
}

// Seven of them read, edit a file of their own and run a command; the eighth never gets an answer.
ModelAnswer worker(const ModelRequest& request, const std::string& name) {
  if (name == "w8") return silence();
  // The number of results in the request is the only state, so one function can serve all workers
  // in whatever order they ask. For w3: 0 results reads w3.txt, 1 edits it, 2 prints it, and from
  // 3 on it reports.
  const std::size_t done = request.toolResults().size();
  const std::string file = name + ".txt";
  if (done == 0) return call("read_file", R"({"path":")" + file + R"("})");
  if (done == 1)
    return call("edit_file", R"({"path":")" + file + R"(","old_string":"old","new_string":"new"})");
  if (done == 2) return call("shell", R"({"action":"run","command":"cat )" + file + R"("})");
  const std::string more = request.body.contains("Greet me") ? " Hello!" : "";
  // The report says "it." only if the printed file contains "new w3", so an edit that merely
  // claimed success would be noticed.
  return say(name + " found " + (request.toolResult().contains("new " + name) ? "it." : "nothing.") + more);
}

ModelAnswer lead(const ModelRequest& request) {
  // The lead goes by the same count: at 0 it hands out eight tasks in one answer, at 8 it writes
  // to w1 again and stops w8, and beyond that it waits for reports.
  const std::size_t done = request.toolResults().size();
  if (done == 0) {
    ModelAnswer answer = say("I share it out.");
    for (int at = 1; at <= 8; ++at)
      answer.call("subagent", subagent("message", "w" + std::to_string(at), "Renew your file."));
    return answer;
  }
  if (done == 8)
    return call("subagent", subagent("message", "w1", "Greet me")).call("subagent", subagent("stop", "w8"));
  std::size_t found = 0;
  // Each comparison adds 0 or 1, so found reaches 7 once the reports of w1 to w7 are all in the
  // conversation.
  for (int at = 1; at <= 7; ++at) found += request.body.contains("w" + std::to_string(at) + " found it.");
  if (found < 7 || !request.body.contains("Hello!") || !request.body.contains("Its turn was cancelled"))
    return say("I wait.");
  return say("All seven have found it.");
}

// Lead and workers share one model, so the name in the request decides whose part is played.
ModelAnswer crew(const ModelRequest& request) {
  const std::string name = agentOf(request);
  return name.empty() ? lead(request) : worker(request, name);
}

void writeFiles(const Tarv& tarv) {
  for (int at = 1; at <= 8; ++at) {
    const std::string name = "w" + std::to_string(at);
    // The content begins with "old", the text that the workers' edit replaces. All eight get a
    // file, although w8 never touches its own.
    tarv.workspace.write(name + ".txt", "old " + name + "\n");
  }
}

void expectRenewed(const Tarv& tarv) {
  for (int at = 1; at <= 7; ++at) {
    const std::string name = "w" + std::to_string(at);
    EXPECT_EQ(tarv.workspace.read(name + ".txt"), "new " + name + "\n");
  }
}

TEST(Subagents, EightWorkAtOnce) {
  // No fixed list of answers would do, since the order in which eight workers ask isn't known.
  // Everything comes from the function set by otherwise.
  ScriptedModel model({});
  model.otherwise(crew);
  Tarv tarv;
  tarv.useModel(model);
  writeFiles(tarv);
  const Ended ended = tarv.run({"ask", "--full-access", "--json", "Renew all files."});
  EXPECT_EQ(ended.status, 0) << ended.errors;
  const json::Value result = parsed(ended.output);
  EXPECT_EQ(text(result, "final_output"), "All seven have found it.");
  expectRenewed(tarv);
  const json::Value* agents = result.find("subagents");
  ASSERT_TRUE(agents && agents->array());
  EXPECT_EQ(agents->array()->size(), 8u);

  // Each has a session of its own, which names its parent, and goes on where it stopped.
  const json::Value& first = agents->array()->at(text(agents->array()->at(0), "name") == "w8");
  // The agent looked at is entry 0, or entry 1 if entry 0 is w8: the comparison gives 0 or 1 as
  // the index. w8 was stopped without an answer, so it has no report to find again below.
  const std::string id = text(first, "id"), name = text(first, "name");
  const std::string log = tarv.home.read(".tarv/sessions/v2/" + id + "/log.jsonl");
  EXPECT_THAT(log, HasSubstr(R"("parent":")" + text(result, "session_id") + '"'));
  // The subagent's session exists on disk but is left out of the user's list.
  EXPECT_THAT(tarv.run({"sessions", "--json"}).output, Not(HasSubstr(id)));
  std::string again;
  model.otherwise([&](const ModelRequest& request) -> ModelAnswer {
    // Keeps what the subagent is sent in the second run, to see below whether it still knows the
    // first.
    if (agentOf(request) == name) {
      again = request.body;
      return say("Still new.");
    }
    if (request.body.contains("Still new.")) return say("Good.");
    // The resumed conversation still holds the results of the first run, so the phrase in the body
    // alone wouldn't prove that the new message was sent. The tool result is checked as well.
    if (request.body.contains("Sent to " + name + ", which works on it now. Do not") &&
        request.toolResult().contains("which works on it now"))
      return say("I ask.");
    return call("subagent", subagent("message", name, "Is it still new?"));
  });
  EXPECT_THAT(tarv.run({"ask", "--full-access", "--resume", "last", "Look again."}).output,
              HasSubstr("Good."));
  // Both its first task and its own earlier report are in the new request, so it continued its
  // session and didn't start afresh.
  EXPECT_THAT(again, AllOf(HasSubstr("Renew your file."), HasSubstr(name + " found it.")));
}

TEST(Subagents, WorkForAnEditorToo) {
  ScriptedModel model({});
  model.otherwise(crew);
  Tarv tarv;
  tarv.useModel(model);
  // An editor passes no --full-access, so the setting has to allow the edits and commands.
  tarv.set("permission_mode", "full-access");
  writeFiles(tarv);
  Editor client(tarv);
  client.open();
  const json::Value answer = client.ask("session/prompt", client.prompt("Renew all files."));
  EXPECT_EQ(text(*answer.find("result"), "stopReason"), "end_turn");
  EXPECT_THAT(client.said(), HasSubstr("All seven have found it."));
  expectRenewed(tarv);
  EXPECT_EQ(client.end(), 0);
}

// Its parent hears in words what became of it.
TEST(Subagents, FailuresAreReported) {
  ScriptedModel model({});
  model.otherwise([](const ModelRequest& request) -> ModelAnswer {
    if (agentOf(request) == "broken") return failure(400, R"({"error":{"message":"no such thing"}})");
    if (request.body.contains("Subagent failed: ")) return say("It failed.");
    if (request.toolResult().empty()) return call("subagent", subagent("message", "broken", "Try it."));
    return say("I ask.");
  });
  Tarv tarv;
  tarv.useModel(model);
  const Ended ended = tarv.run({"ask", "Try it."});
  EXPECT_THAT(ended.output, HasSubstr("It failed."));
  // The last request is the lead's. It must hold the kind of error and not just the fact that
  // something failed.
  EXPECT_THAT(model.requests().back().body, HasSubstr("provider_http_error: API request failed"));
}

TEST(Subagents, WorkThatEndedWithTarvIsReportedLater) {
  ScriptedModel model({});
  model.otherwise([](const ModelRequest& request) -> ModelAnswer {
    // The subagent leaves a file as a sign that it has begun, then gets no answer, so the run is
    // sure to be unfinished when it is killed.
    if (agentOf(request) == "slow") {
      if (request.toolResult().empty())
        return say("I begin.").call("write_file", R"({"path":"begun","content":"x"})");
      return silence();
    }
    if (request.body.contains("tarv stopped before it finished.")) return say("It was cut off.");
    if (request.toolResult().empty()) return call("subagent", subagent("message", "slow", "Take your time."));
    return say("I wait.");
  });
  Tarv tarv;
  tarv.useModel(model);
  // Started and not run, because the test must act while it is still working.
  process::Child run = tarv.start({"ask", "Begin."});
  ASSERT_TRUE(within(10'000, [&] { return tarv.workspace.read("begun") == "x"; }));
  ASSERT_TRUE(within(10'000, [&] { return agentOf(model.requests().back()) == "slow"; }));
  const std::string live = tarv.run({"sessions", "--live"}).output;
  EXPECT_THAT(live, HasSubstr("└─ slow"));
  // KILL leaves tarv no time to note the end of the subagent. Only the next run can find out that
  // its work was cut off.
  shell({"kill -9 $0", std::to_string(run.pid())});
  (void)run.wait();
  EXPECT_THAT(tarv.run({"ask", "--resume", "last", "And?"}).output, HasSubstr("It was cut off."));
  EXPECT_THAT(model.requests().back().body, HasSubstr("Files it changed before it ended: begun"));
  // Once is enough.
  const std::size_t before = count(model.requests().back().body, "tarv stopped before it finished.");
  tarv.run({"ask", "--resume", "last", "And now?"});
  // The first report stays in the resumed conversation, so the count is compared with the one
  // before and not with 0. A second report would raise it.
  EXPECT_EQ(count(model.requests().back().body, "tarv stopped before it finished."), before);
}

// What a subagent may not do is asked of its parent, who has to be allowed it himself.
TEST(Subagents, AskTheirParentForPermission) {
  const auto script = [](const ModelRequest& request) -> ModelAnswer {
    if (agentOf(request) == "doer") {
      if (request.toolResult().empty()) return call("write_file", R"({"path":"made.txt","content":"x"})");
      return say(request.toolResult().contains("wrote made.txt") ? "I did it." : "I was not allowed to.");
    }
    if (request.body.contains("I did it.")) return say("Done.");
    if (request.body.contains("I was not allowed to.")) return say("Not done.");
    const bool asked = request.body.contains("I wait for your approval to run: write_file made.txt");
    // The lead approves only if it has been asked and the body has no "'s request: " yet, which
    // keeps it from approving the same thing over and over.
    if (asked && !request.body.contains("'s request: ")) return call("subagent", subagent("approve", "doer"));
    if (request.toolResult().empty()) return call("subagent", subagent("message", "doer", "Make it."));
    return say("I wait.");
  };
  ScriptedModel model({});
  model.otherwise(script);
  Tarv tarv;
  tarv.useModel(model);
  // In this mode a write needs consent. The first run below has no client to give it, so the
  // lead's approval alone isn't enough.
  tarv.set("permission_mode", "ask");
  EXPECT_THAT(tarv.run({"ask", "Make it."}).output, HasSubstr("Not done."));  // nobody can agree
  EXPECT_EQ(tarv.workspace.read("made.txt"), "(none)");

  // The refusal has to come first: made.txt stays in the workspace once it is written, and the
  // check for "(none)" would fail after that.
  for (const std::string word : {"reject_once", "allow_once"}) {
    Editor client(tarv);
    std::vector<std::string> asked;
    // Stands in for the user: it notes which call it was asked about and picks the option of this
    // round.
    client.permit = [&](const json::Value& params) {
      asked.push_back(text(*params.find("toolCall"), "toolCallId"));
      return word;
    };
    client.open();
    client.ask("session/prompt", client.prompt("Make it."));
    const bool allowed = word == "allow_once";
    // The comparison minds capitals, so "Not done." doesn't pass for "Done.".
    EXPECT_THAT(client.said(), HasSubstr(allowed ? "Done." : "Not done."));
    EXPECT_EQ(tarv.workspace.read("made.txt"), allowed ? "x" : "(none)");
    // The user is asked once for the write, although both the subagent and the lead are involved,
    // and the id shows that the call is the subagent's.
    ASSERT_EQ(asked.size(), 1u);
    EXPECT_THAT(asked[0], HasSubstr("subagent:doer:"));
    client.end();
  }
}

TEST(Subagents, AskTheirParentWhatOnlyItKnows) {
  ScriptedModel model({});
  model.otherwise([](const ModelRequest& request) -> ModelAnswer {
    if (agentOf(request) == "painter") {
      if (request.body.contains("Take red.")) return say("It is red.");
      if (!request.toolResult().empty()) return say("I have asked.");
      return call("ask_user_question", R"({"questions":[{"question":"Which colour?","options":[)"
                                       R"({"label":"Red"},{"label":"Blue"}]}]})");
    }
    if (request.body.contains("It is red.")) return say("Painted.");
    // One result means that only the task has been sent so far. Once the answer is sent there are
    // two, so the question, still in the body, isn't answered again.
    if (request.toolResults().size() == 1 && request.body.contains("Which colour?"))
      return call("subagent", subagent("message", "painter", "Take red."));
    if (request.toolResult().empty()) return call("subagent", subagent("message", "painter", "Paint."));
    return say("I wait.");
  });
  Tarv tarv;
  tarv.useModel(model);
  EXPECT_THAT(tarv.run({"ask", "Paint it."}).output, HasSubstr("Painted."));
}

// Neither waits for the other for ever.
TEST(Subagents, AWaitEndsWhereTheyNeedTheirParent) {
  ScriptedModel model({});
  std::string told;
  model.otherwise([&](const ModelRequest& request) -> ModelAnswer {
    if (agentOf(request) == "doer") {
      if (request.toolResult().empty()) return call("write_file", R"({"path":"made.txt","content":"x"})");
      return say("I was not allowed to.");
    }
    if (request.body.contains("I was not allowed to.")) return say("Not done.");
    const std::size_t done = request.toolResults().size();
    if (done == 0) return call("subagent", subagent("message", "doer", "Make it."));
    // With one or two results the lead waits, so there are two waits at most. The third result,
    // that of the second wait, is kept in told.
    if (done < 3) return say("I wait.").call("subagent", subagent("wait", ""));
    if (told.empty()) told = request.toolResult();
    return say("I end my turn.");
  });
  Tarv tarv;
  tarv.useModel(model);
  tarv.set("permission_mode", "ask");
  // The lead never approves and just ends its turn, so the write is refused and the subagent can
  // report. Without that the run would not come to an end.
  EXPECT_THAT(tarv.run({"ask", "Make it."}).output, HasSubstr("Not done."));
  EXPECT_THAT(told, HasSubstr("waits for your approval"));
}

// What a client carries out itself, subagents don't do behind its back.
TEST(Subagents, GetNoToolsThatTheClientReplaced) {
  ScriptedModel model({});
  bool sent = false;
  std::string tools;
  model.otherwise([&](const ModelRequest& request) -> ModelAnswer {
    if (agentOf(request) == "helper") {
      tools = json::toText(*request.json.find("tools"));
      return say("Helped.");
    }
    // The exchange returns the old value: false the first time, which sends the helper its task,
    // and true from then on.
    return std::exchange(sent, true) ? say("Fine.") : call("subagent", subagent("message", "helper", "Go."));
  });
  Tarv tarv;
  tarv.useModel(model);
  Editor client(tarv);
  // The client offers a write_file of its own. It has to be declared before open, where the two
  // sides agree on what they can do.
  client.capabilities =
      R"({"libtarv":{"tools":[{"name":"write_file","description":"Writes","inputSchema":{}}]}})";
  client.open();
  client.ask("session/prompt", client.prompt("Go."));
  // The search is for the name as a tool has it, so a mere mention of write_file in another tool's
  // description does no harm.
  EXPECT_THAT(tools, AllOf(HasSubstr("read_file"), Not(HasSubstr(R"("name":"write_file")"))));
  client.end();
}

TEST(Subagents, TheUsersWordsEndAWait) {
  ScriptedModel model({});
  std::string told;
  model.otherwise([&](const ModelRequest& request) -> ModelAnswer {
    // The sleeper never answers, so only the user's message can end the wait.
    if (agentOf(request) == "sleeper") return silence();
    const std::size_t done = request.toolResults().size();
    if (done == 0) return call("subagent", subagent("message", "sleeper", "Sleep."));
    if (done == 1) return say("I wait.").call("subagent", subagent("wait", ""));
    // Two results mean that the wait has returned. The sleeper is closed here, or the lead's work
    // would still have an open end.
    if (done == 2) {
      told = request.toolResult();
      return say("Yes.").call("subagent", subagent("close", "sleeper"));
    }
    return say("Done.");
  });
  Tarv tarv;
  tarv.useModel(model);
  tarv.set("permission_mode", "full-access");
  Editor client(tarv);
  client.open();
  // Sends the prompt without waiting for its answer, because the second message has to arrive
  // while the first is still being worked on.
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Go."));
  while (!client.said().contains("I wait.")) ASSERT_FALSE(client.next().isNull());
  std::string words = client.prompt("Are you there?");
  // The text ends with a closing brace, so the mark that makes this a word in passing goes in just
  // before it.
  words.insert(words.size() - 1, R"(,"_meta":{"tarv":{"steer":true}})");
  client.request("session/prompt", words);
  client.answer(prompt);
  EXPECT_THAT(told, HasSubstr("The user sent a message."));
  client.end();
}

TEST(Subagents, GoOnWithAnotherProvider) {
  ScriptedModel model({});
  std::string used;
  bool sent = false;
  model.otherwise([&](const ModelRequest& request) -> ModelAnswer {
    if (agentOf(request) == "helper") {
      used = text(request.json, "model");
      return say("Helped.");
    }
    return std::exchange(sent, true) ? say("Fine.") : call("subagent", subagent("message", "helper", "Go."));
  });
  Tarv tarv;
  tarv.useModel(model);
  const json::Object connection{{"protocol", "openai-chat-completions"},
                                {"base_url", model.url()},
                                {"auth", json::Object{{"type", "none"}}}};
  // Both providers lead to the same scripted server, so the model's name in the request is the
  // only thing that tells them apart.
  tarv.set("providers", json::Object{{"scripted", connection}, {"second", connection}});
  tarv.set("models", json::Object{{"scripted", "first-model"}, {"second", "second-model"}});
  tarv.run({"ask", "Help, please."});
  EXPECT_EQ(used, "first-model");
  // Without this the lead would say "Fine." at once in the second run, and the helper would not be
  // asked again.
  sent = false;
  tarv.run({"ask", "--resume=last", "--provider", "second", "Help, please."});
  // The helper was created under the first provider but follows the one that the resumed run was
  // given.
  EXPECT_EQ(used, "second-model");
}

TEST(Subagents, TheRunsTimeLimitHoldsForTheirCommands) {
  ScriptedModel model({});
  bool sent = false;
  std::string told;
  model.otherwise([&](const ModelRequest& request) -> ModelAnswer {
    if (agentOf(request) == "runner") {
      if (request.toolResult().empty())
        return call("shell", R"({"action":"run","command":"sleep 20; touch ended"})");
      told = request.toolResult();
      return say("It ended.");
    }
    return std::exchange(sent, true) ? say("Fine.") : call("subagent", subagent("message", "runner", "Run."));
  });
  Tarv tarv;
  tarv.useModel(model);
  // The limit is given in seconds and reported in milliseconds. The subagent's command would sleep
  // for 20 seconds, so it can only end this soon by the limit of the whole run.
  tarv.run({"ask", "--full-access", "--timeout", "1", "Run it."});
  EXPECT_THAT(told, HasSubstr("timed out after 1000 ms"));
}

// The user stops everything: nothing goes on working.
TEST(Subagents, EndWithTheUsersPrompt) {
  ScriptedModel model({});
  model.otherwise([](const ModelRequest& request) -> ModelAnswer {
    // The command first leaves a file, so that the test knows when it is running.
    if (agentOf(request) == "runner")
      return call("shell", R"({"action":"run","command":"touch runs; sleep 60; touch ended"})");
    if (request.body.contains("The user stopped its turn before it finished.")) return say("You stopped it.");
    if (request.toolResult().empty()) return call("subagent", subagent("message", "runner", "Run."));
    return say("I wait.");
  });
  Tarv tarv;
  tarv.useModel(model);
  tarv.set("permission_mode", "full-access");
  Editor client(tarv);
  client.open();
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Run it."));
  ASSERT_TRUE(within(10'000, [&] { return tarv.workspace.read("runs") != "(none)"; }));
  // A cancellation has no answer of its own. It shows in the answer to the prompt that was still
  // open, whose reason becomes "cancelled".
  client.notify("session/cancel", client.withSession());
  EXPECT_EQ(text(*client.answer(prompt).find("result"), "stopReason"), "cancelled");
  // The brackets keep pgrep from finding the shell that runs this very line: the pattern matches
  // "runs", but the shell's own command line says "[r]uns".
  EXPECT_EQ(shell({"pgrep -f 'touch [r]uns; sleep 60' | wc -l"}), "0\n");
  // The stop is told to the lead with the next prompt, so it knows why no result came.
  client.ask("session/prompt", client.prompt("And?"));
  EXPECT_THAT(client.said(), HasSubstr("You stopped it."));
  client.end();
}

}  // namespace
}  // namespace tarv::test::e2e
