// Recognising failures in the texts of stored tool results.
#pragma once

#include <string_view>

namespace tarv {

namespace conversation {
// Whether the text is a JSON error of that type: {"error":{"type":"tool_permission_denied",…}}
bool parseErrorBody(std::string_view text, std::string_view type);
}  // namespace conversation

namespace conversation {
// Whether a stored result's text says that the tool failed.
bool isExecutionFailure(std::string_view text);
}  // namespace conversation

}  // namespace tarv
