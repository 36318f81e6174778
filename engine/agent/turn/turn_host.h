// The way from a running turn to its surroundings: the client, the user, the session's files. The protocol
// server, `tarv ask` and the subagent runner each fill one. An empty slot is skipped.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/credential.h"
#include "engine/base/error.h"
#include "engine/config/connections/model_entry.h"
#include "engine/config/values/permission_types.h"
#include "engine/conversation/compaction.h"
#include "engine/conversation/frame.h"
#include "engine/conversation/message.h"
#include "engine/conversation/permission.h"
#include "engine/conversation/recovery.h"
#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_output.h"
#include "engine/conversation/turn_events.h"
#include "engine/conversation/usage.h"
#include "engine/providers/backend.h"

namespace tarv {

class CacheWarmer;
class RunEventObserver;
struct CallTarget;
struct FoundRules;
struct PermissionDecision;
struct PreparedFileMutation;

// Of the credential for the next call.
enum class CredentialRefresh : std::uint8_t { ifNeeded, force, reload, stored };

// Moments at which the workspace is captured, so that the user can undo a turn.
enum class CaptureMoment : std::uint8_t {
  turnBegins,
  startCapture,  // in the background
  awaitCapture,  // tools may change files only after it
};

// What a call may use that was allowed to run.
struct ToolPermit {
  std::vector<SessionGrant> grants;        // given with the decision; the session knows them already
  PreparedFileMutation* change = nullptr;  // of write_file and edit_file: exactly what was agreed to
  CancelToken cancel;                      // the turn's
  bool cleanShell = false;                 // a command that nobody agreed to runs without start-up files
};

// What a hook says to a call before anything else is asked about it.
struct ToolCheckAnswer {
  enum class Verdict : std::uint8_t { proceed, rewrite, block };
  Verdict verdict = Verdict::proceed;
  std::string text;  // the new arguments, or why the call may not run
};

struct TurnHost {
  // To the user.
  std::function<void(const AssistantOutput&)> assistantOutput;
  std::function<void(std::string_view)> thought;
  // With `once`, a text that this run has shown already is dropped.
  std::function<void(std::string_view text, NoticeLevel, bool once)> notice;
  std::function<void(const AgentEvent&)> event;
  std::function<void(const ModelRecovery&)> showRecovery;
  // The sentence that tells the user about a refusal, such as how to sign in again; empty: in the turn's own
  // words. The status and the body are the provider's.
  std::function<std::string(int status, std::string_view body, std::optional<CredentialKind>)> providerError;

  // Tool calls as the client sees them.
  std::function<void(const ToolEvent&)> toolEvent;
  std::function<void(std::string_view callId)> flushToolOutput;
  // Closes a file change that was left open until its checks had run.
  std::function<void(std::string_view callId, std::string_view text)> completeDeferred;
  std::function<std::string(const ToolCall&)> describeCall;
  std::function<std::string(const ToolCall&)> describeForReview;
  // The command behind the `session_id` that a shell call names.
  std::function<std::optional<std::string>(const ToolCall&)> shellSessionTitle;

  // May a call run? A text is the refusal that the model reads.
  std::vector<std::function<Result<ToolCheckAnswer>(const ToolCall&)>> toolChecks;  // in their order
  std::function<PermissionMode()> permissionMode;
  std::function<std::optional<std::string>(const ToolCall&)> admitTool;      // by the mode's policy
  std::function<std::optional<std::string>(const ToolCall&)> toolAvailable;  // by what this run has
  std::function<Result<PermissionDecision>(const ToolCall&, const PreparedFileMutation&, PermissionMode)>
      decideMutation;  // of edit_file and write_file
  std::function<Result<PermissionDecision>(const ToolCall&, PermissionMode)> decidePermission;  // any other
  std::function<Result<bool>(std::string_view path)> mayReadInstructions;  // or any file; nobody is asked
  // The user's rules for the folders that a call reaches, as far as the model has not read them
  // (session_rules.h).
  std::function<FoundRules(const std::vector<CallTarget>&)> projectRules;
  std::function<void(const SessionGrant&)> rememberGrant;

  // Several calls may run at once, each on a thread of its own.
  std::function<Result<ToolRunResult>(const ToolCall&, const ToolPermit&)> executeTool;
  // Keeps an output that is too long for the model, and answers the name by which it can read it again.
  std::function<Result<std::string>(std::string_view text)> saveResult;
  std::function<Result<std::string>(std::string_view name)> readResult;

  // What the user wrote while the turn ran.
  std::function<Result<TakenSteering>(SteeringBoundary)> takeSteering;

  // Texts for the model: on where it works (turnContext::runtimeContext gives most of them), asked for again
  // at each step; and those of a client, once.
  std::function<Result<std::vector<std::string>>()> runtimeContext;
  std::function<Result<std::vector<std::string>>()> systemBlocks;

  // The session's record. An error of commitTurn or saveStep ends the turn.
  std::function<Result<>(const ConversationFrame&)> commitTurn;
  std::function<Result<>(const RecoveryCheckpoint&)> saveStep;  // before tools run and after each step
  std::function<void(const ToolResult&)> saveToolResult;        // while other calls of its step still run
  std::function<Result<>(const StatusRecord&)> saveCallStatus;  // retries go on after a restart
  std::function<Result<>(const ModelRecovery&)> recordRecovery;
  std::function<Result<>(UserInput&)> storeImages;  // fills in where each image went
  std::function<Result<>(const CompactionState&)> historyCompacted;
  std::function<void(CaptureMoment)> capture;
  std::function<void(std::string_view path, std::string_view toolName)> captureBeforeTool;

  // Books a call's tokens; tells how full the context is.
  std::function<void(const TokenUsage&)> addUsage;
  std::function<void(std::optional<std::uint64_t> inputTokens, std::optional<std::uint64_t> outputTokens)>
      contextUse;

  // What is known of a model by now; with `wait` the provider's list of models is waited for a moment.
  std::function<Result<ModelCapabilities>(std::string_view model, bool wait)> modelInfo;
  std::function<std::optional<CatalogFailureReason>()> catalogueFailure;
  // The renewed credential of the same account; nothing when the one in use still holds.
  std::function<Result<std::optional<Credential>>(CredentialKind, CredentialRefresh)> refreshCredential;

  // The last call of every turn, exactly once: closes what is still open at the client.
  std::function<Result<>(std::uint64_t turnId, TurnEnd, std::optional<StopReason>)> turnFinished;

  std::span<const ToolDef> tools;
  std::string workspace;               // absolute, without links
  CacheWarmer* cacheWarmer = nullptr;  // both may be null
  RunEventObserver* observer = nullptr;
  bool rendersTerminal = false;  // wants AssistantOutput::Kind::rendered
  std::optional<std::uint64_t> maxRequestBytes;
};

}  // namespace tarv
