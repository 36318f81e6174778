// A report of a crash, left for the next start.
#pragma once

#include <string>

namespace tarv::native {

// When a signal ends this process, FOLDER/crash-SECONDS.txt gets `head`, the thread, the signal and the calls
// that led there. The folder must exist by then. Signals that something else handles already are left to it.
void reportCrashes(const std::string& folder, const std::string& head);

}  // namespace tarv::native
