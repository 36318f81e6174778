// Text on a terminal whose end may still change. Only what differs is written again, so that nothing flickers
// and nothing stands there twice, whatever the terminal's size becomes.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "native/terminal.h"

namespace tarv::terminal {

// Asked only where it matters: the terminal may have changed, and to ask takes longer than to render a word.
using ScreenSize = std::function<native::TerminalSize()>;

class LiveText {
 public:
  explicit LiveText(ScreenSize size) : size_(std::move(size)) {}

  // What brings `settled`, which stays, and then `open`, which the next call replaces, onto the screen. The
  // first call finds the cursor at the beginning of a line.
  std::string show(std::string_view settled, std::string_view open);
  // Takes the open text away until the next call of `show`. One that is taller than the screen stays, and
  // goes on below what is written meanwhile.
  std::string hide();

 private:
  ScreenSize size_;
  std::string shown_;  // of the text that may change
  std::string open_;   // all of it
  std::string left_;   // its beginning, which stands further up
};

}  // namespace tarv::terminal
