// What the user's desktop does for us. Nothing here waits for the programs that it starts.
#pragma once

#include "engine/base/system/process.h"
#include "src/text/outcome.h"

namespace tarv::system {

// Shows the file in its folder. False when there is no program for that.
bool reveal_file(std::string_view path);

// Both are for the user to switch off: the preferences `notifications` and `sound`.
void show_notification(std::string_view title, std::string_view body);
void play_completion_sound();

// The machine doesn't go to sleep while the child lives. Nothing where that can't be had.
std::optional<process::Child> keep_awake();

// A WAV file: two rising notes.
std::string chime();

}  // namespace tarv::system
