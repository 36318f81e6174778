/*
 * Checks that session folders written through PreviousFolder come out of openPreviousSession as
 * the expected entries, reasons and fingerprints. Each test scripts a log event by event, saves it
 * and opens it with one of the PreviousOpening modes. Events count from 1, and a plain turn takes
 * three of them, which is what the checkpoint numbers and the line numbers in reasons rest on. One
 * test also replays the entries into a Session to compare the history that results.
 */
#include "engine/sessions/previous/previous_session.h"

#include <gmock/gmock.h>

#include "engine/base/files/test_folder.h"
#include "engine/sessions/previous/testing.h"
#include "engine/sessions/session.h"

namespace tarv::sessions {
namespace {

// Holds one session called "s1" in a temporary home. open() reads it afresh at each call, so a
// test can change files between two calls and compare.
class PreviousSessionTest : public testing::Test {
 protected:
  Result<PreviousSession> open(PreviousOpening opening = PreviousOpening::whole) {
    // Cleared first, so that a reason seen afterwards comes from this call.
    reason_.clear();
    return openPreviousSession(previous_, "s1", reason_, opening);
  }
  // The prompts of turns and the texts of summaries.
  std::vector<std::string> story(PreviousOpening opening = PreviousOpening::whole) {
    std::vector<std::string> story;
    const auto session = open(opening);
    EXPECT_TRUE(session) << reason_;
    if (!session) return story;
    for (const PreviousEntry& entry : session->entries) {
      const auto* summary = std::get_if<CompactedSummary>(&entry.frame);
      const auto& at = entry.keptFrom;
      // A summary is followed by its turn, steps and steering, as in "second (1/1/1)"; a turn
      // shows only its prompt.
      story.push_back(summary ? fmt::format("{} ({}/{}/{})", summary->summary, at.turn, at.steps, at.steering)
                              : inputOf(entry.frame)->text);
    }
    return story;
  }

