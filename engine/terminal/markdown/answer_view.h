// The answers of a run as a terminal shows them: rendered while they come, each in a paragraph of its own.
#pragma once

#include "engine/terminal/markdown/live_text.h"
#include "engine/terminal/markdown/markdown_stream.h"

namespace tarv::terminal {

// All of them return what the terminal is to be given.
class AnswerView {
 public:
  AnswerView(TerminalTheme theme, bool hyperlinks) : theme_(std::move(theme)), stream_(theme_, hyperlinks) {}
  AnswerView(const AnswerView&) = delete;
  AnswerView& operator=(const AnswerView&) = delete;

  std::string write(std::string_view text, native::TerminalSize screen);
  // The answer is complete; the cursor stands at the beginning of a line then.
  std::string finish(native::TerminalSize screen);
  // Others want to write: takes the unfinished end away, which the next call brings back.
  std::string makeRoom(native::TerminalSize screen);

 private:
  const TerminalTheme theme_;
  MarkdownStream stream_;
  LiveText live_;
  bool inAnswer_ = false;
  bool hasAnswers_ = false;
  bool hidden_ = false;
};

}  // namespace tarv::terminal
