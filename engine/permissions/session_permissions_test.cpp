/*
 * Checks how a session's permissions settle shell commands, file changes, reads and searches, by
 * comparing both the outcome and the number of questions that were asked. A test fills in `setup`,
 * and the first call of permissions() copies it into the object under test. Later changes to
 * `setup` reach just the objects that are built from it afterwards, which is how tests play a new
 * run or a resumed session. In these outcomes `always` belongs to the call for which the user has
 * just granted the session, while a call that such a grant covers later comes out as `once`, as
 * does one that needed no question.
 */
#include "engine/permissions/session_permissions.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <filesystem>
#include <future>
#include <semaphore>

#include "engine/base/files/test_folder.h"
#include "engine/conversation/tool_texts.h"
#include "engine/permissions/file_scope.h"
#include "engine/permissions/shell_commands.h"
#include "engine/permissions/stored_decisions.h"
#include "engine/shell/rows.h"
#include "engine/tools/mutation.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

constexpr auto askMode = PermissionMode::ask, autoMode = PermissionMode::automatic,
               fullMode = PermissionMode::fullAccess;

// Holds the setup of one session and the object made from it. Member order matters: `setup` takes
// its workspace from `folder` and a span over `tools`, so both are declared before it, and
// `permissions_` comes last so that it is destroyed first.
class SessionPermissionsTest : public testing::Test {
 protected:
  // Builds the object on first use, so a test must finish `setup` before it calls this, run() or
  // edit(). There is no lock around the creation.
  SessionPermissions& permissions() {
    if (!permissions_) permissions_.emplace(setup);
    return *permissions_;
  }
  // The lambda keeps the answer by value but writes to the fixture's `asked`, so copies of `setup`
  // all record in the same list. Calling this after permissions() exists changes nothing for that
  // object.
  void answerWith(ApprovalAnswer answer) {
    setup.ask = [this, answer](const ApprovalRequest& request, const ToolCall&) -> Result<ApprovalDecision> {
      asked.push_back(request);
      return ApprovalDecision{.answer = answer,
                              .reason = answer == ApprovalAnswer::refused ? "use make" : ""};
    };
  }

  // `more` is raw JSON that starts with a comma and is put before the closing brace: "git status"
  // with `,"cwd":"trap"` gives `{"action":"run","command":"git status","cwd":"trap"}`. The command
  // itself goes through the JSON writer, since many of the tests' commands contain quotes,
  // backslashes or line breaks.
  static ToolCall shell(std::string_view command, std::string_view more = "") {
    std::string arguments = R"({"action":"run","command":)";
    json::writeString(arguments, command);
    return {.id = "1", .name = "shell", .arguments = arguments + std::string(more) + "}"};
  }
  // Reads the outcome straight from the result, so it suits calls that end in a decision. A test
  // that expects an error, such as Cancelled, calls decideCall() itself.
  PermissionOutcome run(std::string_view command, PermissionMode mode, std::string_view more = "") {
    return permissions().decideCall(shell(command, more), mode)->outcome;
  }
  // The path to be judged reaches prepare() in its second argument; the arguments of the call are
  // a fixed text. The same call must go to both functions, because a change prepared for other
  // arguments is refused.
  PermissionOutcome edit(const std::string& path, PermissionMode mode) {
    const ToolCall call{.id = "1", .name = "write_file", .arguments = R"({"path":"…"})"};
    auto prepared =
        fileMutation::prepare(call, {.path = path, .content = "new"}, folder.path(), nullptr, true);
    EXPECT_TRUE(prepared) << prepared.error().text;
    return permissions().decideMutation(call, **prepared, mode)->outcome;
  }

  TestFolder folder;
  const std::vector<ToolDef> tools{toolRows::readFile, toolRows::grepFiles, toolRows::globFiles,
                                   toolRows::writeFile, shell::toolRow()};
  PermissionSetup setup{.workspace = folder.path(), .tools = tools};
  std::vector<ApprovalRequest> asked;

 private:
  std::optional<SessionPermissions> permissions_;
};

using enum PermissionOutcome;

