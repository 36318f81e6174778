#include "src/ui/qt/faces.h"

#include <QFontMetricsF>
#include <QGlyphRun>
#include <QTextBoundaryFinder>
#include <QTextLayout>

#include "engine/base/utf8.h"

namespace tarv::ui {

namespace {

std::size_t bytes_between(const QString& string, qsizetype from, qsizetype to) {
  std::size_t bytes = 0;
  for (qsizetype i = from; i < to; i++) {
    const char16_t unit = string[i].unicode();
    // Each half of a surrogate pair counts two of the four bytes.
    bytes += unit < 0x80 ? 1 : unit < 0x800 ? 2 : (unit >= 0xD800 && unit < 0xE000) ? 2 : 3;
  }
  return bytes;
}

// As long as the text, whatever bytes it holds.
QString to_qt(std::string_view text) {
  if (utf8::isValid(text)) return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
  std::string readable(text);
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t length = utf8::decodeAt(text, at).length;
    if (length == 1 && (text[at] & 0x80)) readable[at] = '?';
    at += length;
  }
  return QString::fromStdString(readable);
}

QFont qt_font(const Font& font) {
  static const QStringList families[] = {{"Inter"},       {"JetBrains Mono"}, {"Lobster", "Lobster Two"},
                                         {"EB Garamond"}, {"League Spartan"}, {}};
  QFont out;
  QStringList names = families[static_cast<std::size_t>(font.family)];
  names << "Inter"
        << "Noto Sans"
        << "Noto Color Emoji";
  out.setFamilies(names);
  out.setPointSizeF(font.size * 0.75);  // of 96 dots an inch
  out.setWeight(static_cast<QFont::Weight>(font.weight));
  out.setItalic(font.italic);
  out.setHintingPreference(QFont::PreferNoHinting);
  return out;
}

std::pair<float, float> letter_at(const QTextLine& line, int unit, int count) {
  double left = std::numeric_limits<double>::infinity(), right = -left;
  for (const QGlyphRun& run : line.glyphRuns(unit, count)) {
    const QList<QPointF> places = run.positions(),
                         widths = run.rawFont().advancesForGlyphIndexes(run.glyphIndexes());
    for (qsizetype i = 0; i < places.size(); i++) {
      left = std::min(left, places[i].x() - line.x());
      right = std::max(right, places[i].x() - line.x() + widths[i].x());
    }
  }
  if (left > right) left = right = line.cursorToX(unit) - line.x();
  return {static_cast<float>(left), static_cast<float>(right)};
}

}  // namespace

std::uint32_t Faces::index_of(const QRawFont& font) {
  const auto found = std::ranges::find(faces_, font);
  if (found != faces_.end()) return static_cast<std::uint32_t>(found - faces_.begin());
  faces_.push_back(font);
  return static_cast<std::uint32_t>(faces_.size() - 1);
}

std::string Faces::upper_case(std::string_view text) {
  return to_qt(text).toUpper().toStdString();
}

std::vector<std::size_t> Faces::boundaries(std::string_view text, Boundary kind) {
  const QString string = to_qt(text);
  QTextBoundaryFinder finder(
      kind == Boundary::word ? QTextBoundaryFinder::Word : QTextBoundaryFinder::Grapheme, string);
  std::vector<std::size_t> out{0};
  std::size_t byte = 0;
  qsizetype unit = 0;
  for (qsizetype next = finder.toNextBoundary(); next >= 0; next = finder.toNextBoundary()) {
    byte += bytes_between(string, unit, next);
    unit = next;
    if (byte > out.back()) out.push_back(byte);
  }
  if (out.back() != text.size()) out.push_back(text.size());
  return out;
}

