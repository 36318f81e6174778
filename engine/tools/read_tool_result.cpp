// read_tool_result: what was cut from a tool's answer, or moved out of the conversation.
#include <fmt/format.h>

#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/image_blocks.h"
#include "engine/conversation/tool_context.h"
#include "engine/shell/replay_text.h"
#include "engine/tools/arguments.h"
#include "engine/tools/result_handles.h"
#include "engine/tools/rows.h"

namespace tarv {
namespace {

using resultHandles::Handle;

constexpr std::uint64_t defaultBytes = 8192;
constexpr std::uint64_t mostBytes = 65536;
constexpr std::size_t mostLines = 50;
constexpr std::size_t largestResult = 8u << 20;

bool isSafeName(std::string_view name) {
  return !name.contains("..") && text::isName(name, 160, "_-.");
}

std::string window(std::string_view name, std::string_view content, std::uint64_t startByte,
                   std::uint64_t byteCount) {
  std::size_t first = std::min<std::uint64_t>(startByte - 1, content.size());
  std::size_t last = std::min<std::uint64_t>(first + byteCount, content.size());
  while (first < content.size() && utf8::isContinuation(content[first])) ++first;
  while (last > first && last < content.size() && utf8::isContinuation(content[last])) --last;
  last = std::max(first, last);
  return fmt::format(
      "<tool_result handle=\"{}\" start_byte=\"{}\" end_byte=\"{}\" total_bytes=\"{}\">\n{}\n</tool_result>",
      name, first + 1, last, content.size(), content.substr(first, last - first));
}

std::string matchingLines(std::string_view name, std::string_view content, std::string_view query) {
  std::string out = fmt::format("<tool_result_query handle=\"{}\">\nquery: ", name);
  json::writeString(out, query);
  out += '\n';
  std::size_t found = 0;
  for (std::size_t number = 1; !content.empty() && found < mostLines && out.size() < mostBytes; ++number) {
    const std::string_view line = text::next(content, '\n');
    if (!line.contains(query)) continue;
    out += fmt::format("{}|{}\n", number, line);
    ++found;
  }
  if (found == 0) out += "(no matches)\n";
  return out + "</tool_result_query>";
}

class ReadToolResult : public ToolRequest {
 public:
  std::string handle;
  std::string query;
  std::uint64_t startByte = 1;
  std::uint64_t byteCount = defaultBytes;
  bool search = false;

  std::optional<std::string> check(ToolContext&) override {
    if (search || resultHandles::parse(handle)) return std::nullopt;
    return "read_tool_result field \"handle\" must not be empty";
  }

  Result<ToolOutput> run(ToolContext& context) override {
    if (search && !context.readSaved)
      return ToolOutput::failure("Nothing is saved: this session has no tool-result store.");
    // LATER: a search, once compaction saves what it removes.
    if (search)
      return ToolOutput::failure(
          "Searching saved turns, tool calls and earlier compactions is not available yet.");
    const Handle wanted = *resultHandles::parse(handle);
    if (wanted.kind == Handle::Kind::images) return images(context, wanted);
    if (!context.readSaved && context.sessionFolder.empty())
      return ToolOutput::failure("No active session tool-result store is available.");
    auto text = read(context, wanted);
    if (!text) return failure(context, wanted.name, text.error());
    return ToolOutput::success(std::move(*text));
  }

 private:
  Result<std::string> read(const ToolContext& context, const Handle& wanted) const {
    const std::string_view sought = text::trim(query);
    if (!query.empty() && sought.empty()) return fail(Error::InvalidQuery);
    if (wanted.kind == Handle::Kind::command) {
      return sought.empty() ? commandReplay::window(context.sessionFolder, wanted.name, startByte, byteCount)
                            : commandReplay::query(context.sessionFolder, wanted.name, sought);
    }
    const std::string content = TRY(load(context, wanted.name));
    return sought.empty() ? window(wanted.name, content, startByte, byteCount)
                          : matchingLines(wanted.name, content, sought);
  }

