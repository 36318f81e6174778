// The answer to a shell call that can't run as it was written.
#pragma once

#include <string>
#include <string_view>

namespace tarv::shell {

// {"error":{"code":"invalid_shell_request","executed":false,"problems":[…]}}, and where the mistakes can be
// mended without guessing the corrected call under "retry_with". `interactive`: the run can keep a terminal.
std::string retryAnswer(std::string_view arguments, bool interactive);

}  // namespace tarv::shell
