/*
 * Shapes text with QTextLayout into lines of glyphs, caret stops and, where both directions mix,
 * the extent of each letter. Qt counts in UTF-16 units and callers in UTF-8 bytes, so everything
 * rests on to_qt() keeping the byte length and on the table in Laid that leads from one to the
 * other. shape_with_qt() lays out the whole text once, then fills each line through add_glyphs()
 * and add_stops(). Fonts met on the way are gathered in faces_, and glyph spans name them by
 * index.
 */
#include "src/ui/qt/faces.h"

#include <QFontMetricsF>
#include <QGlyphRun>
#include <QTextBoundaryFinder>
#include <QTextLayout>

#include "engine/base/text/utf8.h"

namespace tarv::ui {

namespace {

// Counts the UTF-8 bytes of the units from `from` up to, not including, `to`: é is one unit and 2
// bytes, € one unit and 3, an emoji of two units 2 + 2.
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
  // Qt would put U+FFFD for a bad byte, three bytes for one, and shift all later offsets. A
  // question mark takes exactly one: a, FF, b becomes a?b.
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

// The left and right edge, from the line's left, of all glyphs that `count` units give. A base at
// 10 with advance 6 and a mark at 12 with advance 0 give 10 to 16. Units without a glyph leave
// left above right and get an empty extent at their caret.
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

// Fonts are only appended, so an index handed out before stays right.
std::uint32_t Faces::index_of(const QRawFont& font) {
  const auto found = std::ranges::find(faces_, font);
  if (found != faces_.end()) return static_cast<std::uint32_t>(found - faces_.begin());
  faces_.push_back(font);
  return static_cast<std::uint32_t>(faces_.size() - 1);
}

std::string Faces::upper_case(std::string_view text) {
  return to_qt(text).toUpper().toStdString();
}

// Ascending offsets without repeats, from 0 to the length of the text: aé gives 0, 1, 3 by
// grapheme, and an empty text just 0.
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

// Qt's layout of a text, with what leads from its UTF-16 units to our bytes.
struct Faces::Laid {
  // Has to stay ahead of `bytes` and `layout`, which are built from it.
  QString string;
  std::vector<std::size_t> bytes;  // before each unit, and in all
  std::vector<int> run_ends{0};    // in units, from the first run's start on
  QTextLayout layout;
  bool both_ways = false;  // letters stand to the right and to the left of those before them

  Laid(std::string_view text, const Font& font, std::span<const TextRun> runs, float width);
  // A byte within a character leads to the unit after it: é€ has `bytes` 0, 2, 5, so byte 2 gives
  // unit 1 and byte 3 gives unit 2.
  int unit_of(std::size_t byte) const {
    return static_cast<int>(std::ranges::lower_bound(bytes, byte) - bytes.begin());
  }
};

Faces::Laid::Laid(std::string_view text, const Font& font, std::span<const TextRun> runs, float width)
    : string(to_qt(text).replace('\n', ' ')),
      bytes(static_cast<std::size_t>(string.size()) + 1),
      layout(string, qt_font(font)) {
  for (qsizetype i = 0; i < string.size(); i++) {
    bytes[static_cast<std::size_t>(i) + 1] =
        bytes[static_cast<std::size_t>(i)] + bytes_between(string, i, i + 1);
  }
  QTextOption option;
  option.setUseDesignMetrics(true);
  // Width 0 is laid out 1 px wide and breaks only between words, so lines get as narrow as the
  // words allow; a positive width may also break a word that doesn't fit.
  option.setWrapMode(width < 0    ? QTextOption::NoWrap
                     : width == 0 ? QTextOption::WordWrap
                                  : QTextOption::WrapAtWordBoundaryOrAnywhere);
  layout.setTextOption(option);
  QList<QTextLayout::FormatRange> formats;
  std::size_t at = 0;
  for (const TextRun& run : runs) {
    // Runs that reach past the text are cut: 5 ASCII bytes with runs of 2 and 10 give run_ends 0,
    // 2, 5, and then 5 again for the rest, which is empty.
    at = std::min(at + run.length, text.size());
    const int start = run_ends.back(), end = unit_of(at);
    run_ends.push_back(end);
    if (!run.font || start == end) continue;
    QTextLayout::FormatRange range{start, end - start, {}};
    range.format.setFont(qt_font(*run.font));
    formats.push_back(range);
  }
  run_ends.push_back(static_cast<int>(string.size()));  // what the runs leave over
  layout.setFormats(formats);
  layout.beginLayout();
  for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine())
    line.setLineWidth(width < 0 ? 1e7 : std::max(1.0F, width));
  layout.endLayout();

