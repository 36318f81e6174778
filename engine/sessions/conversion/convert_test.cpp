/*
 * Tests the conversion on folders of the previous format that are written under the test's own
 * home. Each test builds such folders, converts them or opens, lists, copies or removes them
 * directly, and then looks at both sides: what the new store has, and whether the earlier folder
 * is gone or kept. The two belong together, since a folder may go only when the store has all of
 * it. One test repeats this with a fault at every change to the files, to show that a second
 * attempt always gets to the same end.
 */
#include "engine/sessions/conversion/convert.h"

#include <gmock/gmock.h>

#include "engine/base/files/faulty_io.h"
#include "engine/sessions/conversion/kept_folders.h"
#include "engine/sessions/copy.h"
#include "engine/sessions/list.h"
#include "engine/sessions/open.h"
#include "engine/sessions/previous/previous_session.h"
#include "engine/sessions/previous/previous_tree.h"
#include "engine/sessions/previous/testing.h"
#include "engine/sessions/remove.h"
#include "engine/sessions/saved_session.h"
#include "engine/sessions/testing.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ConversionTest : public SessionTest {
 protected:
  PreviousFolder folder(const std::string& id) { return {home_, id}; }
  // Converts without waiting for a hold, as the options are left at their defaults. The reason is
  // cleared first, so that a test can't see the one of an earlier call.
  Result<Conversion> convert(const std::string& id = "s1") {
    reason_.clear();
    return convertSession(store_, id, {}, reason_);
  }
  // Looks for the log, not just for the folder. Sessions of the oldest forms have no events.jsonl,
  // so their tests check the folder itself.
  bool isThere(const std::string& id) const {
    return std::filesystem::exists(home_ + "/.tarv/sessions/" + id + "/events.jsonl");
  }
  // The prompts of the converted session in order, with "-" for a frame that has no input, such as
  // a summary.
  std::vector<std::string> prompts(const std::string& id) {
    std::vector<std::string> texts;
    for (const ConversationFrame& frame : reopened(id))
      texts.push_back(inputOf(frame) ? inputOf(frame)->text : "-");
    return texts;
  }
  // What the list of kept folders says about this one, or "(gone)" when it isn't listed.
  std::string keptReason(const std::string& id) {
    const std::vector<KeptFolder> all = listKeptFolders(*store_).value();
    const auto found = std::ranges::find(all, id, &KeptFolder::id);
    return found == all.end() ? "(gone)" : found->reason;
  }

  std::string reason_;
};

