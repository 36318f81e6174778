/*
 * Carries a shell call from its JSON arguments to the answer that the model reads.
 * parseShellCall() makes a ShellCall from strict arguments, or a failure that explains them.
 * check() looks for reasons to refuse before anything starts, and run() then starts, follows or
 * stops a command through the context's session registry, which keeps it between calls. Results of
 * the three actions meet in answer(); registry errors become a JSON failure, except cancellation,
 * which goes on to the caller as an error. describeShellCall() works apart from this, on the raw
 * arguments.
 */
#include "engine/shell/shell_tool.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/conversation/tool_context.h"
#include "engine/shell/command_record.h"
#include "engine/shell/prepare_command.h"
#include "engine/shell/sessions.h"
#include "engine/shell/shell_fields.h"
#include "engine/shell/shell_retry.h"
#include "native/folders.h"

namespace tarv::shell {

namespace {

constexpr std::size_t maxAnswerBytes = 16384;
// interact() raises shorter waits to this, so a yield of 0 can't turn following a command into a
// busy loop of calls.
constexpr std::uint32_t minPollMs = 5000;

// {"error":{"tool":"shell","code":…,"retryable":false}}
ToolOutput refusal(std::string_view code) {
  std::string text;
  json::JsonWriter(text)
      .beginObject()
      .key("error")
      .beginObject()
      .member("tool", "shell")
      .member("code", code)
      .member("retryable", false)
      .endObject()
      .endObject();
  return ToolOutput::failure(std::move(text));
}

Result<ToolOutput> refusal(Error error) {
  // Stays an error, so that the caller can tell a cancelled call from a refused one.
  if (error == Error::Cancelled) return fail(error);
  return refusal(errorName(error));
}

class ShellCall final : public ToolRequest {
 public:
  explicit ShellCall(ShellRequest request) : request_(std::move(request)) {}

  std::optional<std::string> check(ToolContext& context) override {
    auto refused = checkRequest(context);
    if (refused) log::trace("permission", "event=shell_refused site=validate reason={}", *refused);
    return refused;
  }

  Result<ToolOutput> run(ToolContext& context) override {
    if (!context.shellSessions) return refusal("unavailable");
    // Asked before the action is looked at, because interact and stop would both search the
    // registry for an id that belongs to the monitor tool.
    if (request_.sessionId.starts_with("mon-")) return monitorNotice();
    switch (request_.action) {
      case ShellAction::run:
        return start(context);
      case ShellAction::interact:
        return interact(context);
      case ShellAction::stop:
        break;
    }
    auto result = context.shellSessions->stop(request_.sessionId, request_.force);
    if (!result) return refusal(result.error());
    // Ending it is what was wanted, whatever its exit status.
    bool failed = result->state >= SessionResult::State::lost ||
                  (result->end && result->end->kind == process::ExitStatus::Kind::indeterminate);
    return answer(context, *result, failed);
  }

  bool readOnly() const override { return request_.isPureWait(); }
  bool startsCommand() const override { return request_.action == ShellAction::run; }
  bool needsTerminal() const override { return request_.tty; }

 private:
  ToolOutput monitorNotice() const {
    return {.text = fmt::format(
                "{0} is a monitor ({0}). Its output arrives as messages, and everything it printed is in the "
                "file each message names. Use the monitor tool with action=stop and id={0} to end it.",
                xml::escaped(request_.sessionId))};
  }

  // The folder and the shell matter only to a run. A tty request passes here without a shell being
  // chosen, and start() refuses it as unavailable.
  std::optional<std::string> checkRequest(ToolContext& context) {
    if (auto problem = problemOf(request_); !problem.empty()) return std::string(problem);
    if (request_.action != ShellAction::run) return std::nullopt;
    if (auto folder = findFolder(context); !folder) return folderProblem(folder.error());
    if (request_.tty || defaultChoice(native::loginShell(), request_.profile)) return std::nullopt;
    return "shell: the environment for this profile could not be prepared";
  }

  // No cwd, or exactly ".", gives the workspace root as it stands. Anything else is trimmed,
  // resolved with the workspace and the home folder, and turned into its real path, which fails
  // for a missing folder or a file.
  Result<std::string> findFolder(const ToolContext& context) const {
    std::string_view wanted = request_.cwd ? std::string_view(*request_.cwd) : ".";
    if (wanted == ".") return context.workspaceRoot;
    auto home = env::homeDir();
    std::string folder = TRY(fs::resolveToolPath(context.workspaceRoot, text::trim(wanted), home, false));
    return fs::realPathOfFolder(folder);
  }

  std::string folderProblem(Error error) const {
    std::string folder = xml::escaped(request_.cwd.value_or("."));
    switch (error) {
      case Error::AccessDenied:
      case Error::PermissionDenied:
        return "shell: tarv may not open the folder in cwd: " + folder;
      case Error::FileNotFound:
        return fmt::format(
            "shell: the folder in cwd does not exist: {}. Leave cwd out to run in the workspace.", folder);
      case Error::NotDir:
        return "shell: cwd is not a folder: " + folder;
      default:
        return fmt::format("shell: cwd cannot be used: {} ({})", folder, errorName(error));
    }
  }

