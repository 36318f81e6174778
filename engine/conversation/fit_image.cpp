/*
 * Brings a picture under the byte and side limits that fits checks. An animation is first reduced
 * to one frame, which stays in its own format if that is enough; otherwise a helper program makes
 * the copy. fitAttached changes media type, digest and size record along with the bytes, because
 * loadImage compares them with each other.
 */
#include "engine/conversation/fit_image.h"

#include "engine/base/digest/digest.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/process.h"
#include "engine/conversation/first_frame.h"
#include "native/folders.h"

namespace tarv::images {
namespace {

Result<std::string> smallerJpeg(std::string_view picture, const CancelToken& cancel) {
  constexpr std::string_view longestSide = "2000";
  const std::string program = paths::join({*paths::parent(native::ownExecutable()), "tarv-fit-image"});
  process::RunOptions run;
  run.arguments = {program, std::string(longestSide), std::to_string(maxSentBytes)};
  run.environment = env::Map();
  run.inputText = picture;
  run.outputLimit = maxAttachedBytes;
  run.errorLimit = 64 << 10;
  run.timeoutMs = 60'000;
  run.cancel = cancel;
  process::ProcessResult result = TRY(process::run(run));
  // Exit codes 2 and 3 tell two refusals apart. Any other failed end, or output still over the
  // limits, counts as a broken picture.
  if (result.end.exitedWith(2)) return fail(Error::ImageTooLarge);
  if (result.end.exitedWith(3)) return fail(Error::UnsupportedImageType);
  if (!result.succeeded() || !fits(result.output)) return fail(Error::InvalidImage);
  return std::move(result.output);
}

}  // namespace

bool fits(std::string_view picture) {
  // An unreadable size counts as 0 by 0, so the byte count alone decides then.
  const ImageSize size = sizeOf(picture).value_or(ImageSize());
  return picture.size() <= maxSentBytes && std::max(size.width, size.height) <= maxSentSide;
}

Result<std::string> fittedCopy(std::string_view picture, const CancelToken& cancel) {
  FirstFrame frame = firstFrame(mediaTypeOf(picture), picture);
  // Both still and unreadable end here, with the bytes as they came.
  if (frame.kind != FirstFrame::Kind::rebuilt) return smallerJpeg(picture, cancel);
  if (fits(frame.content)) return std::move(frame.content);
  return smallerJpeg(frame.content, cancel);
}

Result<> fitAttached(ImageEntry& image, const CancelToken& cancel) {
  if (!image.data || fits(*image.data)) return {};
  std::string copy = TRY(fittedCopy(*image.data, cancel));
  const ImageSize before = sizeOf(*image.data).value_or(ImageSize()),
                  after = sizeOf(copy).value_or(ImageSize());
  image.fitted = {image.data->size(), before.width, before.height, copy.size(), after.width, after.height};
  image.mediaType = mediaTypeOf(copy);
  image.snapshotSha256 = digest::sha256Hex(copy);
  // Moved last: the lines above still read the old data and the copy.
  image.data = std::move(copy);
  return {};
}

}  // namespace tarv::images
