// What the model reads when a call failed before it could run.
#pragma once

#include <optional>

#include "engine/base/error.h"
#include "engine/conversation/tool.h"
#include "engine/conversation/two_form_text.h"

namespace tarv::tools {

// Nothing for errors that others have words for.
std::optional<TwoFormText> failureText(Error error, const ToolCall& call);

}  // namespace tarv::tools
