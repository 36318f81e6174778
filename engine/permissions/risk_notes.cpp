/*
 * Gives a short note on the risk of a shell command, or on a tool that suits the job better.
 * riskNotes() first looks for a destructive command, in the whole text and then in its parts, and
 * only if there is none does saferTool() look at the first real word.
 */
#include "engine/base/text/text.h"
#include "engine/permissions/command_parts.h"
#include "engine/permissions/shell_commands.h"
#include "engine/permissions/shell_syntax.h"

namespace tarv {
namespace {

// What one of the tools would do better; only for a plain command.
std::string_view saferTool(std::string_view command) {
  // Any of these characters ends the search, even inside quotes: `cat a | sort` gets no hint, as
  // read_file could not replace the whole of it.
  if (command.find_first_of(";&|<>$`\n") != command.npos) return {};
  std::size_t at = 0;
  for (;;) {
    const auto word = shellSyntax::nextWord(command, at, false);
    if (!word || word->text.empty()) return {};
    at = word->end;
    const std::string_view name = word->text;
    // Harmless assignments before the command are passed over, so that the word after them is
    // judged.
    if (shellCommands::isSafeEnvAssignment(name)) continue;
    if (name == "cat" || name == "less" || name == "more") return "safer: use read_file for file inspection";
    if (name == "ls" || name == "find") return "safer: use glob_files for discovery";
    if (shellCommands::isGrepFamily(name)) return "safer: use grep_files for exact local search";
    return {};
  }
}

std::optional<shellCommands::DestructiveKind> kindOf(std::string_view command) {
  const std::string joined = shellSyntax::joinContinuations(text::trim(command, " \t\n;&|()"));
  for (const bool multiDigit : {false, true}) {
    if (auto kind = shellCommands::findDestructiveCommand(shellCommands::stripWrappers(joined, multiDigit)))
      return kind;
  }
  return std::nullopt;
}

// The whole command is tried as it stands before its parts are.
std::optional<shellCommands::DestructiveKind> destructiveKind(std::string_view command) {
  if (auto kind = kindOf(command)) return kind;
  for (std::string part : permissions::commandParts(command).texts) {
    // A variable is a word like others: `rm -rf "$HOME/x"`.
    std::ranges::replace_if(
        part, [](char c) { return c == '$' || c == '{' || c == '}'; }, '_');
    if (auto kind = kindOf(part)) return kind;
  }
  return std::nullopt;
}

}  // namespace

// The note begins with a space, ready to follow other text: `cat a.txt` gives ` (safer: use
// read_file for file inspection)`.
std::string permissions::riskNotes(std::string_view toolName, std::string_view command) {
  if (toolName != "run_command" && toolName != "terminal" && toolName != "shell") return {};
  if (const auto kind = destructiveKind(command))
    return kind == shellCommands::DestructiveKind::removesFiles
               ? " (risk: command may remove files forcefully; safer: inspect targets first)"
               : " (risk: command may discard version-control state; safer: inspect git status first and "
                 "revert only the intended files)";
  const std::string_view hint = saferTool(command);
  return hint.empty() ? std::string() : " (" + std::string(hint) + ")";
}

}  // namespace tarv
