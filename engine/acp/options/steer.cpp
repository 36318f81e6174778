/*
 * Puts the text of a second prompt into the queue of the turn that runs already. queueText checks
 * the request, logs the text in the session's store, and then offers it to the queue; a text that
 * the queue doesn't take is withdrawn from the log again. steer turns the result into a fate for
 * the caller and writes the refusals itself.
 */
#include "engine/acp/options/steer.h"

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv::acp {
namespace {

RpcError steerRefusal(Error error) {
  switch (error) {
    case Error::EmptySteeringMessage:
      return {rpc::invalidParams, "Steering prompt text cannot be empty"};
    case Error::SteeringMessageTooLarge:
      return {rpc::invalidParams, "Steering prompt text exceeds the 64 KiB limit"};
    case Error::SteeringQueueFull:
      return {rpc::invalidRequest, "Steering queue is full"};
    case Error::InvalidInputId:
      return {rpc::invalidParams, "A steering prompt of this inputId waits already"};
    default:
      return {rpc::internalError, "Steering prompt could not be queued"};
  }
}

std::expected<std::string, RpcError> readText(const json::Value& params) {
  const json::Value* prompt = params.find("prompt");
  const auto invalid = [] {
    return refuse(rpc::invalidParams, "Steering prompts accept text content blocks only");
  };
  if (!prompt || !prompt->array()) return invalid();
  std::string text;
  for (const json::Value& block : *prompt->array()) {
    const std::string* piece = json::stringMember(block, "text");
    if (!piece || json::textMember(block, "type") != "text") return invalid();
    // Blocks "a" and "b" give "a\nb". An empty array passes as empty text, without an error from
    // here.
    if (!text.empty()) text += '\n';
    text += *piece;
  }
  return text;
}

std::expected<SteerFate, RpcError> queueText(AcpServer& server, const RpcRequest& request) {
  // Without the flag this is a plain second prompt, which must not slip into the running turn.
  if (!vendorFlag(request.params, "steer")) return refuse(rpc::invalidRequest, "Prompt already in progress");
  TRY(checkSession(server, request.params));
  std::string text = TRY(readText(request.params));
  if (text::trim(text) == "/compact")
    return refuse(rpc::invalidRequest, "Compaction cannot steer a running turn");
  const json::Value* inputId = vendorMeta(request.params, "inputId");
  const std::string* id = inputId ? inputId->string() : nullptr;
  // An inputId that is no valid name doesn't fail the prompt: the text is queued with an empty
  // one.
  const bool named = id && text::isName(*id, 128, "-._");
  // Should tarv stop before a turn has taken it in, the user reads of it when the session opens again.
  sessions::Session& store = *server.session->store;
  // Logging comes before the push, which moves the text away. Zero stands for a text that could
  // not be logged; it is still queued, and there is then nothing to withdraw.
  const std::uint64_t number = store.acceptInput(text).value_or(0);
  const auto queued = server.steering.push({.text = std::move(text),
                                            .request = request.id,
                                            .inputId = named ? *id : std::string(),
                                            .inputSeq = number});
  if (queued) return SteerFate::settled;
  // This also covers a prompt that will run on its own, so that its text isn't left in the log
  // from this attempt.
  if (number != 0) (void)store.withdrawInput(number);
  // Not an error for the client: nothing has been answered yet, and the caller still owes this
  // request an answer.
  if (queued.error() == Error::SteeringNotActive) return SteerFate::ownPrompt;
  return std::unexpected(steerRefusal(queued.error()));
}

}  // namespace

SteerFate steer(AcpServer& server, const RpcRequest& request) {
  const auto fate = queueText(server, request);
  // After "settled" the caller must not answer again: the request is either in the queue or
  // refused just below.
  if (fate) return *fate;
  (void)writeRpcMessage(server.output, RpcRefusal{request.id, fate.error()});
  return SteerFate::settled;
}

}  // namespace tarv::acp
