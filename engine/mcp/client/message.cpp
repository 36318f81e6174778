/*
 * Turns JSON-RPC texts into a `Message` and writes the texts that go out. `readMessage` tells the
 * kinds apart by their members: without a `method` it is a reply, which `readReply` checks; with
 * one it is a request if it has an id, else a notification. Reading is lenient about nulls and ids
 * sent as texts, but strict about the shape of the rest. The writers paste ready JSON together, so
 * what is handed to them must already be valid.
 */
#include "engine/mcp/client/message.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/number.h"

namespace tarv::mcp {
namespace {

constexpr std::size_t deepest = 256;

// Absent and null are the same to many servers.
const json::Value* given(const json::Value& message, std::string_view name) {
  const json::Value* value = message.find(name);
  return value && !value->isNull() ? value : nullptr;
}

// Some servers send our number back as a text.
std::optional<std::uint64_t> ourId(const json::Value* id) {
  // Both 7 and "7" name request 7. A text that is no number names none.
  if (!id) return std::nullopt;
  return id->string() ? text::parseNumber<std::uint64_t>(*id->string()) : id->unsignedInteger();
}

std::optional<ServerError> readError(const json::Value& error) {
  const json::Value* code = error.find("code");
  const std::string* message = json::stringMember(error, "message");
  if (!code || !code->integer() || !message) return std::nullopt;
  ServerError out{.code = *code->integer(), .message = *message, .data = {}};
  if (const json::Value* data = given(error, "data")) out.data = *data;
  return out;
}

ServerError invalidReply(std::string_view reason, std::string_view text) {
  return {.code = errorCode::invalidReply,
          .message = fmt::format("invalid reply ({}): {}", reason, text::truncateWithEllipsis(text, 83)),
          .data = {}};
}

Result<Message> readReply(const json::Value& whole, std::string_view text) {
  const json::Value* result = given(whole, "result");
  const json::Value* error = given(whole, "error");
  Message message{.id = ourId(whole.find("id"))};
  // True when both are there or neither is. Null counts as absent, so
  // {"result":null,"error":{...}} is a plain error.
  if (!result == !error)
    message.error = invalidReply("it has both a result and an error, or neither", text);
  else if (json::textMember(whole, "jsonrpc") != "2.0")
    message.error = invalidReply("its jsonrpc isn't \"2.0\"", text);
  else if (result && !result->object())
    message.error = invalidReply("its result isn't an object", text);
  else if (error && !(message.error = readError(*error)))
    message.error = invalidReply("its error isn't an error object", text);
  // No error here means that there is a result: the first check has ruled out that both are
  // missing.
  if (!message.error) message.result = *result;
  // Without an id nobody can be given the made-up error, so the text is refused as a whole. An
  // error object with another code, such as -32001 with a null id, still passes, with `id` empty.
  if (!message.id && message.error && message.error->code == errorCode::invalidReply)
    return fail(Error::Ambiguous);
  return message;
}

std::string message(const json::Value& id, std::string_view member, std::string_view value) {
  return fmt::format(R"({{"jsonrpc":"2.0","id":{},"{}":{}}})", json::toText(id), member, value);
}

}  // namespace

Result<Message> readMessage(std::string_view text) {
  const json::Value whole = TRY(json::parse(text, deepest));
  if (!whole.object()) return fail(Error::Ambiguous);
  // A `method` that is null doesn't make this a reply; it is refused below as no text.
  const json::Value* method = whole.find("method");
  if (!method) return readReply(whole, text);
  const json::Value* params = given(whole, "params");
  if (!method->string() || (params && !params->object()) || json::textMember(whole, "jsonrpc") != "2.0")
    return fail(Error::Ambiguous);
  Message message{.kind = Message::Kind::notification, .method = *method->string()};
  if (params) message.params = *params;
  // A null id counts as none, which makes the message a notification that gets no answer.
  if (const json::Value* id = given(whole, "id")) {
    message.kind = Message::Kind::request;
    message.serverId = *id;
  }
  return message;
}

// `method` goes in without escaping, so it must hold no quotes or backslashes.
std::string writeRequest(std::uint64_t id, std::string_view method, std::string_view params) {
  return fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"{}","params":{}}})", id, method, params);
}

std::string writeNotification(std::string_view method, std::string_view params) {
  return fmt::format(R"({{"jsonrpc":"2.0","method":"{}","params":{}}})", method, params);
}

std::string writeResult(const json::Value& serverId, std::string_view result) {
  return message(serverId, "result", result);
}

std::string writeError(const json::Value& serverId, std::int64_t code, std::string_view text) {
  std::string error;
  // Unlike the other texts this one may hold anything, so the JSON writer has to escape it.
  json::JsonWriter(error).beginObject().member("code", code).member("message", text).endObject();
  return message(serverId, "error", error);
}

}  // namespace tarv::mcp