// Follows one session with something of every kind: title, workspace, a tool's output, command
// logs, terminal files, the client's prompt and a file that tarv doesn't know.
TEST_F(ConversionTest, MovesAllOfASession) {
  PreviousFolder old = folder("s1");
  old.set("title", "Taxes").set("workspace_root", "/srv/other").set("updated_at_ms", 1'700'000'009'000);
  old.user("Why?")
      .assistant("I run it.")
      .call("c1", "make")
      .result("c1", std::string(5000, '.'))
      .assistant("Done.");
  old.endTurn().turn("And now?", "Nothing.");
  old.file("logs/commands/c1.bin", "log")
      .file("terminal/a/b.txt", "x")
      .file("client/system-prompt.txt", "Be brief.");
  old.file("notes.txt", "the user's own").save();

  const auto converted = convert();
  ASSERT_TRUE(converted) << errorName(converted.error()) << " " << reason_;
  EXPECT_EQ(converted->members, 1u);
  EXPECT_EQ(converted->turns, 2u);
  EXPECT_THAT(converted->leftOut, IsEmpty());
  // Nothing was left out, so the earlier folder must be gone, and no staged copy may remain.
  EXPECT_FALSE(std::filesystem::exists(old.path()));
  EXPECT_TRUE(list(".tmp").empty());

  const auto listed = listSessions(*store_, {}).value().sessions;
  ASSERT_EQ(listed.size(), 1u);
  EXPECT_EQ(listed[0].title, "Taxes");
  // The workspace last chosen and the one where the session began are kept apart.
  EXPECT_EQ(listed[0].workspace, "/srv/other");
  EXPECT_EQ(listed[0].origin, "/srv/work");
  EXPECT_EQ(listed[0].turns, 2u);
  EXPECT_EQ(listed[0].createdMs, 1'700'000'000'000u);
  // The session was last changed at 1'700'000'009'000; the time of the conversion itself must not
  // take its place.
  EXPECT_LT(listed[0].updatedMs, 1'700'000'010'000u);

  auto session = resumeSession(store_, {ResumeTarget::Kind::id, "s1"}, "/srv", {}).value();
  const LoadedSession loaded = session->load().value();
  EXPECT_EQ(loaded.settings.clientPrompt, "Be brief.");
  EXPECT_EQ(loaded.settings.binding->model.model, "grok-4");
  ASSERT_EQ(loaded.history.size(), 2u);
  EXPECT_EQ(recordOf(loaded.history[0])->steps.at(0).results.at(0).output, std::string(5000, '.'));
  EXPECT_EQ(session->readSaved("result-shell-c1.txt"), std::string(5000, '.'));  // summaries may name it
  EXPECT_EQ(session->readSaved("c1.bin"), "log");
  EXPECT_EQ(session->readSaved("notes.txt"), "the user's own");
  EXPECT_EQ(fs::readFile(fs::here, session->toolFolder() + "/terminal/a/b.txt"), "x");
  // The copy is a working session, not just a readable one: it takes another turn.
  EXPECT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = "More"}, .assistant = "Yes."}));
}

// But for the places where outputs and images are kept.
ConversationFrame withoutPlaces(ConversationFrame frame) {
  // A summary has no turn record and is returned as it is.
  if (TurnRecord* turn = recordOf(frame)) {
    for (ModelStep& step : turn->steps)
      for (ToolResult& result : step.results) {
        result.outputHandle.clear();
        result.preview.reset();
      }
    // inputOf gives only a const pointer, but the frame is this function's own copy, so changing
    // it through the cast is allowed.
    UserInput& user = *const_cast<UserInput*>(inputOf(frame));
    for (ImageEntry& image : user.images) {
      image.data.reset();
      image.blobPath.clear();
    }
  }
  return frame;
}

// Compares the conversation frame by frame, with an image, a steering message, a summary, a
// cancelled turn and one that a crash cut off.
TEST_F(ConversionTest, TheConversationStaysTheSame) {
  const std::string png = "\x89PNG\r\n\x1a\nrest";
  PreviousFolder old = folder("s1");
  old.file("images/a.bin", png);
  old.event("user",
            fmt::format(R"({{"text":"look","images":[{{"id":1,"path":"a.png","media_type":"image/png",)"
                        R"("snapshot_path":"images/a.bin","snapshot_sha256":"{}"}}]}})",
                        digest::sha256Hex(png)));
  old.assistant("a").call("c1", "make").result("c1", "done").event("steering", R"("faster")");
  old.assistant("b").call("c2", "make").result("c2", "again").assistant("c").endTurn();
  old.event("context_checkpoint", R"({"covers_through_seq":6,"summary":"They looked."})").turn("two", "2");
  old.user("three").assistant("I try").call("c3", "sleep 9");
  old.event("interrupted", R"({"reason":"cancelled","partial_text":null,"files":[],"turn_summary":null})");
  old.user("four").assistant("I go on").call("c4", "sleep 9").save();  // a crash

  // The expected frames are read before the conversion, which deletes the folder when all went
  // well.
  const auto before = openPreviousSession(**store_->previousStore(), "s1", reason_);
  ASSERT_TRUE(before) << reason_;
  ASSERT_TRUE(convert()) << reason_;
  const auto saved = readSession(*store_, "s1");
  // The whole history still has the turns before the summary, so its first frame is the one with
  // the image. The history that is loaded further down begins with the summary.
  const auto after = readWholeHistory(saved->source, true);
  ASSERT_EQ(after->frames.size(), before->entries.size());
  for (std::size_t i = 0; i + 1 < after->frames.size(); ++i)  // today a crash leaves a call that ran in part
    EXPECT_TRUE(withoutPlaces(after->frames[i]) == withoutPlaces(before->entries[i].frame)) << i;
  EXPECT_EQ(fs::readFile(fs::here, inputOf(after->frames[0])->images.at(0).blobPath), png);

  auto session = Session::open(store_, "s1", {}).value();
  const LoadedSession loaded = session->load().value();
  EXPECT_EQ(std::get<CompactedSummary>(loaded.history.at(0)).summary, "They looked.");
  const auto& last = std::get<InterruptedTurn>(loaded.history.back());
  EXPECT_TRUE(last.stopped);
  EXPECT_EQ(last.turn.steps.at(0).assistant, "I go on");
  EXPECT_EQ(last.turn.steps.at(0).calls.at(0).id, "c4");
  EXPECT_TRUE(loaded.cutOff);
}

