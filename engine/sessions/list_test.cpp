/*
 * Tests the index's line format, the cursors, and listing and resuming on a real store in a test
 * folder. The first tests work on texts alone; those on ListTest save sessions, then damage, move
 * or replace files and see what a listing or a resume makes of it. Sessions hold a lock while
 * their object lives, so many steps depend on when one is let go.
 */
#include "engine/sessions/list.h"

#include <gmock/gmock.h>

#include <latch>

#include "engine/base/files/test_folder.h"
#include "engine/sessions/journal.h"
#include "engine/sessions/line.h"
#include "engine/sessions/open.h"
#include "engine/sessions/testing.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

IndexedSession entry(std::string id, std::uint64_t updated = 9) {
  // The quotes in the workspace make each line built from this entry need escaping.
  return {.id = std::move(id), .workspace = "/srv/\"w\"", .created = 5, .updated = updated, .turns = 2};
}

std::string indexLine(const IndexedSession& entry) {
  std::string line;
  EXPECT_TRUE(writeIndexLine(line, entry));
  return line;
}

// The desktop application reads and writes the same lines.
TEST(SessionIndex, WritesLinesToTheByte) {
  IndexedSession all = entry("a1");
  all.origin = "/srv";
  // Title and language are already JSON text here and go into the line as they are, not escaped a
  // second time.
  all.title = R"("T \"x\"")";
  all.language = "\"de\"";
  all.parent = "p";
  all.opened = {1, 0, 3, 0, 0};
  all.log = 100;
  all.logMtime = 7;
  all.child = true;
  all.host = SessionHost::child;
  std::string line = indexLine(all);
  EXPECT_EQ(
      verifyLineCrc(line),
      R"({"op":"put","id":"a1","role":"child","host":"child","workspace":"/srv/\"w\"","origin":"/srv",)"
      R"("title":"T \"x\"","language":"de","parent":"p","created":5,"updated":9,"turns":2,"opened":[1,0,3,0,0],)"
      R"("log":100,"log_mtime":7,"updated_key":"message","turns_key":"ended")");
  EXPECT_EQ(SessionIndex::read(line).entries()[0], all);
  // Of a deleted entry just the id and the time are written, the time as ts.
  EXPECT_EQ(verifyLineCrc(indexLine({.id = "a1", .updated = 5, .deleted = true})),
            R"({"op":"del","id":"a1","ts":5)");
}

TEST(SessionIndex, FoldsLinesAndCountsThoseItCannotRead) {
  std::string opened = R"({"op":"opened","id":"b","host":"acp","ts":70)";
  ASSERT_TRUE(appendLineCrc(opened, 0));
  std::string damaged = indexLine(entry("c"));
  // One changed bit in the body makes the check value wrong, so this is the one line counted as
  // skipped.
  damaged[20] ^= 1;
  IndexedSession later = entry("b", 20);
  // Holds 0 where the opened line before it put 70. The 70 has to survive this put.
  later.opened = {1, 0, 0, 0, 0};
  std::string text = indexLine(entry("a")) + indexLine(entry("b")) + opened + damaged + indexLine(later) +
                     indexLine({.id = "a", .updated = 30, .deleted = true}) + indexLine(entry("a", 40)) +
                     "{\"op\":\"put";
  SessionIndex index = SessionIndex::read(text);
  EXPECT_EQ(index.applied, 6u);
  EXPECT_EQ(index.skipped, 1u);
  // The put with time 40 comes after the deletion with time 30 and still doesn't bring the session
  // back.
  EXPECT_TRUE(index.find("a")->deleted);  // for good
  EXPECT_EQ(index.find("b")->updated, 20u);
  EXPECT_THAT(index.find("b")->opened, ElementsAre(1, 0, 70, 0, 0));
  EXPECT_FALSE(index.find("c"));
}

