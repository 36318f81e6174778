/*
 * Writes turns, settings and blobs through a Session, closes it and compares what comes back when
 * the log is opened again. Most of the comparisons rest on two forms of one turn: unsavedTurn is
 * handed in, richTurn has to come back. Between writing and reading, some tests damage the log or
 * the blobs, append compactions directly through the journal or let changes to the disk fail.
 * Others look at the kinds of the records, to see that nothing was written twice or in the wrong
 * order.
 */
#include "engine/sessions/session.h"

#include <gmock/gmock.h>

#include "engine/base/digest/digest.h"
#include "engine/base/files/faulty_io.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/sessions/history.h"
#include "engine/sessions/testing.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// A turn with everything that a turn can hold.
AnsweredTurn richTurn() {
  AnsweredTurn turn{.user = {.text = "Build it\n\nand test it", .workId = "w1"}, .assistant = "Done."};
  TurnRecord& record = turn.turn;
  record.effort = ReasoningEffort{"high"};
  record.runtimeContext = {{"context one", "two"}};
  record.toolboxMenu = ToolboxMenu{"menu", 7};
  ToolCall make = call("c1");
  ToolCall edit = call("c2", "edit_file");
  // A control character, quotes and a two-byte UTF-8 character: the output must survive being
  // written as JSON and read back.
  ToolResult built = result(make, "ok \x01 \"quoted\" \xC3\xA9");
  built.process = ProcessOutcome{ProcessOutcome::Kind::exitCode, -1};
  ToolResult edited = result(edit, std::string(6000, 'e'));
  edited.failed = true;
  edited.displayOutput = "shown instead";
  edited.file = FilePresentation{
      .path = "a.cpp", .edited = true, .lines = {{"new", {}, 3, DiffLineKind::addition}}, .additions = 1};
  // Only the first step has calls and results. With "So far" from the steering and the final
  // "Done." the turn holds four assistant texts, and the log is expected to hold four assistant
  // records.
  record.steps = {{.assistant = "I build.",
                   .calls = {make, edit},
                   .results = {saved(built), saved(edited)},
                   .replay = ProviderReplay{{{}, "model-a"}, "[1]"}},
                  {.assistant = "Half an answer", .replay = ProviderReplay{{{}, "model-a"}, "[2]"}}};
  // The positions count finished steps: this note belongs between the first step and the second,
  // the steering below after both. The expected order of the records depends on them.
  record.contextNotes = {{.text = "rules changed", .afterSteps = 1, .sources = {{"AGENTS.md", 5}}}};
  record.steering = {{.text = "faster", .assistantPrefix = "So far", .afterSteps = 2}};
  // The first call has no position and so stands before all steps. The second comes after two
  // steps and one steering, which puts its record right behind the steering.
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
      // Committing has to fill in both again, since the tests compare what they read back with
      // richTurn.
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
  // The order matters as much as the kinds: results follow all calls of their step, the note
  // precedes the second step, and the language and the title come after the turn is committed.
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
  // Saves the turn as it stood after so many steps, leaving out what came later. With `running`
  // the last of these steps still waits for its results, so `steps` must then be at least 1.
  auto upTo = [&](std::size_t steps, bool running) {
    progress.turn = turn.turn;
    progress.turn.steps.resize(steps);
    // The note after step 1 is left out until the second step is there, since 1 >= 1 removes it.
    std::erase_if(progress.turn.contextNotes, [&](auto& note) { return note.afterSteps >= steps; });
    // A running step doesn't count as finished, hence one less. The steering after step 2 stays
    // only in the call with two finished steps.
    std::erase_if(progress.turn.steering, [&](auto& entry) { return entry.afterSteps > steps - running; });
    // At least 1, so that the call before the first step is there even with no steps. The one
    // after step 2 is removed each time, as 2 >= 2, and reaches the log only with commitTurn.
    std::erase_if(progress.turn.modelCalls,
                  [&](auto& call) { return call.afterSteps >= std::max<std::size_t>(steps, 1); });
    if (running) progress.turn.steps.back().results.clear();
    ASSERT_TRUE(session->saveStep(progress));
  };
  upTo(0, false);
  EXPECT_THAT(kinds(id), testing::Contains("user"));
  // The same state twice: the second save must add nothing. That is why two calls give two
  // "tool_running" records below, not four.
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
  // Each save only extended what was written before, so no part of the turn had to be replaced.
  EXPECT_EQ(std::ranges::count(written, "superseded"), 0);
  EXPECT_THAT(reopened(id), ElementsAre(ConversationFrame(richTurn())));
}

