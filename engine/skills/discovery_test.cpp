/*
 * Runs the search, the lookup by name and the loading of texts on real files in a temporary folder
 * that stands in for the user's home. The fixture points HOME at that folder and puts the old
 * value back afterwards. Each test lays out skills and links in it, then compares the places
 * found, relative to the home. Later steps of a test build on the files, limits and request that
 * earlier ones have left.
 */
#include "engine/skills/discovery.h"

#include <gmock/gmock.h>

#include "engine/base/files/io.h"
#include "engine/base/files/paths.h"
#include "engine/base/files/test_folder.h"
#include "engine/skills/content.h"
#include "engine/skills/lookup.h"

namespace tarv::skills {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// Members are set up in the order of their declaration, before the body of the constructor. So
// `before_` still sees the old HOME, and `home_` can use `folder_`.
class Discovery : public testing::Test {
 protected:
  // The real path, because `discover` resolves the home as well; otherwise the relative places
  // would not fit.
  Discovery() : home_(fs::realPath(folder_.path()).value()) { setenv("HOME", home_.c_str(), 1); }
  ~Discovery() override { setenv("HOME", before_.c_str(), 1); }

  // With an empty text there is no front matter, and the skill takes the name of its folder.
  void add(const std::string& place, const std::string& text = "") const {
    ASSERT_TRUE(fs::makePathRecursive(folder_.path(place)));
    folder_.write(place + "/SKILL.md", text);
  }
  // A relative target counts from the folder of the link, as usual for symbolic links.
  void link(std::string_view target, std::string_view name) const {
    ASSERT_TRUE(runtime::io().makeLink(target, folder_.folder(), name));
  }
  SkillCatalog found(std::string_view workspace, std::span<const std::string> linkFolders = {}) const {
    return discover({folder_.path(workspace), linkFolders});
  }
  // The places of the skills below the home, in order.
  std::vector<std::string> places(const SkillCatalog& catalog) const {
    std::vector<std::string> out;
    for (const SkillEntry& skill : catalog.entries) out.push_back(paths::relative(home_, skill.path));
    return out;
  }

