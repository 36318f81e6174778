/*
 * Runs journals on a store folder and checks both their answers and the bytes they leave. The
 * fixture creates and opens them as the ask host and returns a log without its varying parts.
 * Several tests overwrite log.jsonl between two openings; the journal must be closed by then, as
 * an open one holds the lock and writes at its own offset. The cases go from the rules of a turn
 * through damaged logs and a newer format version to snapshots.
 */
#include "engine/sessions/journal.h"

#include <gmock/gmock.h>

#include <regex>

#include "engine/sessions/line.h"
#include "engine/sessions/testing.h"
#include "native/process.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;

class JournalTest : public StoreTest {
 protected:
  std::unique_ptr<SessionJournal> create() {
    auto journal = SessionJournal::create(store_, {.workspace = "/srv/work", .host = SessionHost::ask});
    EXPECT_TRUE(journal);
    return std::move(*journal);
  }
  // Names no parent, so it can't open a subagent's session. After a failure it returns null, which
  // the caller must not use.
  std::unique_ptr<SessionJournal> open(const std::string& id) {
    auto journal = SessionJournal::open(store_, id, {.host = SessionHost::ask});
    EXPECT_TRUE(journal) << errorName(journal ? Error::None : journal.error());
    return journal ? std::move(*journal) : nullptr;
  }

  // The log's lines without what changes from run to run.
  std::vector<std::string> log(const std::string& id) {
    std::vector<std::string> lines;
    std::istringstream text(read(id + "/log.jsonl"));
    for (std::string line; std::getline(text, line);) {
      // getline drops the line break, so it is put back for the check. The check comes before the
      // replacements, which take the CRC out of the line.
      EXPECT_TRUE(verifyLineCrc(line + "\n")) << line;
      line = std::regex_replace(line, std::regex(R"("ts":\d+,|,"crc":"\w+")"), "");
      lines.push_back(std::regex_replace(line, std::regex(id), "ID"));
    }
    return lines;
  }
};

TEST_F(JournalTest, AppearsWithItsFirstTurnAndKeepsEveryRecord) {
  auto journal = create();
  EXPECT_EQ(journal->id().size(), 12u);
  // No turn has begun, so the setting is held in memory and the store stays empty.
  ASSERT_TRUE(journal->commit({SetValue{SetKey::prefs, R"({"model":"m"})", {}}}));
  EXPECT_TRUE(list().empty());
  ASSERT_TRUE(journal->commit({TurnStarted{}, Item{0, "user", R"({"text":"hi"})", {}}}));
  EXPECT_THAT(list(), testing::UnorderedElementsAre(".tmp", journal->id(), "index.jsonl", "index.lock"));
  EXPECT_THAT(list(journal->id()), ElementsAre("blobs", "lock", "log.jsonl"));
  EXPECT_TRUE(list(".tmp").empty());
  EXPECT_EQ(read(journal->id() + "/lock"), std::to_string(native::ownPid()) + "\n");
  EXPECT_TRUE(probeLive(**store_->root(), journal->id())->live);

  ASSERT_TRUE(journal->commit({TurnCommitted{}}));
  ASSERT_TRUE(journal->close());
  // The created record has number 1 although the setting was committed earlier: held entries are
  // numbered from max(0, 1) + 1 = 2. The turn and its message follow as 3 and 4, its end as 5, and
  // close adds 6.
  EXPECT_THAT(
      log(journal->id()),
      ElementsAre(
          R"({"v":1,"seq":1,"kind":"session_created","id":"ID","workspace":"/srv/work","role":"root",)"
          R"("host":"ask"})",
          R"({"v":1,"seq":2,"kind":"set","key":"prefs","value":{"model":"m"}})",
          R"({"v":1,"seq":3,"kind":"turn_started","turn":1})",
          R"({"v":1,"seq":4,"kind":"item","turn":1,"type":"user","data":{"text":"hi"}})",
          R"({"v":1,"seq":5,"kind":"turn_committed","turn":1})", R"({"v":1,"seq":6,"kind":"closed"})"));
  EXPECT_EQ(read(journal->id() + "/lock"), "");
  EXPECT_FALSE(probeLive(**store_->root(), journal->id())->live);
  EXPECT_EQ(journal->commit({TurnStarted{}}).error(), Error::SessionClosed);

  auto index = IndexFile::read(**store_->root());
  ASSERT_TRUE(index);
  const IndexedSession* entry = index->find(journal->id());
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->turns, 1u);
  EXPECT_EQ(entry->workspace, "/srv/work");
  // The index is updated after the log's handle is gone, so this is the size that close noted,
  // with the closed record included.
  EXPECT_EQ(entry->log, read(journal->id() + "/log.jsonl").size());
  EXPECT_EQ(entry->opened[1], entry->updated);
}

