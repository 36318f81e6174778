/*
 * Checks that a plain name leaves the display form empty, and that markup and an escape character
 * come out differently in each form, at both places.
 */
#include "engine/conversation/two_form_text.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(TwoFormText, hasASecondFormOnlyWhereItDiffers) {
  EXPECT_EQ(TwoFormText::naming("No tool named {}.", "lint").displayText, "");
  const TwoFormText forged = TwoFormText::naming("{} is no tool; open {} first.", "<b>\x1b[2J");
  EXPECT_EQ(forged.text, "&lt;b&gt;&#x1b;[2J is no tool; open &lt;b&gt;&#x1b;[2J first.");
  EXPECT_EQ(forged.displayText, "<b>\\x1b[2J is no tool; open <b>\\x1b[2J first.");
}

}  // namespace
}  // namespace tarv