TEST_F(SessionPermissionsTest, WhereNobodyCanBeAskedAnUnsettledCommandIsRefused) {
  // `setup.ask` is empty here, so a command that neither a rule nor the mode settles ends as
  // permissionRequired instead of blocking.
  const auto decision = permissions().decideCall(shell("make"), askMode);
  EXPECT_EQ(decision->outcome, permissionRequired);
  EXPECT_EQ(
      permissions::writeDenialResult("shell", *decision),
      R"({"error":{"type":"tool_permission_denied","tool_name":"shell","message":"Shell command approval )"
      R"(is required before this tool can run","reason":"permission_required","denied":true,)"
      R"("suggestion":"The tool did not run. Noninteractive mode cannot show an approval prompt. Rerun )"
      R"(interactively to approve, or configure a narrow permission rule before retrying."}})");
  EXPECT_EQ(run("make", fullMode), once);
}

TEST_F(SessionPermissionsTest, ACommandThatTheClientRunsIsJudgedAsOneOfTheShell) {
  static const ToolText text{.name = "bg_task"};
  // `setup.tools` is a span and owns nothing, so the list needs a name and must live as long as
  // calls are decided with it.
  const std::vector<ToolDef> withClient{
      shell::toolRow(),
      {.text = &text, .kind = ToolKind::hostTool, .builtIn = false, .commandAction = "start"}};
  setup.tools = withClient;
  // The rules name bash, yet they are to hold for bg_task, whose row says through `commandAction`
  // that its "start" action runs a command.
  setup.rules = {{"bash", "make deploy*", RuleAction::deny}, {"bash", "make test", RuleAction::allow}};
  answerWith(ApprovalAnswer::session);
  const auto start = [&](std::string_view command, std::string_view folder, PermissionMode mode) {
    return permissions()
        .decideCall(
            {.id = "1",
             .name = "bg_task",
             .arguments = fmt::format(R"({{"action":"start","command":"{}","cwd":"{}"}})", command, folder)},
            mode)
        ->outcome;
  };
  // The deny rule has to match the second part of the line: "cd x" alone is not forbidden, "make
  // deploy" is.
  EXPECT_EQ(start("cd x && make deploy", "", askMode), policyDenied);
  EXPECT_EQ(start("make test", "", askMode), once);
  EXPECT_EQ(start("make", "", fullMode), once);
  EXPECT_TRUE(asked.empty());
  EXPECT_EQ(start("make", "web", askMode), always);
  ASSERT_EQ(asked.size(), 1U);
  EXPECT_EQ(asked[0].title, "bg_task make");
  EXPECT_EQ(asked[0].explanation, "Runs in the background, in " + folder.path("web"));
  EXPECT_EQ(start("make", "web", askMode), once) << "granted for this session";
  EXPECT_EQ(start("make", "", askMode), always) << "elsewhere it is another command";
  // "list" is not the action that runs a command, so nobody is asked and the count stays at the
  // two questions for "make", one in web and one in the workspace.
  EXPECT_EQ(permissions()
                .decideCall({.id = "1", .name = "bg_task", .arguments = R"({"action":"list"})"}, askMode)
                ->outcome,
            once);
  EXPECT_EQ(asked.size(), 2U);
}

TEST_F(SessionPermissionsTest, AGrantCoversThisCommandHereAndNothingElse) {
  answerWith(ApprovalAnswer::session);
  EXPECT_EQ(run("make test", askMode), always);
  EXPECT_EQ(run("make test", askMode), once);
  EXPECT_EQ(run("make test", autoMode), once);
  EXPECT_EQ(asked.size(), 1u);
  // Each of these four calls differs from the granted one in a single respect: a trailing space, a
  // further command, another folder, another profile. Each is asked anew, so 1 + 4 = 5 questions.
  run("make test ", askMode);
  run("make test && rm x", askMode);
  run("make test", askMode, R"(,"cwd":"/")");
  run("make test", askMode, R"(,"profile":"clean")");
  EXPECT_EQ(asked.size(), 5u);
  EXPECT_EQ(SessionPermissions(setup).grants().size(), 0u);  // the next session starts without them
}

