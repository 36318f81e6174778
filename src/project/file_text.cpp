/*
 * Reads the beginning of a file as valid text and turns text into lines ready to draw. Each line
 * is first brought into its display form and then coloured, so the tokens fit what is shown. Sizes
 * are bounded at each step, for the file, the line and the number of lines.
 */
#include "src/project/file_text.h"

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/text/outcome.h"
#include "src/text/words.h"

namespace tarv::project {

TextPreview read_text_preview(const std::string& path) {
  constexpr std::size_t most = 512 << 10, searched = 8000;
  const auto file = fs::openRegularFile(fs::here, path, {.followLinks = true, .severalLinks = true});
  if (!file) return {.problem = reason_of(file.error())};
  // One byte more than is shown tells a longer file from one that just fits: 524288 bytes are
  // whole, 524289 are truncated.
  std::string bytes(most + 1, '\0');
  const auto read = fs::readAllAt(*file, bytes, 0);
  if (!read) return {.problem = reason_of(read.error())};
  const bool truncated = *read > most;
  bytes.resize(std::min(*read, most));
  if (std::string_view(bytes).substr(0, searched).contains('\0')) return {.problem = i18n::tr("Binary file")};
  // The cut may fall inside a character, so the text is made valid only after it.
  return {.text = text::toValidUtf8(bytes), .truncated = truncated};
}

std::string display_line(std::string_view line) {
  constexpr std::size_t most = 400;
  std::string out;
  // A character has at most four bytes in UTF-8, so 1600 bytes are enough for 400 of them, and the
  // rest of a very long line is never copied.
  for (const char c : line.substr(0, 4 * most)) {
    if (c == '\t') {
      out += "    ";
    } else {
      out += c;
    }
  }
  out = words::first_chars(out, most);
  return out.empty() ? " " : out;
}

std::vector<SourceLine> source_lines(std::string_view text, syntax::Language language, std::size_t most) {
  std::vector<SourceLine> lines;
  // Carries what is open at a line's end into the next, so the text has to start where the file
  // does.
  syntax::LineState state;
  while (!text.empty() && lines.size() < most) {
    std::string_view line = text::next(text, '\n');
    if (line.ends_with('\r')) line.remove_suffix(1);
    std::string shown = display_line(line);
    std::vector<syntax::Token> tokens = syntax::highlight(shown, language, state);
    lines.push_back({.text = std::move(shown), .tokens = std::move(tokens)});
  }
  return lines;
}

}  // namespace tarv::project
