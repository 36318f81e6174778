// Lists what a file defines, to find what to read in a large one.
#include <fmt/format.h>

#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/code/definition_lines.h"
#include "engine/code/line_writer.h"
#include "engine/code/rows.h"
#include "engine/code/text_file.h"
#include "engine/tools/arguments.h"

namespace tarv::code_tools {
namespace {

constexpr std::string_view tool = "file_outline";
// The closing message says 400 in its own words and must follow mostEntries.
constexpr std::size_t mostEntries = 400, lineBudget = 160, deepestIndent = 12;

struct OutlineEntry {
  std::size_t number;
  std::size_t indent;  // in columns
  // A view into the file's content, which must outlive the outline.
  std::string_view text;
};

struct Outline {
  std::vector<OutlineEntry> entries;
  std::size_t lines = 0;
  bool more = false;  // there are more than mostEntries
};

std::size_t indentOf(std::string_view line) {
  std::size_t columns = 0;
  // A tab counts as four columns, so a tab and four spaces nest alike.
  for (const char c : line.substr(0, line.find_first_not_of(" \t"))) columns += c == '\t' ? 4 : 1;
  return columns;
}

// Goes on through the file after the last entry it keeps, since `lines` must count all of it.
// nextLine() shortens `content`, so what is left is the text after the line, where
// withParameters() finds the rest of a parameter list.
Outline outlineOf(std::string_view content, SourceLanguage language) {
  Outline outline;
  bool fenced = false;  // within the code of a Markdown file
  while (!content.empty()) {
    SourceLine line{.whole = nextLine(content)};
    ++outline.lines;
    line.trimmed = trimLine(line.whole);
    if (line.trimmed.empty() || outline.more) continue;
    if (language == SourceLanguage::markdown) {
      const bool fence = line.trimmed.starts_with("```") || line.trimmed.starts_with("~~~");
      if (fence) fenced = !fenced;
      if (fence || fenced) continue;
    }
    // Must outlive the line that withParameters() returns, which may point into it. The entry
    // itself is made from the unjoined `line`, so it shows just the first line of a long parameter
    // list.
    std::string joined;
    if (!isDefinitionLine(language, withParameters(language, line, content, joined))) continue;
    // Set by the 401st definition and not by the 400th, so a file with exactly 400 isn't called
    // cut.
    outline.more = outline.entries.size() == mostEntries;
    if (outline.more) continue;
    // "struct a {" becomes "struct a".
    const std::string_view text = line.trimmed.substr(0, line.trimmed.find_last_not_of(" \t{") + 1);
    outline.entries.push_back({outline.lines, indentOf(line.whole), text});
  }
  return outline;
}

struct FileOutline final : ToolRequest {
  std::string path;

  Result<ToolOutput> run(ToolContext& context) override {
    const auto file = readTextFile(context, tool, path);
    if (!file) return file.error();
    const SourceLanguage language = languageOfPath(file->path);
    const Outline outline = outlineOf(file->content, language);
    std::string text =
        fmt::format("[outline] {} ({}, {} lines, {}{} symbols)\n", xml::escaped(file->path),
                    languageName(language), outline.lines, outline.entries.size(), outline.more ? "+" : "");
    if (outline.entries.empty())
      text += "No functions, types, or headings found. Use read_file to read it.\n";
    // With no entries this is the end, which the loop then doesn't touch.
    const auto least = std::ranges::min_element(outline.entries, {}, &OutlineEntry::indent);
    for (const OutlineEntry& entry : outline.entries) {
      // Two columns of the file make one space: with a least indent of 0, a method at 4 gets 2.
      // Measuring from the least keeps an outline of wholly indented code at the left.
      const std::size_t depth = std::min((entry.indent - least->indent) / 2, deepestIndent);
      text += fmt::format("{:6}: {:{}}", entry.number, "", depth);
      writeClippedLine(text, entry.text, lineBudget);
    }
    if (outline.more)
      text += "... cut at 400 symbols; read_file with start_line shows the rest of the file.\n";
    return ToolOutput::success(std::move(text));
  }
};

}  // namespace

ParsedCall parseFileOutline(ToolContext&, std::string_view text) {
  tools::Arguments arguments(tool, text);
  auto request = std::make_unique<FileOutline>();
  request->path = arguments.text("path");
  if (text::isBlank(request->path)) arguments.refuseField("path", "must name a file");
  return arguments.answer(std::move(request));
}

}  // namespace tarv::code_tools
