// The request bodies of Codex and Grok: the same pieces in a different order.
#include "engine/providers/responses.h"
#include "engine/providers/subscription_backend.h"
#include "engine/providers/subscriptions.h"

namespace tarv {
namespace {

using namespace providers;

std::string instructionsOf(const ModelCallRequest& request) {
  std::string text = joinedInstructions(request);
  // Both encoders rely on this never being empty: Codex sends it as a developer message, Grok as a
  // member of its own.
  return text.empty() ? "You are a helpful assistant." : text;
}

std::string_view toolChoice(const CallOptions& options) {
  // The vision tool wins over the caller's choice: with VisionTool::only, even ToolChoice::none
  // gives "required".
  if (options.visionTool == VisionTool::only || options.toolChoice == ToolChoice::required) return "required";
  return options.toolChoice == ToolChoice::none ? "none" : "auto";
}

void writeInclude(BodyWriter& w) {
  w.key("include").beginArray().value("reasoning.encrypted_content").endArray();
}

Result<> writeText(BodyWriter& w, const CallOptions& options) {
  w.key("text").beginObject().member("verbosity", "low");
  if (const auto& format = options.responseFormat) {
    // Returns with the text object still open. That does no harm, as both encoders pass the error
    // on and drop their half-written body.
    if (!format->schema.object()) return fail(Error::InvalidStructuredResponseSchema);
    w.key("format").beginObject().member("type", "json_schema").member("name", format->name);
    w.member("description", format->description).member("schema", format->schema);
    w.member("strict", true).endObject();
  }
  w.endObject();
  return {};
}

void writeReasoning(BodyWriter& w, const CallOptions& options, std::string_view effort) {
  // Either sign is enough: an effort that was asked for is sent even when the list of supported
  // ones is empty, and a model with a list but no chosen effort gets the caller's "auto".
  if (!options.effort && options.supportedEfforts.empty()) return;  // the model doesn't reason
  w.key("reasoning").beginObject().member("effort", effort).member("summary", "auto").endObject();
}

void writeTier(BodyWriter& w, const CallOptions& options) {
  if (options.fast) w.member("service_tier", "priority");
}

// Runs before any writing. Both encoders share it and differ only in the error for a bad model id.
Result<> check(const ModelCallRequest& request, Error invalidModel) {
  TRY(checkPrompt(request));
  if (!isSubscriptionModel(request.model.model)) return fail(invalidModel);
  return request.control.check();
}

}  // namespace

Result<std::string> codex::encodeRequest(const ModelCallRequest& request) {
  TRY(check(request, Error::InvalidOpenAICodexModel));
  const CallOptions& options = request.options;
  const VisibleHistory history(request);
  const ToolSelection tools = TRY(selectTools(request));
  std::string body = emptyBody(request);
  BodyWriter w(body);
  w.beginObject().member("model", request.model.model).member("store", false).member("stream", true);
  // Codex takes the instructions as the first input item. The array stays open after that message
  // so that the history follows in the same list.
  w.key("input").beginArray().beginObject().member("role", "developer").key("content").beginArray();
  w.beginObject().member("type", "input_text").member("text", instructionsOf(request)).endObject();
  w.endArray().endObject();
  TRY(openaiResponses::writeInputItems(w, request, history.messages()));
  w.endArray();
  if (!tools.empty()) openaiResponses::writeTools(w, tools);
  // Written even when there are no tools, whereas Grok gets these two members only along with a
  // tool list.
  w.member("tool_choice", toolChoice(options)).member("parallel_tool_calls", true);
  writeInclude(w);
  writeTier(w, options);
  TRY(writeText(w, options));
  const std::string_view effort = options.effort ? options.effort->text() : "auto";
  // Codex is never sent "minimal": it becomes "low", while "high" passes unchanged and no chosen
  // effort goes out as "auto".
  writeReasoning(w, options, effort == "minimal" ? "low" : effort);
  w.endObject();
  return body;
}

Result<std::string> grok::encodeRequest(const ModelCallRequest& request) {
  TRY(check(request, Error::InvalidXaiGrokModel));
  const CallOptions& options = request.options;
  const VisibleHistory history(request);
  const ToolSelection tools = TRY(selectTools(request));
  std::string body = emptyBody(request);
  BodyWriter w(body);
  w.beginObject().member("model", request.model.model).member("store", false).member("stream", true);
  // Here the instructions stand beside the input, so the array holds nothing but the history.
  w.member("instructions", instructionsOf(request)).key("input").beginArray();
  TRY(openaiResponses::writeInputItems(w, request, history.messages()));
  w.endArray();
  if (!tools.empty()) {
    openaiResponses::writeTools(w, tools);
    w.member("tool_choice", toolChoice(options)).member("parallel_tool_calls", true);
  }
  writeInclude(w);
  TRY(writeText(w, options));
  // Unlike for Codex, the effort goes out as chosen, "minimal" included.
  writeReasoning(w, options, options.effort ? options.effort->text() : "auto");
  writeTier(w, options);
  w.member("max_output_tokens", options.maxOutputTokens);
  w.endObject();
  return body;
}

}  // namespace tarv
