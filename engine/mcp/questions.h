// What MCP servers ask the user during a call, and who answers: the terminal, or a client of the protocol
// server.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/base/json/json.h"

namespace tarv {

struct McpQuestion {
  std::string server;
  std::string toolCallId;
  std::string message;
  json::Value params;  // as the server sent them; a form's fields stand in "requestedSchema"

  // Of a question that the user answers in a browser.
  bool isAddress = false;
  std::string url;
  std::string host;
  std::string id;  // the server's own, by which it tells when the user is done; may be empty
};

class McpQuestions {
 public:
  virtual ~McpQuestions() = default;
  virtual bool takesForms() const = 0;
  virtual bool takesAddresses() const = 0;
  // Waits for the user, on the thread of the call. The answer is the result of elicitation/create as JSON
  // text:
  // {"action":"accept","content":{…}}. Errors: Cancelled (the user wants the call to end, or the server no
  // answer any more), TerminalHungUp; any other declines.
  virtual Result<std::string> ask(const McpQuestion& question, const CancelToken& cancel) = 0;
  // The server tells that the user is done at an address.
  virtual void addressDone(std::string_view /*server*/, std::string_view /*id*/) {}
  // No answer is of use any more.
  virtual void endCall(std::string_view /*toolCallId*/) {}
};

namespace mcp {

// Reads the params of an elicitation/create. Errors: InvalidRequest, LimitExceeded, UnsupportedMode,
// InvalidUrl, InsecureUrl (only https, or this machine).
Result<McpQuestion> readQuestion(const json::Value& params);

}  // namespace mcp
}  // namespace tarv
