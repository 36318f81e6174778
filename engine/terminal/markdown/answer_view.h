// The answers of a run as a terminal shows them: rendered while they come, each in a paragraph of its own.
#pragma once

#include "engine/terminal/markdown/live_text.h"
#include "engine/terminal/markdown/markdown_stream.h"

namespace tarv::terminal {

// All of them return what the terminal is to be given.
class AnswerView {
 public:
  AnswerView(TerminalTheme theme, bool hyperlinks, ScreenSize size = native::terminalSize)
      : theme_(std::move(theme)), stream_(theme_, hyperlinks), live_(std::move(size)) {}
  AnswerView(const AnswerView&) = delete;
  AnswerView& operator=(const AnswerView&) = delete;

  std::string write(std::string_view text);
  // The answer is complete; the cursor stands at the beginning of a line then.
  std::string finish();
  // Others want to write: takes the unfinished end away, which the next call brings back.
  std::string makeRoom();

 private:
  const TerminalTheme theme_;
  MarkdownStream stream_;
  LiveText live_;
  bool inAnswer_ = false;
  bool hasAnswers_ = false;
  bool hidden_ = false;
};

}  // namespace tarv::terminal
