/*
 * Runs whole command lines through parseWholeLine and checks the stored values, the forwarded
 * arguments, the refusal messages and the note about older placement words. Lines that should
 * parse go through read, which reports a failure and hands back empty flags; the refusals call the
 * parser directly, since they need its error.
 */
#include "engine/cli/global_flags.h"

#include <gtest/gtest.h>

#include "engine/base/files/paths.h"

namespace tarv::cli {
namespace {

// A line that fails to parse marks the test as failed but doesn't stop it: the caller gets default
// flags to compare. args must hold at least one item, because the failure message reads
// args.back().
GlobalFlags read(std::vector<std::string_view> args) {
  auto line = parseWholeLine(args);
  EXPECT_TRUE(line) << args.back() << ": " << errorName(line ? Error::None : line.error().code);
  return line ? std::move(line->flags) : GlobalFlags{};
}

TEST(GlobalFlags, TheLastOneWinsAndListsGrow) {
  // Values come both as a separate argument and behind "=". The pairs --fast, --ultrafast and
  // --ask, --yolo set the same choice twice, so the later one must show.
  const GlobalFlags flags =
      read({"--fast", "--ultrafast", "--ask", "--yolo", "--context-limit", "skill_file_bytes=1_000",
            "--context-limit=mcp_search_result_bytes=OFF", "--instances", "1_000", "--profile", "my-agent_2",
            "--provider-order=a, b,,c", "--no-provider-strict"});
  // Not merely unset: --ultrafast has turned off what --fast turned on.
  EXPECT_EQ(flags.run.fastMode, false);
  EXPECT_EQ(flags.run.ultrafastMode, true);
  EXPECT_EQ(flags.run.permissionMode, PermissionMode::fullAccess);
  // ASSERT rather than EXPECT, because the next lines index both elements.
  ASSERT_EQ(flags.contextLimits.size(), 2u);
  // The underscore in 1_000 only groups digits, and OFF below shows that the case of the word
  // doesn't matter.
  EXPECT_EQ(flags.contextLimits[0].value, 1000u);
  EXPECT_TRUE(flags.contextLimits[1].off);
  EXPECT_EQ(flags.instances, 1000u);
  EXPECT_EQ(flags.run.profile, "my-agent_2");
  // The input "a, b,,c" has a space and an empty entry, and both are gone from the list.
  EXPECT_EQ(flags.run.providerOrder, (std::vector<std::string>{"a", "b", "c"}));
  EXPECT_EQ(flags.run.providerStrict, false);
}

TEST(GlobalFlags, AreForwardedWithoutTheirFolder) {
  const GlobalFlags flags = read({"--add-dir", "src", "--add-dir=/a", "--no-fast", "--instances", "2",
                                  "--control-dir", "d", "--control-key-fd", "+3"});
  // This session keeps src as typed; only the forwarded copy becomes absolute.
  EXPECT_EQ(flags.addDirs, (std::vector<std::string>{"src", "/a"}));
  EXPECT_EQ(flags.controlKeyFd, 3);
  // The two folders and --no-fast remain in the order given, each as one argument. --instances and
  // both control flags must be absent, though they were read.
  EXPECT_EQ(flags.forwarded, (std::vector<std::string>{"--add-dir=" + *fs::realPath(".") + "/src",
                                                       "--add-dir=/a", "--no-fast"}));
}

TEST(GlobalFlags, RefuseBadValues) {
  // Every character is allowed in a profile name, so only the length can cause the refusal. The
  // string is declared before the cases because they hold views of it.
  const std::string longName(65, 'a');
  // Each case pairs a line with the exact message. Several sit right at a limit: 2 is one below
  // the lowest descriptor allowed, and 18446744073709551616 is 2 to the power of 64, one more than
  // 64 bits can hold.
  const std::pair<std::vector<std::string_view>, std::string_view> cases[] = {
      {{"--context-limit", "x"}, "--context-limit takes <limit>=<bytes> or <limit>=off"},
      {{"--context-limit", "skill_file_bytes=_5"},
       "--context-limit takes a whole number of bytes or off after its limit's name"},
      {{"--tool-placement", "read_file=here"},
       "--tool-placement takes always or on_demand after the tool's name"},
      {{"--add-dir="}, "--add-dir requires a directory path"},
      {{"--provider", "a b"},
       "--provider accepts gateway, google, codex, grok, or a configured provider name"},
      {{"--model", " "}, "--model requires a model id"},
      {{"--effort", "very high"}, "--effort value is not a valid reasoning effort"},
      {{"--provider-order", "a,a"},
       "--provider-order accepts comma-separated provider slugs (letters, digits, '-'), at most 8, with no "
       "repeats"},
      {{"--permission-mode", "full_access"}, "--permission-mode accepts ask, auto, or full-access"},
      {{"--profile="}, "--profile requires a profile name"},
      {{"--profile", "My-Agent"}, "--profile names use lowercase letters, digits, '-', or '_'"},
      {{"--profile", longName}, "--profile names use lowercase letters, digits, '-', or '_'"},
      {{"--instances", "0"}, "--instances takes a whole number of at least 1"},
      {{"--instances", "18446744073709551616"}, "--instances takes a whole number of at least 1"},
      {{"--control-dir", " "}, "--control-dir requires a directory path"},
      {{"--control-key-fd", "2"}, "--control-key-fd takes a file descriptor number of at least 3"},
      {{"--control-key-fd", "-5"}, "--control-key-fd takes a file descriptor number of at least 3"},
      {{"--control-dir", "d"},
       "--control-dir requires --control-key-fd <n>, the fd tarv reads its signing key from"},
      {{"--control-key-fd", "3"}, "--control-key-fd applies only with --control-dir"},
  };
  for (const auto& [args, message] : cases) {
    const auto line = parseWholeLine(args);
    // Ends the test if a line parses after all, since error() below may be called only on a
    // failure.
    ASSERT_FALSE(line) << args.back();
    EXPECT_EQ(launchOptionMessage(line.error().code), message);
  }
  // Only the start or the end of these two messages is compared, so names elsewhere in the lists
  // can change without breaking the test.
  EXPECT_TRUE(launchOptionMessage(Error::UnknownContextLimit)
                  .starts_with("--context-limit names one of these limits: skill_description_bytes, "));
  EXPECT_TRUE(launchOptionMessage(Error::UnknownToolPlacementTool).ends_with("git_history, folder_tree"));
}

TEST(GlobalFlags, OlderPlacementWordsAreNoted) {
  // Parses the line with read and returns the note that olderWordsText makes from its placements.
  const auto describe = [](std::vector<std::string_view> args) {
    return toolPlacement::olderWordsText(read(args).toolPlacements);
  };
  // Current words give no note at all.
  EXPECT_EQ(describe({"--tool-placement", "shell=always"}), "");
  EXPECT_EQ(describe({"--tool-placement", "shell=direct"}),
            "direct is now always; tarv 0.0.24 stops taking the older word");
  // The note names toolbox before direct although direct was typed first, so its order is not that
  // of the arguments. With two words the ending turns plural.
  EXPECT_EQ(describe({"--tool-placement", "shell=direct", "--tool-placement", "monitor=toolbox"}),
            "toolbox is now on_demand, and direct is now always; tarv 0.0.24 stops taking the older words");
}

}  // namespace
}  // namespace tarv::cli