TEST_F(JournalTest, RefusesWhatWouldBreakTheLifeOfATurn) {
  auto journal = create();
  EXPECT_EQ(journal->commit({Item{0, "user", "{}", {}}}).error(), Error::InvalidTransition);
  ASSERT_TRUE(journal->commit({TurnStarted{}}));
  std::string before = read(journal->id() + "/log.jsonl");
  // Bad content gives InvalidArgument; a wrong order or a blob that isn't stored gives
  // InvalidTransition. In the fourth case the commit ends the turn, so the interruption after it
  // has none to end.
  const std::pair<std::vector<LogRecord>, Error> cases[] = {
      {{}, Error::InvalidArgument},
      {{TurnStarted{}}, Error::InvalidTransition},
      {{TurnCancelling{}, TurnCancelling{}}, Error::InvalidTransition},
      {{TurnCommitted{}, TurnInterrupted{}}, Error::InvalidTransition},
      {{ChildFinished{"c", "w", ChildOutcome::ok, {}}}, Error::InvalidTransition},
      {{ChildSpawned{"c", "w", {}}, ChildSpawned{"c", "w", {}}}, Error::InvalidTransition},
      {{Item{0, "User", "{}", {}}}, Error::InvalidArgument},
      {{Item{0, "user", "{", {}}}, Error::InvalidArgument},
      {{Item{0, "user", "{}", {std::string(64, 'a')}}}, Error::InvalidTransition},
      {{SetValue{SetKey::language, "\"" + std::string(25, 'x') + "\"", {}}}, Error::InvalidArgument},
      {{SetValue{SetKey::title, "1", {}}}, Error::InvalidArgument},
      {{Closed{}}, Error::InvalidArgument}};
  for (const auto& [entries, error] : cases) EXPECT_EQ(journal->commit(entries).error(), error);
  // A refused batch must write nothing and leave no trace in the state, or the valid batch below
  // would fail.
  EXPECT_EQ(read(journal->id() + "/log.jsonl"), before);
  // The rules follow the batch entry by entry: c may be spawned again as w2 because w has
  // finished, and a turn may start right after the commit. w2 stays open past the end of its turn.
  EXPECT_TRUE(journal->commit({ChildSpawned{"c", "w", {}}, ChildFinished{"c", "w", ChildOutcome::ok, {}},
                               ChildSpawned{"c", "w2", {}}, TurnCommitted{}, TurnStarted{}}));
}

TEST_F(JournalTest, GoesOnWhereItWasLeft) {
  auto journal = create();
  std::string id = journal->id();
  ASSERT_TRUE(journal->commit({TurnStarted{}, Item{0, "user", "{}", {}}, TurnCommitted{}, TurnStarted{}}));
  EXPECT_EQ(SessionJournal::open(store_, id, {.lockWaitMs = 0}).error(), Error::Busy);
  ASSERT_TRUE(journal->close());  // with the second turn open

  journal = open(id);
  EXPECT_EQ(journal->state().lastInterrupted->reason, InterruptReason::closed);
  // close takes the reason from the cancel mark, so this turn ends as cancelled although it was
  // closing that ended it.
  ASSERT_TRUE(journal->commit({TurnStarted{}, TurnCancelling{}}));
  ASSERT_TRUE(journal->close());
  EXPECT_EQ(open(id)->state().lastInterrupted->reason, InterruptReason::cancel);

  auto child =
      SessionJournal::create(store_, {.workspace = "/srv/work", .host = SessionHost::ask, .parent = id});
  const std::string childId = (*child)->id();
  ASSERT_TRUE((*child)->commit({TurnStarted{}, TurnCommitted{}}));
  ASSERT_TRUE((*child)->close());
  EXPECT_EQ(SessionJournal::open(store_, childId, {}).error(), Error::ChildSession);
  EXPECT_TRUE(SessionJournal::open(store_, childId, {.parent = id}));
  EXPECT_EQ(SessionJournal::open(store_, "nobody", {}).error(), Error::NotFound);
  EXPECT_EQ(SessionJournal::open(store_, "../x", {}).error(), Error::NotFound);
}

