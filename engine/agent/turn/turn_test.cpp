// Whole turns against a scripted model.
#include <gtest/gtest.h>

#include "engine/agent/subagents/worker.h"
#include "engine/agent/turn/testing.h"
#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "engine/sessions/session.h"

namespace tarv {
namespace {

using test::ScriptedModel;
using turn::TestRun;

// Plays two turns over one script. The first takes two answers, one with tool calls and one
// without, hence two steps; the third answer serves the second turn.
TEST(Turn, RunsToolsUntilTheModelAnswers) {
  ScriptedModel model({test::say("Let me see. ").call("note", R"({"a":1})").call("note", R"({"b":2})"),
                       test::say("All done."), test::say("You're welcome.")});
  TestRun run(model);
  const TurnResult result = run.ask("Do it.");
  EXPECT_EQ(result.answer, "All done.");
  EXPECT_EQ(result.steps, 2u);
  EXPECT_EQ(run.finished, 1);
  EXPECT_EQ(run.shown, "Let me see. All done.");
  // Requests count from 0: this one follows the tools and carries their results in the order of
  // the calls.
  EXPECT_EQ(model.request(1).toolResults(),
            (std::vector<std::string>{R"(noted {"a":1})", R"(noted {"b":2})"}));

  EXPECT_EQ(run.ask("Thanks.").answer, "You're welcome.");  // and the model reads the whole first turn again
  EXPECT_EQ(model.request(2).toolResults().size(), 2u);
  EXPECT_TRUE(model.request(2).body.contains("All done."));
}

// The user's text arrives when the model has already said "Done.", just before the turn would end.
// That answer must not end it: request 1 carries the text, the model calls a tool, and the third
// answer is the result.
TEST(Turn, HearsTheUserWhileItRuns) {
  ScriptedModel model({test::say("Done."), test::call("note", "{}"), test::say("Blue it is.")});
  TestRun run(model);
  run.steering[SteeringBoundary::finalizing] = "Make it blue.";
  const TurnResult result = run.ask("Paint it.");
  EXPECT_EQ(result.answer, "Blue it is.");
  EXPECT_TRUE(model.request(1).body.contains("<user_steering>"));
  EXPECT_TRUE(model.request(1).body.contains("Make it blue."));
}

TEST(Turn, GoesOnWhenItWasInterruptedToBeToldSomething) {
  ScriptedModel model({test::say("I shall paint it red").hang(), test::say("Blue it is.")});
  TestRun run(model);
  AgentWorker worker;
  run.host.all.takeSteering = [&](SteeringBoundary boundary) { return worker.takeSteering(boundary); };
  run.host.on.assistantOutput = [&](const AssistantOutput& output) {
    // The text is posted before the cancel, so that it is already waiting when the turn looks for
    // a reason to go on. The second answer has no "red" in it and so does not cancel again.
    if (!output.text.contains("red") || !worker.postWork({.text = "No, blue."})) return;
    worker.cancel(true);
  };
  const TurnResult result = turn::startTurn(
      run.host, run.options, {.prompt = {.text = "Paint it."}, .cancel = *worker.beginProcessing(1)});
  EXPECT_EQ(result.answer, "Blue it is.");
  const auto& turn = std::get<AnsweredTurn>(run.history.back()).turn;
  ASSERT_EQ(turn.steering.size(), 1u);
  EXPECT_EQ(turn.steering[0].assistantPrefix, "I shall paint it red");
  // The turn has taken the text from the worker; left there, it would be work for another turn as
  // well.
  EXPECT_FALSE(worker.hasWork());
}

TEST(Turn, TellsTheModelWhichToolTheUserCutOff) {
  ScriptedModel model(
      {test::call("note", R"({"a":1})").call("note", R"({"b":2})"), test::say("Blue it is.")});
  TestRun run(model);
  AgentWorker worker;
  run.host.all.takeSteering = [&](SteeringBoundary boundary) { return worker.takeSteering(boundary); };
  run.duringTool = [&]() -> Result<> {
    EXPECT_TRUE(worker.postWork({.text = "No, blue."}));
    worker.cancel(true);
    return fail(Error::Cancelled);
  };
  const TurnResult result = turn::startTurn(
      run.host, run.options, {.prompt = {.text = "Paint it."}, .cancel = *worker.beginProcessing(1)});
  EXPECT_EQ(result.answer, "Blue it is.");
  // The model asked for two calls, yet exactly one result goes back: the first is told as aborted,
  // the second gets no result of its own.
  EXPECT_EQ(model.request(1).toolResults(), std::vector<std::string>{"aborted by user"});
}

TEST(Turn, StopsAtOnceWhenCancelled) {
  ScriptedModel model(
      {test::say("Let me think").hang(), test::call("note", "{}").call("note", "{}"), test::say("Hi.")});
  TestRun run(model);
  run.cancel.emplace();
  run.host.on.assistantOutput = [&](const AssistantOutput& output) {
    if (output.kind == AssistantOutput::Kind::source) run.cancel->cancel();
  };
  TurnResult result = run.ask("Go.");
  EXPECT_EQ(result.end, TurnEnd::interrupted);
  EXPECT_EQ(std::get<InterruptedTurn>(run.history.back()).assistant, "Let me think");

  // Between tools: the one that has ended counts, the other is told as open.
  run.host.on.assistantOutput = nullptr;
  run.cancel.emplace();
  // The count lives in the lambda: the first tool ends well, the second cancels and fails. So the
  // frame lists one completed note and holds the other as its open call.
  run.duringTool = [&, calls = 0]() mutable -> Result<> {
    if (++calls == 1) return {};
    run.cancel->cancel();
    return fail(Error::Cancelled);
  };
  result = run.ask("Go.");
  EXPECT_EQ(result.reason, "interrupted");
  const auto& frame = std::get<InterruptedTurn>(run.history.back());
  EXPECT_EQ(frame.completedTools, std::vector<std::string>{"note"});
  ASSERT_TRUE(frame.call);

  run.cancel.reset();
  EXPECT_EQ(run.ask("Hello?").answer, "Hi.");  // a provider takes such a history
  // Request 0 hung and request 1 asked for the tools, so request 2 is the first to read a history
  // with an open call, which is given a result.
  EXPECT_TRUE(model.request(2).body.contains("aborted by user"));
}

// Whatever goes wrong between a call and its result, the session can be used afterwards.
TEST(Turn, LeavesAConversationThatProvidersTake) {
  ScriptedModel model({test::call("note", "{}"), test::say("Hi.")});
  TestRun run(model);
  int saves = 0;
  // The count runs on across both turns and equals 2 just once: one save in the first turn fails,
  // and those of the second go through.
  run.host.on.saveStep = [&](const RecoveryCheckpoint&) -> Result<> {
    return ++saves == 2 ? Result<>(fail(Error::NoSpaceLeft)) : Result<>();
  };
  const TurnResult result = run.ask("Go.");
  EXPECT_EQ(result.error, Error::NoSpaceLeft);
  EXPECT_EQ(run.ask("Hello?").answer, "Hi.");
}

// Models know a tool of that name from other programs; where they see images themselves, it has no use.
TEST(Turn, GoesOnWithoutAVisionTool) {
  ScriptedModel model(
      {test::call("vision", "{}").call("note", "{}"), test::say("Then not."), test::say("Hi.")});
  TestRun run(model);
  run.host.on.modelInfo = [](std::string_view, bool) -> Result<ModelCapabilities> {
    return ModelCapabilities{.images = ImageSupport::native};
  };
  EXPECT_EQ(run.ask("Look.").answer, "Then not.");
  EXPECT_TRUE(model.request(1).toolResults()[0].contains("native image input without Vision"));
  // An image is put into the finished turn by hand, and the next turn reads that history. There
  // the vision call is gone together with its result, while the note call stays.
  std::get<AnsweredTurn>(run.history[0]).user.images = {{.id = 1, .mediaType = "image/png"}};
  run.ask("Hello.");
  EXPECT_EQ(model.request(2).toolResults(), std::vector<std::string>{"noted {}"});
  EXPECT_FALSE(model.request(2).body.contains("vision"));
}

TEST(Turn, KeepsToItsStepsAndItsAnswers) {
  ScriptedModel model({});
  // Every request gets a tool call, so nothing but the limit can end this turn: three requests go
  // out, and no fourth.
  model.otherwise(test::call("note", "{}"));
  TestRun run(model);
  run.options.maxSteps = 3;
  const TurnResult result = run.ask("Go.");
  EXPECT_EQ(result.reason, "step_limit");
  EXPECT_EQ(result.steps, 3u);
  EXPECT_EQ(model.requests().size(), 3u);

  // After two tool steps the model says nothing. The turn does not take the empty text as its
  // answer: request 3 asks for a summary, and that reply becomes the answer.
  ScriptedModel silent(
      {test::call("note", "{}"), test::call("note", "{}"), test::say(""), test::say("I took notes.")});
  TestRun other(silent);
  EXPECT_EQ(other.ask("Go.").answer, "I took notes.");
  EXPECT_TRUE(silent.request(3).body.contains("Summarize what you just did."));
}

// Each turn gets three answers: a call, an empty text and a last try. In the first turn the last
// try has text and becomes the answer; in the second it is empty too, and the turn gives up with a
// message for the user.
TEST(Turn, AsksForTheAnswerThatItWasRunFor) {
  ScriptedModel model({test::call("note", "{}"), test::say(""), test::say("It returns 7."),  //
                       test::call("note", "{}"), test::say(""), test::say("")});
  TestRun run(model);
  EXPECT_EQ(run.ask("What does main.c return?").answer, "It returns 7.");
  const TurnResult result = run.ask("And b.c?");
  EXPECT_EQ(result.reason, "empty_reply");
  EXPECT_TRUE(result.message.starts_with("The model stopped without a reply")) << result.message;
}

// Who stops a turn at a permission question has paid for what was found until then.
TEST(Turn, KeepsWhatWasSaidBeforeACallThatWasCutOff) {
  ScriptedModel model({test::say("The fault is in b.c.").call("note", "{}"), test::say("Hi.")});
  TestRun run(model);
  run.cancel.emplace();
  run.duringTool = [&]() -> Result<> {
    run.cancel->cancel();
    return fail(Error::Cancelled);
  };
  run.ask("Look.");
  run.cancel.reset();
  run.ask("Hello?");
  // Request 1 belongs to the second turn, so the text has come through the history.
  EXPECT_TRUE(model.request(1).body.contains("The fault is in b.c."));
}

// The first request is refused with 503, and the turn waits before it asks again. The user's text
// comes during that wait: it goes out with the next request, but the wait is served to its end.
TEST(Turn, ATextOfTheUserDoesNotCutAWaitShort) {
  ScriptedModel model({test::failure(503, "{}"), test::say("Blue it is.")});
  TestRun run(model);
  AgentWorker worker;
  run.host.all.takeSteering = [&](SteeringBoundary boundary) { return worker.takeSteering(boundary); };
  std::optional<std::int64_t> waitsSince;
  run.host.on.showRecovery = [&](const ModelRecovery& recovery) {
    if (recovery.kind != ModelRecovery::Kind::waiting || waitsSince) return;
    waitsSince = clock::monotonicMs();
    EXPECT_TRUE(worker.postWork({.text = "No, blue."}));
    worker.cancel(true);
  };
  const TurnResult result = turn::startTurn(
      run.host, run.options, {.prompt = {.text = "Paint it."}, .cancel = *worker.beginProcessing(1)});
  EXPECT_EQ(result.answer, "Blue it is.");
  EXPECT_TRUE(model.request(1).body.contains("No, blue."));
  // If no wait was ever shown, INT64_MAX makes the difference hugely negative, and the check fails
  // instead of passing by accident.
  EXPECT_GE(clock::monotonicMs() - waitsSince.value_or(INT64_MAX), 800);
}

// The limit is on what all requests of a turn send together.
TEST(Turn, SendsNoMoreThanItsInputLimit) {
  const auto requests = [](std::uint64_t limit) {
    ScriptedModel model({test::call("note", "{}"), test::call("note", "{}"), test::say("Done.")});
    TestRun run(model);
    std::uint64_t sent = 0;
    run.host.on.event = [&](const AgentEvent& event) {
      if (const auto* usage = std::get_if<event::ContextUsage>(&event)) sent += usage->tokens;
    };
    // Set before the turn, which takes its limit when it starts, and removed right after, since
    // the environment belongs to the whole process.
    setenv("TARV_TURN_INPUT_LIMIT", std::to_string(limit).c_str(), 1);
    const TurnResult result = run.ask("Go.");
    unsetenv("TARV_TURN_INPUT_LIMIT");
    EXPECT_EQ(result.reason == "input_limit", model.requests().size() < 3) << result.reason;
    return std::pair(model.requests().size(), sent);
  };
  // Limit 0 means none, so this measures the whole turn. With requests of, say, 100, 120 and 140
  // tokens it gives 360: a limit of 360 lets all three through, while at 359 the third no longer
  // fits and is held back.
  const std::uint64_t all = requests(0).second;
  EXPECT_EQ(requests(all).first, 3u);
  EXPECT_EQ(requests(all - 1).first, 2u);
}

TEST(Turn, TellsTheModelWhatHasChangedAroundIt) {
  ScriptedModel model({test::say("1"), test::say("2"), test::say("3")});
  TestRun run(model);
  std::string place = "branch main";
  run.host.on.runtimeContext = [&]() -> Result<std::vector<std::string>> { return std::vector{place}; };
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
    // Request 1 brings the update. Request 2 finds it in the history, and as the place has not
    // changed again, no second one is added.
    EXPECT_EQ(count(request, "branch main"), 1u);
    EXPECT_EQ(count(request, "<tarv-context-update>"), 1u);
    EXPECT_EQ(count(request, "branch other"), 1u);
  }
}

TEST(Turn, GreetsWithoutTools) {
  // The same greeting twice: with nothing before it, the request goes without the tools, which
  // "Notes" gives away here; after an earlier turn they are back.
  ScriptedModel model({test::say("Hello!"), test::say("What now?")});
  TestRun run(model);
  run.ask("Hi there!");
  run.ask("Hi there!");
  EXPECT_FALSE(model.request(0).body.contains("Notes"));
  EXPECT_TRUE(model.request(1).body.contains("Notes")) << "it may go on with what was said before";

  ScriptedModel asked({test::say("Hello!"), test::say("Painted.")});
  TestRun later(asked);
  later.steering[SteeringBoundary::finalizing] = "Paint it.";
  EXPECT_EQ(later.ask("Hi!").answer, "Painted.");
  EXPECT_TRUE(asked.request(1).body.contains("Notes"));

  // A greeting's request is capped at 512 output tokens. Here the thinking ends with "length"
  // before any text, and the turn asks again without that cap.
  ScriptedModel thinker({test::think("Who is it?").finish("length"), test::say("Hello!")});
  TestRun other(thinker);
  EXPECT_EQ(other.ask("Hi!").answer, "Hello!");
  EXPECT_TRUE(thinker.request(0).body.contains("\"max_output_tokens\":512"));
  EXPECT_FALSE(thinker.request(1).body.contains("\"max_output_tokens\":512"));
}

TEST(Turn, GoesOnAfterACrash) {
  ScriptedModel model({test::say("Finished.")});
  TestRun run(model);
  const ModelStep step{.calls = {{.id = "c1", .name = "note", .arguments = "{}"}},
                       .results = {{.callId = "c1", .toolName = "note", .output = "noted"}}};
  run.history.push_back(InterruptedTurn{.user = {.text = "Take notes."},
                                        .completedTools = {"note"},
                                        .turn = {.steps = {step}},
                                        .failed = true});
  run.finished = 1;
  // The history is passed as a copy: the turn only borrows it, while its own frame is added to
  // run.history at the end, which may move that vector's storage.
  const TurnResult result = turn::startTurn(
      run.host, run.options, {.history = std::vector(run.history), .resume = true, .restarted = true});
  EXPECT_EQ(result.answer, "Finished.");
  const std::string body = model.request(0).body;
  EXPECT_TRUE(body.contains("A tool that was running may have partly run."));
  EXPECT_TRUE(body.contains("tarv restarted since this session was last active"));
  // The turn had failed and nobody had stopped it, so the model must not read of an abort.
  EXPECT_FALSE(body.contains("turn_aborted"));
}

TEST(Turn, TakesUpWhatAClientKnowsOfItsEnd) {
  struct Case {
    RecoveryAction action;
    RecoveryToolState tool;
    std::string saved, answer, told;
  };
  using Tool = RecoveryToolState;
  // In the first case alone the saved answer is taken as it is. Blank text does not count as an
  // answer, an uncertain tool has to be looked into before the answer can stand, and after a
  // confirmed tool the model still has to answer.
  const Case cases[] = {
      {RecoveryAction::deliveringResponse, Tool::none, "It is 42.", "It is 42.", ""},
      {RecoveryAction::deliveringResponse, Tool::none, " \n", "Finished.", ""},
      {RecoveryAction::deliveringResponse, Tool::uncertain, "It is 42.", "Finished.",
       "Reconcile the available"},
      {RecoveryAction::continuingAfterTool, Tool::confirmed, "", "Finished.", "Continue from the confirmed"},
  };
  for (const Case& one : cases) {
    ScriptedModel model({test::failure(500, "{}"), test::say("Finished.")});
    TestRun run(model);
    const std::vector<ConversationFrame> history{
        InterruptedTurn{.user = {.text = "What is it?"}, .failed = true}};
    const RecoveryCheckpoint before{.assistant = one.saved, .action = one.action, .toolState = one.tool};
    const TurnResult result =
        turn::startTurn(run.host, run.options, {.history = history, .resume = true, .interrupted = &before});
    EXPECT_EQ(result.answer, one.answer);
    // True for the uncertain tool alone: its saved text was shown before the model was asked, so
    // the user sees "It is 42.Finished." The blank text is not shown, and the first case shows its
    // answer once.
    const bool shownFirst = one.saved.starts_with("It") && one.answer != one.saved;
    EXPECT_EQ(run.shown, (shownFirst ? one.saved : "") + one.answer);
    if (one.answer == one.saved) {
      EXPECT_TRUE(model.requests().empty());
    } else {
      EXPECT_TRUE(model.request(1).body.contains(one.told)) << "also when it has to be asked again";
    }
  }

  // The saved answer is that of the first case, but now a text of the user is waiting. So the
  // answer does not end the turn: the model is asked, with that answer in its request.
  ScriptedModel model({test::say("Finished.")});
  TestRun run(model);
  run.steering[SteeringBoundary::model] = "And why?";
  const RecoveryCheckpoint before{.assistant = "It is 42.", .action = RecoveryAction::deliveringResponse};
  EXPECT_EQ(turn::startTurn(run.host, run.options, {.resume = true, .interrupted = &before}).answer,
            "Finished.");
  EXPECT_TRUE(model.request(0).body.contains("It is 42.")) << "the user asks about it";
}

// What the next run reads is what this one has done, also when it was stopped between two tools.
TEST(Turn, IsKeptByItsSession) {
  ScriptedModel model({test::say("First I look.").call("note", "{}").call("note", "{}"),
                       test::say("Found it."), test::call("note", "{}").call("note", "{}")});
  TestRun run(model);
  TestFolder folder;
  const auto store = std::make_shared<sessions::SessionStore>(folder.path());
  auto session = sessions::Session::create(store, {.workspace = "/srv"}, {}).value();
  run.host.on.saveStep = [&](const RecoveryCheckpoint& turn) { return session->saveStep(turn); };
  run.host.on.commitTurn = [&](const ConversationFrame& turn) {
    // The run's history is fed here as well as the session, so that the second ask still reads the
    // first turn.
    run.history.push_back(turn);
    return session->commitTurn(turn);
  };
  EXPECT_EQ(run.ask("Look.").answer, "Found it.");
  run.cancel.emplace();
  run.duringTool = [&, calls = 0]() mutable -> Result<> {
    if (++calls == 1) return {};
    run.cancel->cancel();
    return fail(Error::Cancelled);
  };
  EXPECT_EQ(run.ask("Look again.").end, TurnEnd::interrupted);

  const std::string id = session->id();
  ASSERT_TRUE(session->close());
  // Opened anew from the store, so the checks read what was saved and not what the live session
  // held.
  session = sessions::Session::open(store, id, {}).value();
  const auto kept = session->load().value().history;
  ASSERT_EQ(kept.size(), 2u);
  const auto& first = std::get<AnsweredTurn>(kept[0]);
  EXPECT_EQ(first.assistant, "Found it.");
  // The turn had two answers but keeps one step: the final answer stands in the frame itself, as
  // `assistant`.
  ASSERT_EQ(first.turn.steps.size(), 1u);
  EXPECT_EQ(first.turn.steps[0].assistant, "First I look.");
  EXPECT_EQ(first.turn.steps[0].results.size(), 2u);
  EXPECT_TRUE(first.turn.summary);
  const auto& second = std::get<InterruptedTurn>(kept[1]);
  EXPECT_FALSE(second.failed);
  ASSERT_TRUE(second.call);
  ASSERT_EQ(second.turn.steps.size(), 1u);
  // Of the two calls that the model made, the step keeps the one that ended; the other stands in
  // `second.call`.
  EXPECT_EQ(second.turn.steps[0].calls.size(), 1u);
}

}  // namespace
}  // namespace tarv
