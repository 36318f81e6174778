/*
 * Makes the frames of a conversation from the JSON of saved turns. The three functions at the end
 * go through readPlain, which turns encoded bytes into text, splits the object and hands its
 * members to a reader. readFrame chooses the reader by kind; those for turns get the prompt from
 * readUser and the steps, steering and notes from readTurn. Within a step the results are matched
 * to the calls before arguments are repaired, since the repair looks up a result by the id of its
 * call. A call that was cut off is afterwards taken out of the last step again.
 */
#include "engine/sessions/previous/turn_records.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "engine/base/digest/base64.h"
#include "engine/base/json/json.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/sessions/item_reader.h"
#include "engine/sessions/previous/step_results.h"
#include "engine/sessions/turn_assembler.h"

namespace tarv::sessions {
namespace {

// Bytes that are no text were kept as {"encoding":"base64","data":"…"}. They become their escapes, as the
// model read them. Images are read from their base64.
void replaceEncodedTexts(json::Value& value) {
  if (json::Array* array = value.array()) {
    std::ranges::for_each(*array, replaceEncodedTexts);
  } else if (json::Object* object = value.object()) {
    // An object counts as encoded with exactly these two members:
    // {"encoding":"base64","data":"aGk="} becomes "hi". An object with a third member is searched
    // like any other. Data that can't be decoded becomes an empty text.
    if (object->size() == 2 && json::textMember(value, "encoding") == "base64") {
      auto bytes = base64::decode(json::textMember(value, "data"));
      value = text::toValidUtf8(bytes.value_or(""));
    } else {
      for (json::Member& member : *object)
        if (member.key == "inline_data" && member.value.object())
          member.value = std::string(json::textMember(member.value, "data"));
        else
          replaceEncodedTexts(member.value);
    }
  }
}

// A missing member and null both read as an empty list; anything else has to be an array.
Result<std::vector<std::string_view>> array(const RawFields& fields, std::string_view key) {
  const auto raw = fields.rawValue(key);
  if (!raw || *raw == "null") return std::vector<std::string_view>();
  return splitArray(*raw);
}

// The member as an object of its own; nothing when it is missing or null.
Result<std::optional<RawFields>> object(const RawFields& fields, std::string_view key) {
  const auto raw = fields.rawValue(key);
  if (!raw || *raw == "null") return std::nullopt;
  RawFields inner;
  TRY(inner.splitObject(*raw));
  return inner;
}

Result<ToolCall> readCall(const RawFields& fields) {
  ToolCall call{.id = TRY(fields.requiredText("id"))};
  call.name = TRY(fields.requiredText("name"));
  call.arguments = TRY(fields.requiredText("arguments_json"));
  call.providerResult = TRY(fields.optText("provider_result"));
  return call;
}

// Exactly one result for each call, and no two calls of one id: other steps can't be kept today.
void matchResults(ModelStep& step) {
  std::vector<ToolResult> results;
  std::set<std::string> ids;
  for (ToolCall& call : step.calls) {
    const auto found = std::ranges::find(step.results, call.id, &ToolResult::callId);
    if (found == step.results.end()) {
      results.push_back(partlyRunResult(call));
    } else {
      results.push_back(std::move(*found));
      // Taking the result out of the step lets a second call of the same id find the next one.
      step.results.erase(found);
    }
    while (!ids.insert(call.id).second) call.id += "-again";
    // The result takes id and name from the call, whatever was saved with it.
    results.back().callId = call.id;
    results.back().toolName = call.name;
  }
  step.results = std::move(results);
}

// The call that was cut off stands for itself, not in the step that it belonged to.
void takeOutCall(TurnRecord& turn, const std::string& id) {
  if (turn.steps.empty()) return;
  ModelStep& last = turn.steps.back();
  const auto result = std::ranges::find(last.results, id, &ToolResult::callId);
  // matchResults gives this output to a call that has no saved result. A call with another result
  // was finished and stays in its step.
  if (result == last.results.end() || result->output != resumeNote::partlyRun) return;
  last.results.erase(result);
  std::erase_if(last.calls, [&](const ToolCall& call) { return call.id == id; });
  // The replay was saved for the step with the call in it and no longer fits.
  last.replay.reset();
  // A step with neither calls nor an answer says nothing, so it goes as a whole.
  if (last.calls.empty() && !last.assistant) turn.steps.pop_back();
}

Result<ModelStep> readStep(std::string_view json) {
  RawFields fields, inner;
  TRY(fields.splitObject(json));
  ModelStep step{.assistant = TRY(fields.optText("assistant"))};
  for (std::string_view call : TRY(array(fields, "tool_calls"))) {
    TRY(inner.splitObject(call));
    step.calls.push_back(TRY(readCall(inner)));
  }
  for (std::string_view result : TRY(array(fields, "tool_results"))) {
    TRY(inner.splitObject(result));
    step.results.push_back(TRY(readStepResult(inner)));
  }
  step.replay = TRY(items::readReplay(fields));
  // In this order: the repair relies on one result for each call, found by an id that no other
  // call has.
  matchResults(step);
  repairArguments(step);
  return step;
}

// Early versions kept nothing but the text: it came when all steps were done.
Result<SteeringEntry> readSteering(std::string_view json, std::uint64_t steps) {
  // A bare string is the early form. It is placed after the last step, while the later form says
  // after which one it came.
  if (json.starts_with('"')) {
    auto text = json::parseStringValue(json);
    if (!text) return fail(Error::BadBody);
    return SteeringEntry{.text = std::move(*text), .afterSteps = steps};
  }
  RawFields fields;
  TRY(fields.splitObject(json));
  SteeringEntry entry{.text = TRY(fields.requiredText("text"))};
  entry.assistantPrefix = TRY(fields.optText("assistant_prefix"));
  // The place can't lie beyond the steps that were read: a count of 5 in a turn of 3 steps becomes
  // 3.
  entry.afterSteps = std::min(TRY(fields.requiredU64("after_tool_step_count")), steps);
  return entry;
}

Result<ContextNote> readNote(std::string_view json, std::uint64_t steps) {
  RawFields fields;
  TRY(fields.splitObject(json));
  ContextNote note = TRY(items::readNote(fields));
  note.afterSteps = std::min(TRY(fields.requiredU64("after_tool_step_count")), steps);
  return note;
}

Result<std::optional<ReasoningEffort>> readEffort(const RawFields& fields, std::string_view key) {
  const std::optional<std::string> name = TRY(fields.optText(key));
  return name ? base::parseAutoOrName(*name) : std::nullopt;
}

Result<TurnRecord> readTurn(const RawFields& frame) {
  constexpr std::uint64_t newestVersion = 14;
  TurnRecord turn;
  const std::optional<RawFields> fields = TRY(object(frame, "execution"));
  // A turn without "execution" used no tools that were recorded; an empty record is no error.
  if (!fields) return turn;
  const std::optional<std::uint64_t> version = TRY(fields->optU64("schema_version"));
  // A missing version counts as 1. Versions 0 and 15 are refused, 14 is still read.
  if (version.value_or(1) < 1 || version.value_or(1) > newestVersion) return fail(Error::BadBody);

  for (std::string_view step : TRY(array(*fields, "tool_steps"))) turn.steps.push_back(TRY(readStep(step)));
  // Steering and notes are held to this count, so the steps have to be read before them.
  const std::uint64_t steps = turn.steps.size();
  for (std::string_view entry : TRY(array(*fields, "steering")))
    turn.steering.push_back(TRY(readSteering(entry, steps)));
  for (std::string_view note : TRY(array(*fields, "context_notes")))
    turn.contextNotes.push_back(TRY(readNote(note, steps)));
  items::EndItem end = TRY(items::readEnd(*fields));
  turn.files = std::move(end.files);
  turn.summary = end.summary;

  // An empty list leaves the context unset.
  if (std::vector<std::string> context = TRY(fields->textArray("runtime_context")); !context.empty())
    turn.runtimeContext = std::move(context);
  if (const std::optional<RawFields> menu = TRY(object(*fields, "toolbox_menu"))) {
    std::string text = TRY(menu->requiredText("text"));
    turn.toolboxMenu = ToolboxMenu{std::move(text), TRY(menu->requiredU64("entries_hash"))};
  }
  if (const std::optional<RawFields> noted = TRY(object(*fields, "toolbox_noted")))
    turn.toolboxNoted =
        ToolboxNoted{TRY(noted->requiredU64("entries_hash")), TRY(noted->requiredU64("compaction_count"))};
  turn.effort = TRY(readEffort(*fields, "turn_effort"));
  turn.effortUpdate = TRY(readEffort(*fields, "effort_update"));
  return turn;
}

// Unlike other inner objects the user's input is required; missing or null is BadBody.
Result<UserInput> readUser(const RawFields& frame) {
  const std::optional<RawFields> user = TRY(object(frame, "user"));
  if (!user) return fail(Error::BadBody);
  return items::readInput(*user);
}

Result<ConversationFrame> readAnswered(const RawFields& fields) {
  AnsweredTurn turn{.user = TRY(readUser(fields))};
  turn.assistant = TRY(fields.requiredText("assistant"));
  turn.turn = TRY(readTurn(fields));
  turn.replay = TRY(items::readReplay(fields));
  return turn;
}

// A command that went on after the turn. What remains of it is a note.
Result<ConversationFrame> readBackgroundCommand(const RawFields& fields) {
  AnsweredTurn turn{.user = TRY(readUser(fields))};
  const std::optional<std::string> answer = TRY(fields.optText("assistant"));
  const std::string log = TRY(fields.requiredText("log_path"));
  const std::optional<std::string> url = TRY(fields.optText("url"));
  turn.assistant = answer.value_or("");
  if (!turn.assistant.empty() && !turn.assistant.ends_with('\n')) turn.assistant += '\n';
  turn.assistant += "[Historical command record: tarv no longer owns or controls this process";
  if (!log.empty()) turn.assistant += "; former log=" + log;
  if (url) turn.assistant += "; recorded url=" + *url;
  turn.assistant += ']';
  turn.turn = TRY(readTurn(fields));
  return turn;
}

Result<ConversationFrame> readInterrupted(const RawFields& fields) {
  InterruptedTurn turn{.user = TRY(readUser(fields))};
  turn.assistant = TRY(fields.optText("assistant"));
  turn.completedTools = TRY(fields.textArray("completed_tool_names"));
  // The steps have to be in place before the open call is handled, as takeOutCall looks for it in
  // the last of them.
  turn.turn = TRY(readTurn(fields));
  if (const std::optional<RawFields> open = TRY(object(fields, "tool_call"))) {
    // Wrapped in a step of its own so that repairArguments can mend it. There are no results in
    // it, so nothing but the call can change.
    ModelStep step{.calls = {TRY(readCall(*open))}};
    repairArguments(step);
    turn.call = std::move(step.calls[0]);
    takeOutCall(turn.turn, turn.call->id);
  }
  const std::optional<std::string> reason = TRY(fields.optText("terminal_reason"));
  const std::optional<std::string> origin = TRY(fields.optText("cancellation_origin"));
  // A missing reason or origin equals no text, so both flags are then false.
  turn.failed = reason == "failed";
  turn.cancelledByCompaction = origin == "compaction";
  const std::optional<RawFields> command = TRY(object(fields, "cancelled_command"));
  // The cancelled command is tied to the id of the open call; without that call it is left out.
  if (command && turn.call) {
    std::optional<std::string> artifact = TRY(command->optText("command_artifact_handle"));
    turn.command = CancelledCommand{turn.call->id, TRY(readOutputHandle(*command, "output_replay")),
                                    std::move(artifact).value_or("")};
  }
  return turn;
}

Result<ConversationFrame> readCompaction(const RawFields& fields) {
  CompactedSummary summary{.summary = TRY(fields.requiredText("summary"))};
  summary.removedTurns = TRY(fields.requiredU64("removed_turn_count"));
  summary.compactionCount = TRY(fields.requiredU64("compaction_count"));
  return summary;
}

Result<ConversationFrame> readFrame(const RawFields& fields) {
  const std::string kind = TRY(fields.requiredText("kind"));
  if (kind == "assistant") return readAnswered(fields);
  if (kind == "interrupted") return readInterrupted(fields);
  if (kind == "background_command") return readBackgroundCommand(fields);
  if (kind == "compacted_summary") return readCompaction(fields);
  // An unknown kind is an error. In readSessionDocument it fails the document, or ends the
  // conversation there when recovering.
  return fail(Error::BadBody);
}

// The result has the type that `read` returns, so one function serves frames, prompts and
// checkpoints.
template <class Read>
auto readPlain(std::string_view json, Read read) -> decltype(read(std::declval<RawFields>())) {
  // Declared outside the block because `json` points into it until the reader is done.
  std::string plain;
  // Parsing and writing the JSON anew is needed just for encoded texts. This quick search spares
  // it for records that don't have the word as a string.
  if (json.contains(R"("encoding")")) {
    json::Value value = TRY(json::parse(json));
    replaceEncodedTexts(value);
    json = plain = json::toText(value);
  }
  RawFields fields;
  TRY(fields.splitObject(json));
  return read(fields);
}

}  // namespace

Result<ConversationFrame> readTurnFrame(std::string_view json) {
  return readPlain(json, readFrame);
}

// Can be asked of a frame of any kind, as it looks at one member and not at "kind".
Result<std::vector<std::string>> readReplacedPrompts(std::string_view json) {
  return readPlain(json, [](const RawFields& fields) { return fields.textArray("root_user_messages"); });
}

Result<InterruptedTurn> readCheckpoint(std::string_view json) {
  return readPlain(json, [](const RawFields& fields) -> Result<InterruptedTurn> {
    InterruptedTurn turn{.user = TRY(readUser(fields))};
    // An empty answer leaves `assistant` unset, as if the model had not begun to speak.
    if (std::string answer = TRY(fields.requiredText("assistant_source")); !answer.empty())
      turn.assistant = std::move(answer);
    turn.turn = TRY(readTurn(fields));
    // A checkpoint doesn't say how the turn ended, so it is marked as both failed and stopped.
    turn.failed = turn.stopped = true;
    return turn;
  });
}

}  // namespace tarv::sessions
