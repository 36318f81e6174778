// The toolbox: what the model reaches besides the tools of its request.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"
#include "engine/conversation/tool.h"
#include "engine/conversation/two_form_text.h"

namespace tarv::toolbox {

// A toolbox call that runs another tool.
struct RunCall {
  std::string target;     // as the model wrote it
  std::string arguments;  // JSON text of an object
  bool argumentsWereText = false;

  bool operator==(const RunCall&) const = default;
};
// Nothing for any other call, and for arguments that nobody could run.
std::optional<RunCall> parseCall(std::string_view toolName, std::string_view arguments);
// The call that really runs: the inner one of such a call, under the same id. It is what hooks, permissions
// and titles have to judge.
ToolCall unwrapRunCall(const ToolCall& call);
// Has the tool run with others. `arguments`: JSON text of an object.
void setRunArguments(ToolCall& call, std::string_view arguments);

TwoFormText staleServersMessage(std::string_view name);
TwoFormText hostToolMessage(std::string_view name);
TwoFormText notFoundMessage(std::string_view name);
TwoFormText notInMenuMessage(std::string_view name);

}  // namespace tarv::toolbox

namespace tarv::toolSearch {

// What a search result says about a tool: the first sentence of its description, cut between words.
struct Sentence {
  std::string_view text;
  bool clipped = false;
};
Sentence firstSentence(std::string_view text, std::size_t limit = 100);

struct Ranked {
  bool match = false;  // the whole query, not only some of its words
  std::size_t nameHits = 0;
  std::size_t descriptionHits = 0;
};
// Whether `a` comes before `b`.
bool resultOrder(const Ranked& a, const Ranked& b);

}  // namespace tarv::toolSearch

namespace tarv::mcpTitles {

// "Server to do something" for a model's name of an MCP tool; nothing when it is none. Without the server's
// name the guess may be "an MCP tool".
std::optional<std::string> titleFromToolName(std::string_view name, std::string_view server = {});
std::optional<std::string> composeTitle(std::string_view server, std::string_view tool);

}  // namespace tarv::mcpTitles
