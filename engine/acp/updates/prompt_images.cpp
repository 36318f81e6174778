#include "engine/acp/updates/prompt_images.h"

namespace tarv::acp {

// LATER: images are refused until they are checked.
std::expected<void, RpcError> takePromptImages(PromptContext&, ParsedPrompt& prompt) {
  if (prompt.images.empty()) return {};
  return refuse(rpc::invalidParams, "Image prompt blocks are not supported in this runtime");
}

}  // namespace tarv::acp
