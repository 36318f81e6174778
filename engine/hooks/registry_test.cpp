/*
 * Runs real shell commands as hooks, from files written into temporary home and workspace folders,
 * and judges by the files the commands leave and by the Outcome. A test writes a hook file, calls
 * trustAll and then builds a Registry, which loads the files when it is made. trustAll approves
 * what is on disk at that moment, so a file written afterwards counts as changed or as never
 * approved.
 */
#include "engine/hooks/registry.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"

namespace tarv::hooks {
namespace {

using testing::HasSubstr;

// The command goes into the JSON as it is, so it must hold nothing that JSON would want escaped.
// `more` comes right behind its closing quote and has to start with a comma, as in
// `,"timeout":0.5`.
std::string fileWith(std::string_view event, std::string_view command, std::string_view more = "") {
  return fmt::format(R"({{"hooks":{{"{}":[{{"hooks":[{{"type":"command","command":"{}"{}}}]}}]}}}})", event,
                     command, more);
}

struct Place {
  TestFolder home, workspace;

  Place() {
    (void)fs::makeDir(home.folder(), ".tarv", 0700);
    (void)fs::makeDir(workspace.folder(), ".tarv");
    (void)fs::makeDir(workspace.folder(), ".claude");
  }
  HookSet load() const { return loadHookSet(home.path(), workspace.path()); }
  // A project's hooks need both: the folder in the list and an approval for each group. The
  // digests come from a fresh load, so after another write the test has to call this again.
  void trustAll() const {
    auto edit = TrustEdit::begin(home.path()).value();
    edit.store.addFolder(workspace.path());
    for (const Group& group : load().groups)
      edit.store.approve(group.source, group.path, group.digest, workspace.path());
    EXPECT_TRUE(edit.save());
  }
  // A new Registry for each run reads the files anew and remembers no earlier answer.
  Outcome run(HookEvent event, std::string subject = "") const {
    Registry registry(home.path(), workspace.path());
    return registry.run({.event = event, .subject = std::move(subject), .folder = workspace.path()}, {});
  }
};

TEST(HookRegistry, NothingOfAProjectRunsUnseen) {
  const Place place;
  const std::string ran = place.workspace.path("ran");
  const std::string harmless = fileWith("PreToolUse", "touch ran");
  place.workspace.write(".tarv/hooks.json", harmless);
  // First whether the command ran, then whether the tool call was denied. The file is deleted
  // beforehand, or one left by an earlier run would count.
  const auto runs = [&] {
    (void)fs::deleteFile(fs::here, ran);
    const Outcome outcome = place.run(HookEvent::preToolUse, "shell");
    return std::pair(fs::exists(fs::here, ran), outcome.decision == Decision::deny);
  };
  // A hook that was never approved is passed over without a word; one that differs from its
  // approval denies the call.
  const std::pair<bool, bool> silent{false, false}, blocked{false, true}, ran_{true, false};
  EXPECT_EQ(runs(), silent);
  place.trustAll();
  EXPECT_EQ(runs(), ran_);

  // Another file under the same name: written, moved there, or reached by a link.
  place.workspace.write(".tarv/hooks.json", fileWith("PreToolUse", "touch  ran"));
  // The second space means nothing to the shell, but the digest is another one.
  EXPECT_EQ(runs(), blocked);
  place.workspace.write("other.json", fileWith("PreToolUse", "touch ran; true"));
  EXPECT_TRUE(
      fs::renameEntry(place.workspace.folder(), "other.json", place.workspace.folder(), ".tarv/hooks.json"));
  EXPECT_EQ(runs(), blocked);
  place.workspace.write("other.json", fileWith("PreToolUse", "true; touch ran"));
  (void)fs::deleteFile(place.workspace.folder(), ".tarv/hooks.json");
  // The link's target counts from .tarv, where the link lies, hence the "..".
  EXPECT_TRUE(native::makeLink("../other.json", place.workspace.folder(), ".tarv/hooks.json"));
  EXPECT_EQ(runs(), blocked);
  // The approval is for the path .tarv/hooks.json and this content, not for the file behind the
  // link. With the old content back the hook runs without being approved again.
  place.workspace.write("other.json", harmless);
  EXPECT_EQ(runs(), ran_);

  // Between the load and the run.
  Registry registry(place.home.path(), place.workspace.path());
  (void)fs::deleteFile(fs::here, ran);
  // The registry has already loaded the approved content and nobody calls reloadIfChanged, so run
  // itself must notice the difference and count the hook as not run.
  place.workspace.write("other.json", fileWith("PreToolUse", "touch ran ran2"));
  EXPECT_EQ(registry.run({.event = HookEvent::preToolUse, .folder = place.workspace.path()}, {}).notRun, 1u);
  EXPECT_FALSE(fs::exists(fs::here, ran));

  // Who could write the trust file could trust anything.
  place.workspace.write("other.json", harmless);
  place.home.write(".tarv/hooks-trust.json", place.home.read(".tarv/hooks-trust.json"), 0600);
  EXPECT_EQ(runs(), ran_);
  // readTrust now fails with TrustFileUnsafe. That leaves the hooks silent; it doesn't deny the
  // call.
  EXPECT_TRUE(native::setMode(fs::openFile(place.home.folder(), ".tarv/hooks-trust.json").value(), 0666));
  EXPECT_EQ(runs(), silent);
}

// Both files hold the same text, but the workspace's is written after trustAll and is still
// waiting. A waiting hook denies nothing, so the denial can come only from the user's own hook.
TEST(HookRegistry, AProjectCannotTakeTheIdOfTheUsersHook) {
  const Place place;
  (void)fs::makeDir(place.home.folder(), ".claude");
  place.home.write(".tarv/hooks.json", R"({"claude_settings":true})");
  const std::string guard = fileWith("PreToolUse", "exit 2");
  place.home.write(".claude/settings.json", guard);
  place.trustAll();
  place.workspace.write(".tarv/hooks.json", guard);
  EXPECT_EQ(place.run(HookEvent::preToolUse, "shell").decision, Decision::deny);
}

// The event carries tarv's names, edit_file and path, while the script matches Edit and greps for
// file_path. Its answer is translated back, so file_path "b" arrives as path "b". It replaces the
// whole input: new_string is gone from the result.
TEST(HookRegistry, OtherAgentsScriptsReadTheirOwnNames) {
  const Place place;
  place.home.write(".tarv/hooks.json", R"({"claude_settings":true})");
  place.workspace.write(".claude/settings.json",
                        R"({"hooks":{"PreToolUse":[{"matcher":"Edit","hooks":[{"type":"command","command":
        "grep -q '\"tool_name\":\"Edit\",\"tool_input\":{\"file_path\":\"a\"' && echo '{\"hookSpecificOutput\":{\"updatedInput\":{\"file_path\":\"b\"}}}'"}]}]}})");
  place.trustAll();
  Registry registry(place.home.path(), place.workspace.path());
  const Outcome outcome =
      registry.run({.event = HookEvent::preToolUse,
                    .subject = "edit_file",
                    .fields = {textField("tool_name", "edit_file"),
                               jsonField("tool_input", R"({"path":"a","new_string":""})")},
                    .folder = place.workspace.path()},
                   {});
  EXPECT_EQ(outcome.input, R"({"path":"b"})");
}

