// Writes the text of a block for the terminal: emphasis, code, links, footnotes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/terminal/markdown/footnotes.h"
#include "engine/terminal/markdown/inline_scan.h"
#include "engine/terminal/themes/theme.h"

namespace tarv::terminal {

// What the block around a text does to it.
struct Surroundings {
  std::string_view style = {};  // comes back after each piece with a style of its own
  bool underlined = false;
  bool heading = false;  // bold already
};

class InlineWriter {
 public:
  // `hyperlinks`: the terminal makes links of them; else the address follows the text.
  InlineWriter(const TerminalTheme& theme, bool hyperlinks) : theme_(&theme), hyperlinks_(hyperlinks) {}

  void write(std::string& out, std::string_view text, const Surroundings& around = {});

  const Style& style(ThemeSlot slot) const { return (*theme_)[slot]; }
  Footnotes& notes() { return notes_; }
  const Footnotes& notes() const { return notes_; }

 private:
  void writeCode(std::string& out, std::string_view code);
  void writeLink(std::string& out, const Link& link);
  void openHyperlink(std::string& out, std::string_view scheme, std::string_view target);

  const TerminalTheme* theme_;
  bool hyperlinks_;
  std::uint32_t nextLink_ = 1;
  Footnotes notes_;
};

// How much of an unfinished line can be shown already: whole words that nothing to come makes look different.
std::size_t settledLength(std::string_view text);

void writeDim(std::string& out, std::string_view text);
// In the style, or dim where the theme has none for it.
void writeStyled(std::string& out, const Style& style, std::string_view text);

}  // namespace tarv::terminal
