/*
 * Tests forks, recoveries and removals against a store in a folder of its own. Most tests build a
 * session, change or damage it, and then compare the prompts that can be read back from the
 * result. The tests at the end repeat a recovery and a removal with a disk fault at one change
 * after another, and look at what a new store finds afterwards.
 */
#include "engine/sessions/copy.h"

#include <gmock/gmock.h>

#include "engine/base/files/faulty_io.h"
#include "engine/base/files/test_folder.h"
#include "engine/sessions/child_data.h"
#include "engine/sessions/list.h"
#include "engine/sessions/log_reader.h"
#include "engine/sessions/remove.h"
#include "engine/sessions/saved_session.h"
#include "engine/sessions/testing.h"
#include "engine/sessions/tool_files.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The long output of the tool is checked again in promptsOf, so a copy that loses or cuts it fails
// there. Whoever calls promptsOf on an answered turn needs this very output in its first step.
AnsweredTurn answered(std::string text) {
  AnsweredTurn turn{.user = {.text = std::move(text)}, .assistant = "Done."};
  const ToolCall made = call("c");
  turn.turn.steps = {{.calls = {made}, .results = {result(made, std::string(9000, '.'))}}};
  return turn;
}

std::vector<std::string> promptsOf(SessionStore& store, const std::string& id) {
  const auto saved = readSession(store, id);
  const auto history = saved ? readWholeHistory(saved->source, false) : fail(saved.error());
  // An error is answered as if it were the only prompt, so that a failed comparison shows its
  // name.
  if (!history) return {std::string(errorName(history.error()))};
  std::vector<std::string> prompts;
  for (const ConversationFrame& frame : history->frames) {
    prompts.push_back(inputOf(frame)->text);
    const auto* turn = std::get_if<AnsweredTurn>(&frame);
    if (turn) {
      EXPECT_EQ(turn->turn.steps.at(0).results.at(0).output, std::string(9000, '.'));
    }
  }
  return prompts;
}

class CopyTest : public SessionTest {
 protected:
  // A session with two turns, a subagent that worked in the first and one that works still.
  std::unique_ptr<Session> withAgents() {
    auto session = create();
    // Opens the turn "first", so that both subagents start while it runs. The commit further down
    // ends this same turn.
    EXPECT_TRUE(session->saveStep({.user = {.text = "first"}}));
    for (const std::string id : {"done", "busy"}) {
      auto agent = Session::create(store_, {.workspace = "/srv/work", .id = id, .parent = session->id()}, {});
      EXPECT_TRUE((*agent)->commitTurn(answered("for " + id)));
      EXPECT_TRUE(
          session->recordChildren({ChildSpawned{id, "w", R"({"agent":")" + id + R"(","purpose":"x"})"}}));
    }
    // With a report still due, this subagent would not be worth copying and the forks below would
    // count one instead of two. The other one gets no such record and stays open.
    EXPECT_TRUE(session->recordChildren(
        {ChildFinished{"done", "w", ChildOutcome::failed, R"({"failure":"no luck","report":false})"}}));
    EXPECT_TRUE(session->commitTurn(answered("first")));
    EXPECT_TRUE(session->commitTurn(answered("second")));
    return session;
  }
};

TEST_F(CopyTest, AForkHasTheFinishedTurnsAndTheSubagents) {
  auto session = withAgents();
  ASSERT_TRUE(session->setTitle("Lamp"));
  ASSERT_TRUE(fs::makePathRecursive(session->toolFolder() + "/logs/commands"));
  ASSERT_TRUE(fs::writeFile(fs::here, session->toolFolder() + "/logs/commands/a.log", "output"));
  // This turn never ends and the input waits for it; neither may show up in the fork, which has
  // two turns and no open input.
  ASSERT_TRUE(session->saveStep({.user = {.text = "still running"}}));
  ASSERT_TRUE(session->acceptInput("for the running turn"));

  const auto fork = forkSession(store_, session->id());
  ASSERT_TRUE(fork) << errorName(fork.error());
  // Only the turns "first" and "second" have ended.
  EXPECT_EQ(fork->turns, 2u);
  EXPECT_EQ(fork->agents, 2u);
  EXPECT_TRUE(fork->filesComplete);
  EXPECT_EQ(fs::readFile(fs::here, toolFolder(*store_, fork->id) + "/logs/commands/a.log"), "output");
  EXPECT_THAT(promptsOf(*store_, fork->id), ElementsAre("first", "second"));

  const SessionLogState state = readSession(*store_, fork->id)->log.state;
  EXPECT_EQ(state.text(SetKey::title), "Lamp (fork)");
  EXPECT_THAT(state.openInputs, IsEmpty());
  ASSERT_EQ(state.children.size(), 2u);
  // The children keep the order in which they were recorded: first the one that is done, then the
  // busy one.
  EXPECT_EQ(agentNameOf(state.children[0]), "done");
  // The outcome is failed, so the reason stays, and the text comes back as it was written.
  EXPECT_EQ(state.children[0].finishData, R"({"failure":"no luck","report":false})");
  // It was still open in the source, and its copy has nobody who runs it.
  EXPECT_EQ(state.children[1].outcome, ChildOutcome::cancelled);
  EXPECT_THAT(promptsOf(*store_, state.children[0].id), ElementsAre("for done"));
  // The copy must open with the fork as its parent, not the source.
  EXPECT_TRUE(Session::open(store_, state.children[1].id, {.parent = fork->id}));

  // A fork of the fork has the fork's own subagents.
  const auto second = forkSession(store_, fork->id);
  ASSERT_TRUE(second);
  EXPECT_EQ(second->agents, 2u);
  // The title already ends in " (fork)", so it gets no second one.
  EXPECT_EQ(readSession(*store_, second->id)->log.state.text(SetKey::title), "Lamp (fork)");
  EXPECT_EQ(forkSession(store_, "done").error(), Error::NotFound) << "is a subagent's";
}

