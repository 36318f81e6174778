#include "engine/conversation/image_blocks.h"

#include <algorithm>

#include "engine/base/digest/base64.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/fit_image.h"

namespace tarv::images {
namespace {

constexpr std::size_t mostImages = 8;
constexpr std::size_t mostBytes = 8'388'608;  // of base64, all images together

// A host's own name for an image: 1 to 512 bytes of UTF-8 without control bytes.
bool isSourceRef(std::string_view name) {
  return text::isValidUtf8Bounded(name, 512) && text::isOneLine(name);
}

// Typed by its bytes: labels are often wrong. One that is too large for model servers is replaced by a
// smaller copy.
Result<> takeBytes(ToolImage& image, std::string base64) {
  auto bytes = base64.size() % 4 == 0 ? base64::decode(base64) : std::nullopt;
  if (!bytes) return fail(Error::InvalidImage);
  if (mediaTypeOf(*bytes).empty()) return fail(Error::UnsupportedImageType);
  if (!fits(*bytes)) {
    auto copy = fittedCopy(*bytes, {});
    if (!copy) return fail(Error::ImageLimitExceeded);
    bytes = std::move(*copy);
    base64 = base64::encode(*bytes);
  }
  image.mediaType = mediaTypeOf(*bytes);
  image.base64 = std::move(base64);
  return {};
}

// An image by its bytes, or by nothing but the host's name for it.
struct Block {
  const json::Value* data = nullptr;
  const json::Value* mediaType = nullptr;
  const json::Value* sourceRef = nullptr;
  bool resource = false;  // may be anything: what is no image is passed over
};

std::optional<Block> readBlock(const json::Value& element) {
  const json::Value* type = element.find("type");
  if (!type || !type->string()) return std::nullopt;
  if (*type->string() == "image") {
    const json::Value* name = element.find("sourceRef");
    return Block{element.find("data"), element.find("mimeType"), name ? name : element.find("source_ref")};
  }
  const json::Value* resource = *type->string() == "resource" ? element.find("resource") : nullptr;
  if (!resource || !resource->object()) return std::nullopt;
  return Block{resource->find("blob"), resource->find("mimeType"), nullptr, true};
}

// The block's image; nothing when it has none that could be used.
Result<std::optional<ToolImage>> readImage(const Block& block) {
  ToolImage image;
  if (block.sourceRef) {
    const std::string* name = block.sourceRef->string();
    if (!name || !isSourceRef(*name)) return fail(Error::InvalidImage);
    image.sourceRef = *name;
  }
  const std::string* mediaType = block.mediaType ? block.mediaType->string() : nullptr;
  const std::string* data = block.data ? block.data->string() : nullptr;
  bool complete = mediaType && (data || (!block.data && !image.sourceRef.empty()));
  if (!complete) return block.resource ? Result<std::optional<ToolImage>>() : fail(Error::InvalidImage);
  if (!data && !isSupported(*mediaType)) return fail(Error::InvalidImage);
  if (data && !mediaType->starts_with("image/")) return std::nullopt;
  image.mediaType = *mediaType;
  if (data && !data->empty()) {
    std::string base64 = *data;
    std::erase_if(base64, text::isSpace);  // some break it into lines
    TRY(takeBytes(image, std::move(base64)));
  } else if (image.sourceRef.empty()) {
    return fail(Error::ImageLimitExceeded);
  }
  return image;
}

}  // namespace

bool isSupported(std::string_view mediaType) {
  return text::isOneOf(mediaType, {"image/png", "image/jpeg", "image/gif", "image/webp"});
}

Result<std::vector<ToolImage>> collectBlocks(const json::Array& content) {
  std::vector<ToolImage> images;
  std::size_t total = 0;
  Error problem = Error::None;
  for (const json::Value& element : content) {
    auto block = readBlock(element);
    auto image = block ? readImage(*block) : Result<std::optional<ToolImage>>();
    if (!image) problem = image.error();
    if (!image || !*image) continue;
    const std::size_t size = (*image)->base64 ? (*image)->base64->size() : 0;
    if (images.size() == mostImages || total + size > mostBytes) {
      problem = Error::ImageLimitExceeded;
      continue;
    }
    total += size;
    images.push_back(std::move(**image));
  }
  if (images.empty() && problem != Error::None) return fail(problem);
  return images;
}

}  // namespace tarv::images
