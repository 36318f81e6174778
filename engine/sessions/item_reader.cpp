/*
 * Turns the JSON members of stored items into the values of a turn: inputs, assistant texts, tool
 * calls and their results, notes, model calls and endings. Small helpers come first; each reads
 * one member and settles what its absence means, while object and list open nested values for the
 * larger readers. The first failure is passed up through TRY and ends the item. Most readers build
 * a fresh value, so a failed one leaves nothing behind, but readReview and readInterruption write
 * into an object of the caller, which may then be partly changed.
 */
#include "engine/sessions/item_reader.h"

#include <algorithm>

#include "engine/base/digest/base64.h"
#include "engine/base/json/json.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/item_names.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions::items {
namespace {

// Members that may be missing and then have their default.
Result<std::string> text(const RawFields& fields, std::string_view key) {
  // Only an absent value becomes the empty text; a failure of optText is passed on. Where absent
  // and empty must stay apart, the readers call optText themselves.
  std::optional<std::string> value = TRY(fields.optText(key));
  return std::move(value).value_or("");
}
Result<std::uint64_t> number(const RawFields& fields, std::string_view key) {
  std::optional<std::uint64_t> value = TRY(fields.optU64(key));
  return value.value_or(0);
}
Result<bool> flag(const RawFields& fields, std::string_view key) {
  std::optional<bool> value = TRY(fields.optBool(key));
  return value.value_or(false);
}
// Finds the word's position in names and casts it, so the list must follow the order of Enum.
// Without the member the result is the enumerator with value 0.
template <class Enum, std::size_t N>
Result<Enum> word(const RawFields& fields, std::string_view key, const std::string_view (&names)[N]) {
  std::optional<std::size_t> value = TRY(fields.optName(key, names));
  return static_cast<Enum>(value.value_or(0));
}
Result<std::int64_t> signedNumber(const RawFields& fields, std::string_view key) {
  auto raw = fields.rawValue(key);
  // Missing and null both give 0, so a caller that needs the member has to check for it first, as
  // readModelCall does.
  if (!raw || *raw == "null") return 0;
  auto value = json::parse(*raw);
  // A text or any other value that is no integer fails instead of becoming 0.
  if (!value || !value->integer()) return fail(Error::BadBody);
  return *value->integer();
}

// The member as an object of its own; nothing when it is missing or null.
Result<std::optional<RawFields>> object(const RawFields& fields, std::string_view key) {
  auto raw = fields.rawValue(key);
  if (!raw || *raw == "null") return std::nullopt;
  RawFields inner;
  // Two layers come back: a failure when the value can't be split as an object, and an empty
  // optional when there is none. Callers take off the first with TRY and test the second.
  TRY(inner.splitObject(*raw));
  return inner;
}

// The element type is taken from what read returns, so read must return a Result. The call inside
// decltype is never run.
template <class Read>
auto list(const RawFields& fields, std::string_view key, Read read)
    -> Result<std::vector<typename decltype(read(fields))::value_type>> {
  std::vector<typename decltype(read(fields))::value_type> values;
  auto raw = fields.rawValue(key);
  if (!raw || *raw == "null") return values;
  // One RawFields serves all elements in turn, so read must return values of its own and keep no
  // reference to it. One bad element fails the whole list.
  RawFields element;
  for (std::string_view text : TRY(splitArray(*raw))) {
    TRY(element.splitObject(text));
    values.push_back(TRY(read(element)));
  }
  return values;
}

Result<ImageEntry> readImage(const RawFields& fields) {
  ImageEntry image;
  image.id = TRY(number(fields, "id"));
  image.path = TRY(fields.requiredText("path"));
  image.mediaType = TRY(fields.requiredText("media_type"));
  image.snapshotPath = TRY(text(fields, "snapshot_path"));
  image.snapshotSha256 = TRY(text(fields, "snapshot_sha256"));
  image.sourceRef = TRY(text(fields, "source_ref"));
  // A blob name serves as both hash and path and replaces the snapshot_sha256 read above, so this
  // has to come after it.
  if (std::string blob = TRY(text(fields, "blob")); !blob.empty())
    image.snapshotSha256 = image.blobPath = blob;
  // Bytes held in the item itself are base64; if they don't decode, the image is refused. An
  // absent or empty text leaves data as it was.
  if (std::string data = TRY(text(fields, "inline_data")); !data.empty()) {
    auto bytes = base64::decode(data);
    if (!bytes) return fail(Error::BadBody);
    image.data = std::move(*bytes);
  }
  return image;
}

Result<DiffLine> readLine(const RawFields& fields) {
  DiffLine line;
  line.text = TRY(text(fields, "text"));
  line.kind = TRY(word<DiffLineKind>(fields, "kind", diffLineNames));
  std::optional<std::uint64_t> old = TRY(fields.optU64("old_line"));
  // Line numbers are set only when stored; otherwise DiffLine's own default remains.
  if (old) line.oldLine = static_cast<std::uint32_t>(*old);
  std::optional<std::uint64_t> added = TRY(fields.optU64("new_line"));
  if (added) line.newLine = static_cast<std::uint32_t>(*added);
  return line;
}

// The id is optional as a whole, but once the object is there it needs both of its parts.
Result<std::optional<std::pair<std::uint64_t, std::string>>> readLifecycle(const RawFields& fields) {
  std::optional<RawFields> stored = TRY(object(fields, "lifecycle_id"));
  if (!stored) return std::nullopt;
  std::pair<std::uint64_t, std::string> lifecycle;
  lifecycle.first = TRY(stored->requiredU64("turn_id"));
  lifecycle.second = TRY(stored->requiredText("call_id"));
  return lifecycle;
}

// An outcome is an object with one member: which one, and its value when that is a number.
template <std::size_t N>
Result<std::pair<std::size_t, std::int64_t>> readOutcome(const RawFields& fields,
                                                         const std::string_view (&names)[N]) {
  // With {"exit_code":3} and processOutcomeNames the answer is position 0 and value 3; with
  // {"timed_out":{}} it is 2 and 0. No member, or a second one, would leave open which outcome is
  // meant.
  if (fields.members().size() != 1) return fail(Error::BadBody);
  const auto& [name, raw] = fields.members()[0];
  const auto* found = std::ranges::find(names, name);
  if (found == std::end(names)) return fail(Error::BadBody);
  // An object carries no number and counts as 0. Anything else has to be an integer or null.
  std::int64_t value = raw.starts_with('{') ? 0 : TRY(signedNumber(fields, name));
  return std::pair(static_cast<std::size_t>(found - names), value);
}

Result<TerminalOutcome> readTerminal(const RawFields& fields) {
  TerminalOutcome outcome;
  // "failed" is looked at first and decides alone; "returned" is then not read. An item with
  // neither is bad.
  std::optional<std::size_t> failure = TRY(fields.optName("failed", terminalFailureNames));
  if (failure) {
    outcome.kind = TerminalOutcome::Kind::failed;
    outcome.failure = static_cast<TerminalOutcome::Failure>(*failure);
    return outcome;
  }
  std::optional<RawFields> returned = TRY(object(fields, "returned"));
  if (!returned) return fail(Error::BadBody);
  auto [kind, value] = TRY(readOutcome(*returned, terminalOutcomeNames));
  // {"exited":1} gives position 4 and value 1, so the first values of Kind must stand in the order
  // of terminalOutcomeNames.
  outcome.kind = static_cast<TerminalOutcome::Kind>(kind);
  outcome.value = value;
  return outcome;
}

Result<std::optional<OutputHandle>> readCommandReplay(const RawFields& fields) {
  std::uint64_t bytes = TRY(number(fields, "command_replay_bytes"));
  std::optional<std::string> handle = TRY(fields.optText("command_replay_ref"));
  // The reference decides: a size without one is dropped, while a reference without a size is kept
  // with 0 bytes.
  if (!handle) return std::nullopt;
  return OutputHandle{std::move(*handle), bytes};
}

Result<FileChange> readFileChange(const RawFields& fields) {
  FileChange file;
  file.path = TRY(fields.requiredText("path"));
  file.newPath = TRY(text(fields, "new_path"));
  file.callId = TRY(text(fields, "tool_call_id"));
  file.toolName = TRY(text(fields, "tool_name"));
  file.action = TRY(word<FileAction>(fields, "action", fileActionNames));
  // Only the exact word "failure" counts, so a change without a status is taken as done.
  file.failed = TRY(text(fields, "status")) == "failure";
  file.wholeFileSeen = TRY(flag(fields, "model_view_covers_full_file"));
  file.stale = TRY(flag(fields, "stale"));
  return file;
}

Result<std::optional<TurnSummary>> readSummary(const RawFields& fields) {
  std::optional<RawFields> stored = TRY(object(fields, "turn_summary"));
  if (!stored) return std::nullopt;
  TurnSummary summary;
  summary.startedAtMs = TRY(signedNumber(*stored, "started_at_ms"));
  summary.completedAtMs = TRY(signedNumber(*stored, "completed_at_ms"));
  summary.thinkingMs = TRY(number(*stored, "thinking_duration_ms"));
  summary.durationMs = TRY(number(*stored, "turn_duration_ms"));
  std::optional<RawFields> tokens = TRY(object(*stored, "token_progress"));
  // A summary without token counts is still whole: the times are kept and the token members stay
  // at their defaults.
  if (!tokens) return summary;
  summary.inputTokens = TRY(number(*tokens, "input_tokens"));
  summary.outputTokens = TRY(number(*tokens, "output_tokens"));
  summary.inputExact = TRY(flag(*tokens, "input_exact"));
  summary.outputExact = TRY(flag(*tokens, "output_exact"));
  return summary;
}

Result<std::optional<std::string>> shortText(const RawFields& fields, std::string_view key) {
  std::optional<std::string> value = TRY(fields.optText(key));
  // A cause that is too long or not valid UTF-8 is dropped, so that a mere remark does not cost
  // the whole record.
  if (value && !text::isValidUtf8Bounded(*value, 256)) value.reset();
  return value;
}

}  // namespace

