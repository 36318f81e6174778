// The notes of an answer: numbered where the text first refers to them, listed at its end.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv::terminal {

class Footnotes {
 public:
  struct Note {
    std::string label;
    std::size_t number = 0;  // 0: nothing refers to it
    std::vector<std::string> lines = {};
  };

  std::size_t numberOf(std::string_view label);
  // The first text of a label counts.
  void define(std::string_view label, std::string_view text);
  // A further line of the note that was defined last.
  void goOn(std::string_view line);

  // Those that have a text: by their numbers, then those that nothing refers to.
  std::vector<Note> listed() const;
  bool empty() const { return notes_.empty(); }

 private:
  Note& find(std::string_view label);

  std::vector<Note> notes_;
  std::size_t lastNumber_ = 0;
  std::size_t growing_ = 0;  // 1 + the index of the note that further lines belong to
};

}  // namespace tarv::terminal