// What a killed engine, a full disk or a bad sector leave at the end of a log.
TEST_F(JournalTest, OpensALogWithASpoiltEnd) {
  auto journal = create();
  std::string id = journal->id();
  ASSERT_TRUE(journal->commit({TurnStarted{}, TurnCommitted{}, TurnStarted{}, Item{0, "user", "{}", {}}}));
  ASSERT_TRUE(journal->close());
  std::string whole = read(id + "/log.jsonl");
  // The search starts before the final line break and so finds the one ahead of the last line.
  // That line is the closed record; the open turn's interruption stands before it and stays whole.
  std::size_t lastLine = whole.rfind('\n', whole.size() - 2) + 1;

  // The first cut removes the line altogether, the later ones leave a part of it. The journal that
  // open returns is destroyed within the check, which frees the lock for the next round.
  for (std::size_t cut = lastLine; cut < whole.size(); cut += 7) {
    write(id + "/log.jsonl", whole.substr(0, cut));
    EXPECT_EQ(open(id)->state().committed, 1u) << cut;
  }
  for (std::size_t at = lastLine; at < whole.size(); at += 7) {
    std::string flipped = whole;
    flipped[at] ^= 1;
    write(id + "/log.jsonl", flipped);
    EXPECT_EQ(open(id)->state().committed, 1u) << at;
  }
  write(id + "/log.jsonl", whole + std::string(5000, '\0'));
  EXPECT_EQ(open(id)->state().committed, 1u);
  // log checks the CRC of each line, so zeros left behind would fail here.
  log(id);  // nothing of it is left

  EXPECT_THAT(read(id + "/log.cut"), testing::HasSubstr(std::string(5000, '\0')));
}

// Whichever record is hit, the others stay, and the log is left as it is.
TEST_F(JournalTest, DamageBeforeAFinishedTurnStaysLocal) {
  auto journal = create();
  std::string id = journal->id();
  for (int turn = 0; turn < 4; ++turn)
    ASSERT_TRUE(journal->commit({TurnStarted{}, Item{0, "user", "{}", {}}, TurnCommitted{}}));
  ASSERT_TRUE(journal->close());
  const std::string whole = read(id + "/log.jsonl");
  // The line break ahead of the last turn_committed. Each hit lands before it, so a good end of a
  // turn still follows the damage, which can't pass for a torn end.
  const std::size_t last = whole.rfind('\n', whole.rfind("turn_committed"));
  for (std::size_t at = 5; at < last; at += 31) {
    std::string damaged = whole;
    damaged[at] ^= 1;
    write(id + "/log.jsonl", damaged);
    journal = open(id);
    // One changed bit spoils one of the four commits at worst, which leaves 3; the turn committed
    // below brings that to 4.
    EXPECT_GE(journal->state().committed, 3u) << at;
    EXPECT_EQ(journal->workspace(), "/srv/work") << at;
    // Opening may add lines, such as the interruption of a turn whose commit was hit, but must not
    // cut or rewrite what is there.
    EXPECT_TRUE(read(id + "/log.jsonl").starts_with(damaged)) << at;
    ASSERT_TRUE(journal->commit({TurnStarted{}, TurnCommitted{}}));
    ASSERT_TRUE(journal->close());
    EXPECT_GE(open(id)->state().committed, 4u) << at;
  }
}

TEST_F(JournalTest, LeavesTheLogOfANewerTarvAlone) {
  auto journal = create();
  std::string id = journal->id();
  ASSERT_TRUE(journal->commit({TurnStarted{}, TurnCommitted{}}));
  ASSERT_TRUE(journal->close());
  std::string newer;
  std::istringstream text(read(id + "/log.jsonl"));
  for (std::string line; std::getline(text, line);) {
    line += '\n';
    const std::size_t start = newer.size();
    // The version is changed in the text without its CRC and a new CRC is added, so the version is
    // the only reason left to refuse the log.
    newer +=
        std::regex_replace(std::string(verifyLineCrc(line).value()), std::regex(R"("v":\d+)"), R"("v":3)");
    ASSERT_TRUE(appendLineCrc(newer, start));
  }
  write(id + "/log.jsonl", newer);
  EXPECT_EQ(SessionJournal::open(store_, id, {}).error(), Error::UnsupportedVersion);
  // The load fails before the step that could cut the log, and closing a failed journal writes
  // nothing.
  EXPECT_EQ(read(id + "/log.jsonl"), newer);
}

TEST_F(JournalTest, WritesSnapshotsSoThatOpeningReadsLittle) {
  auto journal = create();
  std::string id = journal->id();
  // This is 1,011 bytes of data a turn and 101,100 in 100 turns, enough to pass the snapshot
  // interval of 65,536 bytes; a second snapshot would need as much again after the first.
  std::string text = R"({"text":")" + std::string(1000, 'x') + "\"}";
  for (int turn = 0; turn < 100; ++turn)
    ASSERT_TRUE(journal->commit({TurnStarted{}, Item{0, "user", text, {}}, TurnCommitted{}}));
  ASSERT_TRUE(journal->close());
  auto lines = log(id);
  EXPECT_EQ(
      std::ranges::count_if(lines, [](const auto& line) { return line.contains("\"kind\":\"snapshot\""); }),
      1);
  journal = open(id);
  // Counts the turns folded into the snapshot together with those read after it.
  EXPECT_EQ(journal->state().committed, 100u);
  ASSERT_TRUE(journal->commit({TurnStarted{}}));
}

}  // namespace
}  // namespace tarv::sessions
