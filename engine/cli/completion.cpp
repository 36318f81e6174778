#include "engine/cli/completion.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"

namespace tarv::cli {

Result<int> runCompletion(const CommandCall& call) {
  if (call.args.size() == 1) {
    const std::string_view shell = call.args[0];
    if (shell == "bash" || shell == "zsh" || shell == "fish") {
      // LATER: the scripts.
      TRY(call.err.write("tarv completion: not available yet\n"));
      return commands::failed;
    }
    TRY(call.err.write(fmt::format("tarv completion: unknown shell {}; choose bash, zsh, or fish\n",
                                   text::sanitized(shell))));
  }
  TRY(commands::writeUsageLine(call));
  return commands::usageError;
}

}  // namespace tarv::cli
