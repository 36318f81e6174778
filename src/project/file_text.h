// A file's text for the eyes: bounded, and in colours.
#pragma once

#include "src/text/highlight.h"

namespace tarv::project {

struct TextPreview {
  std::string text;
  bool truncated = false;  // the file is longer than what is shown
  std::string problem;     // in place of the text: "Binary file"
};
TextPreview read_text_preview(const std::string& path);

struct SourceLine {
  std::string text;
  std::vector<syntax::Token> tokens;
};
// As it is drawn: tabs as blanks, at most 400 characters, and a blank where there is nothing.
std::string display_line(std::string_view line);
std::vector<SourceLine> source_lines(std::string_view text, syntax::Language language, std::size_t most);

}  // namespace tarv::project
