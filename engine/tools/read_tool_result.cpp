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
#include "engine/tools/saved_search.h"

namespace tarv {
namespace {

using resultHandles::Handle;

constexpr std::uint64_t defaultBytes = 8192;
// Caps byte_count and also ends a query's output, though the line that crosses the limit is still
// written whole.
constexpr std::uint64_t mostBytes = 65536;
constexpr std::size_t mostLines = 50;
// A saved result of this size or more is refused, not cut.
constexpr std::size_t largestResult = 8u << 20;

// Single dots have to be allowed for endings such as ".txt", so two in a row are ruled out
// separately.
bool isSafeName(std::string_view name) {
  return !name.contains("..") && text::isName(name, 160, "_-.");
}

// Start bytes count from 1, and a start of 0 would wrap around in the subtraction; the parser
// refuses it. Both ends move to character borders, the start forward and the end back. In
// "one\ntwö", start 5 and count 3 would end between the two bytes of ö, so the window ends at byte
// 6 and the next one can begin at 7.
std::string window(std::string_view name, std::string_view content, std::uint64_t startByte,
                   std::uint64_t byteCount) {
  // A start behind the end gives an empty window: 500 of 22 bytes is shown as start 23 and end 22.
  std::size_t first = std::min<std::uint64_t>(startByte - 1, content.size());
  std::size_t last = std::min<std::uint64_t>(first + byteCount, content.size());
  while (first < content.size() && utf8::isContinuation(content[first])) ++first;
  while (last > first && last < content.size() && utf8::isContinuation(content[last])) --last;
  // Inside a three-byte character, start 2 and count 1 move first to 3 while last stays at 2.
  // Raising last keeps the length below from wrapping around.
  last = std::max(first, last);
  return fmt::format(
      "<tool_result handle=\"{}\" start_byte=\"{}\" end_byte=\"{}\" total_bytes=\"{}\">\n{}\n</tool_result>",
      name, first + 1, last, content.size(), content.substr(first, last - first));
}

// Finds plain text, with upper and lower case kept apart, and numbers lines from 1 as in the full
// result.
std::string matchingLines(std::string_view name, std::string_view content, std::string_view query) {
  std::string out = fmt::format("<tool_result_query handle=\"{}\">\nquery: ", name);
  json::writeString(out, query);
  out += '\n';
  std::size_t found = 0;
  for (std::size_t number = 1; !content.empty() && found < mostLines && out.size() < mostBytes; ++number) {
    // Each call takes one line off the front of content, which is what ends the loop when no limit
    // does.
    const std::string_view line = text::next(content, '\n');
    if (!line.contains(query)) continue;
    out += fmt::format("{}|{}\n", number, line);
    if (++found == mostLines || out.size() >= mostBytes)
      out +=
          fmt::format("(stopped after {} matches; there may be more from line {} on)\n", found, number + 1);
  }
  if (found == 0) out += "(no matches)\n";
  return out + "</tool_result_query>";
}

// Serves three kinds of request: a search through saved records, the reload of saved pictures, and
// a window or query on one saved text. The search phrases decide first, then the kind of the
// handle.
class ReadToolResult : public ToolRequest {
 public:
  std::string handle;
  std::string query;
  std::vector<std::string> search;  // for saved turns and calls, in place of a handle
  std::uint64_t startByte = 1;
  std::uint64_t byteCount = defaultBytes;

  std::optional<std::string> check(ToolContext&) override {
    // A search needs no handle. Otherwise the handle must parse here, because run takes the parsed
    // value without asking again.
    if (!search.empty() || resultHandles::parse(handle)) return std::nullopt;
    return "read_tool_result field \"handle\" must not be empty";
  }

  Result<ToolOutput> run(ToolContext& context) override {
    if (!search.empty()) return searchSaved(context);
    const Handle wanted = *resultHandles::parse(handle);
    if (wanted.kind == Handle::Kind::images) return images(context, wanted);
    // Either source is enough to go on: command output is read from the session folder, other
    // results through readSaved.
    if (!context.readSaved && context.sessionFolder.empty())
      return ToolOutput::failure("No active session tool-result store is available.");
    auto text = read(context, wanted);
    if (!text) return failure(context, wanted.name, text.error());
    return ToolOutput::success(std::move(*text));
  }

 private:
  ToolOutput searchSaved(ToolContext& context) const {
    // A search has to list the names as well as read the records, so it needs both functions.
    if (!context.readSaved || !context.savedNames)
      return ToolOutput::failure("Nothing is saved: this session has no tool-result store.");
    auto found = findSaved(context);
    if (found) return ToolOutput::success(std::move(*found));
    context.displayText = fmt::format("{}.", errorName(found.error()));
    return ToolOutput::failure(fmt::format(
        "Searching saved turns, tool calls and earlier compactions failed: {}", errorName(found.error())));
  }

