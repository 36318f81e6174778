// The user's rule files as the model of a session knows them: each is given once, and again when it has
// changed.
#pragma once

#include "engine/agent/context/project_instructions.h"
#include "engine/conversation/frame.h"

namespace tarv {

// Rules that the model has to read now.
struct FoundRules {
  std::vector<ContextNote> notes;    // with the stamps of the files that they are from
  std::vector<std::string> files;    // read for the first time, or changed since
  std::vector<std::string> notices;  // for the user
};

class SessionRules {
 public:
  // As for projectRules::loadForTurn.
  explicit SessionRules(ProjectInstructionRequest request) : request_(std::move(request)) {}

  // The rules that hold for all of a turn, read anew. The history tells which others the model knows, also
  // from earlier runs of the session.
  ProjectInstructions beginTurn(std::span<const ConversationFrame> history);

  // Those of folders that tool calls reach.
  FoundRules load(std::vector<CallTarget> targets);

 private:
  void remember(const ProjectInstructions& loaded);

  ProjectInstructionRequest request_;
  std::vector<std::string> changed_;  // files that the model has read as they were before
};

}  // namespace tarv
