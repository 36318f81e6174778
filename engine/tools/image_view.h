// read_file on an image: the picture itself for the model.
#pragma once

#include <string_view>

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/conversation/tool_output.h"

namespace tarv::readFile {

// `content` is a PNG, JPEG, GIF or WebP, whole unless the file is larger than tarv reads. Of an animated
// image the first frame is attached, of one too large for model servers a smaller copy. An output without an
// image says why there is none. Error: Cancelled.
Result<ToolOutput> viewImage(std::string_view displayPath, std::string_view content, std::uint64_t fileSize,
                             const CancelToken& cancel);

}  // namespace tarv::readFile
