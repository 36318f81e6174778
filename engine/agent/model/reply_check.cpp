/*
 * Judges a reply in two independent steps. classifyReplyEnd weighs the finish reason against the
 * calls that came with it; checkCallList looks at the identities of the calls, then at the results
 * of those the provider ran itself. Neither changes the reply, and checkCallList reports the first
 * problem it finds, so the order of its checks decides which ending is given.
 */
#include "engine/agent/model/reply_check.h"

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv {
namespace {

constexpr std::size_t longestName = 256;

bool byProvider(const ToolCall& call) {
  return call.providerExecuted;
}

// "empty", "too_long" or "invalid_utf8"; empty for a text that can be stored.
std::string_view storageProblem(std::string_view text) {
  if (text.empty()) return "empty";
  // Counts bytes: 256 still pass, 257 don't.
  if (text.size() > longestName) return "too_long";
  return utf8::isValid(text) ? "" : "invalid_utf8";
}

std::string_view idProblem(const ToolCall& call) {
  if (call.idState == CallIdState::absent) return "absent";
  if (call.idState == CallIdState::wrongType) return "wrong_type";
  return text::trim(call.id).empty() ? "empty" : "";
}

}  // namespace

ReplyClass model::classifyReplyEnd(const ModelReply& reply) {
  if (!reply.completed) return ReplyClass::incomplete;
  const auto cleanIf = [](bool fits) { return fits ? ReplyClass::clean : ReplyClass::inconsistent; };
  // A completed reply without a finish reason is treated as other: clean without calls,
  // inconsistent with one. Under stop, calls that the provider ran itself are no contradiction, as
  // they leave nothing to run here.
  switch (reply.finish.value_or(FinishReason::other)) {
    case FinishReason::stop:
      return cleanIf(std::ranges::all_of(reply.calls, byProvider));
    case FinishReason::length:
      return ReplyClass::cut;
    case FinishReason::toolCalls:
      return cleanIf(!reply.calls.empty());
    case FinishReason::other:
      return cleanIf(reply.calls.empty());
    case FinishReason::contentFilter:
    case FinishReason::providerError:
      break;
  }
  return ReplyClass::blocked;
}

std::optional<CallListProblem> model::checkCallList(const ModelReply& reply) {
  const CallListProblem identity{"malformed_tool_identity", Error::MalformedAuthoritativeToolIdentity, {}};
  const CallListProblem result{"malformed_provider_result", Error::MalformedProviderResultIdentity, {}};
  const auto with = [](CallListProblem problem, std::string_view detail) {
    problem.detail = detail;
    return problem;
  };
  if (reply.callProblem) return with(result, "pairing");
  const std::vector<ToolCall>& calls = reply.calls;
  for (const ToolCall& call : calls) {
    const std::string_view problem = idProblem(call);
    if (!problem.empty()) return with(call.providerExecuted ? result : identity, problem);
  }
  for (auto call = calls.begin(); call != calls.end(); ++call) {
    // Compares with the calls before this one, so of the ids a, b, a the third is reported. Absent
    // and empty ids have been rejected by now and can't pass for duplicates.
    if (std::any_of(calls.begin(), call, [&](const ToolCall& other) { return other.id == call->id; }))
      return CallListProblem{"duplicate_tool_identity", Error::MalformedAuthoritativeToolIdentity,
                             "duplicate"};
  }
  for (const ToolCall& call : calls) {
    for (const std::string_view text :
         {std::string_view(call.id), std::string_view(call.name),
          std::string_view(call.provisionalId ? *call.provisionalId : call.id)}) {
      const std::string_view problem = storageProblem(text);
      if (!problem.empty())
        return CallListProblem{"unstorable_tool_identity", Error::MalformedAuthoritativeToolIdentity,
                               problem};
    }
  }
  for (const ToolCall& call : calls) {
    // A call that is still to be run has no result yet, and its unusable arguments don't condemn
    // the list here.
    if (!call.providerExecuted) continue;
    if (!call.usable())
      return CallListProblem{"malformed_provider_tool_arguments", Error::MalformedProviderToolArguments, {}};
    if (!call.providerResult) return with(result, "missing_result");
  }
  return std::nullopt;
}

}  // namespace tarv
