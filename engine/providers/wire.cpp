/*
 * Holds the steps that encoders share when they turn a ModelCallRequest into a JSON body.
 * emptyBody sizes the string, BodyWriter and the write functions fill it, and the image functions
 * decide which pictures go with a message. Images are loaded and encoded to base64 here, so the
 * encoders only have to place the text.
 */
#include "engine/providers/wire.h"

#include "engine/base/digest/base64.h"
#include "engine/conversation/images.h"
#include "engine/conversation/tool_schema.h"

namespace tarv::providers {

std::string emptyBody(const ModelCallRequest& request) {
  std::size_t size = 32 << 10;  // instructions and tools
  for (const ModelMessage& message : request.messages) {
    size += message.text.size() + 256;
    for (const ToolCall& call : message.calls) size += call.arguments.size() + 256;
  }
  // Without messages, 32768 plus an eighth is 36864, which rounds up to 65536; the one taken off
  // leaves room for the string's terminating null.
  std::string body;
  // Blocks of few sizes are used again by the next request.
  body.reserve(std::bit_ceil(size + size / 8) - 1);
  return body;
}

void BodyWriter::encoded(std::string_view prefix, std::string_view base64) {
  raw("\"");
  body_.reserve(body_.size() + prefix.size() + base64.size() + 64);
  // Goes into the body past the writer's escaping, so a quote or backslash in either text would
  // break the JSON.
  body_.append(prefix).append(base64) += '"';
}

void writeFields(json::JsonWriter& w, const std::vector<RequestField>& fields) {
  for (const RequestField& field : fields) w.key(field.key).raw(field.valueJson);
}

void writeSchema(json::JsonWriter& w, const ToolDeclaration& tool) {
  if (const auto* value = std::get_if<std::shared_ptr<const json::Value>>(&tool.schema)) {
    w.value(**value);
  } else {
    toolSchema::writeJsonSchema(w, std::get<const ObjectSchema*>(tool.schema));
  }
}

std::string dataUrlPrefix(std::string_view mediaType) {
  return "data:" + std::string(mediaType) + ";base64,";
}

namespace {
WireImage toWire(const LoadedImage& image) {
  return {image.mediaType, base64::encode(*image.bytes)};
}
}  // namespace

Result<std::vector<WireImage>> messageImages(const ModelMessage& message, const ModelCallRequest& request,
                                             Messages messages) {
  std::vector<WireImage> images;
  for (const ImageEntry& image : message.images) {
    TRY(request.control.check());
    images.push_back(toWire(TRY(images::loadImage(image, request.control))));
  }
  if (request.verifiedImages.empty()) return images;
  const auto isUser = [](const ModelMessage* m) { return m->role == Role::user; };
  const auto last = std::find_if(messages.rbegin(), messages.rend(), isUser);
  // Compares addresses, not contents: `message` must be the element of `messages` itself, as a
  // copy would go without the verified images.
  if (last != messages.rend() && *last == &message) {
    for (const LoadedImage& image : request.verifiedImages) images.push_back(toWire(image));
  }
  return images;
}

const std::vector<ToolImage>& resultImages(const ModelMessage& message) {
  static const std::vector<ToolImage> none;
  const bool sent = message.hasToolResult && !message.resultImages.empty() &&
                    !(message.isError == true && isToolDenial(message.text));
  // A reference into the message or to the static empty list, so the message must outlive its use.
  return sent ? message.resultImages : none;
}

}  // namespace tarv::providers
