/*
 * Resolves an address such as "s/writer/reader" to a saved session by walking down from the top
 * session through the children that each log records. The whole address is checked before the
 * store is read, so a malformed one is reported without touching any session. Each step then looks
 * up one name among the children of the session just read and reads the session of that child.
 * Failures come back as a Problem, with a code for programs and a message for the user.
 */
#include "engine/commands/session/address.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/text/text.h"
#include "engine/commands/session/request.h"
#include "engine/conversation/subagent.h"
#include "engine/sessions/child_data.h"

namespace tarv::session_cli {
namespace {

using sessions::ChildRecord;
using Found = std::expected<AddressedSession, Problem>;

constexpr std::size_t deepest = 4;
constexpr std::string_view invalidAddress = "InvalidAgentAddress";

std::unexpected<Problem> problem(std::string_view code, std::string message) {
  return std::unexpected(Problem{code, std::move(message)});
}

// The names are views into the address, which must outlive them. For "s/writer/reader" the slashes
// are at 1 and 8: the first name is substr(2, 6), "writer". For the last name `next` is npos, the
// length becomes huge and substr cuts it to the rest. "s/" gives one empty name and is refused.
std::expected<std::vector<std::string_view>, Problem> parseNames(std::string_view address) {
  std::vector<std::string_view> names;
  for (std::size_t slash = address.find('/'); slash != address.npos;) {
    const std::size_t next = address.find('/', slash + 1);
    const std::string_view name = address.substr(slash + 1, next - slash - 1);
    slash = next;
    // Checked before the name is added, so four names pass and a fifth is refused, whatever it is.
    if (names.size() == deepest) {
      return problem(invalidAddress, fmt::format("{} goes more than {} agents deep", address, deepest));
    }
    if (name.empty()) return problem(invalidAddress, fmt::format("{} has an empty agent name", address));
    if (!conversation::isAgentName(name)) {
      return problem(invalidAddress,
                     fmt::format("{} is not an agent name; agent names are lowercase letters, digits, \"_\", "
                                 "and \"-\", start with a letter or digit, and are at most 64 bytes",
                                 name));
    }
    names.push_back(name);
  }
  return names;
}

// Of several with one name the one that was heard of last.
const ChildRecord* findAgent(const std::vector<ChildRecord>& children, std::string_view name) {
  const ChildRecord* found = nullptr;
  for (const ChildRecord& child : children) {
    if (sessions::agentNameOf(child) == name && (!found || child.seq > found->seq)) found = &child;
  }
  return found;
}

// Names are listed once, in the order of the records; children without a name are left out.
std::unexpected<Problem> noAgent(const std::vector<ChildRecord>& children, std::string_view address,
                                 std::string_view name) {
  std::vector<std::string> names;
  for (const ChildRecord& child : children) {
    auto other = sessions::agentNameOf(child);
    if (other && std::ranges::find(names, *other) == names.end()) names.push_back(std::move(*other));
  }
  return problem("AgentNotFound",
                 fmt::format("session {} has no agent named {}; {}", address, name,
                             names.empty() ? "it has no agents"
                                           : fmt::format("its agents: {}", fmt::join(names, ", "))));
}

}  // namespace

Found findSession(sessions::SessionStore& store, const std::string& address) {
  AddressedSession found{.id = address.substr(0, address.find('/'))};
  if (!sessions::isSessionId(found.id))
    return problem(errorName(Error::InvalidSessionId), describeError(Error::InvalidSessionId));
  const auto names = parseNames(address);
  if (!names) return std::unexpected(names.error());

  auto saved = sessions::readSession(store, found.id);
  if (saved && saved->log.created.child) saved = fail(Error::NotFound);  // found only below its parent
  std::string reached = found.id;
  for (const std::string_view name : *names) {
    if (!saved) break;
    const auto& children = saved->log.state.children;
    const ChildRecord* agent = findAgent(children, name);
    if (!agent) return noAgent(children, reached, name);
    // The agent and the children point into `saved`, so the id must be copied out before the next
    // session is read over them.
    found.id = agent->id;
    reached += fmt::format("/{}", name);
    saved = sessions::readSession(store, found.id);
  }
  // Names the full address, even if the walk stopped at a session further up.
  if (!saved) return problem(errorName(commandError(saved.error())), describeError(saved.error(), address));
  found.saved = std::move(*saved);
  return found;
}

}  // namespace tarv::session_cli
