/*
 * Splits a command line into its simple commands and gathers each as text in several spellings, so
 * that a rule can be compared with any of them. addList cuts at unquoted separators,
 * addSubstitutions goes into what quotes and expansions run, and addCommand turns a finished piece
 * into words for addWords. That one strips keywords and assignments and calls addList again for
 * words that may be scripts. The whole recursion shares one result and one byte counter, which
 * mayGoOn checks before it goes deeper.
 */
#include "engine/permissions/command_parts.h"

#include <fmt/ranges.h>

#include "engine/base/text/text.h"
#include "engine/permissions/shell_syntax.h"
#include "engine/permissions/shell_words.h"

namespace tarv::permissions {
namespace {

constexpr int deepest = 8;
// Behind a program such as sudo the rest of the line is added again from each possible start, so
// the output can grow with the square of the input.
constexpr std::size_t mostBytes = 1u << 20;

using text::isOneOf;
using Words = std::span<const std::string>;

bool isKeyword(std::string_view word) {
  return isOneOf(word, {"!", "if", "then", "elif", "else", "while", "until", "do"});
}

// They run the rest of their words as a command.
bool startsOthers(std::string_view program) {
  return isOneOf(program,
                 {"-",        "bundle",    "builtin",     "busybox",     "bwrap",        "caffeinate",
                  "chroot",   "chronic",   "chrt",        "command",     "coproc",       "doas",
                  "entr",     "env",       "exec",        "fakeroot",    "fd",           "fdfind",
                  "find",     "firejail",  "flock",       "function",    "git",          "ionice",
                  "linux32",  "linux64",   "ltrace",      "nice",        "nocorrect",    "noglob",
                  "nohup",    "npm",       "npx",         "nsenter",     "parallel",     "pkexec",
                  "pnpm",     "poetry",    "prlimit",     "proxychains", "proxychains4", "repeat",
                  "runuser",  "setarch",   "setpriv",     "setsid",      "ssh-agent",    "stdbuf",
                  "strace",   "sudo",      "systemd-run", "taskset",     "time",         "timeout",
                  "torsocks", "toybox",    "unbuffer",    "unshare",     "uv",           "valgrind",
                  "watch",    "watchexec", "xargs",       "xvfb-run",    "tsocks",       "dbus-run-session",
                  "yarn"});
}

// Of these, only what follows such a word: "git rm" is not "rm".
std::size_t commandAfter(std::string_view program, Words arguments) {
  if (!isOneOf(program, {"git", "npm", "pnpm", "yarn", "uv", "poetry", "bundle"})) return 0;
  const auto verb = std::ranges::find_if(arguments, [](std::string_view word) {
    return isOneOf(word, {"exec", "run", "foreach"});
  });
  // Without such a verb the search stops at the end and the result is the number of arguments, so
  // the caller tries none. In "submodule foreach rm a" the verb is at 1 and the result is 2, the
  // place of "rm".
  return std::min<std::size_t>(static_cast<std::size_t>(verb - arguments.begin()) + 1, arguments.size());
}

// They run one of their words as a script.
bool runsScripts(std::string_view program) {
  return isOneOf(program, {"sh",   "bash",  "rbash",   "zsh",     "dash",  "ash",      "ksh",   "mksh",
                           "fish", "csh",   "tcsh",    "eval",    "su",    "ssh",      "trap",  "env",
                           "at",   "flock", "runuser", "script",  "watch", "parallel", "xargs", "tmux",
                           "entr", "capsh", "screen",  "nodemon", "alias"});
}

// The "2" of "2>log".
bool isDescriptor(const permissions::ShellToken& word, const permissions::ShellToken& next) {
  return permissions::redirectionKind(next.value) && !word.raw.empty() &&
         std::ranges::all_of(word.raw, text::isDigit);
}

// The "&" of "2>&1", the "|" of ">|a".
bool isRedirection(std::string_view before, char c) {
  // Behind an escaped "\>" no redirection is open, so the "&" does separate commands.
  if (before.empty() || before.ends_with("\\>") || before.ends_with("\\<")) return false;
  return (before.back() == '>' && (c == '&' || c == '|')) || (before.back() == '<' && c == '&');
}

class Collector {
 public:
  // Goes through a list of commands.
  void addList(std::string_view text, int depth) {
    if (!mayGoOn(depth)) return;
    std::size_t start = 0;
    // For "echo $(rm a) b" it holds "echo $ b", while "rm a" is added as a list of its own, one
    // level deeper.
    std::string flat;  // the command without what its substitutions run
    const auto endCommand = [&](std::size_t end) {
      addCommand(text.substr(start, end - start), std::exchange(flat, {}), depth);
      start = end + 1;
    };
    for (std::size_t i = 0; i < text.size();) {
      const char c = text[i];
      std::size_t end = i + 1;
      if (c == '\\') {
        // An escaped separator, as the "\;" of "find -exec", must not end the command, so both
        // characters are taken at once.
        end = std::min(i + 2, text.size());
      } else if (std::string_view("\n;&|()").contains(c) && !isRedirection(flat, c)) {
        endCommand(i++);
        continue;
      } else {
        end = shellSyntax::skipUnit(text, i, shellSyntax::ScanMode::word).value_or(end);
      }
      const std::string_view piece = text.substr(i, end - i);
      const bool runs = piece.size() > 1 && addSubstitutions(piece, depth + 1);
      flat += runs ? "$" : piece;
      i = end;
    }
    if (start < text.size()) endCommand(text.size());
  }

  CommandParts parts;

