#include "engine/cli/report.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/system/trace.h"
#include "engine/config/connections/provider_errors.h"

namespace tarv::cli {
namespace {

// What the shells report for a program that a hang-up (SIGHUP) or a closed pipe (SIGPIPE) ended.
constexpr int hungUp = 129;
constexpr int readerGone = 141;

std::string explain(Error error) {
  if (auto cause = connections::describeConfigError(error)) return std::move(*cause);
  if (auto advice = connections::runFailureText(error)) return std::move(*advice);
  return errorMessage(error);
}

}  // namespace

int reportError(Error error, output::Sink& err) {
  log::trace("cli", "the command ended with {}", errorName(error));
  if (error == Error::TerminalHungUp || error == Error::TerminalInputClosed) return hungUp;
  if (error == Error::OutputReaderGone) return readerGone;
  // Nobody can be told when this fails too.
  (void)err.write(fmt::format("tarv: {}\n", explain(error)));
  return 1;
}

}  // namespace tarv::cli
