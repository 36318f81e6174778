/*
 * Judges from a command's text whether it may run unasked. Checker first tries it as a pipeline of
 * programs that only read: scan stops at a byte with further meaning, tokenize splits the rest,
 * and each stage is judged by itself. If that fails for another reason than git, the command is
 * tried as known commands joined by "&&". Both tries collect in text_ what is to run, where git
 * stages are replaced by what safeGitCommand gives. Programs are also looked up in PATH, since a
 * name proves nothing where the model may write.
 */
#include "engine/permissions/command_check.h"

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/permissions/command_tables.h"
#include "engine/permissions/file_scope.h"
#include "engine/permissions/shell_words.h"

namespace tarv::permissions {
namespace {

constexpr std::size_t maxCommandBytes = 8192, mostStages = 8;

// To check signatures and to reach a remote.
constexpr std::string_view gitStarts[] = {"gpg", "gpgsm", "ssh-keygen", "ssh"};

// Indexed by the value of RiskReason, so the names must keep the order of the enum, and a new
// reason needs its name at the same place.
constexpr std::string_view reasonNames[] = {
    "filesystem_write",    "network_access",    "process_or_system",          "background_process",
    "dynamic_shell",       "unsupported_shell", "unsupported_input_redirect", "unsupported_argument",
    "command_owned_input", "unknown_command",   "planning_failure",           "unsafe_git"};

std::vector<std::string> valuesOf(std::span<const ShellToken> tokens) {
  std::vector<std::string> values;
  for (const ShellToken& token : tokens) values.push_back(token.value);
  return values;
}

// The first byte that makes more of the text than words and pipes.
std::optional<RiskReason> scan(std::string_view text) {
  char quote = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i], next = i + 1 < text.size() ? text[i + 1] : '\0';
    // Between single quotes a shell gives no byte a meaning but the closing quote. Between double
    // quotes "$" and "`" still start something, so those are looked for below.
    if (quote == '\'') {
      if (c == '\'') quote = 0;
      continue;
    }
    if (quote == '"') {
      if (c == '\n' || c == '\\') return RiskReason::unsupportedShell;
      if (c == '$' || c == '`') return RiskReason::dynamicShell;
      if (c == '"') quote = 0;
      continue;
    }
    switch (c) {
      case '\'':
      case '"':
        quote = c;
        break;
      case '\n':
      case '#':
      case '(':
      case ')':
      case ';':
      case '\\':
      case '{':
      case '}':
      case '!':  // history, in shells that have it here
        return RiskReason::unsupportedShell;
      case '$':
      case '*':
      case '?':
      case '[':
      case '`':
      case '~':
      case '^':  // a pattern in some shells
        return RiskReason::dynamicShell;
      // The next byte decides: "&>" writes a file, while "&" and "&&" are syntax that a pipeline
      // doesn't have.
      case '&':
        return next == '>' ? RiskReason::filesystemWrite : RiskReason::unsupportedShell;
      case '<':
        return next == '&' || next == '<' ? RiskReason::unsupportedShell
               : next == '('              ? RiskReason::dynamicShell
               : next == '>'              ? RiskReason::filesystemWrite
                                          : RiskReason::unsupportedInputRedirect;
      case '>':
        return RiskReason::filesystemWrite;
      // A single pipe goes on. In "ls |& wc" the pipe passes too, but the "&" after it is refused
      // on the next round.
      case '|':
        if (next == '|') return RiskReason::unsupportedShell;
        break;
      default:
        break;
    }
  }
  // A quote still open at the end means that the shell would read on beyond this text.
  return quote ? std::optional(RiskReason::unsupportedShell) : std::nullopt;
}

using Part = std::span<const ShellToken>;

class Checker {
 public:
  Checker(std::string_view folder, std::span<const std::string> writable)
      : folder_(folder), writable_(writable) {}

