/*
 * Decides which images of a conversation go to the model and writes a note into the message for
 * each image or group it takes out. `replaceImages` runs a `Replacer` over the messages, which
 * sorts out what is gone, unsupported, unfit or refused, and then `makeRoomForLarge` looks at what
 * is left. `withholdOldestImages` takes out a given number from the front and serves both that
 * step and the size limit of the request. Changes go through `changeMessages`, which works on a
 * copy of a message and puts it back only if it was changed. Digests tell images apart when the
 * caller remembers which ones were refused.
 */
#include "engine/agent/model/request_images.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/digest/base64.h"
#include "engine/base/files/files.h"
#include "engine/base/json/json.h"
#include "engine/conversation/fit_image.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv::model {
namespace {

// Counts base64 characters, four for three bytes: 5242880 characters are 3932160 bytes of image.
constexpr std::size_t longestData = 5 << 20;  // of one image, as base64
// In a request with more images than this, providers take only smaller ones.
constexpr std::size_t manyImages = 20;
// Pixels of the longer side; a larger image counts as large in `makeRoomForLarge`.
constexpr std::uint32_t smallSide = 2000;

// The type is part of it, so the same bytes under another type are another image. `std::hash`
// promises equal results only within one run of the program.
ImageDigest hashOf(std::string_view mediaType, std::string_view content) {
  const std::hash<std::string_view> hash;
  return hash(content) * 31 + hash(mediaType);
}

// Decodes only the parts that the reader asks for, not the whole image. Without data, or when the
// format isn't recognized, there is no size.
std::optional<images::ImageSize> sizeOf(const ToolImage& image) {
  if (!image.base64) return std::nullopt;
  const std::string_view text = *image.base64;
  return images::sizeOf([text](std::uint64_t offset, std::size_t count) {
    // Four characters hold three bytes, so reading starts at a whole group. For offset 10 and
    // count 8 that is character 12, or byte 9; 16 characters give 12 bytes, and skipping 10 % 3 =
    // 1 of them leaves bytes 10 to 17. The two extra groups make up for the rounding and the
    // skipped bytes.
    const std::size_t begin = offset / 3 * 4;
    if (begin >= text.size()) return std::string();
    const auto bytes = base64::decode(text.substr(begin, (count / 3 + 2) * 4));
    // Broken base64 reads as an empty piece, just like the end of the data.
    return bytes && offset % 3 <= bytes->size() ? bytes->substr(offset % 3, count) : std::string();
  });
}

// The file that holds what the user attached; empty when there is none.
const std::string& savedFile(const ImageEntry& image) {
  // The snapshot counts only when there is neither a blob nor data in memory. The answer refers
  // into `image`, so it must not outlive it.
  return image.blobPath.empty() && !image.data ? image.snapshotPath : image.blobPath;
}

std::string savedNote(const ImageEntry& image) {
  const std::string& file = savedFile(image);
  // The path is written as JSON text, so quotes or line breaks in it can't break the note.
  return file.empty() ? ""
                      : fmt::format("[Image #{} ({}) is saved at {}.]\n", image.id, image.mediaType,
                                    json::toText(file));
}

struct Measured {
  std::optional<images::ImageSize> size;  // nothing when it can't be told
  std::uint64_t bytes = 0;
};

// Data in memory goes before the saved file. With neither, or with a file that can't be opened,
// the result has no size and 0 bytes, which the two callers judge differently.
Measured measure(const ImageEntry& image) {
  if (image.data) return {images::sizeOf(*image.data), image.data->size()};
  if (savedFile(image).empty()) return {};
  const auto file = fs::openRegularFile(fs::here, savedFile(image));
  const auto length = file ? fs::fileLength(*file) : fail(Error::FileNotFound);
  if (!length) return {};
  const auto size = images::sizeOf([&](std::uint64_t offset, std::size_t count) {
    std::string bytes(count, '\0');
    // Cut to what was really read, so that the end of the file or a failed read doesn't look like
    // zeros of the image.
    bytes.resize(fs::readAllAt(*file, bytes, offset).value_or(0));
    return bytes;
  });
  return {size, *length};
}

// ".png"; empty for a type that no provider takes.
std::string_view fileEnding(std::string_view type) {
  // The comparison is exact: "image/jpg" has no ending and so counts as a type that isn't taken.
  return type == "image/png"    ? ".png"
         : type == "image/jpeg" ? ".jpg"
         : type == "image/gif"  ? ".gif"
         : type == "image/webp" ? ".webp"
                                : "";
}

std::uint32_t longerSide(const images::ImageSize& size) {
  return std::max(size.width, size.height);
}

std::string countOf(std::size_t images) {
  return images == 1 ? "1 image" : fmt::format("{} images", images);
}

// The first gap takes what the user is asked to do, the second how the sentence ends.
constexpr std::string_view noImages =
    "this model does not accept inline images and no vision fallback is available. Ask the user to {} or "
    "switch to a vision-capable model{}";
constexpr std::string_view unknownSupport =
    "tarv could not confirm image input support for this model (the model is not listed in the model "
    "catalog, or the catalog is unavailable). {}";

// For any support but native: `nonNative` is a firm no, anything else is told as not yet known, so
// that the model doesn't give the image up for good.
std::string unsupportedNote(const ImageEntry& image, ImageSupport support) {
  const std::string why =
      support == ImageSupport::nonNative
          ? fmt::format(noImages, "describe it", " if you need it.")
          : fmt::format(unknownSupport,
                        "It stays in this session and can be sent again once support is confirmed; until "
                        "then, ask the user to describe it if you need it.");
  return fmt::format("[Image #{} was not sent with this request: {}]\n", image.id, why);
}

constexpr std::string_view toolNoteForVision =
    "[Tool images were retained but not sent: this model receives image input through the vision tool, not "
    "inline. Call vision with the image file's local path to inspect it.]\n";

std::string unsupportedToolNote(ImageSupport support) {
  const std::string why = support == ImageSupport::nonNative
                              ? fmt::format(noImages, "attach the image directly", ".")
                              : fmt::format(unknownSupport,
                                            "This can recover later in the session, so a retry may succeed; "
                                            "otherwise ask the user to attach the image directly.");
  return fmt::format("[Tool images were retained but not sent: {}]\n", why);
}

// What the notes about one message say, in the order in which the model reads them.
struct Notes {
  // Each kind is collected on its own, so the order of the text doesn't depend on the order in
  // which the images are looked at.
  std::string refused, saved, unfit, gone, unsupported;
  std::string available;  // stands behind the message: what the vision tool can look at