TEST_F(SessionPermissionsTest, OnceIsOnceAndARefusalIsTheUsers) {
  answerWith(ApprovalAnswer::once);
  EXPECT_EQ(run("make", askMode), once);
  EXPECT_EQ(run("make", askMode), once);
  EXPECT_EQ(asked.size(), 2u);
  EXPECT_TRUE(permissions().grants().empty());

  answerWith(ApprovalAnswer::refused);
  // permissions() still holds the function that answers `once`, so the refusal needs an object
  // built from the changed setup.
  const auto decision = SessionPermissions(setup).decideCall(shell("cmake ."), askMode);
  EXPECT_EQ(decision->reason(), DenialReason::userDenied);
  EXPECT_THAT(permissions::writeDenialResult("shell", *decision),
              testing::HasSubstr(R"("message":"Permission denied by user: use make")"));
}

TEST_F(SessionPermissionsTest, AResumedSessionKnowsEachActionThatWasAllowedAndNoOther) {
  answerWith(ApprovalAnswer::session);
  // Writes the state back into the fixture's `setup`, so that every SessionPermissions(setup) from
  // here on starts as a resumed session with what was stored before it.
  setup.store = [this](const PermissionState& state) { setup.stored = state; };
  const auto fetch = [](std::string_view page) {
    return ToolCall{.id = "1", .name = "mcp_a_fetch", .arguments = fmt::format(R"({{"page":"{}"}})", page)};
  };
  run("make test", askMode);
  // Covered by the grant of the call above, so it adds no second stored rule.
  run("make test", askMode);
  EXPECT_EQ(permissions().decideCall(fetch("a"), askMode)->outcome, always);
  edit("a.txt", askMode);
  // Git takes a folder with HEAD, objects and refs for a bare repository, even without a .git
  // folder in it.
  for (const char* name : {"trap", "trap/objects", "trap/refs"}) (void)fs::makeDir(folder.folder(), name);
  folder.write("trap/HEAD", "ref: refs/heads/main\n");  // a repository of its own, for git
  const ToolCall git = shell("git status", R"(,"cwd":"trap")");
  EXPECT_EQ(SessionPermissions(setup).decideCall(git, autoMode)->outcome, always);
  // The three are "make test", the fetch of page a and "git status" in trap, each of which is
  // found again below. The approved edit of a.txt is not among them: its grant ends with the run.
  EXPECT_EQ(setup.stored.rules.size(), 3u);
  EXPECT_EQ(setup.stored.nextGeneration, 4u);

  // Takes away `ask` before it builds a resumed session, so a call can be allowed here by the
  // stored answers, the rules or the mode, but not by a fresh answer. `ask` stays empty
  // afterwards, which is why answerWith() is called again further down.
  const auto allows = [&](const ToolCall& call, PermissionMode mode = askMode) {
    setup.ask = nullptr;
    return SessionPermissions(setup).decideCall(call, mode)->allowed();
  };
  EXPECT_TRUE(allows(shell("make test")));
  EXPECT_TRUE(allows(shell("make test"), autoMode));
  EXPECT_FALSE(allows(shell("make")));
  EXPECT_FALSE(allows(shell("make test", R"(,"cwd":"/")")));
  // An answer given in ask mode does not lift what auto mode refuses.
  EXPECT_EQ(SessionPermissions(setup).decideCall(git, autoMode)->outcome, policyDenied);
  EXPECT_TRUE(allows(git));
  EXPECT_TRUE(allows(fetch("a")));
  EXPECT_FALSE(allows(fetch("b")));  // though the grant had covered the whole tool
  // A configured rule that wants a question outranks the stored answer for "make test".
  setup.rules = {{"bash", "*", RuleAction::ask}};
  EXPECT_FALSE(allows(shell("make test")));
  answerWith(ApprovalAnswer::session);
  EXPECT_TRUE(SessionPermissions(setup).decideCall(shell("make it"), askMode)->allowed());
  EXPECT_EQ(setup.stored.rules.size(), 3u);  // the rule asks again in each run

  // The other way round, a stored refusal outranks a configured rule that allows the command. The
  // first stored entry is the one for "make test".
  setup.rules = {{"bash", "*", RuleAction::allow}};
  setup.stored.rules[0].deny = true;
  EXPECT_FALSE(allows(shell("make test")));
  setup.rules.clear();
  const TestFolder other;
  // The stored answers belong to the workspace in which they were given: the same call in another
  // folder is open again.
  setup.workspace = other.path();
  EXPECT_FALSE(allows(fetch("a")));
}

