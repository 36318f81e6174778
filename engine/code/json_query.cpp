// Reads one value out of a JSON file.
#include <fmt/format.h>

#include "engine/base/json/json_preview.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/code/json_file.h"
#include "engine/code/json_path.h"
#include "engine/code/rows.h"
#include "engine/code/text_file.h"
#include "engine/tools/arguments.h"
#include "engine/tools/tool_paths.h"

namespace tarv::code_tools {
namespace {

// 24 << 10 is 24,576 bytes, the 24 KiB that the cut notice in answer spells out.
constexpr std::size_t mostBytes = 24 << 10, mostKeys = 40;

struct JsonQuery final : ToolRequest {
  std::string path;
  std::vector<JsonStep> steps;

  Result<ToolOutput> run(ToolContext& context) override;
};

std::string_view kindWord(const json::Value& value) {
  // The order must match the numbers of the kinds, because the kind is used as the index.
  constexpr std::string_view words[] = {"null", "a boolean", "a number", "a string", "an array", "an object"};
  return words[static_cast<std::size_t>(value.kind())];
}

// Gives null when the step does not fit: a missing key, an index past the end, or an index into
// something that is no array. explain then works out which of these it was.
const json::Value* follow(const json::Value& value, const JsonStep& step) {
  if (const auto* key = std::get_if<std::string>(&step)) return value.find(*key);
  const json::Array* items = value.array();
  const std::uint64_t index = std::get<std::uint64_t>(step);
  return items && index < items->size() ? &(*items)[index] : nullptr;
}

// Why the step leads nowhere, in the form that `safe` gives to the file's own texts.
std::string explain(std::string_view place, const json::Value& value, const JsonStep& step,
                    std::string (*safe)(std::string_view)) {
  // place is the path of the last value that was reached, and value is that value, so the message
  // tells where the query still held.
  const std::string start = "json_query: " + safe(place);
  if (const auto* index = std::get_if<std::uint64_t>(&step)) {
    if (!value.array())
      return fmt::format("{} is {}, not an array, so it has no item [{}].", start, kindWord(value), *index);
    return fmt::format("{} has {} items, so it has no item [{}].", start, value.array()->size(), *index);
  }
  const std::string key = safe(std::get<std::string>(step));
  const json::Object* members = value.object();
  if (!members)
    return fmt::format("{} is {}, not an object, so it has no key {}.", start, kindWord(value), key);
  if (members->empty()) return fmt::format("{} has no key {}; it is an empty object.", start, key);
  std::vector<std::string> keys;
  // Takes at most mostKeys names so that a huge object cannot flood the message. With 45 members
  // it lists 40 and adds "and 5 more".
  for (const json::Member& member : std::span(*members).first(std::min(members->size(), mostKeys)))
    keys.push_back(safe(member.key));
  std::string text = fmt::format("{} has no key {}. Its keys: {}", start, key, fmt::join(keys, ", "));
  if (members->size() > mostKeys) text += fmt::format(", and {} more", members->size() - mostKeys);
  return text;
}

std::string answer(std::string_view file, std::string_view place, const json::Value& value, bool comments) {
  std::string text = fmt::format("[json] {} {} = {}", file, place, kindWord(value));
  if (value.array()) text += fmt::format(" with {} items", value.array()->size());
  if (value.object()) text += fmt::format(" with {} keys", value.object()->size());
  text += comments ? " (read as JSON with comments)\n" : "\n";
  // A UTF-8 character has at most 4 bytes, so the extra room lets the preview run past the limit
  // and the cut below fall between two characters.
  const auto [content, size] = json::preview(value, mostBytes + 4);  // a whole character more
  text.append(utf8::prefix(content, mostBytes)).append("\n");
  // size tells how large the value is in full, not how much was kept. The shift rounds down, so
  // 30,000 bytes are reported as 29 KiB.
  if (size > mostBytes) {
    text += fmt::format("... cut at 24 KiB of {} KiB; query a narrower path to see the rest.\n", size >> 10);
  }
  return text;
}

Result<ToolOutput> JsonQuery::run(ToolContext& context) {
  const auto file = readTextFile(context, "json_query", path);
  if (!file) return file.error();
  const auto document = readJson(file->content);
  if (!document) {
    // The error text becomes part of the pattern in which {} stands for the path, so the messages
    // of readJson must hold no braces of their own.
    const std::string pattern = "json_query: {} is not valid JSON: " + document.error() + ".";
    return toolPaths::failure(context, TwoFormText::naming(pattern, file->path));
  }
  // Points into document, which has to stay alive until the answer is written.
  const json::Value* value = &document->value;
  // Grows after a step has succeeded, never before. For a.b.c with no b in a, the message
  // therefore says that $.a has no key b.
  std::string place = "$";
  for (const JsonStep& step : steps) {
    const json::Value* next = follow(*value, step);
    if (!next) {
      // The failure carries the message in two forms, one with the file's texts escaped for XML
      // and one with them sanitized, so both are built from the same step.
      return toolPaths::failure(context, {explain(place, *value, step, xml::escaped),
                                          explain(place, *value, step, text::sanitized)});
    }
    value = next;
    writeJsonStep(place, step);
  }
  return ToolOutput::success(answer(file->path, place, *value, document->comments));
}

}  // namespace

ParsedCall parseJsonQuery(ToolContext&, std::string_view text) {
  tools::Arguments arguments("json_query", text);
  auto request = std::make_unique<JsonQuery>();
  request->path = arguments.text("path");
  // A missing query counts as an empty one, which gives no steps and so selects the whole
  // document.
  auto steps = parseJsonPath(arguments.optionalText("query").value_or(""));
  if (text::isBlank(request->path)) arguments.refuseField("path", "must name a file");
  if (!steps) {
    // A bad path is recorded on arguments and the request keeps its empty steps. The final answer
    // call is made in either case and settles whether the request or the refusals come back.
    arguments.refuseField(
        "query", "must be a path such as a.b[0].c, [\"key.with.dots\"], or empty for the whole file");
  } else {
    request->steps = std::move(*steps);
  }
  return arguments.answer(std::move(request));
}

}  // namespace tarv::code_tools