  std::string text() const { return refused + saved + unfit + gone + unsupported; }
};

class Replacer {
 public:
  explicit Replacer(const ImageRules& rules) : rules_(rules) {}

  // False when the message may stay as it is.
  bool change(ModelMessage& message) const {
    // Each branch below that takes an image out also writes a note. That matters beyond the text:
    // without a note the answer is false, and `changeMessages` drops the changed copy.
    Notes notes;
    takeAttached(message.images, notes);
    takeReturned(message, notes);
    const std::string text = notes.text();
    message.text.insert(0, text);
    if (!notes.available.empty())
      message.text += fmt::format("\n\n<available_images>\n{}</available_images>", notes.available);
    return !text.empty() || !notes.available.empty();
  }

 private:
  void takeAttached(std::vector<ImageEntry>& images, Notes& notes) const {
    std::erase_if(images, [&](const ImageEntry& image) {
      // Comes first, because there is nothing left of such an image to show, measure or compare.
      if (image.pruned()) {
        notes.gone += fmt::format(
            "[Image #{} is no longer in this session, which keeps only its newest images.]\n", image.id);
        return true;
      }
      // Before the check of support: a model that sees by tool gets a list of the images in place
      // of a note that they can't be sent.
      if (rules_.visionTool) {
        notes.available += fmt::format("[Image #{}]\n", image.id);
        notes.saved += savedNote(image);
        return true;
      }
      if (rules_.support != ImageSupport::native) {
        notes.unsupported += unsupportedNote(image, rules_.support);
        return true;
      }
      // Before the saved note, because the note on an unfit image names the saved file itself.
      if (isUnfit(image, notes.unfit)) return true;
      notes.saved += savedNote(image);
      // Only an image that gets this far and isn't refused stays in the message. The saved note is
      // written in both cases, so the model can find the file either way.
      if (!isRefused(digestOf(image))) return false;
      notes.refused +=
          fmt::format("[Image #{} not sent: the provider refused a request that carried it.]\n", image.id);
      return true;
    });
  }

