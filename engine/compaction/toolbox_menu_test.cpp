/*
 * Tests the menu through prepareMenu and restoreMenu: its exact text, how it shrinks, and how it
 * lasts across turns, a reopened session and a compaction. The turn records that prepareMenu fills
 * are put into a history by hand, as a session would do, and then read back.
 */
#include "engine/compaction/toolbox_menu.h"

#include <gmock/gmock.h>

#include "engine/compaction/state.h"

namespace tarv::compaction {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using Kind = MenuEntry::Kind;

MenuContents contents(std::vector<MenuEntry> entries) {
  return {.entries = std::move(entries)};
}

// Begins with nothing held and no history, so the menu is always written anew.
std::string menuOf(const MenuContents& contents) {
  std::optional<HeldMenu> held;
  TurnRecord turn;
  return prepareMenu(held, contents, {}, turn).text;
}

TEST(ToolboxMenu, ListsWhatIsThere) {
  // The skill shows that only the first sentence is kept and its line break becomes one space. The
  // tool's 121 characters have no sentence end within the limit of 100, so the text is cut back to
  // the blank after the 60 x.
  MenuContents all = contents({{Kind::skill, "deploy", "Puts it\n online. And more.", "skill:1:0"},
                               {Kind::mcpServer, "a<b"},
                               {Kind::tool, "sql", std::string(60, 'x') + " " + std::string(60, 'y')}});
  all.prefix = "<warning/>\n";
  std::string menu = menuOf(all);
  EXPECT_TRUE(menu.starts_with("<warning/>\nSkills, MCP servers, and tools you can use"));
  EXPECT_THAT(
      menu, EndsWith("is not a reason to use MCP.\n<toolbox>\nSkills\n"
                     "- deploy (open as skill:1:0): Puts it online.\nMCP servers\n- a&lt;b\nTools\n- sql: " +
                     std::string(60, 'x') + "…\n</toolbox>\n"));
}

TEST(ToolboxMenu, ShrinksUntilItFits) {
  MenuContents many;
  // One more than the 60 entries that a kind may list at first.
  for (int i = 0; i < 61; ++i) many.entries.push_back({Kind::skill, "s" + std::to_string(i)});
  EXPECT_THAT(menuOf(many), HasSubstr("- s59\n- and 1 more skills: find them with toolbox search\n"));

  // At 91 characters each description is within the first limit of 100, so it is the 800 bytes
  // that force the cuts. Descriptions fall to nothing, then the count halves from 60 to 30: s0 to
  // s29 stay and 61 - 30 = 31 are left out.
  for (MenuEntry& entry : many.entries) entry.description = std::string(90, 'd') + ".";
  many.limit = {.value = 800, .source = ContextLimitSource::global};
  std::optional<HeldMenu> held;
  TurnRecord turn;
  PreparedMenu prepared = prepareMenu(held, many, {}, turn);
  EXPECT_LE(prepared.text.size(), 800u);
  EXPECT_THAT(prepared.text, HasSubstr("- s29\n- and 31 more skills"));
  EXPECT_EQ(
      prepared.warning,
      "The list of skills and tools for the model was cut to fit 800 bytes, the skill_catalog_bytes limit "
      "set in your settings");
}

TEST(ToolboxMenu, IsWrittenOnceAndThenNoted) {
  std::optional<HeldMenu> held;
  MenuContents first = contents({{Kind::tool, "sql"}});
  MenuContents second = contents({{Kind::mcpServer, "files"}, {Kind::tool, "sql"}});
  AnsweredTurn one;
  std::string menu = prepareMenu(held, first, {}, one.turn).text;
  ASSERT_TRUE(one.turn.toolboxMenu);
  // Copies the turn, so it has to come after prepareMenu has filled the record.
  std::vector<ConversationFrame> history = {one};

  AnsweredTurn two;
  PreparedMenu changed = prepareMenu(held, second, history, two.turn);
  EXPECT_EQ(changed.text, menu);
  EXPECT_THAT(changed.changeNote, EndsWith("with toolbox:\nMCP servers: files\nTools: sql\n"));
  EXPECT_FALSE(two.turn.toolboxMenu);
  history.push_back(two);

  // The session is opened again: the note is not given twice.
  held.reset();
  AnsweredTurn three;
  // With `held` empty, the menu comes from the first turn and the noted hash from the second. That
  // hash matches the entries, so there is nothing to tell.
  EXPECT_THAT(prepareMenu(held, second, history, three.turn).changeNote, IsEmpty());
  EXPECT_EQ(held->menu.text, menu);
  EXPECT_FALSE(three.turn.toolboxNoted);
  // Here `held` is still set, and the hash of no entries differs from the noted one.
  EXPECT_THAT(prepareMenu(held, {}, history, three.turn).changeNote, HasSubstr("now empty"));
}

TEST(ToolboxMenu, GoesOnAfterACompaction) {
  compaction::State state{.toolboxMenu = ToolboxMenu{"menu", 7}};
  CompactedSummary summary{.summary = compaction::writeState(state), .compactionCount = 2};
  AnsweredTurn kept;
  // Noted under compaction 1 while the summary is number 2, so the hash stays at the menu's own 7.
  kept.turn.toolboxNoted = ToolboxNoted{8, 1};  // the model has forgotten it
  AnsweredTurn older;
  older.turn.toolboxMenu = ToolboxMenu{"older", 5};
  auto held = restoreMenu(std::vector<ConversationFrame>{older, summary, kept});
  ASSERT_TRUE(held);
  EXPECT_EQ(held->menu.text, "menu");
  EXPECT_EQ(held->notedHash, 7u);
  // The same turn with a note made after compaction 2 now counts.
  kept.turn.toolboxNoted = ToolboxNoted{9, 2};
  EXPECT_EQ(restoreMenu(std::vector<ConversationFrame>{summary, kept})->notedHash, 9u);
}

}  // namespace
}  // namespace tarv::compaction
