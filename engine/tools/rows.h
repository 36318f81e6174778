// The rows that this folder hands to the tool table.
#pragma once

#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_texts.h"

namespace tarv::tools {

// These stand ahead of the rows because each row stores the address of its function in a constant.
// They get the arguments as text, so reading the JSON is their own task.
ParsedCall parseGlobFiles(ToolContext& context, std::string_view arguments);
ParsedCall parseGrepFiles(ToolContext& context, std::string_view arguments);
ParsedCall parseReadFile(ToolContext& context, std::string_view arguments);
ParsedCall parseWriteFile(ToolContext& context, std::string_view arguments);
ParsedCall parseEditFile(ToolContext& context, std::string_view arguments);
ParsedCall parseFolderTree(ToolContext& context, std::string_view arguments);
ParsedCall parseReadToolResult(ToolContext& context, std::string_view arguments);
ParsedCall parseQuestion(ToolContext& context, std::string_view arguments);
ParsedCall parseSubagent(ToolContext& context, std::string_view arguments);
ParsedCall parseMcpTool(ToolContext& context, std::string_view arguments);
ParsedCall parseToolbox(ToolContext& context, std::string_view arguments);
// The describe functions get arguments that are already parsed, and may return no labels at all.
std::optional<ActivityLabels> describeToolbox(const json::Value& arguments);
std::optional<ActivityLabels> describeReadToolResult(const json::Value& arguments);

}  // namespace tarv::tools

namespace tarv::toolRows {

// Rows are inline constexpr, so each is one object with one address wherever the header is
// included. The fields have to keep the order in which ToolDef declares them, and a field left out
// keeps its default there.
inline constexpr ToolDef globFiles{
    .text = &toolTexts::globFiles,
    .subjectLabel = "pattern",
    .present = "Matching",
    .past = "Matched",
    .kind = ToolKind::find,
    .activity = ToolActivity::globFiles,
    .summaryField = SummaryField::pattern,
    .subjectKind = SubjectKind::searchRoot,
    .parse = tools::parseGlobFiles,
};
// Sets no activity, unlike globFiles, so the default of ToolDef applies.
inline constexpr ToolDef grepFiles{
    .text = &toolTexts::grepFiles,
    .subjectLabel = "pattern",
    .present = "Searching",
    .past = "Searched",
    .kind = ToolKind::search,
    .summaryField = SummaryField::pattern,
    .subjectKind = SubjectKind::searchRoot,
    .parse = tools::parseGrepFiles,
};
// The subject is a path to read, and needsReview is left at its default, in contrast to the two
// rows that change files.
inline constexpr ToolDef readFile{
    .text = &toolTexts::readFile,
    .subjectLabel = "file",
    .present = "Reading",
    .past = "Read",
    .kind = ToolKind::read,
    .summaryField = SummaryField::path,
    .subjectKind = SubjectKind::readPath,
    .parse = tools::parseReadFile,
};
// Sets needsReview, as editFile does; a new row that changes files has to set it too, because
// nothing derives it from the kind.
inline constexpr ToolDef writeFile{
    .text = &toolTexts::writeFile,
    .subjectLabel = "file",
    .present = "Writing",
    .past = "Wrote",
    .kind = ToolKind::write,
    .activity = ToolActivity::writeFile,
    .summaryField = SummaryField::path,
    .subjectKind = SubjectKind::writePath,
    .needsReview = true,
    .parse = tools::parseWriteFile,
};
// Differs from writeFile in kind, activity and subjectKind, so code that handles one of them by
// these fields doesn't cover the other.
inline constexpr ToolDef editFile{
    .text = &toolTexts::editFile,
    .subjectLabel = "file",
    .present = "Editing",
    .past = "Edited",
    .kind = ToolKind::edit,
    .activity = ToolActivity::editFile,
    .summaryField = SummaryField::path,
    .subjectKind = SubjectKind::editPath,
    .needsReview = true,
    .parse = tools::parseEditFile,
};

// Shares its kind with globFiles, but is summed up by its path instead of a pattern.
inline constexpr ToolDef folderTree{
    .text = &toolTexts::folderTree,
    .subjectLabel = "workspace",
    .present = "Mapping",
    .past = "Mapped",
    .kind = ToolKind::find,
    .summaryField = SummaryField::path,
    .subjectKind = SubjectKind::searchRoot,
    .parse = tools::parseFolderTree,
};
// The one row here marked internal. It names no summaryField; labels that depend on the arguments
// come from its describe function.
inline constexpr ToolDef readToolResult{
    .text = &toolTexts::readToolResult,
    .subjectLabel = "saved output",
    .present = "Reading",
    .past = "Read",
    .kind = ToolKind::savedResult,
    .internal = true,
    .parse = tools::parseReadToolResult,
    .describe = tools::describeReadToolResult,
};
// Summed up by the action asked for, and without a subjectKind.
inline constexpr ToolDef subagent{
    .text = &toolTexts::subagent,
    .subjectLabel = "subagent",
    .present = "Managing",
    .past = "Managed",
    .kind = ToolKind::subagent,
    .activity = ToolActivity::subagent,
    .summaryField = SummaryField::action,
    .parse = tools::parseSubagent,
};
// Has no subjectLabel, and its text goes by another name, askUserQuestion.
inline constexpr ToolDef question{
    .text = &toolTexts::askUserQuestion,
    .present = "Asking",
    .past = "Asked",
    .kind = ToolKind::question,
    .activity = ToolActivity::question,
    .parse = tools::parseQuestion,
};
// Like readToolResult it has a describe function and no summaryField, so the fixed words here say
// nothing of the arguments.
inline constexpr ToolDef toolbox{
    .text = &toolTexts::toolbox,
    .subjectLabel = "a skill or tool",
    .present = "Using",
    .past = "Used",
    .kind = ToolKind::toolbox,
    .parse = tools::parseToolbox,
    .describe = tools::describeToolbox,
};

}  // namespace tarv::toolRows
