/*
 * Tests the reminder through a round of telling and noting, and the search for prompts with marks
 * made by prompt_mark. Turn numbers start at 100 there, so that in the expected pairs they can't
 * be taken for the places of prompts, which start at 0.
 */
#include "src/checkpoints/reminder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/checkpoints/prompts.h"

namespace tarv::checkpoints {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using testing::StartsWith;
using testing::UnorderedElementsAre;

TEST(UndoReminder, TellsWhatTheAgentDoesntKnow) {
  Turns turns;
  // The first path is known already, so only the second is told, with '<', '>' and the line break
  // as '?'. The next turn's file is no longer undone and lies outside /work/src, so it is shown in
  // full.
  turns[1] = {
      .id = "one", .root = "/work", .undone = {{{"src/a.rs"}, {"src/<b>\n.rs"}}}, .told = {"src/a.rs"}};
  turns[2] = {.id = "two", .root = "/work", .told = {"back.rs"}};
  const Reminder reminder = undo_reminder(turns, "/work/src");
  EXPECT_EQ(
      reminder.text,
      "<system-reminder>\nThe user changed files with Undo or Redo. Your earlier changes to these files were "
      "undone, and they are back to their previous content: ?b??.rs. Your earlier changes to these files "
      "were undone before and are now back in place: /work/back.rs. Read them again before "
      "editing.\n</system-reminder>");
  note_told(turns, reminder.told);
  EXPECT_EQ(undo_reminder(turns, "/work").text, "");

  std::vector<CheckpointFile> files;
  // The letters a to w: twenty are listed, up to t, and three are left.
  for (char c = 'a'; c < 'a' + 23; c++) files.push_back({std::string(1, c)});
  turns[3] = {.id = "three", .root = "/work", .undone = files};
  EXPECT_THAT(undo_reminder(turns, "/work").text, HasSubstr("s, t, and 3 more."));
}

TEST(FindPrompts, GivesATurnOnlyToThePromptThatMustBeIts) {
  const auto find = [](const std::vector<std::string>& turns, const std::vector<std::string>& prompts) {
    Turns all;
    for (const std::string& prompt : turns) {
      const std::uint64_t ord = 100 + all.size();
      all[ord] = {.id = "t", .ord = ord, .prompt = prompt_mark(prompt)};
    }
    return find_prompts(all, prompts);
  };
  // The third prompt contains "go on" but isn't equal to it, so it is passed over from both ends.
  EXPECT_THAT(find({"Mend the lock", "go on", "go on"},
                   {"Mode: /plan\nMend  the lock", "go on", "Is it good to go on?", "go on"}),
              UnorderedElementsAre(Pair(0, 100), Pair(1, 101), Pair(3, 102)));
  EXPECT_THAT(find({"/compact", "Mend the lock"}, {"Mend the lock"}), UnorderedElementsAre(Pair(0, 101)))
      << "the engine forgets commands";
  EXPECT_THAT(find({"go on"}, {"go on", "go on"}), IsEmpty()) << "either could be the one";
  // The front gives the prompt to the first turn, the back to the second.
  EXPECT_THAT(find({"go on", "go on"}, {"go on"}), IsEmpty());
  // The leading spaces don't count towards the 80 characters.
  EXPECT_THAT(prompt_mark(std::string(100, ' ') + "ü b" + std::string(100, 'x')), StartsWith("übxx"));
  EXPECT_EQ(prompt_mark(std::string(100, 'x')).size(), 80);
}

}  // namespace
}  // namespace tarv::checkpoints
