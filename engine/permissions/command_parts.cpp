#include "engine/permissions/command_parts.h"

#include <fmt/ranges.h>

#include "engine/permissions/shell_syntax.h"
#include "engine/permissions/shell_words.h"
#include "engine/permissions/word_tests.h"

namespace tarv::permissions {
namespace {

constexpr int deepest = 8;
constexpr std::size_t mostBytes = 1u << 20;

using shell::isOneOf;
using Words = std::span<const std::string>;

bool isKeyword(std::string_view word) {
  return isOneOf(word,
                 {"!", "{", "}", "if", "then", "elif", "else", "while", "until", "do", "time", "coproc"});
}

// They run the rest of their words as a command.
bool startsOthers(std::string_view program) {
  return isOneOf(program,
                 {"sudo",     "doas",    "env",     "nohup",   "nice",  "ionice",    "timeout", "stdbuf",
                  "unbuffer", "command", "exec",    "builtin", "xargs", "setsid",    "chroot",  "watch",
                  "parallel", "strace",  "busybox", "find",    "fd",    "caffeinate"});
}

// They run one of their words as a script.
bool runsScripts(std::string_view program) {
  return isOneOf(program, {"sh", "bash", "zsh", "dash", "ksh", "fish", "eval", "su", "ssh", "trap", "env",
                           "watch", "parallel", "xargs"});
}

class Collector {
 public:
  // Goes through a list of commands.
  void addList(std::string_view text, int depth) {
    if (!mayGoOn(depth)) return;
    std::size_t start = 0;
    for (std::size_t i = 0; i < text.size();) {
      const char c = text[i];
      if (c == '\\') {
        i += 2;
      } else if (std::string_view("\n;&|()").find(c) != std::string_view::npos) {
        addCommand(text.substr(start, i - start), depth);
        start = ++i;
      } else {
        const auto end = shellSyntax::skipUnit(text, i, shellSyntax::ScanMode::word);
        if (end && *end > i + 1) addSubstitutions(text.substr(i, *end - i), depth + 1);
        i = end.value_or(i + 1);
      }
    }
    if (start < text.size()) addCommand(text.substr(start), depth);
  }

  CommandParts parts;

 private:
  bool mayGoOn(int depth) {
    parts.complete &= depth <= deepest && bytes_ <= mostBytes;
    return parts.complete;
  }

  // What a quoted or expanded piece runs.
  void addSubstitutions(std::string_view piece, int depth) {
    if (piece[0] == '\'' || !mayGoOn(depth)) return;
    if (piece[0] == '`') return addList(piece.substr(1, piece.size() - 2), depth);
    if (piece.starts_with("$(")) return addList(piece.substr(2, piece.size() - 3), depth);
    for (std::size_t i = 1; i < piece.size();) {
      const auto end =
          piece[i] == '\\' ? i + 2 : shellSyntax::skipUnit(piece, i, shellSyntax::ScanMode::doubleQuoted);
      if (end && *end > i + 1 && piece[i] != '\\') addSubstitutions(piece.substr(i, *end - i), depth + 1);
      i = end.value_or(i + 1);
    }
  }

  void add(std::string part) {
    bytes_ += part.size() + 1;
    if (!part.empty()) parts.texts.push_back(std::move(part));
  }

  void addCommand(std::string_view command, int depth) {
    command = text::trim(command);
    if (command.empty()) return;
    add(std::string(command));
    const auto tokens = shell::tokenize(command);
    if (!tokens) return;
    std::vector<std::string> words;
    bool target = false;
    for (const shell::ShellToken& token : *tokens) {
      if (!token.isOperator && !target) words.push_back(token.value);
      target = token.isOperator && shell::redirectionKind(token.value);
    }
    addWords(words, depth);
  }

  void addWords(Words words, int depth, bool nested = false) {
    while (!words.empty() && (isKeyword(words[0]) || !shell::assignedName(words[0]).empty()))
      words = words.subspan(1);
    if (words.empty()) return;
    std::vector<std::string> plain(words.begin(), words.end());
    add(fmt::format("{}", fmt::join(plain, " ")));
    const std::size_t slash = plain[0].rfind('/');
    if (slash != std::string::npos) {
      plain[0].erase(0, slash + 1);
      add(fmt::format("{}", fmt::join(plain, " ")));
    }
    const std::string& program = plain[0];
    const Words arguments = words.subspan(1);
    if (runsScripts(program)) {
      for (const std::string& argument : arguments) addList(argument, depth + 1);
      if (program == "eval") addList(fmt::format("{}", fmt::join(arguments, " ")), depth + 1);
    }
    if (nested || !startsOthers(program)) return;
    // Which word is the command depends on the program's options: each may be.
    for (std::size_t i = 0; i < arguments.size() && mayGoOn(depth); ++i) {
      if (!arguments[i].starts_with('-')) addWords(arguments.subspan(i), depth, true);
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
