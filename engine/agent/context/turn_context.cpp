/*
 * Writes the texts that tell the model about its surroundings. describe fills a Block with
 * labelled lines, either from the facts that a host supplied or by asking this machine for its
 * shell, folders and git state. runtimeContext puts that block first, then the added folders if
 * there are some, and the permission mode last, so the list has two or three entries.
 */
#include "engine/agent/context/turn_context.h"

#include "engine/agent/context/git_facts.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/escape.h"
#include "engine/base/version.h"
#include "engine/shell/launch.h"
#include "native/folders.h"

namespace tarv::turnContext {
namespace {

// Begins with a line break because it is appended to the first text, right after the closing tag,
// and is no entry of its own.
constexpr std::string_view noQuestions =
    "\nRuntime context: this is a noninteractive run with no question UI. When a user-owned decision remains "
    "after inspection, stop and state the blocker and the options in plain text, without recommending one.";
constexpr std::string_view moreFolders =
    "Runtime context: the following additional directories are access-authorized for this run. Relative "
    "paths still resolve from the primary workspace. Their AGENTS.md and other project instructions hold "
    "only for work there, and are given once a tool call reaches them.\n";
constexpr std::string_view askMode =
    "Runtime context: permission mode is ask. Sensitive tool calls may need user approval unless configured "
    "rules or session grants decide them.";
constexpr std::string_view fullAccessMode =
    "Runtime context: permission mode is full access; tarv permission policy is off. Argument validation, "
    "limits, and operating-system permissions still apply.";
constexpr std::string_view autoMode =
    "Runtime context: permission mode is auto. tarv sends each action that rules and grants leave unresolved "
    "to a safety reviewer. A clear result allows only that exact action. A caution or unavailable review "
    "holds only that action and returns advice without ending the turn. Cautions are reused for this turn, "
    "so choose a materially different safe action or explain why no safe path remains. After an unavailable "
    "review, wait, then try the same action again.";

// Gathers lines between an opening and a closing tag. Values are escaped and labels are not, so a
// label has to be fixed text without markup.
class Block {
 public:
  void line(std::string_view label, std::string_view value) {
    text_ += label;
    // A folder named a&b is written as a&amp;b, and a value with a < in it can't be taken for the
    // closing tag.
    xml::writeEscaped(text_, value);
    text_ += '\n';
  }
  void model(const std::optional<SessionBinding>& binding) {
    if (!binding) return;
    // Without a model name only this line is left out; the provider and the settings still follow.
    if (!binding->model.model.empty()) line("model: ", binding->model.model);
    line("provider: ", base::providerName(binding->model.provider));
    line("effort: ", binding->effort.text());
    line("fast_mode: ", binding->fast ? "true" : "false");
    line("ultrafast_mode: ", binding->ultrafast ? "true" : "false");
  }
  // Gives the text away, so it is called once, on a block that is moved from and not used again.
  std::string close() && { return std::move(text_) + "</tarv-turn-context>"; }

 private:
  std::string text_ = "<tarv-turn-context>\n";
};

std::string shellPath() {
  const auto choice = shell::defaultChoice(native::loginShell(), {});
  return choice ? choice->path : "(unavailable)";
}

std::string describe(const TurnContextRequest& request) {
  Block block;
  block.line("tarv_version: ", engineVersion);
  block.line("tarv_channel: ", "stable");
  // With supplied facts the folders, the shell and git are not looked up here, as this machine
  // does not have the workspace. There is no date_here either: the local date of this machine need
  // not be the host's.
  if (const auto& given = request.supplied) {
    block.line("workspace_root: ", given->workspace);
    block.line("current_directory: ", given->currentFolder);
    block.line("operating_system: ", "linux");
    block.line("shell_path: ", "just-bash");
    block.line("date_utc: ", clock::todayUtc());
    block.model(request.model);
    block.line("home_directory: ", given->home);
    block.line("git_available: ", "false");
    block.line("git_worktree: ", "unavailable");
    return std::move(block).close();
  }

  const std::string& root = request.workspace;
  constexpr const char* unavailable = "(unavailable)";
  block.line("workspace_root: ", root.empty() ? unavailable : root);
  // With a workspace both folder lines are the same; without one, the folder that the process runs
  // in is given. The conditional makes a temporary string, which lives until line() has copied it.
  block.line("current_directory: ", root.empty() ? fs::realPath(".").value_or(unavailable) : root);
  block.line("operating_system: ", "linux");
  block.line("shell_path: ", shellPath());
  block.line("date_utc: ", clock::todayUtc());
  block.line("date_here: ", clock::todayHere());
  block.model(request.model);
  block.line("home_directory: ", env::homeDir().value_or("(unknown)"));
  const gitfacts::Facts git = root.empty() ? gitfacts::Facts() : gitfacts::read(root);
  if (git.branch) block.line("git_branch: ", *git.branch);
  // The facts come from git's own files. Finding no mark there does not show that the work tree is
  // unmodified, so the other word is "unknown".
  block.line("git_worktree: ", git.dirty ? "dirty" : "unknown");
  if (git.github) {
    block.line("github_repo: ", git.github->repository);
    block.line("repo_name: ", git.github->name);
    block.line("github_host: ", git.github->host);
  }
  return std::move(block).close();
}

}  // namespace

std::vector<std::string> runtimeContext(const TurnContextRequest& request) {
  std::vector<std::string> texts{describe(request)};
  if (!request.interactive) texts.front() += noQuestions;
  if (!request.addedFolders.empty()) {
    // One text holds all the folders: /a and /b end it with "- /a" and "- /b" on lines of their
    // own. The reference is good only until the next emplace_back, which may move the strings.
    std::string& list = texts.emplace_back(moreFolders);
    for (const std::string& folder : request.addedFolders) list += "- " + xml::escaped(folder) + '\n';
  }
  // A mode that is neither ask nor fullAccess gets the text for auto.
  texts.emplace_back(request.permissionMode == PermissionMode::ask          ? askMode
                     : request.permissionMode == PermissionMode::fullAccess ? fullAccessMode
                                                                            : autoMode);
  return texts;
}

}  // namespace tarv::turnContext