  static Result<std::string> load(const ToolContext& context, const std::string& name) {
    if (!isSafeName(name)) return fail(Error::InvalidHandle);
    auto content = context.readSaved ? context.readSaved(name) : fail(Error::BlobNotFound);
    if (!content && content.error() == Error::BlobNotFound) return fail(Error::ResultHandleNotFound);
    if (content && content->size() >= largestResult) return fail(Error::StreamTooLong);
    return content;
  }

  ToolOutput images(ToolContext& context, const Handle& wanted) const {
    if (!context.readSaved) return ToolOutput::failure("No active session image store is available.");
    if (!query.empty() || startByte != 1) {
      return ToolOutput::failure(
          "Stored images are read as complete images. Use the handle without a query or byte offset.");
    }
    const auto content = load(context, wanted.name);
    if (!content) return failure(context, wanted.name, content.error());
    const auto blocks = json::parse(*content);
    if (!blocks || !blocks->array()) return failure(context, wanted.name, Error::InvalidImage);
    auto images = images::collectBlocks(*blocks->array());
    if (!images) return failure(context, wanted.name, images.error());
    return {.text =
                "Stored tool images attached to this result. They are sent to the model with your next "
                "request when this model accepts image input; when they cannot be sent, that request notes "
                "why and what to do instead.",
            .images = std::move(*images)};
  }

  static ToolOutput failure(ToolContext& context, std::string_view name, Error error) {
    context.displayText = fmt::format("{}.", errorName(error));
    std::string text =
        fmt::format("read_tool_result failed for handle {}: {}", xml::escaped(name), errorName(error));
    if (error == Error::ResultHandleNotFound) {
      text +=
          ". No exact match exists in the active tool-result store; handles are session-scoped and must be "
          "copied exactly from the tool result preview.";
    }
    return ToolOutput::failure(std::move(text));
  }
};

// One to three phrases.
bool isSearch(const json::Value& value) {
  const auto isPhrase = [](const json::Value& one) {
    return one.string() && !text::trim(*one.string()).empty();
  };
  const json::Array* list = value.array();
  return list ? !list->empty() && list->size() <= 3 && std::ranges::all_of(*list, isPhrase) : isPhrase(value);
}

}  // namespace

ParsedCall tools::parseReadToolResult(ToolContext&, std::string_view text) {
  Arguments arguments("read_tool_result", text);
  auto request = std::make_unique<ReadToolResult>();
  if (const json::Value* search = arguments.find("search")) {
    const json::Value* handle = arguments.find("handle");
    if (handle && !handle->isNull()) {
      return std::unexpected(
          ToolOutput::failure("read_tool_result: search finds saved turns and takes no handle; to find text "
                              "in this handle's output, pass query instead"));
    }
    if (!isSearch(*search)) arguments.refuseField("search", "must be 1 to 3 non-empty strings");
    request->search = true;
    return arguments.answer(std::move(request));
  }
  request->handle = arguments.text("handle");
  if (const auto start = arguments.integer("start_byte", 1)) request->startByte = *start;
  if (const auto count = arguments.integer("byte_count", 1)) request->byteCount = std::min(*count, mostBytes);
  if (arguments.find("query")) request->query = arguments.text("query");
  return arguments.answer(std::move(request));
}

std::optional<ActivityLabels> tools::describeReadToolResult(const json::Value& arguments) {
  if (arguments.find("search")) return ActivityLabels{"Searching", "Searched", "earlier conversation"};
  const std::string* written = json::stringMember(arguments, "handle");
  const auto handle = written ? resultHandles::parse(*written) : std::nullopt;
  if (!handle) return std::nullopt;
  if (handle->kind == Handle::Kind::record)
    return ActivityLabels{"Opening", "Opened", "earlier conversation"};
  if (handle->kind == Handle::Kind::images) return ActivityLabels{"Reloading", "Reloaded", "saved images"};
  const bool command = handle->kind == Handle::Kind::command;
  const std::string* query = json::stringMember(arguments, "query");
  if (query && !query->empty())
    return ActivityLabels{"Searching", "Searched", command ? "command output" : "saved output"};
  return ActivityLabels{"Reading", "Read", command ? "more command output" : "more output"};
}

}  // namespace tarv