Result<FilePresentation> readFilePresentation(const RawFields& fields) {
  FilePresentation file;
  file.path = TRY(fields.requiredText("path"));
  // Any other kind, or none, reads as not edited.
  file.edited = TRY(text(fields, "kind")) == "edited";
  file.lines = TRY(list(fields, "lines", readLine));
  file.additions = TRY(number(fields, "additions"));
  file.deletions = TRY(number(fields, "deletions"));
  file.truncated = TRY(flag(fields, "truncated"));
  // Both contents stay optional, which keeps a file that was empty apart from one whose content
  // was not stored.
  file.previousContent = TRY(fields.optText("previous_content"));
  file.afterContent = TRY(fields.optText("after_content"));
  file.contentHandle = TRY(text(fields, "content_handle"));
  file.lifecycleId = TRY(readLifecycle(fields));
  // A member that is there sets the list, even an empty one for null or []; without the member the
  // field is not touched.
  if (fields.rawValue("review_lines")) file.reviewLines = TRY(list(fields, "review_lines", readLine));
  return file;
}

// Only the text is required; an input without images gets an empty list.
Result<UserInput> readInput(const RawFields& fields) {
  UserInput input;
  input.text = TRY(fields.requiredText("text"));
  input.images = TRY(list(fields, "images", readImage));
  input.workId = TRY(text(fields, "work_id"));
  return input;
}

