#include "engine/commands/session/session.h"

#include "engine/commands/session/request.h"

namespace tarv {

// "session resume" is a launch: the command line knows it.
Result<int> runSession(const CommandCall& call) {
  const std::string_view form = call.args.empty() ? std::string_view() : call.args[0];
  if (form == "fork") return session_cli::runFork(call);
  if (form == "recover") return session_cli::runRecover(call);
  if (form == "remove") return session_cli::runRemove(call);
  return session_cli::runShow(call);
}

}  // namespace tarv
