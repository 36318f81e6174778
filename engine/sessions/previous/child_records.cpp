/*
 * Reads which subagents a previous session had from its folder "subagent" and refuses data that
 * breaks the stored format. readPreviousChildren prefers children.json, which parseChildRecords
 * turns into whole nodes through the small readers above it. Only when that file is missing does
 * it go to relationship-index.bin, which gives ids alone. The first bad member ends the reading
 * through TRY, so one bad child refuses the whole set.
 */
#include "engine/sessions/previous/child_records.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json_document.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/previous/previous_session.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions {
namespace {

// The order matters here and in outcomeNames: word() casts a name's place in the list to the enum,
// so "awaiting_approval" becomes the ChildPhase with the value 2.
constexpr std::string_view phaseNames[] = {"idle", "running", "awaiting_approval", "interrupted", "finished"};
constexpr std::string_view outcomeNames[] = {"completed", "failed", "cancelled", "interrupted", "lost"};
constexpr std::size_t mostRootMessages = 256;
constexpr std::size_t longestInstructions = 65'536;
constexpr std::size_t longestFailure = 256;

// Each reads one member and fails with InvalidState.
template <class Enum, std::size_t N>
Result<Enum> word(json::Field field, const std::string_view (&names)[N]) {
  const auto text = field.text();
  // A member that is no text ends up like an unknown name, with `found` at the end of the list.
  const auto* found = text ? std::ranges::find(names, *text) : std::end(names);
  if (found == std::end(names)) return fail(Error::InvalidState);
  return static_cast<Enum>(found - names);
}

Result<std::string> text(json::Field field) {
  if (!field.text()) return fail(Error::InvalidState);
  return std::string(*field.text());
}

Result<digest::Bytes32> fingerprint(json::Field field) {
  const auto bytes = digestFromHex(field.text().value_or(""));
  if (!bytes) return fail(Error::InvalidState);
  return *bytes;
}

// The value, or nothing for null.
template <class Read>
auto ifGiven(json::Field field, Read read)
    -> Result<std::optional<typename decltype(read(field))::value_type>> {
  if (!field.given()) return std::nullopt;
  // Only a value that isn't given becomes nothing; one that is there but wrong still fails.
  return TRY(read(field));
}

Result<PersistentAgent> persistentAgent(json::Field field) {
  PersistentAgent agent{TRY(text(field["agent"])), TRY(text(field["instructions"]))};
  // The limit counts bytes, and instructions of just that size are accepted.
  if (!conversation::isAgentName(agent.agent) || agent.instructions.size() > longestInstructions ||
      !text::isValidUtf8(agent.instructions))
    return fail(Error::InvalidState);
  return agent;
}

// The work that it does: what the root session's user wanted with it.
Result<AgentMessage> activeWork(json::Field field) {
  AgentMessage work{.id = TRY(text(field["id"]))};
  work.text = TRY(text(field["message"]));
  work.fingerprint = TRY(fingerprint(field["request_fingerprint"]));
  work.rootUserIntentContext = TRY(text(field["root_user_intent_context"]));
  work.permissionMode = TRY(word<PermissionMode>(field["permission_mode"], storedModeNames));
  const auto complete = field["root_user_evidence_complete"].boolean();
  const auto createdAt = field["created_at_ms"].value().integer();
  const json::Field messages = field["root_user_messages"];
  // The completeness flag must be there but may be false. The list of messages may be empty; 256
  // are accepted, 257 refused.
  if (!complete || !createdAt || !messages.is(json::Kind::array) || messages.size() > mostRootMessages)
    return fail(Error::InvalidState);
  work.rootUserEvidenceComplete = *complete;
  work.createdAtMs = *createdAt;
  for (json::Field message : messages.elements()) work.rootUserMessages.push_back(TRY(text(message)));
  return work;
}

Result<SessionTreeNode> node(json::Field field) {
  SessionTreeNode node{.id = TRY(text(field["id"]))};
  const bool persistent = field["kind"].text() == "persistent";
  const auto generation = field["work_generation"].value().unsignedInteger();
  // The kind and the member "persistent" must agree: a "one_off" child that has the member is
  // refused, and so is a "persistent" one without it. An unknown kind also leaves `persistent`
  // false, so it needs the test of its own.
  if (!isPreviousId(node.id) || !generation || (!persistent && field["kind"].text() != "one_off") ||
      persistent != field["persistent"].given())
    return fail(Error::InvalidState);
  node.workGeneration = *generation;
  node.phase = TRY(word<ChildPhase>(field["phase"], phaseNames));
  node.persistent = TRY(ifGiven(field["persistent"], persistentAgent));
  node.active = TRY(ifGiven(field["active"], activeWork));
  // The stored work names no receiver, so it is taken from the agent. The check above has made
  // sure that a persistent child has one.
  if (node.active && persistent) node.active->receiver = node.persistent->agent;
  node.lastWorkId = TRY(ifGiven(field["last_work_id"], text));
  node.lastRequestFingerprint = TRY(ifGiven(field["last_request_fingerprint"], fingerprint));
  node.lastOutcome = TRY(ifGiven(field["last_outcome"],
                                 [](json::Field name) { return word<ChildOutcome>(name, outcomeNames); }));
  node.lastFailure = TRY(ifGiven(field["last_failure"], text));
  if (node.lastFailure && node.lastFailure->size() > longestFailure) return fail(Error::InvalidState);
  return node;
}

}  // namespace