Result<AssistantItem> readAssistant(const RawFields& fields) {
  AssistantItem item;
  item.text = TRY(fields.requiredText("text"));
  item.standalone = TRY(flag(fields, "standalone_response"));
  item.replay = TRY(readReplay(fields));
  return item;
}

Result<Shared<ProviderReplay>> readReplay(const RawFields& fields) {
  std::optional<RawFields> replay = TRY(object(fields, "provider_replay"));
  // Without a stored replay the pointer is empty, which is no failure.
  if (!replay) return Shared<ProviderReplay>();
  std::optional<RawFields> source = TRY(object(*replay, "source"));
  auto provider = source ? source->rawValue("provider") : std::nullopt;
  // This covers a missing source as well as a source without a provider, so source can be used
  // below without another test.
  if (!provider) return fail(Error::BadBody);
  ProviderReplay stored;
  stored.source.provider = TRY(providerFromJson(TRY(json::parse(*provider))));
  stored.source.model = TRY(source->requiredText("model"));
  // The parts stay JSON text and are not parsed here, so damage inside them is not noticed at this
  // point.
  stored.parts = TRY(replay->requiredText("parts_json"));
  return Shared<ProviderReplay>(std::move(stored));
}

Result<ToolCall> readCall(const RawFields& fields) {
  ToolCall call;
  call.id = TRY(fields.requiredText("call_id"));
  call.name = TRY(fields.requiredText("tool_name"));
  call.arguments = TRY(fields.requiredText("arguments_json"));
  call.argumentsState = TRY(word<ArgumentsState>(fields, "argument_integrity", argumentsStateNames));
  call.provisionalId = TRY(fields.optText("provisional_id"));
  call.providerResult = TRY(fields.optText("provider_result"));
  call.idState = TRY(word<CallIdState>(fields, "final_identity", callIdStateNames));
  call.providerExecuted = TRY(text(fields, "provenance")) == "provider_executed";
  // Arguments nested beyond what the JSON code takes don't fail the item. The call stays in the
  // turn with an empty object, marked as malformed so that nobody takes "{}" for what was asked.
  if (call.usable() && json::textNestsDeeperThan(call.arguments, json::maxDepth)) {
    call.arguments = "{}";
    call.argumentsState = ArgumentsState::malformedJson;
  }
  return call;
}

