// Tables of Markdown, with their columns aligned.
#pragma once

#include <string>
#include <vector>

#include "engine/terminal/markdown/inline_text.h"

namespace tarv::terminal {

// Whether the line makes a table of the one above it: "|---|:---:|".
bool isDivider(std::string_view line);
std::string dividerFor(std::string_view header);

// The lines are the header, the divider and the rows.
void writeGrid(std::string& out, const std::vector<std::string>& lines, InlineWriter& writer);

}  // namespace tarv::terminal