Result<std::vector<SessionTreeNode>> parseChildRecords(std::string_view text, std::string_view parent) {
  json::Document document;
  const auto parsed = document.parse(text);
  if (!parsed) return fail(Error::SyntaxError);
  const auto version = (*parsed)["schema_version"].count();
  // Another number, such as 3, is reported as a schema that isn't supported. A missing version is
  // InvalidState instead.
  if (version && *version != 1 && *version != 2) return fail(Error::UnsupportedSchema);
  const json::Field children = (*parsed)["children"];
  // The records must name the session that is being read as their parent; those of another session
  // are refused.
  if (!version || (*parsed)["parent_id"].text() != parent || !children.is(json::Kind::array) ||
      children.size() > SessionTree::mostNodes)
    return fail(Error::InvalidState);
  std::vector<SessionTreeNode> nodes;
  for (json::Field child : children.elements()) nodes.push_back(TRY(node(child)));
  return nodes;
}

Result<PreviousChildren> readPreviousChildren(const fs::Folder& session, const std::string& parent,
                                              std::string& reason) {
  constexpr std::size_t largestRecords = 524'289;
  constexpr std::size_t largestIndex = 1024;
  // Puts the folder in front, as in "subagent/children.json is not valid JSON". The text is taken
  // by value, so that `reason` itself can be moved in and then written anew.
  auto refuse = [&](std::string why) {
    reason = "subagent/" + std::move(why);
    return fail(Error::InvalidSessionFormat);
  };
  // Links are followed neither here nor for the two files, so a link is not read as the session's
  // own data.
  const auto folder = fs::open(session, "subagent", {.folder = true, .followLinks = false});
  // No folder means that the session had no subagents, which is no error.
  if (!folder && folder.error() == Error::FileNotFound) return PreviousChildren();
  if (!folder) {
    reason = fmt::format("subagent can't be opened ({})", errorName(folder.error()));
    return fail(Error::InvalidSessionFormat);
  }

  const auto records =
      fs::readFile(*folder, "children.json", {.limit = largestRecords, .followLinks = false});
  if (records) {
    auto nodes = parseChildRecords(*records, parent);
    if (!nodes && nodes.error() == Error::SyntaxError) return refuse("children.json is not valid JSON");
    if (!nodes) return refuse(fmt::format("children.json {}", errorName(nodes.error())));
    PreviousChildren children{.nodes = std::move(*nodes)};
    // The ids are filled in here too, so a caller can go by `ids` whichever file they came from.
    for (const SessionTreeNode& child : children.nodes) children.ids.push_back(child.id);
    return children;
  }
  // Only a missing file leads on to the index. Falling back from one that can't be read would drop
  // the nodes and keep the bare ids without a word.
  if (records.error() != Error::FileNotFound)
    return refuse(fmt::format("children.json can't be read ({})", errorName(records.error())));

  const auto index =
      fs::readFile(*folder, "relationship-index.bin", {.limit = largestIndex, .followLinks = false});
  // With neither file there are no subagents, as without the folder.
  if (!index && index.error() == Error::FileNotFound) return PreviousChildren();
  auto ids = index ? readRelationshipIndex(*folder, *index, reason) : fail(Error::InvalidIndex);
  // `reason` has to be empty when the function is called: text left in it would be taken for what
  // readRelationshipIndex said.
  if (!ids && reason.empty()) return refuse("relationship-index.bin can't be read (InvalidIndex)");
  if (!ids) return refuse(std::move(reason));
  return PreviousChildren{.ids = std::move(*ids)};
}

}  // namespace tarv::sessions
