// The words in which a client reads an error of the engine.
#pragma once

#include "engine/acp/rpc.h"

namespace tarv::acp {

// Gives an error without words of its own some.
RpcError worded(const RpcError& error);

}  // namespace tarv::acp