TEST_F(CopyTest, RecoveryLeavesOutWhatIsDamaged) {
  auto session = create();
  const std::string id = session->id();
  // Nothing has been saved yet, so neither the store nor the previous format has a session to
  // read.
  EXPECT_EQ(recoverSession(store_, id).error(), Error::NotFound);
  ASSERT_TRUE(session->saveStep({.user = {.text = "first"}}));
  // Now there is a session, but its only turn is still open.
  EXPECT_EQ(recoverSession(store_, id).error(), Error::InvalidForkPoint);
  // The first of these ends the open turn, so the log holds three turns and not four.
  for (const char* text : {"first", "second", "third"}) ASSERT_TRUE(session->commitTurn(answered(text)));
  ASSERT_TRUE(session->close());
  std::string log = read(id + "/log.jsonl");
  // Five characters replace five, so the rest of the log stays at its offsets. One line with a
  // prompt becomes unreadable here, and the next statement does the same to the very first line of
  // the log.
  log.replace(log.find("\"text\":\"second\""), 5, "?????");
  log.replace(0, 5, "?????");
  write(id + "/log.jsonl", log);

  const auto copy = recoverSession(store_, id);
  ASSERT_TRUE(copy) << errorName(copy.error());
  EXPECT_EQ(copy->turns, 3u);
  EXPECT_THAT(copy->damagedTurns, testing::Contains("first"));  // whose next turn is lost with its prompt
  // The damaged first line can't tell the workspace any more.
  EXPECT_EQ(copy->workspace, "/srv/work") << "from the index";
  EXPECT_EQ(read(id + "/log.jsonl"), log) << "is only read";
  const auto saved = readSession(*store_, copy->id);
  ASSERT_TRUE(saved);
  std::uint64_t seq = 0;
  // The lines of the copy have to count 1, 2, 3 and so on without a gap, though the source has
  // lost two of its lines.
  LogReader reader(saved->source.log, {1, 0}, saved->source.end);
  while (const auto line = *reader.next()) EXPECT_EQ(line->head.seq, ++seq);
  // Had the reader stopped at a bad line, its end would lie before the end of the file.
  EXPECT_EQ(saved->source.end, *fs::fileLength(saved->source.log)) << "all lines are good";
}

// A disk that can't read the file with this text any more.
class BadSector final : public Io {
 public:
  Result<std::size_t> readAt(const native::Handle& file, std::span<char> buffer,
                             std::uint64_t offset) override {
    // The real read comes first, as only the text shows which file it is. The text must lie within
    // one read: split between two, it wouldn't be noticed.
    const auto got = Io::readAt(file, buffer, offset);
    return got && std::string_view(buffer.data(), *got).contains("<bad>") ? fail(Error::Io) : got;
  }
};

