#include "engine/conversation/tool_arguments.h"

namespace tarv {
namespace {

bool namesMemberTwice(const json::Value& value) {
  if (const json::Array* array = value.array()) return std::ranges::any_of(*array, namesMemberTwice);
  const json::Object* object = value.object();
  if (!object) return false;
  std::vector<std::string_view> names;
  names.reserve(object->size());
  for (const json::Member& member : *object) {
    if (namesMemberTwice(member.value)) return true;
    names.push_back(member.key);
  }
  std::ranges::sort(names);
  return std::ranges::adjacent_find(names) != names.end();
}

}  // namespace

Result<json::Value> tools::parseUniqueJson(std::string_view text, std::size_t depth) {
  json::Value value = TRY(json::parse(text, depth));
  if (namesMemberTwice(value)) return fail(Error::DuplicateField);
  return value;
}

std::optional<json::Value> tools::unwrapRequestArgs(json::Value arguments) {
  constexpr std::size_t depth = 64;
  json::Value* request = arguments.find("request");
  if (!request) return arguments;
  if (request->object()) return std::move(*request);
  const std::string* text = request->string();
  if (!text) return std::nullopt;
  auto parsed = parseUniqueJson(*text, depth);
  if (!parsed || !parsed->object()) return std::nullopt;
  return std::move(*parsed);
}

}  // namespace tarv
