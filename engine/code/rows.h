// The rows that this folder hands to the tool table.
#pragma once

#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_texts.h"

namespace tarv::code_tools {

// A parser hands back either a request, which is run later, or the output that refuses the call.
ParsedCall parseDiffFiles(ToolContext& context, std::string_view arguments);
ParsedCall parseFileOutline(ToolContext& context, std::string_view arguments);
ParsedCall parseFindSymbol(ToolContext& context, std::string_view arguments);
ParsedCall parseGitHistory(ToolContext& context, std::string_view arguments);
ParsedCall parseJsonQuery(ToolContext& context, std::string_view arguments);
ParsedCall parseRegexSearch(ToolContext& context, std::string_view arguments);
ParsedCall parseUpdatePlan(ToolContext& context, std::string_view arguments);

// The named fields have to follow the order in which ToolDef declares them, as C++ demands of
// designated initializers. Fields that a row leaves out, here kind, summaryField and subjectKind,
// take ToolDef's defaults. A new tool needs its parser declared above, a row like this and an
// entry in rows.
inline constexpr ToolDef updatePlanRow{
    .text = &toolTexts::updatePlan,
    .subjectLabel = "plan",
    .present = "Planning",
    .past = "Planned",
    .parse = parseUpdatePlan,
};

// The table below copies this row, so a pointer to diffFilesRow does not point into rows.
inline constexpr ToolDef diffFilesRow{
    .text = &toolTexts::diffFiles,
    .subjectLabel = "file",
    .present = "Diffing",
    .past = "Diffed",
    .summaryField = SummaryField::path,
    .subjectKind = SubjectKind::readPath,
    .parse = parseDiffFiles,
};
// A call may leave out the query and then gets the whole file, so the path is the field to count
// on here.
inline constexpr ToolDef jsonQueryRow{
    .text = &toolTexts::jsonQuery,
    .subjectLabel = "file",
    .present = "Querying",
    .past = "Queried",
    .summaryField = SummaryField::path,
    .subjectKind = SubjectKind::readPath,
    .parse = parseJsonQuery,
};
inline constexpr ToolDef fileOutlineRow{
    .text = &toolTexts::fileOutline,
    .subjectLabel = "file",
    .present = "Outlining",
    .past = "Outlined",
    .summaryField = SummaryField::path,
    .subjectKind = SubjectKind::readPath,
    .parse = parseFileOutline,
};
// A search row sets its kind and has a search root as its subject, where the rows for reading have
// a path to read. The summary takes the name that is looked for.
inline constexpr ToolDef findSymbolRow{
    .text = &toolTexts::findSymbol,
    .subjectLabel = "symbol",
    .present = "Finding",
    .past = "Found",
    .kind = ToolKind::search,
    .summaryField = SummaryField::name,
    .subjectKind = SubjectKind::searchRoot,
    .parse = parseFindSymbol,
};
inline constexpr ToolDef gitHistoryRow{
    .text = &toolTexts::gitHistory,
    .subjectLabel = "workspace",
    .present = "Reading history of",
    .past = "Read history of",
    .summaryField = SummaryField::path,
    .subjectKind = SubjectKind::readPath,
    .parse = parseGitHistory,
};
// parseRegexSearch refuses an empty pattern, so a request that it hands over has text in its
// summary field.
inline constexpr ToolDef regexSearchRow{
    .text = &toolTexts::regexSearch,
    .subjectLabel = "pattern",
    .present = "Searching",
    .past = "Searched",
    .kind = ToolKind::search,
    .summaryField = SummaryField::pattern,
    .subjectKind = SubjectKind::searchRoot,
    .parse = parseRegexSearch,
};

// All of them, in the order of the tool table.
inline constexpr ToolDef rows[] = {fileOutlineRow, regexSearchRow, jsonQueryRow, diffFilesRow,
                                   updatePlanRow,  findSymbolRow,  gitHistoryRow};

}  // namespace tarv::code_tools
