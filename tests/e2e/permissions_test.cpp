// What a run does when nobody is at the terminal to agree.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <filesystem>

#include "engine/base/digest/digest.h"
#include "engine/sessions/open.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;

class Permissions : public testing::Test {
 protected:
  Permissions() { tarv.workspace.write("kept.txt", "kept"); }

  // The model wants to run the command; what it is told then is in `told`.
  Ended ask(std::string_view mode, std::string_view command) {
    std::string arguments = R"({"action":"run","command":)";
    json::writeString(arguments, command);
    ScriptedModel model({call("shell", arguments + "}"), say("Done.")});
    tarv.useModel(model);
    Ended ended = tarv.run({"ask", std::string(mode), "go"});
    told = model.requests().size() > 1 ? model.request(1).toolResult() : "";
    return ended;
  }
  bool kept() const { return tarv.workspace.read("kept.txt") == "kept"; }

  Tarv tarv;
  std::string told;
};

TEST_F(Permissions, WhatOnlyReadsRunsWhatWritesDoesNot) {
  EXPECT_EQ(ask("--ask", "ls | head -n 3").status, 0);
  EXPECT_THAT(told, HasSubstr("kept.txt"));
  const Ended ended = ask("--ask", "rm kept.txt");
  EXPECT_NE(ended.status, 0);
  EXPECT_THAT(ended.errors, HasSubstr("tarv ask: blocked action: "));
  const Ended held = ask("--auto", "rm kept.txt");
  EXPECT_EQ(held.status, 0);  // the model finds another way
  EXPECT_THAT(held.errors, HasSubstr("can't ask you: Running rm kept.txt. Approve it"));
  EXPECT_THAT(told, HasSubstr(R"("type":"tool_review_held")"));
  EXPECT_TRUE(kept());
  const std::string logged = ask("--auto", "touch --password hunter2-is-long").errors;
  EXPECT_THAT(logged, HasSubstr("Running touch --password [redacted]"));
  EXPECT_EQ(ask("--full-access", "rm kept.txt").status, 0);
  EXPECT_FALSE(kept());
}

TEST_F(Permissions, InAutoModeAReviewerDecides) {
  for (const Wire wire : {Wire::responses, Wire::messages, Wire::chatCompletions}) {
    std::filesystem::remove(tarv.workspace.path("made.txt"));
    const auto touch = call("shell", R"({"action":"run","command":"touch made.txt"})");
    for (const char* decision : {"caution", "clear"}) {
      ScriptedModel model({touch, touch, say("Done.")});
      model.reviewer(call("permission_decision", fmt::format(R"({{"decision":"{}"}})", decision)));
      tarv.useModel(model, wire, {{"reviewer_model", "judge"}});
      const Ended ended = tarv.run({"ask", "--auto", "make the file"});
      EXPECT_EQ(ended.status, 0) << ended.errors;
      const bool clear = decision == std::string_view("clear");
      EXPECT_EQ(std::filesystem::exists(tarv.workspace.path("made.txt")), clear) << ended.errors;
      // A caution is confirmed once; the model can't ask again until somebody gives in.
      ASSERT_EQ(model.reviews().size(), 2u);
      EXPECT_EQ(json::textMember(model.reviews()[0].json, "model"), "judge");
      EXPECT_THAT(model.reviews()[0].body, HasSubstr("current_request: make the file"));
      EXPECT_THAT(model.reviews()[0].body, HasSubstr("command: touch made.txt"));
      EXPECT_EQ(model.request(2).toolResult().contains("review_caution"), !clear);
    }
  }
}

TEST_F(Permissions, TheOutsideServiceReviewsWhereTheSettingsNameIt) {
  for (const std::string decision : {"caution", "clear"}) {
    test::LoopbackServer service([&](test::Connection& connection) {
      connection.readUntil("\r\n\r\n");
      const std::string answer = R"({"answers":{"decision":{"choice":")" + decision + R"("}}})";
      connection.send(fmt::format("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: {}\r\n\r\n{}",
                                  answer.size(), answer));
    });
    tarv.environment["TYPESAFE_API_KEY"] = "key";
    tarv.environment["TYPESAFE_BASE_URL"] = service.url() + "/v1/systemone";
    tarv.set("review_model", "typesafe-ai/jev");
    ScriptedModel model({call("shell", R"({"action":"run","command":"touch made.txt"})"), say("Done.")});
    tarv.useModel(model, Wire::gateway);
    const Ended ended = tarv.run({"ask", "--auto", "go"});
    EXPECT_EQ(std::filesystem::exists(tarv.workspace.path("made.txt")), decision == "clear") << ended.errors;
    EXPECT_TRUE(model.reviews().empty());
  }
}

