/*
 * Builds the JSON text that tells a model why its call failed. failureResult turns an engine error
 * into a ToolErrorInfo, and formatToolError writes that in a fixed order of members, masking
 * secrets in the texts on the way.
 */
#include "engine/conversation/tool_error.h"

#include "engine/base/secrets/redact.h"

namespace tarv {

std::string conversation::formatToolError(const ToolErrorInfo& error) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().key("error").beginObject();
  out.member("type", "tool_execution_failed");
  out.member("tool_name", redact::redactSecrets(error.toolName));
  out.member("message", redact::redactSecrets(error.message));
  if (!error.details.empty()) {
    out.key("details").beginObject();
    for (const ToolErrorDetail& detail : error.details) {
      // Null for numbers and booleans, which have no text to mask and are written as they are.
      const std::string* value = detail.value.string();
      if (value && !detail.safeAsItIs)
        out.member(detail.key, redact::redactSecrets(*value));
      else
        out.member(detail.key, detail.value);
    }
    out.endObject();
  }
  // Left out only when absent; an empty suggestion is still written as "".
  if (error.suggestion) out.member("suggestion", redact::redactSecrets(*error.suggestion));
  out.endObject().endObject();
  return text;
}

std::string conversation::failureResult(std::string_view toolName, Error error) {
  ToolErrorInfo info{.toolName = std::string(toolName),
                     .message = "Tool execution failed",
                     .details = {{.key = "error", .value = errorName(error)}}};
  // Other errors keep the general message and get no suggestion, so the name in the details is all
  // that tells them apart.
  if (error == Error::McpInputTimedOut) {
    info.message = "MCP elicitation timed out while user input was pending";
    info.suggestion =
        "Tell the user the form timed out with input pending, then retry only if they want to complete it "
        "again.";
  } else if (error == Error::McpAuthorityChanged) {
    info.message = "MCP configuration or authority changed before execution";
    info.suggestion =
        "Retry the tool on the next model step so tarv can validate it against the current MCP runtime.";
  }
  return formatToolError(info);
}

}  // namespace tarv
