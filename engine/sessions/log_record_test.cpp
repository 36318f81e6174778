/*
 * Fixes the exact bytes of log lines and state snapshots, and checks which malformed texts are
 * refused. The record tests send each case through encodeRecord, verifyLineCrc, parseHead and
 * parseRecord, then encode the result again and compare. The state tests fold records through
 * SessionLogState::apply and compare what writeLogState gives, or hand texts straight to
 * parseLogState. Expected strings depend on member order and spacing, so a change to either in the
 * writers shows up here.
 */
#include "engine/sessions/log_record.h"

#include <gtest/gtest.h>

#include "engine/sessions/line.h"
#include "engine/sessions/log_state.h"

namespace tarv::sessions {
namespace {

const std::string blob(64, 'b');

// Other programs read these bytes.
TEST(LogRecord, WritesEachKindToTheByte) {
  const std::pair<LogRecord, std::string> cases[] = {
      {SessionCreated{"s1", "/srv/\"a\"\\\t\n\x01\b\xC3\xA9", true, SessionHost::acp, "p",
                      ForkOrigin{"f", 9}},
       R"(session_created","id":"s1","workspace":"/srv/\"a\"\\\t\n\u0001\u0008)"
       "\xC3\xA9"
       R"(","role":"child","host":"acp","parent":"p","forked_from":{"id":"f","seq":9})"},
      {SessionCreated{"s1", "/srv", false, SessionHost::app, {}, {}},
       R"(session_created","id":"s1","workspace":"/srv","role":"root","host":"app")"},
      {TurnStarted{1}, R"(turn_started","turn":1)"},
      {Item{1, "user", R"({"text":"a"})", {}}, R"(item","turn":1,"type":"user","data":{"text":"a"})"},
      {Item{1, "user", "{}", {blob, blob}},
       R"(item","turn":1,"type":"user","data":{},"blobs":[")" + blob + "\",\"" + blob + "\"]"},
      {Compacted{{}, "{}"}, R"(compacted","data":{})"},
      {Compacted{4, "{}"}, R"(compacted","turn":4,"data":{})"},
      {TurnCommitted{1}, R"(turn_committed","turn":1)"},
      {TurnInterrupted{3, InterruptReason::crash}, R"(turn_interrupted","turn":3,"reason":"crash")"},
      {SetValue{SetKey::clientPrompt, "\"x\"", {}}, R"(set","key":"client_prompt","value":"x")"},
      {ChildSpawned{"c", "w", {}}, R"(child_spawned","child":"c","work_id":"w")"},
      {ChildFinished{"c", "w", ChildOutcome::lost, "{}"},
       R"(child_finished","child":"c","work_id":"w","outcome":"lost","data":{})"},
      {Snapshot{8, "{}", 120}, R"(snapshot","covers_seq":8,"state":{},"compaction_offset":120)"},
      {Closed{}, R"(closed")"},
      {InputAccepted{2, "go", {}, {{7, "a.png", "image/png", "s", "h"}}},
       R"(input_accepted","id":2,"text":"go","images":[{"id":7,"path":"a.png","media_type":"image/png",)"
       R"("snapshot_path":"s","snapshot_sha256":"h"}])"},
      {InputDelivered{2}, R"(input_delivered","id":2)"},
      {InputWithdrawn{2}, R"(input_withdrawn","id":2)"},
      {TurnCancelling{2}, R"(turn_cancelling","turn":2)"}};
  for (const auto& [record, body] : cases) {
    std::string line;
    ASSERT_TRUE(encodeRecord(line, 1, 12, 1718000000500, record));
    auto checked = verifyLineCrc(line);
    ASSERT_TRUE(checked) << line;
    EXPECT_EQ(*checked, R"({"v":1,"seq":12,"ts":1718000000500,"kind":")" + body);

    // What was read back is written the same way again.
    auto head = parseHead(*checked);
    ASSERT_TRUE(head);
    auto read = parseRecord(*head);
    ASSERT_TRUE(read) << line;
    std::string again;
    ASSERT_TRUE(encodeRecord(again, head->version, head->seq, head->timeMs, *read));
    EXPECT_EQ(again, line);
  }
  // The loop compares only the part that verifyLineCrc returns, so it would still pass if the
  // encoder and the verifier changed the check value together. This literal fixes the value
  // itself, its place as the last member and the newline after the brace.
  std::string line;
  ASSERT_TRUE(encodeRecord(line, 1, 12, 1718000000500, Closed{}));
  EXPECT_EQ(line, R"({"v":1,"seq":12,"ts":1718000000500,"kind":"closed","crc":"cc3ea465"})"
                  "\n");
}

TEST(LogRecord, RefusesHeadsThatNoWriterMakes) {
  // In order: a leading zero, a space after a colon, version 0, seq 0, the largest 64-bit seq, an
  // empty kind, a stray character after the kind, an overlong kind and an empty text.
  for (const char* body :
       {R"({"v":1,"seq":01,"ts":1,"kind":"closed")", R"({"v": 1,"seq":1,"ts":1,"kind":"closed")",
        R"({"v":0,"seq":1,"ts":1,"kind":"closed")", R"({"v":1,"seq":0,"ts":1,"kind":"closed")",
        R"({"v":1,"seq":18446744073709551615,"ts":1,"kind":"closed")", R"({"v":1,"seq":1,"ts":1,"kind":"")",
        R"({"v":1,"seq":1,"ts":1,"kind":"closed"x)",
        R"({"v":1,"seq":1,"ts":1,"kind":"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa")", ""})
    EXPECT_EQ(parseHead(body).error(), Error::BadHeader) << body;
  // A kind that is not in LogRecord still gives a usable head with `kind` empty, so a reader can
  // tell such a record from a damaged line.
  auto newer = parseHead(R"({"v":2,"seq":1,"ts":1,"kind":"something_new","a":1)");
  ASSERT_TRUE(newer);
  EXPECT_FALSE(newer->kind);
}

TEST(LogRecord, RefusesBodiesThatMissAMember) {
  // These cover a missing member, a turn of the largest 64-bit number, an unknown set key, a blob
  // that is not a string and an image without its later members. The heads are all valid, so the
  // refusal must come from parseRecord.
  for (const char* body :
       {R"(turn_started")", R"(turn_started","turn":18446744073709551615)", R"(set","key":"title")",
        R"(set","key":"other","value":1)", R"(item","turn":1,"type":"user","data":{},"blobs":[1])",
        R"(input_accepted","id":1,"text":"a","images":[{"id":1,"path":"a"}])"}) {
    // The head holds views into this string, so it has to live until parseRecord is done.
    std::string text = R"({"v":1,"seq":1,"ts":1,"kind":")" + std::string(body);
    auto head = parseHead(text);
    ASSERT_TRUE(head) << body;
    EXPECT_EQ(parseRecord(*head).error(), Error::BadBody) << body;
  }
}

TEST(SessionLogState, WritesWhatOtherProgramsRead) {
  SessionLogState state;
  EXPECT_EQ(
      writeLogState(state),
      R"({"open_turn":null,"last_turn":0,"committed":0,"interrupted":0,"continued":0,"last_interrupted":null,)"
      R"("children":[],"last_compaction_seq":null,"compaction_offset":null,)"
      R"("open_inputs":{"last_id":0,"open":[]}})");
  std::uint64_t seq = 1;
  // Braced initialisers run left to right, so seq is raised before the offset is worked out: the
  // first record lands at seq 2, offset 200.
  auto apply = [&](const LogRecord& record) { state.apply(record, {++seq, seq * 100}); };
  apply(SetValue{SetKey::title, "\"T\"", {}});
  // Set after the title but written before it, since values follow SetKey order. The space inside
  // the braces must survive, as values are copied raw.
  apply(SetValue{SetKey::prefs, "{ }", {}});
  apply(TurnStarted{3});
  apply(TurnInterrupted{3, InterruptReason::crash});
  apply(TurnStarted{4});
  apply(Item{4, "turn_continued", "{}", {}});
  apply(TurnCancelling{4});
  apply(ChildSpawned{"c", "w", "{}"});
  // The work id does not match, so this is ignored. Had it counted, the child would be closed as
  // ok at seq 10 and the next record would be refused.
  apply(ChildFinished{"c", "other work", ChildOutcome::ok, {}});
  apply(ChildFinished{"c", "w", ChildOutcome::lost, {}});
  apply(Compacted{4, "{}"});
  apply(InputAccepted{5, "a", {}, {}});
  std::string text = writeLogState(state);
  EXPECT_EQ(
      text,
      R"({"open_turn":4,"open_turn_cancelling":true,"open_turn_continues":true,"last_turn":4,"committed":0,)"
      R"("interrupted":1,"continued":0,"last_interrupted":{"turn":3,"reason":"crash"},"prefs":{ },"title":"T",)"
      R"("children":[{"id":"c","work_id":"w","open":false,"seq":11,"outcome":"lost","spawn_data":{}}],)"
      R"("last_compaction_seq":12,"compaction_offset":1200,"open_inputs":{"last_id":5,"open":[[5,13,1300]]}})");
  auto stored = parseLogState(text);
  ASSERT_TRUE(stored);
  EXPECT_EQ(writeLogState(stored->state), text);
}

TEST(SessionLogState, StopsTrackingInputsThatCannotBeRight) {
  // Input 2 is accepted twice in the first case. In the second, input 9 is delivered though the
  // highest accepted id is 2.
  for (const LogRecord& wrong :
       std::vector<LogRecord>{InputAccepted{2, "again", {}, {}}, InputDelivered{9}}) {
    SessionLogState state;
    state.apply(InputAccepted{2, "a", {}, {}}, {1, 0});
    state.apply(wrong, {2, 0});
    // A well-formed input afterwards must not switch tracking on again.
    state.apply(InputAccepted{10, "a", {}, {}}, {3, 0});
    EXPECT_FALSE(state.inputsTracked);
    EXPECT_TRUE(writeLogState(state).ends_with(R"("open_inputs_unknown":true})"));
  }
  SessionLogState state;
  // This fills the list to its limit of 256. Delivering input 7 leaves 255, input 300 takes the
  // free place, and input 301 is one too many.
  for (std::uint64_t id = 1; id <= 256; ++id) state.apply(InputAccepted{id, "a", {}, {}}, {id, 0});
  state.apply(InputDelivered{7}, {300, 0});
  EXPECT_EQ(state.openInputs.size(), 255u);
  state.apply(InputAccepted{300, "a", {}, {}}, {301, 0});
  EXPECT_TRUE(state.inputsTracked);
  state.apply(InputAccepted{301, "a", {}, {}}, {302, 0});
  EXPECT_FALSE(state.inputsTracked);
}

TEST(SessionLogState, RefusesSnapshotsThatContradictThemselves) {
  auto with = [](std::string_view rest) {
    return parseLogState(R"({"last_turn":4,"committed":3,"interrupted":1)" + std::string(rest) + "}");
  };
  // The three counts alone make a valid snapshot. They give 3 + 1 = 4 ended turns, so 5 continued
  // ones below are impossible.
  EXPECT_TRUE(with(""));
  EXPECT_EQ(with(R"(,"continued":5)").error(), Error::BadBody);
  EXPECT_EQ(with(R"(,"last_interrupted":{"turn":1})").error(), Error::BadBody);
  EXPECT_EQ(with(R"(,"open_inputs":{"last_id":1,"open":[[1,2]]})").error(), Error::BadBody);
  // A bad reports_from is only flagged, and the rest of the snapshot is kept.
  auto reports = with(R"(,"reports_from":[1,200])");
  ASSERT_TRUE(reports);
  EXPECT_TRUE(reports->reportsUnreadable);
  EXPECT_FALSE(reports->state.reportsFrom);
}

}  // namespace
}  // namespace tarv::sessions
