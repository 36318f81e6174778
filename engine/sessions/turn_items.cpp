/*
 * Turns the parts of a turn into log records, appended to a list that the caller passes in. Most
 * functions fill a Body with members and add it under the name of its type. The order of the
 * records carries meaning: TurnAssembler takes an item only where it may stand, so the input comes
 * first, then the beginning, then steps, steering and notes, and an end last.
 */
#include "engine/sessions/turn_items.h"

#include <fmt/format.h>

#include "engine/base/digest/base64.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/sessions/item_body.h"
#include "engine/sessions/item_names.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions::items {
namespace {

void writeReplay(JsonWriter& writer, const ProviderReplay& replay) {
  // A custom connection without a digest can't be told again from a changed one: its replay is of no use.
  auto provider = providerToJson(replay.source.provider);
  // Null still fills the place of the value, so the JSON around it stays whole.
  if (!provider) return void(writer.null());
  writer.beginObject().key("source").beginObject();
  writer.member("provider", *provider).member("model", replay.source.model).endObject();
  writer.member("parts_json", replay.parts).endObject();
}

void addAssistant(Records& to, std::string_view text, const Shared<ProviderReplay>& replay, bool standalone) {
  Body body;
  body.member("text", text);
  body.value("provider_replay", static_cast<bool>(replay),
             [&](JsonWriter& writer) { writeReplay(writer, *replay); });
  body.member("standalone_response", standalone).addTo(to, "assistant");
}

// `type` lets addRunning() store a running call with the same members as a finished one.
void addCall(Records& to, const ToolCall& call, std::string_view type = "tool_call") {
  Body body;
  body.member("call_id", call.id).member("tool_name", call.name).member("arguments_json", call.arguments);
  body.member("argument_integrity", nameOf(argumentsStateNames, call.argumentsState));
  body.member("provisional_id", call.provisionalId).member("provider_result", call.providerResult);
  body.member("final_identity", nameOf(callIdStateNames, call.idState));
  body.member("provenance", call.providerExecuted ? "provider_executed" : "tarv_local").addTo(to, type);
}

void writeImage(JsonWriter& writer, const ImageEntry& image) {
  writer.beginObject()
      .member("id", image.id)
      .member("path", image.path)
      .member("media_type", image.mediaType);
  bool stored = !image.blobPath.empty();
  // An image with a blob is known by its digest alone. Without one, the snapshot's path and digest
  // and the data itself are written, each null when empty.
  if (!stored) {
    writer.textOrNull("snapshot_path", image.snapshotPath)
        .textOrNull("snapshot_sha256", image.snapshotSha256)
        .textOrNull("inline_data", image.data ? base64::encode(*image.data) : "");
  }
  if (!image.sourceRef.empty()) writer.member("source_ref", image.sourceRef);
  if (stored) writer.member("blob", image.snapshotSha256);
  writer.endObject();
}

// A subagent's report to its parent, which arrives as a text of the parent's conversation.
void addChildReport(Records& to, std::string_view text) {
  // The report is recorded beside the text and not in its place. A text with another start, broken
  // JSON or a missing id adds nothing.
  if (!text.starts_with(conversation::subagentReport)) return;
  auto report = json::parse(text.substr(conversation::subagentReport.size()));
  const std::string* child = report ? json::stringMember(*report, "child_id") : nullptr;
  const std::string* work = report ? json::stringMember(*report, "work_id") : nullptr;
  if (child && work) Body().member("child", *child).member("work_id", *work).addTo(to, "child_report");
}

void addDelivered(Records& to, std::uint64_t input) {
  // Zero stands for an input without a sequence number, which has no delivery to record.
  if (input != 0) to.push_back(InputDelivered{input});
}

void writeFiles(Body& body, const std::vector<FileChange>& files) {
  body.list("files", files, [&](const FileChange& file) { writeFileChange(body.writer(), file); });
}

void writeSummary(Body& body, const std::optional<TurnSummary>& summary) {
  // The token counts lie in an object of their own, hence the two ends at the close.
  body.value("turn_summary", summary.has_value(), [&](JsonWriter& writer) {
    writer.beginObject()
        .member("started_at_ms", summary->startedAtMs)
        .member("completed_at_ms", summary->completedAtMs);
    writer.member("thinking_duration_ms", summary->thinkingMs)
        .member("turn_duration_ms", summary->durationMs);
    writer.key("token_progress").beginObject();
    writer.member("input_tokens", summary->inputTokens).member("output_tokens", summary->outputTokens);
    writer.member("input_exact", summary->inputExact).member("output_exact", summary->outputExact);
    writer.endObject().endObject();
  });
}

}  // namespace

