// Sessions of the oldest forms, read through the same door.
#include <gmock/gmock.h>

#include "engine/base/digest/base64.h"
#include "engine/base/files/test_folder.h"
#include "engine/sessions/previous/previous_session.h"
#include "engine/sessions/previous/testing.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;

// Builds a session folder on disk and reads it back through openPreviousSession. Tests with a log
// add events to log_ and call saveLog, which writes the files anew from all events so far; tests
// with a single document write session.json themselves. A test may therefore save, open, add
// events and save again.
class OlderFormsTest : public testing::Test {
 protected:
  // Clears the reason first, so that a later check sees only what this opening reported.
  Result<PreviousSession> open(PreviousOpening opening = PreviousOpening::whole) {
    reason_.clear();
    return openPreviousSession(previous_, "s1", reason_, opening);
  }
  // Shows the entries as short texts: a turn by what the user said, a summary by its own text and,
  // in brackets, the turn from which the history is kept.
  static std::vector<std::string> story(const PreviousSession& session) {
    std::vector<std::string> story;
    for (const PreviousEntry& entry : session.entries) {
      const auto* summary = std::get_if<CompactedSummary>(&entry.frame);
      story.push_back(summary ? fmt::format("{} ({})", summary->summary, entry.keptFrom.turn)
                              : inputOf(entry.frame)->text);
    }
    return story;
  }

  // The next line of a log that authority.json vouches for.
  void event(std::string_view kind, std::string payload) {
    // The payloads are written over several lines for reading, but an event has to be one line of
    // the log.
    std::erase(payload, '\n');
    // Counts from 1, as the reader expects. The first event thus gets seq 1 and the time 1001. The
    // generation is 7 padded with zeros to 32 digits, the same as in the marker's name in saveLog.
    ++seq_;
    log_ += fmt::format(
        R"({{"schema_version":1,"kind":"{}","log_generation":"{:032}","seq":{},"event_id":"{:032}",)"
        R"("timestamp_ms":{},"payload":{}}})",
        kind, 7, seq_, seq_, 1000 + seq_, payload);
    log_ += '\n';
  }
  void commitTurn(std::string_view turn) {
    event("history_turn_committed",
          fmt::format(
              R"({{"conversation_language":"de","total_input_tokens":1,"total_output_tokens":1,"turn":{}}})",
              turn));
  }
  // Cuts the document in the middle without regard to its content: 101 bytes become chunks of 50
  // and 51. Neither is valid JSON by itself, so reading works only if the chunks are joined first.
  // The digest is that of the whole.
  void replaceState(std::string_view document) {
    const auto half = document.size() / 2;
    event("state_replacement_started", "{}");
    for (std::string_view chunk : {document.substr(0, half), document.substr(half)})
      event("state_replacement_chunk", fmt::format(R"({{"base64":"{}"}})", base64::encode(chunk)));
    event("state_replacement_committed", fmt::format(R"({{"sha256":"{}"}})", digest::sha256Hex(document)));
  }
  void saveLog() {
    // The tail lies behind the length that the marker gives and has no line feed. If the reader
    // went past the marker in a log that is otherwise good, it would still not see a whole line.
    old_.file("events.jsonl", log_ + "not committed");
    old_.file("session.json", R"({"schema_version":3})").file("authority.json", R"({"session_id":"s1"})");
    old_.file("display.json", R"({"schema_version":1,"title":"Taxes"})");
    // The marker's length is that of log_ alone, which leaves out the tail written above.
    old_.file(
        fmt::format("commit.{:032}.json", 7),
        fmt::format(R"({{"schema_version":1,"session_id":"s1","through_event_log_bytes":{}}})", log_.size()));
  }

  // Members are set up in the order in which they are declared, and the later ones need the path
  // of home_, so it has to stay first.
  TestFolder home_;
  PreviousFolder old_{home_.path(), "s1"};
  fs::Folder previous_ = fs::openDir(fs::here, home_.path(".tarv/sessions")).value();
  std::string reason_, log_;
  int seq_ = 0;
};

// The values from which the tests start: language en, model m, effort high, fast mode on. Later
// events change some of them, and the tests check which ones stay.
constexpr std::string_view started =
    R"({"id":"s1","created_at_ms":5,"origin_workspace_root":"/a","workspace_root":"/a",
        "conversation_language":"en","preferences":{"provider":"grok","model":"m","effort":"high","fast_mode":true}})";

