// Documents as text: slides as a page, numbers as a chart.
#pragma once

#include "engine/base/json/json.h"

namespace tarv::app_tools {

// What a document of the kind ("presentation", "chart", "obj" ...) holds. `input` may have `slides`, each
// with a title and a body, and `data`, each with a label and a value; other kinds are their content.
std::string document_text(std::string_view kind, std::string_view title, std::string_view content,
                          const json::Value& input);

}  // namespace tarv::app_tools
