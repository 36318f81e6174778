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

// The length without the ends of styles that end the text: a longer text has them later.
std::size_t visibleLength(std::string_view text) {
  while (text.ends_with('m')) {
    const std::size_t begin = text.rfind('\x1b');
    if (begin == text.npos || text::skipEscapeSequence(text, begin) != text.size()) break;
    text = text.substr(0, begin);
  }
  return text.size();
}

// The last lines, as many as fit: what has left the screen can't be changed any more. Several go at once, so
// that most new lines leave the others where they are.
std::string_view lastLines(std::string_view text, const native::TerminalSize& screen) {
  while (rowsBelow(text, screen.columns) >= screen.rows / 2) {
    for (int i = 0; i <= screen.rows / 8; ++i) {
      const std::size_t end = text.find('\n');
      if (end == text.npos || end + 1 == text.size()) return text;
      text.remove_prefix(end + 1);
    }
  }
  return text;
}

}  // namespace

std::string LiveText::show(std::string_view settled, std::string_view open) {
  std::string out;
  std::string wanted(settled);
  wanted += open;
  const std::string_view left = std::string_view(left_).substr(0, visibleLength(left_));
  if (!left.empty() && wanted.starts_with(left)) {
    const std::size_t next = left.size() + (wanted.size() > left.size() && wanted[left.size()] == ' ');
    wanted = sequencesOf(left) + wanted.substr(next);
  }
  const std::size_t settledSize = wanted.size() - std::min(wanted.size(), open.size());
  if (open.contains('\n')) {
    const std::string lines(lastLines(std::string_view(wanted).substr(settledSize), size_()));
    wanted.replace(settledSize, wanted.npos, lines);
  }
  if (!settled.empty()) left_.clear();
  open_ = open;
  const std::size_t visible = visibleLength(shown_);
  if (wanted.starts_with(shown_)) {
    out = wanted.substr(shown_.size());
  } else if (wanted.starts_with(std::string_view(shown_).substr(0, visible))) {
    const std::size_t line = std::string_view(wanted).substr(0, visible).rfind('\n') + 1;  // npos + 1 is 0
    out = sequencesOf(std::string_view(wanted).substr(line, visible - line)) + wanted.substr(visible);
  } else {
    const auto differ = std::ranges::mismatch(shown_, wanted).in1;
    const std::size_t line = std::string_view(shown_.begin(), differ).rfind('\n') + 1;
    const native::TerminalSize screen = size_();
    const std::size_t rows = rowsBelow(std::string_view(shown_).substr(line), screen.columns);
    out = '\r';
    if (rows > 0) out += fmt::format("\x1b[{}A", std::min<std::size_t>(rows, screen.rows - 1u));
    out.append("\x1b[J").append(std::string_view(wanted).substr(line));
  }
  shown_ = wanted.substr(settledSize);
  return out;
}

std::string LiveText::hide() {
  const native::TerminalSize screen = size_();
  if (open_.contains('\n') || rowsBelow(shown_, screen.columns) < screen.rows) return show({}, {});
  left_ = std::exchange(open_, {});
  shown_.clear();
  return "\n";
}

}  // namespace tarv::terminal
