/*
 * Checks a subagent request and cuts it down to what its action uses. buildRequest branches by
 * action: a message goes through checkMessage and comes back as it was given, the other actions
 * get a fresh request into which only checked fields are moved. The first fault found decides the
 * error, so the order of the checks matters to callers.
 */
#include "engine/tools/subagent_request.h"

#include "engine/base/files/durable.h"
#include "engine/base/provider_ref.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::tools {
namespace {

constexpr std::size_t maxTextBytes = 65'536, maxAgents = 256;
constexpr std::string_view parent = "parent";

bool isNameChar(char c) {
  return text::isLower(c) || text::isDigit(c) || c == '_' || c == '-';
}
bool isName(std::string_view name) {
  return !name.empty() && name.size() <= 64 && std::ranges::all_of(name, isNameChar);
}
// The limit counts bytes, not characters, and exactly 65,536 still pass.
bool isText(std::string_view text) {
  return !text.empty() && text.size() <= maxTextBytes && text::isValidUtf8(text);
}

Result<> checkMessage(const SubagentRequest& request) {
  if (!conversation::isAgentName(request.agent)) return fail(Error::InvalidAgent);
  // Comes before the checks of the single fields: a message to the parent that sets a model is an
  // InvalidParentMessage, whether or not the model is valid.
  if (request.agent == parent &&
      (request.instructions || request.report || request.model || request.effort || request.profile))
    return fail(Error::InvalidParentMessage);
  if (request.instructions && !isText(*request.instructions)) return fail(Error::InvalidInstructions);
  if (!isText(request.message)) return fail(Error::InvalidMessage);
  if (request.report && !conversation::parseReportCadence(*request.report)) return fail(Error::InvalidReport);
  if (request.model && !durable::validateField(*request.model)) return fail(Error::InvalidModel);
  if (request.effort && !base::parseAutoOrName(*request.effort)) return fail(Error::InvalidEffort);
  if (request.profile && !isName(*request.profile)) return fail(Error::InvalidProfile);
  return {};
}

Result<std::vector<std::string>> distinctAgents(std::vector<std::string> agents) {
  if (agents.empty()) return fail(Error::EmptyAgentList);
  // Counts before names that stand twice are dropped, so 257 times the same name is too many.
  if (agents.size() > maxAgents) return fail(Error::TooManyAgents);
  std::vector<std::string> distinct;
  for (std::string& agent : agents) {
    TRY(checkAgentName(agent));
    // Keeps the order in which names first appear: a, b, a becomes a, b. With 256 names at most,
    // searching the list is quick enough.
    if (std::ranges::find(distinct, agent) == distinct.end()) distinct.push_back(std::move(agent));
  }
  return distinct;
}

}  // namespace

Result<> checkAgentName(std::string_view name) {
  if (!conversation::isAgentName(name)) return fail(Error::InvalidAgent);
  if (name == parent) return fail(Error::InvalidParentTarget);
  return {};
}

Result<SubagentRequest> buildRequest(SubagentRequest request) {
  // Starts with the action alone; a field not moved in below is dropped.
  SubagentRequest checked{.action = request.action};
  switch (request.action) {
    case SubagentAction::wait:
      // Names given with a wait are dropped without being checked.
      return checked;
    case SubagentAction::message:
      TRY(checkMessage(request));
      return request;
    case SubagentAction::status:
      // A status may leave out the agent. Unlike stop, it accepts "parent".
      if (!request.agent.empty() && !conversation::isAgentName(request.agent))
        return fail(Error::InvalidAgent);
      break;
    case SubagentAction::close:
      // A close names either one agent or a list. Both together are refused; with neither,
      // distinctAgents reports the empty list.
      if (!request.agent.empty() && !request.agents.empty()) return fail(Error::InvalidAgent);
      if (request.agent.empty()) {
        checked.agents = TRY(distinctAgents(std::move(request.agents)));
        return checked;
      }
      // A single name gets the same check as for the actions below.
      [[fallthrough]];
    case SubagentAction::stop:
    case SubagentAction::approve:
    case SubagentAction::deny:
      TRY(checkAgentName(request.agent));
  }
  checked.agent = std::move(request.agent);
  // A note given with another action is dropped. For deny it may be absent, but not empty.
  if (request.action == SubagentAction::deny && request.note) {
    if (!isText(*request.note)) return fail(Error::InvalidMessage);
    checked.note = std::move(request.note);
  }
  return checked;
}

}  // namespace tarv::tools
