// tarv theme: the themes there are, what is wrong with one, and which one shows.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "engine/base/files/io.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class Theme : public testing::Test {
 protected:
  // The output of a successful run; else "status: all of it".
  std::string theme(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "theme");
    const Ended ended = tarv.run(std::move(arguments));
    return ended.status == 0 ? ended.output + ended.errors
                             : fmt::format("{}: {}{}", ended.status, ended.output, ended.errors);
  }

  void write(const std::string& name, std::string_view text) {
    const std::string path = tarv.home.path(".tarv/" + name);
    ASSERT_TRUE(fs::makePathRecursive(*paths::parent(path)));
    tarv.home.write(".tarv/" + name, text);
  }

  Tarv tarv;
};

TEST_F(Theme, OfTheUserGoesBeforeTarvsOwn) {
  EXPECT_THAT(theme({}), StartsWith("  geist      grays and teal"));
  write("themes/geist.json", R"({"type": "light"})");
  write("themes/Ocean-dark.json", "{}");
  write("themes/Ocean-light.json", R"({"type": "light", "extra": 1})");
  write("themes/Light.json", "{}");
  EXPECT_EQ(theme({"set", "Ocean-light"}),
            "theme set to Ocean-light in ~/.tarv/settings.json.\n"
            "tarv theme: Ocean-light loads, but tarv ignores 1 of its keys · tarv theme check Ocean-light "
            "names them\n");
  EXPECT_THAT(theme({"list"}), StartsWith("  geist        your file, light\n  Ocean-dark   your file, dark\n"
                                          "* Ocean-light  your file, light\n  breadbin     light blue"));
  EXPECT_THAT(theme({}), HasSubstr("\n  Light        your file has a name tarv keeps for its own values\n"));
  tarv.environment["COLORFGBG"] = "15;0";
  EXPECT_EQ(
      theme({"show"}),
      "theme     Ocean-light, from settings.json\nshows     Ocean-dark, ~/.tarv/themes/Ocean-dark.json\n"
      "mode      dark\nterminal  dark, from COLORFGBG\n");
}

TEST_F(Theme, ThatDoesNotLoadIsExplainedAndNotChosen) {
  write("themes/bad.json", R"({"type": "blue", "colors": {"tag": "red", "hnt": "#123"}})");
  EXPECT_EQ(theme({"check", "bad"}),
            "1: ~/.tarv/themes/bad.json\n  error    type \"blue\" must be \"dark\" or \"light\"\n"
            "  error    colors.tag \"red\" is not a color: use \"#RGB\", \"#RRGGBB\", or {\"fg\", \"bg\", "
            "\"bold\", "
            "\"italic\"}\n"
            "  warning  colors.hnt is not a key tarv reads, so tarv ignores it; did you mean hint?\n"
            "bad does not load: 2 errors, 1 warning\n");
  EXPECT_EQ(
      theme({"set", "bad"}),
      "1: tarv theme: invalid value for theme: bad (~/.tarv/themes/bad.json is not a theme tarv can read "
      "(type "
      "\"blue\" must be \"dark\" or \"light\"); tarv theme check bad says where, or use another theme)\n");
  EXPECT_EQ(theme({"set", "none"}),
            "1: tarv theme: invalid value for theme: none (use off, tarv, light, dark, geist, breadbin, "
            "dotmatrix, or "
            "beige)\n");
  tarv.environment["TARV_THEME"] = "bad";
  EXPECT_THAT(theme({"show"}), HasSubstr("TARV_THEME names bad, but ~/.tarv/themes/bad.json is not a theme"));
  EXPECT_THAT(theme({"show", "--json"}),
              HasSubstr(R"("origin":"env","variable":"TARV_THEME","shown":"tarv-dark")"));
}

TEST_F(Theme, OfTwoModsIsNeitherOfThem) {
  write("settings.json", R"({"experimental": {"mods": true}})");
  for (const std::string mod : {"one", "two"}) {
    const std::string copy = ".store/" + mod + "-aaaaaaaaaaaaaaaa";
    write("mods/" + copy + "/mod.json", R"({"name": ")" + mod + R"(", "version": "1"})");
    write("mods/" + copy + "/themes/" + mod + ".json", "{}");
    write("mods/" + copy + "/themes/sea.json", "{}");
    ASSERT_TRUE(runtime::io().makeLink(copy, fs::here, tarv.home.path(".tarv/mods/" + mod)));
  }
  EXPECT_THAT(theme({}), HasSubstr("\n  one        mod one, dark\n"));
  EXPECT_THAT(theme({"check", "sea"}), StartsWith("1: more than one enabled mod has sea, so neither loads"));
}

}  // namespace
}  // namespace tarv::test::e2e
