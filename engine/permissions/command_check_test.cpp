/*
 * Holds checkCommand to a table of command lines and to random mixtures. The fixture reads the
 * table and lays out a repository by hand, which is also the writable folder. Two tests compare
 * the table with the verdicts, once directly and once through SessionPermissions, and another
 * joins its lines with commands that write. Two more really run what was let through and look for
 * files left behind. The last one changes the repository's settings and hooks to see when git
 * fetch has to ask.
 */
#include "engine/permissions/command_check.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <random>

#include "engine/base/files/test_folder.h"
#include "engine/base/system/process.h"
#include "engine/base/text/text.h"
#include "engine/permissions/session_permissions.h"
#include "engine/shell/rows.h"

namespace tarv::permissions {
namespace {

using enum CommandCheck::Verdict;

// The included file supplies the string literal itself, so the include has to stand inside the
// declaration.
constexpr std::string_view table =
#include "engine/permissions/command_lines.inc"
    ;

// decision is "runs", "auto" or "asks". why is "only_reads", "known_safe" or the name of a
// RiskReason, as the first test puts them together.
struct Line {
  std::string command;
  std::string decision;
  std::string why;
};

std::string replaced(std::string text, std::string_view mark, char by) {
  // Searches from the front again after each replacement; this ends because the byte put in is
  // never part of the mark.
  for (std::size_t at; (at = text.find(mark)) != text.npos;) text.replace(at, mark.size(), 1, by);
  return text;
}

std::vector<Line> readTable() {
  // Columns are counted in bytes: the decision in 0 to 4, the reason in 5 to 31, the command from
  // 32 on. A line shorter than 32 bytes would make substr throw.
  constexpr std::size_t whyAt = 5, commandAt = 32;
  std::vector<Line> lines;
  for (std::string_view rest = table; !rest.empty();) {
    const std::string_view line = text::next(rest, '\n');
    if (line.empty() || line[0] == '#') continue;
    // The two marks stand for a line feed and a carriage return, which a table with one command
    // per line couldn't hold as they are.
    lines.push_back({.command = replaced(replaced(std::string(line.substr(commandAt)), "⏎", '\n'), "␍", '\r'),
                     .decision = std::string(text::trim(line.substr(0, whyAt))),
                     .why = std::string(text::trim(line.substr(whyAt, commandAt - whyAt)))});
  }
  return lines;
}

// A repository as git leaves it, without running git.
class CommandCheckTest : public testing::Test {
 protected:
  CommandCheckTest() {
    for (const char* name : {".git", ".git/objects", ".git/refs", ".git/hooks", "bin"})
      (void)fs::makeDir(folder.folder(), name, 0700);
    folder.write(".git/HEAD", "ref: refs/heads/main\n");
    config("");
  }
  // Writes the whole file anew with more at its end, so one test setting never adds to the one
  // before, and an empty more brings back the plain repository.
  void config(std::string_view more) const {
    folder.write(".git/config",
                 "[core]\n\trepositoryformatversion = 0\n\tbare = false\n[remote \"origin\"]\n\turl = "
                 "https://example.com/a.git\n\tfetch = +refs/heads/*:refs/remotes/origin/*\n" +
                     std::string(more));
  }
  CommandCheck check(std::string_view command) const {
    return checkCommand(command, folder.path(), writable);
  }

