/*
 * Tests readReply and readEntries on replies in the expected form, on notes outside the scope, on
 * plain prose, and on entry ids that clash or repeat.
 */
#include "engine/compaction/notes/reply.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tarv::compaction {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Starts with no known entries and all highest ids at 0.
Notes read(std::string_view reply, const NotesScope& scope) {
  return readReply(reply, scope, {}, {});
}

TEST(NotesReply, IsReadAsItWasAskedFor) {
  const Notes notes = read(
      "Turn 3\nIn between: read the config\nand fixed it\nT7: found the cause\nT8-T9: ran the tests\n\n"
      "Facts:\nF4 (T7): the cause is in parse()\n  and in print()\nEarlier: They began.\n",
      {.turns = {3}, .tools = {7, 8, 9}});
  // The second line has no mark of its own, so it goes on with the note, joined by a space.
  EXPECT_THAT(notes.turns, ElementsAre(Note{3, "read the config and fixed it"}));
  EXPECT_THAT(notes.tools, ElementsAre(Note{7, "found the cause"}, Note{8, "T8–T9: ran the tests"}));
  EXPECT_THAT(notes.notedTurns, ElementsAre(3));
  EXPECT_THAT(notes.entries,
              ElementsAre(NoteEntry{"F4", "F4 (T7): the cause is in parse()\n  and in print()"}));
  EXPECT_EQ(notes.earlier, "They began.");
}

TEST(NotesReply, DropsWhatNobodyAskedFor) {
  // The four unknown notes are T12, the range that ends at T20, the note on turn 5 and the one on
  // the turn in progress. "Turn 4 is done" and "Turn 0" open no section, and the second note on
  // turn 3 is dropped without being counted.
  const NotesScope scope{.turns = {3, 4}, .tools = {7, 8}};
  const Notes notes = read(
      "## **Turn 3** (T7)\nIn between: one\nIn between: two\n- **T7**: None.\nT12: what?\nT7-T20: all\n"
      "Turn 5:\nIn-between: nobody's\nTurn 4 is done\nTurn 0\nTurn in progress\nIn between: so far",
      scope);
  EXPECT_THAT(notes.turns, ElementsAre(Note{3, "one"}));
  EXPECT_THAT(notes.tools, IsEmpty());
  EXPECT_EQ(notes.unknownNotes, 4u);
}

TEST(NotesReply, MakesDoWithPlainProse) {
  // Prose goes to the last turn, to the running turn if there is one, and to the earlier summary
  // if no turn was asked for.
  EXPECT_THAT(read("It went well.", {.turns = {3, 4}}).turns, ElementsAre(Note{4, "It went well."}));
  EXPECT_THAT(read("It goes well.", {.turns = {3}, .turnRuns = true}).turns,
              ElementsAre(Note{0, "It goes well."}));
  EXPECT_EQ(read("It went well.", {}).earlier, "It went well.");
  const Notes cut = read("Turn 1\nIn between: " + std::string(1500, 'x'), {.turns = {1}});
  EXPECT_EQ(cut.turns.at(0).text.size(), 1200u);
}

TEST(NotesReply, KeepsTheIdsOfEntriesUnique) {
  const std::vector<NoteEntry> known{{"R4", "R4: \"Always test.\""}, {"F10", "F10: a port"}};
  std::uint64_t repeated = 0;
  // Answers the ids in order and checks that a replaced id is also changed in the entry's text.
  const auto ids = [&](std::string_view text) {
    std::string ids;
    for (const NoteEntry& entry : readEntries(text, known, {}, repeated)) {
      EXPECT_TRUE(entry.text.starts_with(entry.id)) << entry.text;
      ids += entry.id + " ";
    }
    return ids;
  };
  // R4 is taken and R2 lies below it, so both get new numbers. These start at R7, because R5 and
  // R6 are used in the same reply, R6 even further down.
  EXPECT_EQ(ids("R5: a\nR4: b\nR2: c\nR6: d"), "R5 R7 R8 R6 ");
  // A leap of 1000 above the known F10 is still accepted.
  EXPECT_EQ(ids("F1010: a\nF1011: b"), "F1010 F1011 ");
  EXPECT_EQ(ids("R5: a\nR5: b"), "R5 R6 ");
  EXPECT_EQ(repeated, 0u);
  // Both lines count as repeats: one equals a known entry, the other is marked as replaced.
  EXPECT_EQ(ids("R4: \"Always test.\"\nF3 (T1): old (replaced by D7).\n"), "");
  EXPECT_EQ(repeated, 2u);
  // List marks, bold, a ticked box and ")" after the id are accepted. An id without a separator,
  // in lower case or in brackets begins no entry.
  EXPECT_EQ(ids("- **F12** (T40): x\n[x] S2 (turn 4) [done]. y\nO7) z\nR3 alone\nr3: w\n(F2): v"),
            "F12 S2 O7 ");
}

}  // namespace
}  // namespace tarv::compaction
