/*
 * Feeds the pieces of an answer to the Markdown stream and hands the live text what is settled,
 * along with a preview of the unfinished end.
 */
#include "engine/terminal/markdown/answer_view.h"

namespace tarv::terminal {

std::string AnswerView::write(std::string_view text) {
  std::string settled;
  if (!inAnswer_) {
    text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
    if (text.empty()) return {};
    inAnswer_ = true;
    if (std::exchange(hasAnswers_, true)) settled = "\n";
  }
  stream_.feed(settled, text);
  // After makeRoom the preview has to be drawn again, even if this piece changed nothing.
  if (settled.empty() && !stream_.previewChanges() && !hidden_) return {};
  hidden_ = false;
  return live_.show(settled, stream_.preview());
}

std::string AnswerView::finish() {
  if (!std::exchange(inAnswer_, false)) return {};
  std::string rest;
  stream_.finish(rest);
  hidden_ = false;
  return live_.show(rest, {});
}

std::string AnswerView::makeRoom() {
  hidden_ = true;
  return live_.hide();
}

}  // namespace tarv::terminal
