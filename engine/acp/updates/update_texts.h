// What the client is told of a session: the `update` objects of `session/update`, as JSON text.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/acp/updates/tool_view.h"
#include "engine/conversation/image.h"
#include "engine/conversation/turn_events.h"

namespace tarv::acp {

// The parameters of the notification.
std::string updateParams(std::string_view sessionId, std::string_view update);

// The pieces of one message share an id: 32 hexadecimal digits.
std::string newMessageId();

namespace updates {

std::string toolCall(const ToolCallView& call);

struct ToolCallChange {
  std::string_view id;
  ToolCallStatus status = ToolCallStatus::completed;  // never pending
  std::optional<std::string_view> text = {};
  const FilePresentation* file = nullptr;  // what the call changed
  std::string_view workspace = {};         // its folder
  std::string_view commandRecord = {};     // JSON text; may be empty
};
std::string toolCallChange(const ToolCallChange& change);
// Output of a running call.
std::string toolCallText(std::string_view id, std::string_view text);
std::string workEnded(std::string_view id);
std::string toolCallTitle(std::string_view id, std::string_view title);

std::string agentText(std::string_view messageId, std::string_view text);
std::string userText(std::string_view messageId, std::string_view text);
std::string userImage(std::string_view messageId, const LoadedImage& image);
std::string thought(std::string_view text);
// What the user said while a turn ran. `requestId`: of the request that brought it, as JSON text; `inputId`
// may be empty.
std::string steering(std::string_view messageId, std::string_view text, std::string_view requestId,
                     std::string_view inputId);

std::string sessionInfo(std::string_view title, std::int64_t updatedAtMs);
std::string usage(std::uint64_t usedTokens, std::uint64_t windowTokens);
std::string notice(NoticeLevel level, std::string_view title);
// A model call that is tried again; null: no longer.
std::string recovery(const ModelRecovery* state);

}  // namespace updates
}  // namespace tarv::acp