// One document without a folder, a model or a log.
TEST_F(ConversionTest, TakesTheOldestSessions) {
  const std::string turn =
      R"({"kind":"assistant","user":{"text":"see [Image #1]","images":[{"path":"a.png","media_type":"image/png"}]},)"
      R"("assistant":"ok","execution":null})";
  folder("s1").file("session.json", R"({"schema_version":1,"id":"s1","created_at_ms":5,"updated_at_ms":6,)"
                                    R"("conversation_language":"en","history_len":1,"history":[)" +
                                        turn + "]}");
  // The session is listed before it is converted, too.
  EXPECT_EQ(listSessions(*store_, {})->sessions.size(), 1u);
  ASSERT_TRUE(convert()) << reason_;
  EXPECT_THAT(prompts("s1"), ElementsAre("see [Image #1]"));
  EXPECT_FALSE(std::filesystem::exists(home_ + "/.tarv/sessions/s1"));
}

// The disk is not waited for where nothing goes wrong.
struct QuickIo : Io {
  Result<> sync(const native::Handle&) override { return {}; }
};

// Each round prepares a session with one subagent, breaks one change to the files, and then
// converts again without faults. However far the first attempt came, the result must be the same.
TEST_F(ConversionTest, SurvivesAFailureAtEveryStep) {
  QuickIo quick;
  for (const auto fault : {FaultyIo::Fault::fails, FaultyIo::Fault::powerCut}) {
    int number = 0;
    faultAtEveryChange(
        fault,
        [&] {
          // The store is let go before its folder is deleted, and each round starts from an empty
          // home.
          store_.reset();
          std::filesystem::remove_all(home_ + "/.tarv");
          store_ = std::make_shared<SessionStore>(home_);
          folder("c1").set("subagent_child", true).turn("Look it up.", "Found.").save();
          PreviousFolder old = folder("s1");
          old.user("Why?")
              .call("a", "make")
              .result("a", "output")
              .assistant("Done.")
              .endTurn()
              .turn("More", "Yes.");
          old.file("terminal/x", "x").child("c1").save();
          // Counts the rounds, so that a failed expectation can say which change was broken.
          ++number;
        },
        [&] { (void)convert(); },
        [&] {
          SCOPED_TRACE(number);
          const runtime::UseIo use(quick);
          // A new store object, as a restarted process would have, so nothing that the first
          // attempt held in memory can help.
          store_ = std::make_shared<SessionStore>(home_);
          const auto again = convert();
          // SessionNotFound is fine: the first attempt may have got as far as removing the earlier
          // folder before the fault.
          ASSERT_TRUE(again || again.error() == Error::SessionNotFound)
              << errorName(again.error()) << reason_;
          // If the fault came after the publishing, the second conversion finds the session stored
          // and returns at once. Only the sweep then removes the earlier folders.
          sweepEarlierFolders(*store_, "s1");
          EXPECT_THAT(prompts("s1"), ElementsAre("Why?", "More"));
          const auto child = readSession(*store_, "c1");
          ASSERT_TRUE(child);
          EXPECT_EQ(child->log.created.parent, "s1");
          // Exactly one: the subagent must be neither lost nor recorded twice after two attempts.
          EXPECT_EQ(readSession(*store_, "s1")->log.state.children.size(), 1u);
          EXPECT_FALSE(isThere("s1"));
          EXPECT_FALSE(isThere("c1"));
        });
  }
}

TEST_F(ConversionTest, KeepsWhatItCouldNotTakeAlong) {
  PreviousFolder old = folder("s1");
  old.user("Why?").call("a", "make").result("a", "output").assistant("Done.").endTurn().save();
  // Two things can't be taken along: a tool output that is gone and a link in the place of the
  // logs. Each gives one entry in leftOut.
  std::filesystem::remove(old.path() + "/tool-results/result-shell-a.txt");
  std::filesystem::create_symlink("/etc/passwd", old.path() + "/logs");
  const auto converted = convert();
  ASSERT_TRUE(converted) << reason_;
  ASSERT_EQ(converted->leftOut.size(), 2u);
  EXPECT_EQ(
      describeLeftOut(converted->leftOut[0], "s1"),
      "This session was converted without tool-results/result-shell-a.txt because it is missing or not what "
      "its result records. Its earlier folder ~/.tarv/sessions/s1 keeps it.");
  EXPECT_TRUE(isThere("s1"));
  EXPECT_THAT(prompts("s1"), ElementsAre("Why?"));
  // The source record names two files left out, so the sweep must keep the folder as well.
  sweepEarlierFolders(*store_, "s1");
  EXPECT_EQ(keptReason("s1"), "tarv converted it already without 2 of its files, so this folder keeps them");
  // The store has the session already, so a second call converts nothing and reports 0 members.
  EXPECT_EQ(convert()->members, 0u);
  // The kept folder and the copy have the same id and must show up as one session.
  EXPECT_EQ(listSessions(*store_, {})->sessions.size(), 1u);
}

// The log of c2 has a line that can't be read. The session and c1 are converted, which makes two
// members, and c2 is reported as left out.
TEST_F(ConversionTest, ADamagedSubagentStaysBehind) {
  folder("c1").set("subagent_child", true).turn("Look it up.", "Found.").save();
  folder("c2").set("subagent_child", true).turn("Try it.", "Works.").rawLine("{}\n").save();
  folder("s1").turn("Why?", "So.").child("c1").child("c2").save();
  const auto converted = convert();
  ASSERT_TRUE(converted) << reason_;
  EXPECT_EQ(converted->members, 2u);
  ASSERT_EQ(converted->leftOut.size(), 1u);
  EXPECT_EQ(converted->leftOut[0].session, "c2");
  EXPECT_THAT(prompts("s1"), ElementsAre("Why?"));
  EXPECT_FALSE(isThere("c1"));
  EXPECT_TRUE(isThere("c2"));
  // The folder of s1 stays although its own files were all taken, because its source record names
  // c2 as left out.
  EXPECT_EQ(keptReason("s1"), "tarv converted it already without subagent c2, so this folder keeps it");
}

TEST_F(ConversionTest, ASubagentThatCannotBeOpenedStaysBehind) {
  folder("s1").turn("Why?", "So.").child("c1").save();
  // A link stands where the subagent's folder should be. It must not be followed and must not stop
  // the conversion of s1.
  std::filesystem::create_symlink("/", home_ + "/.tarv/sessions/c1");
  const auto converted = convert();
  ASSERT_TRUE(converted) << errorName(converted.error()) << reason_;
  ASSERT_EQ(converted->leftOut.size(), 1u);
  EXPECT_EQ(converted->leftOut[0].session, "c1");
  EXPECT_EQ(keptReason("s1"), "tarv converted it already without subagent c1, so this folder keeps it");

  // Here "subagent" is a file and not a folder, so the list of subagents can't be read. The
  // conversation is converted all the same, and the folder is kept.
  folder("s2").turn("More", "Yes.").file("subagent", "no folder").save();
  ASSERT_TRUE(convert("s2")) << reason_;
  EXPECT_THAT(prompts("s2"), ElementsAre("More"));
  EXPECT_TRUE(isThere("s2"));
}

// Its files may say more of the conversation than the new store has.
TEST_F(ConversionTest, KeepsTheRecordsOfAnOlderForm) {
  const std::string document =
      R"({"schema_version":1,"id":"s1","created_at_ms":5,"updated_at_ms":6,"conversation_language":"en",)"
      R"("history":[{"kind":"assistant","user":{"text":"Why?","images":[]},"assistant":"So.","execution":{)"
      R"("schema_version":3,"files":[],"tool_steps":[{"assistant":"I run it.","tool_results":[],)"
      R"("tool_calls":[{"id":"c1","name":"shell","arguments_json":"{}"}]}]}}]})";
  folder("s1").file("session.json", document);
  // The document has only a tool call without a result, a form from before the log.
  ASSERT_TRUE(convert()) << reason_;
  EXPECT_FALSE(std::filesystem::exists(home_ + "/.tarv/sessions/s1"));
  // Carried over byte for byte, which is why the earlier folder may be deleted.
  EXPECT_EQ(Session::open(store_, "s1", {}).value()->readSaved("session.json"), document);
  const std::vector<ConversationFrame> history = reopened("s1");
  EXPECT_EQ(recordOf(history.at(0))->steps.at(0).assistant, "I run it.");
}

// The session "mine" isn't marked as a subagent, so a list that names it gives no right to convert
// or remove it along with another session.
TEST_F(ConversionTest, AListOfSubagentsCannotTakeTheUsersOwnSessions) {
  folder("mine").turn("My own", "Yes.").save();
  folder("s1").turn("Why?", "So.").child("mine").save();
  ASSERT_TRUE(convert()) << reason_;
  EXPECT_TRUE(isThere("mine"));
  folder("s2").turn("Why?", "So.").child("mine").save();
  // The number is that of the subagents removed along with the session: none here, while the test
  // with c1 below gets 1.
  EXPECT_EQ(removeSession(*store_, "s2"), 0u);
  EXPECT_TRUE(isThere("mine"));
  // What remains is the converted s1 and "mine"; s2 was removed.
  EXPECT_EQ(listSessions(*store_, {})->sessions.size(), 2u);
}

// As after a backup that was restored in part.
TEST_F(ConversionTest, TakesASessionAgainWhoseCopyIsLost) {
  folder("s1").turn("Why?", "So.").save();
  ASSERT_TRUE(convert());
  EXPECT_EQ(listSessions(*store_, {})->sessions.size(), 1u);
  // Only the stored copy is deleted, so the index can still know a session that has no folder.
  std::filesystem::remove_all(path("s1"));
  folder("s1").turn("Why?", "So.").save();
  // Known to the index and present as an earlier folder, it is still listed once.
  EXPECT_EQ(listSessions(*store_, {})->sessions.size(), 1u);
  ASSERT_TRUE(convert()) << reason_;
  EXPECT_THAT(prompts("s1"), ElementsAre("Why?"));

  // This time the user deletes it, and the index remembers that. An earlier folder that turns up
  // again must not bring the session back.
  ASSERT_TRUE(removeSession(*store_, "s1"));
  folder("s1").turn("Why?", "So.").save();
  EXPECT_FALSE(convert());
  EXPECT_EQ(reason_, "the session s1 was deleted from the new store");
}

TEST_F(ConversionTest, RefusesWhatItCannotRead) {
  folder("s1").turn("Why?", "So.").rawLine("{}\n").turn("More", "Yes.").save();
  EXPECT_EQ(convert().error(), Error::InvalidSessionFormat);
  EXPECT_THAT(reason_, HasSubstr("events.jsonl line 4"));
  EXPECT_TRUE(isThere("s1"));
  // A refused conversion leaves no staged copy behind.
  EXPECT_TRUE(list(".tmp").empty());
  EXPECT_EQ(convert("s2").error(), Error::SessionNotFound);

  folder("busy").turn("Why?", "So.").save();
  // Held by the test itself. With a wait of 0 ms the conversion gives up at once.
  const auto held = holdPrevious(**store_->previousStore(), "busy", 0);
  ASSERT_TRUE(held && *held);
  EXPECT_EQ(convert("busy").error(), Error::SessionBusy);
}

// A damaged session can be recovered up to the damage: the copy gets the first turn under an id of
// its own, and the original stays untouched.
TEST_F(ConversionTest, CopiesAndRemovesWithoutConverting) {
  folder("s1").turn("Why?", "So.").rawLine("{}\n").turn("More", "Yes.").save();
  const auto recovered = recoverSession(store_, "s1");
  ASSERT_TRUE(recovered) << errorName(recovered.error());
  EXPECT_THAT(prompts(recovered->id), ElementsAre("Why?"));
  EXPECT_TRUE(isThere("s1"));

  folder("c1").set("subagent_child", true).turn("Look it up.", "Found.").save();
  folder("s2").turn("Why?", "So.").child("c1").save();
  // Nothing is damaged in s2, so there is nothing to recover.
  EXPECT_EQ(recoverSession(store_, "s2").error(), Error::SessionRecoveryNotNeeded);
  // Removing an unconverted session takes its subagent along: one is counted, and both folders are
  // gone.
  EXPECT_EQ(removeSession(*store_, "s2"), 1u);
  EXPECT_FALSE(isThere("s2"));
  EXPECT_FALSE(isThere("c1"));
  EXPECT_EQ(removeSession(*store_, "s2").error(), Error::NotFound);
}

// Subagents aren't listed as sessions of their own, so only s1 appears.
TEST_F(ConversionTest, ListsSessionsThatNobodyHasConverted) {
  folder("s1").set("title", "Taxes").turn("Why?", "So.").save();
  folder("c1").set("subagent_child", true).turn("Look it up.", "Found.").save();
  auto listed = listSessions(*store_, {.workspace = "/srv/work"});
  ASSERT_TRUE(listed);
  ASSERT_EQ(listed->sessions.size(), 1u);
  EXPECT_EQ(listed->sessions[0].title, "Taxes");

  ConversionReport report;
  // Without a target the latest session of the workspace is resumed, which here converts s1 on the
  // way.
  auto session = resumeSession(store_, {}, "/srv/work", {}, &report);  // the latest one
  ASSERT_TRUE(session) << errorName(session.error());
  EXPECT_EQ((*session)->id(), "s1");
  EXPECT_THAT(report.notes, IsEmpty());
}

// This session is already in today's store, but some of its files lie in a folder of their own
// under the home. Resuming it moves them to their new places.
TEST_F(ConversionTest, TakesFilesFromTheHomeFolder) {
  auto session = create();
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = "one"}, .assistant = "1"}));
  const std::string id = session->id();
  // The session has to be let go first, so that it can be resumed below.
  session.reset();
  const std::string files = home_ + "/.tarv/session-files/" + id;
  std::filesystem::create_directories(files + "/terminal");
  std::filesystem::create_directories(files + "/tool-results");
  ASSERT_TRUE(fs::writeFile(fs::here, files + "/tool-results/result-a.txt", "output"));
  ASSERT_TRUE(fs::writeFile(fs::here, files + "/terminal/t", "x"));
  session = resumeSession(store_, {ResumeTarget::Kind::id, id}, "/srv", {}).value();
  EXPECT_EQ(session->readSaved("result-a.txt"), "output");
  EXPECT_EQ(fs::readFile(fs::here, session->toolFolder() + "/terminal/t"), "x");
  // The old place is emptied only because both files arrived, as the two lines above check.
  EXPECT_FALSE(std::filesystem::exists(files));
}

}  // namespace
}  // namespace tarv::sessions