// One flipped bit costs a record, never the conversation.
TEST_F(SessionTest, ADamagedRecordOrBlobCostsNothingElse) {
  auto session = create();
  const std::string id = session->id();
  const auto turn = [](std::string prompt) {
    AnsweredTurn turn = unsavedTurn();
    turn.user.text = std::move(prompt);
    return turn;
  };
  for (const char* prompt : {"first", "second", "third"}) ASSERT_TRUE(session->commitTurn(turn(prompt)));
  ASSERT_TRUE(session->close());
  const std::string whole = read(id + "/log.jsonl");
  // Starts at the second line; the first one stays intact.
  std::size_t line = whole.find('\n') + 1;
  for (std::size_t end; (end = whole.find('\n', line)) != whole.npos; line = end + 1) {
    if (whole.find("turn_committed", end) == whole.npos) break;  // what follows the last turn is cut off
    // Every round starts from the undamaged log, so exactly one line is damaged at a time and the
    // previous round's fourth turn is gone.
    std::string damaged = whole;
    // Flips the lowest bit of the byte in the middle of the line. The line breaks stay where they
    // are unless the flip makes a new one.
    damaged[(line + end) / 2] ^= 1;
    write(id + "/log.jsonl", damaged);
    session = std::move(*Session::open(store_, id, {}));
    const auto loaded = session->load();
    ASSERT_TRUE(loaded) << errorName(loaded.error());
    // All three turns are still there, whichever record was hit. At most one of them may count as
    // damaged, and the last one must still have steps.
    ASSERT_GE(loaded->history.size(), 3u) << whole.substr(line, end - line);
    EXPECT_LE(loaded->damagedTurns.size(), 1u);
    EXPECT_FALSE(recordOf(loaded->history.back())->steps.empty()) << whole.substr(line, 80);
    // A damaged log must also take new turns, and the new one must be the last when it is read
    // again.
    ASSERT_TRUE(session->commitTurn(turn("fourth"))) << whole.substr(line, 80);
    ASSERT_TRUE(session->close());
    EXPECT_EQ(inputOf(reopened(id).back())->text, "fourth");
  }
  write(id + "/log.jsonl", whole);
  // Now the log is whole and every blob is damaged. The turns must still be there, even if their
  // large texts are not.
  for (const std::string& blob : list(id + "/blobs")) write(id + "/blobs/" + blob, "damaged");
  EXPECT_THAT(reopened(id), SizeIs(3));
}

TEST_F(SessionTest, ShowsItsHistoryFromTheEnd) {
  auto session = create();
  for (const char* text : {"one", "two", "three"})
    ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = text}, .assistant = "ok"}));
  LogSource source = session->source().value();
  std::vector<std::string> seen;
  const ReplaySink sink{.turn = [&](ConversationFrame frame, std::uint64_t) -> Result<> {
    seen.push_back(std::get<AnsweredTurn>(frame).user.text);
    return {};
  }};
  std::uint64_t end = source.end;
  // Each round finds the start of the last turn before `end` and replays only that turn. Moving
  // `end` back to this start leads to the turn before it; without that the loop would find the
  // same one forever. It stops when previousTurn has nothing more.
  while (const auto start = previousTurn(source, end).value()) {
    ASSERT_TRUE(replayLog(source, *start, sink, end));
    end = start->offset;
  }
  EXPECT_THAT(seen, ElementsAre("three", "two", "one"));
}

