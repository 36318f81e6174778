// The name that a session has until the user gives it one.
#pragma once

#include "engine/conversation/input.h"

namespace tarv::sessions {

inline constexpr std::string_view untitled = "Untitled session";

struct DisplayTitle {
  std::string title;    // of the first line, eight words and 240 bytes at most
  std::string preview;  // the whole text, 240 bytes at most; empty when the title says all
};
// From a prompt. Nothing when it has no text to show.
std::optional<DisplayTitle> displayTitle(const UserInput& input);

}  // namespace tarv::sessions
