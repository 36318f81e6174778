// JSON-RPC 2.0 as MCP speaks it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/base/json/json.h"

namespace tarv::mcp {

// What a server answers in place of a result.
struct ServerError {
  std::int64_t code = 0;
  std::string message;
  std::optional<json::Value> data;
};

namespace errorCode {
inline constexpr std::int64_t methodNotFound = -32601;
inline constexpr std::int64_t invalidParams = -32602;
inline constexpr std::int64_t internalError = -32603;
inline constexpr std::int64_t invalidReply = -32600;  // made here, for a reply that makes no sense
inline constexpr std::int64_t headerMismatch =
    -32020;  // these three refuse the modern protocol or its version
inline constexpr std::int64_t missingCapability = -32021;
inline constexpr std::int64_t unsupportedVersion = -32022;
inline constexpr std::int64_t addressToOpen = -32042;  // the user must first open the address in `data`
}  // namespace errorCode

struct Message {
  enum class Kind : std::uint8_t { reply, notification, request };

  Kind kind = Kind::reply;
  std::optional<std::uint64_t> id;   // of a reply: that of our request, where it names one
  json::Value serverId;              // of a request: to be given back as it is
  std::string method;                // of the other two
  json::Value params;                // an object, or null
  json::Value result;                // of a reply: an object
  std::optional<ServerError> error;  // of a reply, in place of the result
};

// Errors: SyntaxError, TooDeep, Ambiguous (JSON, but no message of JSON-RPC). A reply that is wrong in
// itself, but names its request, becomes an error answer, so that nobody waits for a better one.
Result<Message> readMessage(std::string_view text);

// `params` is a JSON text.
std::string writeRequest(std::uint64_t id, std::string_view method, std::string_view params);
std::string writeNotification(std::string_view method, std::string_view params = "{}");
std::string writeResult(const json::Value& serverId, std::string_view result);
std::string writeError(const json::Value& serverId, std::int64_t code, std::string_view message);

}  // namespace tarv::mcp