void writeFileChange(JsonWriter& writer, const FileChange& file) {
  writer.beginObject().member("path", file.path).textOrNull("new_path", file.newPath);
  writer.member("tool_call_id", file.callId).member("tool_name", file.toolName);
  writer.member("action", nameOf(fileActionNames, file.action))
      .member("status", file.failed ? "failure" : "success");
  writer.member("model_view_covers_full_file", file.wholeFileSeen).member("stale", file.stale).endObject();
}

// The user's record comes first, and what follows adds to it. An author is written only for a
// parent or child, so a prompt without one is the user's own.
void addInput(Records& to, const UserInput& input) {
  Body body;
  body.member("text", input.text);
  body.list("images", input.images, [&](const ImageEntry& image) { writeImage(body.writer(), image); });
  body.textOrNull("work_id", input.workId).addTo(to, "user");
  addDelivered(to, input.inputSeq);
  if (input.sender == Sender::user) return;
  Body().member("by", input.sender == Sender::child ? "child" : "parent").addTo(to, "author");
  if (input.sender == Sender::child) addChildReport(to, input.text);
}

void addBeginning(Records& to, const TurnRecord& turn) {
  // Written before the other parts, since TurnAssembler::setEffort() refuses an effort that comes
  // after any of them. An update without an effort goes with the text of a default effort.
  if (turn.effort || turn.effortUpdate) {
    Body body;
    body.member("effort", turn.effort.value_or(ReasoningEffort()).text());
    if (turn.effortUpdate) body.member("update", turn.effortUpdate->text());
    body.addTo(to, "turn_effort");
  }
  if (turn.toolboxNoted)
    Body()
        .member("entries_hash", turn.toolboxNoted->entriesHash)
        .member("compaction_count", turn.toolboxNoted->compactionCount)
        .addTo(to, "toolbox_noted");
  // An empty list is left out, because setRuntimeContext() refuses one.
  if (turn.runtimeContext && !turn.runtimeContext->empty()) {
    Body body;
    body.list("messages", *turn.runtimeContext, [&](const std::string& text) { body.writer().value(text); });
    body.addTo(to, "runtime_context");
  }
  if (turn.toolboxMenu)
    Body()
        .member("text", turn.toolboxMenu->text)
        .member("entries_hash", turn.toolboxMenu->entriesHash)
        .addTo(to, "toolbox_menu");
}

void addStep(Records& to, const ModelStep& step) {
  // Only a step with calls and neither text nor replay does without this record. A step without
  // calls is marked as standalone, which makes TurnAssembler close it at once and not wait for
  // calls.
  if (step.assistant || step.replay || step.calls.empty())
    addAssistant(to, step.assistant.value_or(""), step.replay, step.calls.empty());
  // All calls go before the results: after the first result TurnAssembler accepts no further call
  // in that step.
  for (const ToolCall& call : step.calls) addCall(to, call);
  for (const ToolResult& result : step.results) addResult(to, result);
}

void addSteering(Records& to, const SteeringEntry& entry) {
  // Not standalone, so the text stays open until the steering record takes it as its prefix.
  // Marked as standalone it would come back as a step.
  if (entry.assistantPrefix) addAssistant(to, *entry.assistantPrefix, {}, false);
  Body body;
  body.member("text", entry.text);
  if (entry.sender != Sender::user) body.member("by", entry.sender == Sender::parent ? "parent" : "child");
  body.addTo(to, "steering");
  addDelivered(to, entry.inputSeq);
  // Here the start of the text alone decides, whoever sent it; addInput() asks for a child as
  // sender first.
  addChildReport(to, entry.text);
}

// The step count of a note is not written. TurnAssembler::addNote() counts again from where the
// record stands, so a note must be added right after the steps it follows.
void addNote(Records& to, const ContextNote& note) {
  Body body;
  body.member("text", note.text).list("sources", note.sources, [&](const ContextSource& source) {
    body.writer().beginObject().member("path", source.path).member("stamp", source.stamp).endObject();
  });
  body.addTo(to, "context_note");
}