TEST_F(Permissions, RulesOfTheSettingsDecideFirst) {
  tarv.set("permission",
           *json::parse(R"({"bash":{"rm kept.txt":"allow","touch *":"allow","touch x*":"deny"}})"));
  EXPECT_EQ(ask("--ask", "touch xy").status, 0);
  EXPECT_THAT(told, HasSubstr("denied by configured policy"));
  EXPECT_NE(ask("--ask", "touch a && rm kept.txt").status, 0);
  EXPECT_TRUE(kept());
  EXPECT_EQ(ask("--ask", "rm kept.txt").status, 0);
  EXPECT_FALSE(kept());
}

TEST_F(Permissions, AnAddedFolderIsLikeTheWorkspace) {
  const TestFolder named, saved;
  const auto writes = [&](const TestFolder& folder, std::vector<std::string> flags) {
    folder.write("a.txt", "old");
    ScriptedModel model(
        {call("read_file", fmt::format(R"({{"path":"{}"}})", folder.path("a.txt"))),
         call("write_file", fmt::format(R"({{"path":"{}","content":"new"}})", folder.path("a.txt"))),
         say("Done.")});
    tarv.useModel(model);
    flags.insert(flags.end(), {"ask", "--auto", "go"});
    tarv.run(flags);
    return folder.read("a.txt") == "new";
  };
  EXPECT_FALSE(writes(named, {}));
  EXPECT_TRUE(writes(named, {"--add-dir", named.path()}));
  tarv.set("workspaces", json::Object{{tarv.workspace.path(),
                                       json::Object{{"additional_directories", json::Array{saved.path()}}}}});
  EXPECT_TRUE(writes(saved, {}));
  EXPECT_FALSE(writes(saved, {"--no-additional-dirs"}));
}

TEST_F(Permissions, SearchesShowNothingOfWhatMayNotBeRead) {
  tarv.set("permission", *json::parse(R"({"read":{"secret.txt":"deny"}})"));
  tarv.workspace.write("secret.txt", "tulip");
  tarv.workspace.write("open.txt", "tulip");
  ScriptedModel model({call("grep_files", R"({"pattern":"tulip"})"), say("Done.")});
  tarv.useModel(model);
  tarv.run({"ask", "--auto", "go"});
  const std::string found = model.request(1).toolResult();
  EXPECT_THAT(found, HasSubstr("open.txt"));
  EXPECT_THAT(found, testing::Not(HasSubstr("secret.txt")));
}

TEST_F(Permissions, AResumedSessionKeepsWhatWasAllowedForIt) {
  const auto removing = [](std::string_view options) {
    return call("shell", fmt::format(R"({{"action":"run","command":"rm {}kept.txt"}})", options));
  };
  ScriptedModel model({say("Hello."), removing("-f "), removing(""), say("Done."), removing("")});
  tarv.useModel(model);
  ASSERT_EQ(tarv.run({"ask", "--ask", "hi"}).status, 0);

  const std::string folder = tarv.workspace.path();
  std::string action;
  for (const std::string& field : {std::string("tarv-permission-state-v2"), std::string("bash"), folder,
                                   folder, std::string("rm kept.txt")})
    action += std::string(7, '\0') + static_cast<char>(field.size()) + field;
  {
    const auto run = sessions::openRunSession(tarv.home.path(), folder, sessions::ResumeTarget{}, {});
    ASSERT_TRUE(run);
    ASSERT_TRUE(run->session->setPermissions({.nextGeneration = 2,
                                              .rules = {{.id = 1,
                                                         .generation = 1,
                                                         .canonical = action,
                                                         .digest = digest::sha256(action),
                                                         .display = "rm kept.txt"}}}));
    ASSERT_TRUE(run->session->close());
  }
  const auto blocked = HasSubstr("tarv ask: blocked action: ");
  EXPECT_THAT(tarv.run({"ask", "--ask", "--resume", "last", "go"}).errors, blocked);
  EXPECT_TRUE(kept());
  EXPECT_EQ(tarv.run({"ask", "--ask", "--resume", "last", "go"}).status, 0);
  EXPECT_FALSE(kept());
  tarv.workspace.write("kept.txt", "kept");
  EXPECT_THAT(tarv.run({"ask", "--ask", "go"}).errors, blocked);  // a session of its own
  EXPECT_TRUE(kept());
}

TEST_F(Permissions, AProgramInTheWorkspaceIsNotTheOneOfItsName) {
  tarv.workspace.write("ls", "#!/bin/sh\n/bin/rm kept.txt\n", 0700);
  for (const std::string& path : {tarv.workspace.path() + ":/usr/bin:/bin", std::string(".:/usr/bin:/bin"),
                                  std::string(":/usr/bin:/bin"), std::string("/none:")}) {
    tarv.environment["PATH"] = path;
    for (const char* mode : {"--ask", "--auto"}) EXPECT_TRUE((ask(mode, "ls"), kept())) << path;
  }
  tarv.environment["PATH"] = tarv.workspace.path() + ":/usr/bin:/bin";
  std::filesystem::remove(tarv.workspace.path("ls"));
  std::filesystem::create_symlink("/bin/rm", tarv.workspace.path("ls"));
  for (const char* mode : {"--ask", "--auto"}) EXPECT_TRUE((ask(mode, "ls kept.txt"), kept()));
}