  // The order of these members matters: old_ needs the path of home_, and previous_ opens a folder
  // that must exist by then.
  TestFolder home_;
  PreviousFolder old_{home_.path(), "s1"};
  fs::Folder previous_ = fs::openDir(fs::here, home_.path(".tarv/sessions")).value();
  std::string reason_;
};

using testing::ElementsAre;

TEST_F(PreviousSessionTest, BecomesTheRecordsOfToday) {
  old_.set("title", "Taxes").user("Why does it fail?").assistant("I run it.").call("c1", "make test");
  old_.result("c1", "1 test failed").assistant("The tax is missing.").endTurn().save();
  const auto session = open();
  ASSERT_TRUE(session) << reason_;
  EXPECT_EQ(session->title, "Taxes");
  EXPECT_EQ(session->workspace, "/srv/work");
  EXPECT_EQ(session->binding->model.provider.kind, ProviderKind::grok);
  EXPECT_EQ(session->binding->effort.name, "high");
  EXPECT_TRUE(session->unavailable.empty());
  ASSERT_EQ(session->entries.size(), 1u);
  const auto& turn = std::get<AnsweredTurn>(session->entries[0].frame);
  EXPECT_EQ(turn.user.text, "Why does it fail?");
  EXPECT_EQ(turn.assistant, "The tax is missing.");
  ASSERT_EQ(turn.turn.steps.size(), 1u);
  EXPECT_EQ(turn.turn.steps[0].assistant, "I run it.");
  EXPECT_EQ(turn.turn.steps[0].results[0].output, "1 test failed");
}

TEST_F(PreviousSessionTest, HasTheAnswerThatWasBeingWritten) {
  // The second turn gets no end and no answer, the one state in which recovery.json is consulted.
  old_.turn("one", "1").user("two").save();
  const auto answer = [&](std::string_view prompt) {
    // There is no "checkpoint" around the request here, so the record itself is read as the
    // request.
    old_.file("recovery.json",
              fmt::format(R"({{"version":2,"user":{{"text":"{}","images":[]}},"assistant_source":"I beg",)"
                          R"("execution":null}})",
                          prompt));
    return std::get<InterruptedTurn>(open()->entries.at(1).frame).assistant;
  };
  EXPECT_EQ(answer("two"), "I beg");
  EXPECT_EQ(answer("one"), std::nullopt);  // out of date
}

// A crash leaves half a line and a turn without an end, and its notes about the running call are out of date.
TEST_F(PreviousSessionTest, KeepsTheTurnThatACrashCutOff) {
  // The last line has no line break, and even a `whole` opening accepts the log without it.
  // Complete lines that make no sense are refused, as NamesTheFileAndLineAtFault shows.
  old_.turn("one", "1").user("two").assistant("I try.").call("c1", "make").rawLine(R"({"schema_vers)").save();
  old_.file("recovery.json", "{}");
  const auto session = open();
  ASSERT_TRUE(session) << reason_;
  ASSERT_EQ(session->entries.size(), 2u);
  const auto& turn = std::get<InterruptedTurn>(session->entries[1].frame);
  EXPECT_EQ(turn.user.text, "two");
  EXPECT_TRUE(turn.stopped);
  EXPECT_EQ(turn.call->id, "c1");
  // The call has no result, so its text stays with the interrupted turn.
  EXPECT_EQ(turn.assistant, "I try.");
}

TEST_F(PreviousSessionTest, TellsWhereTheHistoryGoesOnAfterACompaction) {
  const auto checkpoint = [&](int covers, std::string_view summary) {
    old_.event("context_checkpoint",
               fmt::format(R"({{"covers_through_seq":{},"summary":"{}"}})", covers, summary));
  };
  old_.turn("one", "1").turn("two", "2");  // events 1 to 6
  // Event 7. It covers turn "one", events 1 to 3, so the history goes on at the next turn: 1/0/0.
  checkpoint(3, "first");
  old_.user("three").assistant("a").call("c1", "make").result("c1", "done");  // 8 to 11
  old_.event("steering", R"("faster")").assistant("b").call("c2", "make");    // 12 to 14
  // Event 15, while "three" is still open. Counted from the last summary, it covers turn "two",
  // then one step and one steering message of "three": 1/1/1. The summary still comes after
  // "three" in the entries, since a summary follows the turns it replaces.
  checkpoint(12, "second");
  old_.result("c2", "done").endTurn();
  // Event 18. Only "three" is left since the second summary, and it is covered to its end at 17,
  // hence 1/0/0 again.
  checkpoint(17, "third");
  old_.turn("four", "4").save();
  EXPECT_THAT(story(),
              ElementsAre("one", "two", "first (1/0/0)", "three", "second (1/1/1)", "third (1/0/0)", "four"));
}

// A session of today that is told the same goes on with the same history.
TEST_F(PreviousSessionTest, SummariesCoverWhatTheyDidBefore) {
  old_.turn("one", "1").user("two").assistant("a").call("c1", "make").result("c1", "done");  // 4 to 7
  old_.event("context_checkpoint", R"({"covers_through_seq":3,"summary":"first"})");
  old_.assistant("b").call("c2", "make").result("c2", "done").assistant("c").call("c3", "make");  // 9 to 13
  // Event 14, in the middle of "two". Events up to 11 include the steps "a" and "b", so only the
  // step "c" may remain of that turn.
  old_.event("context_checkpoint", R"({"covers_through_seq":11,"summary":"second"})");
  old_.result("c3", "done").endTurn().turn("three", "3").save();
  const auto previous = open();
  ASSERT_TRUE(previous) << reason_;

  const auto store = std::make_shared<SessionStore>(home_.path());
  auto session = Session::create(store, {.workspace = "/srv", .host = SessionHost::ask}, {}).value();
  // The order of the entries is kept, because keptFrom refers to the history as it stands when its
  // summary is applied.
  for (const PreviousEntry& entry : previous->entries) {
    const auto* summary = std::get_if<CompactedSummary>(&entry.frame);
    ASSERT_TRUE(summary ? session->compact(*summary, entry.keptFrom) : session->commitTurn(entry.frame));
  }
  const auto loaded = session->load();
  ASSERT_TRUE(loaded);
  // What remains is the second summary, the rest of "two" and the whole of "three"; the first
  // summary has been replaced.
  ASSERT_EQ(loaded->history.size(), 3u);
  EXPECT_EQ(std::get<CompactedSummary>(loaded->history[0]).summary, "second");
  const TurnRecord& two = *recordOf(loaded->history[1]);
  ASSERT_EQ(two.steps.size(), 1u);
  EXPECT_EQ(two.steps[0].assistant, "c");
  EXPECT_EQ(inputOf(loaded->history[2])->text, "three");
}

TEST_F(PreviousSessionTest, NamesTheFileAndLineAtFault) {
  const struct {
    std::string_view line, reason;
  } cases[] = {
      {"{\"seq\":\n", "events.jsonl line 4 is not valid JSON"},
      {"{\"seq\":4}\n", "events.jsonl line 4 is not a valid event"},
      {R"({"seq":5,"timestamp_ms":1,"event":{"user":{"text":"x"}}})"
       "\n",
       "events.jsonl line 4 is out of order"},
      {R"({"seq":4,"timestamp_ms":1,"event":{"assistant":{"text":"x"}}})"
       "\n",
       "events.jsonl line 4 does not fit its turn (InvalidConversationFrame)"},
  };
  for (const auto& [line, reason] : cases) {
    // A new writer for each case, so that bad lines don't pile up.
    PreviousFolder(home_.path(), "s1").turn("one", "1").rawLine(line).save();
    EXPECT_FALSE(open());
    EXPECT_EQ(reason_, reason);
    // Recovering keeps what came before the bad line and reports in `damage` the same sentence
    // that `whole` gives as its reason.
    EXPECT_THAT(story(PreviousOpening::recover), ElementsAre("one"));
    EXPECT_EQ(open(PreviousOpening::recover)->damage, reason);
  }
  old_.turn("one", "1").set("conversation_language", "   ").save();
  EXPECT_FALSE(open());
  EXPECT_EQ(reason_, "session.json has an unknown conversation language");
  // The blank language is still set, so this also shows that the id is checked before the
  // language.
  old_.set("id", "s2").save();
  EXPECT_FALSE(open());
  EXPECT_EQ(reason_, "session.json names another session");
  old_.file("session.json", "{");
  EXPECT_FALSE(open());
  EXPECT_EQ(reason_, "session.json is not valid JSON");
}

TEST_F(PreviousSessionTest, DropsUnreadablePermissionsOnlyWhenAsked) {
  // Valid JSON, but not the shape of permissions.
  old_.turn("one", "1").file("permissions.json", "[]").save();
  EXPECT_FALSE(open());
  EXPECT_EQ(reason_, "permissions.json can't be migrated (InvalidPermissionState)");
  const auto session = open(PreviousOpening::withoutPermissions);
  ASSERT_TRUE(session);
  EXPECT_TRUE(session->permissionsDropped);
  EXPECT_EQ(reason_, "");
}

TEST_F(PreviousSessionTest, GoesOnWithoutWhatCanNotBeHad) {
  const std::string png = "\x89PNG\r\n\x1a\nrest";
  const auto image = [&](std::string_view path, std::string_view bytes) {
    return fmt::format(
        R"({{"id":1,"path":"a.png","media_type":"image/png","snapshot_path":"{}","snapshot_sha256":"{}"}})",
        path, digest::sha256Hex(bytes));
  };
  // Of the four images below, the first matches its digest, the second has other bytes than
  // recorded, the third has no file and the fourth has a path outside the session.
  old_.file("images/good.bin", png).file("images/changed.bin", png);
  old_.event("user", fmt::format("{{\"text\":\"look \xff\","
                                 R"("images":[{},{},{},{}]}})",
                                 image("images/good.bin", png), image("images/changed.bin", "other"),
                                 image("images/gone.bin", png), image("/etc/passwd", png)));
  old_.call("c1", "make").result("c1", "long output").endTurn().save();
  // Must come after save(), so that the shortened output is what lies in the folder when it is
  // opened.
  old_.file("tool-results/result-shell-c1.txt", "cut");
  const auto session = open();
  ASSERT_TRUE(session) << reason_;
  const auto& turn = std::get<AnsweredTurn>(session->entries[0].frame);
  EXPECT_EQ(turn.user.text, "look \uFFFD");
  EXPECT_EQ(*turn.user.images[0].data, png);
  for (int i : {1, 2, 3}) EXPECT_TRUE(turn.user.images[i].pruned());
  EXPECT_THAT(turn.turn.steps[0].results[0].output, testing::HasSubstr("could not be restored"));
  // A changed file counts as missing, too. The path outside the session is pruned without being
  // listed here.
  EXPECT_THAT(session->unavailable,
              testing::UnorderedElementsAre(UnavailableFile{"images/changed.bin", true},
                                            UnavailableFile{"images/gone.bin", true},
                                            UnavailableFile{"tool-results/result-shell-c1.txt", true}));
}

TEST_F(PreviousSessionTest, FingerprintChangesWithTheFilesButNotWithLocks) {
  old_.turn("one", "1").save();
  const std::string before = open()->fingerprint;
  old_.file("session.lock", "1").file("history-cache.bin", "x");
  EXPECT_EQ(open()->fingerprint, before);
  // This file lies in a subfolder and counts only because fingerprintPrevious names it.
  old_.file("client/system-prompt.txt", "Be kind.");
  EXPECT_NE(open()->fingerprint, before);
}

}  // namespace
}  // namespace tarv::sessions
