// A command's saved output as the model reads it: runs like "[stdout]\nline one\x0a\n[/stdout]\n", one for
// each line.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::commandReplay {

// Whether a saved result's handle names a command's output.
bool isHandle(std::string_view handle);

// The bytes of the text from `startByte` (from 1) on. Errors: those of shell::ReplayReader.
Result<std::string> window(std::string_view sessionFolder, std::string_view handle, std::uint64_t startByte,
                           std::uint64_t byteCount);
// The runs that hold the text, 50 at most. InvalidQuery for a blank one.
Result<std::string> query(std::string_view sessionFolder, std::string_view handle, std::string_view text);

}  // namespace tarv::commandReplay
