// The protocol server from its first line to its last.
#pragma once

#include "engine/acp/server.h"
#include "native/handle.h"

namespace tarv::acp {

// Until the client closes the input, asks for the end, or reads no more; or until `stop`. `hasCommand`:
// whether this tarv has the command, for slash commands. Errors: those of the output.
Result<> serve(const native::Handle& input, output::Sink& out, const RunRequest& options,
               const CancelToken& stop, bool (*hasCommand)(std::string_view name));

}  // namespace tarv::acp