  void takeReturned(ModelMessage& message, Notes& notes) const {
    std::vector<ToolImage>& images = message.resultImages;
    // Counted apart from the rest, so that the notes below speak only of images the session still
    // has.
    if (const std::size_t gone = std::erase_if(images, &ToolImage::dropped)) {
      notes.gone += fmt::format(
          "[{} from this result {} no longer in this session, which keeps only its newest images.]\n",
          countOf(gone), gone == 1 ? "is" : "are");
    }
    if (rules_.support != ImageSupport::native) {
      // Nothing was returned that could be held back. A handle alone is enough for a note, since
      // it stands for images as well.
      if (images.empty() && message.imageHandle.empty()) return;
      images.clear();
      notes.unsupported += rules_.visionTool ? toolNoteForVision : unsupportedToolNote(rules_.support);
    }
    // After the case above the list is empty, and the steps from here on only settle
    // `hasToolResult`.
    std::erase_if(images, [&](const ToolImage& image) { return isUnfit(image, notes.unfit); });
    const std::size_t refused =
        std::erase_if(images, [&](const ToolImage& image) { return isRefused(digestOf(image)); });
    if (refused > 0) {
      notes.refused +=
          fmt::format("[{} from this result not sent: the provider refused a request that carried {}.]\n",
                      countOf(refused), refused == 1 ? "it" : "them");
    }
    // Has to follow the list, which may have lost its last image by now.
    message.hasToolResult = !images.empty();
  }

  bool isRefused(ImageDigest digest) const {
    return std::ranges::find(rules_.refused, digest) != rules_.refused.end();
  }
  bool fits(const std::optional<images::ImageSize>& size) const {
    return size && longerSide(*size) <= images::maxSentSide;
  }
  // The reference comes from the host and ends up in text that the model reads, so it is quoted as
  // JSON, and then tag openers in it are escaped. The text also closes the bracket that the
  // caller's note has opened.
  std::string hostCopy(const std::string& reference) const {
    return fmt::format(
        "Host source reference: {}. Use an available host-provided tool that accepts this reference to make "
        "a new copy at most {} pixels per side and 5 MiB encoded, then return the copy as image data. If no "
        "suitable host tool or source is available, ask the user for a smaller image.]\n",
        conversation::escapeTagOpeners(json::toText(reference)), images::maxSentSide);
  }

  // No provider takes it. Says so, and how to get one that fits.
  bool isUnfit(const ImageEntry& image, std::string& notes) const {
    // An image fits only if its size is known and within the limit, its bytes are within the limit
    // and its type has an ending. An unreadable file therefore is unfit here.
    const Measured found = measure(image);
    const std::string_view ending = fileEnding(image.mediaType);
    if (fits(found.size) && found.bytes <= images::maxSentBytes && !ending.empty()) return false;
    const std::string limit = fmt::format(
        "This request permits at most {} per side and 5 MiB encoded per image. ", images::maxSentSide);
    notes += fmt::format("[Image #{} not sent: ", image.id);
    // The dimensions are named whenever they are known, even if the bytes or the type are the
    // reason; the limit is told along with them.
    if (found.size)
      notes += fmt::format("{} is {}x{} pixels. {}", image.mediaType, found.size->width, found.size->height,
                           limit);
    else if (!image.sourceRef.empty() && !image.data && savedFile(image).empty())
      notes += "only a host source reference was supplied. " + limit;
    else
      notes += "its dimensions could not be verified. ";

    // Says where a smaller copy can come from: the host's reference goes first, then the saved
    // file, and the user is asked when there is neither. Each way closes the bracket.
    if (!image.sourceRef.empty())
      notes += hostCopy(image.sourceRef);
    else if (savedFile(image).empty())
      notes += "No local image file is available; ask the user for a smaller copy.]\n";
    else
      notes += fmt::format(
          "The original is saved at {}. Use an available image tool to save a smaller copy to a new "
          "file{}{}, then read_file the copy. If no image tool is available, ask the user before installing "
          "one.]\n",
          savedFile(image), ending.empty() ? "" : " ending in ", ending);
    return true;
  }

