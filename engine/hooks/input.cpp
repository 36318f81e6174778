/*
 * Builds the JSON document that a hook reads, and translates tool names and file arguments between
 * tarv's own and those of other agents. writeInput writes the event under the engine's names first
 * and, if asked, parses the finished text again to rename in it. ownArguments goes the other way
 * for arguments alone. Both rest on the same table, and text that can't be parsed passes through
 * unchanged.
 */
#include "engine/hooks/input.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::hooks {
namespace {

struct OutsideTool {
  std::string_view tool;
  std::string_view names;
  bool takesFile = false;  // its `path` is called file_path
};

// Only the first name is ever written, but matchers are tried against each: edit_file goes out as
// "Edit", and a matcher for "MultiEdit" still takes it.
constexpr OutsideTool outsideTools[] = {
    {"shell", "Bash"},
    {"read_file", "Read", true},
    {"edit_file", "Edit MultiEdit", true},
    {"write_file", "Write", true},
    {"glob_files", "Glob"},
    {"grep_files", "Grep"},
    {"web_fetch", "WebFetch"},
    {"web_search", "WebSearch"},
    {"subagent", "Task Agent"},
    {"ask_user_question", "AskUserQuestion"},
    {"skill", "Skill"},
};

const OutsideTool* findOutside(std::string_view tool) {
  const auto found = std::ranges::find(outsideTools, tool, &OutsideTool::tool);
  return found == std::end(outsideTools) ? nullptr : found;
}

void renameMember(json::Value& object, std::string_view from, std::string_view to) {
  // With `to` already there nothing is renamed, as the object would then hold that key twice.
  if (!object.object() || object.find(to)) return;
  for (json::Member& member : *object.object()) {
    if (member.key == from) member.key = to;
  }
}

// An object that names a tool and its input.
void renameTool(json::Value& call) {
  const OutsideTool* tool = findOutside(json::textMember(call, "tool_name"));
  if (!tool) return;
  json::Value* input = call.find("tool_input");
  if (tool->takesFile && input) renameMember(*input, "path", "file_path");
  std::string_view names = tool->names;
  call.set("tool_name", text::next(names, ' '));
}

std::string withOutsideNames(const std::string& document, const std::string& toolName) {
  auto value = json::parse(document);
  if (!value) return document;
  renameTool(*value);
  // Comes after the table, so that the name given with the event wins.
  if (!toolName.empty()) value->set("tool_name", toolName);
  // A batch names a tool in each of its calls, not just at the top.
  if (json::Value* calls = value->find("tool_calls"); calls && calls->array()) {
    for (json::Value& call : *calls->array()) renameTool(call);
  }
  return json::toText(*value);
}

// Bytes that are no text go out as numbers.
void writeText(std::string& out, std::string_view text) {
  if (utf8::isValid(text)) return json::writeString(out, text);
  json::JsonWriter bytes(out);
  bytes.beginArray();
  // Without the step through unsigned char, a byte such as 0xE9 would not come out as 233 where
  // char is signed.
  for (const char byte : text) bytes.value(static_cast<unsigned>(static_cast<unsigned char>(byte)));
  bytes.endArray();
}

}  // namespace

Field textField(std::string name, std::string_view text) {
  Field field{.name = std::move(name)};
  writeText(field.json, text);
  return field;
}

// The text goes into the document as it is, so it must be one complete JSON value.
Field jsonField(std::string name, std::string json) {
  return {std::move(name), std::move(json)};
}

std::string writeInput(const EventInput& input, bool outsideNames) {
  std::string document;
  json::JsonWriter out(document);
  const auto add = [&](const Field& field) { out.key(field.name).raw(field.json); };
  out.beginObject().textOrNull("session_id", input.sessionId).key("transcript_path").null();
  add(textField("cwd", input.folder));
  out.member("permission_mode", input.permissionMode)
      .member("hook_event_name", eventName(input.event))
      .member("tarv_surface", surfaceName(input.surface))
      .member("tarv_turn_id", input.turnId);
  if (!input.agent.empty()) add(textField("agent_id", input.agent));
  for (const Field& field : input.fields) add(field);
  out.endObject();
  return outsideNames ? withOutsideNames(document, input.otherName) : document;
}

std::string_view outsideToolNames(std::string_view tool) {
  const OutsideTool* found = findOutside(tool);
  return found ? found->names : std::string_view();
}

std::string ownArguments(std::string_view tool, std::string_view arguments) {
  const OutsideTool* found = findOutside(tool);
  // Only tools that take a file are parsed at all; for read_file, {"file_path":"a"} becomes
  // {"path":"a"}. Arguments that are no JSON object are returned as they came.
  auto value = found && found->takesFile ? json::parseObject(arguments) : std::nullopt;
  if (!value) return std::string(arguments);
  renameMember(*value, "file_path", "path");
  return json::toText(*value);
}

}  // namespace tarv::hooks
