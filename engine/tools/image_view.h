// read_file on an image: the picture itself for the model.
#pragma once

#include <optional>
#include <string_view>

#include "engine/conversation/tool_output.h"

namespace tarv::readFile {

// Nothing when the content is no PNG, JPEG, GIF or WebP. Of an animated image the first frame is attached. An
// output without an image says why there is none.
std::optional<ToolOutput> viewImage(std::string_view displayPath, std::string_view content,
                                    std::uint64_t fileSize);

}  // namespace tarv::readFile
