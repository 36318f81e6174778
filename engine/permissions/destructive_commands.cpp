/*
 * Looks in a shell command line for commands that remove files or throw away version control
 * state. The line is split at separators outside quotes, and each simple command is stripped of
 * leading assignments and of sudo, doas or su before its program and arguments are judged. The
 * first finding stands, provided the rest of the line can be read too. An empty finding therefore
 * means either that nothing known was seen or that the text could not be followed.
 */
#include "engine/base/text/text.h"
#include "engine/permissions/shell_commands.h"
#include "engine/permissions/shell_syntax.h"

namespace tarv::shellCommands {
namespace {

using shellSyntax::joinWordContinuations;
using text::isOneOf;
using Finding = std::optional<DestructiveKind>;

// The words of one simple command after its name.
class Arguments {
 public:
  // Keeps views into the command, which must outlive it. A copy has its own position: functions
  // that take Arguments by value leave the caller's place alone, while gitSubcommand takes a
  // reference so that judgeGit goes on behind the subcommand.
  Arguments(std::string_view command, std::size_t at, bool multiDigit)
      : command_(command), at_(at), multiDigit_(multiDigit) {}

  std::optional<std::string> next() {
    const auto word = shellSyntax::nextArgumentWord(command_, at_, multiDigit_);
    if (!word) return std::nullopt;
    start_ = word->start;
    at_ = word->end;
    raw_ = word->text;
    return joinWordContinuations(word->text);
  }
  std::string_view raw() const { return raw_; }
  // Starts at the last word itself, not after it, so that a command behind sudo keeps its name.
  std::string_view fromHere() const { return command_.substr(start_); }  // the last word and what follows

