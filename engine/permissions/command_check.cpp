#include "engine/permissions/command_check.h"

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/permissions/command_tables.h"
#include "engine/permissions/file_scope.h"
#include "engine/permissions/shell_words.h"
#include "engine/shell/launch.h"
#include "native/folders.h"

namespace tarv::permissions {
namespace {

constexpr std::size_t maxCommandBytes = 8192, mostStages = 8;

// To check signatures and to reach a remote.
constexpr std::string_view gitStarts[] = {"gpg", "gpgsm", "ssh-keygen", "ssh"};

constexpr std::string_view reasonNames[] = {"filesystem_write",
                                            "network_access",
                                            "process_or_system",
                                            "background_process",
                                            "dynamic_shell",
                                            "unsupported_shell",
                                            "unsupported_platform",
                                            "unsupported_input_redirect",
                                            "unsupported_argument",
                                            "command_owned_input",
                                            "unknown_command",
                                            "planning_failure",
                                            "unsafe_git"};

std::vector<std::string> valuesOf(std::span<const permissions::ShellToken> tokens) {
  std::vector<std::string> values;
  for (const permissions::ShellToken& token : tokens) values.push_back(token.value);
  return values;
}

// The first byte that makes more of the text than words and pipes.
std::optional<RiskReason> scan(std::string_view text) {
  char quote = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i], next = i + 1 < text.size() ? text[i + 1] : '\0';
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
      case '&':
        return next == '>' ? RiskReason::filesystemWrite : RiskReason::unsupportedShell;
      case '<':
        return next == '&' || next == '<' ? RiskReason::unsupportedShell
               : next == '('              ? RiskReason::dynamicShell
               : next == '>'              ? RiskReason::filesystemWrite
                                          : RiskReason::unsupportedInputRedirect;
      case '>':
        return RiskReason::filesystemWrite;
      case '|':
        if (next == '|') return RiskReason::unsupportedShell;
        break;
      default:
        break;
    }
  }
  return quote ? std::optional(RiskReason::unsupportedShell) : std::nullopt;
}

class Checker {
 public:
  Checker(std::string_view folder, std::span<const std::string> writable)
      : folder_(folder), writable_(writable) {}

  // Nothing: a pipeline of programs that only read.
  std::optional<RiskReason> pipelineRisk(std::string_view command) const {
    command = text::trim(command, " \t\n");
    if (command.empty()) return RiskReason::unknownCommand;
    if (command.size() > maxCommandBytes) return RiskReason::unsupportedArgument;
    if (command.contains('\r')) return RiskReason::unsupportedShell;
    if (auto risk = scan(command)) return risk;
    const auto tokens = permissions::tokenize(command);
    if (!tokens) return RiskReason::unsupportedShell;

    bool git = false;
    std::size_t stages = 0;
    for (std::span<const permissions::ShellToken> rest = *tokens;;) {
      const auto pipe = std::ranges::find(rest, true, &permissions::ShellToken::isOperator);
      const auto stage = rest.first(static_cast<std::size_t>(pipe - rest.begin()));
      if (stage.empty()) return RiskReason::unsupportedShell;
      if (++stages > mostStages) return RiskReason::processOrSystem;
      const auto words = valuesOf(stage);
      if (auto risk = stageRisk(words)) return risk;
      if (isReplaced(words[0])) return RiskReason::planningFailure;
      git |= words[0] == "git";
      if (pipe == rest.end()) break;
      if (pipe->value != "|") return RiskReason::unsupportedShell;
      rest = rest.subspan(stage.size() + 1);
    }
    if (shell::parseShellName(native::loginShell()) == shell::ShellKind::powerShell)
      return RiskReason::unsupportedPlatform;
    if (git && !gitStartsOnlyItself(folder_, GitUse::read, writable_)) return RiskReason::unsafeGit;
    return std::nullopt;
  }

