#include "engine/acp/updates/prompt_images.h"

#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/conversation/fit_image.h"
#include "engine/conversation/image_blocks.h"

namespace tarv::acp {

std::expected<void, RpcError> takePromptImages(PromptContext& context, ParsedPrompt& prompt) {
  for (ImageEntry& image : prompt.images) {
    image.path = fmt::format("inline://image-{}", image.id);
    // Known only to the client: the model may ask one of its tools for a copy.
    if (!image.data && images::isSupported(image.mediaType)) continue;
    // Clients go by a file's name, which often lies: the bytes count.
    const std::string_view type = image.data ? images::mediaTypeOf(*image.data) : "";
    if (type.empty()) return refuse(rpc::invalidParams, "Invalid image prompt block");
    if (image.data->size() > images::maxImageBytes)
      return refuse(rpc::invalidParams, "Image prompt exceeds size limit");
    image.mediaType = type;
    image.snapshotSha256 = digest::sha256Hex(*image.data);
    (void)images::fitAttached(image, context.cancel);  // one that can't be read stays: the turn tells of it
  }
  return {};
}

}  // namespace tarv::acp
