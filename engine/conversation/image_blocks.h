// The images in a tool result that came from outside: an MCP server or the desktop.
#pragma once

#include <vector>

#include "engine/base/error.h"
#include "engine/base/json/json.h"
#include "engine/conversation/image.h"

namespace tarv::images {

// The images among the blocks of a result's "content", with their bytes checked against what they claim to
// be. Blocks of other kinds are passed over. Errors: InvalidImage, UnsupportedImageType, ImageLimitExceeded
// (more than 8 images, one over 5 MiB of base64 or all over 8 MiB).
Result<std::vector<ToolImage>> collectBlocks(const json::Array& content);

}  // namespace tarv::images
