// Asks the user what an MCP server wants to know.
#pragma once

#include "engine/mcp/elicitation/form.h"
#include "engine/mcp/elicitation/screen.h"
#include "engine/mcp/questions.h"

namespace tarv::mcp_elicit {

// The answers as JSON text: {"action":"accept","content":{…}}. Errors are those of the screen and of
// readForm; RetryLimitExceeded for a user who never gets done.
Result<std::string> askForm(Screen& screen, const McpQuestion& question, const CancelToken& cancel);
// Whether the user opens an address, and does there what the server wants.
Result<std::string> askAddress(Screen& screen, const McpQuestion& question, const CancelToken& cancel);

// Of an answer that comes from elsewhere, such as a client of the protocol server: whether it fits the
// question. Errors: InvalidResponse, and those of readForm.
Result<> checkAnswer(const McpQuestion& question, const json::Value& answer);

}  // namespace tarv::mcp_elicit
