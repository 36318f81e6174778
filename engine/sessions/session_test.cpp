#include "engine/sessions/session.h"

#include <gmock/gmock.h>

#include <regex>

#include "engine/base/clock.h"
#include "engine/base/digest.h"
#include "engine/base/faulty_io.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/sessions/cancel_marks.h"
#include "engine/sessions/history.h"
#include "engine/sessions/testing.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

ToolCall call(std::string id, std::string name = "shell") {
  return {.id = std::move(id), .name = std::move(name), .arguments = R"({"command":"make"})"};
}

ToolResult result(const ToolCall& call, std::string output) {
  ToolResult result{
      .callId = call.id, .toolName = call.name, .output = std::move(output), .createdAtMs = 1718000000000};
  result.outputBytes = result.storedBytes = result.output.size();
  return result;
}

// What a result reads like after it was saved with the session.
ToolResult saved(ToolResult result) {
  result.outputHandle = "result-" + digest::sha256Hex(result.output) + ".txt";
  result.preview = result.output.substr(0, 4096);
  return result;
}

class SessionTest : public StoreTest {
 protected:
  std::unique_ptr<Session> create() {
    SessionSettings settings{.binding = SessionBinding{.model = {{}, "model-a"}}};
    auto session = Session::create(store_, {.workspace = "/srv/work", .host = SessionHost::ask}, settings);
    EXPECT_TRUE(session);
    return std::move(*session);
  }
  std::vector<ConversationFrame> reopened(const std::string& id) {
    auto session = Session::open(store_, id, {.host = SessionHost::ask});
    EXPECT_TRUE(session) << errorName(session ? Error::None : session.error());
    auto loaded = session ? (*session)->load() : fail(session.error());
    EXPECT_TRUE(loaded) << errorName(loaded ? Error::None : loaded.error());
    return loaded ? loaded->history : std::vector<ConversationFrame>();
  }
  // The engine dies; the session is opened again.
  std::vector<ConversationFrame> crash(std::unique_ptr<Session>& session) {
    std::string log = session->id() + "/log.jsonl";
    write("copy.jsonl", read(log));
    EXPECT_TRUE(session->close());
    write(log, read("copy.jsonl"));
    session = std::move(*Session::open(store_, session->id(), {}));
    return session->load()->history;
  }
  std::vector<std::string> kinds(const std::string& id) {
    std::vector<std::string> kinds;
    std::istringstream text(read(id + "/log.jsonl"));
    std::regex kind(R"re("kind":"(\w+)"(?:,"turn":\d+)?(?:,"(?:type|key|reason)":"(\w+)")?)re");
    std::smatch found;
    for (std::string line; std::getline(text, line);)
      if (std::regex_search(line, found, kind)) kinds.push_back(found[2].matched ? found[2] : found[1]);
    return kinds;
  }
};

// A turn with everything that a turn can hold.
AnsweredTurn richTurn() {
  AnsweredTurn turn{.user = {.text = "Build it\n\nand test it", .workId = "w1"}, .assistant = "Done."};
  TurnRecord& record = turn.turn;
  record.effort = ReasoningEffort{"high"};
  record.runtimeContext = {{"context one", "two"}};
  record.toolboxMenu = ToolboxMenu{"menu", 7};
  ToolCall make = call("c1");
  ToolCall edit = call("c2", "edit_file");
  ToolResult built = result(make, "ok \x01 \"quoted\" \xC3\xA9");
  built.process = ProcessOutcome{ProcessOutcome::Kind::exitCode, -1};
  ToolResult edited = result(edit, std::string(6000, 'e'));
  edited.failed = true;
  edited.displayOutput = "shown instead";
  edited.file = FilePresentation{
      .path = "a.cpp", .edited = true, .lines = {{"new", {}, 3, DiffLineKind::addition}}, .additions = 1};
  record.steps = {{.assistant = "I build.",
                   .calls = {make, edit},
                   .results = {saved(built), saved(edited)},
                   .replay = ProviderReplay{{{}, "model-a"}, "[1]"}},
                  {.assistant = "Half an answer", .replay = ProviderReplay{{{}, "model-a"}, "[2]"}}};
  record.contextNotes = {{.text = "rules changed", .afterSteps = 1, .sources = {{"AGENTS.md", 5}}}};
  record.steering = {{.text = "faster", .assistantPrefix = "So far", .afterSteps = 2}};
  record.modelCalls = {{.atMs = 5, .provider = "gateway", .model = "model-a", .inputTokens = 10},
                       {.atMs = 9,
                        .provider = "gateway",
                        .model = "model-a",
                        .afterSteps = 2,
                        .afterSteering = 1,
                        .estimate = RequestEstimate{1, 2, 3, "i", {}}}};
  record.files = {{.path = "a.cpp", .callId = "c2", .toolName = "edit_file", .action = FileAction::edit}};
  record.summary = TurnSummary{.startedAtMs = 1, .completedAtMs = 2, .inputExact = true};
  return turn;
}

