/*
 * Checks the stored form of a compaction's state and the block rendered from it. Both tests share
 * fullState, whose values are picked so that nearly each branch of the rendering is taken. The
 * expected texts are compared whole, so a change in order, wording or blank lines shows up here.
 */
#include "engine/compaction/block.h"

#include <gtest/gtest.h>

namespace tarv::compaction {
namespace {

State fullState() {
  State state;
  // D4 names D3, which gets its mark, and D9, which doesn't exist and must do no harm. O1 and S2
  // have different letters but share a section, and X1 belongs to none.
  state.entries = {{"R1", "Use tabs"},
                   {"D3", "Old way"},
                   {"D4", "New way (replaces D3 and D9)."},
                   {"O1", "Test [check: T9]"},
                   {"S2", "Half done [check: T9]"},
                   {"X1", "never shown"}};
  // Four calls and a single call, as the two are worded differently.
  state.used = {{true, "search_docs", 4, 3, 17}, {false, "deploy", 1, 5, 5}};
  state.earlier = "We began.";
  // The first turn has a second message and tool lines, one with a reason and one without. The
  // other has number 0 and no tool lines, so it shows no heading and only the range T7–T9.
  state.turns = {{4,
                  {"Do it", "and quickly"},
                  "Looked around",
                  "Done",
                  2,
                  3,
                  {{2, "read a.cpp", "the parser"}, {3, "ran make", ""}}},
                 {0, {"Hm"}, "", "", 7, 9, {}}};
  // First and last tool are both 10, so the range shrinks to "T10".
  state.open = OpenTurn{{"also this"}, "so far", "", 2, 10, 10, {}};
  state.turnCount = 12;
  state.toolCount = 30;
  state.ledgerCount = 2;
  state.highest = {1, 0, 4, 2, 1};
  state.provider = ProviderBlock{"codex", "m", "t", "[]", 2, {"c"}, ""};
  // The largest unsigned 64-bit number, which would not survive a detour through a double.
  state.toolboxMenu = ToolboxMenu{"menu", 18446744073709551615u};
  return state;
}

TEST(CompactionState, IsReadBackAsItWasWritten) {
  EXPECT_EQ(parseState(writeState(fullState())), fullState());
  // The exact text of a nearly empty state is fixed here. Saved is set to false because true is
  // what it is when left out, as the next check shows.
  State empty;
  empty.saved = false;
  EXPECT_EQ(
      writeState(empty),
      "tarv-compactor-v1\n"
      R"({"entries":[],"used":[],"earlier":"","turns":[],"open":null,"turn_count":0,"tool_count":0,"ledger_count":0,)"
      R"("highest":[0,0,0,0,0],"saved":false,"provider":null,"runtime_context":[],"toolbox_menu":null})");
  // Keys that are left out take defaults: saved is true and calls is 1. The numeric kind 1 reads
  // as an MCP tool.
  auto defaults = parseState("tarv-compactor-v1\n{\"used\":[{\"kind\":1,\"name\":\"n\",\"new\":1}]}");
  ASSERT_TRUE(defaults);
  EXPECT_TRUE(defaults->saved);
  EXPECT_EQ(defaults->used[0].calls, 1u);
  EXPECT_TRUE(defaults->used[0].mcp);
  // Each is refused for a different reason: JSON that breaks off, a kind that is a string, a note
  // without text, a count one above 2^30, and a list of one number where five are written.
  for (const char* bad : {"{", R"({"used":[{"kind":"tool","name":"n"}]})", R"({"entries":[{"id":"R1"}]})",
                          R"({"tool_count":1073741825})", R"({"highest":[1]})"})
    EXPECT_FALSE(parseState(std::string("tarv-compactor-v1\n") + bad)) << bad;
}

TEST(CompactedBlock, TellsTheModelWhatWasThere) {
  EXPECT_EQ(
      renderBlock(fullState()),
      "<compacted_conversation>\nThis is the earlier part of this conversation, compacted. The user's "
      "messages and "
      "the assistant's final replies shown here are exact. What the assistant did in between is summarized, "
      "and "
      "each tool call has a line saying what it was and what it showed.\n\n"
      "Earlier compactions are saved whole as L1–L2, with their exact messages, notes and entries; open one "
      "with "
      "read_tool_result when the work needs it. In short:\nWe began.\n\n"
      "Turn 4\nUser 4:\nDo it\n\nUser 4, added while the assistant worked:\nand quickly\n\n"
      "Assistant 4, in between:\nLooked around\n\nTools:\n  T2 read a.cpp: the parser\n  T3 ran make\n\n"
      "Assistant 4, final reply:\nDone\n\nUser:\nHm\n\nTools: T7–T9\n\n"
      "Turn in progress, whose first user message follows this:\nUser, added while the assistant "
      "worked:\nalso this\n\n"
      "Assistant, in between so far:\nso far\n\nIts tools so far: T10\n\n"
      "Rules of the session:\nUse tabs\n\nDecisions:\nOld way (replaced by D4)\nNew way (replaces D3 and "
      "D9).\n\n"
      "Status and open:\nTest [check: T9]\nHalf done [check: T9]\n\n"
      "Skills and MCP tools used:\n- MCP tool search_docs: 4 calls, first T3, last T17\n- skill deploy: 1 "
      "call, T5\n\n"
      "A note or entry marked [check: ...] says something code could not confirm in the saved turns and tool "
      "calls; "
      "confirm it there before relying on it.\n"
      "Saved word for word: turns M1–M12, tool calls T1–T30 and earlier compactions L1–L2. Search them by "
      "text, or "
      "open one by its ID (like M12, T30 or L2), with read_tool_result.\n</compacted_conversation>\n");
  // One turn and nothing else: the singular is used, the kinds with a count of zero are left out,
  // and there is nothing to join.
  State one;
  one.turnCount = 1;
  EXPECT_TRUE(renderBlock(one).ends_with(
      "Saved word for word: turn M1. Search them by text, or open one by its ID (like "
      "M1), with read_tool_result.\n</compacted_conversation>\n"));
  // The marker is there but the state can't be read, so the rest after the first line comes back
  // as it is.
  EXPECT_EQ(expandSummary("tarv-compactor-v1\n{broken"), "{broken");
  EXPECT_FALSE(expandSummary("a summary"));
}

}  // namespace
}  // namespace tarv::compaction