  const TestFolder folder_;
  const std::string home_;
  const std::string before_ = getenv("HOME") ? getenv("HOME") : "";
};

TEST_F(Discovery, LooksInTheProjectAboveItAndInTheHome) {
  add("work/app/skills/b");
  add("work/app/.tarv/skills/z");
  add("work/app/skills/a", "---\nname: the a\n---\n");
  add("work/.codex/skills/c");
  add(".tarv/skills/own");
  add(".claude/skills/d");
  // "no" has no SKILL.md of its own, and the search doesn't go deeper than one level.
  add("work/app/skills/no/deeper");
  // The nearest folder comes first, and in it .tarv/skills before skills; the home is last.
  EXPECT_THAT(places(found("work/app")),
              ElementsAre("work/app/.tarv/skills/z", "work/app/skills/a", "work/app/skills/b",
                          "work/.codex/skills/c", ".tarv/skills/own", ".claude/skills/d"));
  EXPECT_EQ(found("work/app").entries[1].name, "the a");
  // In the home itself there is no project.
  EXPECT_THAT(places(discover({home_, {}})), ElementsAre(".tarv/skills/own", ".claude/skills/d"));
}

TEST_F(Discovery, SeesWhatHasChangedSinceTheLastLook) {
  for (const char* name : {"a", "b", "c"}) add(std::string("work/skills/") + name);
  const SkillCatalog before = found("work");
  // The changed "a" has to be read again, while "c" can be taken from `before`.
  add("work/skills/a", "---\nname: new\n---\n");
  ASSERT_TRUE(fs::deleteTree(folder_.folder(), "work/skills/b"));
  add("work/skills/d");
  const SkillCatalog now = discover({folder_.path("work"), {}}, before);
  EXPECT_THAT(places(now), ElementsAre("work/skills/a", "work/skills/c", "work/skills/d"));
  EXPECT_EQ(now.entries[0].name, "new");
  EXPECT_EQ(now.entries[1].name, "c");
}

TEST_F(Discovery, FollowsLinksOnlyWhereTheyMayLead) {
  const TestFolder outside;
  const std::string target = fs::realPath(outside.path()).value();
  outside.write("SKILL.md", "");
  add("work/skills/a");
  link("a", "work/skills/again");  // listed once
  link(target, "work/skills/out");
  ASSERT_TRUE(fs::makePathRecursive(folder_.path("work/skills/linked")));
  // The folder is real but its SKILL.md is a link, which makes the skill unreadable.
  link("../a/SKILL.md", "work/skills/linked/SKILL.md");
  add(".tarv/skills/own");
  link("own", ".tarv/skills/alias");  // no links at all there
  // A plain file where a folder should be: .claude/skills then fails with something other than
  // "not found", and the root is reported.
  folder_.write("work/.claude", "");

  const SkillCatalog catalog = found("work");
  EXPECT_THAT(places(catalog), ElementsAre("work/skills/a", ".tarv/skills/own"));
  // In the order of the search: "linked" and "out" in work/skills, then the root below
  // work/.claude.
  ASSERT_EQ(catalog.diagnostics.size(), 3u);
  EXPECT_THAT(catalog.diagnostics[0].path, EndsWith("work/skills/linked"));
  EXPECT_EQ(catalog.diagnostics[1].cause, SkillDiagnostic::Cause::linkedCandidateUnavailable);
  EXPECT_TRUE(catalog.diagnostics[2].root);

  const std::vector<std::string> allowed = {target};
  // The third is "out", now that its target is allowed; "again" is still the same file as "a".
  EXPECT_EQ(found("work", allowed).entries.size(), 3u);
  // A relative path, blanks around the target and an empty last part don't keep the target from
  // being allowed.
  setenv("TARV_SKILL_SYMLINK_AUTHORITIES", ("relative: " + target + "\t:").c_str(), 1);
  EXPECT_EQ(found("work").entries.size(), 3u);
  unsetenv("TARV_SKILL_SYMLINK_AUTHORITIES");
}

TEST_F(Discovery, NamesSkillsThatShareANameByTheirPlaces) {
  add("work/skills/my x", "---\nname: x\ndescription: one\n---\n");
  add("work/.tarv/skills/x", "---\nname: x\ndescription: two\n---\n");
  // Same name and description as the one before, so `forModel` keeps just the first.
  add("work/.codex/skills/x", "---\nname: x\ndescription: two\n---\n");  // a copy
  add("work/skills/\xff", "---\nname: y\n---\n");  // no text can name this folder
  SkillCatalog catalog = forModel(found("work"));
  // The search itself has nothing against "y", whose declared name is valid; the diagnostic is
  // about its folder.
  EXPECT_EQ(catalog.diagnostics.size(), 1u);
  ASSERT_THAT(places(catalog), ElementsAre("work/.tarv/skills/x", "work/skills/my x"));
  const std::string name = openAsNames(catalog.entries)[1];
  EXPECT_THAT(name, AllOf(StartsWith("skill:"), EndsWith(":1/my%20x")));
  EXPECT_EQ(findSkills(catalog.entries, "x").size(), 2u);
  // The name holds after other skills have come and gone.
  add("work/.tarv/skills/a");
  // Takes away the first "x". The copy in .codex then comes back into the list, so the name "x" is
  // still shared and the long name still has to tell them apart.
  ASSERT_TRUE(fs::deleteTree(folder_.folder(), "work/.tarv"));
  catalog = forModel(found("work"));
  ASSERT_EQ(findSkills(catalog.entries, name).size(), 1u);
  EXPECT_EQ(findSkills(catalog.entries, name)[0]->description, "one");
  EXPECT_EQ(findSkills(catalog.entries, folder_.path("work/skills/my x")).size(), 1u);
}

TEST_F(Discovery, TextsComeWholeOrInPieces) {
  std::string lines;
  for (int i = 0; i < 5000; ++i) lines += std::to_string(i) + "\n";
  add("work/skills/a", lines);
  folder_.write("work/skills/a/picture", "\xff\xfe");
  // The target doesn't exist and needn't: the link is refused before it would be followed.
  link("../../secret", "work/skills/a/out");
  const SkillCatalog catalog = found("work");
  ContextLimitTable limits = contextLimits::defaults();
  ContentRequest request{.skill = catalog.entries.at(0), .linkFolders = {}, .limits = limits};
  // Neither an offset nor a size for the answer is given, and no limit is set, so the text comes
  // whole.
  EXPECT_THAT(loadContent(request)->text, HasSubstr("complete=\"true\">\n" + lines + "\n</skill_content>"));

  // Read on until nothing is left.
  request.resultBytes = 9000;
  request.offset = 0;
  std::string read;
  while (*request.offset < lines.size()) {
    const SkillContent piece = loadContent(request).value();
    ASSERT_FALSE(piece.refused) << piece.text;
    ASSERT_LE(piece.text.size(), 9000u);
    // The first ">\n" ends the opening tag, and the first next_offset stands in that tag. 2 and 13
    // are the lengths of the searched texts.
    const std::size_t from = piece.text.find(">\n") + 2, next = piece.text.find("next_offset=\"") + 13;
    const std::size_t to = std::stoul(piece.text.substr(next));
    // The difference of the offsets is the length of the piece, which leaves out the notes behind
    // the text.
    read += piece.text.substr(from, to - *request.offset);
    request.offset = to;
  }
  EXPECT_EQ(read, lines);

  limits[static_cast<std::size_t>(ContextLimitKind::skillFile)] = {.value = 100,
                                                                   .source = ContextLimitSource::commandLine};
  request.offset = {};
  request.resultBytes = {};
  // The size of the whole file, not of the 100 bytes allowed: 10 lines of 2 bytes, 90 of 3, 900 of
  // 4 and 4000 of 5 make 23890.
  EXPECT_THAT(loadContent(request)->text, HasSubstr("action=\"blocked_remainder\" observed_bytes=\"23890\""));
  // With an offset the reader gets the allowed beginning, and the user a note about the rest.
  request.offset = 0;
  EXPECT_THAT(loadContent(request)->userNote,
              HasSubstr("over 100 bytes, the skill_file_bytes limit set on the"));

  const std::pair<std::string_view, Error> refused[] = {{"../a/SKILL.md", Error::InvalidSkillResourcePath},
                                                        {"/etc/passwd", Error::InvalidSkillResourcePath},
                                                        {"out", Error::SymLinkLoop},
                                                        {"picture", Error::BinarySkillResource},
                                                        {"none", Error::FileNotFound},
                                                        {".", Error::InvalidSkillResourcePath}};
  for (const auto& [resource, error] : refused) {
    request.resource = resource;
    EXPECT_EQ(loadContent(request).error(), error) << resource;
  }
  // The slash doesn't matter: this is the skill's own file. Its new name no longer fits the
  // catalog entry, which still says "a".
  request.resource = "SKILL.md/";
  add("work/skills/a", "---\nname: other\n---\n");
  EXPECT_EQ(loadContent(request).error(), Error::StaleSkillLocation);
}

}  // namespace
}  // namespace tarv::skills
