// The session that the client works in.
#pragma once

#include <atomic>
#include <memory>

#include "engine/agent/model/title.h"
#include "engine/agent/run_settings.h"
#include "engine/agent/subagents/runtime.h"
#include "engine/auth/command_auth.h"
#include "engine/providers/catalog.h"
#include "engine/sessions/session.h"

namespace tarv {

// A model names the session while its first turns run.
struct PendingTitle {
  std::string replaces;  // the title until then; should the user give one, that stays
  titles::Task task;
};

// While a prompt runs, only its thread uses this; else only the thread that serves requests. What both may
// use at any time says so.
struct AcpSession {
  const std::string& id() const { return store->id(); }  // both
  SessionBinding binding() const {
    return {settings.model, settings.effort, settings.fastMode, settings.ultrafastMode};
  }

  std::unique_ptr<sessions::Session> store;  // both
  std::vector<ConversationFrame> history;    // the conversation as the model reads it

  // What the next turn runs with: model, effort, speed, credential, folder ...
  LoadedSettings settings;
  std::vector<std::string> addedFolders;
  std::atomic<PermissionMode> permissionMode = PermissionMode::automatic;  // both
  std::string clientInstructions;                                          // of session/new; may be empty

  CommandAuth tokens;
  std::shared_ptr<ProviderBackend> provider;
  ModelCatalog catalog;

  TokenUsage usage;                            // of all its turns since it was opened
  std::optional<std::uint64_t> contextTokens;  // that the last request took
  std::unique_ptr<PendingTitle> pendingTitle;
  bool titleAsked = false;  // once in the session's life
  SeenNotices notices;      // both
};

}  // namespace tarv