// Turns of three versions.
constexpr std::string_view answered =
    R"({"kind":"assistant","user":{"text":"one","images":[]},"assistant":"1","provider_replay":null,"execution":{
        "schema_version":10,"files":[],"turn_summary":null,
        "steering":[{"text":"faster","assistant_prefix":null,"after_tool_step_count":1}],
        "tool_steps":[{"assistant":"I try.","provider_replay":null,
          "tool_calls":[{"id":"c1","name":"shell","arguments_json":"{\"command\":\"make\"}","provider_result":null}],
          "tool_results":[{"tool_call_id":"c1","tool_name":"shell","status":"failure",
            "output":{"encoding":"base64","data":"/w=="},"output_handle":null,"preview":null,"output_bytes":1,
            "stored_output_bytes":1,"truncated":false,"provider_native":false,"created_at_ms":9,
            "permission_feedback":["no"],"committed_file_presentation":null,
            "command_output_replay":{"kind":"available","handle":"out.bin","framed_bytes":12},
            "command_process_presentation":{"kind":"exit_code","value":2},"terminal_action_presentation":null,
            "review_feedback":false}]}]}})";
// The arguments of the call break off in the middle, so they aren't JSON and have to be replaced
// when read.
constexpr std::string_view interrupted =
    R"({"kind":"interrupted","user":{"text":"two","images":[]},"assistant":null,"completed_tool_names":["read"],
        "tool_call":{"id":"c2","name":"shell","arguments_json":"{cut","provider_result":null},
        "terminal_reason":"failed"})";
// An older turn in which steering is a list of plain strings, without the number of steps before
// each. The command's log path is expected to turn up in the answer's text.
constexpr std::string_view background =
    R"({"kind":"background_command","user":{"text":"three","images":[]},"assistant":"Started.","log_path":"/l",
        "expect_url":true,"url":null,"background_record_id":null,
        "execution":{"tool_steps":[],"files":[],"steering":["hurry"],"schema_version":2}})";
// Removes three turns, which is why the first test expects the kept history to begin at turn 3.
constexpr std::string_view summary =
    R"({"kind":"compacted_summary","summary":"All so far","removed_turn_count":3,"compaction_count":1})";
// A turn that was not committed, with the part of the answer that had been written by then.
constexpr std::string_view checkpoint =
    R"({"version":2,"user":{"text":"four","images":[]},"assistant_source":"I beg","execution":null})";

// Goes through the kinds of events that change a session step by step, with turns of differing
// shape in between. The events are checked together because later ones must change only what they
// name.
TEST_F(OlderFormsTest, ReadsALogOfWholeTurns) {
  event("session_started", std::string(started));
  commitTurn(answered);
  event("preferences_changed", R"({"effort":"low","fast_mode":false})");
  event("workspace_rebound", R"({"previous_workspace_root":"/a","workspace_root":"/b"})");
  commitTurn(interrupted);
  commitTurn(background);
  commitTurn(summary);
  event("recovery_checkpoint_set", fmt::format(R"({{"checkpoint":{}}})", checkpoint));
  saveLog();
  const auto session = open();
  ASSERT_TRUE(session) << reason_;
  EXPECT_EQ(session->title, "Taxes");
  EXPECT_EQ(session->workspace, "/b");
  EXPECT_EQ(session->originWorkspace, "/a");
  // The start said en, but each committed turn carries the language as well and the last one
  // counts.
  EXPECT_EQ(session->language, "de");
  // The change of preferences named only effort and fast mode, so the model is still that of the
  // start.
  EXPECT_EQ(session->binding->model.model, "m");
  EXPECT_EQ(session->binding->effort.name, "low");
  // The summary removes the three turns before it, yet they remain as entries. The turn of the
  // checkpoint was neither committed nor cleared, so it comes last.
  EXPECT_THAT(story(*session), ElementsAre("one", "two", "three", "All so far (3)", "four"));

  const auto& first = std::get<AnsweredTurn>(session->entries[0].frame).turn;
  EXPECT_EQ(first.steering[0].afterSteps, 1u);
  const ToolResult& result = first.steps[0].results[0];
  EXPECT_TRUE(result.failed);
  // The data /w== is the single byte 0xFF, which isn't valid UTF-8 and is therefore shown as an
  // escape of four characters.
  EXPECT_EQ(result.output, "\\xff");
  EXPECT_EQ(result.process->value, 2);
  EXPECT_EQ(result.replay->handle, "out.bin");
  const auto& second = std::get<InterruptedTurn>(session->entries[1].frame);
  EXPECT_TRUE(second.failed);
  // The broken arguments have become an empty object, so the call can still be read as JSON.
  EXPECT_EQ(second.call->arguments, "{}");
  const auto& third = std::get<AnsweredTurn>(session->entries[2].frame);
  EXPECT_EQ(
      third.assistant,
      "Started.\n[Historical command record: tarv no longer owns or controls this process; former log=/l]");
  EXPECT_EQ(third.turn.steering[0].text, "hurry");
  const auto& last = std::get<InterruptedTurn>(session->entries[4].frame);
  // A turn from a checkpoint counts as stopped, with the text so far as its answer.
  EXPECT_TRUE(last.stopped);
  EXPECT_EQ(last.assistant, "I beg");
}