Result<ToolResult> readResult(const RawFields& fields) {
  ToolResult result;
  result.callId = TRY(fields.requiredText("call_id"));
  result.toolName = TRY(fields.requiredText("tool_name"));
  // The status must be there, but any word other than "failure" is a success.
  result.failed = TRY(fields.requiredText("status")) == "failure";
  result.outputHandle = TRY(fields.requiredText("artifact_ref"));
  result.imageHandle = TRY(text(fields, "tool_image_handle"));
  result.storedBytes = TRY(fields.requiredU64("stored_bytes"));
  std::optional<std::uint64_t> outputBytes = TRY(fields.optU64("output_bytes"));
  // Without output_bytes the output counts as stored in full: 120 stored bytes give 120 output
  // bytes.
  result.outputBytes = outputBytes.value_or(result.storedBytes);
  // Any word but "complete" means truncated, so an unfamiliar one errs towards output that is cut
  // short.
  result.truncated = TRY(fields.requiredText("completeness")) != "complete";
  result.preview = TRY(fields.optText("preview"));
  // The item holds at most a preview, so output starts as that, or empty. The stored output is
  // named by outputHandle.
  result.output = result.preview.value_or("");
  result.providerNative = TRY(flag(fields, "provider_native"));
  result.reviewFeedback = TRY(flag(fields, "review_feedback"));
  result.createdAtMs = TRY(signedNumber(fields, "created_at_ms"));
  result.permissionFeedback = TRY(fields.textArray("permission_feedback"));
  std::optional<RawFields> file = TRY(object(fields, "committed_file_presentation"));
  if (file) result.file = TRY(readFilePresentation(*file));
  result.replay = TRY(readCommandReplay(fields));
  std::optional<RawFields> process = TRY(object(fields, "command_process_presentation"));
  if (process) {
    // The value means what the kind says, such as an exit code or a signal number.
    auto [kind, value] = TRY(readOutcome(*process, processOutcomeNames));
    result.process = ProcessOutcome{static_cast<ProcessOutcome::Kind>(kind), value};
  }
  std::optional<RawFields> terminal = TRY(object(fields, "terminal_action_presentation"));
  if (terminal) result.terminal = TRY(readTerminal(*terminal));
  return result;
}

// Adds review rows to a presentation the caller already has. The lifecycle id, optional in
// readFilePresentation, is required here, and it replaces the one in file before it is checked.
Result<> readReview(const RawFields& fields, FilePresentation& file) {
  file.lifecycleId = TRY(readLifecycle(fields));
  if (!file.lifecycleId) return fail(Error::BadBody);
  file.reviewLines = TRY(list(fields, "rows", readLine));
  return {};
}

