/*
 * Checks the result of a tool call, puts it in order and writes it out in one of two forms.
 * takeResult comes first: it changes the given JSON in place, and both writers read what it
 * leaves; writePlainResult counts on a "content" array being there. writeModelResult wraps the
 * result in JSON and falls back on shorten when that is over the cap, while writePlainResult gives
 * up instead. In either form, string values of the result pass through textOrBinaryNote on their
 * way out.
 */
#include "engine/mcp/tools/call_result.h"

#include <fmt/format.h>

#include "engine/base/digest/base64.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/image_blocks.h"
#include "engine/conversation/result_text.h"

namespace tarv::mcp_tools {
namespace {

// Exactly 256 blocks still pass; one more refuses the whole result.
constexpr std::size_t mostBlocks = 256;
// Also bounds the recursion of writeSafe and collectText, as takeResult measures the nesting
// before anything descends. The message for NestingTooDeep in call_tool.cpp spells this number
// out, so the two change together.
constexpr std::size_t deepest = 128;
// 5,242,880 characters, or about 3.9 million bytes of image, as base64 spends four characters on
// three bytes.
constexpr std::size_t longestImage = 5u << 20;  // of its base64
constexpr std::string_view imageNote = "image content";
constexpr std::string_view mediaNote = "unsupported media; content was not sent to the model";
constexpr std::string_view binaryNote = "binary resource content was not sent to the model";

bool isShownImage(const json::Value& block) {
  return text::isOneOf(json::textMember(block, "mimeType"),
                       {"image/png", "image/jpeg", "image/gif", "image/webp"});
}

// Only the payload goes. "mimeType", "uri" and the rest stay, so the reader still learns what was
// there.
void replacePayload(json::Value& block, std::string_view member, std::string_view note) {
  block.remove(member);
  block.set("delivery", note);
}

// A missing "type" and one that isn't listed are refused alike. Later steps lean on this: a block
// that passed is an object with a string "type", which repeats needs before it asks for the
// object's size.
Result<> checkBlock(const json::Value& block) {
  const std::string* type = json::stringMember(block, "type");
  const auto has = [&](const char* name) { return json::stringMember(block, name) != nullptr; };
  if (!type) return fail(Error::InvalidContent);
  const json::Value* resource = block.find("resource");
  const bool sound = *type == "text"                        ? has("text")
                     : *type == "image" || *type == "audio" ? has("data") && has("mimeType")
                     : *type == "resource_link"             ? has("uri") && has("name")
                     : *type == "resource"
                         ? resource && resource->object() && json::stringMember(*resource, "uri")
                         : false;
  return sound ? Result<>() : fail(Error::InvalidContent);
}

void stripBinary(json::Value& block) {
  const std::string_view type = json::textMember(block, "type");
  if (type == "image" || type == "audio")
    replacePayload(block, "data", type == "image" && isShownImage(block) ? imageNote : mediaNote);
  json::Value* resource = type == "resource" ? block.find("resource") : nullptr;
  // A resource that has "text" and no "blob" stays as it is.
  if (resource && resource->find("blob"))
    replacePayload(*resource, "blob", isShownImage(*resource) ? imageNote : binaryNote);
}

// Servers repeat what is structured as a text, for clients that don't know better.
bool repeats(const json::Value& block, const json::Value& structured) {
  // A block with a third member, such as annotations, says more than the structured content and
  // stays.
  if (json::textMember(block, "type") != "text" || block.object()->size() != 2) return false;
  // Compared as values, so spacing makes no difference: the text { "n": 1 } repeats {"n":1}. A
  // text that isn't JSON gives no value and stays.
  const auto value = json::parse(json::textMember(block, "text"), deepest);
  return value && json::valuesEqual(*value, structured);
}

// Texts that are none would break the request.
void writeSafe(json::JsonWriter& out, const json::Value& value) {
  // Only string values are ever replaced; member names, numbers, booleans and null go out as they
  // are.
  if (value.string()) {
    out.value(toolResults::textOrBinaryNote(*value.string()));
  } else if (const json::Array* array = value.array()) {
    out.beginArray();
    for (const json::Value& element : *array) writeSafe(out, element);
    out.endArray();
  } else if (const json::Object* object = value.object()) {
    out.beginObject();
    for (const json::Member& member : *object) writeSafe(out.key(member.key), member.value);
    out.endObject();
  } else {
    out.value(value);
  }
}

std::string safeText(const json::Value& value) {
  std::string text;
  json::JsonWriter out(text);
  writeSafe(out, value);
  return text;
}

void addLine(std::string& text, std::string_view line) {
  text += line;
  if (!line.ends_with('\n')) text += '\n';
}

// What of a result can be read as text, for its shortened form.
void collectText(std::string& out, const json::Value& value) {
  if (value.string()) {
    if (!out.empty()) out += '\n';
    out += toolResults::textOrBinaryNote(*value.string());
  }
  if (const json::Array* array = value.array()) {
    for (const json::Value& element : *array) collectText(out, element);
  }
  if (const json::Object* object = value.object()) {
    for (const json::Member& member : *object) {
      // Other members are passed over, so {"type":"text","text":"hi"} gives just "hi". Structured
      // content isn't picked up here; shorten adds it as JSON.
      if (text::isOneOf(member.key, {"text", "content", "resource"})) collectText(out, member.value);
    }
  }
}

std::string writeShortened(std::string_view server, std::string_view tool, std::string_view body,
                           std::size_t original, std::size_t cap) {
  std::string text;
  // The same outer shape as writeModelResult gives, with all text in a single block.
  // "original_bytes" is the size of the full JSON, not of the text taken from it.
  json::JsonWriter(text)
      .beginObject()
      .member("server", server)
      .member("tool", tool)
      .key("result")
      .beginObject()
      .key("content")
      .beginArray()
      .beginObject()
      .member("type", "text")
      .member("text", body)
      .endObject()
      .endArray()
      .member("truncated", true)
      .member("original_bytes", std::uint64_t{original})
      .member("cap_bytes", std::uint64_t{cap})
      .endObject()
      .endObject();
  return text;
}

// The longest beginning that fits, with a note on the rest.
std::string shorten(std::string_view server, std::string_view tool, const json::Value& result,
                    std::size_t original, std::size_t cap) {
  std::string text;
  collectText(text, result);
  if (const json::Value* structured = result.find("structuredContent"); structured && !structured->isNull())
    text += (text.empty() ? "" : "\n") + safeText(*structured);
  const std::string note =
      fmt::format("\n... [mcp tool result truncated for {}/{}: original {} bytes; cap is {} bytes]\n", server,
                  tool, original, cap);
  // Measures the finished JSON, because escaping makes the body grow: a quote or a newline takes
  // two bytes. The note is added only when something was cut, so a text that fits without the rest
  // of its JSON goes out whole.
  const auto withBody = [&](std::size_t kept) {
    const std::string_view begin = utf8::prefix(text, kept);
    return writeShortened(server, tool, begin.size() == text.size() ? text : std::string(begin) + note,
                          original, cap);
  };
  std::size_t low = 0, high = std::min(text.size(), cap);
  while (low < high) {
    // Rounded up, or the loop could stand still once the two are neighbours: with low 4 and high 5
    // it tries 5, where rounding down would try 4 again and again.
    const std::size_t middle = (low + high + 1) / 2;
    if (withBody(middle).size() <= cap)
      low = middle;
    else
      high = middle - 1;
  }
  log::trace("mcp", "model-facing tool result truncated label={} original_bytes={} cap_bytes={}", tool,
             text.size(), cap);
  return withBody(low);
}

}  // namespace

Result<TakenResult> takeResult(json::Value& result) {
  if (!result.object()) return fail(Error::InvalidCallResult);
  if (json::valueNestsDeeperThan(result, deepest)) return fail(Error::NestingTooDeep);
  const json::Value* type = result.find("resultType");
  if (type && json::textMember(result, "resultType") != "complete") return fail(Error::UnsupportedResultType);
  // A result without "content" counts as one with no blocks. The pointer is fetched afterwards, so
  // it is to the array in the result itself.
  if (!result.find("content")) result.set("content", json::Array());
  json::Array* content = result.find("content")->array();
  if (!content || content->size() > mostBlocks) return fail(Error::InvalidContent);
  // All blocks are checked before any is changed or dropped, so a bad one leaves them as they
  // came.
  for (const json::Value& block : *content) TRY(checkBlock(block));
  TakenResult taken;
  // Missing means that the tool did not fail; anything but a boolean refuses the result.
  if (const json::Value* failed = result.find("isError")) {
    if (!failed->boolean()) return fail(Error::InvalidCallResult);
    taken.failed = *failed->boolean();
  }
  // An image that is too large, or none, costs only itself.
  for (const json::Value& block : *content) {
    if (json::textMember(block, "type") != "image" || json::textMember(block, "data").size() > longestImage)
      continue;
    // Has to come before stripBinary, which removes the "data" that is read here.
    auto images = images::collectBlocks({block});
    if (images) std::ranges::move(*images, std::back_inserter(taken.images));
  }
  const json::Value* structured = result.find("structuredContent");
  // A failed call keeps its texts even where they repeat the structured content.
  if (structured && !structured->isNull() && !taken.failed)
    std::erase_if(*content, [&](const json::Value& block) { return repeats(block, *structured); });
  for (json::Value& block : *content) stripBinary(block);
  return taken;
}

std::string writeModelResult(std::string_view server, std::string_view tool, const json::Value& result,
                             std::size_t cap) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("server", server).member("tool", tool);
  writeSafe(out.key("result"), result);
  out.endObject();
  return text.size() <= cap ? text : shorten(server, tool, result, text.size(), cap);
}

