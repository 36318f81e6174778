// For commands that wait for the network or for a person.
#pragma once

#include "engine/base/cancel.h"
#include "native/interrupts.h"

namespace tarv::commands {

// Runs the work to its end. A signal that asks the command to stop cancels its token; once the work has ended
// in good order, the process ends as the signal would have ended it.
template <class Work>
Result<int> runInterruptibly(Work&& work) {
  CancelSource cancel;
  const auto run = [&]() -> Result<int> {
    const native::Interrupts interrupts([&cancel] { cancel.cancel(); });
    return work(cancel.token());
  };
  const Result<int> done = run();
  if (const int signal = native::Interrupts::received()) native::endBySignal(signal);
  return done;
}

}  // namespace tarv::commands
