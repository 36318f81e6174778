/*
 * Splits off the calls at the front of a reply that can run side by side. It tries reading tools
 * first, then subagents, then host tools declared read-only, and the first kind that fits the
 * first call names the group. The calls keep their order: a group ends at the first one that
 * doesn't fit, even if later ones would.
 */
#include "engine/agent/calls/call_groups.h"

#include <set>

#include "engine/conversation/tool_arguments.h"

namespace tarv::toolCalls {
namespace {

constexpr std::size_t mostHostCalls = 50;

// A call without a known tool, or one that the provider ran itself, ends any group.
bool runsHere(const PlannedCall& call) {
  return call.tool && !call.call.providerExecuted;
}

// The agents that a subagent call speaks to; nothing when that can't be told.
std::optional<std::vector<std::string>> agentsOf(const PlannedCall& call) {
  // Nothing and an empty list differ: nothing ends the group in countSubagentCalls, while a call
  // that names no agent clashes with none.
  if (!call.runs.usable()) return std::nullopt;
  const auto request = conversation::readArguments(call.runs.arguments);
  if (!request) return std::nullopt;
  const json::Value* one = request->find("agent");
  const json::Value* several = request->find("agents");
  std::vector<std::string> names;
  if (one && several) return std::nullopt;
  if (one && one->string()) names.push_back(*one->string());
  if (!several) return names;
  if (!several->array() || several->array()->empty()) return std::nullopt;
  for (const json::Value& name : *several->array()) {
    if (!name.string() || name.string()->empty()) return std::nullopt;
    names.push_back(*name.string());
  }
  return names;
}

std::size_t countSubagentCalls(std::span<const PlannedCall> calls) {
  std::set<std::string> claimed;
  for (std::size_t at = 0; at < calls.size(); ++at) {
    if (!runsHere(calls[at]) || calls[at].tool->kind != ToolKind::subagent) return at;
    const auto names = agentsOf(calls[at]);
    const auto taken = [&](const std::string& name) { return claimed.contains(name); };
    // An agent can't be in two calls of a group: calls to a, b and a give 2. A first call whose
    // agents can't be told still runs, as a group of one.
    if (!names || std::ranges::any_of(*names, taken)) return std::max<std::size_t>(at, 1);
    claimed.insert(names->begin(), names->end());
  }
  return calls.size();
}

}  // namespace

bool onlyReads(const ToolDef& tool) {
  switch (tool.kind) {
    case ToolKind::find:
      return tool.activity == ToolActivity::globFiles;
    case ToolKind::search:
    case ToolKind::read:
    case ToolKind::savedResult:
    case ToolKind::webFetch:
    case ToolKind::webSearch:
      // The kind alone isn't enough: a tool of these kinds with an activity of its own is left
      // out.
      return tool.activity == ToolActivity::none;
    default:
      return false;
  }
}

// A count of 0 means that the first call fits no group. Read, read, edit gives 2 and readOnly; 60
// read-only host calls give 50 and host.
CallGroup planParallelGroup(std::span<const PlannedCall> calls) {
  const auto countWhile = [&](std::size_t most, auto fits) {
    std::size_t count = 0;
    while (count < std::min(most, calls.size()) && runsHere(calls[count]) && fits(*calls[count].tool))
      ++count;
    return count;
  };
  if (const std::size_t count = countWhile(calls.size(), onlyReads)) return {count, CallGroupKind::readOnly};
  if (const std::size_t count = countSubagentCalls(calls)) return {count, CallGroupKind::subagent};
  const std::size_t count = countWhile(mostHostCalls, [](const ToolDef& tool) {
    return tool.kind == ToolKind::hostTool && tool.declaredReadOnly;
  });
  return {count, count ? CallGroupKind::host : CallGroupKind::none};
}

std::string_view groupName(CallGroupKind kind) {
  // In the order of CallGroupKind, whose value is the index.
  constexpr std::string_view names[] = {"none", "read_only", "subagent", "host"};
  return names[static_cast<std::size_t>(kind)];
}

}  // namespace tarv::toolCalls
