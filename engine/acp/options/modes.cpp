/*
 * Keeps the table of modes that a client can choose from, and changes the session's mode by id. A
 * change first asks the hooks, then takes effect in the session, and is saved to the user's home
 * last, so a refusal leaves both as they were.
 */
#include "engine/acp/options/modes.h"

#include <algorithm>
#include <array>

#include "engine/acp/options/change_hooks.h"
#include "engine/base/system/trace.h"
#include "engine/config/settings/settings_update.h"

namespace tarv::acp {
namespace {

// Both look-ups take the first match, so ids and permissions must each be unique here.
constexpr std::array<SessionMode, 3> modes{{
    {"ask", "Ask", "Reads by itself; asks before it changes a file or runs a command", PermissionMode::ask},
    {"auto", "Auto", "Changes files of the workspace by itself; asks before it runs most commands",
     PermissionMode::automatic},
    {"full-access", "Full access", "Does everything without asking", PermissionMode::fullAccess},
}};

// Saving is best effort: a missing home or a failed write is traced, and the session keeps its new
// mode.
void saveMode(const AcpSession& session, PermissionMode mode) {
  const auto& userHome = session.settings.userHome;
  const auto home = userHome ? HomeDir::open(*userHome, HomeDir::Access::own) : fail(Error::HomeNotSet);
  const UserPatch patch{.set = {{"permission_mode", values::modeName(mode)}}};
  const auto saved = home ? settings::applyPatch(*home, patch) : fail(home.error());
  if (!saved) log::trace("acp", "permission mode not saved: {}", errorName(saved.error()));
}

}  // namespace

std::span<const SessionMode> sessionModes() {
  return modes;
}

const SessionMode& modeOf(PermissionMode permission) {
  // The result is used without a check, so each permission that is passed in needs a row in the
  // table.
  return *std::ranges::find(modes, permission, &SessionMode::permission);
}

std::expected<void, RpcError> changeMode(AcpServer& server, std::string_view id) {
  const auto mode = std::ranges::find(modes, id, &SessionMode::id);
  if (mode == modes.end()) return refuse(rpc::invalidParams, "Unknown mode");
  const PermissionMode before = server.session->permissionMode;
  // Choosing the mode that is already set asks no hook, but it is still saved: a session in "ask"
  // that picks "ask" writes it to the user's settings.
  if (before != mode->permission) {
    TRY(askHooks(server, {.source = "permissions",
                          .key = "permission_mode",
                          .before = values::modeName(before),
                          .after = values::modeName(mode->permission)}));
  }
  server.session->permissionMode = mode->permission;
  saveMode(*server.session, mode->permission);
  return {};
}

}  // namespace tarv::acp
