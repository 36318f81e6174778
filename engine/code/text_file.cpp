/*
 * Resolves a path, reads the whole file and hands back its text with the path to show, or else the
 * output that tells why not. A failure to resolve is passed on as it is; a failure to read becomes
 * an access message or a sentence from problem with the path put in. Text that is not valid UTF-8
 * is refused after the read.
 */
#include "engine/code/text_file.h"

#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/text/utf8.h"
#include "engine/tools/tool_paths.h"

namespace tarv::code_tools {
namespace {

// The StreamTooLong message in problem spells this out as 4096 KiB, so both change together.
constexpr std::size_t mostBytes = 4096 << 10;

// What stands after "{tool}"; "{}" is the path.
std::string problem(Error error) {
  switch (error) {
    case Error::IsDir:
      return ": {} is a folder, not a file.";
    case Error::FileNotFound:
      return ": no file at {}.";
    case Error::StreamTooLong:
      return ": {} is larger than 4096 KiB, the most it reads. Use read_file with start_line for part of it.";
    default:
      // fmt turns {{}} into {}, which keeps the place for the path open.
      return fmt::format(": {{}} is not a regular file it can read ({}).", errorName(error));
  }
}

Result<std::string> read(std::string_view path) {
  // A failed stat is not reported here; the open that follows gives the error.
  if (const auto info = fs::statTarget(fs::here, path); info && info->isFolder()) return fail(Error::IsDir);
  const fs::File file = TRY(fs::openRegularFile(fs::here, path, {.followLinks = true, .severalLinks = true}));
  return fs::readWhole(file, mostBytes);
}

}  // namespace

std::expected<TextFile, ToolOutput> readTextFile(ToolContext& context, std::string_view tool,
                                                 std::string_view path) {
  const auto real = toolPaths::resolve(context, tool, path);
  if (!real) return std::unexpected(real.error());
  const std::string shown = toolPaths::displayPath(context.workspaceRoot, *real);
  const auto refuse = [&](std::string_view what) {
    return std::unexpected(
        toolPaths::failure(context, TwoFormText::naming(std::string(tool).append(what), shown)));
  };
  auto content = read(*real);
  if (!content) {
    if (toolPaths::isAccessDenied(content.error()))
      return std::unexpected(toolPaths::accessDenied(tool, shown, content.error()));
    return refuse(problem(content.error()));
  }
  if (!text::isValidUtf8(*content)) return refuse(": {} is not UTF-8 text.");
  return TextFile{shown, std::move(*content)};
}

}  // namespace tarv::code_tools
