// What a tool may use in one call. Tools know neither the agent nor the client: whoever runs the turn fills
// this.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/call_control.h"
#include "engine/base/error.h"
#include "engine/base/system/env.h"
#include "engine/conversation/approval.h"
#include "engine/conversation/permission.h"
#include "engine/conversation/question.h"
#include "engine/conversation/tool.h"
#include "engine/conversation/tool_output.h"

namespace tarv {

enum class PermissionMode : std::uint8_t;
struct Settings;
struct ToolDef;

// Each lives as long as its session. The tool that needs one includes its header; the class stands beside the
// tool or is an interface there, filled from above.
class McpToolbox;
class MonitorRegistry;
class ReadRegistry;
class ShellSessionRegistry;
class SkillToolbox;
class SubagentService;
class ToolboxHost;
class VisionService;
class WebFetchStore;
class WebSearchService;

struct ToolLimits {
  std::uint32_t readLines = 400;  // that one answer shows
  std::uint32_t lineBytes = 2000;
  std::uint32_t listEntries = 100;
  std::uint32_t resultBytes = 32768;       // of a text for the model
  std::optional<std::uint64_t> commandMs;  // that any command may take, whatever its call says
  std::uint32_t commandWaitMs = 300'000;   // before a command that was just started goes on by itself
};

// What a read has shown of a file: an edit of it needs to know.
struct ReadReceipt {
  bool fileRead = false;
  bool wholeContent = false;
};

enum class OutputStream : std::uint8_t { standardOutput, standardError };

struct ToolContext {
  // The call.
  std::string callId;
  std::string toolName;
  std::uint64_t turnId = 0;
  std::string sessionId;
  std::string agentName;  // of a subagent; empty: the main one
  bool subagent = false;
  CallControl control;
  bool userUnanswered = false;  // since the user's last message the model has said nothing
  CancelToken steering;         // cancelled once the user has written something new: long waits end soon

  // Where it works. Paths outside these folders need a permission of their own.
  std::string workspaceRoot;  // absolute; empty: no workspace
  std::vector<std::string> addedFolders;
  std::string sessionFolder;  // for what tools keep; empty: the run stores nothing

  const Settings* settings = nullptr;
  std::span<const ToolDef> tools;  // of this run
  ToolLimits limits;

  // What the call may do without asking.
  PermissionMode permissionMode{};
  std::vector<SessionGrant> grants;
  std::function<bool(std::string_view path)> maySearch;  // from any thread; an empty slot: every file
  std::optional<UnaskedCommand> unasked;

  // What the tool leaves behind besides its output.
  std::string displayText;  // for the user, where the model's text won't do
  std::optional<ReadReceipt> receipt;
  std::string modelNote;  // a message of its own for the model
  TokenUsage usage;       // of model calls that the tool made

  // The way to the user. An empty slot: this run has none.
  std::function<Result<AskAnswers>(const std::vector<AskQuestion>&)> ask;
  std::function<Result<ApprovalDecision>(const ApprovalRequest&)> approve;
  std::function<void(const SessionGrant&)> rememberGrant;
  std::function<void(OutputStream, std::string_view)> output;  // of a running command, as it comes
  std::function<void(std::string_view)> progress;              // a line that replaces the last one
  std::function<void(std::string_view)> notice;
  std::function<void(std::uint64_t request)> mcpRequest;           // has gone to the tool's MCP server
  std::function<Result<ToolOutput>(const ToolCall&)> runHostTool;  // a tool that the desktop carries out

  // Variables by which a command reaches the session that runs it, for as long as somebody holds them; may be
  // null. Empty: commands can't.
  std::function<std::shared_ptr<const env::Map>()> commandAccess;

  // What the session has saved under a name; BlobNotFound when there is no such thing. Empty: it saves
  // nothing.
  std::function<Result<std::string>(std::string_view name)> readSaved;
  // The names of what compactions have saved.
  std::function<std::vector<std::string>()> savedNames;

  // Null where the run has none.
  ReadRegistry* reads = nullptr;
  ShellSessionRegistry* shellSessions = nullptr;
  MonitorRegistry* monitors = nullptr;
  const ToolboxHost* toolbox = nullptr;
  McpToolbox* mcp = nullptr;
  SkillToolbox* skills = nullptr;
  SubagentService* subagents = nullptr;
  VisionService* vision = nullptr;
  WebSearchService* webSearch = nullptr;
  WebFetchStore* webFetches = nullptr;
};

}  // namespace tarv
