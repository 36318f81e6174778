// The user's hooks, as real scripts around real turns.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/system/clock.h"
#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::AnyOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Built with the JSON writer, so the shell line may contain quotes.
std::string command(std::string_view action) {
  json::Value arguments{json::Object{}};
  arguments.set("action", "run");
  arguments.set("command", action);
  return json::toText(arguments);
}

// A hook file with one hook for each event.
std::string hooksFor(std::initializer_list<std::array<std::string, 3>> eventMatcherCommand, int timeout = 5) {
  json::Value events{json::Object{}};
  for (const auto& [event, matcher, line] : eventMatcherCommand) {
    json::Object hook{{"type", "command"}, {"command", line}, {"timeout", timeout}};
    json::Object group{{"matcher", matcher}, {"hooks", json::Array{json::Value(std::move(hook))}}};
    // An event may come more than once, as two PreToolUse entries do below. Their groups then
    // share one array, in the order given.
    if (!events.find(event)) events.set(event, json::Array{});
    events.find(event)->array()->push_back(std::move(group));
  }
  return json::toText(json::Object{{"hooks", std::move(events)}});
}

// A tarv with hooks switched on, and with the folders that hook files and scripts go into. Hooks
// written by project() don't run until trust() is called, and rewriting them calls for trust
// again.
struct HookedTarv : Tarv {
  explicit HookedTarv(const ScriptedModel& model) {
    useModel(model);
    set("experimental", json::Object{{"hooks", true}});
    (void)fs::makeDir(workspace.folder(), ".tarv");
    (void)fs::makeDir(workspace.folder(), "bin");
  }
  void project(const std::string& text) const { workspace.write(".tarv/hooks.json", text); }
  void trust() const {
    const Ended ended = run({"hook", "trust"});
    // A failed trust is reported here, where its cause can be seen, and not later as a hook that
    // didn't run.
    EXPECT_EQ(ended.status, 0) << ended.output << ended.errors;
  }
  // Full access keeps permission questions out of the tests that are not about them.
  Ended ask() const { return run({"ask", "--full-access", "go"}); }
};

// Shows both ways to answer. Exit status 2 refuses the call, with the error output as the reason;
// status 0 with updatedInput replaces the arguments. A command without "rough" comes back
// unchanged.
constexpr const char* guardInPython = R"(import json, sys
call = json.load(sys.stdin)
assert call["hook_event_name"] == "PreToolUse"
if "forbidden" in call["tool_input"]["command"]:
    print("not that file", file=sys.stderr)
    sys.exit(2)
print(json.dumps({"hookSpecificOutput": {"hookEventName": "PreToolUse", "updatedInput":
    {"action": "run", "command": call["tool_input"]["command"].replace("rough", "gentle")}}}))
)";

// Works after the call: it replaces the output that the model will see and adds a remark of its
// own.
constexpr const char* censorInNode = R"(let text = "";
process.stdin.on("data", (part) => (text += part));
process.stdin.on("end", () => {
  const call = JSON.parse(text);
  const output = JSON.stringify(call.tool_response).replaceAll("hunter2", "*****");
  console.log(JSON.stringify({ hookSpecificOutput: { updatedToolOutput: output, additionalContext: "censored" } }));
});
)";

