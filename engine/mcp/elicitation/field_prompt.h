// Asks for one field of a form.
#pragma once

#include "engine/mcp/elicitation/form.h"
#include "engine/mcp/elicitation/screen.h"

namespace tarv::mcp_elicit {

struct FieldAnswer {
  enum class Kind : std::uint8_t { value, skipped, misfit, cancelled };
  Kind kind;
  json::Value value = {};
};

struct FieldRequest {
  // Both fit to be shown.
  std::string requester;  // "MCP server docs"
  std::string reason;     // its words; may be empty
  const FormField& field;
};

Result<FieldAnswer> askField(Screen& screen, const FieldRequest& request, const CancelToken& cancel);

// A value as the user chose or typed it, fit to be shown.
std::string displayValue(const FormField& field, const json::Value& value);

}  // namespace tarv::mcp_elicit