// The same as the loop has it: the session has yet to save the outputs.
AnsweredTurn unsavedTurn() {
  AnsweredTurn turn = richTurn();
  for (ModelStep& step : turn.turn.steps)
    for (ToolResult& result : step.results) {
      result.outputHandle.clear();
      result.preview.reset();
    }
  return turn;
}

TEST_F(SessionTest, GivesBackATurnAsItWas) {
  auto session = create();
  std::string id = session->id();
  ASSERT_TRUE(session->commitTurn(unsavedTurn(), "de"));
  ASSERT_TRUE(session->close());
  EXPECT_THAT(
      kinds(id),
      ElementsAre("session_created", "prefs", "turn_started", "user", "turn_effort", "runtime_context",
                  "toolbox_menu", "model_call", "assistant", "tool_call", "tool_call", "tool_result",
                  "tool_result", "tool_display_output", "context_note", "assistant", "assistant", "steering",
                  "model_call", "assistant", "turn_end", "turn_committed", "language", "title", "closed"));
  EXPECT_THAT(reopened(id), ElementsAre(ConversationFrame(richTurn())));
}

TEST_F(SessionTest, RecordsATurnStepByStepOnce) {
  auto session = create();
  std::string id = session->id();
  AnsweredTurn turn = unsavedTurn();
  RecoveryCheckpoint progress{.user = turn.user};
  auto upTo = [&](std::size_t steps, bool running) {
    progress.turn = turn.turn;
    progress.turn.steps.resize(steps);
    std::erase_if(progress.turn.contextNotes, [&](auto& note) { return note.afterSteps >= steps; });
    std::erase_if(progress.turn.steering, [&](auto& entry) { return entry.afterSteps > steps - running; });
    std::erase_if(progress.turn.modelCalls,
                  [&](auto& call) { return call.afterSteps >= std::max<std::size_t>(steps, 1); });
    if (running) progress.turn.steps.back().results.clear();
    ASSERT_TRUE(session->saveStep(progress));
  };
  upTo(0, false);
  EXPECT_THAT(kinds(id), testing::Contains("user"));
  upTo(1, true);
  upTo(1, true);
  upTo(1, false);
  upTo(2, false);
  ASSERT_TRUE(session->commitTurn(turn));
  ASSERT_TRUE(session->close());
  auto written = kinds(id);
  EXPECT_EQ(std::ranges::count(written, "user"), 1);
  EXPECT_EQ(std::ranges::count(written, "tool_running"), 2);
  EXPECT_EQ(std::ranges::count(written, "tool_result"), 2);
  EXPECT_EQ(std::ranges::count(written, "superseded"), 0);
  EXPECT_THAT(reopened(id), ElementsAre(ConversationFrame(richTurn())));
}

