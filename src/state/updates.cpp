/*
 * Turns the engine's JSON notifications into changes of a task. The kind of an update picks the
 * branch: text goes to the task's own streaming, which decides whether it joins the last item,
 * while tool calls are added once and then changed in place by their id. Fields that are missing
 * mostly leave the old value alone, so an update may carry only what has changed. Text of the
 * agent and output of tools are also searched for a local address after they have been added.
 */
#include "src/state/updates.h"

#include "engine/base/text/text.h"

namespace tarv::app {

namespace {

// Left open at its end, because more may follow before the closing tag; add_user_text cuts the
// block only from a text that starts with exactly this.
constexpr std::string_view reminder = "<system-reminder>\nThe user changed files with Undo or Redo.";
constexpr std::string_view reminder_end = "\n</system-reminder>";

std::string text_or(const json::Value& object, std::string_view key, std::string_view otherwise = {}) {
  const std::string* text = json::stringMember(object, key);
  return text ? *text : std::string(otherwise);
}

// Keeps a missing text apart from an empty one: a missing message id matches any message, an empty
// one is compared.
std::optional<std::string> optional_text(const json::Value& object, std::string_view key) {
  const std::string* text = json::stringMember(object, key);
  return text ? std::optional(*text) : std::nullopt;
}

const json::Value* present(const json::Value& object, std::string_view key) {
  const json::Value* value = object.find(key);
  return value && !value->isNull() ? value : nullptr;
}

// Reads `_meta.tarv.<key>` and gives null if a step is missing or the value is null. Callers that
// test only the pointer ask whether the key is there, not what it holds.
const json::Value* tarv_meta(const json::Value& update, std::string_view key) {
  const json::Value* meta = update.find("_meta");
  const json::Value* ours = meta ? meta->find("tarv") : nullptr;
  return ours ? present(*ours, key) : nullptr;
}

bool has_ended(const ToolCallEntry& call) {
  return call.status == "failed" || call.status == "completed";
}

void begin_tool_call(TaskState& task, const json::Value& update, double now) {
  task.close_thoughts(now);
  ToolCallEntry call = read_tool_call(update);
  // Without an id one is made from the number of items: "tool-7" when seven are there.
  if (!json::stringMember(update, "toolCallId")) call.id = "tool-" + std::to_string(task.items.size());
  // A call that is told again replaces the whole entry but keeps its place in the conversation.
  if (ToolCallEntry* known = task.tool_call(call.id)) {
    *known = std::move(call);
  } else {
    task.items.emplace_back(std::move(call));
  }
}

// The end of a text that grew by a piece; an address may have begun before it.
std::string_view grown_end(std::string_view text, std::size_t piece) {
  // Searching only the end keeps the cost of a long stream low: after a piece of 50 bytes the last
  // 250 are searched, so an address split between two pieces is still found whole.
  constexpr std::size_t longest_address = 200;
  return text.substr(text.size() - std::min(text.size(), piece + longest_address));
}

// Of endless output the end is kept.
void keep_end(std::string& text) {
  constexpr std::size_t most = 256 << 10;
  // Cuts only at 512 KiB, and then down to 256 KiB, so that the costly erase at the front comes
  // once in many pieces instead of with each one.
  if (text.size() < 2 * most) return;
  std::size_t start = text.size() - most;
  while (start < text.size() && (text[start] & 0xC0) == 0x80) start++;  // not within a letter
  text.erase(0, start);
}

void update_tool_call(TaskState& task, const json::Value& update) {
  ToolCallEntry* call = task.tool_call(json::textMember(update, "toolCallId"));
  // An update for a call that was never begun is dropped.
  if (!call) return;
  if (const std::string* title = json::stringMember(update, "title")) call->title = *title;
  // Must come before the content is read, since has_ended below judges by the status that this
  // same update brings.
  if (const std::string* status = json::stringMember(update, "status")) call->status = *status;
  if (tarv_meta(update, "workEnded")) call->work_ended = true;
  if (const json::Value* input = present(update, "rawInput")) call->raw_input = *input;
  std::size_t piece = 0;
  if (const json::Value* content = present(update, "content")) {
    // The running output comes piece by piece; the end brings the whole.
    std::string text = tool_call_content_text(content);
    piece = text.size();
    // An end without text keeps the output gathered so far.
    if (has_ended(*call) && !text.empty()) {
      call->text = std::move(text);
    } else {
      call->text += text;
      keep_end(call->text);
    }
    // No diffs means no news here, whereas an empty array of locations below does clear the old
    // ones.
    if (auto diffs = tool_call_diffs(content); !diffs.empty()) call->diffs = std::move(diffs);
  }
  if (const json::Value* locations = update.find("locations"); locations && locations->array())
    call->locations = read_location_paths(locations);
  if (piece) task.detect_preview_address(grown_end(call->text, piece));
}

void add_user_text(TaskState& task, const json::Value& update, double now) {
  const json::Value* content = update.find("content");
  if (content && json::textMember(*content, "type") == "image") {
    if (task.running) return;  // it shows already
    // The empty text finds or begins the message that the picture belongs to. After a user piece
    // the last item is always a UserMessage, which the next line relies on.
    task.append_chunk(TaskState::Role::user, "", optional_text(update, "messageId"), now);
    std::get<UserMessage>(task.items.back())
        .pictures.push_back({text_or(*content, "mimeType"), text_or(*content, "data")});
    return;
  }
  std::string text = content_block_text(update.find("content"));
  // What the desktop has put before the user's own words.
  if (text.starts_with(reminder)) {
    // When nothing but line breaks follows the block, the search finds no position and the whole
    // text is erased. A block without its closing tag stays as it is.
    if (const std::size_t end = text.find(reminder_end, reminder.size()); end != std::string::npos)
      text.erase(0, std::min(text.size(), text.find_first_not_of('\n', end + reminder_end.size())));
  }
  // Words that steer a running turn are new, so they are added even if they equal the prompt.
  if (task.running && !tarv_meta(update, "steering")) {
    // The engine repeats the prompt that shows already.
    for (std::size_t i = task.items.size(); i-- > 0;) {
      const auto* last = std::get_if<UserMessage>(&task.items[i]);
      if (!last) continue;
      if (last->text == text) return;
      // Only the latest prompt is compared; the same words further up do not count as a repeat.
      break;
    }
  }
  task.append_chunk(TaskState::Role::user, text, optional_text(update, "messageId"), now);
}

void add_agent_text(TaskState& task, const json::Value& update, double now) {
  const std::string text = content_block_text(update.find("content"));
  task.append_chunk(TaskState::Role::agent, text, optional_text(update, "messageId"), now);
  // A blank piece may have been dropped, so the last item need not be an agent message.
  const auto* last = task.items.empty() ? nullptr : std::get_if<AgentMessage>(&task.items.back());
  if (last) task.detect_preview_address(grown_end(last->text, text.size()));
}

void read_recovery(TaskState& task, const json::Value& update) {
  const json::Value* recovery = tarv_meta(update, "modelResponseRecovery");
  // An update that says nothing of recovery leaves the message standing; another state than the
  // two below takes it away.
  if (!recovery || !recovery->object()) return;
  const std::string_view state = json::textMember(*recovery, "state");
  const bool waits = state == "retrying" || state == "waiting";
  task.recovery = waits ? optional_text(*recovery, "message") : std::nullopt;
}

}  // namespace

// The title falls back to the name and then to "Tool": a call with only the name "grep" is titled
// "grep". The id may come out empty, which begin_tool_call makes up for.
ToolCallEntry read_tool_call(const json::Value& call) {
  const json::Value* input = call.find("rawInput");
  return {.id = text_or(call, "toolCallId"),
          .name = text_or(call, "name"),
          .title = text_or(call, "title", text_or(call, "name", "Tool")),
          .kind = text_or(call, "kind", "other"),
          .status = text_or(call, "status", "pending"),
          .text = tool_call_content_text(call.find("content")),
          .diffs = tool_call_diffs(call.find("content")),
          .locations = read_location_paths(call.find("locations")),
          .raw_input = input ? *input : json::Value()};
}

void apply_session_update(TaskState& task, const json::Value& update, double now) {
  const std::string_view kind = json::textMember(update, "sessionUpdate");
  if (kind == "agent_message_chunk") {
    add_agent_text(task, update, now);
  } else if (kind == "agent_thought_chunk") {
    task.append_chunk(TaskState::Role::thought, content_block_text(update.find("content")), {}, now);
  } else if (kind == "user_message_chunk") {
    add_user_text(task, update, now);
  } else if (kind == "tool_call") {
    begin_tool_call(task, update, now);
  } else if (kind == "tool_call_update") {
    update_tool_call(task, update);
  } else if (kind == "plan") {
    task.set_plan(read_plan_entries(update.find("entries")), now);
  } else if (kind == "notice") {
    // Open thoughts are not closed by a notice, but the next piece of thinking begins a new item
    // behind it.
    task.items.emplace_back(NoticeItem{text_or(update, "severity", "info"), text_or(update, "title"),
                                       optional_text(update, "detail")});
  } else if (kind == "usage_update") {
    const json::Value* used = update.find("used");
    const json::Value* size = update.find("size");
    const auto tokens = used ? used->unsignedInteger() : std::nullopt;
    const auto room = size ? size->unsignedInteger() : std::nullopt;
    // Both numbers or none: half an answer keeps the former pair.
    if (tokens && room) task.usage = {*tokens, *room};
  } else if (kind == "session_info_update") {
    read_recovery(task, update);
  } else if (kind == "current_mode_update") {
    ConfigOption* mode = option_of(task.options, "mode");
    const std::string* id = json::stringMember(update, "currentModeId");
    if (mode && id) mode->current_value = *id;
  } else if (kind == "config_option_update") {
    auto options = parse_config_options(update.find("configOptions"));
    // An empty result does not wipe the options, unlike the commands below, which are replaced
    // even by an empty list.
    if (!options.empty()) task.options = std::move(options);
  } else if (kind == "available_commands_update") {
    task.commands = read_available_commands(update.find("availableCommands"));
  }
}

std::string tool_call_subject(const ToolCallEntry& call) {
  // The order goes from the most telling to the least: a search with both a path and a pattern
  // shows its path.
  if (const json::Value* command = call.raw_input.find("command")) {
    if (const std::string* text = command->string()) return *text;
    if (command->array()) {
      std::string line;
      // ["git", "status"] becomes "git status"; words are not quoted, so the line is for showing,
      // not for running.
      for (const std::string& word : read_string_list(command)) line += (line.empty() ? "" : " ") + word;
      return line;
    }
  }
  for (const char* key : {"path", "file_path"}) {
    if (const std::string* text = json::stringMember(call.raw_input, key)) return *text;
  }
  if (!call.locations.empty()) return call.locations.front();
  for (const char* key : {"pattern", "query", "url"}) {
    if (const std::string* text = json::stringMember(call.raw_input, key)) return *text;
  }
  return {};
}

}  // namespace tarv::app
