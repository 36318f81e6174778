/*
 * Keeps one entry for each label, made by a reference or a definition, whichever comes first.
 * Numbers follow the order of first references.
 */
#include "engine/terminal/markdown/footnotes.h"

namespace tarv::terminal {

Footnotes::Note& Footnotes::find(std::string_view label) {
  const auto found = std::ranges::find(notes_, label, &Note::label);
  return found != notes_.end() ? *found : notes_.emplace_back(std::string(label));
}

std::size_t Footnotes::numberOf(std::string_view label) {
  Note& note = find(label);
  if (!note.number) note.number = ++lastNumber_;
  return note.number;
}

void Footnotes::define(std::string_view label, std::string_view text) {
  Note& note = find(label);
  // An index outlasts growth of the vector, where a pointer would not. A second definition of a
  // label sets 0, so the lines that follow it are dropped too.
  growing_ = note.lines.empty() ? static_cast<std::size_t>(&note - notes_.data()) + 1 : 0;
  if (growing_) note.lines.emplace_back(text);
}

void Footnotes::goOn(std::string_view line) {
  if (growing_) notes_[growing_ - 1].lines.emplace_back(line);
}

std::vector<Footnotes::Note> Footnotes::listed() const {
  std::vector<Note> found;
  std::ranges::copy_if(notes_, std::back_inserter(found),
                       [](const Note& note) { return !note.lines.empty(); });
  std::ranges::stable_sort(found, {}, [](const Note& note) { return note.number - 1; });  // 0 comes last
  return found;
}

}  // namespace tarv::terminal
