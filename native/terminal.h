// The terminal that the user sits at, when there is one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "native/cancel.h"
#include "native/errors.h"

namespace tarv::native {

enum class StandardStream : std::uint8_t { input, output, errorOutput };

bool isTerminal(StandardStream stream);
struct TerminalSize {
  std::uint16_t columns = 80, rows = 24;
};
// Of standard output's terminal, as it is now.
TerminalSize terminalSize();
// Whether standard output and standard error go to one place: a terminal, or a log of both.
bool outputsMeet();

// One line from standard input, without its line end; nothing when the input was closed instead. EIO: the
// terminal hung up. ECANCELED: the token was cancelled. A hidden line isn't shown while it is typed and
// leaves no copy in memory but the result.
Result<std::optional<std::string>> readLine(bool hidden, const CancelToken& cancel = {});

// Forgets what was typed before a question was there to be answered.
void dropTypedKeys();

}  // namespace tarv::native
