#include "engine/shell/launch.h"

#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/config/values/value_words.h"
#include "native/folders.h"
#include "native/paths.h"

namespace tarv::shell {

namespace {

constexpr std::string_view fallbackShell = "/bin/bash";

// Aliases and traps of the user's startup files must not change what a command means.
constexpr std::string_view zshGuard =
    "(( ${+functions[builtin]} )) && \\unfunction builtin; \\builtin unsetopt equals; ";
constexpr std::string_view zshTrapGuard = "\\builtin trap - TERM; ";
constexpr std::string_view powerShellStart =
    "try { [Console]::OutputEncoding = [System.Text.UTF8Encoding]::new($false); $OutputEncoding = "
    "[Console]::OutputEncoding } catch {}; ";
constexpr std::string_view powerShellEnd =
    "\n\nif (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE }; exit 1 }";

bool isProgram(std::string_view path) {
  auto info = fs::statTarget(fs::here, path);
  return info && info->isFile() && (info->mode & 0111) != 0;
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
  if (text::equalsIgnoreCase(name, "pwsh") || text::equalsIgnoreCase(name, "powershell"))
    return ShellKind::powerShell;
  return std::nullopt;
}

Result<ShellChoice> defaultChoice(std::string_view loginShell, std::optional<CommandProfile> profile) {
  bool known = paths::isAbsolute(loginShell) && parseShellName(loginShell) && isProgram(loginShell);
  std::string_view path = known ? loginShell : fallbackShell;
  if (!isProgram(path)) return fail(Error::MissingLoginShell);
  return ShellChoice{.path = std::string(path), .profile = profile.value_or(CommandProfile::user)};
}

Result<std::vector<std::string>> commandLine(const ShellChoice& shell, std::string_view folder,
                                             std::string_view command) {
  if (!paths::isAbsolute(shell.path)) return fail(Error::RelativeShellPath);
  auto kind = parseShellName(shell.path);
  if (!kind) return fail(Error::UnsupportedShell);
  bool clean = shell.profile == CommandProfile::clean;
  std::vector<std::string> line{shell.path};
  // Startup files may lead elsewhere, and there the command would do its work, or its damage.
  auto backTo = [&](std::string_view cd) {
    return clean ? "" : fmt::format("\\builtin {} {} || \\builtin exit; ", cd, text::quoteArgument(folder));
  };
  std::string text;
  switch (*kind) {
    case ShellKind::bash:
      if (clean) {
        line.insert(line.end(), {"--noprofile", "--norc", "-c"});
      } else {
        line.insert(line.end(), {"--login", "-O", "expand_aliases", "-c"});
      }
      text = backTo("cd");
      break;
    case ShellKind::zsh:
      if (clean) {
        line.insert(line.end(), {"-f", "-c"});
      } else {
        line.insert(line.end(), {"-l", "-i", "-c"});
      }
      text = zshGuard;
      if (!clean) text += zshTrapGuard;
      text += backTo("cd -q");
      break;
    case ShellKind::powerShell:
      line.insert(line.end(), {"-NoLogo", "-NoProfile", "-NonInteractive", "-Command"});
      text = powerShellStart;
      break;
  }
  text += command;
  if (*kind == ShellKind::powerShell) text += powerShellEnd;
  line.push_back(std::move(text));
  return line;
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

void keepGitToItself(env::Map& variables) {
  // They follow those that the user has set in the same way.
  std::uint64_t count = values::parseWholeNumber(variables["GIT_CONFIG_COUNT"], 1000).value_or(0);
  for (const auto& [key, value] :
       {std::pair("status.submoduleSummary", "false"), {"diff.submodule", "short"}}) {
    variables[fmt::format("GIT_CONFIG_KEY_{}", count)] = key;
    variables[fmt::format("GIT_CONFIG_VALUE_{}", count++)] = value;
  }
  variables["GIT_CONFIG_COUNT"] = std::to_string(count);
}

}  // namespace tarv::shell
