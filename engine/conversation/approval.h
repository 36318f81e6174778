// An action that waits for somebody's permission, and the answer.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/conversation/permission.h"
#include "engine/conversation/tool_result.h"

namespace tarv {

// A file change as a prompt shows it: at most six lines.
struct DiffPreview {
  std::string path;            // for display
  std::size_t nameOffset = 0;  // where the file's own name begins in it
  bool pathShortened = false;
  std::vector<DiffLine> lines;
  std::uint64_t additions = 0;  // of the whole change
  std::uint64_t deletions = 0;
  bool truncated = false;
};

struct ApprovalRequest {
  std::string title;        // what would be done, at most 4096 bytes
  std::string explanation;  // more about it; may be empty
  std::string body;         // the whole command, or the call's arguments; may be empty
  std::string subagent;     // the child that asks; empty: the session itself
  std::string mcpTool;      // may be empty
  std::string receiver;     // the running command that the call types into; may be empty
  std::optional<DiffPreview> diff;
  std::vector<SessionGrant> scopes;  // what "for this session" would grant
};

enum class ApprovalAnswer : std::uint8_t { once, session, refused };

struct ApprovalDecision {
  ApprovalAnswer answer = ApprovalAnswer::refused;
  std::string reason;  // of a refusal, for the model; may be empty
};

}  // namespace tarv