TEST_F(SessionTest, ShowsItsHistoryFromTheEnd) {
  auto session = create();
  for (const char* text : {"one", "two", "three", "four", "five"})
    ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = text}, .assistant = "ok"}));
  LogSource source = session->source().value();
  std::vector<std::string> seen;
  std::optional<std::uint64_t> before;
  do {
    auto page = readHistoryPage(source, 2, before);
    ASSERT_TRUE(page);
    for (const ConversationFrame& frame : page->turns)
      seen.push_back(std::get<AnsweredTurn>(frame).user.text);
    before = page->earlier;
  } while (before);
  EXPECT_THAT(seen, ElementsAre("four", "five", "two", "three", "one"));
}

// What a compaction left: its summary, then the kept part of a turn and the turns after it.
TEST_F(SessionTest, OpensAtTheLatestCompaction) {
  auto session = create();
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = "one"}, .assistant = "1"}));
  ASSERT_TRUE(session->commitTurn(unsavedTurn()));
  ASSERT_TRUE(session->close());
  auto compact = [&](std::string_view kept) {
    auto journal = *SessionJournal::open(store_, session->id(), {});
    ASSERT_TRUE(journal->commit(
        {Compacted{.data = R"({"summary":"earlier","removed_turn_count":1,"compaction_count":1,)" +
                           std::string(kept) + "}"}}));
  };
  ConversationFrame summary = CompactedSummary{"earlier", 1, 1};
  AnsweredTurn rest = richTurn();
  rest.turn.steps.erase(rest.turn.steps.begin());
  rest.turn.contextNotes[0].afterSteps = 0;
  rest.turn.steering[0].afterSteps = 1;
  rest.turn.modelCalls.erase(rest.turn.modelCalls.begin());
  rest.turn.modelCalls[0].afterSteps = 1;
  compact(R"("keep_from_turn":2,"keep_tool_steps":1,"keep_steering":0)");
  EXPECT_THAT(reopened(session->id()), ElementsAre(summary, ConversationFrame(rest)));

  // A cut that doesn't fit the turn leaves it whole.
  compact(R"("keep_from_turn":2,"keep_tool_steps":9,"keep_steering":0)");
  EXPECT_THAT(reopened(session->id()), ElementsAre(summary, ConversationFrame(richTurn())));

  compact(R"("keep_from_turn":null,"keep_tool_steps":0,"keep_steering":0)");
  session = std::move(*Session::open(store_, session->id(), {}));
  AnsweredTurn next{.user = {.text = "three"}, .assistant = "3"};
  ASSERT_TRUE(session->commitTurn(next));
  ASSERT_TRUE(session->close());
  EXPECT_THAT(reopened(session->id()), ElementsAre(summary, ConversationFrame(next)));
}

TEST_F(SessionTest, WritesATurnAgainWhenItWasChanged) {
  auto session = create();
  AnsweredTurn turn = unsavedTurn();
  ASSERT_TRUE(session->saveStep({.user = turn.user, .turn = turn.turn}));
  turn.turn.steps[0].assistant = "Something else.";
  ASSERT_TRUE(session->commitTurn(turn));
  turn = richTurn();
  turn.turn.steps[0].assistant = "Something else.";
  ASSERT_TRUE(session->close());
  EXPECT_EQ(std::ranges::count(kinds(session->id()), "superseded"), 1);
  EXPECT_THAT(reopened(session->id()), ElementsAre(ConversationFrame(turn)));
}