  bool isUnfit(const ToolImage& image, std::string& notes) const {
    const auto size = sizeOf(image);
    // `fits` is true only with a size, and a size is found only when there is base64, so the
    // pointer may be followed behind it. The order of the conditions matters.
    if (fits(size) && image.base64->size() <= longestData && !fileEnding(image.mediaType).empty())
      return false;
    const std::string limit = fmt::format(
        "this request permits at most {} per side and 5 MiB encoded per image. ", images::maxSentSide);
    // Data that is there but can't be read is told as unverified dimensions, even when there is a
    // reference too.
    const bool hostOnly = !image.sourceRef.empty() && (!image.base64 || image.base64->empty());
    notes += "[Image not sent: ";
    if (size)
      notes += fmt::format("{} is {}x{} pixels; {}", image.mediaType, size->width, size->height, limit);
    else
      notes += hostOnly ? "only a host source reference was supplied; " + limit
                        : "its dimensions could not be verified. ";
    notes += !image.sourceRef.empty() ? hostCopy(image.sourceRef)
                                      : "If this tool result names a local file, use an available image tool "
                                        "to save a smaller copy, then read_file the copy. If no tool or path "
                                        "is available, ask the user; ask before installing software.]\n";
    return true;
  }

  // Only a reference: the rules have to outlive the replacer, as they do within `replaceImages`.
  const ImageRules& rules_;
};

// Hands each message with images to `change`, which answers whether it has changed it.
void changeMessages(Conversation& messages, const auto& change) {
  for (std::size_t at = 0; at < messages.size(); ++at) {
    const ModelMessage& message = messages[at];
    // A handle alone counts too, since `takeReturned` has a note for it.
    if (message.images.empty() && message.resultImages.empty() && message.imageHandle.empty()) continue;
    ModelMessage changed = message;
    // `message` refers into the conversation and is not to be used after this.
    if (change(changed)) messages.replace(at, std::move(changed));
  }
}

// The newest images matter most, whatever their size: the oldest give way to them. Several go at once, so
// that the conversation's beginning stays the same for some requests, and the provider finds it in its cache.
void makeRoomForLarge(Conversation& messages) {
  constexpr std::size_t atOnce = 5;
  std::size_t count = 0;
  bool large = false;
  for (const ModelMessage& message : messages) {
    count += message.images.size() + message.resultImages.size();
  }
  // Counting is cheap, while measuring may read files, so conversations with few images end here.
  if (count <= manyImages) return;
  // An image whose size can't be told does not count as large.
  const auto isLarge = [](const std::optional<images::ImageSize>& size) {
    return size && longerSide(*size) > smallSide;
  };
  for (const ModelMessage& message : messages) {
    large |= std::ranges::any_of(message.images,
                                 [&](const ImageEntry& image) { return isLarge(measure(image).size); }) ||
             std::ranges::any_of(message.resultImages,
                                 [&](const ToolImage& image) { return isLarge(sizeOf(image)); });
  }
  // Rounds the surplus up to the next five: 21 and 25 images lose 5, 26 lose 10, so 16 to 20 are
  // left.
  if (large) withholdOldestImages(messages, (count - manyImages + atOnce - 1) / atOnce * atOnce);
}

}  // namespace