std::vector<Line> Faces::shape_with_qt(std::string_view text, const Font& font, std::span<const TextRun> runs,
                                       float width) {
  QString string = to_qt(text);
  string.replace('\n', ' ');
  std::vector<std::size_t> bytes(static_cast<std::size_t>(string.size()) + 1);
  for (qsizetype i = 0; i < string.size(); i++) {
    bytes[static_cast<std::size_t>(i) + 1] =
        bytes[static_cast<std::size_t>(i)] + bytes_between(string, i, i + 1);
  }
  const auto unit_of = [&](std::size_t byte) {
    return static_cast<int>(std::ranges::lower_bound(bytes, byte) - bytes.begin());
  };
  QTextLayout layout(string, qt_font(font));
  QTextOption option;
  option.setUseDesignMetrics(true);
  option.setWrapMode(width < 0    ? QTextOption::NoWrap
                     : width == 0 ? QTextOption::WordWrap
                                  : QTextOption::WrapAtWordBoundaryOrAnywhere);
  layout.setTextOption(option);
  QList<QTextLayout::FormatRange> formats;
  std::vector<int> ends{0};
  std::size_t at = 0;
  for (const TextRun& run : runs) {
    at = std::min(at + run.length, text.size());
    const int start = ends.back(), end = unit_of(at);
    ends.push_back(end);
    if (!run.font || start == end) continue;
    QTextLayout::FormatRange range{start, end - start, {}};
    range.format.setFont(qt_font(*run.font));
    formats.push_back(range);
  }
  ends.push_back(static_cast<int>(string.size()));  // what the runs leave over
  layout.setFormats(formats);
  layout.beginLayout();
  while (true) {
    QTextLine line = layout.createLine();
    if (!line.isValid()) break;
    line.setLineWidth(width < 0 ? 1e7 : std::max(1.0F, width));
  }
  layout.endLayout();

  const auto is_rtl = [](QChar c) { return c.direction() == QChar::DirR || c.direction() == QChar::DirAL; };
  const bool both_ways = std::ranges::any_of(string, is_rtl) && std::ranges::any_of(string, [](QChar c) {
                           return c.direction() == QChar::DirL || c.isDigit();
                         });
  const QFontMetricsF metrics(qt_font(font));
  const auto ascent = static_cast<float>(metrics.ascent()), descent = static_cast<float>(metrics.descent());
  std::vector<Line> out;
  for (int i = 0; i < std::max(1, layout.lineCount()); i++) {
    auto shaped = std::make_shared<ShapedLine>();
    if (layout.lineCount() == 0) {
      shaped->stops = {{0, 0}};
      shaped->ascent = ascent;
      shaped->descent = descent;
      out.push_back(shaped);
      break;
    }
    const QTextLine line = layout.lineAt(i);
    const int first = line.textStart(), last = first + line.textLength();
    shaped->start = bytes[static_cast<std::size_t>(first)];
    shaped->length = bytes[static_cast<std::size_t>(last)] - shaped->start;
    shaped->width = static_cast<float>(line.naturalTextWidth());
    // Those of the text's own font: an emoji doesn't move the line.
    shaped->ascent = ascent;
    shaped->descent = descent;
    const QPointF origin(line.x(), line.y() + line.ascent());
    for (std::size_t run = 0; run + 1 < ends.size(); run++) {
      const int from = std::max(first, ends[run]), to = std::min(last, ends[run + 1]);
      if (from >= to) continue;
      for (const QGlyphRun& glyphs : line.glyphRuns(from, to - from)) {
        const QList<quint32> indexes = glyphs.glyphIndexes();
        const QList<QPointF> positions = glyphs.positions();
        shaped->spans.push_back({index_of(glyphs.rawFont()), static_cast<std::uint32_t>(run),
                                 static_cast<std::uint32_t>(shaped->glyphs.size()),
                                 static_cast<std::uint32_t>(indexes.size())});
        for (qsizetype g = 0; g < indexes.size(); g++) {
          const QPointF p = positions[g] - origin;
          shaped->glyphs.push_back({indexes[g], static_cast<float>(p.x()), static_cast<float>(p.y())});
        }
      }
    }
    for (int unit = first; unit <= last; unit++) {
      if (unit < last && !layout.isValidCursorPosition(unit)) continue;
      shaped->stops.push_back(
          {static_cast<std::uint32_t>(bytes[static_cast<std::size_t>(unit)] - shaped->start),
           static_cast<float>(line.cursorToX(unit) - line.x())});
    }
    for (std::size_t i = 0; both_ways && i + 1 < shaped->stops.size(); i++) {
      const int unit = unit_of(shaped->start + shaped->stops[i].offset);
      shaped->letters.push_back(
          letter_at(line, unit, unit_of(shaped->start + shaped->stops[i + 1].offset) - unit));
    }
    shaped->is_rtl = string.isRightToLeft();
    out.push_back(shaped);
  }
  return out;
}

}  // namespace tarv::ui
