#include "engine/shell/launch.h"

#include <fmt/format.h>

#include <ranges>

#include "engine/base/files/files.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/config/values/value_words.h"
#include "native/folders.h"
#include "native/paths.h"
#include "native/process.h"

namespace tarv::shell {

namespace {

// Aliases and traps of the user's startup files must not change what a command means.
constexpr std::string_view zshGuard =
    "(( ${+functions[builtin]} )) && \\unfunction builtin; \\builtin unsetopt equals; ";
constexpr std::string_view zshTrapGuard = "\\builtin trap - TERM; ";
constexpr std::string_view tellBegin =
    "\\builtin printf '\\001tarv\\002'; \\builtin printf '\\001tarv\\002' >&2; ";
// With "alias rm='rm -i'" nothing would be deleted, and nothing reported.
constexpr std::string_view bashAliasGuard =
    R"(for tarv_a in "${!BASH_ALIASES[@]}"; do \builtin type -P -- "$tarv_a" >/dev/null && )"
    R"(\builtin unalias -- "$tarv_a"; done; \builtin unset tarv_a; )";
constexpr std::string_view zshAliasGuard =
    R"(for tarv_a in "${(@k)aliases}"; do \builtin whence -p -- "$tarv_a" >/dev/null && )"
    R"(\builtin unalias -- "$tarv_a"; done; )"
    R"(for tarv_a in "${(@k)galiases}"; do \builtin unalias -- "$tarv_a"; done; \builtin unset tarv_a; )";
// Read only when the aliases are as they shall be. The command is the first argument.
constexpr std::string_view runArgument = R"(\builtin eval "\builtin shift; $1")";
constexpr std::string_view powerShellStart =
    "try { [Console]::OutputEncoding = [System.Text.UTF8Encoding]::new($false); $OutputEncoding = "
    "[Console]::OutputEncoding } catch {}; ";
constexpr std::string_view powerShellEnd =
    "\n\nif (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE }; exit 1 }";

bool isProgram(std::string_view path) {
  auto info = fs::statTarget(fs::here, path);
  return info && info->isFile() && (info->mode & 0111) != 0;
}

// Login shells set PATH anew. The folders that tarv itself was started with, such as an active environment's,
// stand first again where the start-up files have dropped them.
std::string restorePath() {
  std::vector<std::string_view> folders;
  for (std::string_view rest = env::get("PATH").value_or(""); !rest.empty();) {
    const std::string_view folder = text::next(rest, ':');
    if (paths::isAbsolute(folder)) folders.push_back(folder);
  }
  std::string text;
  for (const std::string_view folder : folders | std::views::reverse) {
    const std::string quoted = text::quoteArgument(folder);
    text += fmt::format(R"(case ":${{PATH}}:" in *:{0}:*) ;; *) PATH={0}:"${{PATH}}";; esac; )", quoted);
  }
  return text;
}

// The session whose command this engine itself is.
std::string parentSession() {
  std::string_view id = env::get("TARV_SESSION_ID").value_or("");
  bool valid = values::isShortName(id, 255) && !text::equalsIgnoreCase(id, "v2");
  return valid ? std::string(id) : "";
}

}  // namespace

std::optional<ShellKind> parseShellName(std::string_view path) {
  std::string_view name = paths::name(path);
  if (name == "bash") return ShellKind::bash;
  if (name == "zsh") return ShellKind::zsh;
  if (name == "sh") return ShellKind::posix;
  if (text::equalsIgnoreCase(name, "pwsh") || text::equalsIgnoreCase(name, "powershell"))
    return ShellKind::powerShell;
  return std::nullopt;
}

Result<ShellChoice> defaultChoice(std::string_view loginShell, std::optional<CommandProfile> profile) {
  // The model writes for these; fish or PowerShell would read its commands otherwise.
  const auto kind = parseShellName(loginShell);
  const bool known = paths::isAbsolute(loginShell) && (kind == ShellKind::bash || kind == ShellKind::zsh);
  ShellChoice choice{.path = std::string(loginShell), .profile = profile.value_or(CommandProfile::user)};
  if (known && isProgram(choice.path)) return choice;
  choice.path = "/bin/bash";
  if (isProgram(choice.path)) return choice;
  choice.path = native::findProgram("bash", env::get("PATH").value_or("")).value_or("/bin/sh");
  if (!isProgram(choice.path)) return fail(Error::MissingLoginShell);
  return choice;
}

bool runsStartupFiles(const ShellChoice& shell) {
  const auto kind = parseShellName(shell.path);
  return shell.profile == CommandProfile::user && (kind == ShellKind::bash || kind == ShellKind::zsh);
}

Result<std::vector<std::string>> commandLine(const ShellChoice& shell, std::string_view folder,
                                             std::string_view command) {
  if (!paths::isAbsolute(shell.path)) return fail(Error::RelativeShellPath);
  const auto kind = parseShellName(shell.path);
  if (!kind) return fail(Error::UnsupportedShell);
  const auto line = [&](std::initializer_list<std::string_view> arguments) {
    std::vector<std::string> all{shell.path};
    all.insert(all.end(), arguments.begin(), arguments.end());
    return all;
  };
  const auto joined = [](auto... parts) { return (std::string() + ... + std::string(parts)); };
  const bool zsh = *kind == ShellKind::zsh;
  if (runsStartupFiles(shell)) {
    // Startup files may lead elsewhere, and there the command would do its work, or its damage.
    const std::string back = fmt::format("\\builtin cd {}{} || \\builtin exit; ", zsh ? "-q " : "",
                                         text::quoteArgument(folder));
    if (zsh) {
      const std::string text =
          joined(zshGuard, zshTrapGuard, tellBegin, restorePath(), zshAliasGuard, back, runArgument);
      return line({"-l", "-i", "-c", text, shell.path, command});
    }
    const std::string text = joined(tellBegin, restorePath(), bashAliasGuard, back, runArgument);
    return line({"--login", "-O", "expand_aliases", "-c", text, shell.path, command});
  }
  switch (*kind) {
    case ShellKind::bash:
      return line({"--noprofile", "--norc", "-c", command});
    case ShellKind::zsh:
      return line({"-f", "-c", joined(zshGuard, command)});
    case ShellKind::powerShell:
      return line({"-NoLogo", "-NoProfile", "-NonInteractive", "-Command",
                   joined(powerShellStart, command, powerShellEnd)});
    case ShellKind::posix:
      break;
  }
  return line({"-c", command});
}

env::Map commandEnvironment(const AgentNames& names) {
  env::Map variables = env::all();
  auto set = [&](const char* name, std::string_view value) {
    if (value.empty()) {
      variables.erase(name);
    } else {
      variables[name] = value;
    }
  };
  set("AI_AGENT", "tarv");
  set("TARV_SESSION_ID", names.session);
  set("TARV_AGENT", names.agent);
  set("TARV_PARENT_SESSION_ID", parentSession());
  set("TARV_BIN", native::ownExecutable());
  variables.erase("TARV_MCP_CALL_SOCKET");
  variables.erase("TARV_MCP_CALL_TOKEN");
  return variables;
}

}  // namespace tarv::shell
