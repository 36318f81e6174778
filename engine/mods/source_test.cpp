#include "engine/mods/source.h"

#include <gtest/gtest.h>

#include "engine/base/text/text.h"

namespace tarv::mods {
namespace {

TEST(ModSources, AreFoldersOrRepositories) {
  struct Case {
    std::string text, source, ref;
    bool isGit;
  };
  const Case cases[] = {
      {"./my mod", "./my mod", "", false},
      {"https://host/me/mod@main", "https://host/me/mod", "main", true},
      {"https://me:token@host/mod", "https://me:token@host/mod", "", true},
      {"https://me@host", "https://me@host", "", true},
      {"git@host:me/mod@v1.0", "git@host:me/mod", "v1.0", true},
      {"git@host:mod@v1", "git@host:mod", "v1", true},
      {"git@host", "git@host", "", false},
      {"file:///srv/@old/mod", "file:///srv/@old/mod", "", true},
      {"http://host/mod", "http://host/mod", "", false},
  };
  for (const Case& each : cases) {
    const auto source = parseSource(each.text);
    ASSERT_TRUE(source) << each.text;
    EXPECT_EQ(source->text, each.source);
    EXPECT_EQ(source->ref.value_or(""), each.ref);
    EXPECT_EQ(source->isGit, each.isGit) << each.text;
  }
  for (const char* text : {"https://host/mod@", "https://host/mod@-x", "https://host/mod@a..b",
                           "https://host/a b", "", "a\nb", "git@host:mod@a~b"})
    EXPECT_FALSE(parseSource(text)) << text;
  EXPECT_TRUE(parseSource(std::string(1024, 'a')));
  EXPECT_FALSE(parseSource(std::string(1025, 'a')));
}

TEST(ModSources, AreKept) {
  const std::string commit(40, 'a');
  const SourceRecord branch{.source = "https://me:token@host/mod", .ref = "main", .commit = commit};
  EXPECT_EQ(writeSourceRecord(branch), R"({"source":"https://me:token@host/mod","ref":"main","commit":")" +
                                           commit + R"(","pinned":false})");
  EXPECT_EQ(branch.shownSource(), "https://host/mod");
  EXPECT_TRUE((SourceRecord{.source = "x", .ref = commit}.pinned()));
  const auto read = parseSourceRecord(writeSourceRecord(branch));
  ASSERT_TRUE(read);
  EXPECT_EQ(read->ref, "main");
  // Earlier records call a branch pinned.
  EXPECT_FALSE(parseSourceRecord(R"({"source":"x","ref":"main","commit":null,"pinned":true})")->pinned());
  for (const char* bad : {"[]", R"({"source":"x","ref":null,"commit":null})",
                          R"({"source":"x","ref":null,"commit":null,"pinned":false,"more":1})",
                          R"({"source":"","ref":null,"commit":null,"pinned":false})",
                          R"({"source":"x","ref":"-x","commit":null,"pinned":false})",
                          R"({"source":"x","ref":null,"commit":"abc","pinned":false})"})
    EXPECT_EQ(parseSourceRecord(bad).error(), Error::BadRecord) << bad;
}

}  // namespace
}  // namespace tarv::mods
