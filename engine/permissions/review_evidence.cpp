/*
 * Turns a pending action into `key: value` lines for the safety reviewer and notes whether
 * anything was left out. Both evidenceOf functions fill a ReviewEvidence through line() and
 * missing(), which share its text and its flag; once a cut or missing value clears the flag,
 * nothing sets it again. A call is shown as a command, as typed shell input or as a plain tool
 * call, and a prepared file change as a diff.
 */
#include "engine/permissions/review_evidence.h"

#include "engine/base/text/display_text.h"
#include "engine/shell/launch.h"
#include "engine/tools/line_diff.h"
#include "engine/tools/mutation.h"
#include "native/folders.h"

namespace tarv::permissions {
namespace {

void writeEnvironment(ReviewEvidence& evidence, const shell::ShellRequest& request) {
  if (!request.profile && !request.shell) {
    evidence.line("environment", "legacy");
    return;
  }
  const bool clean =
      request.shell ? request.shell->cleanStart : request.profile == shell::CommandProfile::clean;
  evidence.line("environment", clean ? "clean" : "user");
  // A chosen shell wins over the profile, as for `clean` above. The default for the login shell is
  // looked up only when no path came with it.
  std::string path = request.shell ? request.shell->path : "";
  if (path.empty()) {
    const auto choice = shell::defaultChoice(native::loginShell(), request.profile);
    if (choice) path = choice->path;
  }
  if (path.empty())
    evidence.missing("shell");
  else
    evidence.line("shell", path);
  evidence.line("startup_files",
                clean ? "skipped; no aliases or functions from the user startup files apply"
                      : "read first; aliases and functions defined in the user startup files apply and can "
                        "change what the command runs");
}

void writeInput(ReviewEvidence& evidence, const ToolCall& call, const shell::ShellRequest& request,
                std::string_view receiver) {
  evidence.line("action", "shell_input");
  evidence.line("tool", call.name);
  evidence.line("arguments_json", call.arguments);
  // What typed input does depends on the program that reads it, so without a receiver the evidence
  // is incomplete.
  if (receiver.empty()) {
    evidence.missing("receiver");
    return;
  }
  // LATER: the folder in which that command runs, and what it has on its screen.
  evidence.line("receiver_session_id", request.sessionId);
  evidence.line("receiver_launch_command", receiver);
}

// Indexed by the value of the kind: the names must stand in the order of DiffLineKind, and a new
// kind needs one here.
std::string_view rowName(DiffLineKind kind) {
  constexpr std::string_view names[] = {"review[context]", "review[addition]", "review[deletion]",
                                        "review[elision]", "review[notice]"};
  return names[static_cast<std::size_t>(kind)];
}

}  // namespace

void ReviewEvidence::line(std::string_view key, std::string_view value, std::size_t budget) {
  // Sanitized before it is measured, so that the budget holds for what is written. The key is
  // written as it is and must come from the code, not from the call.
  const std::string safe = text::sanitized(value);
  if (safe.size() > budget) complete_ = false;
  text_ += key;
  text_ += ": ";
  text::writeMiddleElided(text_, safe, budget, " ...[evidence omitted]... ");
  text_ += '\n';
}

void ReviewEvidence::missing(std::string_view key) {
  text_ += key;
  text_ += ": [evidence unavailable]\n";
  complete_ = false;
}

ReviewEvidence evidenceOf(const ToolCall& call, const ToolDef* tool, const CallSubject& subject,
                          std::string_view receiver) {
  ReviewEvidence evidence;
  const bool byClient = tool && tool->kind == ToolKind::hostTool;
  // A shell without a command falls through to the input case below.
  if (!subject.command.empty() && (subject.shell || byClient)) {
    evidence.line("action", "command");
    evidence.line("command", subject.command);
    evidence.line("cwd", subject.folder);
    evidence.line("background", byClient ? "true" : "false");
    evidence.line("target_os", "linux");
    if (subject.shell) writeEnvironment(evidence, *subject.shell);
    return evidence;
  }
  if (subject.shell) {
    writeInput(evidence, call, *subject.shell, receiver);
    return evidence;
  }
  evidence.line("action", "tool");
  evidence.line("tool", call.name);
  evidence.line("arguments_json", call.arguments);
  if (tool && tool->schema) evidence.line("schema_json", json::toText(*tool->schema));
  return evidence;
}

ReviewEvidence evidenceOf(const PreparedFileMutation& change) {
  // An absent file is compared as an empty one, so its lines all count as additions; `preimage`
  // tells the two cases apart.
  const lineDiff::ChangeRows rows = lineDiff::compute(change.before.value_or(""), change.after);
  ReviewEvidence evidence;
  evidence.line("action", "prepared_file_mutation");
  evidence.line("tool", change.toolName);
  evidence.line("path", change.target.path);
  evidence.line("preimage", change.before ? "present" : "absent");
  evidence.line("additions", std::to_string(rows.additions));
  evidence.line("deletions", std::to_string(rows.deletions));
  // The lines above do not count against the limit of the rows. With 65536 bytes of rows one more
  // is still written; with 65537 the rest become one missing line.
  const std::size_t start = evidence.text().size();
  for (const DiffLine& row : lineDiff::fold(rows, SIZE_MAX)) {
    if (evidence.text().size() - start > ReviewEvidence::longest) {
      evidence.missing("review_omitted_rows");
      break;
    }
    evidence.line(rowName(row.kind), row.text);
  }
  return evidence;
}

}  // namespace tarv::permissions
