#include "engine/tools/image_view.h"

#include <fmt/format.h>

#include "engine/base/digest/base64.h"
#include "engine/conversation/images.h"
#include "engine/tools/first_frame.h"

namespace tarv::readFile {
namespace {

constexpr std::size_t maxEncodedBytes = 5u << 20;
constexpr std::uint32_t maxSide = 8000;

std::string_view refusalReason(bool cutShort, std::optional<images::ImageSize> size,
                               std::size_t encodedBytes) {
  if (cutShort) return "the file exceeds read_file's 10 MiB read limit";
  if (!size) return "the image dimensions could not be verified";
  if (encodedBytes > maxEncodedBytes) return "the image exceeds the 5 MiB encoded attach limit";
  if (size->width > maxSide || size->height > maxSide) return "the image exceeds 8000 pixels per side";
  return {};
}

}  // namespace

std::optional<ToolOutput> viewImage(std::string_view path, std::string_view content, std::uint64_t fileSize) {
  const std::string_view mediaType = images::mediaTypeOf(content);
  if (mediaType.empty()) return std::nullopt;
  const auto refuse = [&](std::string_view reason, std::string_view hint) {
    return ToolOutput::success(
        fmt::format("<path>{}</path>\n<content>image not attached: {} ({} bytes); {}. Use an available image "
                    "tool to save {}, then read_file the copy. If no image tool is available, ask the user "
                    "before installing one.</content>",
                    path, mediaType, fileSize, reason, hint));
  };
  using Kind = tools::FirstFrame::Kind;
  const tools::FirstFrame frame = tools::firstFrame(mediaType, content);
  if (frame.kind == Kind::unreadable) {
    return refuse("the image is animated and its first frame could not be read",
                  "its first frame as a PNG file");
  }
  const bool rebuilt = frame.kind == Kind::rebuilt;
  const std::string_view data = rebuilt ? std::string_view(frame.content) : content;
  const std::string_view reason =
      refusalReason(!rebuilt && content.size() < fileSize, images::sizeOf(data), (data.size() + 2) / 3 * 4);
  if (!reason.empty()) return refuse(reason, "a smaller copy to a new file");

  ToolOutput output = ToolOutput::success(
      fmt::format("<path>{}</path>\n<content>image attached ({}, {} bytes){}</content>", path, mediaType,
                  fileSize, rebuilt ? ": the first frame only, since the image is animated" : ""));
  output.images.push_back({.base64 = base64::encode(data), .mediaType = std::string(mediaType)});
  return output;
}

}  // namespace tarv::readFile
