#include "engine/terminal/markdown/live_text.h"

#include <fmt/format.h>

#include "engine/base/text/text_width.h"

namespace tarv::terminal {
namespace {

// How many rows below its first one the text ends.
std::size_t rowsBelow(std::string_view text, std::size_t columns) {
  std::size_t row = 0, column = 0;
  for (std::size_t at = 0; at < text.size();) {
    if (const std::size_t end = text::skipEscapeSequence(text, at); end > at) {
      at = end;
      continue;
    }
    if (text[at] == '\n') {
      ++row;
      column = 0;
    } else if (text[at] == '\t') {
      column = std::min(column + 8 - column % 8, columns - 1);
    }
    const auto unit = text::nextGraphemeWidth(text, at);
    const auto width = static_cast<std::size_t>(unit.columns);
    if (column + width > columns) {
      ++row;
      column = 0;
    }
    column += width;
    at += unit.length;
  }
  return row;
}

// The escape sequences alone: they bring back the colours that the text ends with.
std::string sequencesOf(std::string_view text) {
  std::string out;
  for (std::size_t at = text.find('\x1b'); at != text.npos; at = text.find('\x1b', at)) {
    const std::size_t end = text::skipEscapeSequence(text, at);
    out += text.substr(at, end - at);
    at = end;
  }
  return out;
}

// How far two texts are the same, in whole characters and sequences.
std::size_t commonLength(std::string_view a, std::string_view b) {
  const auto differ = std::ranges::mismatch(a, b).in1;
  const auto common = static_cast<std::size_t>(differ - a.begin());
  std::size_t at = a.substr(0, common).rfind('\n') + 1;  // npos + 1 is 0
  for (;;) {
    std::size_t end = text::skipEscapeSequence(a, at);
    if (end == at) end += text::nextGraphemeWidth(a, at).length;
    if (end == at || end > common) return at;
    at = end;
  }
}

// The last lines, as many as fit: what has left the screen can't be changed any more.
std::string_view lastLines(std::string_view text, native::TerminalSize screen) {
  while (rowsBelow(text, screen.columns) >= screen.rows / 2) {
    const std::size_t end = text.find('\n');
    if (end == text.npos || end + 1 == text.size()) break;
    text.remove_prefix(end + 1);
  }
  return text;
}

}  // namespace

std::string LiveText::show(std::string_view settled, std::string_view open, native::TerminalSize screen) {
  std::string out;
  std::string wanted(settled);
  wanted += lastLines(open, screen);
  const std::size_t common = commonLength(shown_, wanted);
  const std::string_view obsolete = std::string_view(shown_).substr(common);
  const std::size_t line = std::string_view(wanted).substr(0, common).rfind('\n') + 1;
  if (sequencesOf(obsolete).size() == obsolete.size()) {
    if (!obsolete.empty()) out += sequencesOf(std::string_view(wanted).substr(line, common - line));
    out += std::string_view(wanted).substr(common);
  } else {
    const std::size_t rows = std::min<std::size_t>(
        rowsBelow(std::string_view(shown_).substr(line), screen.columns), screen.rows - 1u);
    out += '\r';
    if (rows > 0) fmt::format_to(std::back_inserter(out), "\x1b[{}A", rows);
    out.append("\x1b[J").append(std::string_view(wanted).substr(line));
  }
  shown_ = wanted.substr(settled.size());
  return out;
}

}  // namespace tarv::terminal
