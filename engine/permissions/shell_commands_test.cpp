/*
 * Pins down the word scanner, the joining of lines, the stripping of prefixes, the search for
 * destructive commands and the notes of a prompt. The helper `words` turns repeated nextWord calls
 * into one string, in which "·" closes each word and "!" marks a refusal, so one comparison covers
 * both where words are cut and where the scanner gives up. The table loops stream the command into
 * the failure message, which shows the row that failed.
 */
#include "engine/permissions/shell_commands.h"

#include <gmock/gmock.h>

#include "engine/permissions/shell_syntax.h"

namespace tarv {
namespace {

using shellCommands::stripWrappers;

// The words of a command, "!" where it can't be followed.
std::string words(std::string_view command, bool multiDigit = false) {
  std::string found;
  for (std::size_t at = 0;;) {
    const auto word = shellSyntax::nextWord(command, at, multiDigit);
    if (!word) return found + "!";
    // Operators give an empty word as well as the end does, so nothing behind the "&" of "ls&"
    // would show up here.
    if (word->text.empty()) return found;
    found.append(word->text).append("·");
    // `end` lies behind a redirection attached to the word, `text` before it. Going on from the
    // end of `text` would read ">b" of "a>b" again.
    at = word->end;
  }
}

TEST(ShellSyntax, WordsKeepWhatBelongsToThem) {
  EXPECT_EQ(words("git status 2>/dev/null"), "git·status·");
  // The blank after ">" doesn't end the redirection: "2> /dev/null" is scanned as one piece and
  // dropped, and "x" is the next word.
  EXPECT_EQ(words("git status 2> /dev/null x"), "git·status·x·");
  // The same text read both ways: two digits are an ordinary word by default and a file descriptor
  // with `multiDigit`.
  EXPECT_EQ(words("12>log x"), "12·x·");
  EXPECT_EQ(words("12>log x", true), "x·");
  EXPECT_EQ(words("echo a>b"), "echo·a·");
  EXPECT_EQ(words("ls&>log"), "ls·");
  EXPECT_EQ(words("ls&"), "ls·");
  EXPECT_EQ(words("ls 2>&1"), "ls·");
  EXPECT_EQ(words("cat <<EOF"), "cat·!");
  // Three "<" pass the text on the same line, so this is skipped like other redirections, while
  // the two in the case above are refused.
  EXPECT_EQ(words("cat <<<text"), "cat·");
  EXPECT_EQ(words("diff <(ls a)"), "diff·!");
  // The parenthesis of an array ends the word, and since no word can begin with "(", the rest,
  // "cmd" included, is not reached.
  EXPECT_EQ(words("FOO=(a b) cmd"), "FOO=·");
  // After "*" the parenthesis is part of a pattern, so the "|" in it is no operator.
  EXPECT_EQ(words("ls *(x|y) z"), "ls·*(x|y)·z·");
  EXPECT_EQ(words("f() { x; }"), "f·");
  // A redirection without a target is refused, whether the text ends there or an operator follows.
  EXPECT_EQ(words("ls >"), "ls·!");
  EXPECT_EQ(words("ls > ;"), "ls·!");
  EXPECT_EQ(words("a\\\nb 'c d' \"e $(f \"g\" ')') h\" `i j` ${k:-l m} $'n\\'o' # p"),
            "a\\\nb·'c d'·\"e $(f \"g\" ')') h\"·`i j`·${k:-l m}·$'n\\'o'·");
  // Only the argument reader takes a process substitution as a word; `words` refuses the same
  // construct in the diff case.
  EXPECT_EQ(shellSyntax::nextArgumentWord("<(ls a) b", 0, false)->text, "<(ls a)");
  const auto nested = [](int levels) {
    std::string text;
    for (int i = 0; i < levels; ++i) text += "$(";
    return text + "x" + std::string(static_cast<std::size_t>(levels), ')');
  };
  // Each "$(" costs one level, so these two cases sit on both sides of the limit of 32.
  EXPECT_NE(words(nested(32)), "!");
  EXPECT_EQ(words(nested(33)), "!");
  // A "(" at the beginning is an operator and gives an empty word without a look at the rest.
  EXPECT_EQ(words(std::string(100'000, '(')), "");
  // Behind "a" the parentheses form a group, which counts them in a loop instead of recursing. The
  // length must not exhaust the stack; the missing ends give the refusal.
  EXPECT_EQ(words("a" + std::string(100'000, '(')), "!");
}

TEST(ShellSyntax, LinesAreJoinedWhereThatIsClear) {
  EXPECT_EQ(shellSyntax::joinContinuations("git re\\\nset"), "git reset");
  // In single quotes and in comments the backslash is plain text, so both stay as they were.
  EXPECT_EQ(shellSyntax::joinContinuations("echo 'a\\\nb' # c\\\nd"), "echo 'a\\\nb' # c\\\nd");
  // A "$", like the "<<" below, leaves the whole command alone, even the joint that comes before
  // it.
  EXPECT_EQ(shellSyntax::joinContinuations("a\\\nb $x"), "a\\\nb $x");
  EXPECT_EQ(shellSyntax::joinContinuations("a\\\nb <<x"), "a\\\nb <<x");
}

TEST(ShellCommands, HarmlessPrefixesAreLookedPast) {
  // Each pair holds a command and what should remain. One piece that isn't understood keeps
  // everything: FOO is not a listed name, "env" needs an assignment right after it, and "timeout
  // -s" has no duration in second place. "time" takes no options here, so "-p" begins what is
  // left.
  constexpr std::pair<std::string_view, std::string_view> cases[] = {
      {"LANG=C NO_COLOR=1 git reset --hard", "git reset --hard"},
      {"FOO=1 git reset --hard", "FOO=1 git reset --hard"},
      {"env LANG=C nohup nice -n 10 timeout 30s git clean -fd", "git clean -fd"},
      {"env git status", "env git status"},
      {"env -i ls", "env -i ls"},
      {"timeout -s KILL 5 ls", "timeout -s KILL 5 ls"},
      {"timeout 1.5m ls", "ls"},
      {"timeout 10. ls", "timeout 10. ls"},
      {"nohup", ""},
      {"nohup ; ls", "; ls"},
      {"stdbuf -o L make", "make"},
      {"stdbuf -oL make", "make"},
      {"nice -5 make", "make"},
      {"nice make", "make"},
      {"time -p make", "-p make"},
      {"lang=C ls", "lang=C ls"},
      {"# note\nnohup ls", "ls"},
      {"", ""},
  };
  for (const auto& [command, rest] : cases) EXPECT_EQ(stripWrappers(command, false), rest) << command;
}

TEST(ShellCommands, FindsWhatDestroys) {
  constexpr std::string_view discards[] = {"git reset --hard HEAD~1", "/usr/bin/git reset --hard",
                                           "su -c 'git reset --hard' root", "ls; git reset --hard",
                                           "git reset --hard # really"};
  // A plain "git clean" counts without any force option. The values of -e and -n must not be taken
  // for flags or files, and after "--" even "-file" is a file to remove.
  constexpr std::string_view removes[] = {"git -C repo -c core.x=1 --no-pager clean -fd",
                                          "git clean",
                                          "git clean -e '*.log' -fd",
                                          "git clean -fde'*.tmp'",
                                          "git rm --cached a.txt",
                                          "git rm --pathspec-from-file list.txt",
                                          "rm -rf build",
                                          "unlink x",
                                          "rmdir out",
                                          "shred -n 3 secret.bin",
                                          "rm -- -file",
                                          "sudo -u root rm -rf /tmp/x",
                                          "doas rm x",
                                          "su -c \"rm \\\"a b\\\"\"",
                                          "sudo su -c 'rm a'",
                                          "ls && rm a"};
  // Dry runs, help requests and commands without a target are no finding. "shred -n 3" belongs to
  // the last group, as 3 is the value of the option. An expansion or a redirection silences the
  // whole list, even with a clear "git reset --hard" in front.
  constexpr std::string_view nothing[] = {"git reset --soft HEAD~1",
                                          "git reset --hard --help",
                                          "git clean -n",
                                          "git clean -fdn",
                                          "git clean --dry-run",
                                          "git clean --exclude= -fd",
                                          "git rm -n a.txt",
                                          "git rm",
                                          "git --exec-path=/x reset --hard",
                                          "'git' reset --hard",
                                          "rm -rf",
                                          "rm --help",
                                          "shred -n 3",
                                          "sudo -u",
                                          "su -c 'ls; rm x'",
                                          "git reset --hard; echo $HOME",
                                          "git reset --hard > log",
                                          "echo 'rm x'",
                                          "rm 'a",
                                          "",
                                          "echo a#b rm x"};
  using enum shellCommands::DestructiveKind;
  for (const auto command : discards)
    EXPECT_EQ(shellCommands::findDestructiveCommand(command), discardsVersionControlState) << command;
  for (const auto command : removes)
    EXPECT_EQ(shellCommands::findDestructiveCommand(command), removesFiles) << command;
  for (const auto command : nothing)
    EXPECT_EQ(shellCommands::findDestructiveCommand(command), std::nullopt) << command;
}

TEST(ShellCommands, NotesOfAPrompt) {
  constexpr std::string_view read = " (safer: use read_file for file inspection)";
  EXPECT_EQ(permissions::riskNotes("shell", "cat README.md"), read);
  EXPECT_EQ(permissions::riskNotes("shell", "LANG=C ls src"), " (safer: use glob_files for discovery)");
  EXPECT_EQ(permissions::riskNotes("shell", "nohup rm -r a"),
            " (risk: command may remove files forcefully; safer: inspect targets first)");
  // The notes go further than findDestructiveCommand: expansions and redirections, which give no
  // finding there, still get the risk text here.
  for (const auto command : {R"(rm -rf "$HOME/x")", "git reset --hard; echo $?", "ls > a && rm -rf ${x}"})
    EXPECT_THAT(permissions::riskNotes("shell", command), testing::StartsWith(" (risk: ")) << command;
  // No hint for a prefix that isn't looked past, for a pipeline or for a name in other case.
  for (const auto command :
       {"FOO=1 ls", "sudo cat /etc/hosts", "bash -c ls", "cat a | grep b", "Cat file", "make"})
    EXPECT_EQ(permissions::riskNotes("shell", command), "") << command;
  EXPECT_EQ(permissions::riskNotes("web_fetch", "cat a"), "");
}

}  // namespace
}  // namespace tarv
