/*
 * Gives an engine error the code and the sentence that a client shows. The cases are tried in
 * order: an error with words of its own, a few special ones, failures of files, then advice on
 * configuration or on a failed run. What none of them knows goes out under its bare name.
 */
#include "engine/acp/serve/failure_text.h"

#include "engine/config/connections/provider_errors.h"

namespace tarv::acp {
namespace {

std::string_view fileFailure(Error error) {
  switch (error) {
    case Error::NoSpaceLeft:
      return "The disk is full (NoSpaceLeft)";
    case Error::AccessDenied:
      return "Tarv was denied access to a file or folder (AccessDenied)";
    case Error::PermissionDenied:
      return "Tarv was denied permission to a file or folder (PermissionDenied)";
    case Error::FileBusy:
      return "A file Tarv needed is in use by another program (FileBusy)";
    case Error::PathAlreadyExists:
      return "A file or folder Tarv tried to create already exists (PathAlreadyExists)";
    case Error::FileNotFound:
      return "A file or folder Tarv needed was not found (FileNotFound)";
    case Error::NotDir:
      return "A path Tarv expected to be a folder is a file (NotDir)";
    case Error::ReadOnlyFileSystem:
      return "The disk is read-only (ReadOnlyFileSystem)";
    case Error::NameTooLong:
      return "A path Tarv used is too long for this system (NameTooLong)";
    case Error::BadPathName:
      return "A path Tarv used is not valid on this system (BadPathName)";
    case Error::IsDir:
      return "A path Tarv expected to be a file is a folder (IsDir)";
    default:
      // Empty means that this is no failure of a file, and the caller goes on looking.
      return {};
  }
}

}  // namespace

RpcError worded(const RpcError& error) {
  // Such an error comes back as it is, with its own code and data.
  if (error.error == Error::None) return error;
  // From here on the code is chosen anew, since an error made from an Error alone carries
  // internalError by default. Cancelling has its own code, so that a client can tell it from a
  // failure.
  if (error.error == Error::Cancelled) return {rpc::cancelled, "Request cancelled"};
  if (error.error == Error::CrashLoop) {
    return {rpc::promptFailed,
            "This turn crashed tarv three times, so tarv stopped it. Send a message to go on.",
            RpcErrorData{.code = "crash_loop"}};
  }
  if (error.error == Error::ModelImageCapabilityUnavailable)
    return {rpc::invalidParams, "Image prompts are unavailable for the selected model"};
  if (error.error == Error::SessionPersistenceUncertain) {
    return {rpc::internalError,
            "Compaction could not confirm saved context. Reopen the session before retrying."};
  }
  // NoSpaceLeft, for example, ends here as internalError with "The disk is full (NoSpaceLeft)".
  // The name in brackets keeps the cause findable.
  if (const std::string_view text = fileFailure(error.error); !text.empty())
    return {rpc::internalError, std::string(text)};
  // The user can do something about these.
  auto advice = connections::describeConfigError(error.error);
  // Asked only when the first has nothing to say, so advice on the configuration wins where both
  // know the error.
  if (!advice) advice = connections::runFailureText(error.error);
  if (advice) return {rpc::invalidRequest, std::move(*advice)};
  // The last resort, which keeps the message from being empty for an error without a sentence
  // here.
  return {rpc::internalError, std::string(errorName(error.error))};
}

}  // namespace tarv::acp
