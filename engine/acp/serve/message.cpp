/*
 * Sorts one line from the client into a request, a reply to the server's own request, or something
 * unreadable that still carries an id where one can be found. Lines that can't be parsed whole are
 * scanned for their id instead.
 */
#include "engine/acp/serve/message.h"

#include "engine/base/text/text.h"

namespace tarv::acp {

RpcId readId(const json::Value& object, std::string_view name) {
  const json::Value* id = object.find(name);
  if (!id) return {};
  // A fraction such as 5.5 is neither an integer nor a string, so it gives the null id.
  if (const auto number = id->integer()) return *number;
  if (const std::string* text = id->string()) return *text;
  return {};
}

ClientMessage parseMessage(std::string_view line) {
  auto parsed = json::parse(line);
  if (!parsed && parsed.error() == Error::TooDeep)
    return Unreadable{idInBeginning(line), {rpc::invalidRequest, "Frame nests too deeply"}};
  if (!parsed) return Unreadable{{}, {rpc::parseError, "Parse error"}};
  json::Value& message = *parsed;
  RpcId id = readId(message, "id");
  // Tested before the method, and result before error: a message with both counts as answered.
  if (json::Value* result = message.find("result")) return ClientReply{std::move(id), std::move(*result)};
  if (message.find("error")) return ClientReply{std::move(id), std::nullopt};
  const std::string* method = json::stringMember(message, "method");
  if (!method || method->empty()) return Unreadable{std::move(id), {rpc::invalidRequest, "Parse error"}};
  json::Value* params = message.find("params");
  return RpcRequest{std::move(id), *method, params ? std::move(*params) : json::Value()};
}

// Follows nesting so that only a key of the outermost object counts: {"params":{"id":3},"id":4,
// gives 4.
RpcId idInBeginning(std::string_view line) {
  std::size_t depth = 0;
  for (std::size_t i = 0; i < line.size(); ++i) {
    const char c = line[i];
    if (c == '{' || c == '[') ++depth;
    if ((c == '}' || c == ']') && depth > 0) --depth;
    if (c != '"') continue;
    const std::size_t start = i + 1;
    // Steps over the character after a backslash, so an escaped quote doesn't end the string.
    for (++i; i < line.size() && line[i] != '"'; ++i) i += line[i] == '\\' ? 1 : 0;
    if (i >= line.size() || depth != 1 || line.substr(start, i - start) != "id") continue;
    std::string_view rest = text::trim(line.substr(i + 1));
    if (!rest.starts_with(':')) continue;
    rest.remove_prefix(1);
    // Without a comma or brace after it the value may be cut short: {"id":1 could have been 12.
    const std::size_t end = rest.find_first_of(",}");
    const auto value =
        end == rest.npos ? fail(Error::SyntaxError) : json::parse(text::trim(rest.substr(0, end)));
    return value ? readId(json::Object{{"id", *value}}, "id") : RpcId();
  }
  return {};
}

}  // namespace tarv::acp