TEST(ListCursor, TakesBackOnlyWhatItGave) {
  // The ends of what a cursor can hold: a time of zero, negative times down to the smallest, and
  // an id of 255 bytes.
  for (const ListCursor& cursor :
       {ListCursor{0, "abc"}, ListCursor{-7, "a.b_c-d"}, ListCursor{INT64_MIN, std::string(255, 'x')}})
    EXPECT_EQ(parseListCursor(writeListCursor(cursor)), cursor);
  // Some of these have a readable number that is written differently, such as 05 and -0; others
  // have a number too large, a missing part or an id that isn't allowed.
  for (const char* bad : {"", "v1:5", "v2:5:a", "v1:05:a", "v1:+5:a", "v1:-0:a", "v1:5:", "v1:5:a:b",
                          "v1:5:..", "v1:5:V2", "v1:5:a b", "v1:99999999999999999999:a"})
    EXPECT_EQ(parseListCursor(bad).error(), Error::InvalidListCursor) << bad;
}

class ListTest : public StoreTest {
 protected:
  // Saves a session with one turn, whose prompt shows up as its title, and lets go of it on return
  // so that later steps can open it.
  std::string save(std::string workspace, std::string prompt) {
    auto session = Session::create(store_, {.workspace = std::move(workspace), .host = SessionHost::ask}, {});
    EXPECT_TRUE((*session)->commitTurn(AnsweredTurn{.user = {.text = std::move(prompt)}, .assistant = "ok"}));
    // Times are kept in milliseconds; the pause gives sessions saved in a row different ones, so
    // their order is certain.
    usleep(2000);
    return (*session)->id();
  }
  std::vector<std::string> titles(const ListQuery& query = {}) {
    std::vector<std::string> titles;
    auto page = listSessions(*store_, query);
    EXPECT_TRUE(page);
    for (const ListedSession& row : page->sessions) titles.push_back(row.title.value_or("-"));
    return titles;
  }
};

TEST_F(ListTest, ShowsSessionsNewestFirstPageByPage) {
  EXPECT_THAT(titles(), IsEmpty());
  // Listing an empty store must not create its folder.
  EXPECT_FALSE(std::filesystem::exists(store_->path()));
  for (const char* prompt : {"one", "two", "three"}) save("/a", prompt);
  save("/b", "other");
  // Three sessions in /a with a limit of 2: the page holds three and two, and its cursor leads to
  // one.
  auto page = listSessions(*store_, {.workspace = "/a", .limit = 2});
  ASSERT_TRUE(page && page->next);
  EXPECT_EQ(page->sessions[0].title, "three");
  EXPECT_EQ(page->sessions[0].turns, 1u);
  EXPECT_THAT(titles({.workspace = "/a", .after = page->next, .limit = 2}), ElementsAre("one"));
  EXPECT_THAT(titles(), ElementsAre("other", "three", "two", "one"));
}

TEST_F(ListTest, MendsWhatTheIndexDoesNotKnow) {
  std::string one = save("/a", "one");
  std::string two = save("/a", "two");
  std::string three = save("/a", "three");
  // Out of the store, but kept, so that the folder can come back further down.
  std::filesystem::rename(path(two), home_ + "/away");
  std::string index = read("index.jsonl");
  index[index.find(three) + 40] ^= 1;  // a damaged line
  // The index now lacks its first line, has a damaged one and ends in an unfinished one.
  write("index.jsonl", index.substr(index.find('\n') + 1) + "{\"op\"");
  // Both sessions whose folders are there come back from their logs; two is left out while its
  // folder is away.
  EXPECT_THAT(titles(), ElementsAre("three", "one"));
  SessionIndex mended = SessionIndex::read(read("index.jsonl"));
  // The listing has also repaired the file, not just its own copy.
  EXPECT_EQ(mended.skipped, 0u);

  // With nothing in the index, all rows have to come from the logs.
  write("index.jsonl", "");
  EXPECT_THAT(titles(), ElementsAre("three", "one"));
  std::filesystem::rename(home_ + "/away", path(two));
  // A folder that returns is listed again, in its old place by time.
  EXPECT_THAT(titles(), ElementsAre("three", "two", "one"));
}

