// What a line of the client says.
#pragma once

#include "engine/acp/rpc.h"

namespace tarv::acp {

// An answer to one of the server's own requests.
struct ClientReply {
  RpcId id;
  std::optional<json::Value> result;  // nothing: the client refused
};

struct Unreadable {
  RpcId id;  // as far as it can be told
  RpcError error;
};

// A request without an id is a notification.
using ClientMessage = std::variant<RpcRequest, ClientReply, Unreadable>;
ClientMessage parseMessage(std::string_view line);

// An id as a member of that name; null for anything else.
RpcId readId(const json::Value& object, std::string_view name);

// For a line too long to be read whole, from its beginning.
RpcId idInBeginning(std::string_view line);

}  // namespace tarv::acp
