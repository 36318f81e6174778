// Whole turns against a scripted model.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "engine/agent/subagents/worker.h"
#include "engine/agent/turn/turn_host.h"
#include "engine/agent/turn_start.h"
#include "engine/base/test_folder.h"
#include "engine/providers/configured_backend.h"
#include "engine/providers/gateway_backend.h"
#include "engine/sessions/session.h"
#include "tests/support/scripted_model.h"

namespace tarv {
namespace {

using test::ScriptedModel;

// A run with one tool, "note", that answers with what it was given.
struct TestRun {
  // The callbacks below hold this, so a run has to stay where it was built and must not be copied
  // or moved. Tests that need other behaviour put their own callback over one of these afterwards.
  explicit TestRun(const ScriptedModel& model, Protocol protocol = Protocol::openaiResponses) {
    ConfiguredProvider connection;
    connection.name = "local";
    connection.baseUrl = model.url();
    connection.protocol = protocol;
    provider = providers::configuredBackend(connection, nullptr);
    options.provider = provider.get();
    options.model = {provider->provider(), "scripted"};
    options.credential = Credential{.kind = CredentialKind::configured};
    options.instructions = {"Be brief."};
    options.retryBudgetMs = 5000;

    host.tools = tools;
    host.assistantOutput = [this](const AssistantOutput& output) {
      // Rendered output is left out, so the line break that breakAnswer sends does not disturb the
      // comparisons. Failure messages and operational lines do get into shown.
      if (output.kind != AssistantOutput::Kind::rendered) shown += output.text;
    };
    host.showRecovery = [this](const ModelRecovery& recovery) {
      if (!recovery.message.empty()) notices.push_back(recovery.message);
    };
    host.executeTool = [this](const ToolCall& call, const ToolPermit&) -> Result<ToolRunResult> {
      // An error from duringTool leaves executeTool as the error of the call. Otherwise the output
      // repeats the arguments, so a result tells which call it belongs to: {"a":1} gives noted
      // {"a":1}.
      if (duringTool) TRY(duringTool());
      return ToolRunResult{.output = ToolOutput::success("noted " + call.arguments)};
    };
    host.takeSteering = [this](SteeringBoundary boundary) -> Result<TakenSteering> {
      // extract takes the text out of the map, so it is said once, even if the turn comes to the
      // same boundary again.
      const auto said = steering.extract(boundary);
      if (!said) return TakenSteering{};
      return TakenSteering{SteeringDecision::continueTurn, {{.text = said.mapped()}}, {}};
    };
    host.commitTurn = [this](const ConversationFrame& frame) -> Result<> {
      history.push_back(frame);
      return {};
    };
    host.turnFinished = [this](std::uint64_t, TurnEnd, std::optional<StopReason>) -> Result<> {
      ++finished;
      return {};
    };
  }

  // Goes through the maker's gateway instead.
  void useGateway(const ScriptedModel& model) {
    // The variable stays set for the rest of the process, so later tests see it too; each use
    // overwrites it with the address of its own model.
    setenv("TARV_TEST_GATEWAY_CHAT_URL", (model.url() + "/v4/ai/language-model").c_str(), 1);
    provider = gateway::makeBackend();
    options.provider = provider.get();
    options.model = {provider->provider(), "maker/scripted"};
    options.credential = Credential{.kind = CredentialKind::tarvLogin, .secret = SecretString("old")};
  }

  // Runs one turn on top of those in history. shown is of this turn alone, while notices and
  // history go on growing. The history is copied first because commitTurn appends to it while the
  // turn runs. A test that has cancelled must replace or reset cancel before it asks again.
  TurnResult ask(std::string prompt) {
    shown.clear();
    const std::vector<ConversationFrame> before = history;
    TurnResult result = agent::startTurn(host, options,
                                         {.prompt = {.text = std::move(prompt)},
                                          .history = before,
                                          .cancel = cancel ? cancel->token() : CancelToken()});
    // Both grow by one with each turn, so a test that puts a frame into history by hand has to
    // raise finished as well.
    EXPECT_EQ(finished, static_cast<int>(history.size())) << "each turn is finished once";
    return result;
  }

  static constexpr ToolText noteText{.name = "note", .description = "Notes"};
  static constexpr std::array tools{ToolDef{.text = &noteText}};