Result<ContextNote> readNote(const RawFields& fields) {
  ContextNote note;
  note.text = TRY(fields.requiredText("text"));
  // A note without sources is fine, but each source listed needs its path and its stamp.
  note.sources = TRY(list(fields, "sources", [](const RawFields& source) -> Result<ContextSource> {
    std::uint64_t stamp = TRY(source.requiredU64("stamp"));
    return ContextSource{TRY(source.requiredText("path")), stamp};
  }));
  return note;
}

Result<ModelCallRecord> readModelCall(const RawFields& fields) {
  ModelCallRecord call;
  // signedNumber would turn a missing time into 0, so presence is tested by itself.
  if (!fields.rawValue("at_ms")) return fail(Error::BadBody);
  call.atMs = TRY(signedNumber(fields, "at_ms"));
  call.elapsedMs = TRY(number(fields, "elapsed_ms"));
  call.compaction = TRY(text(fields, "purpose")) == "compaction";
  call.outcome = TRY(word<ModelCallRecord::Outcome>(fields, "outcome", callOutcomeNames));
  call.provider = TRY(fields.requiredText("provider"));
  call.model = TRY(fields.requiredText("model"));
  call.servedBy = TRY(fields.optText("served_by"));
  call.servedModel = TRY(fields.optText("served_model"));
  call.generationId = TRY(fields.optText("generation_id"));
  call.finish = TRY(fields.optText("finish"));
  call.failure = TRY(fields.optText("failure"));
  call.retryAfterSeconds = TRY(fields.optU64("retry_after_s"));
  call.nextTry = TRY(fields.optU64("next_try"));
  call.retryCause = TRY(shortText(fields, "retry_cause"));
  call.recoveredOnTry = TRY(fields.optU64("recovered_on_try"));
  call.resentAsTry = TRY(fields.optU64("resent_as_try"));
  call.resentCause = TRY(shortText(fields, "resent_cause"));
  call.showedText = TRY(flag(fields, "showed_text"));
  // Token counts stay optional, because an unknown count is not the same as 0.
  call.inputTokens = TRY(fields.optU64("input_tokens"));
  call.outputTokens = TRY(fields.optU64("output_tokens"));
  // Missing places read as 0, which puts the call before the first step and the first steering
  // text.
  call.afterSteps = TRY(number(fields, "after_tool_step_count"));
  call.afterSteering = TRY(number(fields, "after_steering_count"));
  std::optional<RawFields> stored = TRY(object(fields, "request_estimate"));
  // Most of the record is complete by now; without an estimate the member stays empty rather than
  // full of zeros.
  if (!stored) return call;
  RequestEstimate& estimate = call.estimate.emplace();
  estimate.serializedBytes = TRY(number(*stored, "serialized_bytes"));
  estimate.textTokens = TRY(number(*stored, "text_tokens"));
  estimate.inputTokens = TRY(number(*stored, "estimated_input_tokens"));
  estimate.imageIdentity = TRY(stored->optText("image_identity"));
  estimate.compactionCount = TRY(stored->optU64("compaction_count"));
  return call;
}

// Also the last step of readInterruption, so finished and interrupted turns store files and
// summary under the same names.
Result<EndItem> readEnd(const RawFields& fields) {
  EndItem end;
  end.files = TRY(list(fields, "files", readFileChange));
  end.summary = TRY(readSummary(fields));
  return end;
}

Result<EndItem> readInterruption(const RawFields& fields, InterruptedTurn& turn) {
  // The reason is required, and any word but "failed" leaves the turn as not failed.
  turn.failed = TRY(fields.requiredText("reason")) == "failed";
  turn.assistant = TRY(fields.optText("partial_text"));
  turn.cancelledByCompaction = TRY(text(fields, "cancellation_origin")) == "compaction";
  std::optional<OutputHandle> replay = TRY(readCommandReplay(fields));
  std::string artifact = TRY(text(fields, "command_artifact_ref"));
  // A command is made only when something was stored for it, and one already in the turn keeps its
  // other members. Both members below are then replaced together: with only a replay stored,
  // artifact becomes empty.
  if (replay || !artifact.empty()) {
    if (!turn.command) turn.command.emplace();
    turn.command->replay = std::move(replay);
    turn.command->artifact = std::move(artifact);
  }
  return readEnd(fields);
}

}  // namespace tarv::sessions::items
