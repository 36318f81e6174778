// What each built-in tool tells the model about itself. Changing a word here changes how models behave.
#pragma once

#include "engine/conversation/tool_schema.h"

namespace tarv::toolTexts {

extern const ToolText globFiles, grepFiles, readFile, writeFile, editFile;
extern const ToolText webFetch, webSearch, monitor, installSkill, subagent, askUserQuestion, vision;
extern const ToolText readToolResult, toolbox, fileOutline, regexSearch, jsonQuery, diffFiles, updatePlan;
extern const ToolText findSymbol, gitHistory, folderTree;

// `shell` has a form for each kind of run: with or without a terminal for its commands, with or without a
// remote runner.
const ToolText& shell(bool terminal, bool remoteRunner);

// Null when no built-in tool has this name. `shell` is found in its form without terminal and remote runner.
const ToolText* find(std::string_view name);

}  // namespace tarv::toolTexts
