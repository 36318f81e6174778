/*
 * Answers a read_file call with a numbered window of lines, an attached picture or a note that the
 * file is binary. The parser fills in a request; its check trims the path and has to come before
 * run, which resolves the path and reads a bounded start of the file. Run hands those raw bytes to
 * the session's registry before it repairs or cuts anything for display. The receipt it leaves in
 * the context tells whether the answer held the whole file.
 */
#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/fit_image.h"
#include "engine/conversation/tool_error.h"
#include "engine/tools/arguments.h"
#include "engine/tools/image_view.h"
#include "engine/tools/line_window.h"
#include "engine/tools/read_registry.h"
#include "engine/tools/rows.h"
#include "engine/tools/tool_paths.h"

#include <fmt/format.h>

namespace tarv {
namespace {

// Access denial comes first because it has an answer of its own. Of the other errors, only
// NotRegularFile changes the message and the advice.
ToolOutput failure(std::string_view path, Error error) {
  if (toolPaths::isAccessDenied(error)) return toolPaths::accessDenied("read_file", path, error);
  const bool irregular = error == Error::NotRegularFile;
  return ToolOutput::failure(conversation::formatToolError({
      .toolName = "read_file",
      .message = irregular ? "read_file requires a regular file" : "read_file failed",
      .details = {{.key = "field", .value = "path"},
                  {.key = "path", .value = path},
                  {.key = "error", .value = errorName(error)}},
      .suggestion =
          irregular
              ? "Use glob_files to inspect directory contents, then choose a regular file."
              : "Run glob_files to discover matching paths, or check the path relative to the workspace.",
  }));
}

struct ReadContent {
  std::string bytes;  // the first 10 MiB at most, of a picture 64
  fs::FileInfo info;
};

Result<ReadContent> readStart(std::string_view path) {
  auto file = fs::openRegularFile(fs::here, path, {.severalLinks = true});
  // DurablePathUnsafe becomes NotRegularFile, so that the caller's failure answer asks for a
  // regular file.
  if (!file) return fail(file.error() == Error::DurablePathUnsafe ? Error::NotRegularFile : file.error());
  ReadContent content;
  content.info = TRY(fs::statFile(*file));
  const auto readFirst = [&](std::size_t most) {
    content.bytes.resize(std::min<std::uint64_t>(content.info.size, most));
    const auto length = fs::readAllAt(*file, content.bytes, 0);
    // The file may have shrunk since statFile, so the buffer is cut to what was really read, and
    // to nothing after an error.
    content.bytes.resize(length.value_or(0));
    return length.has_value();
  };
  // The extra byte tells a file of exactly maxReadBytes from a longer one: only the longer one
  // fills it and counts as cut.
  if (!readFirst(readFile::maxReadBytes + 1)) return fail(Error::ReadFailed);
  const bool cut = content.bytes.size() > readFile::maxReadBytes;
  if (cut && !images::mediaTypeOf(content.bytes).empty()) {
    // A picture can't be used in part, so it is read again from its first byte, up to the larger
    // limit for pictures.
    if (!readFirst(images::maxAttachedBytes)) return fail(Error::ReadFailed);
  } else {
    // If the limit falls inside a character, the cut moves back to where that character starts.
    // Otherwise valid text would end in half a character and be taken for another encoding.
    content.bytes.resize(utf8::prefixLenAtBoundary(content.bytes, readFile::maxReadBytes));
  }
  return content;
}

class ReadFile : public ToolRequest {
 public:
  std::string path;
  readFile::LineWindow window;

  std::optional<std::string> check(ToolContext&) override {
    path = text::trim(path);
    if (path.empty()) return "read_file field \"path\" must not be empty";
    return std::nullopt;
  }