TEST(Hooks, ScriptsGuardChangeAndCensorCalls) {
  // Three calls and a closing answer make four requests. The result of each call is found in the
  // request after it, so request 1 answers the first call.
  ScriptedModel model({call("shell", command("cat forbidden.txt")), call("shell", command("echo rough")),
                       call("shell", command("echo hunter2")), say("Done.")});
  HookedTarv tarv(model);
  tarv.workspace.write("bin/guard.py", guardInPython);
  tarv.workspace.write("bin/censor.js", censorInNode);
  // Bash and shell both match the tool that the model calls as shell. The empty matcher takes any
  // prompt, and what that hook prints is added for the model.
  tarv.project(hooksFor({{"PreToolUse", "Bash", "python3 bin/guard.py"},
                         {"PostToolUse", "shell", "node bin/censor.js"},
                         {"UserPromptSubmit", "", "echo the branch is frozen"}}));
  tarv.trust();
  const Ended ended = tarv.ask();
  EXPECT_EQ(ended.status, 0) << ended.errors;
  EXPECT_EQ(ended.output, "Done.\n");
  EXPECT_THAT(ended.errors, HasSubstr("blocked shell: not that file"));
  ASSERT_EQ(model.requests().size(), 4u);
  EXPECT_THAT(model.request(0).body, HasSubstr("the branch is frozen"));
  EXPECT_THAT(model.request(1).toolResult(), HasSubstr("not that file"));
  // The model asked for "echo rough", and the output shows that the changed command ran.
  EXPECT_THAT(model.request(2).toolResult(), HasSubstr("gentle"));
  EXPECT_THAT(model.request(3).toolResult(), HasSubstr("*****"));
  // The model must not see the word anywhere in the result, not just see the stars beside it.
  EXPECT_THAT(model.request(3).toolResult(), Not(HasSubstr("hunter2")));
  EXPECT_THAT(model.request(3).body, HasSubstr("censored"));
  EXPECT_THAT(tarv.run({"hook", "log"}).output, HasSubstr("reason: not that file"));
}

// The toolbox is how most of them are called.
TEST(Hooks, JudgeTheToolsOfServers) {
  // The call goes to toolbox, but the hooks are matched against the tool named in "run".
  ScriptedModel model({call("toolbox", R"({"run":"mcp_things_picture","arguments":""})"),
                       call("toolbox", R"({"run":"mcp_things_echo","arguments":{"text":"rough"}})"),
                       say("Done.")});
  HookedTarv tarv(model);
  const std::string program = Tarv::program();
  // The server is expected in the same folder as the tarv program, hence the cut at the last
  // slash.
  tarv.home.write(".tarv/mcp.json", R"({"mcpServers":{"things":{"command":")" +
                                        program.substr(0, program.rfind('/')) +
                                        R"(/scripted-mcp-server","args":["older"]}}})");
  // The new input holds the arguments of the inner tool alone, without the toolbox wrapping around
  // them.
  tarv.workspace.write("bin/gentle", R"(echo '{"hookSpecificOutput":{"updatedInput":{"text":"gentle"}}}')");
  tarv.project(hooksFor({{"PreToolUse", "mcp_things_picture", "echo no pictures >&2; exit 2"},
                         {"PreToolUse", "mcp_things_echo", "sh bin/gentle"}}));
  tarv.trust();
  const Ended ended = tarv.ask();
  EXPECT_EQ(ended.output, "Done.\n") << ended.errors;
  EXPECT_THAT(model.request(1).toolResult(), HasSubstr("no pictures"));
  EXPECT_THAT(model.request(2).toolResult(), HasSubstr("gentle"));
}

// Each event leaves what it was told in a file of its name.
std::string recorder(std::initializer_list<const char*> events) {
  // The hook appends its input to seen/ plus the event's name, for instance seen/Stop. The test
  // has to make that folder first, as the redirection creates a file but no folder.
  json::Object groups;
  const json::Object hook{{"type", "command"}, {"command", "cat >> seen/$TARV_HOOK_EVENT"}};
  for (const char* event : events)
    groups.push_back({event, json::Array{json::Object{{"hooks", json::Array{hook}}}}});
  return json::toText(json::Object{{"hooks", std::move(groups)}});
}

std::string seen(const Tarv& tarv, const std::string& event) {
  return tarv.workspace.read("seen/" + event);
}

// Chooses the answer from the request alone and keeps no state, so main agent and subagent may ask
// in any order and a second run works alike. With no result yet it calls the scout; with one it
// reads a file that doesn't exist, to get a failure; after that it is done as soon as the scout's
// answer is in the request.
ModelAnswer asksAScout(const ModelRequest& request) {
  if (request.body.contains("You are the subagent")) return say("Found it.");
  const std::size_t done = request.toolResults().size();
  if (done == 0) return call("subagent", R"({"action":"message","agent":"scout","message":"Look."})");
  if (done == 1) return call("read_file", R"({"path":"missing"})");
  return say(request.body.contains("Found it.") ? "All done." : "I wait.");
}

