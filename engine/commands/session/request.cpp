/*
 * Turns the arguments of the session commands into a Request, and errors into the wording those
 * commands share. commandError() folds many internal errors into a few public ones;
 * describeError() and refuse() build on it, so the code and the sentence that a user gets agree.
 * refuse() is the last step of a command that can't go on, since its result is the exit status.
 */
#include "engine/commands/session/request.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/config/values/value_words.h"

namespace tarv::session_cli {

Result<Request> parseRequest(const CommandCall& call, args::Args args) {
  Request request;
  bool named = false;
  args::ArgCursor cursor(call.command.flags, args, {.dashPositional = call.command.dashPositional});
  while (const auto arg = TRY(cursor.next())) {
    if (arg->is("--json")) {
      request.json = true;
    } else if (arg->is("--tail")) {
      request.tail = TRY(values::parseWholeNumber(arg->text, 1000));
      // Zero is refused, so a tail that is set is at least 1.
      if (request.tail == 0) return fail(Error::InvalidArgument);
    } else {
      const bool byId = arg->is("--id");
      // A second selector is refused unless both came with --id, in which case the later one wins:
      // "--id a --id b" selects b, while "a b", "a --id b" and "--id a b" all fail.
      if (named && !(byId && request.byId)) return fail(Error::InvalidArgument);
      named = true;
      request.byId = byId;
      request.selector = text::trim(arg->text);
    }
  }
  // Catches a missing selector as well as one that was blank before trimming.
  if (request.selector.empty()) return fail(Error::InvalidArgument);
  return request;
}

// None of the errors returned by the cases is itself a case, so mapping an error twice gives the
// same answer as mapping it once.
Error commandError(Error error) {
  switch (error) {
    case Error::NotFound:
    case Error::ChildSession:
      return Error::SessionNotFound;
    case Error::InvalidArgument:
      return Error::InvalidSessionId;
    case Error::Busy:
      return Error::SessionBusy;
    case Error::UnsupportedVersion:
    case Error::UnsupportedSessionFormat:
      return Error::UnsupportedSessionSchema;
    case Error::Corrupt:
      return Error::InvalidSessionFormat;
    case Error::SessionPathUnsafe:
    case Error::PrivateStatePermissionsUnsupported:
      return Error::DurablePathUnsafe;
    case Error::FileTooBig:
    case Error::NoSpaceLeft:
    case Error::AccessDenied:
    case Error::ReadOnlyFileSystem:
    case Error::Io:
      return Error::SessionStoreUnavailable;
    default:
      return error;
  }
}

std::string describeError(Error error) {
  const std::string_view sentence = commands::errorSentence(commandError(error));
  if (sentence.empty()) return errorMessage(error);
  // Several causes share the one sentence about the store, so the cause is appended for those that
  // say more, such as NoSpaceLeft or AccessDenied. A plain Io adds nothing.
  const bool hasReason = commandError(error) == Error::SessionStoreUnavailable && error != Error::Io &&
                         error != Error::SessionStoreUnavailable;
  return hasReason ? fmt::format("{}: {}", sentence, errorMessage(error)) : std::string(sentence);
}

std::string describeError(Error error, std::string_view address) {
  if (commandError(error) == Error::UnsupportedSessionSchema)
    return fmt::format("session {} uses an unsupported session version", address);
  // Recovery works on whole sessions, so the agent part is cut off: "s1/helper" suggests `tarv
  // session recover s1`. Without a slash, the whole address is kept.
  if (commandError(error) == Error::InvalidSessionFormat) {
    return fmt::format("session {} is corrupt; run `tarv session recover {}`", address,
                       address.substr(0, address.find('/')));
  }
  return describeError(error);
}

Result<int> refuse(const CommandCall& call, bool json, Error error) {
  return refuse(call, json, errorName(commandError(error)), describeError(error));
}

// With JSON the failure goes to the normal output, where a script reads the answer; otherwise the
// message is sanitized first, as it may quote what the user typed.
Result<int> refuse(const CommandCall& call, bool json, std::string_view code, std::string_view message) {
  TRY(json ? output::printErrorLine(call.out, call.command.name, code, message)
           : commands::tellFailure(call, text::sanitized(message)));
  return commands::failed;
}

}  // namespace tarv::session_cli
