/*
 * Turns the parameters of a prompt into one text, its images, and lists of the files and addresses
 * it mentions. parsePrompt() reads flags and names first and then feeds the blocks in order to
 * Parser, which appends to the shared ParsedPrompt. Bad names and unknown blocks are passed over,
 * but a bad image fails the whole prompt.
 */
#include "engine/acp/serve/parse_prompt.h"

#include <fmt/format.h>

#include "engine/acp/options/rename.h"
#include "engine/base/digest/base64.h"
#include "engine/base/files/paths.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/images.h"

namespace tarv::acp {
namespace {

// The client's name for a text or a turn; anything else counts as none.
std::string nameOption(const json::Value& params, std::string_view key) {
  const json::Value* value = vendorMeta(params, key);
  const std::string* name = value ? value->string() : nullptr;
  return name && text::isName(*name, 128, "-._") ? *name : "";
}

std::string titleOption(const json::Value& params) {
  // A title that isn't a string, or that cleanTitle() turns down, counts as none.
  const json::Value* title = vendorMeta(params, "title");
  return title && title->string() ? cleanTitle(*title->string()).value_or("") : "";
}

std::vector<std::string> rerunIds(const json::Value& params) {
  std::vector<std::string> ids;
  const json::Value* value = vendorMeta(params, "rerun");
  if (!value || !value->array()) return ids;
  for (const json::Value& element : *value->array()) {
    const std::string* id = element.string();
    // Unfit ids are skipped one by one, and only kept ones count towards the 128.
    if (id && !id->empty() && id->size() <= 256 && ids.size() < 128) ids.push_back(*id);
  }
  return ids;
}

Result<SharedBytes> decodeImage(const json::Value& data) {
  const std::string* text = data.string();
  // Base64 comes in groups of four characters, so five can't be whole.
  if (!text || text->empty() || text->size() % 4 != 0) return fail(Error::InvalidPromptImage);
  // Spares decoding what is surely too large. Four characters stand for three bytes, up to two of
  // them padding: with a limit of 4 bytes, a full image has 8 characters, counted as 6, which is 4
  // + 2. The exact size is checked after decoding.
  if (text->size() / 4 * 3 > images::maxImageBytes + 2) return fail(Error::ImageTooLarge);
  auto bytes = base64::decode(*text);
  if (!bytes) return fail(Error::InvalidPromptImage);
  if (bytes->size() > images::maxImageBytes) return fail(Error::ImageTooLarge);
  return SharedBytes(std::move(*bytes));
}

class Parser {
 public:
  Parser(ParsedPrompt& prompt, std::uint64_t firstImage) : prompt_(prompt), nextImage_(firstImage) {}

  // Of all blocks only images can fail. Unknown types and blocks without their content add
  // nothing.
  Result<> add(const json::Value& block) {
    const std::string_view type = json::textMember(block, "type");
    if (type == "text") {
      if (const std::string* text = json::stringMember(block, "text")) append(*text);
    } else if (type == "image") {
      TRY(addImage(block));
    } else if (type == "resource") {
      if (const json::Value* resource = block.find("resource"); resource && resource->object())
        addResource(*resource);
    } else if (type == "resource_link") {
      addLink(block);
    }
    return {};
  }

 private:
  void append(std::string_view text) {
    // An empty first text leaves no blank line: "", "a" and "b" become "a\nb".
    if (!prompt_.text.empty()) prompt_.text += '\n';
    prompt_.text += text;
  }

  Result<> addImage(const json::Value& block) {
    const std::string* type = json::stringMember(block, "mimeType");
    if (!type || type->empty()) return fail(Error::InvalidPromptImage);
    ImageEntry image{.id = nextImage_++, .mediaType = *type};
    // A null reference counts as absent, while a wrong type or an overlong text is an error.
    if (const json::Value* source = block.find("sourceRef"); source && !source->isNull()) {
      if (!source->string() || !text::isValidUtf8Bounded(*source->string(), 512))
        return fail(Error::InvalidPromptImage);
      image.sourceRef = *source->string();
    }
    if (vendorMeta(block, "attachment")) return fail(Error::UnsupportedPromptImage);
    // An image needs data or a reference, and may have both. Data that is present must decode even
    // if there is a reference.
    if (const json::Value* data = block.find("data")) {
      image.data = TRY(decodeImage(*data));
    } else if (image.sourceRef.empty()) {
      return fail(Error::InvalidPromptImage);
    }
    // Marks in the text where the image stood among the other blocks, under the same number as its
    // entry.
    append(fmt::format("[Image #{}]", image.id));
    prompt_.images.push_back(std::move(image));
    return {};
  }

