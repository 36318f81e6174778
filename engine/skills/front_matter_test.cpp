#include "engine/skills/front_matter.h"

#include <gtest/gtest.h>

namespace tarv::skills {
namespace {

using Cause = FrontmatterCause;

TEST(Frontmatter, TakesWhatPeopleWrite) {
  const struct {
    std::string_view text, name, description;
  } cases[] = {
      {"name: pdf\ndescription: Reads # all", "pdf", "Reads # all"},
      {"name: 'it''s'\ndescription: \"a \\\"b\\\" \\u00e9\"  # why", "it's", "a \"b\" é"},
      {"name: x\ndescription: \"\\ud83d\\ude80 \\ud83d \\ude80\\u0041 \\UFFFFFFFF\"", "x",
       "🚀 \ufffd \ufffdA \ufffd"},
      {"name: x\ndescription: Use when the user says \"deploy\"", "x", "Use when the user says \"deploy\""},
      {"description: \"one\n  two\n\n  three\"\nname: x", "x", "one two\nthree"},
      {"description: >\n  one\n  two\n\n  three\nname: x", "x", "one two\n\nthree\n"},
      {"description: >-\n  one\n  two\nname: x", "x", "one two"},
      {"description: |+\n  one\n   two\n\nname: x", "x", "one\n two\n"},
      {"description: one # not this\nname: x", "x", "one # not this"},
      {"description: one\n  two\n\n  three\nname: x", "x", "one two\nthree"},
      {"description:\n  one\n  # not this\nname: x", "x", "one"},
      {"description:\n  'one'\nname: x", "x", "one"},
      {"license: [MIT]\nmetadata:\n  name: other\n\tx: \xff\nname: x\r\n", "x", ""},
  };
  for (const auto& one : cases) {
    const std::string text = "---\n" + std::string(one.text) + "\n---\n\n\nThe body.";
    const SkillFrontmatter front = parseFrontmatter(text);
    EXPECT_FALSE(front.problem) << one.text << causeName(front.problem.value_or(Cause{}));
    EXPECT_EQ(front.name, one.name) << one.text;
    EXPECT_EQ(front.description, one.description) << one.text;
    EXPECT_EQ(front.body, "The body.");
  }
}

TEST(Frontmatter, SaysWhatIsWrong) {
  const std::pair<std::string, Cause> cases[] = {
      {"---", Cause::missingClosingDelimiter},
      {"---\nname: x\n----\n", Cause::missingClosingDelimiter},
      {"---\nname: x\n" + std::string(70000, 'x'), Cause::frontmatterTooLong},
      {"---\n---", Cause::missingName},
      {"---\nName: x\n---\n", Cause::missingName},
      {"---\nname: ..\n---\n", Cause::invalidName},
      {"---\nname: a/b\n---\n", Cause::invalidName},
      {"---\nname: " + std::string(257, 'x') + "\n---\n", Cause::nameTooLong},
      {"---\nname: x\nname: y\n---\n", Cause::duplicateRecognizedKey},
      {"---\nname: \"x'\n---\n", Cause::malformedQuote},
      {"---\nname: x\ndescription: \"x\n---\n", Cause::malformedQuote},
      {"---\nname:\n  x\n---\n", Cause::unsupportedMultiline},
      {"---\nname: x\ndescription: >\n\tx\n---\n", Cause::unsupportedMultiline},
      {"---\nname: x\ndescription: x\n  y: z\n---\n", Cause::unsupportedMultiline},
      {"---\nname: x\ndescription: \xc0\xaf\n---\n", Cause::invalidUtf8},
      {"---\nname: x\ndescription: a\tb\n---\n", Cause::controlByte},
      {"---\nname: x\ndescription: \"a\\n\\x1b[2J\"\n---\n", Cause::controlByte},
  };
  for (const auto& [text, cause] : cases) {
    const SkillFrontmatter front = parseFrontmatter(text);
    ASSERT_TRUE(front.problem) << text.substr(0, 60);
    EXPECT_EQ(causeName(*front.problem), causeName(cause)) << text.substr(0, 60);
  }
  // No front matter at all: the folder names the skill.
  for (const char* text : {"", "# Title", " ---\nname: x\n---\n", "\xef\xbb\xbf---\n---\n"}) {
    const SkillFrontmatter front = parseFrontmatter(text);
    EXPECT_FALSE(front.present || front.problem);
    EXPECT_EQ(front.body, text);
    EXPECT_EQ(declaredName(front, "pdf-tools").name, "pdf-tools");
    EXPECT_EQ(declaredName(front, "a\tb").problem, Cause::controlByte);
  }
}

}  // namespace
}  // namespace tarv::skills
