// The fonts that shaped glyphs refer to, and what Qt shapes with them. For the files of this folder.
#pragma once

#include <QRawFont>

#include "src/ui/text_system.h"

class QTextLine;

namespace tarv::ui {

class Faces : public TextSystem {
 public:
  const QRawFont& face(std::uint32_t index) const { return faces_[index]; }
  std::vector<std::size_t> boundaries(std::string_view text, Boundary kind) override;
  std::string upper_case(std::string_view text) override;

 protected:
  // Text of any script, at Qt's pace. Without a width (-1) in one line.
  std::vector<Line> shape_with_qt(std::string_view text, const Font& font, std::span<const TextRun> runs,
                                  float width);

 private:
  struct Laid;
  std::uint32_t index_of(const QRawFont& font);
  void add_glyphs(const Laid& text, const QTextLine& line, ShapedLine& out);
  static void add_stops(const Laid& text, const QTextLine& line, ShapedLine& out);

  std::vector<QRawFont> faces_;
};

}  // namespace tarv::ui
