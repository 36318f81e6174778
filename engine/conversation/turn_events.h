// What a running turn tells whoever shows it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/conversation/input.h"
#include "engine/conversation/permission.h"
#include "engine/conversation/recovery.h"
#include "engine/conversation/retry.h"

namespace tarv {

// Text for the user.
struct AssistantOutput {
  enum class Kind : std::uint8_t {
    started,      // an answer begins
    source,       // its Markdown, piece by piece
    rendered,     // what the terminal shows of it
    restarted,    // forget what was shown: the answer begins again
    answerBreak,  // the answer is complete; tools or the next one follow
    operational,  // the engine speaks
    turnFailure,
    savedReply,  // an answer from before a restart
  };
  Kind kind = Kind::source;
  std::string_view text = {};
  bool continues = false;  // of started: it goes on where the last answer was cut
};

enum class NoticeLevel : std::uint8_t { info, warning };

enum class ToolOutcome : std::uint8_t { completed, denied, cancelled, failed, deferred };

struct ToolEvent {
  enum class Kind : std::uint8_t { announced, started, progress, ended, allEnded };
  Kind kind = Kind::started;
  std::uint64_t turnId = 0;
  std::string callId;  // all but allEnded
  std::string toolName;
  std::string arguments;  // JSON text; empty while it is incomplete
  std::string title;      // "Reading src/main.cpp"

  // ended
  ToolOutcome outcome = ToolOutcome::completed;
  std::string text;           // the result as the user sees it
  std::string commandRecord;  // JSON text, of commands
  std::string notice;
  std::string logFile;  // where a command's whole output lies
  std::optional<std::uint32_t> addedLines;
  std::optional<std::uint32_t> removedLines;
};

// The state of a call that is tried again, for the user and for the session's log.
struct ModelRecovery {
  enum class Kind : std::uint8_t {
    waiting,
    retrying,
    needUser,
    recovered,
    failed,
    providerUnavailable,  // this and the rest are failures with words of their own
    responseInterrupted,
    toolStateReview,
    contentBlocked,
  };
  Kind kind = Kind::waiting;
  std::uint64_t attempts = 0;
  Error error = Error::None;  // of the last attempt
  std::string message;        // in the words of whoever reports it; else recovery_notice.h finds some
  std::optional<FailureClass> cause;
  std::optional<NeedUserReason> need;
  std::optional<RecoveryCause> reason;
};

enum class TurnStatus : std::uint8_t { working, thinking, generating, running };
enum class TurnEnd : std::uint8_t { completed, interrupted, failed, paused };
enum class StopReason : std::uint8_t { endTurn, maxTokens, maxTurnRequests, refusal, cancelled, yielded };

namespace event {

struct StatusChanged {
  TurnStatus status;
};
struct ServedModel {
  std::string_view model;  // that really answered
};
struct ContextUsage {
  std::uint64_t tokens = 0;
  std::uint64_t window = 0;
};
struct RecoveryCleared {};
struct GrantGiven {
  const SessionGrant& grant;
};

}  // namespace event

using AgentEvent = std::variant<event::StatusChanged, event::ServedModel, event::ContextUsage,
                                event::RecoveryCleared, event::GrantGiven>;

// Where a turn can take in what the user has written meanwhile.
enum class SteeringBoundary : std::uint8_t { model, cancelled, finalizing };
enum class SteeringDecision : std::uint8_t { none, continueTurn, handoff, interrupt };
enum class SteeringSource : std::uint8_t { user, parent, mailbox, plain };

struct TakenSteering {
  SteeringDecision decision = SteeringDecision::none;
  std::vector<UserInput> items;
  CancelToken cancel;  // under which a cancelled turn goes on
};

}  // namespace tarv
