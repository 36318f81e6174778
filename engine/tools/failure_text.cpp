/*
 * Words an error for the model and names the path or shell that the call asked for, if its
 * arguments give one. failureText picks the wording by the error, while the helpers above it read
 * the raw arguments once more. These may be the very thing that is broken, so each wording that
 * names something also has a form without the name.
 */
#include "engine/tools/failure_text.h"

#include "engine/base/text/text.h"
#include "engine/conversation/tool_arguments.h"

namespace tarv::tools {
namespace {

constexpr std::string_view supportedShells = "; supported shells: bash, zsh, powershell";

// The path that the call names, as it was written.
std::optional<std::string> pathOf(const ToolCall& call) {
  // These tools name their target in "path"; for the others the folder they would run in, "cwd",
  // is looked up.
  constexpr std::string_view fileTools[] = {"read_file", "glob_files", "grep_files", "write_file",
                                            "edit_file"};
  const bool ofFile = text::isOneOf(call.name, fileTools);
  // Arguments that can't be read become an empty value, which has no such member. The caller then
  // gets no path instead of a second error.
  const json::Value arguments = conversation::readArguments(call.arguments).value_or(json::Value());
  const std::string* path = json::stringMember(arguments, ofFile ? "path" : "cwd");
  return path ? std::optional(*path) : std::nullopt;
}

// `with` holds a {} where the name goes; `without` is used as it stands.
TwoFormText about(const std::optional<std::string>& name, std::string_view with, std::string_view without) {
  return name ? TwoFormText::naming(with, *name) : TwoFormText{std::string(without), {}};
}

// For "Path not found" and the path a this gives "Path not found: a", and without a path just
// "Path not found".
TwoFormText fixedReason(const ToolCall& call, std::string_view reason) {
  return about(pathOf(call), std::string(reason) + ": {}", reason);
}

TwoFormText shellFailure(const ToolCall& call, std::string label) {
  const json::Value arguments = conversation::readArguments(call.arguments).value_or(json::Value());
  const json::Value* shell = arguments.find("shell");
  const std::string* path = shell ? json::stringMember(*shell, "path") : nullptr;
  const std::string shells(supportedShells);
  // An empty path is treated like a missing one, so that the text doesn't show a pair of empty
  // quotes.
  if (!path || path->empty()) return {label + shells, {}};
  return TwoFormText::naming(label + " \"{}\"" + shells, *path);
}

}  // namespace

std::optional<TwoFormText> failureText(Error error, const ToolCall& call) {
  switch (error) {
    // None of these says which field was wrong, so they share one text and the arguments are not
    // read again.
    case Error::DuplicateField:
    case Error::SyntaxError:
    case Error::UnexpectedEndOfInput:
    case Error::InvalidToolArguments:
    case Error::InvalidCompositeArgument:
    case Error::InvalidCommandProfile:
      return TwoFormText{"The tool arguments are not valid for this call.", {}};
    case Error::DuplicateVisionPath:
      return TwoFormText{"Vision paths must reference different files; two paths resolve to the same file.",
                         {}};
    case Error::MissingLoginShell:
      return TwoFormText{"Missing login shell" + std::string(supportedShells), {}};
    case Error::RelativeShellPath:
      return shellFailure(call, "Shell path must be absolute");
    case Error::UnsupportedShell:
      return shellFailure(call, "Unsupported shell");
    case Error::AccessDenied:
    case Error::PermissionDenied:
      return fixedReason(call, "Access denied for path");
    case Error::FileNotFound:
      return fixedReason(call, "Path not found");
    case Error::NotDir:
      return fixedReason(call, "Path is not a directory");
    case Error::PathOutsideWorkspace:
      return fixedReason(call, "Path is outside the workspace");
    case Error::InputOutput:
    case Error::SymLinkLoop:
    case Error::NameTooLong:
    case Error::BadPathName:
    case Error::HomeNotSet:
    case Error::InvalidPath:
    // These have no wording of their own: the name of the error is the reason, as in "Cannot
    // resolve tool target path: InvalidPath".
    case Error::WorkspaceUnavailable: {
      const std::string reason(errorName(error));
      return about(pathOf(call), "Cannot resolve path \"{}\": " + reason,
                   "Cannot resolve tool target path: " + reason);
    }
    // An error added to the enum lands here unless it gets a case, and the caller has to deal with
    // it.
    default:
      return std::nullopt;
  }
}

}  // namespace tarv::tools