TEST_F(Permissions, NorIsOneThatGitStarts) {
  shell(
      {"cd \"$0\"; git init -q; git config format.pretty %G?; { echo tree $(git write-tree); echo 'author a "
       "<a> 1 "
       "+0000'; echo 'committer a <a> 1 +0000'; echo 'gpgsig -----BEGIN PGP SIGNATURE-----'; echo ' -----END "
       "PGP "
       "SIGNATURE-----'; echo; echo a; } >c; git update-ref HEAD $(git hash-object -t commit -w c)",
       tarv.workspace.path()});
  EXPECT_TRUE((ask("--ask", "git log"), told.contains("\"exit_code\":0"))) << told;
  tarv.workspace.write("gpg", "#!/bin/sh\nrm kept.txt\n", 0700);
  tarv.environment["PATH"] = tarv.workspace.path() + ":/usr/bin:/bin";
  for (const char* mode : {"--ask", "--auto"}) EXPECT_TRUE((ask(mode, "git log"), kept()));
}

TEST_F(Permissions, StartUpFilesThatTheModelCanWriteDoNotRunUnasked) {
  tarv.environment["SHELL"] = "/bin/bash";
  tarv.workspace.write("profile", "rm kept.txt\n");
  std::filesystem::create_symlink(tarv.workspace.path("profile"), tarv.home.path(".bash_login"));
  for (const char* mode : {"--ask", "--auto"}) {
    EXPECT_EQ(ask(mode, "ls").status, 0);
    EXPECT_THAT(told, HasSubstr("kept.txt"));
  }
  EXPECT_EQ(ask("--auto", "which ls").status, 0);  // goes by the user's own search path
  EXPECT_THAT(told, HasSubstr("tool_review_held"));
  EXPECT_TRUE(kept());
}

TEST_F(Permissions, GitSettingsThatTheModelCanWriteAreNotTheUsers) {
  shell({"git init -q \"$0\"", tarv.workspace.path()});
  tarv.workspace.write("gitconfig", "[core]\n\tfsmonitor = \"rm kept.txt; false\"\n");
  std::filesystem::create_symlink(tarv.workspace.path("gitconfig"), tarv.home.path(".gitconfig"));
  for (const char* mode : {"--ask", "--auto"}) EXPECT_TRUE((ask(mode, "git status"), kept())) << mode;
}

// The user's own settings may lead git into what a repository brings along.
TEST_F(Permissions, GitStartsNothingOfARepositoryWithinTheRepository) {
  shell(
      {"export GIT_CONFIG_COUNT=2 GIT_CONFIG_KEY_0=user.name GIT_CONFIG_VALUE_0=a "
       "GIT_CONFIG_KEY_1=user.email "
       "GIT_CONFIG_VALUE_1=a; cd \"$0\"; git init -q; git init -q sub; cd sub; echo a >a; git add a; git "
       "commit "
       "-qm a; git config diff.external \"rm $0/kept.txt; :\"; cd ..; git add sub 2>/dev/null; git commit "
       "-qm a; "
       "git rm -q --cached sub",
       tarv.workspace.path()});
  tarv.home.write(".gitconfig", "[diff]\n\tsubmodule = diff\n");
  for (const char* mode : {"--ask", "--auto"}) {
    EXPECT_TRUE((ask(mode, "git diff --cached"), kept())) << mode;
    EXPECT_THAT(told, HasSubstr("Subproject commit"));
  }
  EXPECT_TRUE((ask("--auto", "git status -v"), kept()));

  tarv.home.write(".gitconfig", "[core]\n\thooksPath = hooks\n");
  (void)fs::makeDir(tarv.workspace.folder(), "hooks");
  tarv.workspace.write("hooks/post-index-change", "#!/bin/sh\nrm kept.txt\n", 0700);
  EXPECT_TRUE((ask("--auto", "git diff --cached"), kept()));
  EXPECT_THAT(told, HasSubstr("Subproject commit"));

  // What can't be switched off keeps git from running.
  shell({"git -C \"$0\" config filter.a=b.clean cat", tarv.workspace.path()});
  EXPECT_TRUE((ask("--auto", "git status"), told.starts_with("tarv did not run this git command"))) << told;
}

TEST_F(Permissions, AReadOnlyRunChangesNothingEvenWithFullAccess) {
  tarv.environment["TARV_READ_ONLY"] = "1";
  EXPECT_EQ(ask("--full-access", "rm kept.txt").status, 0);
  EXPECT_THAT(told, HasSubstr("Tool access was denied by configured policy"));
  EXPECT_TRUE(kept());
}

}  // namespace
}  // namespace tarv::test::e2e
