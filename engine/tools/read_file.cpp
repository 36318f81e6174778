#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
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
  std::string bytes;  // the first 10 MiB at most
  fs::FileInfo info;
};

Result<ReadContent> readStart(std::string_view path) {
  auto file = fs::openRegularFile(fs::here, path, {.severalLinks = true});
  if (!file) return fail(file.error() == Error::DurablePathUnsafe ? Error::NotRegularFile : file.error());
  ReadContent content;
  content.info = TRY(fs::statFile(*file));
  content.bytes.resize(std::min<std::uint64_t>(content.info.size, readFile::maxReadBytes + 1));
  auto length = fs::readAllAt(*file, content.bytes, 0);
  if (!length) return fail(Error::ReadFailed);
  content.bytes.resize(*length);
  content.bytes.resize(utf8::prefixLenAtBoundary(content.bytes, readFile::maxReadBytes));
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
    if (!text::isValidUtf8(content->bytes)) return showBinary(context, shownPath, *content);

    window.count = std::min<std::uint64_t>(window.count, context.limits.readLines);
    window.lineBytes = context.limits.lineBytes;
    const bool complete = content->bytes.size() == content->info.size;
    const auto selection = readFile::selectLines(content->bytes, window);
    const bool whole =
        complete && !selection.truncated && selection.lines.size() == selection.total && window.start == 1;
    if (context.reads) {
      context.reads->record(std::move(*real), {.modifiedNs = content->info.modifiedNs,
                                               .digest = digest::sha256(content->bytes),
                                               .wholeFileSeen = whole,
                                               .complete = complete});
    }
    context.receipt = {.fileRead = true, .wholeContent = whole};
    return ToolOutput::success(readFile::formatContent(shownPath, selection, window, complete));
  }

 private:
  static ToolOutput showBinary(ToolContext& context, const std::string& shownPath,
                               const ReadContent& content) {
    auto image = readFile::viewImage(shownPath, content.bytes, content.info.size);
    context.receipt = {.fileRead = true, .wholeContent = image && !image->images.empty()};
    if (image) return std::move(*image);
    return ToolOutput::success(
        fmt::format("<path>{}</path>\n<content>binary or non-utf8 file omitted ({} bytes)</content>",
                    shownPath, content.info.size));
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
    if (value && value->integer() == 0) return;  // as if it were absent
    if (auto number = arguments.integer(name, 1)) target = *number;
  };
  positive("start_line", request->window.start);
  positive("line_count", request->window.count);
  request->window.count = std::min(request->window.count, mostLines);
  return arguments.answer(std::move(request));
}

}  // namespace tarv
