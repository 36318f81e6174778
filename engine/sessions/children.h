// A session's subagents: what each was started with, what it works on, how its last work ended. The parent's
// log keeps them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/digest/digest.h"
#include "engine/config/values/permission_types.h"
#include "engine/conversation/input.h"
#include "engine/conversation/subagent.h"
#include "engine/sessions/log_record.h"

namespace tarv::sessions {

enum class CloseCause : std::uint8_t { userStop, tarvQuit, userClose };
enum class StartedFrom : std::uint8_t { home, mod, project, builtin };
enum class ChildPhase : std::uint8_t { idle, running, awaitingApproval, interrupted, finished };

// Where a subagent's settings came from. A mode that only the user's own profiles may choose, and the tools
// and MCP servers that a profile leaves it; an absent list leaves all.
struct StartedWith {
  StartedFrom from = StartedFrom::home;
  std::optional<std::string> mod;  // its name, for StartedFrom::mod
  std::optional<PermissionMode> permissionMode;
  std::optional<std::vector<std::string>> tools;
  std::optional<std::vector<std::string>> mcpServers;

  bool operator==(const StartedWith&) const = default;
};

// Work for a subagent: waiting for it, or what it does now.
struct AgentMessage {
  std::string id;        // names the work, too
  std::string receiver;  // the subagent's name
  std::string text;
  Sender sender = Sender::parent;
  digest::Bytes32 fingerprint{};  // of the request that it came with
  std::int64_t createdAtMs = 0;
  std::optional<std::string> replaces;  // earlier work that this does instead

  // What the root session's user wanted, for judging what the subagent may do.
  PermissionMode permissionMode = PermissionMode::ask;
  std::optional<std::string> rootUserIntentContext;
  std::vector<std::string> rootUserMessages;  // at most 256
  bool rootUserEvidenceComplete = false;

  bool operator==(const AgentMessage&) const = default;
};

// A subagent that takes more work after its first.
struct PersistentAgent {
  std::string agent;  // its name
  std::string instructions;

  bool operator==(const PersistentAgent&) const = default;
};

struct SessionTreeNode {
  std::string id;                             // of the subagent's session
  std::optional<PersistentAgent> persistent;  // none: it does one piece of work
  ChildPhase phase = ChildPhase::idle;
  std::string summary;  // one line about its latest work
  std::optional<std::string> profile;
  std::optional<ReportCadence> report;
  std::optional<StartedWith> startedWith;

  std::optional<AgentMessage> active;
  std::uint64_t workGeneration = 0;  // how much work it was given

  std::optional<std::string> lastWorkId;
  std::optional<digest::Bytes32> lastRequestFingerprint;
  std::optional<ChildOutcome> lastOutcome;
  std::optional<std::string> lastFailure;  // at most 256 bytes
  std::optional<bool> reportDue;           // its parent has yet to hear how it ended
  std::optional<Sender> closedBy;
  std::optional<CloseCause> closeCause;

  bool operator==(const SessionTreeNode&) const = default;
};

struct SessionTree {
  static constexpr std::size_t mostNodes = 256;

  std::string parentId;
  std::vector<SessionTreeNode> nodes;

  // Null when there is none.
  const SessionTreeNode* find(std::string_view id) const;
  SessionTreeNode* find(std::string_view id) {
    return const_cast<SessionTreeNode*>(std::as_const(*this).find(id));
  }
  // By the name of a subagent that takes more work; of several the first.
  const SessionTreeNode* findByName(std::string_view agent) const;

  bool operator==(const SessionTree&) const = default;
};

inline constexpr std::string_view senderNames[] = {"user", "parent", "child"};
inline constexpr std::string_view closeCauseNames[] = {"user_stop", "tarv_quit", "user_close"};
inline constexpr std::string_view startedFromNames[] = {"home", "mod", "project", "builtin"};
inline constexpr std::string_view storedModeNames[] = {"ask", "auto", "yolo"};  // by PermissionMode

}  // namespace tarv::sessions
