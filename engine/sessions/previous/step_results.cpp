/*
 * Reads the result of one tool call from its saved members, and mends calls whose arguments can't
 * be sent again. readStepResult takes the plain members first, then the optional presentations
 * with the help of small readers, and the images last, since they may add a note to the output. A
 * member that is missing and one that is null count as the same for the presentations and output
 * handles. repairArguments works on a whole step, because a call with malformed arguments changes
 * its result, too, which it finds by the call's id.
 */
#include "engine/sessions/previous/step_results.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/conversation/image_blocks.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/sessions/item_names.h"
#include "engine/sessions/item_reader.h"

namespace tarv::sessions {
namespace {

// {"kind":"exit_code","value":1}
template <std::size_t N>
Result<std::pair<std::size_t, std::int64_t>> readOutcome(std::string_view json,
                                                         const std::string_view (&names)[N]) {
  // The first number is the place of the kind in `names`, which callers cast to an enum; the names
  // must therefore stand in the order of that enum. A value that is missing or no integer reads as
  // 0.
  RawFields fields;
  TRY(fields.splitObject(json));
  const std::size_t kind = TRY(fields.requiredName<std::size_t>("kind", names));
  const json::Value value = TRY(json::parse(fields.rawValue("value").value_or("null")));
  return std::pair(kind, value.integer().value_or(0));
}

// There are two shapes: a failure has its code beside the kind, while any other kind has an inner
// "outcome" object with a kind and value of its own.
Result<TerminalOutcome> readTerminal(std::string_view json) {
  RawFields fields;
  TRY(fields.splitObject(json));
  TerminalOutcome outcome{.kind = TerminalOutcome::Kind::failed};
  if (TRY(fields.requiredText("kind")) == "failed") {
    outcome.failure = TRY(fields.requiredName<TerminalOutcome::Failure>("code", terminalFailureNames));
  } else {
    auto [kind, value] = TRY(readOutcome(fields.rawValue("outcome").value_or(""), terminalOutcomeNames));
    outcome.kind = static_cast<TerminalOutcome::Kind>(kind);
    outcome.value = value;
  }
  return outcome;
}

// All of them or none, and a note.
void readImages(const RawFields& fields, ToolResult& result) {
  const auto raw = fields.rawValue("tool_images");
  const auto blocks = raw ? json::parse(*raw) : fail(Error::NotFound);
  // Images that are missing, malformed, no array or an empty one leave no trace in the result.
  if (!blocks || !blocks->array() || blocks->array()->empty()) return;
  auto images = images::collectBlocks(*blocks->array());
  // collectBlocks may give back fewer images than there are blocks. If two of three blocks came
  // through, none would be kept and the output would get the note.
  if (images && images->size() == blocks->array()->size())
    result.images = std::move(*images);
  else
    result.output += fmt::format("\n[Saved tool image unavailable: {}]",
                                 images ? "unsupported content" : errorName(images.error()));
}

std::optional<std::string_view> given(const RawFields& fields, std::string_view key) {
  const auto raw = fields.rawValue(key);
  return raw == "null" ? std::nullopt : raw;
}

}  // namespace

Result<ToolResult> readStepResult(const RawFields& fields) {
  ToolResult result{.callId = TRY(fields.requiredText("tool_call_id"))};
  result.toolName = TRY(fields.requiredText("tool_name"));
  result.output = TRY(fields.requiredText("output"));
  // Any status but "failure" counts as success.
  result.failed = TRY(fields.requiredText("status")) == "failure";
  const std::optional<std::string> handle = TRY(fields.optText("output_handle"));
  const std::optional<std::string> images = TRY(fields.optText("tool_image_handle"));
  result.outputHandle = handle.value_or("");
  result.imageHandle = images.value_or("");
  result.preview = TRY(fields.optText("preview"));
  result.outputBytes = TRY(fields.requiredU64("output_bytes"));
  result.storedBytes = TRY(fields.requiredU64("stored_output_bytes"));
  const std::optional<bool> truncated = TRY(fields.optBool("truncated"));
  const std::optional<bool> native = TRY(fields.optBool("provider_native"));
  const std::optional<bool> review = TRY(fields.optBool("review_feedback"));
  result.truncated = truncated.value_or(false);
  result.providerNative = native.value_or(false);
  result.reviewFeedback = review.value_or(false);
  result.createdAtMs = TRY(json::parse(fields.rawValue("created_at_ms").value_or("0"))).integer().value_or(0);
  result.permissionFeedback = TRY(fields.textArray("permission_feedback"));
  if (const auto file = given(fields, "committed_file_presentation")) {
    RawFields inner;
    TRY(inner.splitObject(*file));
    result.file = TRY(items::readFilePresentation(inner));
  }
  result.replay = TRY(readOutputHandle(fields, "command_output_replay"));
  if (const auto process = given(fields, "command_process_presentation")) {
    auto [kind, value] = TRY(readOutcome(*process, processOutcomeNames));
    result.process = ProcessOutcome{static_cast<ProcessOutcome::Kind>(kind), value};
  }
  if (const auto terminal = given(fields, "terminal_action_presentation"))
    result.terminal = TRY(readTerminal(*terminal));
  // This comes after the output was read, as the note is appended to it. Images can't make the
  // result fail.
  readImages(fields, result);
  return result;
}

// Three answers are possible: nothing when the member is missing or null, an empty handle when it
// says "unavailable", and otherwise the handle with its size in bytes.
Result<std::optional<OutputHandle>> readOutputHandle(const RawFields& fields, std::string_view key) {
  const auto raw = given(fields, key);
  if (!raw) return std::nullopt;
  RawFields inner;
  TRY(inner.splitObject(*raw));
  if (TRY(inner.requiredText("kind")) == "unavailable") return OutputHandle();
  std::string handle = TRY(inner.requiredText("handle"));
  return OutputHandle{std::move(handle), TRY(inner.requiredU64("framed_bytes"))};
}

// Expects at most one result for a call id, as matchResults leaves them. Arguments of [1] become
// {} and the result stays; arguments cut off as {"a": become {} too, but their result is replaced
// by the error about them. The step may have no results at all, and then just the arguments
// change.
void repairArguments(ModelStep& step) {
  for (ToolCall& call : step.calls) {
    const auto arguments = json::parse(call.arguments);
    if (arguments && arguments->object()) continue;
    const auto result = std::ranges::find(step.results, call.id, &ToolResult::callId);
    const bool answered = result != step.results.end();
    // Valid JSON that is no object may stay if the provider ran the tool itself; the call is
    // marked as such instead.
    if (arguments && (call.providerResult || (answered && result->providerNative))) {
      call.providerExecuted = true;
      continue;
    }
    if (!arguments && answered) {  // the tool never saw them
      // The message is made from the arguments as they were, so this has to come before they are
      // overwritten below.
      result->output = conversation::argumentError(call.name, call.arguments).value_or(result->output);
      result->failed = true;
      result->truncated = result->providerNative = false;
      result->outputHandle.clear();
      result->preview.reset();
      // The sizes, handle and preview described the former output, so they must change together
      // with it.
      result->outputBytes = result->storedBytes = result->output.size();
    }
    log::trace("convert", "event=persisted_tool_arguments_repaired call={} tool={} reason={}", call.id,
               call.name, arguments ? "non_object_json" : "malformed_json");
    call.arguments = "{}";
  }
}

}  // namespace tarv::sessions
