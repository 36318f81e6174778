/*
 * Reads the JSON arguments of tool calls and words the answer to a call whose arguments can't be
 * read. readArguments chains a parse that refuses repeated members at every depth with the
 * unwrapping of a "request" member. argumentError parses the text on its own, because it also
 * needs the place where parsing stopped.
 */
#include "engine/conversation/tool_arguments.h"

#include "engine/base/json/json_document.h"
#include "engine/conversation/tool_error.h"

namespace tarv {
namespace {

bool namesMemberTwice(const json::Value& value) {
  if (const json::Array* array = value.array()) return std::ranges::any_of(*array, namesMemberTwice);
  const json::Object* object = value.object();
  if (!object) return false;
  std::vector<std::string_view> names;
  names.reserve(object->size());
  for (const json::Member& member : *object) {
    if (namesMemberTwice(member.value)) return true;
    names.push_back(member.key);
  }
  // Sorting puts equal names side by side, so comparing neighbours is enough: b, c, b becomes b,
  // b, c.
  std::ranges::sort(names);
  return std::ranges::adjacent_find(names) != names.end();
}

}  // namespace

Result<json::Value> conversation::parseUniqueJson(std::string_view text, std::size_t depth) {
  json::Value value = TRY(json::parse(text, depth));
  if (namesMemberTwice(value)) return fail(Error::DuplicateField);
  return value;
}

std::optional<json::Value> conversation::unwrapRequestArgs(json::Value arguments) {
  constexpr std::size_t depth = 64;
  json::Value* request = arguments.find("request");
  if (!request) return arguments;
  // Members beside "request" are dropped: {"request":{"path":"a"},"path":"b"} gives {"path":"a"}.
  if (request->object()) return std::move(*request);
  const std::string* text = request->string();
  if (!text) return std::nullopt;
  // The text is held to the same rule on repeated members, but its result isn't unwrapped again: a
  // "request" inside it stays an ordinary member.
  auto parsed = parseUniqueJson(*text, depth);
  if (!parsed || !parsed->object()) return std::nullopt;
  return std::move(*parsed);
}

std::optional<json::Value> conversation::readArguments(std::string_view text) {
  auto parsed = parseUniqueJson(text);
  if (!parsed || !parsed->object()) return std::nullopt;
  return unwrapRequestArgs(std::move(*parsed));
}

std::optional<std::string> conversation::argumentError(std::string_view toolName,
                                                       std::string_view arguments) {
  json::Document document(json::Repeats::refused);
  const auto parsed = document.parse(arguments);
  // Only the outer text is judged here; what a "request" member holds plays no part.
  if (parsed && parsed->is(json::Kind::object)) return std::nullopt;
  ToolErrorInfo error{.toolName = std::string(toolName)};
  if (parsed) {
    error.message = "Tool arguments must be a JSON object. The call was not executed.";
    error.suggestion = "Reissue the tool call with a JSON object matching the tool schema.";
    return formatToolError(error);
  }

  // Counted in bytes from the start of arguments, which the stopping place must therefore point
  // into.
  const auto offset = static_cast<std::size_t>(document.stoppedAt() - arguments.data());
  const auto describe = [&](std::string_view failure, std::string_view message, std::string_view suggestion) {
    error.message = message;
    error.details = {{.key = "failure", .value = failure},
                     {.key = "received_bytes", .value = arguments.size()}};
    error.suggestion = suggestion;
  };
  // Asked first, because the offset tells something only about syntax errors.
  if (parsed.error() != Error::SyntaxError) {
    describe("rejected_value",
             "Tool arguments repeated an object key or held a value tarv cannot accept, so tarv did not run "
             "the call. The conversation shows its arguments as {}.",
             "Reissue the call with each object key used once and values matching the tool schema.");
  } else if (offset >= arguments.size()) {
    // Parsing used up all the bytes: a stop at 11 in the 11 bytes of {"path":"a" counts as
    // truncated. So does any syntax error in an empty text, where even offset 0 reaches the size.
    describe("truncated",
             "Tool arguments ended before the JSON was complete, so tarv did not run the call. The "
             "conversation shows its arguments as {}.",
             "Reissue the complete call. Your arguments stopped after received_bytes; keep long arguments "
             "concise or split the work into smaller calls.");
  } else {
    describe("syntax_error",
             "Tool arguments were not valid JSON, so tarv did not run the call. The conversation shows its "
             "arguments as {}.",
             "Reissue the call with valid JSON. Parsing failed at error_offset; escape quotes, backslashes, "
             "and newlines inside strings.");
    // Has to follow describe, which replaces the whole list of details.
    error.details.push_back({.key = "error_offset", .value = offset});
  }
  return formatToolError(error);
}

}  // namespace tarv
