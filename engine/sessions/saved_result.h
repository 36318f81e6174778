// Whole outputs of tools, saved as blobs under names that records and the model use: result-<SHA-256>.txt.
#pragma once

#include "engine/base/files/files.h"
#include "engine/conversation/tool_result.h"

namespace tarv::sessions {

// The name under which a text is saved; of images the same with "image-" before it.
std::string resultFileName(std::string_view content);

// The images as they are saved: a JSON array of image blocks.
std::string imageBlocks(const std::vector<ToolImage>& images);

// The blob behind such a name; nothing for other names.
std::optional<std::string> blobOfFile(std::string_view name);

// The first 4096 bytes, whole characters.
std::string outputPreview(std::string_view output);

// What the model reads of an output that is lost.
inline constexpr std::string_view unavailableOutput =
    "Saved tool-result content is unavailable. The complete output could not be restored.";

// Gives a result from the log the output that the model read. What can't be restored says so.
void restoreOutput(const fs::Folder& blobs, ToolResult& result);

}  // namespace tarv::sessions
