/*
 * Checks the arguments of the slack command and then answers that it is not available. No
 * arguments at all show the help and count as success.
 */
#include "engine/cli/slack.h"

#include "engine/cli/help.h"

namespace tarv::cli {
namespace {

// One of the three words, and any number of `--json`.
Result<> checkArgs(const CommandCall& call) {
  args::ArgCursor cursor(call.command.flags, call.args);
  bool hasWord = false;
  while (true) {
    const auto arg = cursor.next();
    if (!arg) return fail(Error::InvalidSlackArguments);
    // An empty result without an error marks the end of the arguments.
    if (!*arg) break;
    if (!(*arg)->positional()) continue;
    const std::string_view word = (*arg)->text;
    if (hasWord || (word != "install" && word != "status" && word != "refresh")) {
      return fail(Error::InvalidSlackArguments);
    }
    hasWord = true;
  }
  // Reached with flags alone, as in tarv slack --json.
  if (!hasWord) return fail(Error::InvalidSlackArguments);
  return {};
}

}  // namespace

Result<int> runSlack(const CommandCall& call) {
  if (call.args.empty()) {
    TRY(call.out.write(commandHelp(call.command)));
    return commands::succeeded;
  }
  // Comes before the refusal below, so a mistyped word gives the usage error and not the message
  // about the system.
  if (const auto checked = checkArgs(call); !checked)
    return commands::reportUsageError(call, checked.error());
  TRY(call.err.write("tarv slack: not available on this system\n"));
  return commands::failed;
}

}  // namespace tarv::cli
