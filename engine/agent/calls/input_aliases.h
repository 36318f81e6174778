// Names that models like to give to the fields of tools.
#pragma once

#include <string_view>

namespace tarv::toolInput {

// One row of the table by which nameFields in input_repair.cpp moves a value from the name that a
// model used to the field that the tool has.
struct FieldAlias {
  // Compared letter for letter, which is why file_path, filePath and filepath each have a row.
  std::string_view name;
  // The first of these that the tool's schema has is the only one considered. "limit" becomes
  // line_count where there is such a field, and head_limit where there is only that.
  std::string_view fields;  // that it may stand for, the likeliest first, separated by blanks
};

// A name belongs in one row only, with all its fields there: two rows that lead to the same field
// look like two rival names, and then neither is used. The order of the rows has no effect. A row
// is passed over when the tool has a field of the alias's own name, so "query" turns into pattern
// only for tools without a query field.
inline constexpr FieldAlias fieldAliases[] = {
    {"file_path", "path"},
    {"filepath", "path"},
    {"filePath", "path"},
    {"filename", "path"},
    {"file_name", "path"},
    {"fileName", "path"},
    {"file", "path"},
    {"target_file", "path"},
    {"targetFile", "path"},
    {"absolute_path", "path"},
    {"relative_path", "path"},
    {"directory", "path"},
    {"dir", "path"},
    {"dir_path", "path"},
    {"directory_path", "path"},
    {"folder", "path"},
    {"search_path", "path"},
    {"contents", "content"},
    {"file_content", "content"},
    {"file_contents", "content"},
    {"file_text", "content"},
    {"fileContent", "content"},
    {"text", "content pattern"},
    {"old_str", "old_string"},
    {"old_text", "old_string"},
    {"oldString", "old_string"},
    {"oldText", "old_string"},
    {"original_text", "old_string"},
    {"new_str", "new_string"},
    {"new_text", "new_string"},
    {"newString", "new_string"},
    {"newText", "new_string"},
    {"replacement", "new_string"},
    {"replacement_text", "new_string"},
    {"replaceAll", "replace_all"},
    {"offset", "start_line"},
    {"line_start", "start_line"},
    {"startLine", "start_line"},
    {"start", "start_line"},
    {"limit", "line_count head_limit"},
    {"lineCount", "line_count"},
    {"num_lines", "line_count"},
    {"max_lines", "line_count"},
    {"max_results", "head_limit"},
    {"max_count", "head_limit"},
    {"query", "pattern"},
    {"search", "pattern"},
    {"search_pattern", "pattern"},
    {"search_term", "pattern query"},
    {"glob_pattern", "pattern"},
    {"glob", "include pattern"},
    {"file_pattern", "include pattern"},
    {"include_pattern", "include"},
    {"ignore_case", "case_insensitive"},
    {"ignoreCase", "case_insensitive"},
    {"caseInsensitive", "case_insensitive"},
    {"-i", "case_insensitive"},
    {"context", "context_lines"},
    {"-C", "context_lines"},
    {"q", "query"},
    {"search_query", "query"},
    {"uri", "url"},
    {"link", "url"},
    {"href", "url"},
    {"cmd", "command"},
};

// Fields in which a model explains itself.
inline constexpr std::string_view commentaryFields[] = {"description", "explanation", "reason",   "rationale",
                                                        "purpose",     "thought",     "thoughts", "summary",
                                                        "prompt",      "comment",     "intent"};

}  // namespace tarv::toolInput