TEST_F(CopyTest, RecoveryPassesOverAFileThatTheDiskCannotRead) {
  auto session = create();
  ASSERT_TRUE(session->commitTurn(answered("first")));
  AnsweredTurn second = answered("second");
  // The length is there to put the answer into a file of its own. In the log, the marker would
  // make reads of the log fail as well.
  second.assistant = "<bad>" + std::string(300'000, '.');
  ASSERT_TRUE(session->commitTurn(second));
  ASSERT_TRUE(session->close());
  BadSector disk;
  // From here to the end of the test, reads go through this disk; the session was written and
  // closed without it.
  const runtime::UseIo use(disk);
  const auto copy = recoverSession(store_, session->id());
  ASSERT_TRUE(copy) << errorName(copy.error());
  // The second turn lacks its answer but keeps its prompt, by which it is named here.
  EXPECT_THAT(copy->damagedTurns, ElementsAre("second"));
  EXPECT_THAT(promptsOf(*store_, copy->id), testing::Contains("first"));
}

TEST_F(CopyTest, RemovingADamagedForkLeavesTheSubagentsOfItsSource) {
  auto session = withAgents();
  ASSERT_TRUE(session->close());
  const auto fork = forkSession(store_, session->id());
  ASSERT_TRUE(fork);
  std::string log = read(fork->id + "/log.jsonl");
  // Ruins the first line, so that the removal has to work with a damaged log.
  write(fork->id + "/log.jsonl", log.replace(0, 5, "?????"));
  // The two removed are the fork's own copies; the source's subagents must still be readable after
  // it.
  EXPECT_EQ(removeSession(*store_, fork->id), 2u);
  EXPECT_TRUE(readSession(*store_, "done"));
  EXPECT_TRUE(readSession(*store_, "busy"));
}

TEST_F(CopyTest, RemovingTakesTheSubagentsAlong) {
  auto session = withAgents();
  const std::string id = session->id();
  // The session is still open here. A subagent can't be removed by itself, which the next line
  // checks.
  EXPECT_EQ(removeSession(*store_, id).error(), Error::Busy);
  EXPECT_EQ(removeSession(*store_, "done").error(), Error::NotFound);
  ASSERT_TRUE(session->close());
  EXPECT_EQ(removeSession(*store_, id), 2u);
  // No folder of the session or of a subagent is left, only what belongs to the store itself.
  EXPECT_THAT(list(), ElementsAre(".tmp", ".trash", "index.jsonl", "index.lock"));
  EXPECT_THAT(list(".trash"), IsEmpty());
  EXPECT_THAT(listSessions(*store_, {})->sessions, IsEmpty());
  EXPECT_EQ(removeSession(*store_, id).error(), Error::NotFound);
}

// The disk fails, the process is killed or the power is cut at every change that a copy and a removal make.
class CopyFaultTest : public testing::TestWithParam<FaultyIo::Fault> {
 protected:
  // `change` meets the fault, `check` sees what is left. Each works on a new store, so that
  // nothing counts that was only kept in memory.
  void run(const std::function<void(const std::shared_ptr<SessionStore>&)>& change,
           const std::function<void(SessionStore&)>& check) {
    std::optional<TestFolder> home;
    faultAtEveryChange(
        GetParam(),
        [&] {
          // Preparing must not use up the fault or fail by it, so it has a disk of its own. Each
          // round starts with a new folder and the same closed session.
          runtime::UseIo use(quick_);
          home.emplace();
          auto store = std::make_shared<SessionStore>(home->path());
          auto session = Session::create(store, {.workspace = "/srv", .id = "source"}, {});
          for (const char* text : {"first", "second"}) ASSERT_TRUE((*session)->commitTurn(answered(text)));
          ASSERT_TRUE((*session)->close());
        },
        [&] { change(std::make_shared<SessionStore>(home->path())); },
        [&] {
          runtime::UseIo use(quick_);
          SessionStore store(home->path());
          check(store);
        });
  }

 private:
  FaultyIo quick_{INT_MAX, FaultyIo::Fault::fails};  // has no fault and waits for no disk
};

TEST_P(CopyFaultTest, EverySessionThatIsListedIsWhole) {
  std::string copied;
  run(
      [&](const auto& store) {
        const auto copy = recoverSession(store, "source");
        // If no copy was reported, the check reads the source instead, which must be whole in
        // either case.
        copied = copy ? copy->id : "source";
      },
      [&](SessionStore& store) {
        EXPECT_THAT(promptsOf(store, copied), ElementsAre("first", "second"));
        const auto page = listSessions(store, {});
        ASSERT_TRUE(page);
        EXPECT_THAT(page->sessions, testing::Contains(testing::Field(&ListedSession::id, "source")));
        // A copy may be listed although its recovery reported an error; then it has to be whole as
        // well.
        for (const ListedSession& session : page->sessions)
          EXPECT_THAT(promptsOf(store, session.id), ElementsAre("first", "second"));
      });
  EXPECT_NE(copied, "source");  // the last round had no fault
}

TEST_P(CopyFaultTest, ASessionIsRemovedWholeOrNotAtAll) {
  bool removed = false;
  run([&](const auto& store) { removed = removeSession(*store, "source").has_value(); },
      [&](SessionStore& store) {
        const auto page = listSessions(store, {});
        ASSERT_TRUE(page);
        // A reported removal must leave an empty list. After an error the session may be gone or
        // still there, but if it is listed, both turns must be readable.
        EXPECT_TRUE(!removed || page->sessions.empty());
        for (const ListedSession& session : page->sessions)
          EXPECT_THAT(promptsOf(store, session.id), ElementsAre("first", "second"));
      });
  // Holds the result of the last round, which had no fault.
  EXPECT_TRUE(removed);
}

INSTANTIATE_TEST_SUITE_P(Disk, CopyFaultTest,
                         testing::Values(FaultyIo::Fault::fails, FaultyIo::Fault::stops,
                                         FaultyIo::Fault::powerCut));

}  // namespace
}  // namespace tarv::sessions
