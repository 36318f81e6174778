/*
 * Pins down how short setting texts are read: whole numbers, context limits, tool placements,
 * languages and permission modes. The limit and placement tests go one step further and put the
 * parsed argument into a table, then ask for the value in force. The failing inputs show which
 * error each stage of parsing gives.
 */
#include "engine/config/values/value_words.h"

#include <gtest/gtest.h>

#include "engine/config/values/context_limits.h"
#include "engine/config/values/language.h"
#include "engine/config/values/permission_types.h"
#include "engine/config/values/tool_placement.h"

namespace tarv {
namespace {

TEST(ValueWords, WholeNumbers) {
  EXPECT_EQ(values::parseWholeNumber("1__000"), 1000u);
  EXPECT_EQ(values::parseWholeNumber("18446744073709551615"), UINT64_MAX);
  // One above the largest 64-bit value, where adding the last digit overflows.
  EXPECT_EQ(values::parseWholeNumber("18446744073709551616"), fail(Error::Overflow));
  // The number is too large before the x is reached, yet the bad character decides the error.
  EXPECT_EQ(values::parseWholeNumber("99999999999999999999x"), fail(Error::InvalidCharacter));
  EXPECT_EQ(values::parseWholeNumber("256", 255), fail(Error::Overflow));
  for (const char* text : {"", "_1", "1_", "+1", "1.5", " 1"}) {
    EXPECT_EQ(values::parseWholeNumber(text), fail(Error::InvalidCharacter)) << text;
  }
}

TEST(ValueWords, ContextLimitArguments) {
  // Spaces around both parts and the case of the value do not matter; the case of the limit's name
  // does, as shown below.
  const auto off = contextLimits::parseOverride(" skill_file_bytes = OFF ");
  ASSERT_TRUE(off);
  ContextLimitTable table = contextLimits::defaults();
  contextLimits::apply(table, *off);
  const ContextLimitSetting& setting = table[static_cast<int>(ContextLimitKind::skillFile)];
  // Switching the limit off still leaves a bound of 67108864 bytes.
  EXPECT_EQ(setting.effectiveBytes(), 67108864u);
  // A count of 1 turns "bytes" into "byte", and the source that apply recorded supplies the ending
  // about the command line.
  EXPECT_EQ(contextLimits::limitNote(ContextLimitKind::skillFile, 1, "bytes", setting.source),
            "1 byte, the skill_file_bytes limit set on the command line");

  EXPECT_EQ(contextLimits::parseOverride("skill_file_bytes").error(), Error::InvalidContextLimitOverride);
  EXPECT_EQ(contextLimits::parseOverride("skill_file_bytes=").error(), Error::InvalidContextLimitOverride);
  EXPECT_EQ(contextLimits::parseOverride("Skill_File_Bytes=1").error(), Error::UnknownContextLimit);
  EXPECT_EQ(contextLimits::parseOverride("skill_file_bytes=1.5").error(), Error::InvalidContextLimitValue);
}

TEST(ValueWords, ToolPlacementArguments) {
  // Mixes spaces, capitals and an older word: the placement must be onDemand, with the mark for
  // the warning set.
  const auto moved = toolPlacement::parseOverride("read_file = ToolBox");
  ASSERT_TRUE(moved);
  EXPECT_EQ(movableTools[moved->tool], "read_file");
  EXPECT_EQ(moved->word.placement, ToolPlacement::onDemand);
  EXPECT_TRUE(moved->word.older);
  EXPECT_EQ(toolPlacement::parseOverride("read_file").error(), Error::InvalidToolPlacementOverride);
  EXPECT_EQ(toolPlacement::parseOverride("Read_File=always").error(), Error::UnknownToolPlacementTool);
  // The hyphen makes it an unknown word; only the underscore form is taken.
  EXPECT_EQ(toolPlacement::parseOverride("read_file=on-demand").error(), Error::InvalidToolPlacementValue);

  // With no choices made, each tool shows its own place: monitor waits on demand, read_file is
  // always there.
  ToolPlacements placements;
  EXPECT_EQ(toolPlacement::placementOf(placements, "monitor"), ToolPlacement::onDemand);
  EXPECT_EQ(toolPlacement::placementOf(placements, "read_file"), ToolPlacement::always);
  placements[moved->tool] = moved->word.placement;
  EXPECT_EQ(toolPlacement::placementOf(placements, "read_file"), ToolPlacement::onDemand);
}

TEST(ValueWords, Languages) {
  EXPECT_EQ(locale::languageFromValue("zh_TW.UTF-8"), UiLanguage::chineseTraditional);
  EXPECT_EQ(locale::languageFromValue("zh_CN.UTF-8"), UiLanguage::chineseSimplified);
  EXPECT_EQ(locale::languageFromValue(" pt_BR"), UiLanguage::portuguese);
  // The C locale counts as English, while an unsupported language or a missing one gives nothing.
  EXPECT_EQ(locale::languageFromValue("C.UTF-8"), UiLanguage::english);
  // "iw" is the older code for Hebrew.
  EXPECT_EQ(locale::languageFromValue("iw_IL"), UiLanguage::hebrew);
  EXPECT_EQ(locale::languageFromValue("sr_RS"), std::nullopt);
  EXPECT_EQ(locale::languageFromValue(".UTF-8"), std::nullopt);
}

TEST(ValueWords, PermissionModes) {
  EXPECT_EQ(values::parseMode("YOLO"), PermissionMode::fullAccess);
  // The space belongs to the word, so the joined form on the next line is refused.
  EXPECT_EQ(values::parseMode("full access"), PermissionMode::fullAccess);
  EXPECT_EQ(values::parseMode("fullaccess"), std::nullopt);
}

}  // namespace
}  // namespace tarv