// The log first holds two turns and then a document that begins with a summary and repeats the
// second turn. Reading must join the two histories without losing the first turn or showing the
// second twice.
TEST_F(OlderFormsTest, ReadsALogThatWroteTheSessionAnew) {
  event("session_started", std::string(started));
  commitTurn(answered);
  commitTurn(interrupted);
  replaceState(fmt::format(
      R"({{"id":"s1","origin_workspace_root":"/a","workspace_root":"/c","created_at_ms":5,"updated_at_ms":6,
          "conversation_language":"en","preferences":{{"model":"n","effort":"auto","fast_mode":false}},
          "history":[{},{}],"total_input_tokens":1,"total_output_tokens":1,"recovery_checkpoint":{}}})",
      summary, interrupted, checkpoint));
  saveLog();
  auto session = open();
  ASSERT_TRUE(session) << reason_;
  // The first turn is no longer in the document but stays in front of the summary. The history is
  // kept from turn 1, which is "two", and the document's checkpoint comes last.
  EXPECT_THAT(story(*session), ElementsAre("one", "All so far (1)", "two", "four"));
  // Goes on with the same log: the new event takes the next number and saveLog moves the marker
  // along.
  commitTurn(background);
  saveLog();
  session = open();
  ASSERT_TRUE(session) << reason_;
  // The committed turn has ended the running one, so "four" is gone and "three" stands in its
  // place. Workspace and model, checked next, are still those of the document.
  EXPECT_THAT(story(*session), ElementsAre("one", "All so far (1)", "two", "three"));
  EXPECT_EQ(session->workspace, "/c");
  EXPECT_EQ(session->binding->model.model, "n");

  // The file is empty: that it exists is enough to refuse the session, whose log would otherwise
  // open as it did just before.
  old_.file("authority.pending.json", "");
  EXPECT_FALSE(open());
  EXPECT_EQ(reason_,
            "session.json can't be read in any format this tarv knows (SessionAuthorityBoundaryUnavailable)");
}

// Checks the form in which session.json holds everything, with several documents written one after
// the other to the same place. Each replaces the one before.
TEST_F(OlderFormsTest, ReadsAWholeSessionInOneDocument) {
  const auto turn = [](std::string_view text, std::string_view images) {
    return fmt::format(
        R"({{"kind":"assistant","user":{{"text":"{}","images":[{}]}},"assistant":"ok","execution":null}})",
        text, images);
  };
  constexpr std::string_view image = R"({"path":"a.png","media_type":"image/png"})";
  // Has no opening brace, as the tests below put the version in front of it. That way the same
  // content can be tried with a known and an unknown version.
  const std::string document = fmt::format(
      R"("id":"s1","created_at_ms":5,"updated_at_ms":6,"conversation_language":" en ","history_len":2,"history":[{},{}]}})",
      turn("see [Image #1]", image), turn("and [Image #1]", image));
  old_.file("session.json", R"({"schema_version":1,)" + document);
  const auto session = open();
  ASSERT_TRUE(session) << reason_;
  // Both turns call their image number 1. Across the session the second becomes 2, in the text and
  // in the image's id alike, so that the mention still finds its image.
  EXPECT_THAT(story(*session), ElementsAre("see [Image #1]", "and [Image #2]"));
  EXPECT_EQ(inputOf(session->entries[1].frame)->images[0].id, 2u);
  EXPECT_EQ(session->language, "en");
  // The document has no preferences, so there is nothing to bind the session to.
  EXPECT_FALSE(session->binding);

  old_.file("session.json",
            fmt::format(R"({{"schema_version":2,"id":"s1","created_at_ms":5,"updated_at_ms":6,)"
                        R"("conversation_language":"en","history_len":1,"history":[{}]}})",
                        summary));
  // No turns come before this summary and it brings no messages of the user. It is expected as an
  // answered turn whose answer is the summary's text.
  EXPECT_EQ(std::get<AnsweredTurn>(open()->entries.at(0).frame).assistant, "All so far");

  // The only copy of what the user said before.
  old_.file("session.json",
            fmt::format(
                R"({{"schema_version":2,"id":"s1","created_at_ms":5,"updated_at_ms":6,)"
                R"("conversation_language":"en","recovery_checkpoint":{},"history":[{},{}]}})",
                checkpoint,
                R"({"kind":"compacted_summary","summary":"Sum","removed_turn_count":2,"compaction_count":1,)"
                R"("root_user_messages":["Why?","And now?"],"root_user_messages_complete":true})",
                interrupted));
  // The messages kept in the summary become turns of their own before it, and the kept history
  // begins at turn 2, behind both. The interrupted turn and the checkpoint follow in that order.
  EXPECT_THAT(story(*open()), ElementsAre("Why?", "And now?", "Sum (2)", "two", "four"));

  // Only the version differs from the first document, so it alone causes the refusal.
  old_.file("session.json", R"({"schema_version":9,)" + document);
  EXPECT_FALSE(open());
  EXPECT_EQ(reason_, "session.json can't be read in any format this tarv knows (UnsupportedSessionSchema)");
}

