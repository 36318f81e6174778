/*
 * Resolves the paths that tools are given and words what went wrong. resolve builds on
 * resolveAnywhere, adds the check that the result lies in the workspace or an added folder, and
 * turns each error into a failure for the model. failure also leaves the user's wording in the
 * context.
 */
#include "engine/tools/tool_paths.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/conversation/tool_error.h"

namespace tarv::toolPaths {

Result<std::string> resolveAnywhere(const ToolContext& context, std::string_view path) {
  return fs::resolveToolPath(context.workspaceRoot, text::trim(path), env::homeDir(), false);
}

std::expected<std::string, ToolOutput> resolve(ToolContext& context, std::string_view tool,
                                               std::string_view path) {
  // Path is set along with trimmed, so that a later message names "." and not a blank.
  std::string_view trimmed = text::trim(path);
  if (trimmed.empty()) path = trimmed = ".";
  auto real = resolveAnywhere(context, trimmed);
  // The resolved path is compared, not the one given, so a link in the workspace that leads out of
  // it counts as outside.
  const bool inside = real && (paths::containsPath(context.workspaceRoot, *real) ||
                               std::ranges::any_of(context.addedFolders, [&](const std::string& folder) {
                                 return paths::containsPath(folder, *real);
                               }));
  if (inside) return std::move(*real);

  // A path that resolved but failed the check has no error of its own, so it gets one here, and
  // the message then names the place it really leads to.
  const Error error = real ? Error::PathOutsideWorkspace : real.error();
  if (real) path = *real;
  if (isAccessDenied(error)) return std::unexpected(accessDenied(tool, path, error));
  std::string pattern;
  switch (error) {
    case Error::WorkspaceUnavailable:
      pattern = "{tool} needs a workspace folder, and this session has none.";
      break;
    case Error::InvalidPath:
    case Error::BadPathName:
      pattern = "{tool}: {} is not a valid path.";
      break;
    case Error::PathOutsideWorkspace:
      pattern =
          "{tool} reads only inside the workspace, and {} is outside it. Use read_file for files elsewhere.";
      break;
    case Error::FileNotFound:
      pattern = "{tool}: no file or folder at {}. Check the path with glob_files.";
      break;
    default:
      // Doubled braces survive fmt::format as single ones: the result starts with "{tool} could
      // not open {}", like the other patterns.
      pattern = fmt::format("{{tool}} could not open {{}} ({}).", errorName(error));
  }
  // Replaces the first characters unseen, so every pattern must begin with "{tool}". That leaves
  // "{}" for the path.
  pattern.replace(0, std::string_view("{tool}").size(), tool);
  return std::unexpected(failure(context, TwoFormText::naming(pattern, path)));
}

std::string displayPath(std::string_view workspace, std::string_view path) {
  if (workspace.empty() || !paths::containsPath(workspace, path)) return std::string(path);
  // With workspace "/w", "/w/src/a.c" becomes "src/a.c".
  std::string relative = paths::relative(workspace, path);
  return relative.empty() ? "." : relative;
}

ToolOutput failure(ToolContext& context, TwoFormText text) {
  // Without a text for the user, what the context already holds stays.
  if (!text.displayText.empty()) context.displayText = std::move(text.displayText);
  return ToolOutput::failure(std::move(text.text));
}

bool isAccessDenied(Error error) {
  return error == Error::AccessDenied || error == Error::PermissionDenied;
}

ToolOutput accessDenied(std::string_view tool, std::string_view path, Error error) {
  return ToolOutput::failure(conversation::formatToolError({
      .toolName = std::string(tool),
      .message = "Operating system denied filesystem access",
      .details = {{.key = "path", .value = path}, {.key = "error", .value = errorName(error)}},
      .suggestion = "Do not retry this path unchanged or propose a symlink. tarv permissions cannot override "
                    "the operating system. Ask the user to correct OS filesystem permissions or move/copy "
                    "the project to an accessible location.",
  }));
}

}  // namespace tarv::toolPaths
