#include "engine/commands/ask.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/ask_run.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/config/values/workspace_dirs.h"
#include "native/interrupts.h"
#include "native/terminal.h"

namespace tarv {
namespace {

bool showsColors(const AskOptions& options) {
  return !options.noColor && env::get("NO_COLOR").value_or("").empty() && env::get("TERM") != "dumb";
}

Result<int> reportMistake(const CommandCall& call, const ask::Mistake& mistake) {
  const AskFormat format = ask::requestedFormat(call);
  if (format != AskFormat::json) {
    TRY(call.err.write(fmt::format("tarv ask: {}\n", mistake.message)));
    if (mistake.status == commands::usageError) TRY(commands::writeUsageLine(call));
  }
  if (format != AskFormat::text) {
    const AskResult result{.exitCode = mistake.status, .error = std::string(errorName(mistake.code))};
    TRY(call.out.write(ask::writeResult(result, format == AskFormat::events)));
  }
  return mistake.status;
}

// The --add-dir that can't be had, and why.
std::optional<std::string> folderFailure(Error error, const GlobalFlags& flags) {
  const auto here = fs::realPath(".");
  for (const std::string& folder : flags.addDirs) {
    const auto found = workspaceDirs::resolveExisting(here.value_or("/"), folder);
    if (!found && found.error() == error)
      return fmt::format("--add-dir {}: {}", text::sanitized(folder), errorMessage(error));
  }
  return {};
}

// The sentence of `tarv ask` for a run that could not begin; nothing where the command line words the error.
std::optional<std::string> failureText(Error error, const AskOptions& options, const GlobalFlags& flags) {
  switch (error) {
    case Error::OneOffSessionNotResumable:
      return "subagent child sessions cannot be resumed directly; message the named agent from its parent "
             "session";
    case Error::SessionBusy:
      return "session busy: another tarv works in it; wait for its end, or leave out --resume";
    case Error::NoSavedSessions:
      return "no saved sessions for this workspace; leave out --resume to begin one";
    case Error::UnknownConfiguredProvider:
    case Error::InvalidProviderValue:
      return options.run.provider
                 ? connections::unknownProviderMessage(base::providerName(*options.run.provider))
                 : connections::describeConfigError(error);
    case Error::FileNotFound:
      if (fs::realPath(".")) return {};
      return "the folder that you are in no longer exists; change to another one";
    case Error::InvalidPath:
    case Error::PathNotFound:
    case Error::NotDirectory:
    case Error::PrimaryDirectory:
      return folderFailure(error, flags);
    default:
      return connections::runFailureText(error);
  }
}

bool isLostOutput(Error error) {
  return error == Error::OutputReaderGone || error == Error::OutputWriteFailed ||
         error == Error::TerminalHungUp || error == Error::TerminalInputClosed;
}

// For an error that the run has not told of itself. Where there are no words for it, it is handed on to the
// command line.
Result<> report(Error error, const AskOptions& options, const GlobalFlags& flags, AskOutput& output,
                AskResult& result) {
  if (isLostOutput(error)) return fail(error);
  result.exitCode = commands::failed;
  if (!result.error.empty()) return {};
  const bool isTold = error == Error::SessionConversionRefused;
  result.error = errorName(isTold ? Error::InvalidSessionFormat : error);
  if (isTold) return {};
  const auto text = failureText(error, options, flags);
  if (!text && options.format == AskFormat::text) return fail(error);
  output.failure(text ? *text : connections::describeConfigError(error).value_or(errorMessage(error)));
  return {};
}

// Runs to the end, or until a signal comes: its number, else 0.
Result<int> runToEnd(const AskOptions& options, const GlobalFlags& flags, AskOutput& output,
                     CancelSource& cancel, AskResult& result) {
  AskRun run(options, flags, output, cancel.token());
  const native::Interrupts interrupts([&] {
    cancel.cancel();
    run.noteCancel();
  });
  const auto done = run.run(result);
  const int signal = native::Interrupts::received();
  if (signal) {
    result.exitCode = 128 + signal;
  } else if (!done) {
    TRY(report(done.error(), options, flags, output, result));
  }
  return signal;
}

}  // namespace

Result<AskResult> ask::answer(const CommandCall& call, const AskOptions& options) {
  using native::StandardStream;
  const bool outIsTerminal = native::isTerminal(StandardStream::output);
  CancelSource cancel;
  AskOutput output(
      {.out = call.out,
       .err = call.err,
       .command = call.command.name,
       .format = options.format,
       .quiet = options.quiet,
       .outIsTerminal = outIsTerminal,
       .errIsTerminal = native::isTerminal(StandardStream::errorOutput),
       .together = native::outputsMeet(),
       .colors = showsColors(options),
       .rendersAnswers = outIsTerminal && !options.rawAnswer && env::get("TERM").value_or("dumb") != "dumb",
       .onLost = [&cancel] { cancel.cancel(); }});
  AskResult result;
  const int signal = TRY(runToEnd(options, call.flags, output, cancel, result));
  if (options.format != AskFormat::text) {
    output.fill(result);
    output.event(ask::writeResult(result, options.format == AskFormat::events));
    if (const Error lost = output.lost(); lost != Error::None) return fail(lost);
  }
  if (signal) native::endBySignal(signal);
  return result;
}

Result<int> runAsk(const CommandCall& call) {
  const auto options = ask::parseOptions(call);
  if (!options) return reportMistake(call, options.error());
  return TRY(ask::answer(call, *options)).exitCode;
}

}  // namespace tarv
