// One turn of a conversation, as it runs and as the session keeps it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/provider_ref.h"
#include "engine/conversation/input.h"
#include "engine/conversation/model_call.h"
#include "engine/conversation/replay.h"
#include "engine/conversation/shared.h"
#include "engine/conversation/tool.h"
#include "engine/conversation/tool_result.h"

namespace tarv {

// One model call's answer and what its tool calls gave.
struct ModelStep {
  std::optional<std::string> assistant;
  std::vector<ToolCall> calls;
  std::vector<ToolResult> results;
  Shared<ProviderReplay> replay;

  bool operator==(const ModelStep&) const = default;
};

enum class FileAction : std::uint8_t { read, write, edit, remove, rename, copy, search, list, unknown };

struct FileChange {
  std::string path;
  std::string newPath;  // of a rename or copy; else empty
  std::string callId;
  std::string toolName;
  FileAction action = FileAction::read;
  bool failed = false;
  bool wholeFileSeen = false;  // the model has read all of it
  bool stale = false;

  bool operator==(const FileChange&) const = default;
};

// Texts that came into the running turn. `afterSteps` counts the model steps that were complete by then.
struct SteeringEntry {
  std::string text;
  std::optional<std::string> assistantPrefix;  // the answer as far as it had come
  std::uint64_t afterSteps = 0;
  Sender sender = Sender::user;
  std::uint64_t inputSeq = 0;  // of the log record that accepted it; 0: none did

  bool operator==(const SteeringEntry&) const = default;
};

struct ContextSource {
  std::string path;
  std::uint64_t stamp = 0;

  bool operator==(const ContextSource&) const = default;
};

struct ContextNote {
  std::string text;
  std::uint64_t afterSteps = 0;
  std::vector<ContextSource> sources;

  bool operator==(const ContextNote&) const = default;
};

// The toolbox list that the model was shown, or that it was told of again.
struct ToolboxMenu {
  std::string text;
  std::uint64_t entriesHash = 0;

  bool operator==(const ToolboxMenu&) const = default;
};
struct ToolboxNoted {
  std::uint64_t entriesHash = 0;
  std::uint64_t compactionCount = 0;

  bool operator==(const ToolboxNoted&) const = default;
};

struct TurnSummary {
  std::int64_t startedAtMs = 0;
  std::int64_t completedAtMs = 0;
  std::uint64_t thinkingMs = 0;
  std::uint64_t durationMs = 0;
  std::uint64_t inputTokens = 0;
  std::uint64_t outputTokens = 0;
  bool inputExact = false;  // reported, not estimated
  bool outputExact = false;

  bool operator==(const TurnSummary&) const = default;
};

struct TurnRecord {
  std::vector<ModelStep> steps;
  std::vector<FileChange> files;
  std::vector<SteeringEntry> steering;
  std::vector<ContextNote> contextNotes;
  std::optional<std::vector<std::string>> runtimeContext;
  std::optional<ToolboxMenu> toolboxMenu;
  std::optional<ToolboxNoted> toolboxNoted;
  std::optional<TurnSummary> summary;
  std::optional<ReasoningEffort> effort;
  std::optional<ReasoningEffort> effortUpdate;  // changed while the turn ran
  std::vector<ModelCallRecord> modelCalls;

  bool operator==(const TurnRecord&) const = default;
};

}  // namespace tarv
