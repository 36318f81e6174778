// What a request must be before it is written in any wire form, and what of its history this model may see.
#pragma once

#include <deque>
#include <string_view>
#include <vector>

#include "engine/base/json/json_document.h"
#include "engine/providers/call.h"
#include "engine/providers/call_ids.h"

namespace tarv::providers {

inline constexpr std::size_t maxReplay = 4 << 20;  // bytes that a provider wants back of one answer
inline constexpr std::size_t maxToolName = 128;
// 1 to 128 letters, digits, '-', '.' and '_'.
bool isToolName(std::string_view name);
// The name of a call in the history as every provider takes it: models call tools that nobody has offered,
// "functions.read_file".
std::string sentToolName(std::string_view called);

// The instructions are plain system texts, the conversation holds none. Error: InvalidProviderPrompt.
Result<> checkPrompt(const ModelCallRequest& request);

// The rules of all custom connections. `effortFound`: the connection knows the requested reasoning effort.
Result<> checkCallRequest(const ModelCallRequest& request, bool effortFound);

// Whether a stored call's arguments can be sent: a JSON object. A repeated member is the model's business:
// the tool has read the call as it stands. Errors: TooDeep, InvalidToolArguments.
Result<> checkArguments(json::Document& json, std::string_view arguments, std::size_t depth);

// Every call is answered before the next message, by its id and name. Errors: InvalidToolHistory and those
// that say what is wrong with a call.
Result<> checkPendingCalls(Messages messages);

// The same for the maker's gateway, which takes calls that a provider ran itself. Error:
// InvalidGatewayHistory.
Result<> checkToolHistory(Messages messages);

// The conversation as `request.model` may see it: reasoning that another model gave is left out, and where an
// answer makes no sense without it, the text kept for that case goes in its place.
class VisibleHistory {
 public:
  explicit VisibleHistory(const ModelCallRequest& request);
  VisibleHistory(const VisibleHistory&) = delete;

  Messages messages() const { return messages_; }

 private:
  std::vector<const ModelMessage*> messages_;
  std::deque<ModelMessage> rewritten_;
};

// The texts of the instructions, joined by empty lines.
std::string joinedInstructions(const ModelCallRequest& request);

// The tools that this request declares, in order, each name once.
// Errors: InvalidToolSelection, TooManyTools, InvalidToolName, InvalidToolSchema, JsonTooDeep,
// RequiredToolMissing.
Result<ToolSelection> selectTools(const ModelCallRequest& request, bool evenIfNoneMayBeCalled = false);

// The kinds of refusal that a tool result may stand for: its images are not sent then.
bool isToolDenial(std::string_view resultText);

}  // namespace tarv::providers