  CommandCheck check(std::string_view command) {
    using enum CommandCheck::Verdict;
    // The reason of this first try is the one reported, even when the second try fails as well.
    const auto risk = pipelineRisk(text::trim(command, " \t\n"));
    if (!risk) return {.verdict = readOnly, .command = std::move(text_)};
    text_.clear();
    // A git refused as unsafeGit gets no second try. Line breaks are left on here, and isKnownSafe
    // refuses them.
    if (risk != RiskReason::unsafeGit && isKnownSafe(text::trim(command, " \t")))
      return {.verdict = knownSafe, .command = std::move(text_)};
    return {.reason = *risk};
  }

 private:
  // Nothing: a pipeline of programs that only read. Both leave in text_ what may run.
  std::optional<RiskReason> pipelineRisk(std::string_view command) {
    if (command.empty()) return RiskReason::unknownCommand;
    if (command.size() > maxCommandBytes) return RiskReason::unsupportedArgument;
    if (command.contains('\r')) return RiskReason::unsupportedShell;
    // This must come before tokenize, so that the stages below are cut from a text of words,
    // quotes and pipes alone.
    if (auto risk = scan(command)) return risk;
    const auto tokens = tokenize(command);
    if (!tokens) return RiskReason::unsupportedShell;

    std::vector<Part> stages;
    // Each round cuts off the words before the next operator: "ls | wc -l" gives [ls] and [wc,
    // -l]. After a pipe at the very end rest is empty, and so is the next stage, which is refused
    // before words[0] is read.
    for (Part rest = *tokens;;) {
      const auto pipe = std::ranges::find(rest, true, &ShellToken::isOperator);
      stages.push_back(rest.first(static_cast<std::size_t>(pipe - rest.begin())));
      if (stages.back().empty()) return RiskReason::unsupportedShell;
      if (stages.size() > mostStages) return RiskReason::processOrSystem;
      const auto words = valuesOf(stages.back());
      if (auto risk = stageRisk(words)) return risk;
      // Git is left out because addSafeGit puts a command of its own in its place. For other
      // programs the name must lead to a file outside the writable folders.
      if (words[0] != "git" && isReplaced(words[0])) return RiskReason::planningFailure;
      if (pipe == rest.end()) break;
      if (pipe->value != "|") return RiskReason::unsupportedShell;
      rest = rest.subspan(stages.back().size() + 1);
    }
    // The text is built only once the stages have passed. Other programs are copied as written,
    // quotes included, so the shell reads the same words that were judged.
    for (const Part stage : stages) {
      if (!text_.empty()) text_ += " | ";
      if (stage[0].value != "git")
        text_ += sourceOf(command, stage);
      else if (!addSafeGit(stage))
        return RiskReason::unsafeGit;
    }
    return std::nullopt;
  }

  // Commands joined by "&&", each of them one that auto mode knows.
  bool isKnownSafe(std::string_view command) {
    for (std::size_t i = 0; i < command.size(); ++i) {
      const char c = command[i], next = i + 1 < command.size() ? command[i + 1] : '\0';
      // The cast is needed because char may be signed, and bytes from 0x80 up would then be
      // negative. These characters are refused even inside quotes, which is stricter than scan:
      // 'a#b' passes there but not here.
      if (static_cast<unsigned char>(c) >= 0x80 || std::string_view("#$()@`{}").contains(c)) return false;
      if (c == '\\' && !text::isNameChar(next) && next != '.') return false;
    }
    if (command.empty() || command.size() > maxCommandBytes || command.find_first_of("\n\r") != command.npos)
      return false;
    const auto tokens = tokenize(command);
    if (!tokens) return false;
    for (Part rest = *tokens;;) {
      const auto join = std::ranges::find(rest, "&&", &ShellToken::raw);
      if (!text_.empty()) text_ += " && ";
      // On false text_ may hold the parts before this one; check then returns only the reason and
      // drops it.
      if (!addKnownSafe(command, rest.first(static_cast<std::size_t>(join - rest.begin())))) return false;
      if (join == rest.end()) break;
      // After a trailing "&&" the next part is empty, which addKnownSafe refuses.
      rest = std::span(join + 1, rest.end());
    }
    return true;
  }

