// A message of the user as the engine gets it.
#pragma once

#include "src/state/task.h"
#include "src/text/outcome.h"
#include "src/ui/images.h"

namespace tarv::app {

// Reads attached pictures: not for the main thread when there are any. Fails with the reason why one can't be
// sent.
Outcome<QueuedPrompt> compose_prompt(Message message, ui::ImageReader& images);

// The message again, from the one text that the engine makes of a prompt. The pictures are files by now.
Message read_prompt(std::string_view text, const std::vector<std::string>& pictures);

// Whether the engine takes it as one of its commands: "/compact", but not "/src/a.cpp".
bool is_command(const json::Array& blocks);

}  // namespace tarv::app
