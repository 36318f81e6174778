// What a previous session keeps about its subagents, in its folder "subagent".
#pragma once

#include "engine/base/files/files.h"
#include "engine/sessions/children.h"

namespace tarv::sessions {

struct PreviousChildren {
  std::vector<std::string> ids;
  std::vector<SessionTreeNode> nodes;  // none in sessions that keep only the ids
};
// InvalidSessionFormat with the reason as a sentence.
Result<PreviousChildren> readPreviousChildren(const fs::Folder& session, const std::string& parent,
                                              std::string& reason);

// The nodes of children.json. UnsupportedSchema, InvalidState; SyntaxError when it is no JSON.
Result<std::vector<SessionTreeNode>> parseChildRecords(std::string_view text, std::string_view parent);

// The ids that relationship-index.bin and its pages hold.
Result<std::vector<std::string>> readRelationshipIndex(const fs::Folder& folder, std::string_view index,
                                                       std::string& reason);

}  // namespace tarv::sessions
