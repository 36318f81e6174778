// Text on a terminal whose end may still change. Only what differs is written again, so that nothing flickers
// and nothing stands there twice, whatever the terminal's size becomes.
#pragma once

#include <string>
#include <string_view>

#include "native/terminal.h"

namespace tarv::terminal {

class LiveText {
 public:
  // What brings `settled`, which stays, and then `open`, which the next call replaces, onto the screen. The
  // first call finds the cursor at the beginning of a line.
  std::string show(std::string_view settled, std::string_view open, native::TerminalSize screen);

 private:
  std::string shown_;  // of the text that may change
};

}  // namespace tarv::terminal
