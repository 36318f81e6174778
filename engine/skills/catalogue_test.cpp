/*
 * Checks the catalogue under ever tighter budgets, and how install sources and commands are read.
 * The first test builds the same ten skills four ways: with the usual budget, a small window, a
 * set limit that drops skills, and one too small for the opening text. The second runs tables of
 * inputs through readSource and installCommand.
 */
#include "engine/skills/catalogue.h"

#include <gmock/gmock.h>

#include "engine/skills/install_source.h"

namespace tarv::skills {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

TEST(Catalogue, KeepsWithinItsLimits) {
  std::vector<SkillEntry> skills;
  for (int i = 0; i < 10; ++i) {
    // Each description has 393 characters, so the default shortening applies. Its last blank, at
    // 92, lies before half of 197, so the cut falls among the b's and the dots follow a b.
    skills.push_back({.name = "s" + std::to_string(i),
                      .description = std::string(90, 'a') + " & " + std::string(300, 'b'),
                      .path = "/work/.tarv/skills/s " + std::to_string(i)});
  }
  ContextLimitTable limits = contextLimits::defaults();
  // A reference into limits, so the changes below reach build().
  ContextLimitSetting& catalog = limits[static_cast<std::size_t>(ContextLimitKind::skillCatalog)];
  const auto build = [&](std::optional<std::uint64_t> window = {}) {
    return buildCatalogPrompt(skills, limits, window, "/work");
  };

  const CatalogPrompt whole = build();
  EXPECT_THAT(whole.text,
              AllOf(HasSubstr("<available_skills>\nRoot 0: .tarv/skills\n- s0: aaa"), HasSubstr(" &amp; bbb"),
                    HasSubstr("b... (location: skill:"), HasSubstr(":0/s%209)\n</available_skills>\n")));
  EXPECT_EQ(whole.notes, "");

  // Descriptions shrink together; no reference is cut in two.
  const CatalogPrompt small = build(30000);
  // 30000 / 50 * 4 gives 2400 bytes. The lower bound shows that descriptions use up nearly all the
  // room.
  EXPECT_LE(small.text.size(), 2400u);
  EXPECT_GT(small.text.size(), 2380u);
  EXPECT_THAT(small.notes, HasSubstr("10 skill descriptions were shortened to fit 2400 bytes, the "
                                     "skill_catalog_bytes limit set by default\n"));

  catalog = {.value = 700, .source = ContextLimitSource::commandLine};
  const CatalogPrompt few = build();
  EXPECT_LE(few.text.size(), 700u);
  EXPECT_THAT(few.text, AllOf(HasSubstr("- s0: "), Not(HasSubstr("- s9: ")), HasSubstr("Omitted skills: ")));
  EXPECT_THAT(few.notes, HasSubstr(" skills were left out of the list for the model (s"));

  catalog.value = 100;
  // The opening alone is longer than 100 bytes, so there is no text, and the notes count all ten
  // skills as left out.
  EXPECT_EQ(build().text, "");
  EXPECT_THAT(build().notes, AllOf(HasSubstr("s7, +2 more) to fit 100 bytes"), EndsWith("command line\n")));
}

TEST(InstallSource, IsReadAsPeopleWriteIt) {
  struct Case {
    const char *text, *skill, *place;
    std::vector<std::string> skills;
  };
  // An @ names a skill after owner/repo, but belongs to the place in a local path or a git
  // address. A command other than add stays whole as the place.
  const Case cases[] = {
      {" owner/repo \n", "", "owner/repo", {}},
      {"owner/repo@pdf", "pdf", "owner/repo", {"pdf"}},
      {"./a@b/c@d", "", "./a@b/c@d", {}},
      {"git@host:o/r", "x", "git@host:o/r", {"x"}},
      {"https://skills.quorvel.example/o/r/pdf", "", "o/r", {"pdf"}},
      {"npx skills add o/r --skill 'my pdf' docx -y", "", "o/r", {"my pdf", "docx"}},
      {"bunx -y skills@latest add -g --skill=pdf o/r", "", "o/r", {"pdf"}},
      {"npx skills list", "", "npx skills list", {}},
  };
  for (const Case& one : cases) {
    const auto source = readSource(one.text, one.skill);
    // Has to stop here on failure, since the lines below dereference source.
    ASSERT_TRUE(source) << one.text << source.error();
    EXPECT_EQ(source->place, one.place);
    EXPECT_EQ(source->skills, one.skills) << one.text;
  }
  for (const char* text : {"", "npx skills add", "npx skills add o/r --evil"})
    EXPECT_FALSE(readSource(text)) << text;
  EXPECT_FALSE(readSource("owner/repo@pdf", "docx"));
  for (const char* ending : {"", " 2>&1", " 2>/dev/null | tail -n 20", " > /dev/null 2>&1 "})
    EXPECT_EQ(installCommand("npx skills add o/r -y" + std::string(ending)), "npx skills add o/r -y");
  // Unlike the endings above, these run something else, write to a real file or are no add
  // command.
  for (const char* text : {"npx skills add o/r && ls", "npx skills list", "o/r", "npx skills add $(ls)",
                           "npx skills add o/r | tail; ls", "npx skills add o/r > list"})
    EXPECT_EQ(installCommand(text), "") << text;
  EXPECT_EQ(cloneAddress("o/r"), "https://github.com/o/r.git");
  EXPECT_EQ(cloneAddress("~/x"), "");
}

}  // namespace
}  // namespace tarv::skills