// Unlike notes and steering, a model call has its place written out, as counts of steps and
// steering entries. The purpose keeps compactions apart from the turn's own calls.
void addModelCall(Records& to, const ModelCallRecord& call) {
  Body body;
  body.member("at_ms", call.atMs).member("elapsed_ms", call.elapsedMs);
  body.member("purpose", call.compaction ? "compaction" : "turn")
      .member("outcome", nameOf(callOutcomeNames, call.outcome));
  body.member("provider", call.provider).member("model", call.model);
  body.member("served_by", call.servedBy).member("served_model", call.servedModel);
  body.member("generation_id", call.generationId)
      .member("finish", call.finish)
      .member("failure", call.failure);
  body.member("retry_after_s", call.retryAfterSeconds).member("next_try", call.nextTry);
  body.member("retry_cause", call.retryCause).member("recovered_on_try", call.recoveredOnTry);
  body.member("resent_as_try", call.resentAsTry).member("resent_cause", call.resentCause);
  body.member("showed_text", call.showedText);
  body.member("input_tokens", call.inputTokens).member("output_tokens", call.outputTokens);
  body.member("after_tool_step_count", call.afterSteps).member("after_steering_count", call.afterSteering);
  body.value("request_estimate", call.estimate.has_value(), [&](JsonWriter& writer) {
    const RequestEstimate& estimate = *call.estimate;
    writer.beginObject().member("serialized_bytes", estimate.serializedBytes);
    writer.member("text_tokens", estimate.textTokens).member("estimated_input_tokens", estimate.inputTokens);
    writer.memberOrNull("image_identity", estimate.imageIdentity)
        .memberOrNull("compaction_count", estimate.compactionCount)
        .endObject();
  });
  body.addTo(to, "model_call");
}

void addEnd(Records& to, const AnsweredTurn& turn) {
  // Not standalone, so that finish() finds the text still open and takes it as the answer. An
  // empty answer without a replay needs no record, as finish() then gives an empty text.
  if (!turn.assistant.empty() || turn.replay) addAssistant(to, turn.assistant, turn.replay, false);
  Body body;
  writeFiles(body, turn.turn.files);
  writeSummary(body, turn.turn.summary);
  body.addTo(to, "turn_end");
}

// `callTold` means that the interrupted call is in the records already; a second one with the same
// id would be refused. Else it is added here without a result, and TurnAssembler::interrupt()
// picks it up as the call that was cut off.
void addEnd(Records& to, const InterruptedTurn& turn, bool callTold) {
  if (turn.call && !callTold) addCall(to, *turn.call);
  if (turn.command && !turn.command->callId.empty())
    Body().member("call_id", turn.command->callId).addTo(to, "cancelled_command");
  if (turn.wait)
    Body()
        .member("call_id", turn.wait->callId)
        .textOrNull("subagents", turn.wait->subagents)
        .addTo(to, "cancelled_wait");
  if (turn.questionCancelled) Body().member("asks", false).addTo(to, "cancel_question");

  Body body;
  body.member("reason", turn.failed ? "failed" : "cancelled").member("partial_text", turn.assistant);
  // Reference and size go together: without a handle both are null, even if the command has a
  // replay. The artifact doesn't depend on this.
  bool replayed = turn.command && turn.command->replay && !turn.command->replay->handle.empty();
  body.textOrNull("command_replay_ref", replayed ? turn.command->replay->handle : "");
  body.member("command_replay_bytes",
              replayed ? std::optional(turn.command->replay->framedBytes) : std::nullopt);
  body.textOrNull("command_artifact_ref", turn.command ? turn.command->artifact : "");
  writeFiles(body, turn.turn.files);
  writeSummary(body, turn.turn.summary);
  // Written only for a compaction, so its absence means that the turn ended in another way.
  if (turn.cancelledByCompaction) body.member("cancellation_origin", "compaction");
  body.addTo(to, "interruption");
}

void addRunning(Records& to, const ToolCall& call) {
  addCall(to, call, "tool_running");
}

void addRunningText(Records& to, std::string_view text) {
  // Marks where the new record will stand. addAssistant() has to append it as an Item right there,
  // since std::get throws for any other kind of record.
  std::size_t before = to.size();
  addAssistant(to, text, {}, false);
  std::get<Item>(to[before]).type = "assistant_running";
}

void addRetries(Records& to, const StatusRecord& status) {
  // A snapshot equal to the default one means that no retry is under way. The record is then
  // written with null, and nothing follows it.
  bool running = status.snapshot != RetryStatusSnapshot{};
  Body()
      .textOrNull("record", running ? fmt::format("{:02x}", fmt::join(status.snapshot, "")) : "")
      .addTo(to, "recovery");
  if (!running || !status.resent) return;
  Body body;
  body.member("try", static_cast<std::uint64_t>(status.attempt));
  // A label that is not valid UTF-8 or is longer than 256 bytes is left out, but the try itself is
  // still recorded.
  if (text::isValidUtf8Bounded(status.label, 256)) body.member("cause", status.label);
  body.addTo(to, "own_resend");
}

}  // namespace tarv::sessions::items
