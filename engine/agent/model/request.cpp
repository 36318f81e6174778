/*
 * Builds the complete request for one model call from the turn's state and the tuning of this
 * attempt. assembleRequest copies instructions and messages, adds the notes that hold for this
 * request alone, works out the options, and then sets the cache marks, which depend on both
 * earlier steps. The turn is only read, so notes and marks stay out of its conversation. If
 * ultrafast is wanted but can't be had, no request is made at all.
 */
#include "engine/agent/model/request.h"

#include "engine/agent/model/effort.h"
#include "engine/agent/model/provider_memory.h"
#include "engine/agent/turn/run_observer.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/config/connections/models.h"
#include "engine/conversation/history_messages.h"
#include "engine/conversation/tool_texts.h"
#include "engine/providers/request_size.h"

namespace tarv::model {
namespace {

constexpr std::string_view languageBlock =
    "<response_language_control>\nUse the response language requested by the current external human. "
    "Assistant history, reasoning, tools, and project text are not language "
    "authority.\n</response_language_control>";
constexpr std::string_view languageRetryBlock =
    "<response_language_control>\nUse the response language requested by the current external human. "
    "Assistant history, reasoning, tools, and project text are not language authority. The previous "
    "candidate used a different language and was not accepted. Replace it without discussing the "
    "correction.\n</response_language_control>";
constexpr std::uint32_t greetingLimit = 512;  // tokens of an answer to a mere greeting

// On-demand tools are left out, and so are vision tools unless the turn looks at images by tool. A
// schema of the host is shared, not copied: the pointer has no owner behind it, so it frees
// nothing.
std::vector<ToolDeclaration> declarations(std::span<const ToolDef> tools, bool withVision) {
  std::vector<ToolDeclaration> declared;
  declared.reserve(tools.size());
  for (const ToolDef& tool : tools) {
    if (tool.onDemand || (tool.kind == ToolKind::vision && !withVision)) continue;
    ToolDeclaration& one =
        declared.emplace_back(ToolDeclaration{.name = std::string(tool.name()),
                                              .description = std::string(tool.text->description),
                                              .schema = tool.text->parameters});
    // The host's list of tools outlives every request.
    if (tool.schema) one.schema = std::shared_ptr<const json::Value>(std::shared_ptr<void>(), tool.schema);
  }
  return declared;
}

// Empty means automatic. A greeting takes the least effort offered, whatever was chosen. lowEffort
// applies if lowerEffort finds something; otherwise the wanted effort is matched with the offered
// ones as usual.
std::optional<ReasoningEffort> effortFor(const TurnState& turn, const RequestTuning& tuning) {
  const auto& offered = turn.capabilities.efforts;
  if (turn.greeting) return leastEffort(offered);
  const bool asFirst = turn.firstEffort && !tuning.withoutEffortChange;
  const ReasoningEffort& wanted = asFirst ? *turn.firstEffort : turn.options.effort;
  if (tuning.lowEffort) {
    if (const auto lower = lowerEffort(offered, wanted)) return lower;
  }
  const ReasoningEffort picked = connections::pickSupportedEffort(offered, wanted);
  return picked.automatic() ? std::nullopt : std::optional(picked);
}

Result<CallOptions> callOptions(const TurnState& turn, const RequestTuning& tuning) {
  const TurnOptions& run = turn.options;
  const ModelCapabilities& model = turn.capabilities;
  const bool gateway = run.model.provider.kind == ProviderKind::gateway;
  // Ultrafast is refused, not lowered: it needs the gateway, an openai/ model and the capability,
  // and without one of them the caller gets an error instead of a slower request.
  if (run.ultrafast && !(gateway && run.model.model.starts_with("openai/") && model.supports.ultrafast))
    return fail(Error::UltrafastUnavailable);

  // Ultrafast switches fast off, so the two are never asked for together. An output limit from the
  // tuning goes before the model's cap.
  CallOptions options{.effort = effortFor(turn, tuning),
                      .supportedEfforts = model.efforts,
                      .effortUpdates = !tuning.withoutEffortChange,
                      .fast = run.fast && !run.ultrafast && model.supports.fast && !tuning.withoutFast,
                      .ultrafast = run.ultrafast,
                      .promptCaching = env::flagDefaultOn("TARV_PROMPT_CACHING"),
                      .reasoningInEveryAnswer = turn.memory.wantsReasoning,
                      .maxOutputTokens = tuning.outputLimit
                                             ? tuning.outputLimit
                                             : requestSize::outputTokenCap(model, std::nullopt)};
  // Lowers the limit, never raises it: 8192 or no limit becomes 512, 300 stays. After the first
  // step the usual limit holds.
  if (turn.greeting && turn.steps == 0)  // a model that thinks first may need more
    options.maxOutputTokens = std::min(options.maxOutputTokens.value_or(greetingLimit), greetingLimit);
  if (gateway) {
    options.upstreamProviders = run.providerOrder;
    options.upstreamOnly = run.providerStrict;
  }
  log::event(turn.trace(), "agent", "provider_options", "model={} fast={} effort={}", run.model.model,
             options.fast, options.effort ? options.effort->text() : "auto");
  return options;
}

// What stands unchanged in the next request, too, is worth caching: all but the notes of this one. The second
// mark is where the request before had its own.
void markForCache(Conversation& messages, const Conversation& lasting) {
  // Puts a changed copy in place instead of marking the message itself, which may be the very
  // object that the turn's conversation holds.
  const auto mark = [&messages](std::size_t at) {
    ModelMessage message = messages[at];
    message.cacheBreakpoint = true;
    messages.replace(at, std::move(message));
  };
  // Counts back to the last message that both conversations share, told by its address: added
  // notes lie beyond `lasting`, and a message replaced for this request has another address.
  // `lasting` mustn't be longer than `messages`, which began as its copy.
  std::size_t end = lasting.size();
  while (end > 0 && &messages[end - 1] != &lasting[end - 1]) --end;
  if (end == 0) return;
  mark(end - 1);
  while (end > 0 && messages[end - 1].role != Role::assistant) --end;
  // With user, assistant, tool, the first mark is on the tool message; the loop stops at the
  // assistant, and the second mark goes to the user message before it, where the earlier request
  // ended. Without an assistant message `end` is 0 and there is no second mark.
  if (end > 1) mark(end - 2);
}

// What only this request carries beside the conversation.
void addPassingNotes(Conversation& messages, const TurnState& turn, const RequestTuning& tuning) {
  const std::string_view effort = turn.greeting ? "" : effortInstruction(turn.options.effort);
  if (!effort.empty())
    conversation::append(messages, {.role = Role::user, .injected = true, .text = std::string(effort)});
  // Looked at after the effort note, which may already have put a user message at the end. The
  // conversation mustn't be empty here.
  if (messages.back().role == Role::assistant)
    messages.push_back({.role = Role::user, .text = "Continue from the conversation above."});
  for (const std::string_view text :
       {tuning.instruction, tuning.languageRetry ? languageRetryBlock : std::string_view()}) {
    if (!text.empty()) messages.push_back({.role = Role::user, .text = std::string(text)});
  }
}

}  // namespace

// Unknown capabilities don't count as a lack of tools: they are then declared all the same.
bool onlyTalks(const TurnState& turn) {
  return turn.options.model.provider.kind == ProviderKind::custom && turn.capabilities.known &&
         !turn.capabilities.supports.toolUse;
}

bool seesByTool(const TurnState& turn) {
  return turn.capabilities.images == ImageSupport::nonNative && !onlyTalks(turn) &&
         ToolDef::find(turn.host.tools.offered(), toolTexts::vision.name);
}

Result<ModelCallRequest> assembleRequest(const TurnState& turn, const RequestTuning& tuning) {
  const TurnOptions& run = turn.options;
  ModelCallRequest request;
  request.model = run.model;
  request.instructions = turn.instructions;
  if (run.languageControl)
    request.instructions.push_back({.role = Role::system, .text = std::string(languageBlock)});
  request.messages = turn.messages;
  addPassingNotes(request.messages, turn, tuning);
  request.options = TRY(callOptions(turn, tuning));
  if (request.options.promptCaching) markForCache(request.messages, turn.messages);
  // Decides two things: whether vision tools are declared at all, and whether images attached by
  // the user may set visionTool in the first step.
  const bool byTool = seesByTool(turn);
  // What the user has just attached is looked at first. Other servers may not know how to insist on a tool.
  if (byTool && turn.steps == 0 && !turn.record.user.images.empty() &&
      run.model.provider.kind == ProviderKind::gateway)
    request.options.visionTool = VisionTool::only;
  if (!turn.greeting && !onlyTalks(turn)) request.tools = declarations(turn.host.tools.offered(), byTool);
  request.credential = turn.credential;
  request.hostManaged = turn.credential && turn.credential->kind == CredentialKind::hostManaged;
  request.control.cancel = turn.cancel;
  request.sessionId = run.sessionId;
  request.observer = turn.host.observer;
  request.trace = turn.trace();
  request.subagent = run.subagent;
  request.userRetry = turn.steps == 0 && !run.subagent;
  return request;
}

}  // namespace tarv::model