  Result<std::string> findSaved(const ToolContext& context) const {
    std::vector<savedSearch::SavedRecord> records;
    for (const std::string& name : context.savedNames()) {
      const auto id = resultHandles::parseRecordName(name);
      // Names that aren't records are passed over, and so are the parts of turns.
      if (!id || id->kind == resultHandles::RecordKind::turnPart) continue;
      auto text = context.readSaved(name);
      if (text)
        records.push_back({*id, std::move(*text)});
      else if (text.error() != Error::BlobNotFound)
        return fail(text.error());
    }
    return savedSearch::search(records, search);
  }

  Result<std::string> read(const ToolContext& context, const Handle& wanted) const {
    const std::string_view sought = text::trim(query);
    // A query of nothing but spaces is an error. Taken as no query, it would return a window that
    // nobody asked for.
    if (!query.empty() && sought.empty()) return fail(Error::InvalidQuery);
    // Command output has its own reader for windows and queries, so the size limit and the name
    // test in load don't apply to it.
    if (wanted.kind == Handle::Kind::command) {
      return sought.empty() ? commandReplay::window(context.sessionFolder, wanted.name, startByte, byteCount)
                            : commandReplay::query(context.sessionFolder, wanted.name, sought);
    }
    const std::string content = TRY(load(context, wanted.name));
    return sought.empty() ? window(wanted.name, content, startByte, byteCount)
                          : matchingLines(wanted.name, content, sought);
  }

  static Result<std::string> load(const ToolContext& context, const std::string& name) {
    // The name is tested before it reaches the store.
    if (!isSafeName(name)) return fail(Error::InvalidHandle);
    auto content = context.readSaved ? context.readSaved(name) : fail(Error::BlobNotFound);
    // A missing store and a missing entry end in the same error, the one for which failure adds
    // advice on copying handles.
    if (!content && content.error() == Error::BlobNotFound) return fail(Error::ResultHandleNotFound);
    if (content && content->size() >= largestResult) return fail(Error::StreamTooLong);
    return content;
  }

  ToolOutput images(ToolContext& context, const Handle& wanted) const {
    if (!context.readSaved) return ToolOutput::failure("No active session image store is available.");
    // Part of a picture's data would be useless, so an offset or query is refused. A byte_count is
    // ignored.
    if (!query.empty() || startByte != 1) {
      return ToolOutput::failure(
          "Stored images are read as complete images. Use the handle without a query or byte offset.");
    }
    const auto content = load(context, wanted.name);
    if (!content) return failure(context, wanted.name, content.error());
    const auto blocks = json::parse(*content);
    // The saved text has to be a JSON array of image blocks; anything else is reported as
    // InvalidImage.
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
    // The name can come straight from the call, so it is escaped before it goes into the answer.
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

// One to three phrases; empty when they are anything else.
std::vector<std::string> phrasesIn(const json::Value& value) {
  std::vector<std::string> phrases;
  // A single value is wrapped in an array, so that "a" and ["a"] take the same path.
  const json::Array one{value};
  for (const json::Value& phrase : value.array() ? *value.array() : one) {
    // One blank or non-string phrase rejects the whole list. Phrases that pass keep their outer
    // spaces.
    if (!phrase.string() || text::trim(*phrase.string()).empty()) return {};
    phrases.push_back(*phrase.string());
  }
  // With four phrases the result is empty too, and the parser reports one error for all these
  // cases.
  return phrases.size() <= 3 ? phrases : std::vector<std::string>();
}

}  // namespace

ParsedCall tools::parseReadToolResult(ToolContext&, std::string_view text) {
  Arguments arguments("read_tool_result", text);
  auto request = std::make_unique<ReadToolResult>();
  // Search is looked at first and excludes a handle, though a handle of null counts as absent. The
  // other fields aren't read in this case.
  if (const json::Value* search = arguments.find("search")) {
    const json::Value* handle = arguments.find("handle");
    if (handle && !handle->isNull()) {
      return std::unexpected(
          ToolOutput::failure("read_tool_result: search finds saved turns and takes no handle; to find text "
                              "in this handle's output, pass query instead"));
    }
    request->search = phrasesIn(*search);
    if (request->search.empty()) arguments.refuseField("search", "must be 1 to 3 non-empty strings");
    return arguments.answer(std::move(request));
  }
  request->handle = arguments.text("handle");
  if (const auto start = arguments.integer("start_byte", 1)) request->startByte = *start;
  // A count of 100,000 becomes 65,536 without an error, while 0 is refused.
  if (const auto count = arguments.integer("byte_count", 1)) request->byteCount = std::min(*count, mostBytes);
  // The query is optional, so its text is asked for only when the field is there.
  if (arguments.find("query")) request->query = arguments.text("query");
  return arguments.answer(std::move(request));
}

// Works on the raw arguments and gives no label if the handle is missing or can't be parsed.
// Records and pictures are settled before the query is looked at, so a query changes the label
// only for command output and other saved results.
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
