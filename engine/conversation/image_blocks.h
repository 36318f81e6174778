// The images in a tool result that came from outside: an MCP server or the desktop.
#pragma once

#include <vector>

#include "engine/base/error.h"
#include "engine/base/json/json.h"
#include "engine/conversation/image.h"

namespace tarv::images {

// PNG, JPEG, GIF and WebP: what every provider takes.
bool isSupported(std::string_view mediaType);

// The images among the blocks of a result's "content", typed by their bytes. Of one too large for model
// servers there is a smaller copy. Blocks of other kinds are passed over, and so are images that can't be
// used and those beyond the limits (8 images, 8 MiB of base64). Only where no image is left that is an error:
// InvalidImage, UnsupportedImageType, ImageLimitExceeded.
Result<std::vector<ToolImage>> collectBlocks(const json::Array& content);

}  // namespace tarv::images
