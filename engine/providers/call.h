// One model call: what it is asked with, and who watches it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/base/call_control.h"
#include "engine/base/credential.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/conversation/message.h"
#include "engine/providers/reply.h"
#include "engine/providers/stream.h"
#include "engine/providers/tools.h"

namespace tarv {

class ModelCallObserver;

enum class CallPurpose : std::uint8_t { agent, compaction, vision, title, permissionReview, auxiliary };
enum class ToolChoice : std::uint8_t { automatic, none, required };
// Whether the vision tool is offered as the tool list says, always, or alone.
enum class VisionTool : std::uint8_t { asRequested, add, only };

// The structured answer that the model must give.
struct ResponseFormat {
  std::string name;
  std::string description;
  json::Value schema;  // an object
};

struct CallOptions {
  std::optional<ReasoningEffort> effort;  // absent: none asked for
  std::vector<ReasoningEffort> supportedEfforts;
  bool effortUpdates = true;  // messages may change the effort on their way
  bool fast = false;
  bool ultrafast = false;
  bool promptCaching = true;
  bool reasoningInEveryAnswer = false;  // chat completions: an empty one where an answer has none
  std::optional<std::uint32_t> maxOutputTokens;
  std::optional<bool> parallelToolCalls;
  ToolChoice toolChoice = ToolChoice::automatic;
  VisionTool visionTool = VisionTool::asRequested;
  std::optional<ResponseFormat> responseFormat;
  std::vector<std::string> upstreamProviders;  // gateway: those to prefer, in order
  bool upstreamOnly = false;                   // use no others
  bool compactContext = false;                 // gateway: the upstream provider may compact the conversation
};

struct ModelCallRequest {
  ModelRef model;
  CallPurpose purpose = CallPurpose::agent;
  std::vector<ModelMessage> instructions;  // plain system texts
  Conversation messages;                   // no system messages
  std::vector<ToolDeclaration> tools;      // in the order in which the model is to see them
  CallOptions options;
  // Images already checked for a structured vision answer: they go with the last user message.
  std::vector<LoadedImage> verifiedImages;
  std::optional<std::string> readyBody;  // sent as it is; nothing is encoded

  std::optional<Credential> credential;
  bool hostManaged = false;  // the host adds the credential on the way: send none
  CallControl control;
  std::optional<std::uint64_t> answerLimit;  // bytes of answer text that are kept
  std::uint32_t attempts = 1;                // how often the gateway call may be tried

  std::string sessionId;
  std::string parentTraceId;
  log::EventContext trace;  // who asks, in trace lines
  bool subagent = false;
  bool userRetry = false;  // the user waits for this answer: a paused plan lets it through

  // Asked once, before anything is sent; its error ends the call. May be empty.
  std::function<Result<>()> admit;
  StreamHandler onEvent;
  ModelCallObserver* observer = nullptr;
};

enum class TransportFailureClass : std::uint8_t {
  connectionLost,
  unreachable,
  stalled,
  malformed,
  unexpected
};

// How far a call got: tells after an error whether and how it may be tried again.
struct CallFailureNote {
  bool admitted = false;
  bool requestSent = false;  // the provider may have seen the request
  std::optional<TransportFailureClass> transport;
  std::optional<std::uint32_t> firstResponseTimeoutMs;  // set when that limit ended the call
  std::string endpoint;  // "… is not answering", for a gateway endpoint of the user's own
};

// A reply or the provider's refusal; an Error when the call itself broke: Cancelled, Timeout, StreamStalled …
using ModelCallOutcome = Result<std::variant<ModelReply, ProviderFailure>>;

// Everything is lent for the length of the event.
struct ModelCallEvent {
  enum class Kind : std::uint8_t { started, admitted, firstOutput, ended };

  Kind kind;
  std::uint64_t call;  // the same number for all events of one call
  const ModelCallRequest* request;
  const ModelReply* reply = nullptr;  // ended: null when the call failed
  std::string_view failure;           // ended: the error's or the failure kind's name
  bool cancelled = false;
};

// Sees every model call of a run; calls may run at once on several threads.
class ModelCallObserver {
 public:
  virtual ~ModelCallObserver() = default;
  virtual void onModelCall(const ModelCallEvent& event) = 0;

  std::uint64_t takeCallNumber() { return nextCall_++; }

 private:
  std::atomic<std::uint64_t> nextCall_ = 0;
};

}  // namespace tarv
