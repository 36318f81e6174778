/*
 * Checks a call before it is written in a wire form and derives the parts taken from it: visible
 * history, joined instructions, tool selection. The checks stop at the first error and change
 * nothing in the request. Tool history has two separate rule sets, checkPendingCalls and
 * checkToolHistory, both reading a list of message pointers such as VisibleHistory gives. That
 * list and the selection from selectTools point into the request, which must therefore outlive
 * them.
 */
#include "engine/providers/request_rules.h"

#include <cmath>
#include <unordered_map>

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/config/connections/provider_definition.h"
#include "engine/providers/event_stream.h"

namespace tarv::providers {
namespace {

constexpr std::size_t maxTools = 256;
constexpr std::size_t maxArguments = 1 << 20;

// joinedInstructions reads nothing but the text, so a system message that also carries images,
// calls or tool fields is refused instead of losing them silently.
bool isPlainSystemText(const ModelMessage& m) {
  return m.role == Role::system && m.images.empty() && m.calls.empty() && m.callId.empty() &&
         m.toolName.empty() && !m.replay && !m.isError && !m.hasToolResult && !m.sealed && !m.injected;
}

// Looks at the first character only, so "{oops" passes. It spares isToolDenial a parse of ordinary
// text; the parse still decides.
bool isJsonObject(std::string_view text) {
  return text::trim(text).starts_with('{');
}

// One budget serves all tools of a request together: 16384 values, and 1 MiB of keys and string
// values.
struct SchemaBudget {
  std::size_t values = 16384;
  std::size_t bytes = 1 << 20;

