/*
 * Reads the client's lines on the calling thread and hands each to the dispatcher, until the input
 * ends, shutdown is asked for or a write fails. Then it closes the open requests, stops the prompt
 * and gives it five seconds.
 */
#include "engine/acp/serve/serve.h"

#include "engine/acp/options/options.h"
#include "engine/acp/serve/dispatch.h"
#include "engine/acp/serve/line_reader.h"
#include "engine/agent/run_support.h"

namespace tarv::acp {

Result<> serve(const native::Handle& input, output::Sink& out, const RunRequest& options,
               const CancelToken& stop, bool (*hasCommand)(std::string_view)) {
  AcpServer server(out, options);
  server.hasCommand = hasCommand;
  Dispatcher dispatcher(server);
  LineReader lines(input, stop);
  Result<> written;
  while (written && !dispatcher.shutdownAsked()) {
    constexpr std::int64_t pauseMs = 100;
    // Looks up every 100 ms while pickers are awaited; otherwise a finished update would have to
    // wait for the client's next line.
    while (server.pickers.awaited && !lines.waitForInput(pauseMs)) {
      if (!dispatcher.prompts().running()) deliverConfigUpdate(server);
    }
    const auto line = lines.next();
    if (!line) break;
    written = line->tooLong ? dispatcher.refuseLongLine(line->text) : dispatcher.take(line->text);
  }
  constexpr std::chrono::seconds grace{5};
  server.requests.close();
  dispatcher.prompts().close();
  // A tool that doesn't let go ends with the process. All that it did before is saved.
  if (!dispatcher.prompts().waitFor(grace)) {
    // A session exists here, since the wait only fails while a prompt runs.
    run::traceFinish(run::RunEnd::graceExpired, server.session->id());
    std::_Exit(0);
  }
  return written;
}

}  // namespace tarv::acp