// The engine dies while a command runs.
TEST_F(SessionTest, TellsWhatACrashCutOff) {
  auto session = create();
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = "one"}, .assistant = "1"}));
  TurnRecord running{.steps = {{.assistant = "I run it.", .calls = {call("c1")}}}};
  ASSERT_TRUE(session->saveStep({.user = {.text = "two"}, .turn = running}));
  auto history = crash(session);
  ASSERT_THAT(history, SizeIs(2));
  const auto& cut = std::get<InterruptedTurn>(history[1]);
  EXPECT_EQ(cut.user.text, "two");
  EXPECT_TRUE(cut.failed);
  ASSERT_THAT(cut.turn.steps, SizeIs(1));
  EXPECT_EQ(cut.turn.steps[0].assistant, "I run it.");
  EXPECT_EQ(cut.turn.steps[0].calls[0].id, "c1");
  EXPECT_EQ(cut.turn.steps[0].results[0].output, resumeNote::partlyRun);

  EXPECT_EQ(session->load()->cutOff, CutOffTurn{.crashes = 1});

  // The same prompt again goes on with that turn and takes its place.
  session->continueInterrupted(1);
  RetryStatusSnapshot retries{1, 2};
  ASSERT_TRUE(session->saveStep({.user = {.text = "two"}}));
  ASSERT_TRUE(session->saveCallStatus({.snapshot = retries}));
  ASSERT_THAT(crash(session), SizeIs(2));
  EXPECT_EQ(session->load()->cutOff, (CutOffTurn{2, retries}));
  session->continueInterrupted(2);
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = "two"}, .assistant = "2"}));
  history = session->load()->history;
  ASSERT_THAT(history, SizeIs(2));
  EXPECT_EQ(std::get<AnsweredTurn>(history[1]).assistant, "2");
  EXPECT_EQ(session->load()->cutOff, std::nullopt);
}

// Three calls of one answer, of which the first has ended.
class RunningCallsTest : public SessionTest {
 protected:
  RunningCallsTest() {
    record_.user.text = "Do all of it";
    record_.turn.steps = {{.assistant = "I do.",
                           .calls = {call("c1"), call("c2"), call("c3")},
                           .replay = ProviderReplay{{{}, "model-a"}, "[1]"}}};
    EXPECT_TRUE(session_->saveStep(record_));
    EXPECT_TRUE(session_->saveToolResult(first_));
  }
  ModelStep& step() { return record_.turn.steps[0]; }
  // What is left of the step when the user cancels it.
  InterruptedTurn cancelled() {
    std::erase_if(step().calls, [](const ToolCall& call) { return call.id != "c1"; });
    step().results = {first_};
    step().replay.reset();
    return {.user = record_.user, .call = call("c2"), .turn = record_.turn};
  }
  // What is read back, which names the saved outputs.
  ConversationFrame asSaved(InterruptedTurn turn) {
    turn.turn.steps[0].results[0] = saved(first_);
    return turn;
  }

  std::unique_ptr<Session> session_ = create();
  RecoveryCheckpoint record_;
  ToolResult first_ = result(call("c1"), "made");
};

TEST_F(RunningCallsTest, ACrashLosesNoResultThatWasReached) {
  auto history = crash(session_);
  ASSERT_THAT(history, SizeIs(1));
  const ModelStep& kept = recordOf(history[0])->steps.at(0);
  EXPECT_EQ(kept.assistant, "I do.");
  ASSERT_THAT(kept.results, SizeIs(3));
  EXPECT_EQ(kept.results[0], saved(first_));
  EXPECT_EQ(kept.results[1].output, resumeNote::partlyRun);
  EXPECT_EQ(kept.results[2].output, resumeNote::partlyRun);
}

TEST_F(RunningCallsTest, EachResultIsWrittenOnce) {
  step().results = {first_, result(call("c2"), "2"), result(call("c3"), "3")};
  ASSERT_TRUE(session_->saveToolResult(step().results[1]));
  ASSERT_TRUE(session_->saveStep(record_));
  AnsweredTurn turn{.user = record_.user, .assistant = "Done.", .turn = record_.turn};
  ASSERT_TRUE(session_->commitTurn(turn));
  ASSERT_TRUE(session_->close());
  auto written = kinds(session_->id());
  EXPECT_EQ(std::ranges::count(written, "tool_call"), 3);
  EXPECT_EQ(std::ranges::count(written, "tool_result"), 3);
  for (ToolResult& result : turn.turn.steps[0].results) result = saved(result);
  EXPECT_THAT(reopened(session_->id()), ElementsAre(ConversationFrame(turn)));
}

