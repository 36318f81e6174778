/*
 * Prepares an image for the model: checks that it is whole, takes the first frame if it is
 * animated, shrinks it if needed and attaches the result as base64. Each step works on what the
 * step before left. Where one can't go on, the answer is a text with the reason, and only
 * cancelling is an error.
 */
#include "engine/tools/image_view.h"

#include <fmt/format.h>

#include "engine/base/digest/base64.h"
#include "engine/conversation/first_frame.h"
#include "engine/conversation/fit_image.h"

namespace tarv::readFile {
namespace {

std::string_view reasonOf(Error error) {
  return error == Error::ImageTooLarge  ? "it has more pixels than tarv reads"
         : error == Error::InvalidImage ? "it is broken"
                                        : errorName(error);
}

}  // namespace

Result<ToolOutput> viewImage(std::string_view path, std::string_view content, std::uint64_t fileSize,
                             const CancelToken& cancel) {
  const std::string_view mediaType = images::mediaTypeOf(content);
  const auto refuse = [&](std::string_view reason) {
    return ToolOutput::success(fmt::format(
        "<path>{}</path>\n<content>image not attached: {} ({} bytes); {}. Use an available image tool "
        "to save a smaller copy to a new file, then read_file the copy. If no image tool is available, "
        "ask the user before installing one.</content>",
        path, mediaType, fileSize, reason));
  };
  // Fewer bytes than the file has mean that reading stopped at the limit; a picture cut off like
  // that isn't decoded.
  if (content.size() < fileSize) return refuse("it exceeds the 64 MiB that tarv reads");
  using Kind = images::FirstFrame::Kind;
  images::FirstFrame frame = images::firstFrame(mediaType, content);
  const bool animated = frame.kind != Kind::still;
  if (frame.kind == Kind::unreadable) return refuse("it is animated and its first frame could not be read");
  // A view into `frame` or `content`, so `frame` has to live until the data is encoded.
  const std::string_view whole = animated ? std::string_view(frame.content) : content;
  const auto size = images::sizeOf(whole);
  if (!size) return refuse("its dimensions could not be verified");
  std::string smaller;
  if (!images::fits(whole)) {
    auto copy = images::fittedCopy(whole, cancel);
    if (!copy && copy.error() == Error::Cancelled) return fail(Error::Cancelled);
    if (!copy) return refuse(reasonOf(copy.error()));
    smaller = std::move(*copy);
  }
  std::string note = animated ? ": the first frame only, since the image is animated" : "";
  // Without a copy `smaller` is empty and has no size, so nothing is added. Otherwise the note
  // reads like "a smaller copy, 1000x500 pixels of 4000x2000".
  if (const auto now = images::sizeOf(smaller)) {
    note += fmt::format("{} a smaller copy, {}x{} pixels of {}x{}", animated ? ";" : ":", now->width,
                        now->height, size->width, size->height);
  }
  ToolOutput output =
      ToolOutput::success(fmt::format("<path>{}</path>\n<content>image attached ({}, {} bytes){}</content>",
                                      path, mediaType, fileSize, note));
  const std::string_view data = smaller.empty() ? whole : smaller;
  output.images.push_back(
      {.base64 = base64::encode(data), .mediaType = std::string(images::mediaTypeOf(data))});
  return output;
}

}  // namespace tarv::readFile