  Result<ToolOutput> start(ToolContext& context) {
    if (request_.tty) return refusal("unavailable");
    // Looked up again because check() keeps only the verdict, and the folder may be gone since.
    auto folder = findFolder(context);
    if (!folder) return ToolOutput::failure(folderProblem(folder.error()));
    auto request = prepareCommand(context, request_.command, std::move(*folder), request_.profile);
    if (!request) return refusal(request.error());
    request->timeoutMs = limitOf(context);
    request->outputFolder = context.sessionFolder;
    request->answerBytes = std::min<std::size_t>(context.limits.resultBytes, maxAnswerBytes);
    // The wait limits how long the call stays, not how long the command lives: a yield of 60000
    // under a commandWaitMs of 200 answers after 200 ms that the command is running.
    auto result = context.shellSessions->start(
        std::move(*request), waitOf(context, std::min(request_.yieldMs, context.limits.commandWaitMs)));
    if (!result) return refusal(result.error());
    return answer(context, *result, result->isError());
  }

  // LATER: terminals for commands (tty, chars).
  Result<ToolOutput> interact(ToolContext& context) {
    ShellSessionRegistry& sessions = *context.shellSessions;
    // Input is refused without any waiting; a retired session gets a code of its own, so the model
    // learns that the command is over.
    if (!request_.chars.empty())
      return refusal(sessions.isRetired(request_.sessionId) ? Error::ExecutionTerminal
                                                            : Error::InvalidBackend);
    auto result = sessions.wait(request_.sessionId, waitOf(context, std::max(request_.yieldMs, minPollMs)));
    if (!result) return refusal(result.error());
    return answer(context, *result, result->isError());
  }

  // The shorter of the call's own limit and the run's.
  std::optional<std::uint64_t> limitOf(const ToolContext& context) const {
    const auto& limit = context.limits.commandMs;
    // A missing limit counts as the largest number, so 200 against 60000 gives 200, one limit
    // alone holds, and without either the result is empty.
    return limit && *limit < request_.timeoutMs.value_or(UINT64_MAX) ? limit : request_.timeoutMs;
  }

  static Wait waitOf(const ToolContext& context, std::uint32_t milliseconds) {
    return {.milliseconds = milliseconds,
            .cancel = context.control.cancel,
            .steering = context.steering,
            .output = context.output};
  }

  ToolOutput answer(const ToolContext& context, SessionResult& result, bool failed) const {
    ToolOutput output{.text = std::move(result.text), .failed = failed};
    if (result.running()) {
      // Steering is told only where it can have cut the wait short: a run with a yield of 0 would
      // have returned at once anyway.
      if (context.steering.cancelled() && !(request_.action == ShellAction::run && request_.yieldMs == 0))
        addMember(output.text, "steering_notice",
                  "New steering arrived, so this call returned while the command keeps running. Read the "
                  "steering first. The session stays yours: use interact with this session_id to follow it, "
                  "or stop to end it.");
      // The record, the outcome and the replay are set only for a command that no longer runs.
      return output;
    }
    if (!result.notice.empty()) addMember(output.text, "notice", result.notice);
    if (result.startupEnds && context.notice) context.notice(result.notice);
    output.commandRecord = commandRecord(result);
    output.process = processOutcome(result);
    output.replay = result.saved;
    return output;
  }

  ShellRequest request_;
};

}  // namespace

ParsedCall parseShellCall(ToolContext& context, std::string_view arguments) {
  auto request = parseStrict(arguments);
  if (!request) {
    // Without a session folder the run isn't saved, and a corrected call with terminal fields must
    // not be offered.
    bool interactive = !context.sessionFolder.empty();
    return std::unexpected(ToolOutput::failure(retryAnswer(arguments, interactive)));
  }
  return std::make_unique<ShellCall>(std::move(*request));
}

// Reads the raw arguments, so it can also label a call that parseStrict() would turn down, as long
// as its action can be read. Blank chars count as waiting.
std::optional<ActivityLabels> describeShellCall(const json::Value& arguments) {
  auto action = readAction(arguments.find("action"));
  if (!action) return std::nullopt;
  if (*action == ShellAction::run) {
    return ActivityLabels{
        .present = "Running", .past = "Ran", .subject = std::string(json::textMember(arguments, "command"))};
  }
  constexpr std::string_view subject = "shell execution";
  if (*action == ShellAction::stop)
    return ActivityLabels{.present = "Stopping", .past = "Stopped", .subject = std::string(subject)};
  const std::string* chars = json::stringMember(arguments, "chars");
  bool types = chars && !chars->empty();
  return ActivityLabels{.present = types ? "Sending input to" : "Waiting for",
                        .past = types ? "Sent input to" : "Observed",
                        .subject = std::string(subject)};
}

}  // namespace tarv::shell