TEST_F(RunningCallsTest, ACancelKeepsWhatWasCutOff) {
  InterruptedTurn turn = cancelled();
  ASSERT_TRUE(session_->commitTurn(turn));
  ASSERT_TRUE(session_->close());
  EXPECT_EQ(std::ranges::count(kinds(session_->id()), "superseded"), 0);
  EXPECT_THAT(reopened(session_->id()), ElementsAre(asSaved(turn)));
}

TEST_F(RunningCallsTest, WhatTheLogCannotHoldBehindOpenCallsIsWrittenAnew) {
  InterruptedTurn turn = cancelled();
  turn.turn.contextNotes = {{.text = "rules changed", .afterSteps = 1}};
  ASSERT_TRUE(session_->commitTurn(turn));
  ASSERT_TRUE(session_->close());
  EXPECT_EQ(std::ranges::count(kinds(session_->id()), "superseded"), 1);
  EXPECT_THAT(reopened(session_->id()), ElementsAre(asSaved(turn)));
}

TEST_F(SessionTest, KeepsWhatStandsBesideTheConversation) {
  auto session = create();
  ASSERT_TRUE(session->commitTurn(InterruptedTurn{.user = {.text = std::string(resumeNote::unfinished)}}));
  ASSERT_TRUE(
      session->commitTurn(InterruptedTurn{.user = {.text = "  Fix the\tthing  "}, .assistant = "I be"}));
  ASSERT_TRUE(session->addUsage({.input = 5}));
  ASSERT_TRUE(session->addUsage({.input = 1, .output = 2}));
  PermissionState permissions{.nextGeneration = 2,
                              .rules = {{.id = 1,
                                         .generation = 1,
                                         .canonical = "make \xff",
                                         .digest = digest::sha256("make \xff"),
                                         .display = "make"}}};
  ASSERT_TRUE(session->setPermissions(permissions));
  SessionBinding binding{{{ProviderKind::custom, "mine", digest::sha256("x")}, "m"}, {"low"}, true, true};
  ASSERT_TRUE(session->setBinding(binding));
  ASSERT_TRUE(session->setWorkspace("/moved"));
  ASSERT_TRUE(session->saveNamed("compacted-M1.txt", "turn one"));
  auto name = session->saveResult("a long output");
  ASSERT_TRUE(name);
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = "go on"}, .assistant = "ok"}));
  ASSERT_TRUE(session->close());
  EXPECT_EQ(session->saveResult("x").error(), Error::BlobStoreClosed);

  session = std::move(*Session::open(store_, session->id(), {}));
  auto loaded = session->load();
  ASSERT_TRUE(loaded);
  EXPECT_EQ(loaded->settings.binding, binding);
  EXPECT_EQ(loaded->workspace, "/moved");
  EXPECT_EQ(loaded->settings.permissions, permissions);
  EXPECT_EQ(loaded->settings.title, "Fix the thing");
  EXPECT_FALSE(std::get<InterruptedTurn>(loaded->history[1]).failed);
  EXPECT_EQ(std::get<InterruptedTurn>(loaded->history[1]).assistant, "I be");
  EXPECT_THAT(session->savedNames(), ElementsAre("compacted-M1.txt"));
  EXPECT_EQ(session->readSaved("compacted-M1.txt"), "turn one");
  EXPECT_EQ(session->readSaved(*name), "a long output");
  EXPECT_EQ(session->readSaved("other").error(), Error::BlobNotFound);
  EXPECT_THAT(read(session->id() + "/log.jsonl"),
              testing::HasSubstr(
                  R"("key":"usage","value":{"input_tokens":6,"output_tokens":2,"cache_read_tokens":null,)"
                  R"("cache_write_tokens":null,"reasoning_tokens":null})"));
}

