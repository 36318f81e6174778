// The files that search tools look at, and what they tell the model about those they left out.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/git/walk.h"
#include "engine/conversation/tool_context.h"

namespace tarv::fileIndex {

// FileNotFound when the folder can't be listed.
Result<walk::Listing> build(const ToolContext& context, std::string_view folder, walk::HiddenFolders hidden);

// One line for each reason why the list may lack something; `found` nothing asks for more of them.
void writeNotes(std::string& out, const walk::Listing& listing, bool found = true);

}  // namespace tarv::fileIndex
