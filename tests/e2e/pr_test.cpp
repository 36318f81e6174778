// tarv pr and tarv issue, with a stand-in for GitHub's program.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;

constexpr std::string_view answer = "```markdown\n# Mend the login\n\n## Summary\nIt works.\n```";

class Pr : public testing::Test {
 protected:
  Pr() {
    model.otherwise(say(std::string(answer)));
    tarv.useModel(model);
    tarv.environment["PATH"] = tarv.home.path("bin") + ":/usr/bin:/bin";
    EXPECT_TRUE(fs::makeDir(tarv.home.folder(), "bin"));
  }

  void git(const std::string& commands) {
    shell(
        {"cd \"$0\" && export HOME=/nonexistent GIT_AUTHOR_NAME=a GIT_AUTHOR_EMAIL=a GIT_COMMITTER_NAME=a "
         "GIT_COMMITTER_EMAIL=a && " +
             commands,
         tarv.workspace.path()});
  }
  // Writes down how it is called, and answers with `create` when something is to be published.
  void installGh(std::string_view create, int signedIn = 0) {
    tarv.home.write(
        "bin/gh",
        fmt::format("#!/bin/sh\n[ \"$1\" = auth ] && exit {}\nprintf '<%s>' \"$@\" >\"$HOME/called\"\n{}\n",
                    signedIn, create),
        0755);
  }

  ScriptedModel model{{}};
  Tarv tarv;
};

TEST_F(Pr, PrintsTheDraftOrPublishesIt) {
  git("git init -q -b fix . && echo a >a && git add a && git commit -qm first && git remote add origin . && "
      "git fetch -q origin && echo b >>a");
  const Ended drafted = tarv.run({"pr", "about", "the -x", "login"});
  EXPECT_EQ(drafted.output, std::string(answer) + "\n");
  tarv.environment["TERM"] = "xterm";
  EXPECT_THAT(tarv.runAtTerminal("pr", "", ""), HasSubstr("# Mend the login\r\n\r\n## Summary"))
      << "to be copied";
  EXPECT_THAT(model.requests().front().body,
              AllOf(HasSubstr("Additional context: about the -x login."), HasSubstr("Branch: fix"),
                    HasSubstr("first"), HasSubstr("1 file changed")));

  installGh("echo https://github.example/1");
  const Ended published = tarv.run({"pr", "--create"});
  EXPECT_EQ(published.output, "https://github.example/1\n") << published.errors;
  EXPECT_EQ(tarv.home.read("called"), "<pr><create><--title><Mend the login><--body><## Summary\nIt works.>");

  installGh("echo no rights >&2; exit 1");
  const Ended refused = tarv.run({"issue", "--create"});
  EXPECT_EQ(refused.status, 1);
  EXPECT_EQ(refused.output, std::string(answer) + "\n");  // the draft isn't lost
  EXPECT_EQ(refused.errors, "tarv issue: no rights\n");
}

TEST_F(Pr, ChecksBeforeAnythingIsPaidFor) {
  const auto errors = [&](std::vector<std::string> arguments) {
    const Ended ended = tarv.run(std::move(arguments));
    EXPECT_EQ(ended.output, "");
    return fmt::format("{}: {}", ended.status, ended.errors);
  };
  EXPECT_EQ(errors({"pr"}), "1: tarv pr: requires running inside a git repository\n");
  git("git init -q -b fix . && git commit -q --allow-empty -m first");
  EXPECT_THAT(errors({"pr", "--create"}), HasSubstr("1: tarv pr: gh CLI not found in PATH; install it"));
  installGh("", 1);
  EXPECT_EQ(errors({"issue", "--create"}),
            "1: tarv issue: gh is not signed in to GitHub; run gh auth login\n");
  installGh("");
  git("git remote add origin . && git fetch -q origin && git branch -q -u origin/fix && "
      "git commit -q --allow-empty -m second");
  EXPECT_EQ(errors({"pr", "--create"}),
            "1: tarv pr: the last commit of fix is not on GitHub yet; run git push -u origin fix\n");
  EXPECT_THAT(errors({"pr", "-x"}), HasSubstr("2: tarv pr: unknown flag -x\nusage: tarv pr ["));
  EXPECT_THAT(errors({"pr", "--permission-mode", "never"}),
              HasSubstr("2: tarv pr: --permission-mode accepts ask, auto, or full-access\nusage: "));
  EXPECT_TRUE(model.requests().empty());
}

}  // namespace
}  // namespace tarv::test::e2e
