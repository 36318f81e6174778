/*
 * Takes a prompt through its checks to the agent, and turns the outcome into the answers that
 * clients get. On the way in, the first failed check ends it as an `RpcError`, which `runPrompt`
 * folds into the outcome, so its caller has one type to deal with. On the way out, `answerPrompt`
 * answers the prompt itself first, then the steering prompts that the turn absorbed, then those
 * left in the queue.
 */
#include "engine/acp/serve/run_prompt.h"

#include "engine/acp/options/session_settings.h"
#include "engine/acp/options/speed.h"
#include "engine/acp/serve/failure_text.h"
#include "engine/acp/serve/parse_prompt.h"
#include "engine/acp/serve/run_turn.h"
#include "engine/acp/updates/prompt_images.h"
#include "engine/base/text/text.h"

namespace tarv::acp {
namespace {

// A turn that yielded looks to the client like one that ended normally: both are "end_turn".
std::string_view stopReasonName(StopReason reason) {
  switch (reason) {
    case StopReason::maxTokens:
      return "max_tokens";
    case StopReason::maxTurnRequests:
      return "max_turn_requests";
    case StopReason::refusal:
      return "refusal";
    case StopReason::cancelled:
      return "cancelled";
    case StopReason::endTurn:
    case StopReason::yielded:
      break;
  }
  return "end_turn";
}

std::string promptResult(const PromptOutcome& outcome) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("stopReason", stopReasonName(outcome.stop));
  // Clients that read it at all need both.
  if (outcome.usage.input && outcome.usage.output)
    writeUsage(out.key("usage"), outcome.usage, UsageForm::prompt);
  // Left out when false: a client that finds no `_meta` may take it that nothing runs on.
  if (outcome.leavesRunning) {
    out.key("_meta").beginObject().key("tarv").beginObject();
    out.member("leavesRunning", true).endObject().endObject();
  }
  out.endObject();
  return text;
}

// Only the three image errors get words here; any other passes through with its own.
RpcError imageRefusal(Error error) {
  switch (error) {
    case Error::InvalidPromptImage:
      return {rpc::invalidParams, "Invalid image prompt block"};
    case Error::ImageTooLarge:
      return {rpc::invalidParams, "Image prompt exceeds size limit"};
    case Error::UnsupportedPromptImage:
      return {rpc::invalidParams, "Image prompt blocks are not supported in this runtime"};
    default:
      return error;
  }
}

// Text and images together decide what is empty: blank text with one image is a prompt, and a
// recovery with one image is refused. The images are taken last, so a refused prompt never gets
// that far.
std::expected<ParsedPrompt, RpcError> readPrompt(PromptContext& context, const json::Value& params) {
  // Numbering goes on from the history, so that new images don't reuse the numbers of earlier
  // ones.
  auto prompt = parsePrompt(params, nextImageNumber(context.session.stored.history));
  if (!prompt) return std::unexpected(imageRefusal(prompt.error()));
  const bool empty = text::isBlank(prompt->text) && prompt->images.empty();
  if (prompt->continueRecovery && !empty)
    return refuse(rpc::invalidParams, "Recovery continuation cannot include a new prompt");
  if (!prompt->continueRecovery && empty) return refuse(rpc::invalidParams, "Empty prompt");
  TRY(takePromptImages(context, *prompt));
  return std::move(*prompt);
}

// The lane costs more: a model that may not have it gets no prompt.
std::expected<void, RpcError> checkUltrafast(AcpSession& session) {
  const ModelRef& model = session.settings.model;
  if (!session.settings.ultrafastMode) return {};
  // Unknown capabilities refuse the prompt just as missing ones do.
  const auto capabilities = session.modelInfo(model.model, true);
  if (capabilities && offersSpeed(Speed::ultrafast, model, *capabilities)) return {};
  return refuse(rpc::invalidRequest, "Ultrafast mode requires a verified compatible Gateway model");
}

// Sign-in and speed come before the content is read. The title is proposed only for a prompt that
// passed every check.
std::expected<PromptOutcome, RpcError> run(PromptContext& context, const json::Value& params) {
  TRY(checkSignIn(context.session));
  TRY(checkUltrafast(context.session));
  ParsedPrompt prompt = TRY(readPrompt(context, params));
  if (!prompt.title.empty()) context.session.store->proposeTitle(prompt.title);
  return runTurns(context, std::move(prompt));
}

}  // namespace

PromptOutcome runPrompt(PromptContext& context, const json::Value& params) {
  auto outcome = run(context, params);
  return outcome ? std::move(*outcome) : PromptOutcome{.error = outcome.error()};
}

void answerPrompt(AcpServer& server, const RpcId& request, const PromptOutcome& outcome,
                  const std::vector<QueuedSteering>& dropped) {
  // An error wins over `result`, so callers may build the result text without looking at the error
  // first.
  const auto answer = [&](const RpcId& id, const PromptOutcome& with, std::string_view result) {
    if (with.error) return writeRpcMessage(server.output, RpcRefusal{id, worded(*with.error)});
    return writeRpcMessage(server.output, RpcResult{id, result});
  };
  // After an error nobody reads any more, which the reading thread finds out, too.
  (void)answer(request, outcome, promptResult(outcome));
  // Absorbed prompts share the turn's fate: if it failed, each gets the same error.
  for (const RpcId& id : outcome.absorbed)
    (void)answer(id, outcome, steeringResult(outcome.stop, "absorbed"));
  // Leftovers of a cancelled turn get a normal result, "cancelled" and "dropped". After any other
  // end they get an error that asks to send them again.
  const bool cancelled = !outcome.error && outcome.stop == StopReason::cancelled;
  const PromptOutcome tooLate{
      .error = RpcError(rpc::invalidRequest,
                        "Steering prompt was not delivered because the turn ended first; send it "
                        "as a new prompt")};
  for (const QueuedSteering& left : dropped) {
    const auto told =
        answer(left.request, cancelled ? outcome : tooLate, steeringResult(outcome.stop, "dropped"));
    // Withdrawn only once the client has been told; if that write failed, the input stays in the
    // store.
    if (told && left.inputSeq != 0) (void)server.session->store->withdrawInput(left.inputSeq);
  }
}

std::string steeringResult(StopReason stop, std::string_view fate) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("stopReason", stopReasonName(stop)).key("_meta").beginObject();
  out.key("tarv").beginObject().member("steering", fate).endObject().endObject().endObject();
  return text;
}

}  // namespace tarv::acp
