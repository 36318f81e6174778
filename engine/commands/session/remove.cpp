/*
 * Deletes one saved session for `tarv session remove` and tells the user what went. The arguments
 * after the form word pass through the parser that the session commands share, the store is opened
 * under the home folder, and the outcome is written as JSON or plain text. Usage mistakes are
 * reported with the usage error, later failures through refuse().
 */
#include "engine/sessions/remove.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/commands/session/request.h"

namespace tarv::session_cli {

// Takes an id only: what "last" means may have changed since the user looked.
Result<int> runRemove(const CommandCall& call) {
  const auto request = parseRequest(call, call.args.subspan(1));
  // The shared parser accepts --tail, which has no meaning for a removal, so it is turned down
  // here.
  if (!request || request->tail) return commands::reportUsageError(call, Error::InvalidLocalSurfaceArgs);
  const auto userHome = env::homeDir();
  if (!userHome) return refuse(call, request->json, Error::HomeNotSet);
  sessions::SessionStore store(*userHome);
  const auto agents = sessions::removeSession(store, request->selector);
  if (!agents) return refuse(call, request->json, agents.error());

  std::string text;
  if (request->json) {
    json::JsonWriter out(text);
    out.beginObject().member("kind", "session_removal").member("id", request->selector);
    out.member("removed_agents", *agents).endObject();
    text += '\n';
  } else {
    text = fmt::format("[session remove] removed {}\n", request->selector);
    // The text names the agents only if there were some; the JSON has the count even when it is 0.
    if (*agents > 0) text += fmt::format("removed_agents: {}\n", *agents);
  }
  TRY(call.out.write(text));
  return commands::succeeded;
}

}  // namespace tarv::session_cli