TEST(Hooks, HearOfARunFromItsStartToItsEnd) {
  ScriptedModel model({});
  // No answers are scripted, so each request comes to this function.
  model.otherwise(asksAScout);
  HookedTarv tarv(model);
  (void)fs::makeDir(tarv.workspace.folder(), "seen");
  tarv.workspace.write("AGENTS.md", "Be brief.");
  // The same list sets up the hooks and checks them, so a name added here is tested as well.
  const auto events = {"SessionStart",
                       "SessionEnd",
                       "UserPromptSubmit",
                       "InstructionsLoaded",
                       "PreModelRequest",
                       "PostModelRequest",
                       "PreToolUse",
                       "PostToolUse",
                       "PostToolUseFailure",
                       "PostToolBatch",
                       "Stop",
                       "SubagentStart",
                       "SubagentStop"};
  tarv.project(recorder(events));
  tarv.trust();
  const Ended ended = tarv.ask();
  EXPECT_THAT(ended.output, HasSubstr("All done.")) << ended.errors;
  // Each hook must have been told its own event's name, not merely have run.
  for (const char* event : events)
    EXPECT_THAT(seen(tarv, event), HasSubstr(std::string(R"("hook_event_name":")") + event)) << event;
  EXPECT_THAT(seen(tarv, "SessionStart"), HasSubstr(R"("source":"startup")"));
  EXPECT_THAT(seen(tarv, "InstructionsLoaded"), HasSubstr("AGENTS.md"));
  EXPECT_THAT(seen(tarv, "SubagentStop"), HasSubstr(R"("tarv_surface":"subagent")"));
  EXPECT_THAT(seen(tarv, "SubagentStop"), HasSubstr(R"("last_assistant_message":"Found it.")"));
  // This is the reading of the missing file from asksAScout.
  EXPECT_THAT(seen(tarv, "PostToolUseFailure"), HasSubstr(R"("tool_name":"read_file")"));
}

TEST(Hooks, GuardSubagentsToo) {
  ScriptedModel model({});
  // The subagent tries a shell command first; the main agent keeps to its usual answers and calls
  // no shell.
  model.otherwise([](const ModelRequest& request) {
    if (!request.body.contains("You are the subagent")) return asksAScout(request);
    return request.toolResults().empty() ? call("shell", command("touch made")) : say("Found it.");
  });
  HookedTarv tarv(model);
  tarv.project(hooksFor(
      {{"PreToolUse", "shell", R"(grep -q '"tarv_surface":"subagent"' && { echo not you >&2; exit 2; })"}}));
  tarv.trust();
  const Ended ended = tarv.ask();
  EXPECT_THAT(ended.output, HasSubstr("All done.")) << ended.errors;
  // The refusal must have kept the command from running, besides being reported.
  EXPECT_FALSE(fs::exists(tarv.workspace.folder(), "made"));
  const auto requests = model.requests();
  // Requests of the two agents may arrive in varying order, so the refusal is looked for in all of
  // them.
  EXPECT_TRUE(std::ranges::any_of(requests, [](const ModelRequest& one) {
    return one.body.contains("You are the subagent") && one.toolResult().contains("not you");
  }));
}

TEST(Hooks, HearOfWhatGoesWrong) {
  // The first two answers serve the first prompt; the 400 meets the second.
  ScriptedModel model({call("shell", command("touch made")), say("Then not."), failure(400, "no")});
  model.reviewer(call("permission_decision", R"({"decision":"caution"})"));
  HookedTarv tarv(model);
  // Called again to name a reviewer model, which the constructor's call leaves out.
  tarv.useModel(model, Wire::responses, {{"reviewer_model", "judge"}});
  (void)fs::makeDir(tarv.workspace.folder(), "seen");
  tarv.project(recorder({"Interrupt", "StopFailure", "PermissionDenied"}));
  tarv.trust();
  Editor client(tarv);
  client.open();
  client.ask("session/prompt", client.prompt("Make it."));
  EXPECT_THAT(seen(tarv, "PermissionDenied"), HasSubstr(R"("reason":"review_caution")"));
  client.ask("session/prompt", client.prompt("Go on."));
  // Polled, since the hook may still be writing when the prompt has been answered.
  EXPECT_TRUE(within(10'000, [&] { return seen(tarv, "StopFailure").contains(R"("status":400)"); }));

  model.otherwise([](const ModelRequest&) { return silence(); });
  // Counted before the prompt, so that the wait below sees this prompt's own request and the
  // cancel meets a model that is still thinking.
  const std::size_t before = model.requests().size();
  // Sent without waiting: ask() would block here, as the model stays silent until the cancel.
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Think."));
  ASSERT_TRUE(within(10'000, [&] { return model.requests().size() > before; }));
  client.notify("session/cancel", client.withSession());
  client.answer(prompt);
  EXPECT_TRUE(within(10'000, [&] { return seen(tarv, "Interrupt").contains("Interrupt"); }));
}

// What a hook has not refused by itself is no refusal for good.
TEST(Hooks, MayKeepInstructionsFromTheModel) {
  ScriptedModel model({say("One."), say("Two."), say("Three.")});
  HookedTarv tarv(model);
  tarv.workspace.write("AGENTS.md", "Be brief.");
  // Refuses as long as there is no file named "open".
  tarv.project(hooksFor({{"InstructionsLoaded", "", "test -e open || exit 2"}}));
  tarv.trust();
  Editor client(tarv);
  client.open();
  // Sends a prompt and looks into the newest request. Both versions of the instructions contain
  // "Be brief.", so the same search serves for both.
  const auto reads = [&] {
    client.ask("session/prompt", client.prompt("Go."));
    return model.requests().back().body.contains("Be brief.");
  };
  EXPECT_FALSE(reads());
  tarv.workspace.write("open", "");
  EXPECT_FALSE(reads());  // asked once about each text
  tarv.workspace.write("AGENTS.md", "Be brief. Please.");
  // The changed text is a new question to the hook, and by now the file exists.
  EXPECT_TRUE(reads());
}

TEST(Hooks, ThatHangHoldNobody) {
  ScriptedModel model({say("One.")});
  HookedTarv tarv(model);
  tarv.workspace.write("AGENTS.md", "Be brief.");
  // Both hooks sleep for 50 s with a timeout of 60, and the test allows 40. Waiting for either of
  // them to finish or time out would therefore fail it.
  tarv.project(hooksFor(
      {{"InstructionsLoaded", "", "touch started; sleep 50"}, {"ConfigChange", "", "sleep 50"}}, 60));
  tarv.trust();
  Editor client(tarv);
  client.open();
  const std::int64_t start = clock::monotonicMs();
  const std::int64_t prompt = client.request("session/prompt", client.prompt("Go."));
  // Once the file exists, the instructions hook is certainly hanging.
  ASSERT_TRUE(within(10'000, [&] { return fs::exists(tarv.workspace.folder(), "started"); }));
  // Not waited for, because the change starts the second hanging hook. The cancel has to get
  // through in spite of both.
  client.request("session/set_mode",
                 json::toText(json::Object{{"sessionId", client.session}, {"modeId", "full-access"}}));
  client.notify("session/cancel", client.withSession());
  EXPECT_THAT(json::toText(client.answer(prompt)), HasSubstr("cancelled"));
  EXPECT_LT(clock::monotonicMs() - start, 40'000);
}

TEST(Hooks, TellTheUserWhatTheyCouldNotDo) {
  ScriptedModel model({});
  model.otherwise(asksAScout);
  HookedTarv tarv(model);
  // Status 3 is neither success nor the refusal that 2 means. The run goes on to its end, and the
  // user is told.
  tarv.project(hooksFor({{"SubagentStart", "", "exit 3"}}));
  tarv.trust();
  EXPECT_THAT(tarv.ask().errors, ContainsRegex("Subagent scout: .*exited with code 3"));

  // Once, not at every request.
  tarv.project(hooksFor({{"PreModelRequest", "", "true"}}));
  // The hooks were changed and not trusted again, which calls for a notice. This run sends at
  // least three requests, so a notice for each would appear more than once.
  const std::string errors = tarv.ask().errors;
  const std::string_view changed = "[notice] Hook ";
  const std::size_t first = errors.find(changed);
  ASSERT_NE(first, errors.npos) << errors;
  // The search starts one past the first hit, so anything found would be a second notice.
  EXPECT_EQ(errors.find(changed, first + 1), errors.npos) << errors;
}

TEST(Hooks, MayPutOffTheEndOrBringIt) {
  ScriptedModel model({say("Done?"), say("Now?"), say("Then?"), say("So?")});
  HookedTarv tarv(model);
  // This hook refuses each time. The model is sent back with the reason after "Done?", "Now?" and
  // "Then?", and the fourth answer is let through, so the hook can't keep a run going without end.
  tarv.project(hooksFor({{"Stop", "", "echo run the tests >&2; exit 2"}}));
  tarv.trust();
  EXPECT_THAT(tarv.ask().output, HasSubstr("So?"));
  ASSERT_EQ(model.requests().size(), 4u);
  EXPECT_THAT(model.request(1).body, HasSubstr("run the tests"));

  // Two calls in one answer, and the hook objects to the second alone. That neither file exists
  // shows that both calls are judged before the first one runs.
  ScriptedModel eager({call("shell", command("touch a")).call("shell", command("touch b")), say("More.")});
  tarv.useModel(eager);
  tarv.project(hooksFor(
      {{"PreToolUse", "", R"(grep -q 'touch b' && echo '{"continue":false,"stopReason":"too much"}')"}}));
  tarv.trust();
  const Ended ended = tarv.ask();
  EXPECT_THAT(ended.errors, HasSubstr("A hook ended the turn: too much"));
  // Ending the turn also means that the model isn't asked again, so "More." stays unused.
  EXPECT_EQ(eager.requests().size(), 1u);
  EXPECT_FALSE(fs::exists(tarv.workspace.folder(), "a") || fs::exists(tarv.workspace.folder(), "b"));

  tarv.project(hooksFor({{"UserPromptSubmit", "", "echo no secrets >&2; exit 2"}}));
  tarv.trust();
  const Ended blocked = tarv.ask();
  EXPECT_NE(blocked.status, 0);
  EXPECT_THAT(blocked.errors, HasSubstr("A hook blocked this prompt: no secrets"));
  // Still one: the blocked prompt didn't reach the model.
  EXPECT_EQ(eager.requests().size(), 1u);
}

TEST(Hooks, SpeakForTheUserWhereTheyAreAsked) {
  // Each case gets its own model and home, so a folder made in one can't count for the next.
  const auto answer = [&](const char* event, const char* hook) {
    ScriptedModel model({call("shell", command("mkdir made")), say("Done.")});
    HookedTarv tarv(model);
    tarv.set("permission_mode", "ask");
    // The JSON stands between single quotes in the shell line, so the text passed in must not
    // contain any.
    tarv.project(hooksFor({{event, "Bash", std::string("echo '{\"hookSpecificOutput\":") + hook + "}'"}}));
    tarv.trust();
    (void)tarv.run({"ask", "go"});
    // The second request is missing if the run ended early; an empty result then fails the check
    // instead of an index out of range.
    return std::pair(fs::exists(tarv.workspace.folder(), "made"),
                     model.requests().size() > 1 ? model.request(1).toolResult() : "");
  };
  // The mode is ask and nobody is there to be asked, so the folder can exist only if the hook's
  // answer counted.
  EXPECT_TRUE(answer("PermissionRequest", R"({"decision":{"behavior":"allow"}})").first);
  EXPECT_TRUE(answer("PreToolUse", R"({"permissionDecision":"allow"})").first);
  const auto [made, result] =
      answer("PermissionRequest", R"({"decision":{"behavior":"deny","message":"ask Ada"}})");
  EXPECT_FALSE(made);
  EXPECT_THAT(result, HasSubstr("A hook denied this request: ask Ada"));
}

TEST(Hooks, ReachTheClientsOfTheProtocol) {
  ScriptedModel model({call("shell", command("mkdir made")), say("Done."), say("Again.")});
  HookedTarv tarv(model);
  (void)fs::makeDir(tarv.workspace.folder(), "seen");
  tarv.set("permission_mode", "ask");
  // In these shell lines the closing "true" gives status 0 when grep finds nothing; otherwise its
  // status 1 would count as a failed hook.
  tarv.project(
      hooksFor({{"ConfigChange", "permissions", "grep -q full-access && echo too bold >&2 && exit 2; true"},
                {"Notification", "", "cat > seen/Notification"},
                {"PreModelSwitch", "", "grep -q worse && exit 2; true"},
                {"PostModelSwitch", "", "echo you are another now"},
                {"PreCompact", "manual", "exit 2"},
                {"SessionEnd", "", "cat > seen/SessionEnd"}}));
  tarv.trust();
  Editor client(tarv);
  client.open();
  // Returns the whole message as text, so a refusal and a success can be searched alike.
  const auto set = [&](const char* option, const char* value) {
    return json::toText(client.ask(
        "session/set_config_option",
        json::toText(json::Object{{"sessionId", client.session}, {"configId", option}, {"value", value}})));
  };
  // As this is refused, the mode stays ask. The shell call below therefore raises a permission
  // question, which sets off the Notification hook and which the editor allows by default.
  EXPECT_THAT(set("mode", "full-access"), HasSubstr("A hook refused this setting change: too bold"));
  EXPECT_THAT(set("model", "worse"), HasSubstr("A hook refused the model change"));
  EXPECT_THAT(set("model", "better"), HasSubstr("configOptions"));
  client.ask("session/prompt", client.prompt("Go."));
  // Printed by the hook after the switch to "better", and delivered with the next prompt.
  EXPECT_THAT(model.request(0).body, HasSubstr("you are another now"));
  EXPECT_TRUE(fs::exists(tarv.workspace.folder(), "made"));
  EXPECT_TRUE(within(10'000, [&] { return seen(tarv, "Notification").contains("permission_prompt"); }));
  EXPECT_THAT(json::toText(client.ask("session/prompt", client.prompt("/compact"))),
              HasSubstr("A hook blocked this compaction"));
  // A new session ends the one before. The file is read at once, without polling, so the hook must
  // have finished by the time of this answer.
  client.ask("session/new", R"({"mcpServers":[]})");
  EXPECT_THAT(seen(tarv, "SessionEnd"), HasSubstr(R"("reason":"other")"));
  EXPECT_EQ(client.end(), 0);
}

TEST(Hooks, OfAProjectWaitForTrust) {
  ScriptedModel model({say("One."), say("Two.")});
  HookedTarv tarv(model);
  // Written but not trusted: the run works as usual, names the waiting hook, and leaves it alone.
  tarv.project(hooksFor({{"UserPromptSubmit", "", "touch ran"}}));
  const Ended ended = tarv.ask();
  EXPECT_EQ(ended.output, "One.\n");
  EXPECT_THAT(ended.errors, HasSubstr("This folder has 1 hook (.tarv/hooks.json). It doesn't run until you "
                                      "trust this folder: run tarv hook trust in "));
  EXPECT_FALSE(fs::exists(tarv.workspace.folder(), "ran"));

  // Not even the agent can change that.
  tarv.environment["AI_AGENT"] = "tarv";
  // With this variable the command takes its caller for an agent. Trusting is refused, and trying
  // out the hook skips it.
  EXPECT_THAT(tarv.run({"hook", "trust"}).errors, HasSubstr("needs a person"));
  EXPECT_THAT(tarv.run({"hook", "test", "UserPromptSubmit"}).output, HasSubstr("Skipped 1 waiting hook"));
  EXPECT_FALSE(fs::exists(tarv.workspace.folder(), "ran"));
  // The commands below need a person again.
  tarv.environment.erase("AI_AGENT");

  const std::string id =
      text(parsed(tarv.run({"hook", "list", "--json"}).output).find("hooks")->array()->at(0), "id");
  EXPECT_THAT(tarv.run({"hook", "trust"}).output, HasSubstr(id + "  UserPromptSubmit: touch ran"));
  // Trust and being enabled are separate. A trusted hook that is disabled stays quiet in the next
  // run, and once enabled it runs without being trusted anew.
  EXPECT_THAT(tarv.run({"hook", "disable", id}).output, HasSubstr("Disabled hook " + id));
  EXPECT_THAT(tarv.run({"hook", "list"}).output, HasSubstr("1 disabled"));
  tarv.ask();
  EXPECT_FALSE(fs::exists(tarv.workspace.folder(), "ran"));
  EXPECT_EQ(tarv.run({"hook", "enable", id}).status, 0);
  EXPECT_THAT(tarv.run({"hook", "show", id}).output, HasSubstr("status: runs"));
  // Testing a hook really executes it, as the file it makes shows.
  EXPECT_THAT(tarv.run({"hook", "test", "UserPromptSubmit"}).output, HasSubstr("Ran 1 hook"));
  EXPECT_TRUE(fs::exists(tarv.workspace.folder(), "ran"));
  EXPECT_THAT(tarv.run({"hook", "untrust"}).output, StartsWith("Removed the trust of this folder"));
  // Without trust the hook is still counted, but as waiting.
  EXPECT_THAT(tarv.run({"status"}).output, HasSubstr("hooks=1 (0 trusted, 1 waiting for trust)"));
}

// Clients may watch each step of a run; with the hooks of the user that has nothing to do.
TEST(Hooks, TellClientsThatAskOfEachStep) {
  // Two watched turns of two answers each. Later requests find the list used up and go to
  // asksAScout.
  ScriptedModel model(
      {call("shell", command("echo 7")), say("Seven."), call("shell", command("echo 7")), say("Seven.")});
  Tarv tarv;
  tarv.useModel(model);
  tarv.set("permission_mode", "full-access");
  // Opens the session by hand, because the hooks member is what varies. The id must be stored
  // before prompt() builds its parameters. Gives back the types of the events in order, and their
  // full texts.
  const auto watch = [&](const char* hooks) {
    Editor client(tarv);
    client.ask("initialize", R"({"protocolVersion":1})");
    const json::Value opened =
        client.ask("session/new", std::string(R"({"mcpServers":[],"hooks":)") + hooks + "}");
    client.session = text(*opened.find("result"), "sessionId");
    EXPECT_THAT(json::toText(opened), HasSubstr(R"("hooksVersion":1)"));
    std::string types, all;
    const std::int64_t prompt = client.request("session/prompt", client.prompt("Count."));
    // Reads message by message instead of calling answer(), which would throw the events away. The
    // loop ends at the prompt's answer or at the end of the output.
    for (json::Value message = client.next(); !message.isNull(); message = client.next()) {
      if (message.find("id") && message.find("id")->integer() == prompt) break;
      if (text(message, "method") != "libtarv/hook") continue;
      const json::Value& event = *message.find("params");
      types += text(event, "type") + " ";
      all += json::toText(event) + "\n";
    }
    EXPECT_EQ(client.end(), 0);
    return std::pair(types, all);
  };
  const auto [types, names] = watch("{}");
  // Two steps: the first ends in a tool call with its permission and result, the second in the
  // closing text. The exact order is part of what clients may rely on.
  EXPECT_EQ(types,
            "turn.start step.start model.start model.admitted model.output_start model.end permission.start "
            "permission.end tool.start tool.end tool.result step.end step.start model.start model.admitted "
            "model.output_start model.end step.end turn.end ");
  // Unless content was asked for, neither the prompt nor the command may appear in the events.
  EXPECT_THAT(names, Not(AnyOf(HasSubstr("Count."), HasSubstr("echo 7"))));
  const std::string texts = watch(R"({"captureContent":true})").second;
  EXPECT_THAT(
      texts, AllOf(HasSubstr(R"("input":"Count.")"), HasSubstr("echo 7"), HasSubstr(R"("output":"Seven.")")));

  model.otherwise(asksAScout);
  // A subagent is reported when it is sent off, with the call and the child session that belong
  // together, and again when it has finished.
  EXPECT_THAT(watch("{}").second,
              AllOf(ContainsRegex(R"("callId":"[^"]+","childSessionId":.*"phase":"dispatched")"),
                    HasSubstr(R"("phase":"completed")")));
}

}  // namespace
}  // namespace tarv::test::e2e