  // Commands joined by "&&", each of them one that auto mode knows.
  bool isKnownSafe(std::string_view command) const {
    for (std::size_t i = 0; i < command.size(); ++i) {
      const char c = command[i], next = i + 1 < command.size() ? command[i + 1] : '\0';
      if (static_cast<unsigned char>(c) >= 0x80 || std::string_view("#$()@`{}").contains(c)) return false;
      if (c == '\\' && !text::isNameChar(next) && next != '.') return false;
    }
    command = text::trim(command, " \t");
    if (command.empty() || command.size() > maxCommandBytes || command.find_first_of("\n\r") != command.npos)
      return false;
    const auto tokens = permissions::tokenize(command);
    if (!tokens) return false;
    for (std::span<const permissions::ShellToken> rest = *tokens;;) {
      const auto join = std::ranges::find(rest, "&&", &permissions::ShellToken::raw);
      if (!isKnownSafePart(rest.first(static_cast<std::size_t>(join - rest.begin())))) return false;
      if (join == rest.end()) break;
      rest = std::span(join + 1, rest.end());
    }
    return shell::parseShellName(native::loginShell()) != shell::ShellKind::powerShell;
  }

 private:
  bool isKnownSafePart(std::span<const permissions::ShellToken> part) const {
    // "2>&1" at the end writes nowhere else.
    if (part.size() > 3) {
      const auto end = part.last(3);
      if (end[0].raw == "2" && end[1].raw == ">&" && end[2].raw == "1" && end[0].end() == end[1].start)
        part = part.first(part.size() - 3);
    }
    const bool plain = std::ranges::all_of(part, [](const permissions::ShellToken& token) {
      return !token.isOperator && token.raw.find_first_of("\n\r#$()*;?[^`{}~!") == std::string_view::npos;
    });
    if (part.empty() || !plain) return false;
    const auto words = valuesOf(part);
    if (isReplaced(words[0])) return false;
    switch (knownSafeCommand(words)) {
      case SafeCommand::no:
        return false;
      case SafeCommand::yes:
        return true;
      case SafeCommand::gitRead:
        return gitStartsOnlyItself(folder_, GitUse::readAsSetUp, writable_);
      case SafeCommand::gitFetch:
        return gitStartsOnlyItself(folder_, GitUse::fetch, writable_);
    }
    return false;
  }

  // Whether this program, or one that it starts, is the model's or the repository's.
  bool isReplaced(std::string_view program) const {
    const auto found = [&](std::string_view name) { return isFoundInWritable(name); };
    if (program == "git" && std::ranges::any_of(gitStarts, found)) return true;
    return found(program) || (program == "npm" && found("node"));
  }

  // Whether the search path finds a program where the model may have written it, or a link to it.
  bool isFoundInWritable(std::string_view program) const {
    const std::string_view path = env::get("PATH").value_or("");
    if (path.ends_with(':')) return true;  // the folder where the command runs
    for (std::string_view rest = path; !rest.empty();) {
      const std::string_view entry = text::next(rest, ':');
      if (!paths::isAbsolute(entry)) return true;
      const std::string file = paths::join({entry, program});
      if (!fs::exists(fs::here, file)) continue;
      const auto place = fs::realPath(entry), real = fs::realPath(file);
      return !place || !real || liesInAny(writable_, *place) || liesInAny(writable_, *real);
    }
    return false;
  }

  std::string_view folder_;
  std::span<const std::string> writable_;
};

}  // namespace

std::string_view riskReasonName(RiskReason reason) {
  return reasonNames[static_cast<std::size_t>(reason)];
}

CommandCheck checkCommand(std::string_view command, std::string_view folder,
                          std::span<const std::string> writable) {
  const Checker checker(folder, writable);
  const auto risk = checker.pipelineRisk(command);
  if (!risk) return {.verdict = CommandCheck::Verdict::readOnly};
  if (risk != RiskReason::unsafeGit && checker.isKnownSafe(command))
    return {.verdict = CommandCheck::Verdict::knownSafe};
  return {.reason = *risk};
}

}  // namespace tarv::permissions
