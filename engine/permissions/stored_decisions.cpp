#include "engine/permissions/stored_decisions.h"

#include <algorithm>

#include "engine/base/digest/digest.h"

namespace tarv::permissions {
namespace {

constexpr std::size_t maxTextBytes = 4096;
constexpr std::size_t maxDecisions = 1024;

}  // namespace

Result<std::string> stateIdentity(std::span<const std::string_view> texts) {
  std::string identity;
  writeFramedField(identity, "tarv-permission-state-v2");
  for (const std::string_view text : texts) writeFramedField(identity, text);
  if (identity.size() > maxTextBytes) return fail(Error::InvalidPermissionIdentity);
  return identity;
}

std::optional<ActionIdentity> identityOf(const ToolCall& call, const CallSubject& subject,
                                         std::string_view workspace) {
  using enum StoredPermission::Kind;
  if (subject.grant.empty() || !subject.readable) return std::nullopt;
  // Another run may give the name of a running command to another one.
  if (subject.shell && subject.shell->action != shell::ShellAction::run) return std::nullopt;
  if (call.name == "vision") return std::nullopt;  // its paths may lead to other images by then
  const bool runs = !subject.command.empty();
  // The grant of a tool may cover all its calls; what is stored covers this one. Of a file it is the real
  // path.
  const std::string_view texts[] = {runs ? subject.rule.kind() : std::string_view(call.name), workspace,
                                    runs ? subject.folder : subject.grant,
                                    runs ? subject.grant : call.arguments};
  auto identity = stateIdentity(texts);
  if (!identity) return std::nullopt;
  return ActionIdentity{runs ? command : structuredTool, std::move(*identity)};
}

const StoredPermission* findDecision(const PermissionState& state, const ActionIdentity& action) {
  const auto found = std::ranges::find_if(state.rules, [&](const StoredPermission& rule) {
    return rule.kind == action.kind && rule.canonical == action.canonical;
  });
  return found == state.rules.end() ? nullptr : &*found;
}

bool addAllowed(PermissionState& state, const ActionIdentity& action, std::string_view display) {
  if (state.rules.size() >= maxDecisions || findDecision(state, action)) return false;
  const std::uint64_t id = state.nextGeneration++;
  state.rules.push_back({.id = id,
                         .generation = id,
                         .kind = action.kind,
                         .canonical = action.canonical,
                         .digest = digest::sha256(action.canonical),
                         .display = std::string(display.substr(0, maxTextBytes))});
  return true;
}

}  // namespace tarv::permissions