// The step has calls a, a and b but results for x, a and a. Every call must end up with exactly
// one result in the same position, although one result fits no call, one id is used twice and one
// call has no result.
TEST_F(OlderFormsTest, GivesEachCallItsResult) {
  const auto call = [](std::string_view id) {
    return fmt::format(R"({{"id":"{}","name":"shell","arguments_json":"{{}}"}})", id);
  };
  const auto result = [](std::string_view id, std::string_view output) {
    return fmt::format(R"({{"tool_call_id":"{}","tool_name":"shell","status":"success","output":"{}",)"
                       R"("output_bytes":1,"stored_output_bytes":1}})",
                       id, output);
  };
  // The same step goes into an answered and an interrupted turn, so that the two can be compared.
  const std::string steps =
      fmt::format(R"("execution":{{"schema_version":3,"files":[],"tool_steps":[{{"assistant":"I try.",)"
                  R"("tool_calls":[{},{},{}],"tool_results":[{},{},{}]}}]}})",
                  call("a"), call("a"), call("b"), result("x", "x"), result("a", "1"), result("a", "2"));
  event("session_started", std::string(started));
  commitTurn(R"({"kind":"assistant","user":{"text":"one","images":[]},"assistant":"1",)" + steps + "}");
  commitTurn(R"({"kind":"interrupted","user":{"text":"two","images":[]},"assistant":null,)"
             R"("completed_tool_names":[],"tool_call":)" +
             call("b") + "," + steps + "}");
  saveLog();
  const auto session = open();
  ASSERT_TRUE(session) << reason_;
  // Gives each call's id with the first character of its output, and checks on the way that call
  // and result carry the same id. at() throws if a call has no result, so a missing one can't pass
  // unnoticed.
  const auto outputs = [&](std::size_t entry) {
    const ModelStep& step = recordOf(session->entries[entry].frame)->steps.at(0);
    std::vector<std::string> texts;
    for (std::size_t i = 0; i < step.calls.size(); ++i) {
      EXPECT_EQ(step.calls[i].id, step.results.at(i).callId);
      texts.push_back(step.calls[i].id + " " + step.results[i].output.substr(0, 1));
    }
    return texts;
  };
  // The result for x is dropped, the second a is renamed along with its result, and b gets a
  // result whose text is left open here.
  EXPECT_THAT(outputs(0), ElementsAre("a 1", "a-again 2", testing::StartsWith("b ")));
  EXPECT_THAT(outputs(1), ElementsAre("a 1", "a-again 2"));  // the other is the one that was cut off
}

// The image's bytes come within the event itself, and no image file is put into the folder. The
// digest fits the bytes, and they must come back unchanged, including those that aren't text.
TEST_F(OlderFormsTest, ReadsPastedImages) {
  const std::string png = "\x89PNG\r\n\x1a\nrest";
  event("session_started", std::string(started));
  commitTurn(fmt::format(
      R"({{"kind":"assistant","assistant":"1","execution":null,"user":{{"text":"look","images":[{{"id":1,)"
      R"("path":"a.png","media_type":"image/png","snapshot_sha256":"{}",)"
      R"("inline_data":{{"encoding":"base64","data":"{}"}}}}]}}}})",
      digest::sha256Hex(png), base64::encode(png)));
  saveLog();
  const auto session = open();
  ASSERT_TRUE(session) << reason_;
  EXPECT_EQ(inputOf(session->entries[0].frame)->images.at(0).data, png);
}

// The third event lacks its turn, while the fourth is good again. Recovery must end before the
// damage and not skip over it, as later events build on earlier ones.
TEST_F(OlderFormsTest, RecoversWhatComesBeforeTheDamage) {
  event("session_started", std::string(started));
  commitTurn(answered);
  event("history_turn_committed", "{}");
  commitTurn(interrupted);
  saveLog();
  EXPECT_FALSE(open());
  auto session = open(PreviousOpening::recover);
  ASSERT_TRUE(session) << reason_;
  // "two" was committed behind the damaged line, so it is left out although its own line can be
  // read.
  EXPECT_THAT(story(*session), ElementsAre("one"));
  EXPECT_EQ(session->damage, "events.jsonl line 3 makes no sense (BadBody)");

  std::filesystem::remove(old_.path() + fmt::format("/commit.{:032}.json", 7));
  EXPECT_FALSE(open());
  session = open(PreviousOpening::recover);
  ASSERT_TRUE(session) << reason_;
  EXPECT_THAT(story(*session), ElementsAre("one"));
}

}  // namespace
}  // namespace tarv::sessions
