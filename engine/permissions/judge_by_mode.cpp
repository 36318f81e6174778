#include "engine/permissions/judge_by_mode.h"

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/permissions/command_check.h"
#include "engine/permissions/file_scope.h"

namespace tarv::permissions {
namespace {

constexpr std::string_view gitRefusal =
    "tarv did not run this git command. It could not run git here with every program this repository's "
    "config names turned off, and plain git could start them. Inspect files with read_file, glob_files or "
    "grep_files, or ask the user to run git themselves.";

// Whether the model may write what a shell runs before each command.
bool mayWriteStartFiles(std::span<const std::string> writable, bool clean) {
  std::vector<std::string> files;
  if (const auto file = env::get("BASH_ENV")) files.emplace_back(*file);
  if (!clean) {
    const std::string home = env::homeDir().value_or("/");
    const std::string zsh(env::get("ZDOTDIR").value_or(home));
    files.insert(files.end(), {home, zsh});
    for (const char* name : {".bash_profile", ".bash_login", ".profile", ".bashrc"})
      files.push_back(paths::join({home, name}));
    for (const char* name : {".zshenv", ".zprofile", ".zshrc", ".zlogin"})
      files.push_back(paths::join({zsh, name}));
  }
  return std::ranges::any_of(files, [&](const std::string& file) {
    const auto real = fs::realPath(file);
    return real && liesInAny(writable, *real);
  });
}

std::optional<PermissionDecision> judgeCommand(const CallSubject& subject,
                                               std::span<const std::string> writable, bool automatic) {
  if (subject.rule.kind().starts_with("monitor:scheduled:")) return std::nullopt;
  if (const auto& request = subject.shell) {
    // Start-up files may have given a name another meaning.
    if (request->tty || request->shell || request->profile == shell::CommandProfile::user)
      return std::nullopt;
    if (request->profile && !automatic) return std::nullopt;
  }
  auto check = checkCommand(subject.command, subject.folder, writable);
  using enum CommandCheck::Verdict;
  if (check.verdict == readOnly || (check.verdict == knownSafe && automatic)) {
    // Reading needs nothing of the user's shell; "node -v" depends on it.
    const bool clean = check.verdict == readOnly ||
                       (subject.shell && subject.shell->profile == shell::CommandProfile::clean);
    if (mayWriteStartFiles(writable, clean)) return std::nullopt;
    return PermissionDecision{.source = GrantSource::autoClassifier,
                              .unasked = UnaskedCommand{std::move(check.command), clean}};
  }
  if (automatic && check.reason == RiskReason::unsafeGit && check.verdict == unsettled)
    return PermissionDecision{.outcome = PermissionOutcome::policyDenied,
                              .failureText = std::string(gitRefusal)};
  return std::nullopt;
}

}  // namespace

std::optional<PermissionDecision> judgeByMode(const ToolDef& tool, const CallSubject& subject,
                                              std::span<const std::string> writable, PermissionMode mode) {
  const bool automatic = mode == PermissionMode::automatic;
  // What the client runs can't be put into a safer form first.
  if (!subject.command.empty() && tool.kind == ToolKind::hostTool) return std::nullopt;
  if (!subject.command.empty()) return judgeCommand(subject, writable, automatic);
  // What an approved command writes may be read, and the command ended.
  const bool observes =
      (subject.shell && subject.shell->chars.empty()) || (tool.name() == "monitor" && subject.grant.empty());
  // The user attached the images that a call names by their numbers.
  const bool attached = tool.kind == ToolKind::vision && subject.rule.parts.empty();
  if (observes || attached || (automatic && tool.asksOutsideAuto) ||
      (!tool.asksOutsideAuto && !tool.needsReview))
    return allow(GrantSource::autoMode);
  return std::nullopt;
}

}  // namespace tarv::permissions
