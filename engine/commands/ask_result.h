// What a one-shot run ends with, as scripts read it: the object of --json, and the last line of
// --stream-events.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/credential.h"
#include "engine/conversation/turn_events.h"
#include "engine/conversation/usage.h"

namespace tarv {

struct AskToolCall {
  std::string name;
  bool failed = false;
  std::string callId;
  std::optional<std::string> arguments;  // JSON text
  std::int64_t startedAtMs = 0;
  std::int64_t endedAtMs = 0;

  // As the model read it, cut and masked.
  struct Result {
    std::string text;
    std::uint64_t bytes = 0;  // of the whole
    bool truncated = false;
  };
  std::optional<Result> result;

  // Of shell calls.
  std::string action;         // "run"
  std::string errorCategory;  // "command_failed"
  std::string errorCode;      // "nonzero_exit"
  std::string commandRecord;  // JSON text

  std::string question;  // of ask_user_question
};

struct AskSubagent {
  std::string id;
  std::string name;  // may be empty
  TokenUsage usage;  // for this request alone
};

struct AskNotice {
  std::string_view topic;  // "system", "hooks"
  std::string_view tone;   // "neutral", "warning"
  std::string text;
};

// The provider did not accept the credential.
struct AskAuthFailure {
  CredentialKind kind = CredentialKind::configured;
  std::optional<int> status;
  bool unauthorized = true;  // else it could not be renewed
};

struct AskResult {
  std::string output;       // all that the model said, as Markdown
  std::string finalOutput;  // its last, complete answer
  int exitCode = 0;
  std::string model;
  std::string servedModel;
  std::string provider;
  std::string sessionId;
  std::uint64_t steps = 0;
  std::vector<AskToolCall> toolCalls;
  TokenUsage usage;
  std::vector<AskSubagent> subagents;  // that worked for this request, in the order they first ran
  std::string error;                   // its name
  std::optional<AskAuthFailure> authFailure;
  std::optional<ModelRecovery> recovery;
  std::vector<AskNotice> notices;
  std::uint64_t noticesDropped = 0;
};

namespace ask {

// One line. As an event it says that it is the result.
std::string writeResult(const AskResult& result, bool asEvent);

// `,"started_at":"2026-03-07T09:05:00.250Z"`, and null for what no calendar has.
void writeTime(json::JsonWriter& out, std::string_view name, std::int64_t milliseconds);
void writeDuration(json::JsonWriter& out, std::int64_t startedAtMs, std::int64_t endedAtMs);

}  // namespace ask
}  // namespace tarv
