/*
 * Names and shapes tool output for saving, and gives results read back from the log their text
 * again. restoreOutput is where the pieces meet: it has blobOfFile take the blob id out of the
 * result's handle, reads that blob and checks its length. When no whole text can be had, a preview
 * or a fixed notice stands in, so the caller gets no error from it.
 */
#include "engine/sessions/saved_result.h"

#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/result_text.h"
#include "engine/sessions/blobs.h"

namespace tarv::sessions {
std::string resultFileName(std::string_view content) {
  return fmt::format("result-{}.txt", digest::sha256Hex(content));
}

std::string imageBlocks(const std::vector<ToolImage>& images) {
  std::string out;
  json::JsonWriter writer(out);
  writer.beginArray();
  for (const ToolImage& image : images) {
    writer.beginObject().member("type", "image").member("mimeType", image.mediaType);
    if (image.dropped())
      writer.member("inline_ref", image.blob).member("dropped", true);
    else
      writer.member("data", image.base64 ? *image.base64 : std::string());
    if (!image.sourceRef.empty()) writer.member("source_ref", image.sourceRef);
    writer.endObject();
  }
  writer.endArray();
  return out;
}

// Cuts from the last dash to the next dot, so "result-<hash>.txt" and "image-result-<hash>.txt"
// give the same id. Without a dot the rest of the name is the id.
std::optional<std::string> blobOfFile(std::string_view name) {
  std::size_t dash = name.rfind('-');
  if (dash == std::string_view::npos) return std::nullopt;
  std::string_view id = name.substr(dash + 1);
  id = id.substr(0, id.find('.'));
  return blobs::isId(id) ? std::optional(std::string(id)) : std::nullopt;
}

std::string outputPreview(std::string_view output) {
  return std::string(utf8::prefix(output, 4096));
}

void restoreOutput(const fs::Folder& folder, ToolResult& result) {
  if (result.truncated) {
    result.output =
        toolResults::previewBlock(result.outputHandle, result.storedBytes, result.preview.value_or(""));
    return;
  }
  // A size equal to storedBytes means that the log held the whole text, and no blob is read.
  if (result.output.size() == result.storedBytes) return;
  auto blob = blobOfFile(result.outputHandle);
  auto whole = blob ? blobs::read(folder, *blob) : fail(Error::BlobNotFound);
  // The length must match too: a blob of another size counts as lost.
  if (whole && whole->size() == result.storedBytes) {
    result.output = std::move(*whole);
    return;
  }
  log::trace("session", "event=saved_output_unavailable handle={}", result.outputHandle);
  result.truncated = true;
  result.output = unavailableOutput;
}

}  // namespace tarv::sessions