  std::unique_ptr<ProviderBackend> provider;
  TurnOptions options;
  TurnHost host;
  std::optional<CancelSource> cancel;
  std::function<Result<>()> duringTool;
  std::map<SteeringBoundary, std::string> steering;  // what the user says at the next one

  std::string shown;
  std::vector<std::string> notices;
  std::vector<ConversationFrame> history;
  int finished = 0;
};

// The first reply makes two calls and the second is the answer, which makes 2 steps: one tool
// round and one answer. What was said before the tools is shown but is no part of the answer.
TEST(Turn, RunsToolsUntilTheModelAnswers) {
  ScriptedModel model({test::say("Let me see. ").call("note", R"({"a":1})").call("note", R"({"b":2})"),
                       test::say("All done."), test::say("You're welcome.")});
  TestRun run(model);
  const TurnResult result = run.ask("Do it.");
  EXPECT_EQ(result.answer, "All done.");
  EXPECT_EQ(result.steps, 2u);
  EXPECT_EQ(run.finished, 1);
  EXPECT_EQ(run.shown, "Let me see. All done.");
  // Requests are counted from 0, so this is the one after the tools. The results stand in the
  // order of the calls.
  EXPECT_EQ(model.request(1).toolResults(),
            (std::vector<std::string>{R"(noted {"a":1})", R"(noted {"b":2})"}));

  EXPECT_EQ(run.ask("Thanks.").answer, "You're welcome.");  // and the model reads the whole first turn again
  // The second turn runs no tool. Both results come from the first turn, told again out of the
  // history.
  EXPECT_EQ(model.request(2).toolResults().size(), 2u);
  EXPECT_TRUE(model.request(2).body.contains("All done."));
}

// Each model fails once and then answers whole, so the answer proves that the call was repeated.
// In the third case it also proves that the half text was dropped and not joined to the new one.
// The failed call counts as the first try, hence try 2 in the notice.
TEST(Turn, TriesAgainWhereThatHelps) {
  const std::pair<test::ModelAnswer, const char*> failures[] = {
      {test::failure(429, R"({"error":{"message":"Slow down"}})"), "Rate limited · retrying in 1s (try 2)"},
      {test::failure(500, "{}"), "Gateway error · retrying in 1s (try 2)"},
      {test::say("Half an ans").cut(), "Connection lost · retrying in 1s (try 2)"},
  };
  for (const auto& [failure, notice] : failures) {
    ScriptedModel model({failure, test::say("Whole.")});
    TestRun run(model);
    EXPECT_EQ(run.ask("Go.").answer, "Whole.") << notice;
    ASSERT_FALSE(run.notices.empty());
    EXPECT_EQ(run.notices.front(), notice);
  }
}

// A proxy that loses its provider ends the stream in good order, and too early.
TEST(Turn, TriesAgainWhenAnAnswerJustStops) {
  // The expected notice is the same as for a connection that was cut, and again nothing of the
  // half text may be left in the answer.
  for (const Protocol protocol : {Protocol::openaiResponses, Protocol::openaiChatCompletions}) {
    ScriptedModel model({test::say("Half an ans").raw("data: [DONE]\n\n"), test::say("Whole.")});
    TestRun run(model, protocol);
    EXPECT_EQ(run.ask("Go.").answer, "Whole.");
    ASSERT_FALSE(run.notices.empty());
    EXPECT_EQ(run.notices.front(), "Connection lost · retrying in 1s (try 2)");
  }
}

TEST(Turn, ABlockedAnswerIsAskedForAgainAtOnce) {
  for (const Protocol protocol : {Protocol::openaiResponses, Protocol::openaiChatCompletions}) {
    ScriptedModel model({});
    // Every request gets the blocked answer, so the turn can end only by its own limit: one first
    // call and three repeats make the 4 requests below.
    model.otherwise(test::say("").finish("content_filter"));
    TestRun run(model, protocol);
    const TurnResult result = run.ask("Go.");
    EXPECT_EQ(result.reason, "content_filter");
    EXPECT_TRUE(result.message.contains("Rephrase your message")) << result.message;
    EXPECT_EQ(model.requests().size(), 4u);
  }
}

TEST(Turn, EndsWithASentenceWhereNothingHelps) {
  struct Case {
    test::ModelAnswer answer;
    std::string reason, message;
  };
  // Messages are compared by contains, so a row gives just the words that matter. Two rows have
  // status 400 and differ only in the text of the error: the one about the length of the prompt
  // must add the advice to start a new session. In the last row the response is the number 7 where
  // an object belongs, which is no HTTP failure and so has a reason of its own.
  const Case cases[] = {
      {test::failure(400, R"({"error":{"message":"No such model"}})"), "http_error", "No such model"},
      {test::failure(401, R"({"error":{"message":"Bad key"}})"), "http_error",
       "API access denied · HTTP 401"},
      {test::failure(429, R"({"error":{"code":"insufficient_quota"}})"), "http_error", "insufficient_quota"},
      {test::failure(400, R"({"error":{"message":"Your prompt is too long."}})"), "http_error",
       "\n└ Start a new session"},
      {test::failure(413, R"({"error":{"message":"Too long"}})"), "http_error",
       "API request failed · HTTP 413 · Too long\n"},
      {test::say("Hm").raw("data: {\"type\":\"response.completed\",\"response\":7}\n\n"), "provider_error",
       "The provider's answer could not be used: "},
  };
  for (const Case& one : cases) {
    ScriptedModel model({});
    // The failure is the answer to every request, so trying again could not rescue the turn.
    model.otherwise(one.answer);
    TestRun run(model);
    const TurnResult result = run.ask("Go.");
    EXPECT_EQ(result.end, TurnEnd::failed);
    EXPECT_EQ(result.reason, one.reason);
    EXPECT_TRUE(result.message.contains(one.message)) << result.message;
    // finishTurn hands the message to assistantOutput, and the run collects it there. This checks
    // that the user reads what the caller gets.
    EXPECT_TRUE(run.shown.contains(one.message));
  }
}

TEST(Turn, RenewsAnExpiredSignInOnce) {
  ScriptedModel model({test::failure(401, "{}"), test::say("Hello.")});
  TestRun run(model);
  run.useGateway(model);
  run.host.refreshCredential = [](CredentialKind kind,
                                  CredentialRefresh mode) -> Result<std::optional<Credential>> {
    // Only a forced refresh yields the new secret. If the turn did not force one after the 401, it
    // would have nothing new to try with.
    if (mode != CredentialRefresh::force) return std::nullopt;
    return Credential{.kind = kind, .secret = SecretString("new")};
  };
  EXPECT_EQ(run.ask("Go.").answer, "Hello.");
  // The renewal succeeds without a word to the user.
  EXPECT_TRUE(run.notices.empty());
}

TEST(Turn, GoesOnFromACutAnswer) {
  // A reply that finishes with length was cut by the output limit. The turn asks for the rest and
  // joins the parts without adding anything: One, two, and three. become one answer.
  ScriptedModel model({test::say("One, two, ").finish("length"), test::say("three.")});
  TestRun run(model);
  const TurnResult result = run.ask("Count.");
  EXPECT_EQ(result.answer, "One, two, three.");
  EXPECT_TRUE(model.request(1).body.contains("Continue exactly where it stopped"));

  // The cut text goes on into a reply that calls a tool, and the reply after the tool is empty.
  // The turn then answers Done. by itself, and Let me see. must not come back as the answer.
  ScriptedModel busy(
      {test::say("Let me").finish("length"), test::say(" see.").call("note", "{}"), test::say("")});
  TestRun third(busy);
  EXPECT_EQ(third.ask("Look.").answer, "Done.") << "what was said before the tools is no part of the answer";
  // shown also holds the text from before the tools, so only its last five characters are
  // compared.
  EXPECT_EQ(third.shown.substr(third.shown.size() - 5), "Done.");

  // Each reply is cut, so the turn must give up by itself: the first call and two continuations
  // make 3 requests.
  ScriptedModel endless({});
  endless.otherwise(test::say("Again. ").finish("length"));
  TestRun other(endless);
  const TurnResult stopped = other.ask("Go on for ever.");
  EXPECT_EQ(stopped.reason, "provider_length");
  EXPECT_EQ(endless.requests().size(), 3u);
  EXPECT_TRUE(stopped.message.contains("3 times in a row")) << stopped.message;
}

// The call that streamed in last is never run: its arguments may be cut, however whole they look.
TEST(Turn, RunsTheWholeCallsOfACutAnswer) {
  for (const bool gateway : {false, true}) {  // which tells each call twice
    ScriptedModel model(
        {test::call("note", R"({"a":1})").call("note", R"({"b":2})").finish("length"), test::say("Ok.")});
    // Two calls are made and the reply is cut, so only the one with a may run. A single result
    // also shows, for the gateway, that a call told twice runs once.
    TestRun run(model);
    if (gateway) run.useGateway(model);
    EXPECT_EQ(run.ask("Go.").answer, "Ok.");
    EXPECT_EQ(model.request(1).toolResults(), std::vector<std::string>{R"(noted {"a":1})"});
    EXPECT_TRUE(model.request(1).body.contains("The call to note after them was cut off"));
  }
}

// Some servers number the calls of each answer from 0.
TEST(Turn, RunsNewCallsUnderOldIds) {
  // Builds a stream by hand, because the id has to be call_0 in every reply. Doubled braces are
  // literal ones for fmt; the single pair takes the arguments. These stand inside a JSON string,
  // which is why their quotes come with backslashes.
  const auto call = [](std::string_view arguments) {
    constexpr std::string_view chunk =
        R"(data: {{"choices":[{{"index":0,"delta":{{"tool_calls":[{{"index":0,"id":"call_0",)"
        R"("type":"function","function":{{"name":"note","arguments":"{}"}}}}]}},"finish_reason":"tool_calls"}}]}})";
    return test::ModelAnswer().raw(fmt::format(chunk, arguments) + "\n\ndata: [DONE]\n\n");
  };
  const std::string test = R"({\"run\":1})", edit = R"({\"edit\":1})";
  // The third and fourth replies repeat the first, with the same id and the same arguments. Four
  // results at the end show that none was taken for a call that had already been run.
  ScriptedModel model({call(test), call(edit), call(test), call(test), test::say("It passes.")});
  TestRun run(model, Protocol::openaiChatCompletions);
  const TurnResult result = run.ask("Mend it.");
  EXPECT_EQ(result.answer, "It passes.")
      << result.reason << ": " << result.message << (result.error ? errorName(*result.error) : "");
  EXPECT_EQ(model.requests().back().toolResults().size(), 4u);
}

TEST(Turn, HearsTheUserWhileItRuns) {
  ScriptedModel model({test::say("Done."), test::call("note", "{}"), test::say("Blue it is.")});
  TestRun run(model);
  // The text waits until the turn is about to end with Done. Instead of ending, the turn passes it
  // on to the model, runs one more tool and ends with the later answer.
  run.steering[SteeringBoundary::finalizing] = "Make it blue.";
  const TurnResult result = run.ask("Paint it.");
  EXPECT_EQ(result.answer, "Blue it is.");
  EXPECT_TRUE(model.request(1).body.contains("<user_steering>"));
  EXPECT_TRUE(model.request(1).body.contains("Make it blue."));
}

TEST(Turn, GoesOnWhenItWasInterruptedToBeToldSomething) {
  // The first reply stops in the middle without ending, so only the cancellation gets the turn
  // past it.
  ScriptedModel model({test::say("I shall paint it red").hang(), test::say("Blue it is.")});
  TestRun run(model);
  AgentWorker worker;
  run.host.takeSteering = [&](SteeringBoundary boundary) { return worker.takeSteering(boundary); };
  run.host.assistantOutput = [&](const AssistantOutput& output) {
    // The message is posted before the cancellation, so that the turn finds it when it looks why
    // it was stopped. If it cannot be posted, nothing is cancelled.
    if (!output.text.contains("red") || !worker.postWork({.text = "No, blue."})) return;
    worker.cancel(true);
  };
  // Started directly and not through ask, because the token has to be the worker's.
  const TurnResult result = agent::startTurn(
      run.host, run.options, {.prompt = {.text = "Paint it."}, .cancel = *worker.beginProcessing(1)});
  EXPECT_EQ(result.answer, "Blue it is.");
  // std::get throws if the frame is an InterruptedTurn, so this also checks that the turn counts
  // as answered although its token was cancelled.
  const auto& turn = std::get<AnsweredTurn>(run.history.back()).turn;
  ASSERT_EQ(turn.steering.size(), 1u);
  // What the model had said before it was stopped is kept beside the user's words. The worker has
  // no work left because the message was taken by this turn and does not start another.
  EXPECT_EQ(turn.steering[0].assistantPrefix, "I shall paint it red");
  EXPECT_FALSE(worker.hasWork());
}

TEST(Turn, TellsTheModelWhichToolTheUserCutOff) {
  ScriptedModel model(
      {test::call("note", R"({"a":1})").call("note", R"({"b":2})"), test::say("Blue it is.")});
  TestRun run(model);
  AgentWorker worker;
  run.host.takeSteering = [&](SteeringBoundary boundary) { return worker.takeSteering(boundary); };
  // Does what a user does who interrupts a running tool to say something: the message is posted,
  // the worker is cancelled, and the tool itself ends with Cancelled.
  run.duringTool = [&]() -> Result<> {
    EXPECT_TRUE(worker.postWork({.text = "No, blue."}));
    worker.cancel(true);
    return fail(Error::Cancelled);
  };
  const TurnResult result = agent::startTurn(
      run.host, run.options, {.prompt = {.text = "Paint it."}, .cancel = *worker.beginProcessing(1)});
  EXPECT_EQ(result.answer, "Blue it is.");
  // The reply had two calls, but the next request tells a single result, that of the tool that was
  // cut off.
  EXPECT_EQ(model.request(1).toolResults(), std::vector<std::string>{"aborted by user"});
}

TEST(Turn, StopsAtOnceWhenCancelled) {
  ScriptedModel model(
      {test::say("Let me think").hang(), test::call("note", "{}").call("note", "{}"), test::say("Hi.")});
  TestRun run(model);
  run.cancel.emplace();
  // Cancels at the first piece of the model's text, while the reply hangs. That piece must still
  // reach the history as the interrupted turn's text.
  run.host.assistantOutput = [&](const AssistantOutput& output) {
    if (output.kind == AssistantOutput::Kind::source) run.cancel->cancel();
  };
  TurnResult result = run.ask("Go.");
  EXPECT_EQ(result.end, TurnEnd::interrupted);
  EXPECT_EQ(std::get<InterruptedTurn>(run.history.back()).assistant, "Let me think");

  // Between tools: the one that has ended counts, the other is told as open.
  run.host.assistantOutput = nullptr;
  // The first source has been cancelled, so the next turn gets a new one.
  run.cancel.emplace();
  // The counter lives in the lambda, hence mutable. The first tool ends normally; the second
  // cancels the turn and fails.
  run.duringTool = [&, calls = 0]() mutable -> Result<> {
    if (++calls == 1) return {};
    run.cancel->cancel();
    return fail(Error::Cancelled);
  };
  result = run.ask("Go.");
  EXPECT_EQ(result.reason, "interrupted");
  const auto& frame = std::get<InterruptedTurn>(run.history.back());
  // Of the two calls the first is listed as completed, and the one that was running is kept in
  // call.
  EXPECT_EQ(frame.completedTools, std::vector<std::string>{"note"});
  ASSERT_TRUE(frame.call);

  // Without a source, ask passes a default token, so nothing cancels this turn. Its request is
  // number 2, after one for each of the two interrupted turns.
  run.cancel.reset();
  EXPECT_EQ(run.ask("Hello?").answer, "Hi.");  // a provider takes such a history
  EXPECT_TRUE(model.request(2).body.contains("aborted by user"));
}

// Whatever goes wrong between a call and its result, the session can be used afterwards.
TEST(Turn, LeavesAConversationThatProvidersTake) {
  ScriptedModel model({test::call("note", "{}"), test::say("Hi.")});
  TestRun run(model);
  // The first save is that of the prompt, before any model call. The second comes when the calls
  // are recorded but no tool has run yet, and it fails. The turn is thus committed with a call
  // that has no result, and the next turn must still be able to send that history.
  int saves = 0;
  run.host.saveStep = [&](const RecoveryCheckpoint&) -> Result<> {
    return ++saves == 2 ? Result<>(fail(Error::NoSpaceLeft)) : Result<>();
  };
  const TurnResult result = run.ask("Go.");
  EXPECT_EQ(result.error, Error::NoSpaceLeft);
  EXPECT_EQ(run.ask("Hello?").answer, "Hi.");
}

TEST(Turn, GetsOverAnImageThatTheProviderCannotTake) {
  // A PNG of one pixel.
  const std::string pixel =
      "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==";
  for (const bool sees : {true, false}) {
    ScriptedModel model({test::call("note", "{}")});
    // Only a model that takes images is sent the picture, and here it refuses it with a 400. That
    // run needs three requests: the call, the refused picture, and a repeat without it. The other
    // run needs two.
    if (sees) model.add(test::failure(400, R"({"error":{"message":"Could not process image"}})"));
    model.otherwise(test::say("I see."));
    TestRun run(model);
    run.host.modelInfo = [&](std::string_view, bool) -> Result<ModelCapabilities> {
      return ModelCapabilities{.images = sees ? ImageSupport::native : ImageSupport::nonNative};
    };
    run.host.executeTool = [&](const ToolCall&, const ToolPermit&) -> Result<ToolRunResult> {
      ToolRunResult result{.output = ToolOutput::success("a picture")};
      result.output.images = {{.base64 = pixel, .mediaType = "image/png"}};
      return result;
    };
    EXPECT_EQ(run.ask("Look at it.").answer, "I see.");
    const auto requests = model.requests();
    // Request 1 is the first after the tool. It carries the picture only if the model is said to
    // see.
    EXPECT_EQ(requests[1].body.contains(pixel), sees);
    EXPECT_FALSE(requests.back().body.contains(pixel));
    // The text left in place of the picture differs: one tells of an image that was held back
    // after the refusal, the other of a model that takes none.
    EXPECT_EQ(requests.back().body.contains("1 image from this result not sent"), sees);
    EXPECT_EQ(requests.back().body.contains("does not accept inline images"), !sees);
  }
}

TEST(Turn, WaitsForTheListOfModelsOnlyWhereItDecides) {
  struct Case {
    std::string effort;
    bool fast, waits;
  };
  // A plain run need not wait, whereas a named effort or fast mode depends on what the model can
  // do.
  for (const Case& one : {Case{"", false, false}, Case{"high", false, true}, Case{"", true, true}}) {
    ScriptedModel model({test::call("note", "{}"), test::say("Done.")});
    TestRun run(model);
    run.options.effort.name = one.effort;
    run.options.fast = one.fast;
    bool waited = false, listed = false;
    run.host.modelInfo = [&](std::string_view, bool wait) -> Result<ModelCapabilities> {
      // Collected over all calls of the turn, so one that waits is enough.
      waited |= wait;
      // The limit of 7000 becomes known either by waiting or once the tool has run. In the first
      // row request 0 goes out without it and request 1 has it; in the other rows both have it.
      return listed || wait ? ModelCapabilities{.maxOutputTokens = 7000} : ModelCapabilities();
    };
    run.duringTool = [&]() -> Result<> {
      listed = true;
      return {};
    };
    EXPECT_EQ(run.ask("Look.").answer, "Done.");
    EXPECT_EQ(waited, one.waits);
    EXPECT_EQ(model.request(0).body.contains("7000"), one.waits);
    EXPECT_TRUE(model.request(1).body.contains("7000")) << "what has become known since is used";
  }
}

TEST(Turn, KeepsToItsStepsAndItsAnswers) {
  ScriptedModel model({});
  // Each reply calls a tool, so only the limit can end the turn: after the third round steps is 3,
  // which is not below maxSteps, and no fourth request is sent.
  model.otherwise(test::call("note", "{}"));
  TestRun run(model);
  run.options.maxSteps = 3;
  const TurnResult result = run.ask("Go.");
  EXPECT_EQ(result.reason, "step_limit");
  EXPECT_EQ(result.steps, 3u);
  EXPECT_EQ(model.requests().size(), 3u);

  // Two tool rounds come before the empty reply, and the model is asked to sum up. In
  // GoesOnFromACutAnswer a single round was enough for a plain Done.
  ScriptedModel silent(
      {test::call("note", "{}"), test::call("note", "{}"), test::say(""), test::say("I took notes.")});
  TestRun other(silent);
  EXPECT_EQ(other.ask("Go.").answer, "I took notes.");
  EXPECT_TRUE(silent.request(3).body.contains("Summarize what you just did."));
}

TEST(Turn, AnEmptyAnswerIsNoWorkDone) {
  // The replies are spread over two turns. In the first, one empty reply is answered with a note
  // and the model recovers; in the second, two empty replies in a row end the turn.
  ScriptedModel model({test::say(""), test::say("Here I am."), test::say(""), test::say("")});
  TestRun run(model);
  EXPECT_EQ(run.ask("Look.").answer, "Here I am.");
  EXPECT_TRUE(model.request(1).body.contains("Your last reply had no text and no tool call."));
  const TurnResult result = run.ask("Look again.");
  EXPECT_EQ(result.reason, "empty_reply");
  EXPECT_TRUE(result.message.contains("stopped without a reply")) << result.message;
}

TEST(Turn, TellsTheModelWhatHasChangedAroundIt) {
  ScriptedModel model({test::say("1"), test::say("2"), test::say("3")});
  TestRun run(model);
  std::string place = "branch main";
  run.host.runtimeContext = [&]() -> Result<std::vector<std::string>> { return std::vector{place}; };
  // Three turns, with the change before the second. The third has nothing new to tell.
  for (const char* next : {"branch main", "branch other", "branch other"}) {
    place = next;
    run.ask("Look around.");
  }
  const auto count = [&](std::size_t request, std::string_view text) {
    const std::string body = model.request(request).body;
    std::size_t found = 0;
    for (std::size_t at = body.find(text); at != body.npos; at = body.find(text, at + 1)) ++found;
    return found;
  };
  EXPECT_EQ(count(0, "branch main"), 1u);
  EXPECT_EQ(count(0, "<tarv-context-update>"), 0u);
  // The instructions stay as they were, so that the provider finds them in its cache.
  for (const std::size_t request : {1u, 2u}) {
    // The old branch is named once, in the instructions from the beginning, and the new one once,
    // in the update. In request 2 that update comes from the history: a second one would make the
    // counts 2.
    EXPECT_EQ(count(request, "branch main"), 1u);
    EXPECT_EQ(count(request, "<tarv-context-update>"), 1u);
    EXPECT_EQ(count(request, "branch other"), 1u);
  }
}

TEST(Turn, AnswersInTheLanguageOfThePrompt) {
  ScriptedModel model({test::say("Это ответ на другом языке."), test::say("This is the answer.")});
  TestRun run(model);
  EXPECT_EQ(run.ask("What should you do with this file?").answer, "This is the answer.");
  // The rejected answer must not have been shown before it was judged, so shown holds the second
  // one alone.
  EXPECT_EQ(run.shown, "This is the answer.");
  EXPECT_TRUE(model.request(1).body.contains("The previous candidate used a different language"));

  ScriptedModel local({test::say("Это ответ на другом языке.")});
  TestRun other(local);
  // The prompt is the same as above; only the instructions are in another language now. The answer
  // is then kept, and no second request is made.
  other.options.instructions = {"Отвечай коротко и по делу."};
  EXPECT_EQ(other.ask("What should you do with this file?").answer, "Это ответ на другом языке.");
}

TEST(Turn, GreetsWithoutTools) {
  ScriptedModel model({test::say("Hello!"), test::say("What now?")});
  TestRun run(model);
  run.ask("Hi there!");
  run.ask("Hi there!");
  // Notes is the description of the run's only tool, so its absence shows that no tools were
  // offered. The second greeting has a turn before it, so readPrompt no longer treats it as a bare
  // one.
  EXPECT_FALSE(model.request(0).body.contains("Notes"));
  EXPECT_TRUE(model.request(1).body.contains("Notes")) << "it may go on with what was said before";

  // The small limit for greetings is used up by thinking before any text comes. The next request
  // must go out without that limit, or it could be cut in the same way.
  ScriptedModel thinker({test::think("Who is it?").finish("length"), test::say("Hello!")});
  TestRun other(thinker);
  EXPECT_EQ(other.ask("Hi!").answer, "Hello!");
  EXPECT_TRUE(thinker.request(0).body.contains("\"max_output_tokens\":512"));
  EXPECT_FALSE(thinker.request(1).body.contains("\"max_output_tokens\":512"));
}

TEST(Turn, GoesOnAfterACrash) {
  ScriptedModel model({test::say("Finished.")});
  TestRun run(model);
  // A step that was saved whole, with its call and its result, as a turn leaves it behind when the
  // process dies later on.
  const ModelStep step{.calls = {{.id = "c1", .name = "note", .arguments = "{}"}},
                       .results = {{.callId = "c1", .toolName = "note", .output = "noted"}}};
  run.history.push_back(InterruptedTurn{.user = {.text = "Take notes."},
                                        .completedTools = {"note"},
                                        .turn = {.steps = {step}},
                                        .failed = true});
  // Makes up for the frame that was put into history by hand.
  run.finished = 1;
  // Started directly, because ask sets neither resume nor restarted. There is no prompt: on a
  // resume the text is made from the history, and restarted adds the notice about old shell
  // sessions.
  const TurnResult result = agent::startTurn(
      run.host, run.options, {.history = std::vector(run.history), .resume = true, .restarted = true});
  EXPECT_EQ(result.answer, "Finished.");
  const std::string body = model.request(0).body;
  EXPECT_TRUE(body.contains("A tool that was running may have partly run."));
  EXPECT_TRUE(body.contains("tarv restarted since this session was last active"));
  // The frame is marked as failed, so it must not be told to the model as a turn that was aborted.
  EXPECT_FALSE(body.contains("turn_aborted"));
}

// What the next run reads is what this one has done, also when it was stopped between two tools.
TEST(Turn, IsKeptByItsSession) {
  ScriptedModel model({test::say("First I look.").call("note", "{}").call("note", "{}"),
                       test::say("Found it."), test::call("note", "{}").call("note", "{}")});
  TestRun run(model);
  TestFolder folder;
  const auto store = std::make_shared<sessions::SessionStore>(folder.path());
  auto session = sessions::Session::create(store, {.workspace = "/srv"}, {}).value();
  // Saves each step in a real session, so that the checks below cover what is written and read
  // back and not only what the turn hands out.
  run.host.saveStep = [&](const RecoveryCheckpoint& turn) { return session->saveStep(turn); };
  run.host.commitTurn = [&](const ConversationFrame& turn) {
    // Still needed, since ask takes the past turns from this list and compares its size with
    // finished.
    run.history.push_back(turn);
    return session->commitTurn(turn);
  };
  EXPECT_EQ(run.ask("Look.").answer, "Found it.");
  run.cancel.emplace();
  run.duringTool = [&, calls = 0]() mutable -> Result<> {
    // As in StopsAtOnceWhenCancelled, the first tool ends and the second stops the turn.
    if (++calls == 1) return {};
    run.cancel->cancel();
    return fail(Error::Cancelled);
  };
  EXPECT_EQ(run.ask("Look again.").end, TurnEnd::interrupted);

  const std::string id = session->id();
  // The session is closed and opened again by its id, so the history comes from the store and not
  // from the object that wrote it.
  ASSERT_TRUE(session->close());
  session = sessions::Session::open(store, id, {}).value();
  const auto kept = session->load().value().history;
  ASSERT_EQ(kept.size(), 2u);
  const auto& first = std::get<AnsweredTurn>(kept[0]);
  EXPECT_EQ(first.assistant, "Found it.");
  ASSERT_EQ(first.turn.steps.size(), 1u);
  EXPECT_EQ(first.turn.steps[0].assistant, "First I look.");
  EXPECT_EQ(first.turn.steps[0].results.size(), 2u);
  EXPECT_TRUE(first.turn.summary);
  const auto& second = std::get<InterruptedTurn>(kept[1]);
  // Stopping a turn is not failing: frameOf sets the flag only for an ending that failed.
  EXPECT_FALSE(second.failed);
  ASSERT_TRUE(second.call);
  ASSERT_EQ(second.turn.steps.size(), 1u);
  // The model made two calls. The finished one stays in the step, and the one that was cut off is
  // found in call instead.
  EXPECT_EQ(second.turn.steps[0].calls.size(), 1u);
}

}  // namespace
}  // namespace tarv