  const auto is_rtl = [](QChar c) { return c.direction() == QChar::DirR || c.direction() == QChar::DirAL; };
  // Digits are asked for by themselves: Qt doesn't count them as DirL, yet they run left to right
  // within Arabic.
  both_ways = std::ranges::any_of(string, is_rtl) && std::ranges::any_of(string, [](QChar c) {
                return c.direction() == QChar::DirL || c.isDigit();
              });
}

void Faces::add_glyphs(const Laid& text, const QTextLine& line, ShapedLine& out) {
  const int first = line.textStart(), last = first + line.textLength();
  const QPointF origin(line.x(), line.y() + line.ascent());
  for (std::size_t run = 0; run + 1 < text.run_ends.size(); run++) {
    // The part of the run on this line: with run_ends 0, 2, 5 and a line of units 1 to 3, run 0
    // gives unit 1 and run 1 gives units 2 and 3.
    const int from = std::max(first, text.run_ends[run]), to = std::min(last, text.run_ends[run + 1]);
    if (from >= to) continue;
    for (const QGlyphRun& glyphs : line.glyphRuns(from, to - from)) {
      const QList<quint32> indexes = glyphs.glyphIndexes();
      const QList<QPointF> positions = glyphs.positions();
      // A run can give several spans, as when a fallback font steps in. Text past the last run
      // gets the number after it.
      out.spans.push_back({index_of(glyphs.rawFont()), static_cast<std::uint32_t>(run),
                           static_cast<std::uint32_t>(out.glyphs.size()),
                           static_cast<std::uint32_t>(indexes.size())});
      for (qsizetype g = 0; g < indexes.size(); g++) {
        const QPointF p = positions[g] - origin;
        out.glyphs.push_back({indexes[g], static_cast<float>(p.x()), static_cast<float>(p.y())});
      }
    }
  }
}

void Faces::add_stops(const Laid& text, const QTextLine& line, ShapedLine& out) {
  const int first = line.textStart(), last = first + line.textLength();
  for (int unit = first; unit <= last; unit++) {
    // The end of the line is always a stop; elsewhere, places inside a grapheme are passed over.
    if (unit < last && !text.layout.isValidCursorPosition(unit)) continue;
    out.stops.push_back({static_cast<std::uint32_t>(text.bytes[static_cast<std::size_t>(unit)] - out.start),
                         static_cast<float>(line.cursorToX(unit) - line.x())});
  }
  // One extent fewer than there are stops. Without mixed directions `letters` stays empty.
  for (std::size_t i = 0; text.both_ways && i + 1 < out.stops.size(); i++) {
    const int unit = text.unit_of(out.start + out.stops[i].offset);
    out.letters.push_back(letter_at(line, unit, text.unit_of(out.start + out.stops[i + 1].offset) - unit));
  }
}

std::vector<Line> Faces::shape_with_qt(std::string_view text, const Font& font, std::span<const TextRun> runs,
                                       float width) {
  const Laid laid(text, font, runs, width);
  const QFontMetricsF metrics(qt_font(font));
  ShapedLine empty;
  // Those of the text's own font: an emoji doesn't move the line.
  empty.ascent = static_cast<float>(metrics.ascent());
  empty.descent = static_cast<float>(metrics.descent());
  std::vector<Line> out;
  for (int i = 0; i < laid.layout.lineCount(); i++) {
    const QTextLine line = laid.layout.lineAt(i);
    const auto first = static_cast<std::size_t>(line.textStart()),
               last = first + static_cast<std::size_t>(line.textLength());
    auto shaped = std::make_shared<ShapedLine>(empty);
    // Set before add_stops(), which counts its offsets from here.
    shaped->start = laid.bytes[first];
    shaped->length = laid.bytes[last] - shaped->start;
    shaped->width = static_cast<float>(line.naturalTextWidth());
    shaped->is_rtl = laid.string.isRightToLeft();
    add_glyphs(laid, line, *shaped);
    add_stops(laid, line, *shaped);
    out.push_back(std::move(shaped));
  }
  // Callers get at least one line, with a stop at 0.
  if (out.empty()) {
    empty.stops = {{0, 0}};
    out.push_back(std::make_shared<ShapedLine>(std::move(empty)));
  }
  return out;
}

}  // namespace tarv::ui
