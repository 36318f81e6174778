// A command's end as it is kept beside its result.
#pragma once

#include <optional>
#include <string>

#include "engine/conversation/tool_result.h"
#include "engine/shell/session_result.h"

namespace tarv::shell {

// {"kind":"command","command":…,"cwd":…,"exit_code":…}, secrets in the command masked.
std::string commandRecord(const SessionResult& result);

// Nothing for a command that did what it should.
std::optional<ProcessOutcome> processOutcome(const SessionResult& result);

}  // namespace tarv::shell
