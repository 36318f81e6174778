// The session that the client works in.
#pragma once

#include <atomic>
#include <memory>

#include "engine/acp/tool_identities.h"
#include "engine/agent/model/cache_warmer.h"
#include "engine/agent/model/provider_memory.h"
#include "engine/agent/model/title.h"
#include "engine/agent/subagents/runtime.h"
#include "engine/mcp/questions.h"
#include "engine/run/run_tools.h"
#include "engine/sessions/session.h"

namespace tarv {

// A model names the session while its first turns run.
struct PendingTitle {
  std::string replaces;  // the title until then; should the user give one, that stays
  titles::Task task;
};

// Whether the client is told of each step of a run (updates/event_stream.h), and whether with the texts.
enum class EventStreaming : std::uint8_t { off, names, texts };

// While a prompt runs, only its thread uses this; else only the thread that serves requests. What both may
// use at any time says so.
struct AcpSession : RunBase {
  const std::string& id() const { return store->id(); }  // both

  std::unique_ptr<sessions::Session> store;  // both
  // As it was opened; its history goes on with every turn.
  sessions::LoadedSession stored;

  std::atomic<PermissionMode> permissionMode = PermissionMode::automatic;  // both
  std::string clientInstructions;                                          // for the model; may be empty

  EventStreaming streams = EventStreaming::off;

  std::vector<McpServerConfig> mcpServers;     // that the client brings, beside the user's
  std::unique_ptr<McpQuestions> mcpQuestions;  // used by the tools

  bool restarted = false;           // tarv has stopped since its last turn
  std::unique_ptr<RunTools> tools;  // from the first prompt on
  ProviderMemory memory;
  CacheWarmer warmer;

  TokenUsage usage;                            // of all its turns since it was opened
  std::optional<std::uint64_t> contextTokens;  // that the last request took
  std::unique_ptr<PendingTitle> pendingTitle;
  bool titleAsked = false;                  // once in the session's life
  SeenNotices notices;                      // both
  ToolIdentities toolIdentities;            // both
  std::vector<std::string> pendingNotices;  // for the user, once the client knows the session
};

// What the client chose for a session that it may come back to: it says so only once.
struct LeftSession {
  std::vector<McpServerConfig> mcpServers;
  PermissionMode permissionMode = PermissionMode::ask;
  std::unique_ptr<AcpSession> unsaved;  // itself, as long as nothing was said in it
};

}  // namespace tarv
