// A prompt that arrives while another one runs.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

enum class SteerFate : std::uint8_t {
  settled,    // queued for the running turn, or refused; the client has its answer or gets it later
  ownPrompt,  // the turn takes nothing more: it is to wait, and to run as a prompt of its own
};
SteerFate steer(AcpServer& server, const RpcRequest& request);

}  // namespace tarv::acp