TEST_F(SessionTest, StoresLargeTextsAndImagesOnce) {
  auto session = create();
  std::string png = "\x89PNG" + std::string(300, '\xff');
  UserInput input{.text = std::string(300'000, 'a'),
                  .images = {{.id = 1,
                              .path = "a.png",
                              .mediaType = "image/png",
                              .snapshotSha256 = digest::sha256Hex(png),
                              .data = png}}};
  ASSERT_TRUE(session->storeImages(input));
  EXPECT_FALSE(input.images[0].data);
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = input, .assistant = "b"}));
  ASSERT_TRUE(session->close());
  EXPECT_THAT(list(session->id() + "/blobs"), SizeIs(2));
  EXPECT_LT(read(session->id() + "/log.jsonl").size(), 3000u);
  auto history = reopened(session->id());
  ASSERT_THAT(history, SizeIs(1));
  EXPECT_EQ(std::get<AnsweredTurn>(history[0]).user, input);
  EXPECT_EQ(fs::readFile(fs::here, input.images[0].blobPath), png);
}

TEST_F(SessionTest, GoesOnAfterALargeTextCouldNotBeStored) {
  std::unique_ptr<Session> session;
  UserInput input{.text = std::string(300'000, 'a')};
  bool stored = false;
  faultAtEveryChange(
      FaultyIo::Fault::fails, [&] { session = create(); },
      [&] { stored = session->saveStep({.user = input}).has_value(); },
      [&] {
        // Only after a failure of the log itself is the session lost for this run.
        auto ended = session->commitTurn(AnsweredTurn{.user = input, .assistant = "b"});
        EXPECT_TRUE(ended || ended.error() == Error::NoSpaceLeft) << errorName(ended.error());
      });
  EXPECT_TRUE(stored);
}

TEST_F(SessionTest, ACancelWaitsForNobodyAndIsNotedAllTheSame) {
  auto session = create();
  ASSERT_TRUE(session->saveStep({.user = {.text = "one"}}));
  const std::string large(30'000'000, 'x');
  std::atomic<bool> done = false;
  std::jthread busy([&] {
    EXPECT_TRUE(session->saveResult(large));
    done = true;
  });
  clock::sleepMs(20);
  session->markCancelled();
  EXPECT_FALSE(done);
  EXPECT_TRUE(cancelMarks::await(std::chrono::seconds(20)));
  EXPECT_THAT(kinds(session->id()), testing::Contains("turn_cancelling"));
}

TEST_F(SessionTest, AnOwedCancelMarkIsWrittenWhenTheSessionCloses) {
  auto session = create();
  ASSERT_TRUE(session->saveStep({.user = {.text = "one"}}));
  setenv("TARV_TEST_CANCEL_MARK_DEFERRED", "1", 1);
  session->markCancelled();
  ASSERT_TRUE(session->saveStep({.user = {.text = "one"}, .turn = {.steps = {{.assistant = "I do."}}}}));
  EXPECT_EQ(cancelMarks::sweepDeferred(), 1u);
  EXPECT_THAT(kinds(session->id()), testing::Not(testing::Contains("turn_cancelling")));
  ASSERT_TRUE(session->close());
  unsetenv("TARV_TEST_CANCEL_MARK_DEFERRED");
  EXPECT_EQ(cancelMarks::sweepDeferred(), 0u);
  EXPECT_THAT(kinds(session->id()), testing::IsSupersetOf({"turn_cancelling", "cancel"}));
}

TEST_F(SessionTest, CountsACancelledTurnAsCancelledAndAClosedOneAsCutOff) {
  auto session = create();
  ASSERT_TRUE(session->saveStep({.user = {.text = "one"}}));
  session->markCancelled();
  ASSERT_TRUE(session->close());
  session = std::move(*Session::open(store_, session->id(), {}));
  ASSERT_TRUE(session->saveStep({.user = {.text = "two"}}));
  session->holdTurnEnd();
  EXPECT_EQ(session->commitTurn(InterruptedTurn{.user = {.text = "two"}}).error(), Error::TurnEndHeld);
  ASSERT_TRUE(session->close());
  EXPECT_THAT(kinds(session->id()),
              ElementsAre("session_created", "prefs", "turn_started", "user", "turn_cancelling", "cancel",
                          "closed", "turn_started", "user", "turn_closing", "closed", "closed"));
}

}  // namespace
}  // namespace tarv::sessions
