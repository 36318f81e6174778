// How a tool's result stands in the log, and what concerns only people beside it.
#include "engine/base/text/utf8.h"
#include "engine/sessions/item_body.h"
#include "engine/sessions/item_names.h"
#include "engine/sessions/saved_result.h"

namespace tarv::sessions::items {
namespace {

// Both line numbers are written for each line, as null where the line has none on that side, so
// the objects all have the same keys.
void writeLines(JsonWriter& writer, const std::vector<DiffLine>& lines) {
  writer.beginArray();
  for (const DiffLine& line : lines) {
    writer.beginObject().member("kind", nameOf(diffLineNames, line.kind));
    writer.memberOrNull("old_line", line.oldLine).memberOrNull("new_line", line.newLine);
    writer.member("text", line.text).endObject();
  }
  writer.endArray();
}

// An object with a single key, the name of the kind. An exit code or a signal has its number as
// the value, so exit code 2 is stored as 2; the other kinds have an empty object there.
void writeProcess(JsonWriter& writer, const ProcessOutcome& outcome) {
  writer.beginObject().key(nameOf(processOutcomeNames, outcome.kind));
  if (outcome.kind == ProcessOutcome::Kind::exitCode || outcome.kind == ProcessOutcome::Kind::signal)
    writer.value(outcome.value);
  else
    writer.beginObject().endObject();
  writer.endObject();
}

// Has one more level than a process outcome: "failed" holds the name of the failure directly,
// while "returned" holds an object with the kind as its key.
void writeTerminal(JsonWriter& writer, const TerminalOutcome& outcome) {
  using Kind = TerminalOutcome::Kind;
  writer.beginObject();
  if (outcome.kind == Kind::failed) {
    writer.member("failed", nameOf(terminalFailureNames, outcome.failure));
  } else {
    writer.key("returned").beginObject().key(nameOf(terminalOutcomeNames, outcome.kind));
    if (outcome.kind == Kind::exited || outcome.kind == Kind::signal)
      writer.value(outcome.value);
    else
      writer.beginObject().endObject();
    writer.endObject();
  }
  writer.endObject();
}

}  // namespace

void writeFile(JsonWriter& writer, const FilePresentation& file) {
  writer.beginObject().member("path", file.path).member("kind", file.edited ? "edited" : "added");
  writeLines(writer.key("lines"), file.lines);
  writer.member("additions", file.additions)
      .member("deletions", file.deletions)
      .member("truncated", file.truncated);
  writer.memberOrNull("previous_content", file.previousContent);
  writer.memberOrNull("after_content", file.afterContent);
  // The key is written in either case. With an id the replay ignores any file_review item for this
  // result.
  writer.key("lifecycle_id");
  if (file.lifecycleId)
    writer.beginObject()
        .member("turn_id", file.lifecycleId->first)
        .member("call_id", file.lifecycleId->second)
        .endObject();
  else
    writer.null();
  writer.textOrNull("content_handle", file.contentHandle);
  // Unlike the fields above, this one is left out when there is nothing to say, not written as
  // null. An empty list is thus read back as no review lines.
  if (file.reviewLines && !file.reviewLines->empty())
    writeLines(writer.key("review_lines"), *file.reviewLines);
  writer.endObject();
}

// Writes the tool_result first and then up to three records that name it by call_id. The order
// matters, because the replay looks for the result when it meets them and passes them over if it
// isn't there.
void addResult(Records& to, const ToolResult& result) {
  // What was not saved before is saved by the session, under the name that its content gives.
  bool saved = !result.outputHandle.empty();
  std::string handle = saved ? result.outputHandle : resultFileName(result.output);
  // Stays empty, and is stored as null, when the result has neither a handle nor images.
  std::string images = result.imageHandle;
  if (images.empty() && !result.images.empty())
    images = "image-" + resultFileName(imageBlocks(result.images));
  // A preview that the result brings along is kept; one is made from the output only if it has
  // none.
  auto preview = result.preview ? result.preview : std::optional(outputPreview(result.output));
  Body body;
  body.member("call_id", result.callId).member("tool_name", result.toolName);
  body.member("status", result.failed ? "failure" : "success").member("artifact_ref", handle);
  body.textOrNull("tool_image_handle", images);
  // For output that isn't saved yet, the stored size is that of the text in memory: five bytes of
  // output give 5. A saved result keeps the size that was noted with its handle.
  body.member("output_bytes", result.outputBytes)
      .member("stored_bytes", saved ? result.storedBytes : std::uint64_t{result.output.size()});
  body.member("completeness", result.truncated ? "partial" : "complete").member("preview", preview);
  body.member("provider_native", result.providerNative);
  if (result.reviewFeedback) body.member("review_feedback", true);
  body.member("created_at_ms", result.createdAtMs);
  body.list("permission_feedback", result.permissionFeedback,
            [&](const std::string& text) { body.writer().value(text); });
  body.value("committed_file_presentation", static_cast<bool>(result.file),
             [&](JsonWriter& writer) { writeFile(writer, *result.file); });
  // A replay without a handle counts as none, so that the reference and the size are either both
  // there or both absent.
  bool replayed = result.replay && !result.replay->handle.empty();
  body.textOrNull("command_replay_ref", replayed ? result.replay->handle : "");
  body.member("command_replay_bytes", replayed ? std::optional(result.replay->framedBytes) : std::nullopt);
  body.value("command_process_presentation", result.process.has_value(),
             [&](JsonWriter& writer) { writeProcess(writer, *result.process); });
  body.value("terminal_action_presentation", result.terminal.has_value(),
             [&](JsonWriter& writer) { writeTerminal(writer, *result.terminal); });
  body.addTo(to, "tool_result");

  // What concerns only people stands beside the result.
  if (result.subagentStarted) Body().member("call_id", result.callId).addTo(to, "subagent_started");
  if (result.opened)
    Body()
        .member("call_id", result.callId)
        .member("kind", nameOf(openedRecordNames, result.opened->kind))
        .member("target", result.opened->target)
        .addTo(to, "opened_record");
  // Written only if it tells people something that the output doesn't. The replay accepts it for
  // failed results only.
  if (result.displayOutput && !result.displayOutput->empty() && *result.displayOutput != result.output &&
      utf8::isValid(*result.displayOutput))
    Body()
        .member("call_id", result.callId)
        .member("display_output", *result.displayOutput)
        .addTo(to, "tool_display_output");
}

}  // namespace tarv::sessions::items
