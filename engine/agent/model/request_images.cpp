#include "engine/agent/model/request_images.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/base64.h"
#include "engine/base/files.h"
#include "engine/base/json.h"
#include "engine/conversation/images.h"
#include "engine/providers/request_size.h"

namespace tarv::turn {
namespace {

constexpr std::size_t mostImages = 100;
constexpr std::size_t manyImages = 21;        // from here on providers take smaller ones only
constexpr std::size_t longestData = 5 << 20;  // of one image, as base64
constexpr std::size_t mostBytes = longestData / 4 * 3;

ImageDigest hashOf(std::string_view mediaType, std::string_view content) {
  const std::hash<std::string_view> hash;
  return hash(content) * 31 + hash(mediaType);
}

ImageDigest digestOf(const ImageEntry& image) {
  const std::string_view content = !image.snapshotSha256.empty() ? std::string_view(image.snapshotSha256)
                                   : image.data                  ? std::string_view(*image.data)
                                                                 : std::string_view(image.path);
  return hashOf(image.mediaType, content);
}

ImageDigest digestOf(const ToolImage& image) {
  return hashOf(image.mediaType, image.base64 && !image.base64->empty() ? std::string_view(*image.base64)
                                                                        : std::string_view(image.blob));
}

std::optional<images::ImageSize> sizeOf(const ToolImage& image) {
  if (!image.base64) return std::nullopt;
  const std::string_view text = *image.base64;
  return images::sizeOf([text](std::uint64_t offset, std::size_t count) {
    const std::size_t begin = offset / 3 * 4;
    if (begin >= text.size()) return std::string();
    const auto bytes = base64::decode(text.substr(begin, (count / 3 + 2) * 4));
    return bytes && offset % 3 <= bytes->size() ? bytes->substr(offset % 3, count) : std::string();
  });
}

// The file that holds what the user attached; empty when there is none.
const std::string& savedFile(const ImageEntry& image) {
  return image.blobPath.empty() && !image.data ? image.snapshotPath : image.blobPath;
}

struct Measured {
  std::optional<images::ImageSize> size;  // nothing when it can't be told
  std::uint64_t bytes = 0;
};

Measured measure(const ImageEntry& image) {
  if (image.data) return {images::sizeOf(*image.data), image.data->size()};
  if (savedFile(image).empty()) return {};
  const auto file = fs::openRegularFile(fs::here, savedFile(image));
  const auto length = file ? fs::fileLength(*file) : fail(Error::FileNotFound);
  if (!length) return {};
  const auto size = images::sizeOf([&](std::uint64_t offset, std::size_t count) {
    std::string bytes(count, '\0');
    bytes.resize(fs::readAllAt(*file, bytes, offset).value_or(0));
    return bytes;
  });
  return {size, *length};
}

// ".png"; empty for a type that no provider takes.
std::string_view fileEnding(std::string_view type) {
  return type == "image/png"    ? ".png"
         : type == "image/jpeg" ? ".jpg"
         : type == "image/gif"  ? ".gif"
         : type == "image/webp" ? ".webp"
                                : "";
}

// Why an image stays behind.
enum class Reason : std::uint8_t { none, gone, noImages, unknownSupport, refused, requestSize };

std::string userNote(const ImageEntry& image, Reason reason) {
  switch (reason) {
    case Reason::gone:
      return fmt::format("[Image #{} is no longer in this session, which keeps only its newest images.]\n",
                         image.id);
    case Reason::noImages:
      return fmt::format(
          "[Image #{} was not sent with this request: this model does not accept inline images and no vision "
          "fallback is available. Ask the user to describe it or switch to a vision-capable model if you "
          "need "
          "it.]\n",
          image.id);
    case Reason::unknownSupport:
      return fmt::format(
          "[Image #{} was not sent with this request: tarv could not confirm image input support for this "
          "model "
          "(the model is not listed in the model catalog, or the catalog is unavailable). It stays in this "
          "session "
          "and can be sent again once support is confirmed; until then, ask the user to describe it if you "
          "need "
          "it.]\n",
          image.id);
    case Reason::refused:
      return fmt::format("[Image #{} not sent: the provider refused a request that carried it.]\n", image.id);
    default:
      return fmt::format("[Image #{} not sent to keep the request under the provider's size limit.]\n",
                         image.id);
  }
}

std::string toolNote(std::size_t count, Reason reason, const std::string& handle) {
  const std::string images = count == 1 ? "1 image" : fmt::format("{} images", count);
  const std::string_view them = count == 1 ? "it" : "them";
  switch (reason) {
    case Reason::gone:
      return fmt::format(
          "[{} from this result {} no longer in this session, which keeps only its newest images.]\n", images,
          count == 1 ? "is" : "are");
    case Reason::noImages:
      return "[Tool images were retained but not sent: this model does not accept inline images and no "
             "vision "
             "fallback is available. Ask the user to attach the image directly or switch to a vision-capable "
             "model.]\n";
    case Reason::unknownSupport:
      return "[Tool images were retained but not sent: tarv could not confirm image input support for this "
             "model "
             "(the model is not listed in the model catalog, or the catalog is unavailable). This can "
             "recover later "
             "in the session, so a retry may succeed; otherwise ask the user to attach the image "
             "directly.]\n";
    case Reason::refused:
      return fmt::format("[{} from this result not sent: the provider refused a request that carried {}.]\n",
                         images, them);
    default:
      return fmt::format(
          "[{} from this result not sent to keep the request under the provider's size limit.{}]\n", images,
          handle.empty()
              ? ""
              : fmt::format(" Use read_tool_result with handle {} to load {} again.", handle, them));
  }
}

class Replacer {
 public:
  Replacer(Conversation& messages, const ImageRules& rules) : messages_(messages), rules_(rules) {
    const std::vector<std::uint64_t> sizes = requestSize::imagePayloadSizes(messages);
    longestSide_ = sizes.size() >= manyImages ? 2000 : 8000;
    // The oldest go first.
    std::size_t left = sizes.size();
    std::uint64_t bytes = 0;
    for (const std::uint64_t size : sizes) bytes += size;
    for (const std::uint64_t size : sizes) {
      if (left <= mostImages && bytes <= rules.bytes) break;
      ++toDrop_;
      --left;
      bytes -= std::min(bytes, size);
    }
  }