TEST_F(ListTest, KeepsTheIndexSmall) {
  ASSERT_TRUE(store_->root());
  IndexedSession large = entry("a");
  large.title = "\"" + std::string(100'000, 't') + "\"";
  // Thirty lines of more than 100'000 bytes would make over 3 MB. Staying below 1.3 MB shows that
  // appending drops outdated lines.
  for (int i = 0; i < 30; ++i) ASSERT_TRUE(store_->index().append(**store_->root(), large));
  EXPECT_LT(read("index.jsonl").size(), 1'300'000u);
  EXPECT_EQ(SessionIndex::read(read("index.jsonl")).entries().size(), 1u);
}

// Each thread has its own store object on the same folder, writes its own session and tries to
// open the shared one. One may get it, and no index line may be lost or damaged.
TEST_F(ListTest, ManyEnginesShareTheStore) {
  constexpr std::uint64_t engines = 6;
  constexpr std::uint64_t turns = 5;
  std::string shared = save("/a", "shared");
  std::atomic<int> held = 0;
  std::latch tried(engines);
  {
    std::vector<std::jthread> threads;
    for (std::uint64_t engine = 0; engine < engines; ++engine)
      threads.emplace_back([&] {
        auto store = std::make_shared<SessionStore>(home_);  // as another process has one
        auto own = Session::create(store, {.workspace = "/a", .host = SessionHost::ask}, {});
        // Without waiting, so those that come too late get Busy at once. The winner keeps the
        // session until its thread's function ends.
        auto wanted = Session::open(store, shared, {.lockWaitMs = 0});
        if (wanted)
          ++held;
        else
          EXPECT_EQ(wanted.error(), Error::Busy);
        // Without this the winner could finish early and let a second thread open the session, and
        // held would be 2.
        tried.arrive_and_wait();  // nobody lets go before
        for (std::uint64_t turn = 0; turn < turns; ++turn)
          EXPECT_TRUE((*own)->commitTurn(AnsweredTurn{.user = {.text = "own"}, .assistant = "ok"}));
      });
  }
  // The threads were joined at the end of the block, so held and the index are final.
  EXPECT_EQ(held, 1);
  SessionIndex index = SessionIndex::read(read("index.jsonl"));
  EXPECT_EQ(index.skipped, 0u);
  EXPECT_EQ(index.entries().size(), engines + 1);
  for (const IndexedSession& entry : index.entries())
    EXPECT_EQ(entry.turns, entry.id == shared ? 1 : turns) << entry.id;
}

TEST_F(ListTest, ResumesWhatTheUserNames) {
  OpenOptions ask{.host = SessionHost::ask, .lockWaitMs = 0};
  // Gives the id of the resumed session or the name of the error. The session is let go on return,
  // so the calls don't block one another.
  auto resume = [&](const ResumeTarget& target, std::string_view workspace = "/a") {
    auto session = resumeSession(store_, target, workspace, ask);
    return session ? (*session)->id() : std::string(errorName(session.error()));
  };
  using Kind = ResumeTarget::Kind;
  EXPECT_EQ(resume({Kind::latest}), "NoSavedSessions");
  std::string one = save("/a", "one");
  std::string two = save("/a", "two");
  EXPECT_EQ(resume({Kind::latest}), two);
  // Written while the clock was an hour ahead.
  IndexedSession ahead = *currentIndex(*store_)->find(one);
  ahead.updated += 3'600'000;
  ASSERT_TRUE(store_->index().append(**store_->root(), ahead));
  // By the index alone one would now be an hour newer than two, yet two is still the latest.
  EXPECT_EQ(resume({Kind::latest}), two);
  // Newer than two and in the same workspace, so just its being a child keeps it from being
  // chosen.
  auto child = SessionJournal::create(store_, {.workspace = "/a", .host = SessionHost::child, .parent = two});
  ASSERT_TRUE((*child)->commit({TurnStarted{}, Item{0, "user", "{}", {}}, TurnCommitted{}}));
  ASSERT_TRUE((*child)->close());
  EXPECT_EQ(resume({Kind::latest}), two);  // a subagent's session is not the user's
  EXPECT_EQ(resume({Kind::id, one}), one);
  EXPECT_EQ(resume({Kind::latest}, "/b"), "NoSavedSessions");
  EXPECT_EQ(resume({Kind::continueLatest}), two);
  EXPECT_EQ(resume({Kind::id, "nobody"}), "SessionNotFound");
  // Kept in a variable, so the session stays locked for the next call.
  auto held = resumeSession(store_, {Kind::id, one}, "/a", ask);
  EXPECT_EQ(resume({Kind::id, one}), "SessionBusy");

  // A folder of the earlier layout beside the store: its id is found, but the session can't be
  // resumed.
  std::filesystem::create_directories(home_ + "/.tarv/sessions/older");
  ASSERT_TRUE(fs::writeFile(fs::here, home_ + "/.tarv/sessions/older/session.json", "{}"));
  EXPECT_EQ(resume({Kind::id, "older"}), "InvalidSessionFormat");

  // A folder without a log has no known workspace, so even /b, which has no sessions, now gets a
  // different error than before.
  std::filesystem::create_directories(path("unreadable"));
  EXPECT_EQ(resume({Kind::latest}, "/b"), "NoReadableSessions");
}

TEST_F(ListTest, RunsGoOnWithoutAStore) {
  auto run = openRunSession(std::nullopt, "/a", std::nullopt, {});
  ASSERT_TRUE(run);
  EXPECT_FALSE(run->session);
  EXPECT_EQ(run->warning, "session persistence unavailable; error=HomeNotSet; continuing without saving");
  // A new run may go on unsaved with a warning, but a resume has nothing to go on with and fails.
  EXPECT_EQ(openRunSession(std::nullopt, "/a", ResumeTarget{}, {}).error(), Error::HomeNotSet);

  // The byte 0xff isn't valid UTF-8. The workspace must still match itself when the session is
  // looked for again.
  run = openRunSession(home_, "/w\xff", std::nullopt, {});
  ASSERT_TRUE(run);
  EXPECT_EQ(run->warning, "");
  ASSERT_TRUE(run->session->commitTurn(AnsweredTurn{.user = {.text = "hi"}, .assistant = "ok"}));
  const std::string odd = run->session->id();
  // Lets go of the session, so that the resume can take its lock.
  run = {};
  run = openRunSession(home_, "/w\xff", ResumeTarget{}, {});
  ASSERT_TRUE(run);
  EXPECT_EQ(run->session->id(), odd);
  run = {};

  // What a link leads to is neither written to nor made private.
  TestFolder shared;
  // Open to everyone, which makes the store refuse the folder behind the link; the run itself goes
  // on with a warning.
  std::filesystem::permissions(shared.path(), std::filesystem::perms::all);
  std::filesystem::remove_all(home_ + "/.tarv/sessions");
  std::filesystem::create_symlink(shared.path(), home_ + "/.tarv/sessions");
  run = openRunSession(home_, "/a", std::nullopt, {});
  ASSERT_TRUE(run);
  EXPECT_THAT(run->warning, testing::HasSubstr("error=SessionPathUnsafe"));
  EXPECT_EQ(std::filesystem::status(shared.path()).permissions(), std::filesystem::perms::all);
  EXPECT_TRUE(std::filesystem::is_empty(shared.path()));

  // The user's own folder on another disk serves.
  std::filesystem::permissions(shared.path(), std::filesystem::perms(0755));
  run = openRunSession(home_, "/a", std::nullopt, {});
  ASSERT_TRUE(run);
  EXPECT_EQ(run->warning, "");
  EXPECT_TRUE(std::filesystem::exists(shared.path() + "/v2"));
  EXPECT_TRUE(openRunSession(home_, "/a", std::nullopt, {})->session);
  run = {};
  // Removes the link, not the folder it leads to.
  std::filesystem::remove(home_ + "/.tarv/sessions");

  run = openRunSession(home_, "/a", std::nullopt, {});
  ASSERT_TRUE(run->session);
  ToolCall call{.id = "c",
                .name = "shell",
                .arguments = R"({"session_id":"shell-ab_1","x":"\"session_id\":\"shell-2\""})"};
  ASSERT_TRUE(run->session->commitTurn(AnsweredTurn{
      .user = {.text = "x"},
      .turn = {.steps = {{.calls = {call}, .results = {{.callId = "c", .toolName = "shell"}}}}}}));
  // Closed before the resume, which has to read the history back from the log.
  run->session.reset();
  run = openRunSession(home_, "/a", ResumeTarget{}, {});
  ASSERT_TRUE(run && run->resumed);
  EXPECT_THAT(shellSessionsOf(run->resumed->history), ElementsAre("shell-ab_1", "shell-2"));
}

}  // namespace
}  // namespace tarv::sessions
