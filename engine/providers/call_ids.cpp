#include "engine/providers/call_ids.h"

#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_schema.h"

namespace tarv::providers {
namespace {

bool isUsableId(std::string_view id) {
  return text::isValidUtf8Bounded(id, 256) && !text::isBlank(id);
}

// Some models wrap their arguments into {"request": {...}}.
const json::Value& unwrapped(const json::Value& arguments) {
  const json::Value* inner = arguments.find("request");
  return inner && inner->object() ? *inner : arguments;
}

bool sameArguments(std::string_view a, std::string_view b) {
  if (a == b) return true;
  const auto left = json::parse(a, 64);
  const auto right = json::parse(b, 64);
  if (!left || !right) return false;
  return json::valuesEqual(*left, *right) || json::valuesEqual(unwrapped(*left), unwrapped(*right));
}

}  // namespace

Result<ToolCallIdMap> ToolCallIdMap::build(Messages messages) {
  bool allSafe = true;
  bool protectedMode = false;  // stored reasoning names ids: no clash may be solved by guessing on
  const auto check = [&allSafe](std::string_view id) {
    allSafe = allSafe && conversation::isProviderSafeName(id);
    return !id.empty();
  };
  for (const ModelMessage* message : messages) {
    if (message->role == Role::tool && !check(message->callId)) return fail(Error::InvalidToolCallId);
    if (message->role != Role::assistant) continue;
    protectedMode = protectedMode || message->replay;
    for (const ToolCall& call : message->calls) {
      if (!check(call.id)) return fail(Error::InvalidToolCallId);
    }
  }
  ToolCallIdMap map;
  if (allSafe) return map;

  std::unordered_map<std::string_view, bool> pinned;  // all ids; true: must be sent as it is
  for (const ModelMessage* message : messages) {
    if (message->role == Role::tool) pinned.try_emplace(message->callId, false);
    if (message->role != Role::assistant) continue;
    for (const ToolCall& call : message->calls) pinned[call.id] |= call.providerExecuted || message->replay;
  }
  std::unordered_set<std::string> made;
  for (const ModelMessage* message : messages) {
    if (message->role != Role::assistant || message->replay) continue;
    for (const ToolCall& call : message->calls) {
      if (call.providerExecuted || conversation::isProviderSafeName(map[call.id])) continue;
      if (pinned[call.id]) return fail(Error::ProtectedToolCallId);
      const std::string stem = "tarv_" + digest::sha256Hex(call.id).substr(0, 40) + "_";
      const std::size_t tries = protectedMode ? 1 : pinned.size() + made.size() + 1;
      std::string id;
      for (std::size_t n = 0; n < tries && id.empty(); ++n) {
        std::string candidate = stem + std::to_string(n);
        if (!pinned.contains(candidate) && !made.contains(candidate)) id = std::move(candidate);
      }
      if (id.empty())
        return fail(protectedMode ? Error::ProtectedToolCallId : Error::ToolCallIdMappingExhausted);
      made.insert(id);
      map.replaced_.emplace(call.id, std::move(id));
    }
  }
  for (const ModelMessage* message : messages) {
    if (message->role == Role::tool && !pinned[message->callId] &&
        !conversation::isProviderSafeName(map[message->callId])) {
      return fail(Error::InvalidToolCallId);
    }
  }
  return map;
}

ToolCallIdMap ToolCallIdMap::buildShort(Messages messages) {
  constexpr std::size_t size = 9;
  ToolCallIdMap map;
  std::unordered_set<std::string> made;
  for (const ModelMessage* message : messages) {
    if (message->replay) continue;
    for (const ToolCall& call : message->calls) {
      if (call.id.size() == size && std::ranges::all_of(call.id, text::isLetterOrDigit)) continue;
      const std::string digest = digest::sha256Hex(call.id);
      std::string id = digest.substr(0, size);
      for (std::size_t at = 1; !made.insert(id).second && at + size <= digest.size(); ++at)
        id = digest.substr(at, size);
      map.replaced_.emplace(call.id, std::move(id));
    }
  }
  return map;
}

void ToolCallIdRegistry::readHistory() {
  if (std::exchange(read_, true)) return;
  std::vector<const ModelMessage*> messages;
  for (const ModelMessage& message : history_) {
    messages.push_back(&message);
    if (message.role == Role::tool) taken_.insert(message.callId);
    for (const ToolCall& call : message.calls) taken_.insert(call.id);
  }
  if (const auto map = ToolCallIdMap::build(messages)) {
    for (const auto& [id, sent] : map->replaced()) taken_.insert(sent);
  }
}

std::string ToolCallIdRegistry::assignId(std::string_view providerId) {
  readHistory();
  std::string id(providerId);
  while (!isUsableId(id) || !taken_.insert(id).second) id = fmt::format("tarv_call_{}", next_++);
  return id;
}

bool ToolCallIdRegistry::repeatsHistoryCall(std::string_view providerId, std::string_view name,
                                            std::string_view arguments) {
  if (!isUsableId(providerId) || repeats_.contains(std::string(providerId))) return false;
  for (const ModelMessage& message : history_) {
    for (const ToolCall& call : message.calls) {
      if (call.id == providerId && call.name == name && sameArguments(call.arguments, arguments)) {
        repeats_.emplace(providerId);
        return true;
      }
    }
  }
  return false;
}

ToolCall ToolCallIdRegistry::settled(ToolCall call, std::string providerId) {
  if (!providerId.empty() && providerId != call.id &&
      repeatsHistoryCall(providerId, call.name, call.arguments)) {
    call.provisionalId = std::exchange(call.id, std::move(providerId));
  }
  return call;
}

}  // namespace tarv::providers
