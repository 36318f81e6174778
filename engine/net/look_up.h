// Host names and their addresses, for callers that must see an address before they let a request go there
// (Request::address). HTTP exchanges look names up by themselves.
#pragma once

#include "engine/base/call_control.h"
#include "native/net.h"

namespace tarv::net {

using native::IpAddress;

// All addresses, at least one. Gives up at once on a cancel or a deadline: Cancelled, TimedOut. Other errors:
// InvalidHostName, NameTooLong, UnknownHostName, NameServerFailure, NoAddressReturned.
Result<std::vector<IpAddress>> lookUpHost(std::string_view host, const CallControl& control = {});

}  // namespace tarv::net
