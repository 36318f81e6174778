// JSON-RPC 2.0 as the protocol server speaks it: one message a line, on standard input and output.
#pragma once

#include <expected>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "engine/base/json/json.h"
#include "engine/base/system/output.h"

namespace tarv {

// Null stands for a message without one. Equal only in kind and value: 7 is not "7".
using RpcId = std::variant<std::monostate, std::int64_t, std::string>;

// What the client asks or tells.
struct RpcRequest {
  RpcId id;
  std::string method;
  json::Value params;  // null when there are none
};

namespace rpc {
inline constexpr std::int64_t parseError = -32700;
inline constexpr std::int64_t invalidRequest = -32600;  // not now, or not before the user has acted
inline constexpr std::int64_t methodNotFound = -32601;
inline constexpr std::int64_t invalidParams = -32602;
inline constexpr std::int64_t internalError = -32603;
inline constexpr std::int64_t cancelled = -32800;
inline constexpr std::int64_t promptFailed = -32001;
}  // namespace rpc

// For clients that read more than the sentence.
struct RpcErrorData {
  std::string code;  // "LIBTARV_MODEL_UNSUPPORTED_EFFORT"; may be empty
  std::optional<std::string> model;
  std::optional<std::string> capability;
  std::optional<std::int64_t> holderPid;
};

// Why a request is refused.
struct RpcError {
  // An error without words of its own: the server finds them as it answers, so that TRY may be used in every
  // function that gives an RpcAnswer.
  RpcError(Error error) : error(error) {}
  RpcError(std::int64_t code, std::string message, std::optional<RpcErrorData> data = {})
      : code(code), message(std::move(message)), data(std::move(data)) {}

  std::int64_t code = rpc::internalError;
  std::string message;
  std::optional<RpcErrorData> data;
  Error error = Error::None;
};

// The result as JSON text.
using RpcAnswer = std::expected<std::string, RpcError>;

// So that TRY takes these, too.
namespace detail {
template <class T>
T take(std::expected<T, RpcError>& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}
}  // namespace detail

// `return refuse(rpc::invalidParams, "Missing params");`
inline std::unexpected<RpcError> refuse(std::int64_t code, std::string message) {
  return std::unexpected(RpcError(code, std::move(message)));
}

struct RpcResult {
  RpcId id;
  std::string_view result;  // JSON text
};
struct RpcRefusal {
  RpcId id;
  const RpcError& error;
};
struct RpcNotification {
  std::string_view method;
  std::string_view params;  // JSON text
};
struct RpcCall {
  RpcId id;
  std::string_view method;
  std::string_view params;  // JSON text
};
using RpcMessage = std::variant<RpcResult, RpcRefusal, RpcNotification, RpcCall>;

// The way to the client, for every thread.
class RpcOutput {
 public:
  explicit RpcOutput(output::Sink& sink) : sink_(sink) {}
  // A whole line of valid UTF-8.
  Result<> write(std::string_view line);

 private:
  output::Sink& sink_;
  std::mutex mutex_;
};

namespace acp {

// Errors: those of the output, such as OutputReaderGone.
Result<> writeRpcMessage(RpcOutput& output, const RpcMessage& message);

// What the client puts under `_meta`, `tarv`; null when it is absent.
const json::Value* vendorMeta(const json::Value& object, std::string_view name);
// Whether it is there and true.
bool vendorFlag(const json::Value& object, std::string_view name);

}  // namespace acp
}  // namespace tarv
