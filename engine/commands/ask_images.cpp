#include "engine/commands/ask_images.h"

#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/conversation/fit_image.h"

namespace tarv::ask {
namespace {

std::string_view withoutQuotes(std::string_view text) {
  text = text::trim(text);
  const bool quoted = text.size() >= 2 && text.front() == text.back() && (text[0] == '\'' || text[0] == '"');
  return quoted ? text::trim(text.substr(1, text.size() - 2)) : text;
}

std::string notAttached(std::string_view path, std::uint64_t size, std::string_view why) {
  const std::uint64_t tenths = (size * 10 + (1u << 19)) >> 20;
  return fmt::format("{} is {}.{} MiB, more than {}, so tarv did not attach it. Attach a smaller copy.",
                     text::sanitized(paths::name(path)), tenths / 10, tenths % 10, why);
}

std::string reasonOf(Error error, std::string_view path, std::uint64_t size) {
  if (error == Error::FileNotFound) return "image file not found";
  if (error == Error::UnsupportedImageType) return "unsupported image type";
  if (size > images::maxAttachedBytes) return notAttached(path, size, "the 64 MiB tarv reads");
  if (error == Error::InvalidImage || error == Error::ImageTooLarge)
    return notAttached(path, size, "a model takes, and tarv could not read it to make a smaller copy");
  return std::string(errorName(error));
}

Result<ImageEntry> read(std::string_view path, const CancelToken& cancel, std::uint64_t& size) {
  const std::string here = TRY(fs::realPath("."));
  const std::string found = TRY(fs::resolveToolPath(here, path, env::homeDir(), false));
  auto file = fs::openRegularFile(fs::here, found, {.severalLinks = true});
  if (!file) return fail(file.error() == Error::DurablePathUnsafe ? Error::NotRegularFile : file.error());
  size = TRY(fs::fileLength(*file));
  std::array<char, 64> head;
  const std::size_t got = TRY(fs::readAllAt(*file, head, 0));
  const std::string_view type = images::mediaTypeOf({head.data(), got});
  if (type.empty()) return fail(Error::UnsupportedImageType);
  if (size > images::maxAttachedBytes) return fail(Error::ImageTooLarge);
  std::string bytes = TRY(fs::readWhole(*file, images::maxAttachedBytes));
  ImageEntry image{.path = found, .mediaType = std::string(type), .snapshotSha256 = digest::sha256Hex(bytes)};
  image.data = std::move(bytes);
  TRY(images::fitAttached(image, cancel));
  return image;
}

}  // namespace

std::expected<ImageEntry, ImageFailure> attachImage(std::string_view text, std::uint64_t number,
                                                    const CancelToken& cancel) {
  const std::string_view path = withoutQuotes(text);
  std::uint64_t size = 0;
  auto image = read(path, cancel, size);
  if (!image) return std::unexpected(ImageFailure{image.error(), reasonOf(image.error(), path, size)});
  image->id = number;
  return std::move(*image);
}

}  // namespace tarv::ask