  void run() {
    for (std::size_t at = 0; at < messages_.size(); ++at) {
      const ModelMessage& message = messages_[at];
      if (message.images.empty() && message.resultImages.empty()) continue;
      ModelMessage changed = message;
      std::string notes;
      std::erase_if(changed.images, [&](const ImageEntry& image) {
        const Reason judged = judge(digestOf(image));
        const Reason reason = image.pruned() ? Reason::gone : judged;
        if (reason != Reason::none) notes += userNote(image, reason);
        return reason != Reason::none || isUnfit(image, notes);
      });
      for (const ImageEntry& image : changed.images) {
        if (savedFile(image).empty()) continue;
        notes += fmt::format("[Image #{} ({}) is saved at {}.]\n", image.id, image.mediaType,
                             json::toText(savedFile(image)));
      }
      std::array<std::size_t, 6> counts{};
      std::erase_if(changed.resultImages, [&](const ToolImage& image) {
        const Reason judged = judge(digestOf(image));
        const Reason reason = image.dropped() ? Reason::gone : judged;
        ++counts[static_cast<std::size_t>(reason)];
        return reason != Reason::none || isUnfit(image, notes);
      });
      for (std::size_t reason = 1; reason < counts.size(); ++reason) {
        if (counts[reason] > 0)
          notes += toolNote(counts[reason], static_cast<Reason>(reason), message.imageHandle);
      }
      if (notes.empty()) continue;
      changed.text = notes + changed.text;
      changed.hasToolResult = !changed.resultImages.empty();
      messages_.replace(at, std::move(changed));
    }
  }

 private:
  Reason judge(ImageDigest digest) {
    const bool old = seen_++ < toDrop_;
    if (rules_.support == ImageSupport::nonNative) return Reason::noImages;
    if (rules_.support == ImageSupport::unknown) return Reason::unknownSupport;
    if (std::ranges::find(rules_.refused, digest) != rules_.refused.end()) return Reason::refused;
    return old ? Reason::requestSize : Reason::none;
  }

  bool fits(const std::optional<images::ImageSize>& size) const {
    return size && size->width <= longestSide_ && size->height <= longestSide_;
  }

  bool isUnfit(const ImageEntry& image, std::string& notes) const {
    const Measured found = measure(image);
    const std::string_view ending = fileEnding(image.mediaType);
    if (fits(found.size) && found.bytes <= mostBytes && !ending.empty()) return false;
    notes += found.size
                 ? fmt::format(
                       "[Image #{} not sent: {} is {}x{} pixels. This request permits at most {} per side "
                       "and 5 MiB encoded per image. ",
                       image.id, image.mediaType, found.size->width, found.size->height, longestSide_)
                 : fmt::format("[Image #{} not sent: its dimensions could not be verified. ", image.id);
    notes += savedFile(image).empty()
                 ? "No local image file is available; ask the user for a smaller copy.]\n"
                 : fmt::format(
                       "The original is saved at {}. Use an available image tool to save a smaller copy to a "
                       "new file{}{}, then read_file the copy. If no image tool is available, ask the user "
                       "before installing one.]\n",
                       savedFile(image), ending.empty() ? "" : " ending in ", ending);
    return true;
  }

  bool isUnfit(const ToolImage& image, std::string& notes) const {
    const auto size = sizeOf(image);
    if (fits(size) && image.base64->size() <= longestData && !fileEnding(image.mediaType).empty())
      return false;
    notes += size ? fmt::format(
                        "[Image not sent: {} is {}x{} pixels; this request permits at most {} per side and 5 "
                        "MiB encoded per image. ",
                        image.mediaType, size->width, size->height, longestSide_)
                  : "[Image not sent: its dimensions could not be verified. ";
    notes +=
        "If this tool result names a local file, use an available image tool to save a smaller copy, then "
        "read_file the copy. If no tool or path is available, ask the user; ask before installing "
        "software.]\n";
    return true;
  }

  Conversation& messages_;
  const ImageRules& rules_;
  std::uint32_t longestSide_ = 0;
  std::size_t toDrop_ = 0;
  std::size_t seen_ = 0;
};

}  // namespace

std::vector<ImageDigest> imageDigests(const Conversation& messages) {
  std::vector<ImageDigest> digests;
  for (const ModelMessage& message : messages) {
    for (const ImageEntry& image : message.images) digests.push_back(digestOf(image));
    for (const ToolImage& image : message.resultImages) digests.push_back(digestOf(image));
  }
  return digests;
}

std::uint64_t imageBytes(const Conversation& messages) {
  std::uint64_t sum = 0;
  for (const std::uint64_t size : requestSize::imagePayloadSizes(messages)) sum += size;
  return sum;
}

void replaceImages(Conversation& messages, const ImageRules& rules) {
  const bool any = std::ranges::any_of(messages, [](const ModelMessage& message) {
    return !message.images.empty() || !message.resultImages.empty();
  });
  if (any) Replacer(messages, rules).run();
}

}  // namespace tarv::turn
