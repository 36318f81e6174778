// Advice for the model on a command that failed: whether the same text may be run again.
#pragma once

#include <string_view>

namespace tarv::shell {

struct SessionResult;

// Empty when there is nothing to say.
std::string_view retryGuidance(const SessionResult& result);

}  // namespace tarv::shell