  bool addKnownSafe(std::string_view command, Part part) {
    // "2>&1" at the end writes nowhere else.
    bool joined = false;
    // More than three tokens are asked for, so that at least one word is left as the command.
    if (part.size() > 3) {
      const auto end = part.last(3);
      // The 2 must touch the ">&": in "ls 2 >&1" it is an argument of ls, and what is redirected
      // is the output.
      joined = end[0].raw == "2" && end[1].raw == ">&" && end[2].raw == "1" && end[0].end() == end[1].start;
      if (joined) part = part.first(part.size() - 3);
    }
    // Operators that are left, pipes among them, refuse the part here, so this way never lets a
    // pipeline through.
    const bool plain = std::ranges::all_of(part, [](const ShellToken& token) {
      return !token.isOperator && token.raw.find_first_of("\n\r#$()*;?[^`{}~!") == std::string_view::npos;
    });
    if (part.empty() || !plain) return false;
    const auto words = valuesOf(part);
    const SafeCommand known = knownSafeCommand(words);
    // A git that reads is not looked for: safeGitCommand() names it.
    if (known == SafeCommand::no || (known != SafeCommand::gitRead && isReplaced(words[0])) ||
        (known == SafeCommand::gitFetch && !fetchStartsOnlyGit(folder_, writable_)))
      return false;
    if (known != SafeCommand::gitRead)
      text_ += sourceOf(command, part);
    else if (!addSafeGit(part))
      return false;
    // The three tokens were cut from part above, so they are put back by hand.
    if (joined) text_ += " 2>&1";
    return true;
  }

  static std::string_view sourceOf(std::string_view command, Part part) {
    return command.substr(part.front().start, part.back().end() - part.front().start);
  }

  bool addSafeGit(Part part) {
    // Only the words after "git" are handed over. The answer replaces the whole stage, and none
    // means that this use of git can't be let through.
    const auto words = valuesOf(part.subspan(1));
    const auto command = safeGitCommand(words, folder_);
    if (command) text_ += *command;
    return command.has_value();
  }

  // Whether this program, or one that it starts, is the model's or the repository's.
  bool isReplaced(std::string_view program) const {
    const auto found = [&](std::string_view name) { return isFoundInWritable(name); };
    // Git may start these helpers itself, so one of them in a writable folder counts as much as a
    // replaced git. npm is likewise a script that node runs.
    if (program == "git" && std::ranges::any_of(gitStarts, found)) return true;
    return found(program) || (program == "npm" && found("node"));
  }

  // Whether the search path finds a program where the model may have written it, or a link to it.
  bool isFoundInWritable(std::string_view program) const {
    const std::string_view path = env::get("PATH").value_or("");
    for (std::string_view rest = path; !rest.empty();) {
      const std::string_view entry = text::next(rest, ':');
      // A relative or empty entry depends on the folder where the command runs, so it counts as
      // writable without a look.
      if (!paths::isAbsolute(entry)) return true;
      const std::string file = paths::join({entry, program});
      // The first entry that has the file decides, as in the shell's own search; later ones no
      // longer matter.
      if (!fs::exists(fs::here, file)) continue;
      // Both places count: the folder, where the file could be exchanged, and the link's target,
      // where it could be rewritten. /usr/local/bin/ls that links to /w/bin/ls is found through
      // the second when /w is writable. A path that can't be resolved counts as replaced.
      const auto place = fs::realPath(entry), real = fs::realPath(file);
      return !place || !real || liesInAny(writable_, *place) || liesInAny(writable_, *real);
    }
    // With "/usr/bin:" rest is empty after the first entry, so the loop never meets the empty one
    // at the end.
    return path.ends_with(':');  // the folder where the command runs comes last
  }

  const std::string folder_;
  // Only a view: the caller's list must outlive the Checker.
  std::span<const std::string> writable_;
  // Moved out by check, so a Checker serves a single command.
  std::string text_;
};

}  // namespace

std::string_view riskReasonName(RiskReason reason) {
  return reasonNames[static_cast<std::size_t>(reason)];
}

CommandCheck checkCommand(std::string_view command, std::string_view folder,
                          std::span<const std::string> writable) {
  return Checker(folder, writable).check(command);
}

}  // namespace tarv::permissions