  void addResource(const json::Value& resource) {
    const std::string_view uri = json::textMember(resource, "uri");
    // Called for the list it fills; the heading below shows the address as the client sent it.
    refer(uri);
    const std::string* text = json::stringMember(resource, "text");
    if (text) append(uri.empty() ? *text : fmt::format("File: {}\n{}", uri, *text));
  }

  // A file or page that the user mentions: the model reads it if it needs to.
  void addLink(const json::Value& block) {
    const std::string_view uri = json::textMember(block, "uri");
    if (uri.empty()) return;
    const std::string target = refer(uri);
    const std::string_view name = json::textMember(block, "name");
    // A name that only repeats the target isn't written twice.
    append(name.empty() || name == target ? target : fmt::format("{} ({})", name, target));
  }

  // Answers the path of a local file, else the address.
  std::string refer(std::string_view uri) {
    constexpr std::size_t most = 32;
    const auto path = fileUriToPath(uri);
    std::vector<std::string>& list = path ? prompt_.files : prompt_.resources;
    std::string target = path ? *path : std::string(uri);
    // Repeats and anything past 32 in either list are left out of it, but the target is still
    // returned, so the text mentions it.
    if (!target.empty() && std::ranges::find(list, target) == list.end() && list.size() < most)
      list.push_back(target);
    return target;
  }

  ParsedPrompt& prompt_;
  std::uint64_t nextImage_;
};

}  // namespace

std::optional<std::string> fileUriToPath(std::string_view uri) {
  constexpr std::string_view scheme = "file://";
  if (!text::startsWithIgnoreCase(uri, scheme)) return std::nullopt;
  uri.remove_prefix(scheme.size());
  // Cut before decoding, so an encoded %23 stays part of the file's name.
  uri = uri.substr(0, uri.find_first_of("?#"));  // "#L5" only says where to look
  // Decoded before the checks, so that "%2e%2e" between slashes is seen as ".." and refused.
  const std::string path = url::percentDecode(uri);
  if (!path.starts_with('/') || path.find('\0') != path.npos) return std::nullopt;
  if (path.ends_with("/..") || path.find("/../") != path.npos) return std::nullopt;
  // A file that can't be resolved, such as one that doesn't exist, keeps its decoded path.
  return fs::realPath(path).value_or(path);
}

Result<ParsedPrompt> parsePrompt(const json::Value& params, std::uint64_t firstImage) {
  ParsedPrompt prompt;
  prompt.continueRecovery = vendorFlag(params, "continueRecovery");
  prompt.hostStopped = vendorFlag(params, "hostStopped");
  prompt.freshOutput = vendorFlag(params, "freshOutput");
  // Counts only together with continueRecovery; alone it is ignored.
  prompt.cancelled = prompt.continueRecovery && vendorFlag(params, "cancelled");
  const json::Value* blocks = params.find("prompt");
  // Without an array of blocks only the flags above are answered; names, title and reruns stay
  // unset.
  if (!blocks || !blocks->array()) return prompt;
  prompt.inputAccepted = vendorFlag(params, "inputAccepted");
  prompt.inputId = nameOption(params, "inputId");
  prompt.turnId = nameOption(params, "turnId");
  prompt.title = titleOption(params);
  prompt.rerun = rerunIds(params);
  Parser parser(prompt, firstImage);
  // Keeps the client's order, which also sets the image numbers, and stops at the first block that
  // fails.
  for (const json::Value& block : *blocks->array()) TRY(parser.add(block));
  return prompt;
}

}  // namespace tarv::acp
