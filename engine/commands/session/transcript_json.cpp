/*
 * Turns a transcript into one JSON object on a single line. transcriptJson writes the session's
 * own facts, then std::visit hands each shown frame to its writeFrame overload, which goes down to
 * steps, calls and results. The helpers append to one shared JsonWriter and rely on their caller
 * for the position: some write a whole value, as array elements need, others a key with its value
 * or loose members into an object that is already open.
 */
#include "engine/base/json/json.h"
#include "engine/base/text/utf8.h"
#include "engine/commands/session/transcript.h"
#include "engine/sessions/item_body.h"

namespace tarv::session_cli {
namespace {

using json::JsonWriter;

// The key and both brackets are written here, so `write` must add exactly one complete value for
// an element. An empty list still gives `[]`.
template <class List, class Write>
void writeList(JsonWriter& out, std::string_view name, const List& list, Write write) {
  out.key(name).beginArray();
  for (const auto& element : list) write(out, element);
  out.endArray();
}

void writeText(JsonWriter& out, const std::string& text) {
  out.value(text);
}

void writeUser(JsonWriter& out, const UserInput& input) {
  out.key("user").beginObject().member("text", input.text);
  writeList(out, "images", input.images, [](JsonWriter& to, const ImageEntry& image) {
    to.beginObject().member("path", image.path).member("media_type", image.mediaType).endObject();
  });
  out.endObject();
}

void writeCall(JsonWriter& out, const ToolCall& call) {
  out.beginObject().member("id", call.id).member("name", call.name).member("arguments_json", call.arguments);
  out.memberOrNull("provider_result", call.providerResult).endObject();
}

void writeResult(JsonWriter& out, const ToolResult& result) {
  out.beginObject().member("tool_call_id", result.callId).member("tool_name", result.toolName);
  // A tool's output can hold bytes that are not UTF-8, so it is made valid before it goes into a
  // JSON string. The byte counts below come from the result, not from this text.
  out.member("status", result.failed ? "failure" : "success")
      .member("output", text::toValidUtf8(result.output));
  if (!result.outputHandle.empty()) out.member("output_handle", result.outputHandle);
  out.member("preview", result.preview);
  out.member("output_bytes", result.outputBytes).member("stored_output_bytes", result.storedBytes);
  out.member("truncated", result.truncated).member("provider_native", result.providerNative);
  out.member("created_at_ms", result.createdAtMs);
  writeList(out, "permission_feedback", result.permissionFeedback, writeText);
  if (result.file) sessions::items::writeFile(out.key("committed_file_presentation"), *result.file);
  out.endObject();
}

void writeStep(JsonWriter& out, const ModelStep& step) {
  out.beginObject().memberOrNull("assistant", step.assistant);
  writeList(out, "tool_calls", step.calls, writeCall);
  writeList(out, "tool_results", step.results, writeResult);
  out.endObject();
}

void writeSteering(JsonWriter& out, const SteeringEntry& entry) {
  out.beginObject().member("text", entry.text).memberOrNull("assistant_prefix", entry.assistantPrefix);
  out.member("after_tool_step_count", entry.afterSteps).endObject();
}

void writeWork(JsonWriter& out, const TurnRecord& turn) {
  out.key("execution").beginObject().member("schema_version", 3);
  writeList(out, "tool_steps", turn.steps, writeStep);
  writeList(out, "files", turn.files, sessions::items::writeFileChange);
  writeList(out, "steering", turn.steering, writeSteering);
  out.endObject();
}

void writeFrame(JsonWriter& out, const AnsweredTurn& turn) {
  writeUser(out.member("kind", "assistant"), turn.user);
  writeWork(out.member("assistant", turn.assistant), turn.turn);
}

void writeFrame(JsonWriter& out, const InterruptedTurn& turn) {
  writeUser(out.member("kind", "interrupted"), turn.user);
  // The key is written in either case, so a turn without a call reads `"tool_call":null`.
  out.memberOrNull("assistant", turn.assistant).key("tool_call");
  if (turn.call) {
    out.beginObject().member("id", turn.call->id).member("name", turn.call->name);
    out.member("arguments_json", turn.call->arguments).endObject();
  } else {
    out.null();
  }
  writeList(out, "completed_tool_names", turn.completedTools, writeText);
  const TurnRecord& work = turn.turn;
  // `execution` is left out when the turn recorded none of these four. Context notes alone bring
  // it in, with its three lists empty.
  if (!work.steps.empty() || !work.files.empty() || !work.steering.empty() || !work.contextNotes.empty())
    writeWork(out, work);
}

void writeFrame(JsonWriter& out, const CompactedSummary& summary) {
  out.member("kind", "compacted_summary").member("summary", summary.summary);
  out.member("removed_turn_count", summary.removedTurns).member("compaction_count", summary.compactionCount);
}

}  // namespace

std::string transcriptJson(const Transcript& transcript) {
  std::string line;
  JsonWriter out(line);
  out.beginObject().member("kind", "session_detail").member("id", transcript.id);
  if (!transcript.address.empty()) out.member("address", transcript.address);
  out.member("created_at_ms", transcript.createdMs).member("updated_at_ms", transcript.updatedMs);
  // history_len counts all frames, even when fewer are shown. With 3 frames and a tail of 1,
  // first() is 2, so first_turn is 3, counted from one, and only the last frame is written.
  out.member("history_len", std::uint64_t{transcript.frames.size()});
  if (transcript.tail) out.member("first_turn", std::uint64_t{transcript.first() + 1});
  out.member("conversation_language", transcript.language).key("history").beginArray();
  for (std::size_t i = transcript.first(); i < transcript.frames.size(); ++i) {
    out.beginObject();
    // Overload resolution picks the writer, so a frame type without a matching writeFrame doesn't
    // compile.
    std::visit([&](const auto& frame) { writeFrame(out, frame); }, transcript.frames[i]);
    out.endObject();
  }
  out.endArray().endObject();
  return line += '\n';
}

}  // namespace tarv::session_cli
