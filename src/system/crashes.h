// Reports of earlier crashes: "crash-NUMBER.txt" in the home folder's `crashes`.
#pragma once

#include <optional>
#include <string>

namespace tarv::system {

// The path of the one with the highest number.
std::optional<std::string> latest_crash_report();

}  // namespace tarv::system
