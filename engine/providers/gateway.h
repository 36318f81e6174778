// The wire form of the maker's AI gateway: one form for the models of every upstream provider.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/providers/event_stream.h"
#include "engine/providers/wire.h"

namespace tarv::gateway {

Result<std::string> encodeRequest(const ModelCallRequest& request);

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const providers::Secrets& secrets);

}  // namespace tarv::gateway
