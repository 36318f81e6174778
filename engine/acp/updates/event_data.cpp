/*
 * Writes the members of events about tool calls and model requests into `out`, inside an object
 * that the caller has begun. All captured texts share one budget, room_, which cut() spends in the
 * order it is called; so texts are first planned by importance and then written in reading order.
 * What doesn't fit, or goes beyond 128 entries of a list, is left out and sets truncated_. Without
 * captures_ only names, ids, counts and the like are written.
 */
#include "engine/acp/updates/event_data.h"

#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_schema.h"

namespace tarv::acp {
namespace {

constexpr std::size_t mostEntries = 128;  // of any list
constexpr std::size_t longestSchema = 8192;

// Empty if the tool was given a null schema.
std::string schemaOf(const ToolDeclaration& tool) {
  std::string text;
  json::JsonWriter out(text);
  if (const auto* own = std::get_if<const ObjectSchema*>(&tool.schema))
    toolSchema::writeJsonSchema(out, *own);
  else if (const auto& given = std::get<std::shared_ptr<const json::Value>>(tool.schema))
    out.value(*given);
  return text;
}

}  // namespace

// A message with as much of its texts as goes out.
struct EventData::Message {
  // Pointer and views refer to the caller's messages, which must outlive the plan.
  const ModelMessage* message;
  std::string_view text;
  std::vector<std::string_view> arguments;  // of its calls
};

std::string_view EventData::cut(std::string_view text) {
  // With 10 bytes of room, a text of 8 leaves 2; the next, of 5, keeps 2 at most and sets
  // truncated_.
  const std::string_view kept = utf8::prefix(text, room_);
  room_ -= kept.size();
  truncated_ |= kept.size() < text.size();
  return kept;
}

void EventData::content(std::string_view name, std::optional<std::string_view> text) {
  // Without capture the key is missing altogether, while a captured text that doesn't exist is
  // written as null.
  if (!captures_) return;
  out.key(name);
  if (text)
    out.value(cut(*text));
  else
    out.null();
}

void EventData::writeCall(const ToolCall& call, std::string_view arguments) {
  out.beginObject()
      .member("callId", call.id)
      .member("name", call.name)
      .member("provenance", call.providerExecuted ? "provider_executed" : "tarv_local");
  if (captures_) out.member("argumentsJson", arguments);
  out.endObject();
}

void EventData::call(const ToolCall& call) {
  out.key("call");
  writeCall(call, captures_ ? cut(call.arguments) : "");
}

void EventData::calls(const std::vector<ToolCall>& calls) {
  out.key("toolCalls").beginArray();
  // The min() is needed: first() must not be asked for more than the span holds.
  for (const ToolCall& call : std::span(calls).first(std::min(calls.size(), mostEntries)))
    writeCall(call, captures_ ? cut(call.arguments) : "");
  out.endArray();
  truncated_ |= calls.size() > mostEntries;
}

// Of the last messages. The first to be planned have the room.
template <class List>
std::vector<EventData::Message> EventData::plan(const List& messages, bool newestFirst) {
  std::vector<Message> planned;
  const std::size_t count = std::min(messages.size(), mostEntries);
  truncated_ |= messages.size() > count;
  for (std::size_t at = 0; at < count; ++at) {
    // Both orders choose the last 128. Of 130 messages, newest first takes indexes 129 down to 2,
    // the other order 2 up to 129.
    const std::size_t index = newestFirst ? messages.size() - 1 - at : messages.size() - count + at;
    const ModelMessage& message = messages[index];
    Message& one = planned.emplace_back(&message, cut(message.text));
    for (const ToolCall& call : message.calls) {
      if (one.arguments.size() < mostEntries) one.arguments.push_back(cut(call.arguments));
    }
    truncated_ |= message.calls.size() > mostEntries;
  }
  // Newest first was only for sharing out the room; the result is back in the order of the
  // conversation.
  if (newestFirst) std::ranges::reverse(planned);
  return planned;
}

void EventData::write(const std::vector<Message>& messages) {
  // Indexed by the number of the role, so the order must be that of its enum.
  constexpr std::string_view roles[] = {"system", "user", "assistant", "tool"};
  out.beginArray();
  for (const Message& one : messages) {
    const ModelMessage& message = *one.message;
    out.beginObject()
        .member("role", roles[static_cast<std::size_t>(message.role)])
        .member("content", one.text)
        .textOrNull("toolCallId", message.callId)
        .textOrNull("toolName", message.toolName)
        .key("toolResultStatus");
    if (message.isError)
      out.value(*message.isError ? "failure" : "success");
    else
      out.null();
    out.member("imageCount", std::uint64_t{message.images.size() + message.resultImages.size()});
    out.key("toolCalls").beginArray();
    // Bounded by the planned arguments, not by message.calls, which may be longer than 128.
    for (std::size_t at = 0; at < one.arguments.size(); ++at) writeCall(message.calls[at], one.arguments[at]);
    out.endArray().endObject();
  }
  out.endArray();
}

void EventData::writeTools(const std::vector<ToolDeclaration>& tools) {
  const auto shown = std::span(tools).first(std::min(tools.size(), mostEntries));
  truncated_ |= tools.size() > mostEntries;
  std::vector<std::string_view> descriptions;
  // Every description gets its room before any schema does, so a large schema of the first tool
  // can't cost a later one its description.
  for (const ToolDeclaration& tool : shown) descriptions.push_back(captures_ ? cut(tool.description) : "");
  out.key("tools").beginArray();
  for (std::size_t at = 0; at < shown.size(); ++at) {
    out.beginObject().member("name", shown[at].name);
    if (captures_) {
      const std::string schema = schemaOf(shown[at]);
      // A schema that doesn't fit takes no room, so a smaller one after it may still go out.
      const bool fits = schema.size() <= std::min(longestSchema, room_);  // half a schema is of no use
      truncated_ |= !fits;
      if (fits) room_ -= schema.size();
      out.member("description", descriptions[at]).textOrNull("inputSchemaJson", fits ? schema : "");
    }
    out.endObject();
  }
  out.endArray();
}

void EventData::request(const ModelCallRequest& request) {
  // This and `choices` are indexed by enum values: a new value needs its name at the same place,
  // or the lookup reads past the end.
  constexpr std::string_view purposes[] = {"agent", "compaction",        "vision",
                                           "title", "permission_review", "auxiliary"};
  constexpr std::string_view choices[] = {"auto", "none", "required"};
  // messageCount is the full number, even when fewer messages are written below.
  out.key("parentCallId")
      .null()
      .member("purpose", purposes[static_cast<std::size_t>(request.purpose)])
      .member("model", request.model.model)
      .member("toolChoice", choices[static_cast<std::size_t>(request.options.toolChoice)])
      .memberOrNull("maxOutputTokens", request.options.maxOutputTokens)
      .member("messageCount", std::uint64_t{request.messages.size()});
  if (captures_) {
    // Planned before the instructions though written after them: the newest messages have first
    // call on the room, then the instructions, and the tools get what is left.
    const auto messages = plan(request.messages, true);
    const auto instructions = plan(request.instructions, false);
    out.key("instructions");
    write(instructions);
    out.key("messages");
    write(messages);
  }
  // Needed without capture as well: the tools are then listed by name alone.
  writeTools(request.tools);
}

}  // namespace tarv::acp
