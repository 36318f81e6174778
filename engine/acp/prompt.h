// A `session/prompt` on its way from the request to its answer.
#pragma once

#include "engine/acp/server.h"

namespace tarv {

// What the client sent.
struct ParsedPrompt {
  std::string text;
  std::vector<ImageEntry> images;
  std::vector<std::string> files;      // paths that it refers to
  std::vector<std::string> resources;  // other addresses, each once

  std::string inputId;  // the client's names for the text and for the turn; may be empty
  std::string turnId;
  std::string title;               // for a session without one; may be empty
  std::vector<std::string> rerun;  // turns that this one takes the place of

  bool continueRecovery = false;  // goes on with a turn that was cut off
  bool hostStopped = false;
  bool cancelled = false;
  bool freshOutput = false;
  bool inputAccepted = false;  // the session's log has the text already
};

// What the client is answered.
struct PromptOutcome {
  StopReason stop = StopReason::endTurn;
  TokenUsage usage;
  std::optional<RpcError> error;  // in place of the two
  std::vector<RpcId> absorbed;    // requests that steered it, and get the same answer
  bool leavesRunning = false;     // what its commands have started ends with this process
};

// One prompt being answered. Lives until all that belongs to it has been sent.
struct PromptContext {
  AcpServer& server;
  AcpSession& session;
  const RpcId request;
  const CancelToken cancel;
};

}  // namespace tarv