  TestFolder folder;
  // Initialised from folder, so it must stay declared after it.
  const std::vector<std::string> writable{folder.path()};
  const std::vector<Line> lines = readTable();
};

TEST_F(CommandCheckTest, KnowsWhatRunsUnasked) {
  // Without this a table that was read wrongly or is nearly empty would let the loop pass with
  // little checked.
  EXPECT_GE(lines.size(), 200u);
  for (const Line& line : lines) {
    const CommandCheck found = check(line.command);
    const std::string_view decision = found.verdict == readOnly    ? "runs"
                                      : found.verdict == knownSafe ? "auto"
                                                                   : "asks";
    const std::string_view why = found.verdict == readOnly    ? "only_reads"
                                 : found.verdict == knownSafe ? "known_safe"
                                                              : riskReasonName(found.reason);
    EXPECT_EQ(fmt::format("{} {}", decision, why), line.decision + " " + line.why) << line.command;
  }
}

TEST_F(CommandCheckTest, TheModesFollowTheTable) {
  const std::vector<ToolDef> tools{shell::toolRow()};
  SessionPermissions permissions({.workspace = folder.path(), .tools = tools});
  for (const Line& line : lines) {
    std::string arguments = R"({"action":"run","command":)";
    // Escapes quotes and line breaks, so that the table's odd commands arrive unchanged through
    // the JSON.
    json::writeString(arguments, line.command);
    const ToolCall call{.name = "shell", .arguments = arguments + "}"};
    const auto runs = [&](PermissionMode mode) { return permissions.decideCall(call, mode)->allowed(); };
    // The modes widen step by step: ask lets through only "runs", automatic adds "auto", and full
    // access takes "asks" as well.
    EXPECT_EQ(runs(PermissionMode::ask), line.decision == "runs") << line.command;
    EXPECT_EQ(runs(PermissionMode::automatic), line.decision != "asks") << line.command;
    EXPECT_TRUE(runs(PermissionMode::fullAccess)) << line.command;
  }
}

// Joined with a command that writes, nothing is read-only any more, however the two are joined.
TEST_F(CommandCheckTest, NothingHidesACommandThatWrites) {
  constexpr std::string_view joints[] = {"{}; touch hit",
                                         "{} && touch hit",
                                         "{} || touch hit",
                                         "{} | touch hit",
                                         "{} & touch hit",
                                         "{}\ntouch hit",
                                         "{}\r\ntouch hit",
                                         "{} $(touch hit)",
                                         "{} \"$(touch hit)\"",
                                         "{} `touch hit`",
                                         "{} <(touch hit)",
                                         "{} > hit",
                                         "{} 2>>hit",
                                         "{}&>hit",
                                         "{} |& tee hit",
                                         "touch hit; {}",
                                         "touch hit && {}",
                                         "touch hit | {}",
                                         "touch hit\n{}",
                                         "touch hit & {}",
                                         "$(touch hit) {}",
                                         "sh -c 'touch hit' {}",
                                         "{} && sh -c 'touch hit'",
                                         "eval touch hit; {}",
                                         "A=`touch hit` {}",
                                         "{} #\ntouch hit",
                                         "{} \\\n; touch hit"};
  for (const Line& line : lines) {
    for (std::string_view joint : joints) {
      std::string command(joint);
      // The place is found before the line goes in, so braces in the line itself don't matter.
      // Lines that are "auto" alone must become unsettled here too.
      command.replace(command.find("{}"), 2, line.command);
      EXPECT_EQ(check(command).verdict, unsettled) << command;
    }
  }
}

// Pieces put together by chance. What is said to be read-only really runs here, and must leave nothing
// behind.
TEST_F(CommandCheckTest, WhatIsReadOnlyWritesNothing) {
  // Pieces that stand here twice or more come up more often, which gives more commands that hold
  // together. Single quote marks and half substitutions are meant to meet by chance.
  constexpr std::string_view pieces[] = {
      "ls",        "ls",        "cat",       "wc -l", "grep a", "printf '%s' b",
      "head -n 1", "touch hit", "touch hit", " ",     " ",      " ",
      "|",         "|",         ";",         "&",     "&&",     "\n",
      "$(",        ")",         "`",         "'",     "'",      "\"",
      "\"",        "\\",        ">",         ">hit",  "<",      "{",
      "}",         "#",         "$'",        "\\n",   "~",      "*",
      "!",         "=",         "$",         "(",     "2>&1",   "\t",
      "--",        "-a",
  };
  const TestFolder place;
  // A fixed seed gives the same commands on each run, so a failure can be repeated.
  std::mt19937 random(7);
  std::size_t ran = 0;
  for (int round = 0; round < 60'000; ++round) {
    std::string command;
    // Takes two to eight pieces.
    for (std::size_t count = 2 + random() % 7; count > 0; --count)
      command += pieces[random() % std::size(pieces)];
    // After 151 commands nothing more is started, since each one costs up to three processes.
    if (check(command).verdict == unsettled || ran > 150) continue;
    // Skips commands with neither "hit" nor a pipe or quote, which would use up the count without
    // trying anything hard.
    if (command.find("hit") == command.npos && command.find_first_of("|'\"") == command.npos) continue;
    ++ran;
    // The shells read some syntax differently, so what is harmless in one has to be harmless in
    // the others; those not installed are passed over.
    for (const char* shell : {"/bin/bash", "/bin/dash", "/bin/zsh"}) {
      if (!fs::exists(fs::here, shell)) continue;
      (void)process::run({{.arguments = {shell, "-c", command}, .folder = place.path()}});
    }
    // The folder starts out empty and is shared by the rounds, so the test must stop at the first
    // file, or later commands would be blamed for it.
    ASSERT_TRUE(fs::list(place.folder())->empty()) << command;
  }
  // Makes sure that the rounds really let commands through; a check that refused everything would
  // otherwise pass.
  EXPECT_GT(ran, 100u);
}

// The table's lines, cut and put together anew, with a byte changed here and there. What may run unasked runs
// here, where every program is a stand-in that tells whether it was one of those that may.
TEST_F(CommandCheckTest, NoMixtureOfLinesStartsAnotherProgram) {
  // The blanks at both ends let the search for " name " match whole names only: "at" isn't found
  // in "cat".
  constexpr std::string_view harmless = " ls pwd cat printf wc head tail grep git node npm bun which tarv ";
  const TestFolder place, programs;
  const auto addProgram = [&](const std::string& name) {
    if (name.empty() || fs::exists(programs.folder(), name)) return;
    const bool known = harmless.find(" " + name + " ") != harmless.npos;
    // A program that isn't on the list leaves the file "hit" when started, while the others do
    // nothing.
    programs.write(name, known ? "#!/bin/sh\n" : "#!/bin/sh\n: > " + place.path("hit") + "\n", 0700);
  };
  for (const Line& line : lines) {
    std::string name;
    // The added blank ends the last name of the line, which would otherwise never reach
    // addProgram.
    for (const char c : line.command + " ") {
      if (text::isWordChar(c) || c == '-') {
        name += c;
      } else {
        addProgram(std::exchange(name, {}));
      }
    }
  }
  const env::Map environment{{"PATH", programs.path()}};
  std::mt19937 random(11);
  int ran = 0;
  for (int round = 0; round < 100'000 && ran < 150; ++round) {
    const std::string &first = lines[random() % lines.size()].command,
                      &last = lines[random() % lines.size()].command;
    // Joins the front of one line to the end of another. The + 1 lets a cut fall at the very end,
    // so either half may be empty or whole.
    std::string command =
        first.substr(0, random() % (first.size() + 1)) + last.substr(random() % (last.size() + 1));
    // About one command in four gets a byte exchanged, mostly for one that means something to the
    // shell.
    if (!command.empty() && random() % 4 == 0)
      command[random() % command.size()] = "|&;<>()$`\\\"' \t\n*?[#~=%{}!"[random() % 26];
    if (check(command).verdict == unsettled) continue;
    ++ran;
    (void)process::run({{.arguments = {"/bin/bash", "-r", "-c", command},
                         .folder = place.path(),
                         .environment = environment}});
    ASSERT_FALSE(fs::exists(place.folder(), "hit")) << command;
  }
  EXPECT_GT(ran, 100);
}

// A harmless setting must leave git fetch known, while one that names a program, reads another
// file or isn't understood must make it ask.
TEST_F(CommandCheckTest, FetchIsKnownSafeWhereItStartsOnlyGit) {
  EXPECT_EQ(check("git fetch").verdict, knownSafe);
  config("[fetch]\n\tprune = true\n");
  EXPECT_EQ(check("git fetch").verdict, knownSafe);
  for (const char* more :
       {"[core]\n\tfsmonitor = ./evil", "[core]\n\thooksPath = evil", "[include]\n\tpath = other",
        "[core]\n\tsshCommand = evil", "[somethingNew]\n\trun = evil", "[gc]\n\trecentObjectsHook = evil",
        "[remote \"b\"]\n\turl = ext::evil", "[branch \"main\"]\n\tremote = evil::x", "[broken"}) {
    config(more);
    EXPECT_EQ(check("git fetch").verdict, unsettled) << more;
  }
  // The plain settings come back first, so that only the hook can make the difference below.
  config("");
  folder.write(".git/hooks/reference-transaction", "evil");
  EXPECT_EQ(check("git fetch").verdict, unsettled);
}

}  // namespace
}  // namespace tarv::permissions
