// Shaping of text: which glyphs stand where. Offsets are UTF-8 bytes.
#pragma once

#include "src/ui/style.h"

namespace tarv::ui {

// A stretch of text with a look of its own.
struct TextRun {
  std::size_t length = 0;
  std::optional<Font> font;
  std::optional<Color> color;
  Color background;
  bool underline = false;
  bool strikethrough = false;
  bool operator==(const TextRun&) const = default;
};

struct Glyph {
  std::uint32_t index;
  float x, y;  // from the line's left end and its baseline
};

// Glyphs of one face in one run.
struct GlyphSpan {
  std::uint32_t face;
  std::uint32_t run;
  std::uint32_t first, count;
};

struct Stop {
  std::uint32_t offset;  // from the line's start
  float x;
};

struct ShapedLine {
  std::size_t start = 0, length = 0;  // within the text, without the line break
  float width = 0;
  float ink_width = 0;  // without the blanks at its end; set for words only
  float ascent = 0, descent = 0;
  bool is_rtl = false;  // it begins at its right end
  std::vector<Glyph> glyphs;
  std::vector<GlyphSpan> spans;
  std::vector<Stop> stops;  // the caret's places by offset; the last one is the line's end
  // Only where both reading directions meet: the left and right end of each stop's letter.
  std::vector<std::pair<float, float>> letters;

  float x_for_index(std::size_t offset) const;
  // Where the text between two offsets stands: left and right ends, several where reading directions meet.
  std::vector<std::pair<float, float>> stretches(std::size_t from, std::size_t to) const;
  std::size_t closest_index(float x) const;
};

using Line = std::shared_ptr<const ShapedLine>;

enum class Boundary : std::uint8_t { grapheme, word };

class TextSystem {
 public:
  virtual ~TextSystem() = default;
  // Adds fonts from files, beside those of the system.
  virtual void add_fonts(const std::vector<std::string>& paths) = 0;
  // One line; a line break ends nothing and shows nothing.
  virtual Line shape_line(std::string_view text, const Font& font, std::span<const TextRun> runs = {}) = 0;
  // The text in lines no wider than `width`; at least one. With a width of 0 each word has a line of its own.
  virtual std::vector<Line> shape_text(std::string_view text, const Font& font, std::span<const TextRun> runs,
                                       float width) = 0;
  // The starts of the text's grapheme clusters or word segments, and its end.
  virtual std::vector<std::size_t> boundaries(std::string_view text, Boundary kind) = 0;
  virtual std::string upper_case(std::string_view text) = 0;
};

}  // namespace tarv::ui