  Result<ToolOutput> run(ToolContext& context) override {
    auto real = toolPaths::resolveAnywhere(context, path);
    if (!real) return failure(path, real.error());
    auto content = readStart(*real);
    if (!content) return failure(*real, content.error());
    const std::string shownPath = toolPaths::displayPath(context.workspaceRoot, *real);
    // Sizes are compared before the repair below, which can change the number of bytes.
    const bool complete = content->bytes.size() == content->info.size;
    // The registry needs the bytes as they are on disk, or a later comparison with the file would
    // fail. The path is moved away here, so shownPath has to be made first.
    if (context.reads) context.reads->record(std::move(*real), content->bytes, complete);
    const bool valid = text::isValidUtf8(content->bytes);
    if (!valid) {
      if (auto binary = TRY(showBinary(context, shownPath, *content))) return std::move(*binary);
      content->bytes = utf8::repaired(content->bytes);
    }

    window.count = std::min<std::uint64_t>(window.count, context.limits.readLines);
    window.lineBytes = context.limits.lineBytes;
    // A quarter of the answer's limit stays free for tags, line numbers and notices: of 40,000
    // bytes, lines get 30,000.
    const auto selection = select(content->bytes, context.limits.resultBytes / 4 * 3);
    // Each way of leaving something out counts: the read limit, the line limit, a shortened line
    // or a later start. Showing 3 of 20 lines is not whole.
    const bool whole = complete && !selection.truncated && !selection.cutLine &&
                       selection.lines.size() == selection.total && window.start == 1;
    context.receipt = {.fileRead = true, .wholeContent = whole};
    std::string text = readFile::formatContent(shownPath, selection, window, complete);
    if (!valid)
      text += "\n<notice>The file isn't UTF-8: \xef\xbf\xbd stands for bytes that are no character.</notice>";
    return ToolOutput::success(std::move(text));
  }

 private:
  // Long lines stay whole while the answer has room.
  readFile::LineSelection select(std::string_view content, std::size_t room) {
    // The first try lets a line be as long as the whole room and keeps the usual limit for a
    // second try. The window stays widened if the first try fits, so formatContent sees the limit
    // that the selection was made with.
    const std::size_t usual = std::exchange(window.lineBytes, std::max(room, window.lineBytes));
    auto selection = readFile::selectLines(content, window);
    std::size_t bytes = 0;
    for (const std::string_view line : selection.lines) bytes += line.size();
    if (bytes <= room) return selection;
    // Together the lines are too long, so the usual limit for each line applies again.
    window.lineBytes = usual;
    return readFile::selectLines(content, window);
  }

  // Nothing for a text in another encoding.
  static Result<std::optional<ToolOutput>> showBinary(ToolContext& context, const std::string& shownPath,
                                                      const ReadContent& content) {
    context.receipt = {.fileRead = true};
    // Pictures are looked for before NUL bytes, since their data commonly contains some.
    if (!images::mediaTypeOf(content.bytes).empty()) {
      ToolOutput view =
          TRY(readFile::viewImage(shownPath, content.bytes, content.info.size, context.control.cancel));
      context.receipt->wholeContent = !view.images.empty();
      return view;
    }
    // Bytes such as "caf\xe9" hold no NUL, so they pass as text and run repairs them. It then also
    // replaces the receipt set above.
    if (!content.bytes.contains('\0')) return std::nullopt;
    return ToolOutput::success(fmt::format(
        "<path>{}</path>\n<content>binary file omitted ({} bytes)</content>", shownPath, content.info.size));
  }
};

}  // namespace

ParsedCall tools::parseReadFile(ToolContext&, std::string_view text) {
  constexpr std::uint64_t mostLines = 2000;
  Arguments arguments("read_file", text);
  auto request = std::make_unique<ReadFile>();
  request->path = arguments.text("path");
  auto positive = [&](std::string_view name, std::uint64_t& target) {
    const json::Value* value = arguments.find(name);
    // A zero leaves the window's default in place. A value that isn't an integer doesn't equal 0
    // here and goes on to the range check.
    if (value && value->integer() == 0) return;  // as if it were absent
    if (auto number = arguments.integer(name, 1)) target = *number;
  };
  positive("start_line", request->window.start);
  positive("line_count", request->window.count);
  // Asking for 5000 lines gives 2000 without an error; run may lower that further to the context's
  // own limit.
  request->window.count = std::min(request->window.count, mostLines);
  return arguments.answer(std::move(request));
}

}  // namespace tarv
