/*
 * Takes exactly one provider name and hands it to switchProvider, which can be interrupted;
 * whether the choice is in effect decides the exit code.
 */
#include "engine/commands/provider.h"

#include "engine/commands/interruptible.h"
#include "engine/commands/provider_switch.h"

namespace tarv {

Result<int> runProvider(const CommandCall& call) {
  if (call.args.size() != 1) {
    TRY(commands::writeUsageLine(call));
    return commands::usageError;
  }
  const auto target = base::parseProviderName(call.args[0]);
  if (!target) {
    TRY(commands::tellFailure(call, "expected gateway, google, codex, grok, or a configured name"));
    return commands::usageError;
  }
  return commands::runInterruptibly([&](const CancelToken& cancel) -> Result<int> {
    const auto outcome = TRY(commands::switchProvider(call, {.target = *target, .cancel = cancel}));
    // A provider that was already selected counts as in effect, so choosing it again succeeds.
    return outcome.inEffect ? commands::succeeded : commands::failed;
  });
}

}  // namespace tarv
