/*
 * Creates, loads and resumes sessions and makes one of them the server's current session. Each way
 * in builds an AcpSession with its settings and store and ends in attach(), which opens what the
 * session needs and then replaces the former one. What the former session had is kept in
 * server.left under its id, and attachStored() takes servers and permission mode back from there.
 * Sessions without anything saved live only in memory, so they are moved between server.session
 * and server.left instead of being read from the store.
 */
#include "engine/acp/serve/open_session.h"

#include <fmt/format.h>

#include "engine/acp/options/options.h"
#include "engine/acp/options/session_settings.h"
#include "engine/acp/options/slash.h"
#include "engine/acp/serve/session_params.h"
#include "engine/acp/updates/replay.h"
#include "engine/acp/updates/session_info.h"
#include "engine/acp/updates/turn_updates.h"
#include "engine/base/error_text.h"
#include "engine/base/files/files.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/hooks/registry.h"
#include "engine/mods/profiles/guide.h"
#include "engine/sessions/open.h"

namespace tarv::acp {
namespace {

using Attached = std::expected<void, RpcError>;

// Nothing was said in it yet: it is only in memory.
bool isUnsaved(const AcpSession& session) {
  // Only SessionClosed means that nothing is saved yet; other errors of source() don't count as
  // unsaved.
  const auto source = session.store->source();
  return !source && source.error() == Error::SessionClosed;
}

// The session before it is closed only now that the new one stands.
Attached attach(AcpServer& server, std::unique_ptr<AcpSession> session) {
  // Both steps can fail, so they run before anything in the server changes here; on failure
  // attach() leaves server.session as it was.
  TRY(session->openFolders({}, false));
  TRY(session->openProvider());
  session->permissionMode = session->settings.permissionMode;
  server.folder = session->settings.workspace;
  std::ranges::move(profiles::notesOn(session->settings.profile.value_or(Profile())),
                    std::back_inserter(session->pendingNotices));
  // Null when no session was open, or when open() has already taken out or released the one with
  // the same id. Then there is no session to end or remember.
  if (const AcpSession* before = server.session.get()) {
    if (const auto hooks = before->hooks.load()) hooks->endSession(before->id(), "other");
    LeftSession& left = server.left[before->id()];
    // The null clears an unsaved session that an earlier visit may have left under this id.
    left = {before->mcpServers, before->permissionMode, nullptr};
    // Moves the whole session, since its content is nowhere else. A saved one is destroyed by the
    // assignment below and can be read from the store again.
    if (isUnsaved(*before)) left.unsaved = std::move(server.session);
  }
  server.session = std::move(session);
  return {};
}

// Turns store errors into what the client may read. Only the errors about size, space and access
// add their own text; the rest share a general message.
RpcError loadFailure(Error error) {
  switch (error) {
    case Error::SessionNotFound:
      return {rpc::invalidParams, "Session not found"};
    case Error::InvalidSessionId:
    case Error::InvalidArgument:
      return {rpc::invalidParams, "Invalid session ID"};
    case Error::OneOffSessionNotResumable:
      return {rpc::invalidParams, "Subagent child sessions cannot be resumed directly"};
    case Error::SessionBusy:
      return {rpc::internalError, "Session is busy"};
    case Error::FileTooBig:
    case Error::NoSpaceLeft:
    case Error::AccessDenied:
    case Error::ReadOnlyFileSystem:
      return {rpc::internalError, "Session could not be loaded: " + errorMessage(error)};
    default:
      return {rpc::internalError, "Session could not be loaded"};
  }
}

// The process that works in it, as the session's lock says.
std::optional<std::int64_t> holderOf(AcpServer& server, const std::string& id) {
  // A missing folder, an unreadable lock or content that isn't an integer gives nothing, and the
  // busy error then goes out without a process id.
  const auto folder = server.store->sessionFolder(id);
  const auto lock = folder && *folder ? fs::readFile(**folder, "lock") : fail(Error::NotFound);
  if (!lock) return std::nullopt;
  const auto pid = json::parse(text::trim(*lock));
  return pid ? pid->integer() : std::nullopt;
}

// The desktop names no model for what it imports from other programs.
std::optional<SessionBinding> bindingOf(const std::string& id, const sessions::SessionSettings& settings) {
  const auto& binding = settings.binding;
  // Both signs must hold, the id's prefix and the placeholder model. The session then gets its
  // settings without a binding, as a new one does.
  const bool imported = binding && id.starts_with("imp-") && binding->model.model == "tarv-import-default";
  return imported ? std::nullopt : binding;
}

// Answers null when the session is saved or unknown, which sends open() to the store. The entry in
// server.left stays behind without its session, so attachStored() can still read servers and mode
// from it.
std::unique_ptr<AcpSession> takeUnsaved(AcpServer& server, const std::string& id) {
  if (server.session && server.session->id() == id) {
    if (!isUnsaved(*server.session)) return nullptr;
    return std::move(server.session);
  }
  const auto left = server.left.find(id);
  if (left == server.left.end()) return nullptr;
  return std::move(left->second.unsaved);
}

Attached openUnsaved(AcpServer& server, std::unique_ptr<AcpSession> session, const SessionParams* params) {
  const std::string folder = params && params->folderChosen ? params->folder : session->settings.workspace;
  // The store is told only when the folder really changes.
  if (folder != session->settings.workspace) TRY(session->store->setWorkspace(folder));
  session->settings = TRY(settingsFor(server, folder, session->binding()));
  session->stored.workspace = folder;
  // Without params, as when a prompt names the session, it keeps the servers it already has.
  if (params) session->mcpServers = params->mcp.servers;
  return attach(server, std::move(session));
}

// In the folder that the client named, else in its own.
Attached open(AcpServer& server, const std::string& id, const SessionParams* params) {
  if (!server.store) return refuse(rpc::internalError, "Session store not available");
  // Must come before the store is asked, which holds nothing to resume for such a session.
  if (auto unsaved = takeUnsaved(server, id)) return openUnsaved(server, std::move(unsaved), params);
  if (server.session && server.session->id() == id) server.session.reset();  // else it would be busy
  auto session = std::make_unique<AcpSession>();
  sessions::ConversionReport report;
  auto store = sessions::resumeSession(server.store, {sessions::ResumeTarget::Kind::id, id}, server.folder,
                                       {.host = SessionHost::acp}, &report);
  // Taken over before the check below, because a conversion may leave notes even when the session
  // opens.
  session->pendingNotices = std::move(report.notes);
  if (!store) {
    RpcError failure = loadFailure(store.error());
    // The reason is cleaned for display before it joins the message.
    if (!report.refusal.empty()) failure.message += ": " + text::sanitized(report.refusal);
    if (store.error() == Error::SessionBusy) failure.data = RpcErrorData{.holderPid = holderOf(server, id)};
    return std::unexpected(std::move(failure));
  }
  session->store = std::move(*store);
  auto loaded = session->store->load();
  if (!loaded) return std::unexpected(loadFailure(loaded.error()));
  // A folder that the client didn't choose, or that equals the stored one, moves nothing.
  const bool moves = params && params->folderChosen && params->folder != loaded->workspace;
  const std::string folder = moves ? params->folder : loaded->workspace;
  // Settings are resolved for the new folder before setWorkspace() stores it, so a folder whose
  // settings are refused doesn't become the session's own.
  session->settings = TRY(settingsFor(server, folder, bindingOf(id, loaded->settings)));
  if (moves && !session->store->setWorkspace(folder))
    return refuse(rpc::internalError, "Failed to persist session workspace rebind");
  session->clientInstructions = loaded->settings.clientPrompt.value_or("");
  if (params) session->mcpServers = params->mcp.servers;
  // Read from the history while it is still in place; the move two lines on empties loaded.
  session->restarted = !sessions::shellSessionsOf(loaded->history).empty();
  session->toolIdentities.load(loaded->settings.toolIdentities.value_or(""));
  session->stored = std::move(*loaded);
  return attach(server, std::move(session));
}

// The members that every answer which opens a session has.
std::string describeSession(AcpServer& server, bool isNew, const ReplayedHistory& history = {}) {
  std::string answer;
  json::JsonWriter out(answer);
  out.beginObject();
  // Only a new session's id is news: for load and resume the client named it.
  if (isNew) out.member("sessionId", server.session->id());
  writeSessionOptions(out, server);
  history.write(out, server.session->streams != EventStreaming::off);
  out.endObject();
  return answer;
}

void tellLeftOut(AcpServer& server, const SessionParams& params) {
  if (!params.missingFolder.empty()) {
    sendAgentText(server, NoticeLevel::info,
                  fmt::format("{} no longer exists · this session now works in {}",
                              text::sanitized(params.missingFolder), text::sanitized(params.folder)));
  }
  std::ranges::copy(params.mcp.notes, std::back_inserter(server.session->pendingNotices));
}

RpcAnswer reopen(AcpServer& server, const json::Value& params, bool withHistory) {
  const std::string* id = json::stringMember(params, "sessionId");
  if (params.isNull()) return refuse(rpc::invalidParams, "Missing params");
  if (!id || id->empty()) return refuse(rpc::invalidParams, "Missing sessionId");
  // Parameters are read before open(), which may release the current session, so a malformed
  // request is refused while that one still stands.
  const SessionParams wanted = TRY(readSessionParams(server, params, false));
  TRY(open(server, *id, &wanted));
  // Set after open() because only then is server.session the reopened one, and before the answer,
  // which depends on it.
  server.session->streams = wanted.streams;
  ReplayedHistory history;
  // The history goes out before the notes on missing folders and undelivered things, so those
  // follow the old conversation.
  if (withHistory) history = TRY(replayHistory(server, params));
  tellLeftOut(server, wanted);
  tellUndelivered(server);
  TRY(sendTitle(server));
  return describeSession(server, false, history);
}

}  // namespace

RpcAnswer newSession(AcpServer& server, const json::Value& params) {
  const SessionParams wanted = TRY(readSessionParams(server, params, true));
  if (!server.store) return refuse(rpc::internalError, "Session store not available");
  auto session = std::make_unique<AcpSession>();
  session->settings = TRY(settingsFor(server, wanted.folder, {}));
  session->clientInstructions = wanted.instructions;
  session->mcpServers = wanted.mcp.servers;
  // Stored with the session so that open() finds the same binding and instructions later. Empty
  // instructions are left out, and reading them back gives an empty text again.
  sessions::SessionSettings kept{.binding = session->binding()};
  if (!wanted.instructions.empty()) kept.clientPrompt = wanted.instructions;
  auto store =
      sessions::Session::create(server.store, {.workspace = wanted.folder, .host = SessionHost::acp}, kept);
  if (!store) return refuse(rpc::internalError, "Failed to create session");
  session->store = std::move(*store);
  session->stored.workspace = wanted.folder;
  session->streams = wanted.streams;
  // Needs the store in place; a failure ends the request before any notice is sent.
  TRY(attach(server, std::move(session)));
  tellLeftOut(server, wanted);
  return describeSession(server, true);
}

RpcAnswer loadSession(AcpServer& server, const json::Value& params) {
  return reopen(server, params, true);
}

RpcAnswer resumeSession(AcpServer& server, const json::Value& params) {
  return reopen(server, params, false);
}

// Passes no params, so the session opens in its own folder. Servers and permission mode are put
// back after open(), because attach() sets the mode from the settings. For example, after a switch
// from A to B, a prompt for A gets back the mode A had when it was left.
std::expected<void, RpcError> attachStored(AcpServer& server, const std::string& id) {
  TRY(open(server, id, nullptr));
  const auto left = server.left.find(id);
  if (left == server.left.end()) return {};
  server.session->mcpServers = left->second.mcpServers;
  server.session->permissionMode = left->second.permissionMode;
  return {};
}

void announceSession(AcpServer& server) {
  // Taking the lists out empties them, so each notice is sent once. The startup notices go with
  // the first session announced.
  for (const std::string& notice : std::exchange(server.startupNotices, {}))
    sendAgentText(server, NoticeLevel::warning, notice);
  for (const std::string& notice : std::exchange(server.session->pendingNotices, {}))
    sendAgentText(server, NoticeLevel::warning, notice);
  announceCommands(server);
}

}  // namespace tarv::acp
