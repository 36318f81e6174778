/*
 * Turns what happens in a session into JSON text for the client. The builders in `updates` return
 * one complete object, told apart by its `sessionUpdate` member, and updateParams wraps such an
 * object together with the session id. A tool call is introduced by toolCall; later objects refer
 * to it by the same toolCallId. Message text goes through chunk, and steering relies on how that
 * text ends. Nothing is kept between calls, so ids and order are up to the caller.
 */
#include "engine/acp/updates/update_texts.h"

#include "engine/base/digest/base64.h"
#include "engine/base/digest/random_hex.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/sessions/stored_values.h"
#include "native/paths.h"

namespace tarv::acp {
namespace {

using json::JsonWriter;

// Indexed by the number of the call's kind, so the order has to be that of the enum: a value put
// in the middle there would shift the words after it.
constexpr std::string_view kindWords[] = {"read",    "edit",  "delete", "move", "search",
                                          "execute", "think", "fetch",  "other"};
// Indexed by enum value as well, by toolCallChange; toolCall writes its pending itself.
constexpr std::string_view statusWords[] = {"pending", "in_progress", "completed", "failed"};

void writeText(JsonWriter& out, std::string_view text) {
  out.beginObject().member("type", "content").key("content").beginObject();
  out.member("type", "text").member("text", text).endObject().endObject();
}

// The stretches of a change one by one: whole files may be large, and clients only show what is new.
void writeDiffs(JsonWriter& out, const FilePresentation& file, std::string_view workspace) {
  // The diff carries a full path: in the workspace /w, src/a.cpp becomes /w/src/a.cpp.
  const std::string path =
      paths::isAbsolute(file.path) ? file.path : std::string(workspace) + "/" + file.path;
  std::string before, after;
  // Context lines go to both sides, deletions to the old one, additions to the new one. Context a,
  // deletion b and addition c give an oldText of the lines a, b and a newText of a, c. Equal sides
  // write nothing.
  const auto write = [&] {
    if (before == after) return;
    out.beginObject().member("type", "diff").member("path", path);
    // A file that was not edited gets no oldText, even where lines were collected for it.
    if (file.edited) out.member("oldText", before);
    out.member("newText", after).endObject();
    before.clear();
    after.clear();
  };
  for (const DiffLine& line : file.lines) {
    const bool folded = line.kind == DiffLineKind::elision || line.kind == DiffLineKind::notice;
    if (folded) write();
    if (folded || line.kind == DiffLineKind::addition) {
      if (!folded) after.append(line.text) += '\n';
      continue;
    }
    before.append(line.text) += '\n';
    if (line.kind == DiffLineKind::context) after.append(line.text) += '\n';
  }
  // The last stretch has no fold behind it that would write it out.
  write();
}

std::string chunk(std::string_view kind, std::string_view messageId, std::string_view text) {
  std::string update;
  // Room for the text and the JSON around it; text with much to escape may still make the string
  // grow.
  update.reserve(text.size() + 160);
  JsonWriter out(update);
  out.beginObject().member("sessionUpdate", kind);
  if (!messageId.empty()) out.member("messageId", messageId);
  out.key("content").beginObject().member("type", "text").member("text", text).endObject();
  out.endObject();
  return update;
}

}  // namespace

std::string updateParams(std::string_view sessionId, std::string_view update) {
  std::string params;
  // The frame takes 26 characters besides id and update, so 32 are enough unless the id needs
  // escaping. `update` goes in as it stands and must be one whole JSON value.
  params.reserve(update.size() + sessionId.size() + 32);
  JsonWriter(params).beginObject().member("sessionId", sessionId).key("update").raw(update).endObject();
  return params;
}

std::string newMessageId() {
  return digest::randomHex(16);
}

namespace updates {

std::string toolCall(const ToolCallView& call) {
  std::string update;
  JsonWriter out(update);
  out.beginObject().member("sessionUpdate", "tool_call").member("toolCallId", call.id);
  out.member("name", call.name).member("title", call.title);
  out.member("kind", kindWords[static_cast<std::size_t>(call.kind)]).member("status", "pending");
  // Already JSON, so it goes in without quoting; broken text here would break the whole update.
  if (call.input) out.key("rawInput").raw(*call.input);
  out.key("_meta").beginObject().key("tarv").beginObject().key("toolCall").beginObject();
  out.member("internal", call.internal);
  if (call.mcp) {
    out.key("mcp").beginObject().member("server", call.mcp->server).member("tool", call.mcp->tool);
    out.endObject();
  }
  // Closes toolCall, tarv, _meta and the update, in this order.
  out.endObject().endObject().endObject().endObject();
  return update;
}

std::string toolCallChange(const ToolCallChange& change) {
  std::string update;
  JsonWriter out(update);
  out.beginObject().member("sessionUpdate", "tool_call_update").member("toolCallId", change.id);
  out.member("status", statusWords[static_cast<std::size_t>(change.status)]);
  // A file without added or deleted lines counts as unchanged, and its path isn't shown either.
  const bool changed = change.file && change.file->additions + change.file->deletions > 0;
  // With neither text nor change there is no content member at all, rather than an empty list. A
  // text that is set but empty still makes an entry.
  if (change.text || changed) {
    out.key("content").beginArray();
    if (change.text) writeText(out, *change.text);
    if (changed) writeDiffs(out, *change.file, change.workspace);
    out.endArray();
  }
  if (!change.commandRecord.empty()) out.key("command_result").raw(change.commandRecord);
  out.endObject();
  return update;
}

std::string toolCallText(std::string_view id, std::string_view text) {
  std::string update;
  JsonWriter out(update);
  // Carries no status, so output can be passed on without saying anything about how far the call
  // is.
  out.beginObject().member("sessionUpdate", "tool_call_update").member("toolCallId", id);
  out.key("content").beginArray();
  writeText(out, text);
  out.endArray().endObject();
  return update;
}

std::string toolCallTitle(std::string_view id, std::string_view title) {
  std::string update;
  JsonWriter(update)
      .beginObject()
      .member("sessionUpdate", "tool_call_update")
      .member("toolCallId", id)
      .member("title", title)
      .endObject();
  return update;
}

std::string workEnded(std::string_view id) {
  std::string update;
  JsonWriter out(update);
  out.beginObject().member("sessionUpdate", "tool_call_update").member("toolCallId", id);
  // The end of the work is told apart from the call's status, which this update leaves out.
  out.key("_meta").beginObject().key("tarv").beginObject().member("workEnded", true);
  out.endObject().endObject().endObject();
  return update;
}

std::string agentText(std::string_view messageId, std::string_view text) {
  return chunk("agent_message_chunk", messageId, text);
}

std::string userText(std::string_view messageId, std::string_view text) {
  return chunk("user_message_chunk", messageId, text);
}

std::string thought(std::string_view text) {
  return chunk("agent_thought_chunk", {}, text);
}

std::string userImage(std::string_view messageId, const LoadedImage& image) {
  std::string update;
  JsonWriter out(update);
  out.beginObject().member("sessionUpdate", "user_message_chunk").member("messageId", messageId);
  // The bytes have to be set, as they are dereferenced here.
  out.key("content").beginObject().member("type", "image").member("data", base64::encode(*image.bytes));
  out.member("mimeType", image.mediaType).endObject().endObject();
  return update;
}

std::string steering(std::string_view messageId, std::string_view text, std::string_view requestId,
                     std::string_view inputId) {
  std::string update = userText(messageId, text);
  // userText ends with the closing brace of the update. Taking it off lets _meta follow as one
  // more member; the three braces added at the end close tarv, _meta and the update.
  update.pop_back();
  update += R"(,"_meta":{"tarv":{"steering":)";
  // This writer appends to the text that is there but knows only its own nesting, so it closes
  // just the steering object.
  JsonWriter out(update);
  out.beginObject().key("requestId").raw(requestId);
  if (!inputId.empty()) out.member("inputId", inputId);
  out.endObject();
  return update += "}}}";
}

std::string sessionInfo(std::string_view title, std::int64_t updatedAtMs) {
  // Times are clamped between 0 and this, which keeps the year at four digits: -5 becomes the
  // start of 1970. If formatting fails, updatedAt is an empty string.
  constexpr std::int64_t lastMs = 253'402'300'799'999;  // of the year 9999
  std::string update;
  JsonWriter(update)
      .beginObject()
      .member("sessionUpdate", "session_info_update")
      .member("title", title)
      .member("updatedAt", time::formatUtc(std::clamp<std::int64_t>(updatedAtMs, 0, lastMs)).value_or(""))
      .endObject();
  return update;
}

std::string usage(std::uint64_t usedTokens, std::uint64_t windowTokens) {
  std::string update;
  JsonWriter(update)
      .beginObject()
      .member("sessionUpdate", "usage_update")
      .member("used", usedTokens)
      .member("size", windowTokens)
      .endObject();
  return update;
}

// Levels other than warning are sent as info.
std::string notice(NoticeLevel level, std::string_view title) {
  std::string update;
  JsonWriter(update)
      .beginObject()
      .member("sessionUpdate", "notice")
      .member("severity", level == NoticeLevel::warning ? "warning" : "info")
      .member("title", title)
      .endObject();
  return update;
}

std::string recovery(const ModelRecovery* state) {
  // Without a state the member is still written, as JSON null: leaving it out would not tell the
  // client that the retrying is over.
  const std::string text = state ? sessions::writeRecoveryState(*state) : "null";
  return R"({"sessionUpdate":"session_info_update","_meta":{"tarv":{"modelResponseRecovery":)" + text + "}}}";
}

}  // namespace updates
}  // namespace tarv::acp