std::optional<std::string> writePlainResult(const json::Value& result, std::size_t cap) {
  std::string text;
  const json::Value* structured = result.find("structuredContent");
  if (structured && !structured->isNull()) {
    // {"result":"hi"} prints as hi, without JSON around it. A second member, or a value that isn't
    // a string, prints the JSON.
    const std::string* only = structured->object() && structured->object()->size() == 1
                                  ? json::stringMember(*structured, "result")
                                  : nullptr;
    addLine(text, only ? toolResults::textOrBinaryNote(*only) : safeText(*structured));
    // Over the cap, the text blocks get their turn, as they may be shorter. Those that takeResult
    // erased as repetitions are no longer among them.
    if (text.size() <= cap) return text;
    text.clear();
  }
  bool hasText = false;
  for (const json::Value& block : *result.find("content")->array()) {
    const std::string* line = json::stringMember(block, "text");
    if (!line) continue;
    hasText = true;
    addLine(text, toolResults::textOrBinaryNote(*line));
  }
  // Without text blocks the whole result is printed as JSON, including the notes that stand for
  // images and binary data.
  if (!hasText) addLine(text, safeText(result));
  // The newline from addLine counts: five letters need a cap of 6.
  return text.size() <= cap ? std::optional(std::move(text)) : std::nullopt;
}

}  // namespace tarv::mcp_tools
