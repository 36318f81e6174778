/*
 * Finds out whether a conversation holds images, and brings stored tool images back into the
 * messages of a turn. Loading goes through storedImages, which turns a handle into a saved result
 * and that into images; a failure ends up as a note in the message's text, not as an error of the
 * turn.
 */
#include "engine/agent/turn/tool_images.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/conversation/image_blocks.h"
#include "engine/tools/result_handles.h"

namespace tarv {
namespace {

Result<std::vector<ToolImage>> storedImages(const TurnHost& host, std::string_view handle) {
  const auto wanted = resultHandles::parse(handle);
  if (!wanted) return fail(Error::ResultHandleNotFound);
  const json::Value blocks = TRY(json::parse(TRY(host.recorder.readResult(wanted->name))));
  // Images are stored as a JSON list of blocks; other JSON is refused.
  if (!blocks.array()) return fail(Error::InvalidImage);
  return images::collectBlocks(*blocks.array());
}

}  // namespace

bool turn::holdsImages(std::span<const ConversationFrame> frames) {
  const auto byTool = [](const ToolResult& result) {
    return !result.images.empty() || !result.imageHandle.empty();
  };
  return std::ranges::any_of(frames, [&](const ConversationFrame& frame) {
    const UserInput* user = inputOf(frame);
    const TurnRecord* turn = recordOf(frame);
    return (user && !user->images.empty()) ||
           (turn && std::ranges::any_of(turn->steps, [&](const ModelStep& step) {
              return std::ranges::any_of(step.results, byTool);
            }));
  });
}

void turn::loadToolImages(TurnState& turn) {
  // Unknown support still loads them.
  if (turn.capabilities.images == ImageSupport::nonNative) return;
  for (std::size_t at = 0; at < turn.messages.size(); ++at) {
    // Messages that already have their images are skipped, so these aren't read again.
    if (turn.messages[at].imageHandle.empty() || !turn.messages[at].resultImages.empty()) continue;
    ModelMessage message = turn.messages[at];
    if (!turn.host.recorder.savesResults()) {
      message.text.insert(0, "[Stored tool image is unavailable in this session.]\n");
    } else if (auto images = storedImages(turn.host, message.imageHandle)) {
      message.resultImages = std::move(*images);
      message.hasToolResult = true;
    } else {
      message.text.insert(0, fmt::format("[Stored tool image unavailable: {}]\n", errorName(images.error())));
    }
    turn.messages.replace(at, std::move(message));
  }
}

}  // namespace tarv
