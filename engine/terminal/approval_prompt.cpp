/*
 * Puts a yes-or-no question to the terminal and repeats it until the line read is a clear answer.
 * The terminal and cancellation checks come before anything is written, and waiting keys are
 * dropped before the question appears.
 */
#include "engine/terminal/approval_prompt.h"

#include <fmt/format.h>

#include "engine/base/system/system_error.h"
#include "engine/base/text/text.h"
#include "native/terminal.h"

namespace tarv::terminal {

Result<bool> askApproval(output::Sink& screen, std::string_view action, const CancelToken& cancel) {
  if (!native::isTerminal(native::StandardStream::input)) return fail(Error::PermissionPromptUnavailable);
  TRY(checkCancelled(cancel));
  native::dropTypedKeys();  // an answer of the model may have asked for them
  TRY(screen.write(fmt::format("tarv wants to run:\n  {}\n\n", action)));
  while (true) {
    TRY(screen.write("Approve? [y/N] "));
    const auto line = native::readLine(false, cancel);
    if (!line && line.error() == native::SystemError(ECANCELED)) {
      TRY(screen.write("\n"));
      return fail(Error::Cancelled);
    }
    if (!line && line.error() == native::SystemError(EIO)) return fail(Error::TerminalHungUp);
    // Without a line, be it for another error or an empty optional, the answer is empty and
    // refuses. " YES " agrees, "maybe" asks again.
    const std::string answer = line && *line ? text::lowered(text::trim(**line)) : "";
    if (answer == "y" || answer == "yes") return true;
    if (answer.empty() || answer == "n" || answer == "no") return false;
  }
}

}  // namespace tarv::terminal
