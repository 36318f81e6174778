/*
 * Turns an error body and a request body into one line of name=value words each. The request is
 * told by sizes, counts and kinds of value; of its texts only roles and the type of the tool
 * choice appear, reduced to plain tokens. The error gives a path and the expected and received
 * kinds, from its own members or from the wording of its message. A body that is no JSON gives an
 * empty line for the error, and the name of the parse error for the request.
 */
#include "engine/providers/gateway_diagnostics.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"

namespace tarv::gateway {
namespace {

// Bounds the recursion of issuePath(), as the nesting comes from the body.
constexpr std::size_t maxPathDepth = 16;
constexpr std::size_t describedEntries = 12;

// Letters, digits and a few signs; each run of others is one "_".
std::string token(std::string_view text, std::string_view signs = "-.[]_") {
  std::string out;
  for (const char c : text) {
    const bool kept = text::isLetterOrDigit(c) || signs.contains(c);
    // A refused character writes "_" only if none stands there yet, so "user, and" becomes
    // "user_and".
    if (kept || !out.ends_with('_')) out += kept ? c : '_';
  }
  return out.empty() ? "unknown" : out;
}
std::string tokenWithSlash(std::string_view text) {
  return token(text, "-.[]_/");
}

std::string_view typeName(const json::Value& value) {
  // Indexed by the kind's number, so the order must match that of the json kinds.
  constexpr std::string_view names[] = {"null", "bool", "number", "string", "array", "object"};
  return names[static_cast<std::size_t>(value.kind())];
}

// A text is the path itself, an object is searched for "path" and then "param", and an array is
// joined by dots: ["prompt",3,"content"] gives prompt.3.content.
std::string issuePath(const json::Value& value, std::size_t depth = 0) {
  if (depth == maxPathDepth) return {};
  if (const std::string* text = value.string()) return text->empty() ? std::string() : token(*text);
  if (value.object()) {
    const json::Value* inner = value.find("path") ? value.find("path") : value.find("param");
    return inner ? issuePath(*inner, depth + 1) : std::string();
  }
  std::string path;
  if (!value.array()) return path;
  for (const json::Value& element : *value.array()) {
    if (!path.empty()) path += '.';
    // The kind's name stands in for elements that are neither index nor text, so that the
    // positions in the path stay: ["a",true] gives a.bool.
    std::string part(typeName(element));
    if (const auto index = element.integer()) part = std::to_string(*index);
    if (element.string()) part = token(*element.string());
    if (element.object()) {
      if (std::string inner = issuePath(element, depth + 1); !inner.empty()) part = std::move(inner);
    }
    path += part;
  }
  return path;
}

// "string" of "expected string, received number"
std::string_view wordAfter(std::string_view text, std::string_view marker) {
  const std::size_t at = text.find(marker);
  if (at == text.npos) return {};
  text.remove_prefix(at + marker.size());
  // Skips quotes as well, so "expected 'string'" also gives string; min() keeps the cut within the
  // text if nothing follows.
  text.remove_prefix(std::min(text.find_first_not_of(" \"'`"), text.size()));
  const auto end = std::ranges::find_if_not(text, text::isNameChar);
  return text.substr(0, static_cast<std::size_t>(end - text.begin()));
}

std::string describeEntry(const json::Value& entry) {
  if (!entry.object()) return fmt::format(" entry={}", typeName(entry));
  const json::Value* role = entry.find("role");
  const json::Value* content = entry.find("content");
  std::string out = fmt::format(" role={} content={}",
                                !role            ? "missing"
                                : role->string() ? tokenWithSlash(*role->string())
                                                 : std::string(typeName(*role)),
                                content ? typeName(*content) : "missing");
  // Only the number of parts is told, not what they hold.
  if (content && content->array()) out += fmt::format(" parts={}", content->array()->size());
  return out;
}

std::string describePrompt(const json::Value* prompt) {
  if (!prompt) return " prompt=missing";
  if (!prompt->array()) return fmt::format(" prompt={}", typeName(*prompt));
  const json::Array& entries = *prompt->array();
  std::string out = fmt::format(" prompt_count={}", entries.size());
  for (std::size_t i = 0; i < std::min(entries.size(), describedEntries); ++i) {
    out += fmt::format(" prompt.{}{}", i, describeEntry(entries[i]));
  }
  if (entries.size() > describedEntries)
    out += fmt::format(" prompt_omitted={}", entries.size() - describedEntries);
  return out;
}

}  // namespace

std::string validationSummary(std::string_view errorBody) {
  const auto root = json::parse(errorBody);
  const json::Value* error = root ? root->find("error") : nullptr;
  if (!error || !error->object()) return {};
  const std::string* message = json::stringMember(*error, "message");
  const json::Value* param = error->find("param");
  std::string out;
  const auto add = [&out](std::string_view name, std::string_view value) {
    // Empty values are dropped here, because token() would turn them into "unknown".
    if (!value.empty()) out += fmt::format("{}{}={}", out.empty() ? "" : " ", name, token(value));
  };
  add("path", param ? issuePath(*param) : std::string());
  for (const std::string_view name : {"expected", "received"}) {
    const std::string* own = json::stringMember(*error, name);
    // The error's own member wins; the message is searched only where that is missing.
    add(name, own ? std::string_view(*own) : message ? wordAfter(*message, std::string(name) + " ") : "");
  }
  return out;
}

std::string requestSummary(std::string_view requestBody) {
  // Comes before the parsing, so the size is told even for a body that cannot be read.
  std::string out = fmt::format("bytes={}", requestBody.size());
  const auto root = json::parse(requestBody);
  if (!root) return out + fmt::format(" parse_error={}", errorName(root.error()));
  if (!root->object()) return out + fmt::format(" root={}", typeName(*root));
  out += describePrompt(root->find("prompt"));
  if (const json::Value* tools = root->find("tools")) {
    out += fmt::format(" tools={}", typeName(*tools));
    if (tools->array()) out += fmt::format(" tools_count={}", tools->array()->size());
  }
  if (const json::Value* choice = root->find("toolChoice")) {
    const json::Value* type = choice->find("type");
    // {"type":"auto"} shows as auto, while a choice without a type shows only its kind.
    out +=
        fmt::format(" toolChoice={}", type && type->string() ? tokenWithSlash(*type->string())
                                                             : std::string(typeName(type ? *type : *choice)));
  }
  if (const json::Value* options = root->find("providerOptions")) {
    out += fmt::format(" providerOptions={}", typeName(*options));
    if (options->object()) out += fmt::format(" providerOptions_count={}", options->object()->size());
  }
  return out;
}

}  // namespace tarv::gateway
