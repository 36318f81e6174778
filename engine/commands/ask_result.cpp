/*
 * Writes an AskResult as a single line of JSON. writeResult() puts the members out in a fixed
 * order and leaves the tool calls and subagents to helpers that append to the same JsonWriter.
 * Some empty values are left out and others are written as null or as an empty text, so a reader
 * must not expect every member each time. Parts that are JSON already go in raw, and the finished
 * line is checked for valid UTF-8 at the end.
 */
#include "engine/commands/ask_result.h"

#include "engine/auth/credentials.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/stored_values.h"

namespace tarv::ask {
namespace {

using json::JsonWriter;

// For members that a reader may find missing; an empty text leaves out the name as well.
void member(JsonWriter& out, std::string_view name, std::string_view text) {
  if (!text.empty()) out.member(name, text);
}
void rawMember(JsonWriter& out, std::string_view name, const std::string& json) {
  // The text goes in unquoted, so it must be one complete JSON value. An empty one would leave a
  // key without a value.
  if (!json.empty()) out.key(name).raw(json);
}

void writeToolCall(JsonWriter& out, const AskToolCall& call) {
  out.beginObject()
      .member("name", call.name)
      .member("status", call.failed ? "error" : "success")
      .member("call_id", call.callId)
      .key("arguments")
      .raw(call.arguments ? *call.arguments : "null");
  writeTime(out, "started_at", call.startedAtMs);
  writeTime(out, "ended_at", call.endedAtMs);
  writeDuration(out, call.startedAtMs, call.endedAtMs);
  // The key is missing when the call has no result, so that differs from a result with an empty
  // text, which still has its members.
  if (const auto& result = call.result) {
    out.key("result").beginObject().member("text", result->text).member("bytes", result->bytes);
    out.member("truncated", result->truncated).endObject();
  }
  member(out, "action", call.action);
  // The category decides whether there is an error object; a code without a category is not
  // written. A category without a code gets "tool_failed".
  if (!call.errorCategory.empty()) {
    out.key("error").beginObject().member("category", call.errorCategory);
    out.member("code", call.errorCode.empty() ? "tool_failed" : call.errorCode).endObject();
  }
  rawMember(out, "command_result", call.commandRecord);
  member(out, "question", call.question);
  out.endObject();
}

void writeSubagent(JsonWriter& out, const AskSubagent& agent) {
  out.beginObject().textOrNull("name", agent.name).member("id", agent.id).key("usage");
  writeUsage(out, agent.usage, UsageForm::ask);
  out.endObject();
}

// Paths may hold any bytes, JSON may not.
std::string replaceBadBytes(std::string_view text) {
  // Decodes character by character and encodes each again, so that what comes out is well formed
  // whatever bytes went in. ASCII stays the same, and with it the quotes and braces of the JSON.
  std::string out;
  for (std::size_t i = 0; i < text.size();) {
    const auto [length, point] = utf8::decodeAt(text, i);
    utf8::append(out, point);
    i += length;
  }
  return out;
}

}  // namespace

void writeTime(JsonWriter& out, std::string_view name, std::int64_t milliseconds) {
  out.memberOrNull(name, time::formatUtc(milliseconds, true));
}

void writeDuration(JsonWriter& out, std::int64_t startedAtMs, std::int64_t endedAtMs) {
  // A clock set back during a call would give a negative span: a start at 500 and an end at 400
  // give 0, a start at 250 and an end at 1000 give 750.
  out.member("duration_ms", std::max<std::int64_t>(0, endedAtMs - startedAtMs));
}

std::string writeResult(const AskResult& result, bool asEvent) {
  std::string line;
  JsonWriter out(line);
  out.beginObject();
  if (asEvent) out.member("type", "result");
  out.member("output", result.output)
      .member("final_output", result.finalOutput)
      .member("exit_code", result.exitCode)
      .member("model", result.model);
  // Left out when empty, while the provider below is always present and null when unknown.
  member(out, "served_model", result.servedModel);
  out.textOrNull("resolved_provider", result.provider);
  out.member("session_id", result.sessionId).member("steps", result.steps);
  out.key("tool_calls").beginArray();
  for (const AskToolCall& call : result.toolCalls) writeToolCall(out, call);
  out.endArray().key("usage");
  writeUsage(out, result.usage, UsageForm::ask);
  if (!result.subagents.empty()) {
    out.key("subagents").beginArray();
    for (const AskSubagent& agent : result.subagents) writeSubagent(out, agent);
    out.endArray();
  }
  member(out, "error", result.error);
  if (const auto& failure = result.authFailure) {
    out.key("auth_failure").beginObject().member("source", auth::credentialLabel(failure->kind));
    out.member("reason", failure->unauthorized ? "http_unauthorized" : "credential_refresh_failed");
    out.member("http_status", failure->status).endObject();
  }
  if (result.recovery) out.key("recovery").raw(sessions::writeRecoveryState(*result.recovery));
  // Marks a failed run that said something but reached no complete answer: exit code 1, output
  // "Tw" and an empty final output give "partial":true. With exit code 0 it is never written.
  if (result.exitCode != 0 && !result.output.empty() && result.finalOutput.empty())
    out.member("partial", true);
  out.key("notices").beginArray();
  for (const AskNotice& notice : result.notices) {
    out.beginObject().member("topic", notice.topic).member("tone", notice.tone).member("text", notice.text);
    out.endObject();
  }
  out.endArray();
  // Present only when notices were dropped, so its absence means that the array above holds all
  // that were offered.
  if (result.noticesDropped) out.member("notices_dropped", result.noticesDropped);
  out.endObject();
  line += '\n';
  // Checked once over the whole line, since bad bytes can come from any text or raw part; the
  // slower rewriting is done only when needed.
  return utf8::isValid(line) ? line : replaceBadBytes(line);
}

}  // namespace tarv::ask
