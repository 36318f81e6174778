#include "engine/agent/calls/call_activity.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/tools/call_titles.h"

namespace tarv {
namespace {

// Commands and changes are told when they begin: until then somebody may refuse them. What a saved result is
// about, only the conversation tells.
bool toldEarly(const ToolDef& tool) {
  switch (tool.kind) {
    case ToolKind::find:
    case ToolKind::search:
    case ToolKind::read:
    case ToolKind::webFetch:
    case ToolKind::webSearch:
    case ToolKind::subagent:
      return true;
    default:
      return false;
  }
}

}  // namespace

void CallActivity::tell(std::string_view id, std::string_view name, std::string_view arguments) {
  if (id.empty()) return;
  auto told = std::ranges::find(told_, id, &Told::id);
  const bool first = told == told_.end();
  if (first) told = told_.insert(told, {.id = std::string(id)});
  if (told->titled) return;
  std::string title = titleOf(name, arguments);
  told->titled = !title.empty();
  if (!first && title.empty()) return;
  host_.view.toolEvent({.kind = ToolEvent::Kind::announced,
                        .turnId = turnId_,
                        .callId = told->id,
                        .toolName = std::string(name),
                        .title = std::move(title)});
}

std::string CallActivity::titleOf(std::string_view name, std::string_view arguments) const {
  const ToolDef* tool = ToolDef::find(host_.tools.offered(), name);
  if (!(tool ? toldEarly(*tool) : tools::isHostedSearch(name))) return {};
  if (!text::trim(arguments).ends_with('}')) return {};
  // Without a subject the title has to wait until the arguments were put right.
  const auto parsed = json::parse(arguments);
  if (!parsed || (tool && !tools::callSummary(tool->summaryField, *parsed))) return {};
  return host_.tools.describeCall({.name = std::string(name), .arguments = std::string(arguments)});
}

}  // namespace tarv
