// Signals that ask a command to end: Ctrl-C, a closed terminal, a stop from outside.
#pragma once

#include <functional>
#include <thread>

#include "native/handle.h"

namespace tarv::native {

// Tells of the first such signal, on a thread of its own, so that the command can end in good order. A second
// one ends the process at once. One at a time; signals that are ignored stay so.
class Interrupts {
 public:
  explicit Interrupts(std::function<void()> onSignal);
  ~Interrupts();
  Interrupts(const Interrupts&) = delete;

  // The signal that came; 0: none did.
  static int received();

 private:
  Handle wake_;
  std::jthread watcher_;
};

// Ends this process the way the signal would have, so that a script around it ends too.
[[noreturn]] void endBySignal(int signal);

}  // namespace tarv::native
