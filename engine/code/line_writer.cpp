/*
 * Writes one line of text for an answer, sanitized between its tabs and, when asked, clipped
 * between characters.
 */
#include "engine/code/line_writer.h"

#include "engine/base/text/display_text.h"
#include "engine/base/text/utf8.h"

namespace tarv::code_tools {

void writeSafeText(std::string& out, std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  while (!line.empty()) {
    const std::size_t tab = line.find('\t');
    text::writeSanitized(out, line.substr(0, tab));
    if (tab == line.npos) return;
    out += '\t';
    line.remove_prefix(tab + 1);
  }
}

void writeClippedLine(std::string& out, std::string_view line, std::size_t budget) {
  // The budget applies before sanitizing, so the text that is written can come out longer.
  const std::string_view kept = utf8::prefix(line, budget);
  writeSafeText(out, kept);
  if (kept.size() < line.size()) out += "...";
  out += '\n';
}

}  // namespace tarv::code_tools
