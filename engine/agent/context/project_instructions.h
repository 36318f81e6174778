// The rules that users keep for the agent in files named AGENTS.md, TARV.md or tarv.md: found from the home
// folder down to the folders at work, and written into the model's context.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/context/rule_file.h"

namespace tarv {

// What a tool call reaches.
struct CallTarget {
  std::string path;  // absolute
  bool isFolder = false;

  bool operator==(const CallTarget&) const = default;
};

struct ProjectInstructionRequest {
  std::string workspace;  // absolute
  RuleFileAccess access;
  ContextLimitSetting fileLimit;   // project_instruction_file_bytes
  ContextLimitSetting totalLimit;  // project_instructions_total_bytes
  bool onlyUsersOwn = false;       // those in tarv's home, and no others
  // False leaves a file out. `scoped`: it was found from a folder that a tool call reached.
  std::function<bool(std::string_view path, std::string_view text, bool scoped)> mayUse;

  // For tool calls: what they reached, and the lists of earlier results of the session.
  std::vector<CallTarget> targets;
  std::vector<std::string> loadedPaths;
  std::vector<std::string> handledFolders;
  std::vector<std::string> remindedPaths;
  // Admits files outside the workspace; without it none are read there.
  std::function<bool(std::string_view path)> mayReadOutside;
};

struct ProjectInstructions {
  std::string text;                  // tagged blocks
  std::string reminders;             // of rules given earlier that apply to a folder reached now
  std::vector<std::string> notices;  // for the user
  // To be handed in again with the next request, so that each file is given once and each reminder too.
  std::vector<std::string> loadedPaths;
  std::vector<std::string> handledFolders;
  std::vector<std::string> remindedPaths;
};

namespace projectRules {

// At the start of a turn: the guidance, the user's own rules, those above the workspace and those in it.
ProjectInstructions loadForTurn(const ProjectInstructionRequest& request);

// After tool calls: the rules of folders that they reached for the first time.
ProjectInstructions loadForToolCall(const ProjectInstructionRequest& request);

}  // namespace projectRules
}  // namespace tarv