 private:
  bool mayGoOn(int depth) {
    // Once false, complete stays false: no further list is opened, though one already begun is
    // still read to its end. Depth 8 passes, 9 does not.
    parts.complete &= depth <= deepest && bytes_ <= mostBytes;
    return parts.complete;
  }

  // Whether a quoted or expanded piece runs something.
  bool addSubstitutions(std::string_view piece, int depth) {
    if (piece[0] == '\'' || piece[0] == '\\' || !mayGoOn(depth)) return false;
    const bool substitution = piece.starts_with("$(");
    if (substitution || piece[0] == '`') {
      piece.remove_prefix(substitution ? 2 : 1);
      addList(piece.substr(0, piece.size() - 1), depth);
      return true;
    }
    // What is left, such as a double-quoted string, is searched unit by unit. It runs something if
    // a unit in it does, and then the whole piece becomes one "$" in the caller's flat text.
    bool runs = false;
    for (std::size_t i = 1; i < piece.size();) {
      const auto end =
          piece[i] == '\\' ? i + 2 : shellSyntax::skipUnit(piece, i, shellSyntax::ScanMode::doubleQuoted);
      if (end && *end > i + 1 && piece[i] != '\\')
        runs |= addSubstitutions(piece.substr(i, *end - i), depth + 1);
      i = end.value_or(i + 1);
    }
    return runs;
  }

  void add(std::string part) {
    bytes_ += part.size() + 1;
    if (!part.empty()) parts.texts.push_back(std::move(part));
  }

  void addCommand(std::string_view command, std::string_view flat, int depth) {
    // The text as written goes in first and stays even if it can't be split into tokens. Empty
    // commands, as between the two characters of "&&", are dropped.
    command = text::trim(command);
    if (command.empty()) return;
    add(std::string(command));
    const auto tokens = permissions::tokenize(flat);
    if (!tokens) return;
    std::vector<std::string> words;
    std::optional<std::string_view> redirection;
    for (std::size_t i = 0; i < tokens->size(); ++i) {
      const permissions::ShellToken& token = (*tokens)[i];
      const permissions::ShellToken* next = i + 1 < tokens->size() ? &(*tokens)[i + 1] : nullptr;
      if (token.isOperator) {
        redirection.reset();
        if (permissions::redirectionKind(token.value)) redirection = token.value;
        // A brace with a gap behind it opens a group: in "function f { rm a" the words before it
        // are one command and "rm a" is the next.
        if (token.value == "{" && next && next->start > token.end())
          addWords(std::exchange(words, {}), depth);
      } else if (redirection) {
        // The word behind a redirection is no argument. Behind "<<<" it is input that a shell
        // would run, so it is also read as a list.
        if (redirection == "<<<") addList(token.value, depth + 1);
        redirection.reset();
      } else if (!next || !next->isOperator || next->start != token.end() || !isDescriptor(token, *next)) {
        const bool marked = token.raw.starts_with("$'") || token.raw.starts_with("$\"");
        words.push_back(token.value.substr(marked ? 1 : 0));
      }
    }
    addWords(words, depth);
  }

  void addWords(Words words, int depth, bool nested = false) {
    // "if ! A=1 rm a" loses three words before "rm" stands in the program's place.
    while (!words.empty() && (isKeyword(words[0]) || !permissions::assignedName(words[0]).empty()))
      words = words.subspan(1);
    if (words.empty()) return;
    std::vector<std::string> plain(words.begin(), words.end());
    add(fmt::format("{}", fmt::join(plain, " ")));
    const std::size_t slash = plain[0].rfind('/');
    if (slash != std::string::npos) {
      // "/bin/rm a" is added as it is and as "rm a"; from here on the program goes by its bare
      // name.
      plain[0].erase(0, slash + 1);
      add(fmt::format("{}", fmt::join(plain, " ")));
    }
    const std::string& program = plain[0];
    const Words arguments = words.subspan(1);
    if (runsScripts(program)) {
      for (const std::string_view argument : arguments) {
        addList(argument, depth + 1);
        // The script may be a part of the word: -c'rm a', --command='rm a', alias b='rm a'
        if (argument.size() > 2 && argument[0] == '-') addList(argument.substr(2), depth + 1);
        if (const auto equals = argument.find('='); equals != argument.npos)
          addList(argument.substr(equals + 1), depth + 1);
      }
      // In "eval rm a" no single word holds the whole command, so the words are joined as eval
      // itself does.
      if (program == "eval") addList(fmt::format("{}", fmt::join(arguments, " ")), depth + 1);
    }
    // A nested call needs no loop, because the outer one tries every later start itself: for "sudo
    // env rm a" these are "env rm a", "rm a" and "a". Scripts are handled above this line, so
    // "sudo sh -c 'rm a'" still gives "rm a".
    if (nested || !startsOthers(program)) return;
    // Which word is the command depends on the program's options: each may be.
    for (std::size_t i = commandAfter(program, arguments); i < arguments.size() && mayGoOn(depth); ++i) {
      if (arguments[i].starts_with('-')) continue;
      addWords(arguments.subspan(i), depth, true);
      // xargs and parallel put words from their input behind the command, so "xargs rm" gives "rm"
      // and also "rm" with a space after it.
      if (isOneOf(program, {"xargs", "parallel", "entr"}))
        add(fmt::format("{} ", fmt::join(arguments.subspan(i), " ")));
    }
  }

  std::size_t bytes_ = 0;
};

}  // namespace

CommandParts commandParts(std::string_view command) {
  Collector collector;
  collector.addList(shellSyntax::joinContinuations(command), 0);
  return std::move(collector.parts);
}

}  // namespace tarv::permissions
