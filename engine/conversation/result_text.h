// Tool outputs cut to what a model may read of them. Cuts never split a character.
#pragma once

#include <string>
#include <string_view>

namespace tarv::toolResults {

// The output, or a note in its place when it is no text.
std::string textOrBinaryNote(std::string output);

struct Capped {
  std::string text;
  bool truncated = false;
};

// Of a longer output its beginning and a note on the rest: `cap` bytes together, or the note alone. `label`
// says in it whose output it was: "web_fetch", "skill".
Capped capModelFacingResult(std::string_view label, std::string output, std::size_t cap);
// The same with the end of the output as well.
Capped truncateMiddle(std::string_view label, std::string output, std::size_t cap);

// Beginning and end with a mark between them, `cap` bytes at most.
std::string clipMiddle(std::string_view text, std::size_t cap);

// What the model reads of a text that was saved under a name: as much as fits into `cap` bytes, and the way
// to the rest.
std::string savedPreview(std::string_view handle, std::string_view text, std::size_t cap);
std::string previewBlock(std::string_view handle, std::uint64_t storedBytes, std::string_view preview);

}  // namespace tarv::toolResults