 private:
  std::string_view command_, raw_;
  std::size_t at_, start_ = 0;
  bool multiDigit_;
};

// "/bin/rm" and "rm" both give "rm". Trailing separators go first, or the name after the last one
// would be empty.
std::string programName(std::string word) {
  while (word.size() > 1 && (word.ends_with('/') || word.ends_with('\\'))) word.pop_back();
  const std::size_t slash = word.find_last_of("/\\");
  return slash == word.npos ? word : word.substr(slash + 1);
}

// Needs an operand: "rm -rf" alone finds nothing. Words are read in order, so --help counts only
// before the first operand. After "--" the next word is a file even if it begins with a dash, and
// so is a lone "-".
Finding judgeFileRemoval(std::string_view program, Arguments arguments) {
  if (!isOneOf(program, {"rm", "rmdir", "unlink", "shred"})) return std::nullopt;
  while (const auto word = arguments.next()) {
    if (*word == "--help" || *word == "--version") return std::nullopt;
    if (*word == "--") return arguments.next() ? Finding(DestructiveKind::removesFiles) : std::nullopt;
    // Without this the 3 in "shred -n 3" would pass for a file.
    const bool takesValue =
        program == "shred" && isOneOf(*word, {"-n", "-s", "--iterations", "--size", "--random-source"});
    if (takesValue) {
      if (!arguments.next()) return std::nullopt;
    } else if (*word == "-" || !word->starts_with('-')) {
      return DestructiveKind::removesFiles;
    }
  }
  return std::nullopt;
}

// Past git's own options to its subcommand; nothing when one of them is not known.
std::optional<std::string> gitSubcommand(Arguments& arguments) {
  while (auto word = arguments.next()) {
    if (*word == "--") return arguments.next();
    if (!word->starts_with('-')) return word;
    if (isOneOf(*word, {"-C", "-c", "--git-dir", "--work-tree", "--namespace", "--config-env"})) {
      if (!arguments.next()) return std::nullopt;
      continue;
    }
    const bool attached =
        ((word->starts_with("-C") || word->starts_with("-c")) && !word->starts_with("--")) ||
        std::ranges::any_of(std::initializer_list<std::string_view>{"--git-dir=", "--work-tree=",
                                                                    "--namespace=", "--config-env="},
                            [&](std::string_view option) { return word->starts_with(option); });
    // An unknown option might take the next word as its value, so the subcommand can no longer be
    // told and the search ends.
    if (!attached && !isOneOf(*word, {"--bare", "--no-replace-objects", "--literal-pathspecs",
                                      "--glob-pathspecs", "--noglob-pathspecs", "--icase-pathspecs",
                                      "--no-optional-locks", "--no-pager", "--paginate", "-p", "-P"}))
      return std::nullopt;
  }
  return std::nullopt;
}

Finding judgeGit(Arguments arguments) {
  const auto subcommand = gitSubcommand(arguments);
  if (!subcommand) return std::nullopt;
  const bool cleans = *subcommand == "clean";
  bool help = false, hard = false, dryRun = false, operand = false, options = true;
  // Only h and n matter in a cluster such as "-fdn"; the other letters don't change the verdict.
  const auto readLetters = [&](std::string_view letters) {
    help |= letters.contains('h');
    dryRun |= letters.contains('n');
  };
  while (const auto found = arguments.next()) {
    const std::string& word = *found;
    const bool cluster = word.size() >= 2 && word[0] == '-' && word[1] != '-';
    if (!options || !word.starts_with('-')) {
      operand = true;
    } else if (word == "--") {
      options = false;
    } else if (const std::size_t exclude = cleans && cluster ? word.find('e') : word.npos;
               exclude != word.npos) {
      // In git clean, e takes a pattern, so only the letters before it are flags. "-fenode" gives
      // f with the pattern "node", whose n is no dry run; with "-fe" the pattern is the next word.
      readLetters(std::string_view(word).substr(1, exclude - 1));
      if (exclude + 1 == word.size() && !arguments.next()) return std::nullopt;
    } else if (cleans && word == "--exclude") {
      if (!arguments.next()) return std::nullopt;
    } else if (cleans && word == "--exclude=") {
      return std::nullopt;
    } else if (word == "--help" || word == "--version") {
      help = true;
    } else if (word == "--hard") {
      hard = true;
    } else if (word == "--dry-run") {
      dryRun = true;
    } else if (!cleans && word == "--pathspec-from-file") {
      if (!arguments.next()) return std::nullopt;
      // The paths stand in a file, so git rm has something to remove although no operand is on the
      // line.
      operand = true;
    } else if (constexpr std::string_view list = "--pathspec-from-file="; !cleans && word.starts_with(list)) {
      operand |= word.size() > list.size();
    } else if (cluster) {
      readLetters(std::string_view(word).substr(1));
    }
  }
  if (help) return std::nullopt;
  if (*subcommand == "reset" && hard) return DestructiveKind::discardsVersionControlState;
  // clean needs neither an operand nor -f to count, while rm counts only with an operand. A dry
  // run clears both, but not the hard reset above.
  if ((cleans || (*subcommand == "rm" && operand)) && !dryRun) return DestructiveKind::removesFiles;
  return std::nullopt;
}

// The text that "su -c" gives to a shell.
std::optional<std::string> innerCommand(Arguments arguments) {
  for (auto word = arguments.next(); word; word = arguments.next()) {
    if (*word != "-c") continue;
    if (!arguments.next()) return std::nullopt;
    // The raw word is needed here because its quotes decide how the inner text is read: single
    // quotes keep everything literally, double quotes resolve some escapes.
    std::string_view text = arguments.raw();
    if (text.starts_with('\'')) {
      const std::size_t end = text.find('\'', 1);
      return end == text.npos ? std::nullopt : std::optional(std::string(text.substr(1, end - 1)));
    }
    if (!text.starts_with('"')) return std::string(text);
    std::string inner;
    for (std::size_t i = 1; i < text.size(); ++i) {
      if (text[i] == '"') return inner;
      if (text[i] == '\\' && i + 1 < text.size()) {
        const char next = text[++i];
        if (next == '\n') continue;
        // Between double quotes a backslash escapes only these four characters and stays in the
        // text before others, so \" becomes a quote but \t remains two characters. Before a
        // newline both vanish.
        if (!std::string_view("\"$\\`").contains(next)) inner += '\\';
      }
      inner += text[i];
    }
    return std::nullopt;
  }
  return std::nullopt;
}

// Of sudo behind sudo, and of scripts within scripts.
constexpr int deepest = 16;

Finding judgeInnerCommand(const std::string& text, bool multiDigit, int depth);

Finding judgeSimpleCommand(std::string_view command, bool multiDigit, int depth = 0) {
  // Ends the recursion on nested wrappers: depth 16 is still judged, 17 is not.
  if (depth > deepest) return std::nullopt;
  Arguments arguments(command, 0, multiDigit);
  auto word = arguments.next();
  while (word && setsVariable(*word)) word = arguments.next();
  if (!word) return std::nullopt;
  if (*word == "su") {
    const auto inner = innerCommand(arguments);
    if (!inner) return std::nullopt;
    const Finding found = judgeInnerCommand(*inner, multiDigit, depth + 1);
    // When the first reading finds nothing and multiDigit was off, the text is judged once more
    // with it on; a finding from either is enough.
    return found || multiDigit ? found : judgeInnerCommand(*inner, true, depth + 1);
  }
  if (*word == "sudo" || *word == "doas") {
    Arguments options = arguments;
    while (const auto option = options.next()) {
      if (setsVariable(*option)) continue;
      if (*option == "--") {
        if (!options.next()) break;
        return judgeSimpleCommand(options.fromHere(), multiDigit, depth + 1);
      }
      if (!option->starts_with('-')) return judgeSimpleCommand(options.fromHere(), multiDigit, depth + 1);
      // These options take the next word as their value. In "sudo -u root rm f" it must be
      // skipped, or root would pass for the command.
      if (isOneOf(*option, {"-u", "-g", "-h", "-p", "-C", "-T", "-U", "--user", "--group", "--host",
                            "--prompt", "--close-from", "--command-timeout", "--other-user"}))
        options.next();
    }
    return std::nullopt;
  }
  const std::string program = programName(std::move(*word));
  return program == "git" ? judgeGit(arguments) : judgeFileRemoval(program, arguments);
}

// Only its first simple command.
Finding judgeInnerCommand(const std::string& text, bool multiDigit, int depth) {
  const std::string joined = shellSyntax::joinContinuations(text);
  // Skips blank lines, comments and lines that only set variables. "# note" followed by a line "rm
  // f" thus comes to "rm f".
  for (std::string_view rest = joined;;) {
    rest = text::trim(rest, " \t\n");
    if (rest.empty()) return std::nullopt;
    std::size_t end = 0;
    bool commandFound = false;
    for (;;) {
      while (end < rest.size() && (rest[end] == ' ' || rest[end] == '\t')) ++end;
      if (end == rest.size() || std::string_view("\n#;&|()").contains(rest[end])) break;
      const auto next = shellSyntax::scanWord(rest, end, shellSyntax::ScanMode::argumentWord);
      // A scan that doesn't move forward has to end here too, or the loop would never finish.
      if (!next || *next == end) return std::nullopt;
      commandFound |= !setsVariable(joinWordContinuations(rest.substr(end, *next - end)));
      end = *next;
    }
    const std::string_view command = rest.substr(0, end);
    if (shellSyntax::hasHereDocument(command)) return std::nullopt;
    if (commandFound) return judgeSimpleCommand(command, multiDigit, depth);
    // Assignments alone lead on to the next line only when a newline or a comment ends them; any
    // other separator ends the search.
    if (end == rest.size() || (rest[end] != '\n' && rest[end] != '#')) return std::nullopt;
    const std::size_t line = rest.find('\n', end);
    if (line == rest.npos) return std::nullopt;
    rest.remove_prefix(line + 1);
  }
}

}  // namespace

Finding findDestructiveCommand(std::string_view command) {
  Finding found;
  char quote = 0;
  bool inWord = false;
  std::size_t start = 0;
  const auto judge = [&](std::size_t end) {
    if (!found) found = judgeSimpleCommand(command.substr(start, end - start), false);
  };
  for (std::size_t i = 0; i < command.size(); ++i) {
    const char c = command[i];
    if (quote == '\'') {
      if (c == '\'') quote = 0;
    } else if (c == '$' || c == '`') {
      // What an expansion yields can't be known from the text, so the whole line gets no finding,
      // even if an earlier command had one. Single quotes were handled above, since nothing
      // expands in them.
      return std::nullopt;
    } else if (c == '\\') {
      if (++i == command.size()) return std::nullopt;
      // An escaped newline joins lines and begins no word, so a # right after it can still open a
      // comment.
      inWord |= command[i] != '\n';
    } else if (quote == '"') {
      if (c == '"') quote = 0;
    } else if (c == '\'' || c == '"') {
      quote = c;
      inWord = true;
    } else if (std::string_view("()<>{}").contains(c)) {
      return std::nullopt;
    } else if (c == '#' && !inWord) {
      judge(i);
      // Stops on the newline, which the loop then steps over. Without one, start ends up past the
      // end and the last judge is not called again.
      i = std::min(command.find('\n', i), command.size());
      start = i + 1;
    } else if (c == '\n' || c == ';' || c == '&' || c == '|') {
      // "&&" and "||" pass here twice; the empty command between their characters has no words and
      // finds nothing.
      judge(i);
      start = i + 1;
      inWord = false;
    } else {
      inWord = c != ' ' && c != '\t';
    }
  }
  if (quote != 0) return std::nullopt;
  if (start < command.size()) judge(command.size());
  return found;
}

}  // namespace tarv::shellCommands
