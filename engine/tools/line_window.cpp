/*
 * Chooses the lines of a content that fit one answer and writes them out with numbers and notes.
 * selectLines() keeps views into the content, so the content must live until formatContent() has
 * run. Both must get the same window: numbers are counted from its start, and lines are cut only
 * when they are written.
 */
#include "engine/tools/line_window.h"

#include <fmt/format.h>

#include "engine/base/text/utf8.h"

namespace tarv::readFile {
namespace {

constexpr std::size_t maxAnswerBytes = 256u << 10;
constexpr std::string_view cutNote = "... (line truncated)";

std::size_t digits(std::uint64_t number) {
  return fmt::formatted_size("{}", number);
}

}  // namespace

LineSelection selectLines(std::string_view content, const LineWindow& window) {
  LineSelection selection;
  std::size_t answerBytes = 0, width = 0;
  bool full = false;
  // The loop goes on when the answer is full, because `total` must count every line. A last line
  // feed opens no further line.
  while (!content.empty()) {
    const std::size_t end = std::min(content.find('\n'), content.size());
    const std::string_view line = content.substr(0, end);
    content.remove_prefix(std::min(end + 1, content.size()));
    const std::uint64_t number = ++selection.total;
    if (number < window.start || full) continue;
    // Only a line beyond the count sets `truncated`: with a count of 400, a text of 400 lines is
    // shown without it.
    if (selection.lines.size() == window.count) {
      selection.truncated = full = true;
      continue;
    }
    const bool cut = line.size() > window.lineBytes;
    const std::size_t newWidth = std::max(width, digits(number));
    answerBytes += (newWidth - width) * selection.lines.size() + newWidth + 2 +
                   (cut ? window.lineBytes + cutNote.size() : line.size());
    width = newWidth;
    if (answerBytes > maxAnswerBytes) {
      selection.truncated = full = true;
      continue;
    }
    if (cut && selection.cutLine == 0) selection.cutLine = number;
    selection.lines.push_back(line);
  }
  return selection;
}

std::string formatContent(std::string_view path, const LineSelection& selection, const LineWindow& window,
                          bool complete) {
  std::string text = fmt::format("<path>{}</path>\n<content>\n", path);
  auto out = std::back_inserter(text);
  const std::size_t shown = selection.lines.size();
  if (shown == 0 && selection.total != 0 && selection.total < window.start) {
    if (complete) {
      fmt::format_to(out, "... [start_line {} is beyond end of file; total lines {}]\n", window.start,
                     selection.total);
    } else {
      fmt::format_to(out,
                     "... [read_file reads only the first {} MiB of this file, up to line {}; for line {}, "
                     "use shell, such as sed -n]\n",
                     maxReadBytes >> 20, selection.total, window.start);
    }
  }
  const std::size_t width = digits(window.start + shown - 1);
  for (std::size_t i = 0; i < shown; ++i) {
    const std::string_view line = selection.lines[i];
    fmt::format_to(out, "{:<{}}\t{}{}\n", window.start + i, width, utf8::prefix(line, window.lineBytes),
                   line.size() > window.lineBytes ? cutNote : "");
  }
  if (selection.cutLine) {
    fmt::format_to(out,
                   "... [lines end here at {} bytes; shell shows the rest: sed -n {}p FILE | cut -b{}-]\n",
                   window.lineBytes, selection.cutLine, window.lineBytes + 1);
  }
  // A window can reach the end and still leave out the beginning: of 500 lines, 400 are shown from
  // 101 on without `truncated`, and the note comes because the start is not 1.
  const bool whole = complete && shown == selection.total && window.start == 1;
  if (selection.truncated || (shown != 0 && !whole)) {
    if (complete) {
      fmt::format_to(out, "... [showing {} of {} lines; use start_line/line_count to read more.]\n", shown,
                     selection.total);
    } else {
      fmt::format_to(out, "... [showing {} of at least {} lines; file snapshot was capped before EOF.]\n",
                     shown, selection.total);
    }
  }
  return text += "</content>";
}

}  // namespace tarv::readFile
