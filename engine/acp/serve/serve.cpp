#include "engine/acp/serve/serve.h"

#include "engine/acp/serve/dispatch.h"
#include "engine/acp/serve/line_reader.h"

namespace tarv::acp {

Result<> serve(const native::Handle& input, output::Sink& out, const RunRequest& options,
               const CancelToken& stop) {
  AcpServer server(out, options);
  Dispatcher dispatcher(server);
  LineReader lines(input, stop);
  Result<> written;
  while (written && !dispatcher.shutdownAsked()) {
    const auto line = lines.next();
    if (!line) break;
    written = line->tooLong ? dispatcher.refuseLongLine(line->text) : dispatcher.take(line->text);
  }
  constexpr std::chrono::seconds grace{5};
  server.requests.close();
  dispatcher.prompts().close();
  // A tool that doesn't let go ends with the process. All that it did before is saved.
  if (!dispatcher.prompts().waitFor(grace)) std::_Exit(0);
  return written;
}

}  // namespace tarv::acp
