/*
 * Turns a tool call into the texts that permission rules and grants compare. describeSubject sends
 * shell calls, monitors and commands run by the client to helpers of their own and fills in the
 * other subjects itself. The rule text says what the call touches, while the grant adds what else
 * changes its effect and stays empty where nothing may be granted beyond the call. File paths go
 * through addPath, which gathers the names and parent folders that a rule may speak of.
 */
#include "engine/permissions/call_subject.h"

#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/permissions/file_scope.h"
#include "engine/tools/arguments.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/tool_paths.h"

namespace tarv::permissions {
namespace {

// A grant is compared as a text; one that begins like a mark of ours could be taken for another command.
constexpr std::string_view markStart = "@tarv-";

// "." gives back the workspace text untouched, so that commandGrant finds the two equal and adds
// no folder mark. If the path can't be resolved, the folder is put together from the texts alone.
std::string commandFolder(const shell::ShellRequest& request, std::string_view workspace) {
  const std::string_view wanted = request.cwd ? text::trim(*request.cwd) : ".";
  if (wanted == ".") return std::string(workspace);
  auto folder = fs::resolveToolPath(workspace, wanted, env::homeDir(), false);
  if (folder) folder = fs::realPathOfFolder(*folder);  // where the command will run
  return folder ? *folder : paths::resolve({workspace, wanted});
}

// The command with everything that decides what it does beside its text. None with start-up files read anew:
// they may have changed since.
std::string commandGrant(const shell::ShellRequest& request, std::string_view folder,
                         std::string_view workspace) {
  std::string text = request.command;
  // Without this the command "@tarv-folder:1:/::make" would match the grant for make run in "/".
  if (text.starts_with(markStart) || request.reload) return {};
  if (request.profile || request.shell) {
    // A chosen shell's own cleanStart outranks the profile, which counts only when no shell was
    // chosen.
    const bool clean =
        request.shell ? request.shell->cleanStart : request.profile == shell::CommandProfile::clean;
    const std::string path = request.shell ? request.shell->path : "";
    // The length in front of the path marks where it ends, even when it holds colons. A clean
    // profile without a chosen shell gives "@tarv-terminal-env:clean:0:::make".
    text = fmt::format("@tarv-terminal-env:{}:{}:{}::{}", clean ? "clean" : "user", path.size(), path, text);
  }
  // Marks are put on from the inside out: environment, terminal, folder. make on a tty in "/"
  // becomes "@tarv-folder:1:/::@tarv-shell-mode:tty:make". Another order would give the same call
  // another text, which an earlier grant would not match.
  if (request.tty) text.insert(0, "@tarv-shell-mode:tty:");
  if (folder != workspace) text = fmt::format("@tarv-folder:{}:{}::{}", folder.size(), folder, text);
  return text;
}

CallSubject shellSubject(const ToolCall& call, std::string_view workspace) {
  auto request = shell::parseStrict(call.arguments);
  CallSubject subject;
  // Even unreadable arguments keep the names of a command, so rules still see a shell call; the
  // grant stays empty.
  if (!request) {
    subject.rule = {.names = {"bash", "run_command", "shell"}, .text = "", .command = true};
    subject.readable = false;
    return subject;
  }
  if (request->action == shell::ShellAction::run) {
    subject.rule = {.names = {"bash", "run_command", "shell"}, .text = request->command, .command = true};
    subject.folder = commandFolder(*request, workspace);
    subject.grant = commandGrant(*request, subject.folder, workspace);
    subject.command = request->command;
  } else {
    subject.rule = {.names = {"terminal", "shell"}, .text = "shell"};
    // Input to a running session is granted for that session and those exact characters: "y" sent
    // to s1 gives "s1:y".
    subject.grant = fmt::format("{}:{}", request->sessionId, request->chars);
  }
  // The request is moved last because the lines above still read from it.
  subject.shell = std::move(request);
  return subject;
}

CallSubject monitorSubject(const json::Value& arguments, std::string_view workspace) {
  // The text "null", in upper or lower case, counts as a missing member. The views returned point
  // into arguments and hold no copy.
  const auto textOf = [&](std::string_view name) -> std::string_view {
    const std::string* value = json::stringMember(arguments, name);
    return !value || text::equalsIgnoreCase(text::trim(*value), "null") ? std::string_view() : *value;
  };
  CallSubject subject;
  // Actions other than start get a rule but no grant.
  if (textOf("action") != "start") {
    subject.rule = {.names = {"terminal", "monitor", "shell"}, .text = "monitor"};
    return subject;
  }
  const std::string_view every = text::trim(textOf("every"));
  if (const auto command = tools::monitorCommand(arguments)) {
    // The interval becomes part of the first name: " 5m " gives "monitor:scheduled:5m". The plain
    // name "monitor" beside it lets a rule speak of monitors whatever their interval.
    const std::string kind = every.empty() ? "monitor:stream" : fmt::format("monitor:scheduled:{}", every);
    subject.rule = {.names = {kind, "monitor"},
                    .text = *command,
                    .command = true,
                    .refusedAs = {"bash", "run_command", "shell"}};
    if (!command->starts_with(markStart)) subject.grant = *command;
    subject.command = *command;
    subject.folder = workspace;
    return subject;
  }
  // A reminder has no command to compare, so its interval and its untrimmed prompt are framed and
  // hashed. "look" and "look " thus get different grants, and a long prompt still gives a grant of
  // 17 + 64 characters.
  std::string identity;
  for (const std::string_view field : {std::string_view("tarv-reminder-grant-v1"), every, textOf("prompt")})
    writeFramedField(identity, field);
  subject.grant = "monitor:reminder:" + digest::sha256Hex(identity);
  subject.rule = {.names = {subject.grant, "monitor"}, .text = subject.grant, .refusedAs = {"shell"}};
  return subject;
}

// A command that the client runs for the model.
CallSubject clientCommand(const ToolCall& call, std::string_view command, std::string_view folder,
                          std::string_view workspace) {
  CallSubject subject{.rule = {.names = {"bash", "run_command", "shell", call.name},
                               .text = std::string(command),
                               .command = true}};
  subject.command = command;
  // Tool name and folder are in the grant even when the folder is the workspace, unlike in
  // commandGrant. A tool named run with "ls" in /w gives "@tarv-client:run:2:/w::ls".
  subject.folder = paths::resolve({workspace, folder});
  if (!command.starts_with(markStart))
    subject.grant =
        fmt::format("@tarv-client:{}:{}:{}::{}", call.name, subject.folder.size(), subject.folder, command);
  return subject;
}

Result<std::string> fetchedDomain(const std::string& url) {
  const auto parts = url::splitUrl(url);
  if (!parts || parts->hasUserinfo) return fail(Error::InvalidToolArguments);
  std::string domain = "domain:" + url::canonicalHost(parts->host);
  if (!isExactDomain(domain)) return fail(Error::InvalidToolArguments);
  return domain;
}

// Rules see a file under the name that the model wrote and under its real one.
void addPath(RuleSubject& subject, std::string_view workspace, std::string_view path, bool first) {
  path = text::trim(path);  // as the tools do
  const std::string written = paths::resolve({workspace, path});
  const auto real = fs::resolveToolPath(workspace, path, env::homeDir(), true);
  // Where the real path can't be found, the written one stands in for it, and the loop below then
  // meets the same name twice.
  const std::string name = toolPaths::displayPath(workspace, real ? *real : written);
  subject.workspace = workspace;
  if (first) subject.text = name;
  for (std::string part : {name, toolPaths::displayPath(workspace, written)}) {
    // Climbs from the file to its folders, so that a rule for a folder meets the files below it:
    // "src/a.cpp" adds itself and then "src". The climb ends at ".", "/" or an empty text; folders
    // that both names share are added once.
    while (part != "." && part != "/" && !part.empty()) {
      if (std::ranges::find(subject.parts, part) == subject.parts.end()) subject.parts.push_back(part);
      part = std::string(paths::parent(part).value_or(""));
    }
  }
}

}  // namespace

void writeFramedField(std::string& out, std::string_view text) {
  // Eight bytes of length, the highest first: "abc" gets seven zero bytes and a 3. Without the
  // length the fields "ab", "c" and "a", "bc" would join to the same text.
  for (int shift = 56; shift >= 0; shift -= 8) out += static_cast<char>(text.size() >> shift & 0xff);
  out += text;
}

// The order of the exits matters: shell calls have their own strict parser, and the test for a
// null tool must come before the code that reads tool->subjectKind. A subject that no branch
// refines keeps the tool's name as both rule text and grant.
Result<CallSubject> describeSubject(const ToolCall& call, const ToolDef* tool, std::string_view workspace) {
  if (tool && tool->name() == "shell") return shellSubject(call, workspace);
  const std::string& name = call.name;
  CallSubject subject{.rule = {.names = {std::string(tools::activityKindForTool(name)), name}, .text = name},
                      .grant = name};
  if (tool && tool->kind == ToolKind::hostTool && !tool->commandAction.empty()) {
    const auto input = json::parse(call.arguments);
    const std::string_view command = input ? json::textMember(*input, "command") : "";
    // The blank test also guards *input: when the arguments don't parse, command is empty and the
    // right side is never reached.
    if (!text::trim(command).empty() && json::textMember(*input, "action") == tool->commandAction)
      return clientCommand(call, command, json::textMember(*input, "cwd"), workspace);
  }
  if (!tool || tool->kind == ToolKind::hostTool || tool->kind == ToolKind::webSearch) return subject;

  const tools::Arguments arguments(name, call.arguments);  // as the tool reads them
  subject.readable = !arguments.refused();
  // The subject goes back as it stands, with the tool's name as rule text, so that the caller can
  // let the tool explain what is wrong.
  if (!subject.readable) return subject;
  const auto member = [&](std::string_view key) { return json::stringMember(arguments.object(), key); };

  if (name == "monitor") return monitorSubject(arguments.object(), workspace);
  if (name == "web_fetch" || name == "install_skill") {
    const std::string* source = member(name == "web_fetch" ? "url" : "source");
    subject.readable = source != nullptr;
    if (!source) return subject;
    if (name == "web_fetch") {
      // TRY hands the error on, so an address without a usable domain ends the whole call with
      // InvalidToolArguments and gives no subject at all.
      subject.rule.text = TRY(fetchedDomain(*source));
    } else {
      const std::string* skill = member("skill");
      // The skill is part of the text, so a grant for "a/b#c" doesn't cover another skill from the
      // same source.
      subject.rule.text = skill ? *source + "#" + *skill : *source;
    }
    subject.grant = subject.rule.text;
  } else if (name == "vision") {
    subject.rule.refusedAs = {"read"};
    const json::Value* images = arguments.find("paths");
    if (!images) images = arguments.find("image_ids");
    // The grant is the whole list as JSON text, so another image or another order needs a new one.
    // Without either member it is empty.
    subject.grant = images ? json::toText(*images) : std::string();
    if (images && images->array()) {
      for (const json::Value& image : *images->array()) {
        if (image.string()) addPath(subject.rule, workspace, *image.string(), false);
      }
    }
  } else if (tool->subjectKind == SubjectKind::readPath || tool->subjectKind == SubjectKind::searchRoot) {
    const bool reads = tool->subjectKind == SubjectKind::readPath;
    const std::string* path = member("path");
    // A read needs a path, while a search without one starts at the workspace, which the "." below
    // stands for.
    subject.readable = path || !reads;
    // What a rule keeps from read_file, no other tool may show.
    if (reads) subject.rule.refusedAs = {"read"};
    addPath(subject.rule, workspace, path && !text::trim(*path).empty() ? *path : ".", true);
    if (const std::string* pattern = member("pattern"); pattern && name == "glob_files") {
      const std::size_t folder = pattern->substr(0, pattern->find_first_of("*?[{")).rfind('/');
      if (folder != std::string::npos) {
        const std::string named = pattern->substr(0, std::max<std::size_t>(folder, 1));
        // A pattern that starts at the root or at home stands alone; others are joined to the
        // folder that the first addPath left in rule.text.
        const bool elsewhere = named.starts_with('/') || named.starts_with('~');
        addPath(subject.rule, workspace, elsewhere ? named : paths::join({subject.rule.text, named}), false);
      }
    }
    if (const std::string* other = member("other_path")) addPath(subject.rule, workspace, *other, false);
    subject.grant = paths::resolve({workspace, subject.rule.text});
  }
  return subject;
}

}  // namespace tarv::permissions
