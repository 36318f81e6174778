/*
 * Checks the help texts against the real command catalogue and the version label against hand-made
 * build stamps. The expected strings hold exact wording and padding, so a changed summary, flag or
 * version number has to be changed here too.
 */
#include "engine/cli/help.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tarv::cli {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

TEST(Help, OfACommandShowsUsageFlagsAndSubcommands) {
  EXPECT_EQ(commandHelp(specOf(Command::status)),
            "tarv status\n\nShow configuration and runtime information\n\nUsage:\n  tarv status "
            "[--json]\n\nOptions:\n"
            "  --json  Emit machine-readable JSON instead of text\n");
  // The three rows share one column although their labels differ in length, which shows that the
  // padding comes from the whole tree.
  EXPECT_THAT(commandHelp(specOf(Command::mcp)),
              HasSubstr("  add NAME URL          Add an HTTP server, or a command after --\n"
                        "  add slack             Add Slack's server\n"
                        "  remove NAME           Remove a server and its login\n"));
  EXPECT_THAT(commandHelp(specOf(Command::resume)), StartsWith("tarv --resume\n\n"));
  EXPECT_THAT(commandHelp(specOf(Command::ask)), Not(HasSubstr("--resume-id")));
}

TEST(Help, OfTheProgramKeepsToTheWidth) {
  const std::string usage = topUsage(80);
  EXPECT_THAT(usage, StartsWith("tarv v0.0.20\nFast, native coding agent for the terminal.\n\n"
                                "tarv starts an interactive session by default. Use `tarv ask` to run one\n"
                                "noninteractive request.\n\nUsage:\n  tarv [flags]\n"));
  // Also pins two rules of the table: a missing text is filled from the command's summary, and an
  // entry without a label becomes an empty line.
  EXPECT_THAT(
      usage,
      HasSubstr("  ask <prompt>                       Run one noninteractive request\n\n  pr [context] "));
  EXPECT_THAT(usage, Not(HasSubstr("replay")));
  std::string_view rest = usage;
  // Each pass cuts off one line with its break. This counts on the text ending in a line break,
  // which appendEntry writes last.
  while (!rest.empty()) {
    const std::size_t end = rest.find('\n');
    EXPECT_LE(end, 80u) << rest.substr(0, end);
    rest.remove_prefix(end + 1);
  }
  EXPECT_THAT(topUsage(1), HasSubstr("\nnoninteractive\n"));  // a word that doesn't fit stands alone
}

TEST(Help, VersionNamesADevelopmentBuild) {
  EXPECT_EQ(versionLabel({}), "0.0.20");
  EXPECT_EQ(versionLabel({.revision = "08b7dd1b3939", .dev = true}), "0.0.20-08b7dd1 (dev)");
  EXPECT_EQ(versionLabel({.revision = "unknown", .dev = true}), "0.0.20 (dev)");
}

}  // namespace
}  // namespace tarv::cli