TEST(StoredDecisions, AnActionHasANameOfItsOwnOrNone) {
  const auto identity = [](std::initializer_list<std::string_view> texts) {
    return permissions::stateIdentity(texts);
  };
  // Simply joined, both lists would read "abc", and an answer for one action would then hold for
  // the other.
  EXPECT_NE(*identity({"ab", "c"}), *identity({"a", "bc"}));
  // What an empty text already takes up is the overhead of the encoding. If that were 10 bytes, a
  // text of 4086 would just reach the limit of 4096, and one of 4087 would have to fail instead of
  // being cut short.
  const std::size_t room = 4096 - identity({""})->size();
  EXPECT_EQ(identity({std::string(room, 'x')})->size(), 4096u);
  EXPECT_EQ(identity({std::string(room + 1, 'x')}).error(), Error::InvalidPermissionIdentity);
}

TEST_F(SessionPermissionsTest, TwoCallsAtOnceAskOnce) {
  std::binary_semaphore asking{0}, answer{0};
  // The question stays open until the test releases `answer`, which gives the second call time to
  // arrive while the first is still undecided.
  setup.ask = [&](const ApprovalRequest& request, const ToolCall&) -> Result<ApprovalDecision> {
    asked.push_back(request);
    asking.release();
    answer.acquire();
    return ApprovalDecision{.answer = ApprovalAnswer::session};
  };
  (void)permissions();
  // The object has been created before this point because permissions() builds it without a lock,
  // and two threads must not race to do so.
  const auto call = [&] { return run("make", askMode); };
  auto first = std::async(std::launch::async, call);
  // Returns once the first call is inside `ask`, so the second is sure to start while a question
  // is pending.
  asking.acquire();
  auto second = std::async(std::launch::async, call);
  EXPECT_EQ(second.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
  // Released a single time, for the single question that is expected. A second question would wait
  // here for ever, so a regression shows as a hanging test.
  answer.release();
  EXPECT_EQ(first.get(), always);
  // When its turn comes, the second call finds the grant of the first and needs no question of its
  // own.
  EXPECT_EQ(second.get(), once);
  EXPECT_EQ(asked.size(), 1u);
}

TEST_F(SessionPermissionsTest, AHookMayAnswerForThePerson) {
  answerWith(ApprovalAnswer::once);
  HookPermissionAnswer answer{.kind = HookPermissionAnswer::Kind::deny, .reason = "not today"};
  // Answers for "make" alone. For "make x" it returns nothing, and the question goes on to the
  // person. `answer` is captured by reference, so the test can change its kind after the object
  // has been built.
  setup.hook = [&](const ToolCall&, std::string_view title) -> std::optional<HookPermissionAnswer> {
    if (title != "shell.run make") return std::nullopt;
    return answer;
  };
  EXPECT_EQ(permissions().decideCall(shell("make"), askMode)->failureText,
            "A hook denied this request: not today");
  answer.kind = HookPermissionAnswer::Kind::allow;
  EXPECT_EQ(run("make", askMode), once);
  // The person would have answered `once` as well, so just the empty list proves that the hook's
  // answer was enough.
  EXPECT_TRUE(asked.empty());
  EXPECT_EQ(run("make x", askMode), once);
  EXPECT_EQ(asked.size(), 1u);
}

TEST_F(SessionPermissionsTest, AParentAllowsItsChildOnlyWhatItMayDo) {
  setup.rules = {{"edit", "secrets/**", RuleAction::deny}};
  // There is no `ask` in this setup, so whatever the parent would have to be asked about is not
  // allowed to the child either.
  const auto judge = [&](std::string name, std::string arguments) {
    return permissions().decideForChild({.name = std::move(name), .arguments = std::move(arguments)}, {},
                                        autoMode);
  };
  EXPECT_TRUE(judge("write_file", R"({"path":"a.txt"})")->allowed());
  EXPECT_FALSE(judge("write_file", R"({"path":"secrets/a"})")->allowed());
  // No rule names this path; it is refused because it lies outside the workspace.
  EXPECT_FALSE(judge("write_file", R"({"path":"/etc/a"})")->allowed());
  EXPECT_TRUE(judge("shell", R"({"action":"run","command":"ls"})")->allowed());
}

TEST_F(SessionPermissionsTest, ReadOnlyRunsHaveNoFullAccess) {
  setup.readOnly = true;
  // With everything allowed by rule and full access among the modes, a refusal can come from
  // `readOnly` alone.
  setup.rules = {{"*", "*", RuleAction::allow}};
  for (const auto mode : {askMode, autoMode, fullMode}) {
    EXPECT_EQ(run("ls", mode), policyDenied);
    EXPECT_EQ(edit("a.txt", mode), policyDenied);
  }
  EXPECT_EQ(
      permissions().decideCall({.name = "read_file", .arguments = R"({"path":"a"})"}, fullMode)->outcome,
      once);
}

TEST_F(SessionPermissionsTest, AForbiddenCommandIsFoundWhereverItStands) {
  // The rule that allows everything makes a miss visible: if the rm in a command went unnoticed,
  // the outcome would be `once` and not policyDenied. It also shows that the deny rule wins over
  // the wider one. In "eval 'r''m x'", for example, the quoted pieces must first be joined to "rm
  // x" and then be read as a command.
  setup.rules = {{"bash", "*", RuleAction::allow}, {"bash", "rm *", RuleAction::deny}};
  for (const char* command : {"rm -rf x",
                              "rm  -rf x",
                              "cd . && rm x",
                              "ls; rm x",
                              "ls |rm x",
                              "ls\nrm x",
                              "(rm x)",
                              "{ rm x; }",
                              "r\\m x",
                              "'rm' x",
                              "/bin/rm x",
                              "\\rm x",
                              "A=1 rm x",
                              "echo $(rm x)",
                              "echo \"a $(ls; rm x)\"",
                              "echo `rm x`",
                              "cat <(rm x)",
                              "if ls; then rm x; fi",
                              "! rm x",
                              "sudo rm x",
                              "sudo -u root -- rm x",
                              "env A=1 rm x",
                              "ls | xargs -n 1 rm -f",
                              "find . -exec rm {} \\;",
                              "sh -c 'rm x'",
                              "sudo bash -lc \"ls && rm x\"",
                              "eval rm x",
                              "eval 'r''m x'",
                              "> out rm x",
                              "r\\\nm x",
                              "timeout 5 rm x",
                              "echo ${a:-$(rm x)}",
                              "$'rm' x",
                              "2>&1 rm x",
                              ">|out rm x",
                              "A=\"$(ls \"b c\")\" rm x",
                              "A+=1 rm x",
                              "time -p rm x",
                              "f() { rm x; }; f",
                              "function f { rm x; }; f",
                              "coproc A { rm x; }",
                              "if [[ a ]] { rm x }",
                              "bash <<< 'rm x'",
                              "env -S'rm x'",
                              "alias a='rm x'\na",
                              "ls | xargs rm",
                              "flock lock rm x",
                              "git submodule foreach 'rm x'",
                              "npm exec rm x"})
    EXPECT_EQ(run(command, autoMode), policyDenied) << command;
  // The counterpart: here rm is quoted text, an argument, the start of a longer name or a
  // subcommand of git, so a plain search for the word would refuse too much.
  for (const char* command :
       {"ls x", "echo 'rm x'", "grep rm x", "rmdir x", "echo rm x", "git rm x", "git commit -m 'rm x'"})
    EXPECT_EQ(run(command, autoMode), once) << command;

  // Nor does it hide behind more than can be looked through, or bring the engine down.
  std::string many;
  // Gives 50,000 characters of nested prefixes. The outcome need not be policyDenied, as long as
  // the command does not run unasked.
  for (int i = 0; i < 10'000; ++i) many += "sudo ";
  EXPECT_NE(run(many + "rm x", autoMode), once);
  EXPECT_EQ(permissions::riskNotes("shell", many + "rm x"), "");
}

TEST_F(SessionPermissionsTest, WhatIsRefusedAnywayNeedNotBeOffered) {
  setup.rules = {{"bash", "*", RuleAction::deny}};
  EXPECT_TRUE(permissions().neverAllows("shell", askMode));
  EXPECT_FALSE(permissions().neverAllows("shell", fullMode));
  EXPECT_FALSE(permissions().neverAllows("read_file", askMode));
  // A rule under the name shell takes in monitor as well, which is not even in the fixture's list
  // of tools.
  setup.rules = {{"shell", "*", RuleAction::deny}};
  for (const char* tool : {"shell", "monitor"})
    EXPECT_TRUE(SessionPermissions(setup).neverAllows(tool, askMode)) << tool;
}

TEST_F(SessionPermissionsTest, FileChanges) {
  answerWith(ApprovalAnswer::session);
  setup.rules = {{"edit", "secrets/**", RuleAction::deny}, {"edit", "*.lock", RuleAction::ask}};
  (void)fs::makeDir(folder.folder(), "secrets", 0700);
  EXPECT_EQ(edit("a.txt", autoMode), once);
  EXPECT_EQ(edit("secrets/a", autoMode), policyDenied);
  EXPECT_TRUE(asked.empty());
  // The count from here: a.txt is question 1, x.lock 2, .bashrc 3, /a.txt 4 and /b.txt 5. The
  // calls between them are covered by a grant.
  EXPECT_EQ(edit("a.txt", askMode), always);
  EXPECT_EQ(edit("b.txt", askMode), once);  // the grant is for the workspace
  EXPECT_EQ(asked.size(), 1u);
  EXPECT_EQ(edit("x.lock", autoMode), always);  // but a rule wants a word about this one
  EXPECT_EQ(edit("x.lock", askMode), once);
  // Asked about in auto mode although it lies in the workspace, for which there is already a
  // grant.
  EXPECT_EQ(edit(".bashrc", autoMode), always);
  EXPECT_EQ(asked.size(), 3u);
  EXPECT_EQ(edit("/a.txt", autoMode), always);
  EXPECT_EQ(edit("/b.txt", autoMode), always);  // not everything below /
  EXPECT_EQ(asked.size(), 5u);
}

// Here the home folder is the workspace, or holds it.
TEST_F(SessionPermissionsTest, WhatMakesProgramsRunIsNotForTheModelToChange) {
  // Copied into a string because setenv() may invalidate the pointer that getenv() has returned.
  const std::string home = getenv("HOME") ? getenv("HOME") : "/";
  setenv("HOME", folder.path().c_str(), 1);
  answerWith(ApprovalAnswer::once);
  const std::vector<std::string> files{".tarv/settings.json", ".git/commondir", "sub/.git", ".zshenv"};
  for (const std::string& file : files) edit(file, autoMode);
  // The answer `once` leaves no grant behind, so the count reaches the number of files just when
  // each of them was asked about.
  EXPECT_EQ(asked.size(), files.size());

  const std::vector<std::string> worktree{folder.path(".tarv/worktrees/a")};
  // The worktree itself lies below .tarv, but as a writable folder it counts from its own root, so
  // a settings.json there is an ordinary file. The one directly in .tarv stays protected.
  EXPECT_FALSE(permissions::isSensitiveTarget(worktree[0] + "/settings.json", worktree));
  EXPECT_TRUE(permissions::isSensitiveTarget(folder.path(".tarv/settings.json"), worktree));
  // The environment belongs to the whole process, so the tests that follow would otherwise see the
  // temporary folder as home.
  setenv("HOME", home.c_str(), 1);
}

// The diff that the user sees, and what the tool answers, would show it.
TEST_F(SessionPermissionsTest, WhatMayNotBeReadMayNotBeChanged) {
  answerWith(ApprovalAnswer::refused);
  // Every edit is allowed by rule, so what stops the .key and .pem files must be the rules for
  // reading.
  setup.rules = {{"edit", "*", RuleAction::allow},
                 {"read", "*.key", RuleAction::deny},
                 {"read", "*.pem", RuleAction::ask}};
  EXPECT_EQ(edit("a.txt", askMode), once);
  EXPECT_EQ(edit("a.key", autoMode), policyDenied);
  EXPECT_TRUE(asked.empty());
  // `deny` is the refusal of the person who was asked; policyDenied, as for a.key, comes without a
  // question.
  EXPECT_EQ(edit("a.pem", autoMode), deny);
  EXPECT_EQ(asked.size(), 1u);
}

TEST_F(SessionPermissionsTest, SomePlacesNoFileToolChanges) {
  const std::string home = getenv("HOME") ? getenv("HOME") : "/";
  const TestFolder users;
  // HOME names a link, so the protected folder has to be recognised although its path leads
  // elsewhere and although it does not exist yet.
  std::filesystem::create_symlink(users.path(), folder.path("home"));
  setenv("HOME", folder.path("home").c_str(), 1);  // without a folder of tarv's yet
  setup.controlDir = folder.path("control");
  (void)fs::makeDir(folder.folder(), "control", 0700);
  setup.rules = {{"*", "*", RuleAction::allow}};
  for (const auto mode : {askMode, autoMode, fullMode}) {
    EXPECT_EQ(edit("control/command", mode), policyDenied);
    EXPECT_EQ(edit("~/.tarv/hooks-trust.json", mode), policyDenied);
    // Starts with the same letters as the control folder but is not inside it: paths must be
    // compared by whole names, not by prefix.
    EXPECT_EQ(edit("controls", mode), once);
  }
  setenv("HOME", home.c_str(), 1);
}

TEST_F(SessionPermissionsTest, AnAnswerIsForTheChangeThatWasShown) {
  const ToolCall call{.id = "1", .name = "write_file", .arguments = R"({"path":"a","content":"new"})"};
  const auto shown =
      fileMutation::prepare(call, {.path = "a", .content = "new"}, folder.path(), nullptr, true);
  ASSERT_TRUE(shown);
  EXPECT_TRUE(permissions().decideMutation(call, **shown, autoMode)->allowed());
  ToolCall other = call;
  other.arguments = R"({"path":"a","content":"worse"})";
  // Path and prepared change are the same and full access would let the change through, so the
  // refusal rests on the differing arguments alone.
  EXPECT_FALSE(permissions().decideMutation(other, **shown, fullMode)->allowed());
}

TEST_F(SessionPermissionsTest, WithoutAnAnswerNothingRuns) {
  Error error = Error::PermissionPromptUnavailable;
  // Returns whatever `error` holds at the time. A prompt that cannot be shown becomes a decision,
  // permissionRequired, while Cancelled is passed on as an error without a decision.
  setup.ask = [&](const ApprovalRequest&, const ToolCall&) -> Result<ApprovalDecision> {
    return fail(error);
  };
  EXPECT_EQ(run("make", askMode), permissionRequired);
  error = Error::Cancelled;
  EXPECT_EQ(permissions().decideCall(shell("make"), askMode).error(), Error::Cancelled);
}

// Each of them makes another thing of "ls", or of the moment when it runs.
TEST_F(SessionPermissionsTest, AHarmlessCommandIsNotHarmlessEverywhere) {
  std::vector<ToolDef> all{
      shell::toolRow(true),
      ToolDef{.text = &toolTexts::monitor, .kind = ToolKind::command, .needsReview = true}};
  setup.tools = all;
  for (const auto mode : {askMode, autoMode}) {
    EXPECT_EQ(run("ls", mode), once);
    for (const char* more : {R"(,"tty":true)", R"(,"profile":"user")"})
      EXPECT_NE(run("ls", mode, more), once) << more;
    // Nobody can be asked in this test, so a call is allowed here just when it needs no question
    // in the given mode.
    const auto allows = [&](const char* tool, const char* arguments) {
      return permissions().decideCall({.id = "1", .name = tool, .arguments = arguments}, mode)->allowed();
    };
    EXPECT_TRUE(allows("shell", R"({"action":"interact","session_id":"s1"})"));
    EXPECT_FALSE(allows("shell", R"({"action":"interact","session_id":"s1","chars":"rm x\n"})"));
    EXPECT_TRUE(allows("monitor", R"({"action":"list"})"));
    EXPECT_TRUE(allows("monitor", R"({"action":"start","command":"ls"})"));
    EXPECT_FALSE(allows("monitor", R"({"action":"start","command":"ls","every":"5m"})"));
    EXPECT_FALSE(allows("monitor", R"({"action":"start","every":"5m","prompt":"look"})"));
  }
  // The deny rule for bash must reach a command that monitor starts, against a wider rule that
  // allows everything.
  setup.rules = {{"*", "*", RuleAction::allow}, {"bash", "rm *", RuleAction::deny}};
  EXPECT_EQ(
      SessionPermissions(setup)
          .decideCall({.name = "monitor", .arguments = R"({"action":"start","command":"rm x"})"}, autoMode)
          ->outcome,
      policyDenied);
}

TEST_F(SessionPermissionsTest, ReadingIsFreeUnlessARuleForbidsIt) {
  setup.rules = {{"read", "secrets/**", RuleAction::deny},
                 {"read", "closed/**", RuleAction::deny},
                 {"grep", "logs/**", RuleAction::deny},
                 {"glob", "logs/**", RuleAction::deny}};
  for (const char* name : {"secrets", "plain"}) (void)fs::makeDir(folder.folder(), name, 0700);
  folder.write("secrets/key", "x");
  // The two links check both directions: "closed" is forbidden by its own name though it leads to
  // the harmless "plain", while "open" has no rule but leads into "secrets".
  std::filesystem::create_symlink("plain", folder.path("closed"));
  std::filesystem::create_symlink("secrets", folder.path("open"));
  const auto read = [&](std::string path) {
    return permissions()
        .decideCall({.name = "read_file", .arguments = R"({"path":")" + path + R"("})"}, askMode)
        ->outcome;
  };
  EXPECT_EQ(read("a.txt"), once);
  EXPECT_EQ(read("secrets/key"), policyDenied);
  // The path has to be normalised before the rules see it, even though there is no folder x.
  EXPECT_EQ(read("./x/../secrets/key"), policyDenied);
  EXPECT_EQ(read("open/key"), policyDenied);
  EXPECT_EQ(read(" secrets/key "), policyDenied);
  EXPECT_EQ(read("closed/a"), policyDenied);  // by the name that the rule knows
  const auto search = [&](const char* tool, const char* arguments) {
    return permissions().decideCall({.name = tool, .arguments = arguments}, askMode)->outcome;
  };
  EXPECT_EQ(search("grep_files", R"({"pattern":"x","path":"plain"})"), once);
  EXPECT_EQ(search("glob_files", R"({"pattern":"plain/*"})"), once);
  EXPECT_EQ(search("grep_files", R"({"pattern":"x","path":"logs"})"), policyDenied);
  EXPECT_EQ(search("glob_files", R"({"pattern":"logs/*"})"), policyDenied);
  EXPECT_FALSE(permissions().mayReadInstructions(folder.path() + "/secrets/AGENTS.md", askMode));
  EXPECT_TRUE(permissions().mayReadInstructions(folder.path("AGENTS.md"), askMode));

  std::vector<ToolDef> replaced{toolRows::readFile};
  // Once read_file is a tool of the host, reading an instruction file is no longer granted,
  // although no rule forbids AGENTS.md.
  replaced[0].kind = ToolKind::hostTool;
  setup.tools = replaced;
  EXPECT_FALSE(SessionPermissions(setup).mayReadInstructions(folder.path("AGENTS.md"), askMode));
  // One rule is enough to hide a file: secrets is denied to read_file and logs to grep, and
  // neither may show up in a search.
  const auto maySearch = permissions().searchFilter(askMode);
  EXPECT_FALSE(maySearch(folder.path() + "/secrets/key"));
  EXPECT_FALSE(maySearch(folder.path() + "/logs/a"));
  EXPECT_TRUE(maySearch(folder.path() + "/a.txt"));
}

}  // namespace
}  // namespace tarv