TEST(HookRegistry, AHookCostsNoMoreThanItsTime) {
  const Place place;
  const struct {
    const char* command;
    const char* notice;
  } cases[] = {
      {"sleep 100", "timed out"},
      {"sleep 100 & wait", "timed out"},
      {"yes | head -c 100000000", "wrote more output than tarv reads"},
      {"kill -9 $$", "was stopped by signal 9"},
      {"./missing", "exited with code 127"},
      {"exec >&- 2>&-; sleep 100", "timed out"},
  };
  // The commands end late, leave a child holding the output, write too much, die by a signal,
  // don't exist, or close their output and go on. Each must give one notice.
  for (const auto& [command, notice] : cases) {
    place.home.write(".tarv/hooks.json", fileWith("Notification", command, R"(,"timeout":0.5)"));
    place.trustAll();
    const std::int64_t start = clock::monotonicMs();
    const Outcome outcome = place.run(HookEvent::notification);
    // Far more than the hook's half second, far less than the 100 seconds of the sleep.
    EXPECT_LT(clock::monotonicMs() - start, 5000) << command;
    ASSERT_EQ(outcome.notices.size(), 1u) << command;
    EXPECT_THAT(outcome.notices[0].text, HasSubstr(notice)) << command;
  }
  // What goes on in the background keeps neither the answer nor the turn.
  place.home.write(".tarv/hooks.json", fileWith("PreToolUse", "sleep 20 & echo no >&2; exit 2"));
  place.trustAll();
  const std::int64_t start = clock::monotonicMs();
  // The sleep inherits the shell's output and keeps it open for 20 seconds. Waiting for the end of
  // that output would break the limit below; the shell's exit has to be enough.
  EXPECT_EQ(place.run(HookEvent::preToolUse, "x").reason, "no");
  EXPECT_LT(clock::monotonicMs() - start, 10'000);
}

TEST(HookRegistry, SessionsEndWithTheRegistry) {
  const Place place;
  place.home.write(".tarv/hooks.json", fileWith("SessionEnd", "cat > ended"));
  place.trustAll();
  {
    Registry registry(place.home.path(), place.workspace.path());
    EXPECT_TRUE(registry.beginSession({.id = "s1", .folder = place.workspace.path()}));
    // The session is still open under this id, so it isn't new.
    EXPECT_FALSE(registry.beginSession({.id = "s1"}));
  }
  // Nobody called endSession: the destructor did the telling at the end of the block above, and
  // the hook had finished writing before it returned.
  EXPECT_THAT(place.workspace.read("ended"), HasSubstr(R"("session_id":"s1")"));
  EXPECT_THAT(place.workspace.read("ended"), HasSubstr(R"("reason":"exit")"));
}

}  // namespace
}  // namespace tarv::hooks
