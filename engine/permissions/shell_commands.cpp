/*
 * Finds the command that stands behind a chain of environment assignments and wrapper programs,
 * working on the text alone. stripWrappers reads it word by word through shellSyntax::nextWord and
 * compares each word with fixed names, while the small predicates decide which assignments and
 * durations it may pass. The views it returns point into the caller's text, which must therefore
 * outlive them. A word that is not recognised counts as the command itself; a recognised prefix
 * with unexpected operands makes the function give the text back with its prefixes still on.
 */
#include "engine/permissions/shell_commands.h"

#include "engine/base/text/text.h"
#include "engine/permissions/shell_syntax.h"
#include "engine/permissions/shell_words.h"

namespace tarv::shellCommands {
namespace {

using shellSyntax::joinWordContinuations;
using shellSyntax::ShellWord;

using text::isOneOf;

constexpr std::string_view blanks = " \t\n";

// The lambda eats digits from the front of `word`, so each step sees what the one before left:
// "1.5m" shrinks to ".5m", "5m" and "m". Digits are needed on both sides of a point, which rules
// out "10." and ".5", and no more than one unit letter may remain.
bool isDuration(std::string_view word) {
  const auto digits = [&] {
    const std::size_t count = std::min(word.find_first_not_of("0123456789"), word.size());
    word.remove_prefix(count);
    return count > 0;
  };
  if (!digits()) return false;
  if (word.starts_with('.')) {
    word.remove_prefix(1);
    if (!digits()) return false;
  }
  return word.empty() || isOneOf(word, {"s", "m", "h", "d"});
}

}  // namespace

bool setsVariable(std::string_view word) {
  const std::string_view name = permissions::assignedName(word);
  // Only lower-case letters rule a name out; digits and underscores pass. stripWrappers therefore
  // takes "lang=C" for the command and stops there.
  return !name.empty() && std::ranges::none_of(name, text::isLower);
}

bool isGrepFamily(std::string_view name) {
  return isOneOf(name, {"grep", "egrep", "fgrep", "rg", "ag"});
}

bool isSafeEnvAssignment(std::string_view word) {
  const std::size_t equals = word.find('=');
  // The text before the first "=" must equal an entry exactly: "CI+=x" is looked up as "CI+" and
  // fails.
  return equals != word.npos && isOneOf(word.substr(0, equals), {"CI",
                                                                 "NODE_ENV",
                                                                 "BUN_ENV",
                                                                 "DENO_ENV",
                                                                 "PYTHONUNBUFFERED",
                                                                 "PYTHONWARNINGS",
                                                                 "RUST_LOG",
                                                                 "RUST_BACKTRACE",
                                                                 "TERM",
                                                                 "COLORTERM",
                                                                 "NO_COLOR",
                                                                 "FORCE_COLOR",
                                                                 "CLICOLOR",
                                                                 "CLICOLOR_FORCE",
                                                                 "LANG",
                                                                 "LC_ALL",
                                                                 "LC_CTYPE",
                                                                 "LC_MESSAGES",
                                                                 "TZ",
                                                                 "CC",
                                                                 "CXX",
                                                                 "AR",
                                                                 "AS",
                                                                 "LD",
                                                                 "CFLAGS",
                                                                 "CXXFLAGS",
                                                                 "CPPFLAGS",
                                                                 "LDFLAGS",
                                                                 "MAKEFLAGS",
                                                                 "CMAKE_BUILD_TYPE"});
}

std::string_view stripWrappers(std::string_view command, bool multiDigit) {
  // `at` moves with every word read, `result` only past whole lines, so giving up halfway returns
  // "nohup FOO=1 ls" complete and not cut after "nohup".
  std::string_view result = command;  // what is known so far
  std::size_t at = std::min(command.find_first_not_of(blanks), command.size());
  bool consumed = false;
  const auto next = [&] {
    auto word = shellSyntax::nextWord(command, at, multiDigit);
    // An empty word marks an operator, a comment or the end of a line. `at` stays before it, so
    // the main loop meets it again and handles it in one place.
    if (word && !word->text.empty()) at = word->end;
    return word;
  };
  const auto textOf = [](const std::optional<ShellWord>& word) {
    return word ? joinWordContinuations(word->text) : std::string();
  };
  for (;; consumed = true) {
    const auto word = next();
    if (!word) return result;
    if (word->text.empty()) {
      if (word->start >= command.size())
        return consumed ? command.substr(std::min(at, command.size())) : result;
      const char stopper = command[word->start];
      // An operator ends the search and stays in the answer: "nohup ; ls" gives "; ls". A line
      // break or a comment only ends the line, and the search goes on in the next one.
      if (stopper != '\n' && stopper != '#') return command.substr(word->start);
      const std::size_t line = command.find('\n', word->start);
      if (line == command.npos) return command.substr(word->start);
      result = command.substr(line + 1);
      at = std::min(command.find_first_not_of(blanks, line), command.size());
      continue;
    }
    const std::string name = textOf(word);
    if (setsVariable(name)) {
      if (!isSafeEnvAssignment(name)) return result;
    } else if (name == "env") {
      const std::string first = textOf(next());
      // One listed assignment must follow directly, so "env -i ls" stays whole. Further
      // assignments are left to the next rounds of the main loop.
      if (!setsVariable(first) || !isSafeEnvAssignment(first)) return result;
    } else if (name == "nice") {
      // The adjustment is optional: "-n 10" takes two words, "-5" one. Anything else is the
      // wrapped command and has to be read again, hence the way back to `before`.
      const std::size_t before = at;
      const std::string option = textOf(next());
      if (option == "-n")
        next();
      else if (option.size() < 2 || option[0] != '-' || !text::isDigit(option[1]))
        at = before;
    } else if (name == "stdbuf") {
      for (std::size_t before = at;; before = at) {
        const std::string option = textOf(next());
        if (!option.starts_with('-')) {
          at = before;
          break;
        }
        // These options have their value in a word of its own, as in "-o L"; in "-oL" it is
        // attached and nothing more is read.
        if (isOneOf(option, {"-i", "-o", "-e", "--input", "--output", "--error"}) && textOf(next()).empty())
          return result;
      }
    } else if (name == "timeout") {
      if (!isDuration(textOf(next()))) return result;
    } else if (!isOneOf(name, {"unbuffer", "nohup", "time"})) {
      // Starts at the word itself, so redirections between the prefixes are left out too: "nohup
      // 2>log ls" gives "ls".
      return command.substr(word->start);
    }
  }
}

}  // namespace tarv::shellCommands
