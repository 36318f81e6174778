#include "engine/cli/report.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/home.h"
#include "engine/base/trace.h"

namespace tarv::cli {
namespace {

// What the shells report for a program that a hang-up (SIGHUP) or a closed pipe (SIGPIPE) ended.
constexpr int hungUp = 129;
constexpr int readerGone = 141;

std::string explain(Error error) {
  // LATER: errors of custom connections name the connection and its settings key.
  switch (error) {
    case Error::CodexModelNotSelected:
      return "no Codex model is selected; run `tarv provider codex` to choose one, or set a model for this "
             "run with --model or TARV_MODEL";
    case Error::GrokModelNotSelected:
      return "no Grok model is selected; run `tarv provider grok` to choose one, or set a model for this run "
             "with --model or TARV_MODEL";
    case Error::ConfiguredModelNotSelected:
      return fmt::format(
          "no model is selected for this connection; save one under \"models\" in {}/settings.json, or set a "
          "model for this run with --model or TARV_MODEL",
          home::homeWord());
    default:
      return errorMessage(error);
  }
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