// Takes the first that is there: the checksum of the snapshot, the data, the path. An image known
// by its path alone is not read for this.
ImageDigest digestOf(const ImageEntry& image) {
  const std::string_view content = !image.snapshotSha256.empty() ? std::string_view(image.snapshotSha256)
                                   : image.data                  ? std::string_view(*image.data)
                                                                 : std::string_view(image.path);
  return hashOf(image.mediaType, content);
}

ImageDigest digestOf(const ToolImage& image) {
  // Empty base64 counts as none, or all such images of one type would share a digest.
  const std::string_view content = image.base64 && !image.base64->empty() ? std::string_view(*image.base64)
                                   : !image.blob.empty()                  ? std::string_view(image.blob)
                                                                          : std::string_view(image.sourceRef);
  return hashOf(image.mediaType, content);
}

// Milder than the check in `Replacer`: a size that can't be told or a missing file is not held
// against the image, and its type isn't looked at. Only a limit that is known to be passed counts.
bool isUnfit(const ImageEntry& image) {
  const Measured found = measure(image);
  return found.bytes > images::maxSentBytes || (found.size && longerSide(*found.size) > images::maxSentSide);
}

// A message with just a handle has no image to send and doesn't count.
bool hasImages(const Conversation& messages) {
  return std::ranges::any_of(messages, [](const ModelMessage& message) {
    return !message.images.empty() || !message.resultImages.empty();
  });
}

// In the order in which `withholdOldestImages` takes them: by message, attached before returned.
// An image that occurs twice is listed twice, so the length is the number of images sent.
std::vector<ImageDigest> imageDigests(const Conversation& messages) {
  std::vector<ImageDigest> digests;
  for (const ModelMessage& message : messages) {
    for (const ImageEntry& image : message.images) digests.push_back(digestOf(image));
    for (const ToolImage& image : message.resultImages) digests.push_back(digestOf(image));
  }
  return digests;
}

void replaceImages(Conversation& messages, const ImageRules& rules) {
  const Replacer replacer(rules);
  // Runs first, so that images which don't go anyway are not counted when room is made for a large
  // one.
  changeMessages(messages, [&](ModelMessage& message) { return replacer.change(message); });
  makeRoomForLarge(messages);
}

void withholdOldestImages(Conversation& messages, std::size_t count) {
  constexpr std::string_view why = "not sent to keep the request under the provider's size limit.";
  // `count` runs down from message to message. With 3 to take, a message with 2 attached images
  // loses both, and a later one with 4 returned images loses 1. After that the notes stay empty
  // and the messages as they are; a count above the number of images takes them all.
  changeMessages(messages, [&](ModelMessage& message) {
    std::string notes;
    const std::size_t attached = std::min(count, message.images.size());
    for (std::size_t at = 0; at < attached; ++at) {
      const ImageEntry& image = message.images[at];
      notes += fmt::format("[Image #{} {}", image.id, why);
      // Attached images get a note each, since each has its own number and file.
      if (!savedFile(image).empty())
        notes += fmt::format(" The original is saved at {}; read_file it to see it again.", savedFile(image));
      notes += "]\n";
    }
    message.images.erase(message.images.begin(),
                         message.images.begin() + static_cast<std::ptrdiff_t>(attached));
    count -= attached;

    std::vector<ToolImage>& returned = message.resultImages;
    const std::size_t dropped = std::min(count, returned.size());
    // Images of one result share a note, as they share the handle that loads them again.
    if (dropped > 0) {
      notes += fmt::format("[{} from this result {}", countOf(dropped), why);
      if (!message.imageHandle.empty())
        notes += fmt::format(" Use read_tool_result with handle {} to load {} again.", message.imageHandle,
                             dropped == 1 ? "it" : "them");
      notes += "]\n";
    }
    returned.erase(returned.begin(), returned.begin() + static_cast<std::ptrdiff_t>(dropped));
    message.hasToolResult = !returned.empty();
    count -= dropped;
    // Put in front, so the note of a second call stands before that of the first.
    message.text.insert(0, notes);
    return !notes.empty();
  });
}

}  // namespace tarv::model
