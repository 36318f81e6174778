/*
 * Checks the word splitter through wordsIn, then hands small hand-made record lists to search and
 * compares the text that comes back. Nothing is shared between the tests, and no conversation is
 * needed: a record is just an id and a text whose first line serves as its title.
 */
#include "engine/tools/saved_search.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/tools/search_words.h"

namespace tarv::savedSearch {
namespace {

using resultHandles::RecordKind;
using testing::HasSubstr;

// Puts a space after each word, the last one too, so expected strings end in a space.
std::string wordsIn(std::string_view text) {
  std::string words;
  eachWord(text, [&](std::size_t, const std::string& word) { words += word + " "; });
  return words;
}

TEST(SavedSearch, ReadsWordsInEveryScript) {
  // The doubled backslash puts a backslash and an n into the text, not a line break. "Files" loses
  // its s, "class" keeps its double s.
  EXPECT_EQ(wordsIn("Files, class_3\\nThe Größe"), "file class 3 the größe ");
  EXPECT_EQ(wordsIn("用API登录。"), "用 api 登 录 ");
}

TEST(SavedSearch, PutsFirstWhatFitsBest) {
  const std::vector<SavedRecord> records{
      {{RecordKind::turn, 2}, "M2 turn: colours\nUser 2:\nMake it blue.\n"},
      {{RecordKind::turn, 7}, "M7 turn: port\nUser 7:\nUse port 8080.\n"},
      {{RecordKind::toolCall, 3}, "T3 shell: port\nIt listens on 8080.\n"},
      {{RecordKind::compaction, 1}, "L1 earlier compaction\nNothing.\n"}};
  // Each term is reported by itself, and its words may stand anywhere in a record: M7 and T3 hold
  // both "port" and "8080". A term without a match doesn't lower the count of 2.
  const auto found = search(records, {"port 8080", "purple"});
  ASSERT_TRUE(found);
  EXPECT_THAT(*found, HasSubstr("<saved_search query=[\"port 8080\",\"purple\"] matches=\"2\">\n"
                                "Every word of \"port 8080\" is in 1 turn (M7), 1 tool call (T3).\n"
                                "Every word of \"purple\" is in no saved record.\n"
                                "IDs count up in time order: a lower number came earlier.\n\n"
                                "[1] M7 turn: port\nUser 7:\nUse port 8080.\n\n[2] T3 shell: port\n"));
  EXPECT_EQ(search(records, {"green"}),
            "<saved_search query=[\"green\"] matches=\"0\">\n(no saved turns or tool calls match)\n"
            "</saved_search>\n");
  // Punctuation alone leaves no word to look for, which is an error and not an empty result.
  EXPECT_EQ(search(records, {"?!"}).error(), Error::EmptySearch);
}

TEST(SavedSearch, ShowsTheTellingPartOfALongRecord) {
  std::string text = "M1 turn\n";
  for (int line = 0; line < 1000; ++line) text += "line " + std::to_string(line) + "\n";
  const auto found = search({{{RecordKind::turn, 1}, text}}, {"500"});
  ASSERT_TRUE(found);
  EXPECT_THAT(*found, HasSubstr("\nline 500\n"));
  EXPECT_THAT(*found, HasSubstr("; open M1 for all of it)\nline "));
  EXPECT_LT(found->size(), 3600u);
}

}  // namespace
}  // namespace tarv::savedSearch
