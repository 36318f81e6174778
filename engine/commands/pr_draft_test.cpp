/*
 * Runs parseDraft over a table of answers and compares title and body joined by a bar; an empty
 * expectation means that no draft may come out.
 */
#include "engine/commands/pr_draft.h"

#include <gtest/gtest.h>

namespace tarv::github {
namespace {

TEST(PrDraft, TheFirstLineIsThePlainTitle) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"# Fix login\n\nbody", "Fix login|body"},
      {"####### T\nb", "####### T|b"},
      {"#Fix\nb", "#Fix|b"},
      {"**Fix**\n \n## Summary\nx\n", "Fix|## Summary\nx"},
      {"**a** and **b**\nb", "**a** and **b**|b"},
      {"```\nT\n\nb\n```", "T|b"},
      {"```md\nT\n\n```js\nx\n```\n```", "T|```js\nx\n```"},
      {"Verbesserte Anmeldung", ""},
      {"登录\nb", "登录|b"},
      {"#\nb", ""},
      {"** **\nb", ""},
      {"```\nb", ""},
      {"", ""},
  };
  for (const auto& [answer, expected] : cases) {
    const auto draft = parseDraft(answer);
    // All cases share one test, so the answer is printed to show which of them failed.
    EXPECT_EQ(draft ? draft->title + "|" + draft->body : "", expected) << answer;
  }
}

}  // namespace
}  // namespace tarv::github