// What a compaction left: its summary, then the kept part of a turn and the turns after it.
TEST_F(SessionTest, OpensAtTheLatestCompaction) {
  auto session = create();
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = "one"}, .assistant = "1"}));
  ASSERT_TRUE(session->commitTurn(unsavedTurn()));
  ASSERT_TRUE(session->close());
  // Appends the record through the journal, past Session::compact, so that the test can choose any
  // cut, even one that doesn't fit.
  auto compact = [&](std::string_view kept) {
    auto journal = *SessionJournal::open(store_, session->id(), {});
    ASSERT_TRUE(journal->commit(
        {Compacted{.data = R"({"summary":"earlier","removed_turn_count":1,"compaction_count":1,)" +
                           std::string(kept) + "}"}}));
  };
  ConversationFrame summary = CompactedSummary{"earlier", 1, 1};
  // What is left of the turn without its first step. All positions move down by one: the note from
  // 1 to 0, the steering and the second model call from 2 to 1. The first model call belonged to
  // the removed part.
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
  // The turn has two steps, so nine can't be skipped. The earlier compaction has no effect any
  // more: its cut would have removed the first step.
  EXPECT_THAT(reopened(session->id()), ElementsAre(summary, ConversationFrame(richTurn())));

  // Nothing is kept from before, so the history is the summary alone until the next turn is
  // committed.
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
  // This step is in the log already with another text. The commit has to mark the old version as
  // superseded, once, and write the turn anew.
  turn.turn.steps[0].assistant = "Something else.";
  ASSERT_TRUE(session->commitTurn(turn));
  turn = richTurn();
  turn.turn.steps[0].assistant = "Something else.";
  ASSERT_TRUE(session->close());
  EXPECT_EQ(std::ranges::count(kinds(session->id()), "superseded"), 1);
  EXPECT_THAT(reopened(session->id()), ElementsAre(ConversationFrame(turn)));
}

TEST_F(SessionTest, KeepsWhatStandsBesideTheConversation) {
  auto session = create();
  // This input is only a note to resume, so it must not give the session its title. That comes
  // from the next one, with the spaces trimmed and the tab turned into a space: "Fix the thing".
  ASSERT_TRUE(session->commitTurn(InterruptedTurn{.user = {.text = std::string(resumeNote::unfinished)}}));
  ASSERT_TRUE(
      session->commitTurn(InterruptedTurn{.user = {.text = "  Fix the\tthing  "}, .assistant = "I be"}));
  // Usage adds up over the calls: 5 and 1 give the 6 input tokens expected in the log at the end.
  // Counts that were never given stay null there.
  ASSERT_TRUE(session->addUsage({.input = 5}));
  ASSERT_TRUE(session->addUsage({.input = 1, .output = 2}));
  // The rule holds a byte that is not valid UTF-8. It must come back unchanged, or it would no
  // longer match its digest.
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
  // A closed session refuses the text, with the error that blobFailure makes of SessionClosed.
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
  // Only what saveNamed stored is listed. The text from saveResult can still be read below,
  // because its name contains the blob's id.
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
  // The image's bytes are taken out of the input once they are stored; from then on it refers to
  // the blob.
  EXPECT_FALSE(input.images[0].data);
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = input, .assistant = "b"}));
  const std::string blobs = session->id() + "/blobs/";
  std::string text = list(blobs)[0];
  // There are two blobs, the image and the long text, and either may be listed first. The image is
  // known by its digest, so the other one is the text.
  if (text == digest::sha256Hex(png)) text = list(blobs)[1];
  write(blobs + text, "cut off");  // by a power failure
  // The same text again: the commit must notice that the blob is cut off and write it whole. Both
  // turns share it, so the first one can be read again too.
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = input, .assistant = "c"}));
  ASSERT_TRUE(session->close());
  EXPECT_THAT(list(blobs), SizeIs(2));
  // The log stays far below the 300,000 bytes of the text, so it can only refer to it.
  EXPECT_LT(read(session->id() + "/log.jsonl").size(), 3000u);
  auto history = reopened(session->id());
  ASSERT_THAT(history, SizeIs(2));
  EXPECT_EQ(std::get<AnsweredTurn>(history[0]).user, input);
  EXPECT_EQ(fs::readFile(fs::here, input.images[0].blobPath), png);

  std::string damaged = read(blobs + text);
  // The length stays the same and only one bit differs, so the size alone wouldn't show the
  // damage. Both turns use this blob and both are reported as damaged, but neither disappears from
  // the history.
  damaged[1000] ^= 1;
  write(blobs + text, damaged);
  const auto opened = Session::open(store_, session->id(), {});
  ASSERT_TRUE(opened);
  const auto loaded = (*opened)->load();
  ASSERT_TRUE(loaded);
  EXPECT_THAT(loaded->history, SizeIs(2));
  EXPECT_THAT(loaded->damagedTurns, SizeIs(2));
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
        // The turn is either accepted or refused for lack of space. Any other error would mean
        // that the failed blob left the session in a bad state.
        EXPECT_TRUE(ended || ended.error() == Error::NoSpaceLeft) << errorName(ended.error());
      });
  // Holds the result of the last round, which must have got through without a failure.
  EXPECT_TRUE(stored);
}

}  // namespace
}  // namespace tarv::sessions
