#include "engine/commands/acp.h"

#include <fmt/format.h>

#include "engine/acp/serve/serve.h"
#include "engine/base/text/display_text.h"
#include "native/interrupts.h"

namespace tarv {
namespace {

std::expected<RunRequest, std::string> parseOptions(const CommandCall& call) {
  RunRequest options;
  options.contextLimits = call.flags.contextLimits;
  options.toolPlacements = call.flags.toolPlacements;
  args::ArgCursor cursor(call.command.flags, call.args);
  while (true) {
    const auto arg = cursor.next();
    if (!arg) return std::unexpected(commands::describeFlagIssue(*cursor.issue(), call.command.name));
    if (!*arg) return options;
    const auto applied = applyAgentRunFlag(options, **arg);
    if (!applied) {
      const std::string_view advice = runFlagAdvice(applied.error());
      return std::unexpected(advice.empty() ? fmt::format("invalid value for {}: {}", (*arg)->flag->name(),
                                                          text::sanitized((*arg)->text))
                                            : std::string(advice));
    }
  }
}

}  // namespace

Result<int> runAcp(const CommandCall& call) {
  const auto options = parseOptions(call);
  if (!options) {
    TRY(call.err.write(fmt::format("tarv acp: {}\n", options.error())));
    TRY(commands::writeUsageLine(call));
    return commands::usageError;
  }
  CancelSource stop;
  const native::Interrupts interrupts([&] { stop.cancel(); });
  native::Handle input(0);
  const auto served = acp::serve(input, call.out, *options, stop.token(), call.hasCommand);
  input.release();  // the process's own
  // A client that has gone away needs no exit status.
  if (!served && served.error() != Error::OutputReaderGone) return fail(served.error());
  return commands::succeeded;
}

}  // namespace tarv
