/*
 * Keeps a running sum of tokens, so that each estimate adds only the messages that are new since
 * the last one.
 */
#include "engine/agent/model/context_meter.h"

#include "engine/base/tokens.h"

namespace tarv {
namespace {

constexpr std::uint64_t schemaTokens = 100;  // of an ordinary tool's parameters

std::uint64_t tokensOf(const ModelMessage& message) {
  std::uint64_t tokens = text::estimateTokens(message.text);
  for (const ToolCall& call : message.calls) tokens += text::estimateTokens(call.arguments);
  return tokens;
}

}  // namespace

std::uint64_t ContextMeter::estimate(const ModelCallRequest& request, const Conversation& conversation) {
  // Zero means that nothing was counted yet: instructions and tools go in once.
  if (tokens_ == 0) {
    for (const ModelMessage& message : request.instructions) tokens_ += tokensOf(message);
    for (const ToolDeclaration& tool : request.tools)
      tokens_ += text::estimateTokens(tool.description) + schemaTokens;
  }
  for (; counted_ < conversation.size(); ++counted_) tokens_ += tokensOf(conversation[counted_]);
  return tokens_;
}

void ContextMeter::reported(std::optional<std::uint64_t> inputTokens) {
  // counted_ stays, so messages added after that request still come on top.
  if (inputTokens && *inputTokens > 0) tokens_ = *inputTokens;
}

}  // namespace tarv