  bool take(std::string_view text) {
    // Compared before subtracting, because `bytes` is unsigned and would wrap.
    if (text.size() > bytes) return false;
    bytes -= text.size();
    return true;
  }
};

// `value` must hold a number. Plain digits that integer() does not take are refused instead of
// being rounded to a double; a number with a fraction or exponent must come out finite.
bool isUsableNumber(const json::Value& value) {
  if (value.integer()) return true;
  const auto real =
      value.number()->text.find_first_of(".eE") == std::string::npos ? std::nullopt : value.real();
  return real && std::isfinite(*real);
}

// Walks the schema depth first. Every value costs one, containers included; keys cost bytes only.
// {"type":"object"} takes two values and 4 + 6 = 10 bytes. The root has depth 0, so a value at
// exactly maxJsonDepth still passes.
Result<> checkSchema(const json::Value& value, std::size_t depth, SchemaBudget& budget) {
  if (depth > maxJsonDepth) return fail(Error::JsonTooDeep);
  bool fits = budget.values > 0;
  if (fits) --budget.values;
  if (const auto* text = value.string()) fits = fits && budget.take(*text);
  if (value.number()) fits = fits && isUsableNumber(value);
  if (!fits) return fail(Error::InvalidToolSchema);
  if (const auto* array = value.array()) {
    for (const json::Value& element : *array) TRY(checkSchema(element, depth + 1, budget));
  }
  if (const auto* object = value.object()) {
    for (const json::Member& member : *object) {
      if (!budget.take(member.key)) return fail(Error::InvalidToolSchema);
      TRY(checkSchema(member.value, depth + 1, budget));
    }
  }
  return {};
}

// One assistant message's calls, for the gateway.
bool callsAreSound(json::Document& json, const std::vector<ToolCall>& calls) {
  for (auto call = calls.begin(); call != calls.end(); ++call) {
    if (call->id.empty() || call->name.empty()) return false;
    const auto arguments = json.parse(call->arguments);
    // A call that the provider ran may have any valid JSON as arguments, such as [1]; the others
    // need an object.
    if (!arguments || (!call->providerExecuted && !arguments->is(json::Kind::object))) return false;
    // Compares with the earlier calls only, so the second of two equal ids fails.
    if (std::any_of(calls.begin(), call, [&](const ToolCall& other) { return other.id == call->id; }))
      return false;
  }
  return true;
}

}  // namespace

bool isToolName(std::string_view name) {
  return text::isName(name, maxToolName, "_-.");
}

// Never fails. The name is cut first, then each unfit byte becomes one '_', so the length stays
// within maxToolName. Different names can come out alike.
std::string sentToolName(std::string_view called) {
  std::string name(toolNameOf(called).substr(0, maxToolName));
  for (char& c : name) {
    if (!text::isNameChar(c)) c = '_';
  }
  return name.empty() ? "unknown" : name;
}

// Empty instructions and an empty conversation both pass.
Result<> checkPrompt(const ModelCallRequest& request) {
  const bool sound = std::ranges::all_of(request.instructions, isPlainSystemText) &&
                     std::ranges::none_of(request.messages, [](const ModelMessage& m) {
                       return m.role == Role::system || m.injected;
                     });
  return sound ? Result<>() : fail(Error::InvalidProviderPrompt);
}

Result<> checkCallRequest(const ModelCallRequest& request, bool effortFound) {
  const CallOptions& options = request.options;
  TRY(checkPrompt(request));
  if (!connections::validateModelId(request.model.model)) return fail(Error::InvalidModel);
  // An effort fails only when the connection does not know it; the two speed options fail whenever
  // they are set.
  if ((options.effort && !effortFound) || options.fast || options.ultrafast) {
    return fail(Error::UnsupportedProviderOption);
  }
  if (options.responseFormat && !options.responseFormat->schema.object())
    return fail(Error::UnsupportedResponseFormat);
  const bool asksUser = std::ranges::any_of(request.messages, [](auto& m) { return m.role == Role::user; });
  // Verified images pass only beside a response format and at least one user message.
  if (!request.verifiedImages.empty() && (!options.responseFormat || !asksUser))
    return fail(Error::UnsupportedVision);
  // An absent limit passes; only an explicit 0 is refused.
  if (options.maxOutputTokens == 0u) return fail(Error::InvalidOutputLimit);
  // Ties each field to the role that may carry it. Images of a tool result are in `resultImages`
  // and so don't meet the first check. Whether calls and results pair up is left to the history
  // checks.
  for (const ModelMessage& m : request.messages) {
    if (!m.images.empty() && m.role != Role::user) return fail(Error::InvalidProviderPrompt);
    if (m.replay && m.role != Role::assistant) return fail(Error::InvalidProviderState);
    if (!m.calls.empty() && m.role != Role::assistant) return fail(Error::InvalidToolHistory);
    if (!m.callId.empty() && m.role != Role::tool) return fail(Error::InvalidToolHistory);
  }
  return {};
}

Result<> checkArguments(json::Document& json, std::string_view arguments, std::size_t depth) {
  const auto parsed = json.parse(arguments, depth);
  // Kept apart from malformed text because checkPendingCalls reports it as JsonTooDeep. Broken
  // JSON and a valid [1] both give InvalidToolArguments.
  if (!parsed && parsed.error() == Error::TooDeep) return fail(Error::TooDeep);
  return parsed && parsed->is(json::Kind::object) ? Result<>() : fail(Error::InvalidToolArguments);
}

// `pending` holds the calls still unanswered. Results may come in any order: calls a, b answered
// as b, a pass, but any other message in between fails.
Result<> checkPendingCalls(Messages messages) {
  json::Document json;
  std::unordered_map<std::string_view, std::string_view> pending;  // id, tool
  for (const ModelMessage* message : messages) {
    if (message->role == Role::tool) {
      if (message->callId.empty()) return fail(Error::InvalidToolCallId);
      const auto call = pending.find(message->callId);
      // A result without a tool name is matched by its id alone.
      const bool answers =
          call != pending.end() && (message->toolName.empty() || message->toolName == call->second);
      if (!answers) return fail(Error::InvalidToolHistory);
      // Once erased, a second result for this id fails, while a later message may use the id
      // again.
      pending.erase(call);
      continue;
    }
    if (!pending.empty()) return fail(Error::InvalidToolHistory);
    if (message->calls.size() > maxTools) return fail(Error::TooManyTools);
    for (const ToolCall& call : message->calls) {
      if (call.id.empty() || call.idState != CallIdState::valid) return fail(Error::InvalidToolCallId);
      if (call.arguments.size() > maxArguments) return fail(Error::ArgumentsTooLarge);
      const auto checked = checkArguments(json, call.arguments, maxJsonDepth);
      // A call that the provider ran is excused from the argument check, but still needs its
      // result.
      if (!checked && !call.providerExecuted) {
        return fail(checked.error() == Error::TooDeep ? Error::JsonTooDeep : checked.error());
      }
      // Nothing is pending when a message's calls begin, so a clash here means two equal ids
      // within that message.
      if (!pending.emplace(call.id, call.name).second) return fail(Error::InvalidToolHistory);
    }
  }
  return pending.empty() ? Result<>() : fail(Error::InvalidToolHistory);
}

// Each message with n calls must be followed directly by n tool messages. The inner loop moves
// `at` past them, so a tool message seen by the outer loop belongs to no call.
Result<> checkToolHistory(Messages messages) {
  json::Document json;
  for (std::size_t at = 0; at < messages.size(); ++at) {
    if (messages[at]->role == Role::tool) return fail(Error::InvalidGatewayHistory);
    if (messages[at]->role != Role::assistant || messages[at]->calls.empty()) continue;
    const std::vector<ToolCall>& calls = messages[at]->calls;
    // Keeps `++at` below in range: of 3 messages, the first may have 2 calls but not 3.
    if (!callsAreSound(json, calls) || messages.size() - at <= calls.size())
      return fail(Error::InvalidGatewayHistory);
    std::vector<bool> answered(calls.size());
    for (std::size_t n = 0; n < calls.size(); ++n) {
      const ModelMessage& result = *messages[++at];
      // Unlike in checkPendingCalls, the tool name must always match. As no call may be answered
      // twice, n accepted results cover all n calls.
      const auto call = std::ranges::find(calls, result.callId, &ToolCall::id);
      const bool answers = result.role == Role::tool && call != calls.end() &&
                           call->name == result.toolName &&
                           !answered[static_cast<std::size_t>(call - calls.begin())];
      if (!answers) return fail(Error::InvalidGatewayHistory);
      answered[static_cast<std::size_t>(call - calls.begin())] = true;
    }
  }
  return {};
}

// `messages_` points into the request or into `rewritten_`. The latter is a deque because its
// push_back leaves earlier elements in place; a vector could move them and break the pointers. A
// copy would point into the original's deque, hence no copying.
VisibleHistory::VisibleHistory(const ModelCallRequest& request) {
  messages_.reserve(request.messages.size());
  for (const ModelMessage& message : request.messages) {
    if (!message.replay || base::bindingMatches(message.replay->source, request.model)) {
      messages_.push_back(&message);
      continue;
    }
    // The fallback replaces the whole message by a user text, so its calls go too; without one,
    // only the replay is taken off a copy.
    if (message.fallbackText) {
      rewritten_.push_back({.role = Role::user, .origin = message.origin, .text = *message.fallbackText});
    } else {
      rewritten_.push_back(message);
      rewritten_.back().replay.reset();
    }
    messages_.push_back(&rewritten_.back());
  }
  if (!rewritten_.empty())
    log::trace("gateway", "event=foreign_replay_dropped messages={}", rewritten_.size());
}

std::string joinedInstructions(const ModelCallRequest& request) {
  std::string text;
  for (const ModelMessage& message : request.instructions) {
    // An empty text adds no separator: "a", "", "b" give "a" and "b" with one empty line between.
    if (!text.empty() && !message.text.empty()) text += "\n\n";
    text += message.text;
  }
  return text;
}

Result<ToolSelection> selectTools(const ModelCallRequest& request, bool evenIfNoneMayBeCalled) {
  const CallOptions& options = request.options;
  ToolSelection selection;
  // Returns before any check, so faulty declarations do no harm when no tool may be called.
  if (options.toolChoice == ToolChoice::none && !evenIfNoneMayBeCalled) return selection;
  // Limits the raw list to 1024, since each entry is searched for in the selection; the selection
  // itself stops at 256.
  if (request.tools.size() > 4 * maxTools) return fail(Error::TooManyTools);

  SchemaBudget budget;
  const auto selected = [&selection](std::string_view name) {
    return std::ranges::any_of(selection, [name](const ToolDeclaration* tool) { return tool->name == name; });
  };
  for (const ToolDeclaration& tool : request.tools) {
    if (options.visionTool == VisionTool::only && tool.name != "vision") continue;
    if (tool.runByProvider) continue;
    // The first declaration wins; the name and schema of the later one are not checked.
    if (selected(tool.name)) {
      log::trace("gateway", "event=tool_declared_twice tool={}", tool.name);
      continue;
    }
    if (!isToolName(tool.name)) return fail(Error::InvalidToolName);
    if (selection.size() == maxTools) return fail(Error::TooManyTools);
    if (const auto* schema = std::get_if<std::shared_ptr<const json::Value>>(&tool.schema)) {
      if (!*schema || !(*schema)->object()) return fail(Error::InvalidToolSchema);
      TRY(checkSchema(**schema, 0, budget));
    }
    selection.push_back(&tool);
  }
  if (options.visionTool != VisionTool::asRequested && !selected("vision"))
    return fail(Error::InvalidToolSelection);
  // Tested after the filters: tools that the provider runs don't satisfy `required`.
  if (options.toolChoice == ToolChoice::required && selection.empty())
    return fail(Error::RequiredToolMissing);
  return selection;
}

// Type and reason must both match: "tool_permission_denied" with "user_denied" is a denial, with
// an unlisted reason it is not. Text that does not parse is none either.
bool isToolDenial(std::string_view resultText) {
  if (!isJsonObject(resultText)) return false;
  const auto root = json::parse(resultText);
  const json::Value* error = root ? root->find("error") : nullptr;
  if (!error) return false;
  const std::string_view type = json::textMember(*error, "type");
  const std::string_view reason = json::textMember(*error, "reason");
  if (type == "tool_review_held")
    return text::isOneOf(reason, {"review_caution", "review_evidence_incomplete", "review_unavailable"});
  return type == "tool_permission_denied" &&
         text::isOneOf(reason, {"user_denied", "auto_denied", "policy_denied", "permission_required"});
}

}  // namespace tarv::providers
