/*
 * Shapes text into lines and keeps the results. Simple text is put together by Builder from words
 * that were shaped alone, so a changed line reshapes only its new words; other text goes to Qt in
 * whole paragraphs. shape_line() and shape_text() look in lines_ first, and Builder gets its words
 * from words_ through word(). Offsets are bytes throughout, and a line's start counts from the
 * start of the whole text.
 */
#include <QFontDatabase>

#include "src/ui/qt/faces.h"
#include "src/ui/qt/qt.h"

namespace tarv::ui {

namespace {

// Bytes of text whose shapes are kept; a shape takes some 20 times as much.
constexpr std::size_t most_kept = 512 << 10;
constexpr std::size_t longest_word = 256;  // bytes

// Values by text. When there are many, those that were not used lately go.
template <class Value>
class Cache {
 public:
  // Good until the next call.
  template <class Make>
  const Value& get(const std::string& key, Make&& make) {
    // Entries live in two generations, and a hit in the young one is the quick way.
    if (const auto found = young_.find(key); found != young_.end()) return found->second;
    // A key above 64 KiB would push out too much else, so its value goes into latest_, which the
    // next such call overwrites.
    if (key.size() > most_kept / 8) return latest_ = make();
    bytes_ += key.size();
    // Once the young keys pass 256 KiB they become the old ones, and the former old ones are
    // dropped. Each generation holds at most half of most_kept, so both together stay within it.
    if (bytes_ > most_kept / 2) {
      old_ = std::move(young_);
      young_.clear();
      bytes_ = key.size();
    }
    // A value found among the old is copied to the young, so what is still in use survives the
    // next change.
    const auto kept = old_.find(key);
    return young_.emplace(key, kept != old_.end() ? kept->second : make()).first->second;
  }

 private:
  std::unordered_map<std::string, Value> young_, old_;
  std::size_t bytes_ = 0;  // of the young ones' keys
  Value latest_;           // too large to keep
};

template <class T>
void append_bytes(std::string& key, const T& value) {
  key.append(reinterpret_cast<const char*>(&value), sizeof value);
}

void append_font(std::string& key, const Font& font) {
  append_bytes(key, font.size);
  append_bytes(key, font.weight);
  // Family and slant share a byte: family 3 in italic gives 3 * 2 + 1 = 7.
  key += static_cast<char>(static_cast<int>(font.family) * 2 + font.italic);
}

// Of the runs only length and font go in, so texts whose runs differ in, say, strikethrough share
// one entry.
std::string key_of(std::string_view text, const Font& font, std::span<const TextRun> runs, float width) {
  std::string key;
  key.reserve(text.size() + 16 + runs.size() * 16);
  append_font(key, font);
  append_bytes(key, width);
  for (const TextRun& run : runs) {
    append_bytes(key, run.length);
    if (run.font) append_font(key, *run.font);
  }
  key += text;
  return key;
}

// Latin, Greek and Cyrillic stand from left to right, letter by letter: words can be shaped one by one.
bool is_simple(std::string_view text) {
  for (std::size_t i = 0; i < text.size(); i++) {
    const auto c = static_cast<unsigned char>(text[i]);
    // Goes by UTF-8 lead bytes; those that continue a character are below 0xC0 and pass. An é
    // written as C3 A9 is simple, but e followed by the combining accent CC 81 is not.
    if (c < 0xCC || (c > 0xCD && c < 0xD6)) continue;  // up to Cyrillic, but for combining marks
    if (c == 0xE2 && i + 2 < text.size()) {
      const auto d = static_cast<unsigned char>(text[i + 1]);
      const auto e = static_cast<unsigned char>(text[i + 2]);
      // U+2010 to U+2027: an em dash, E2 80 94, passes, while the line separator U+2028, E2 80 A8,
      // does not.
      if (d == 0x80 && e >= 0x90 && e < 0xA8) {  // dashes, quotes, dots
        i += 2;
        continue;
      }
    }
    return false;
  }
  return true;
}

class QtText : public Faces {
 public:
  void add_fonts(const std::vector<std::string>& paths) override {
    for (const std::string& path : paths) QFontDatabase::addApplicationFont(QString::fromStdString(path));
  }

  // The width -1 stands for no limit, in the key as in shape_with_qt(). The line is returned by
  // value, since the cached entry is good only until the next call.
  Line shape_line(std::string_view text, const Font& font, std::span<const TextRun> runs) override {
    return lines_
        .get(key_of(text, font, runs, -1),
             [&] {
               if (is_simple(text)) {
                 Builder builder(*this, font, runs);
                 // With infinite width nothing is wrapped, so the whole text lands in one line.
                 builder.add_text(text, 0, std::numeric_limits<float>::infinity());
                 return std::vector<Line>{builder.finish(text.size())};
               }
               return shape_with_qt(text, font, runs, -1);
             })
        .front();
  }

  std::vector<Line> shape_text(std::string_view text, const Font& font, std::span<const TextRun> runs,
                               float width) override {
    return lines_.get(key_of(text, font, runs, width), [&] {
      std::vector<Line> out;
      // `<=` gives an empty last part its line as well. "one\n\ntwo\n" has 9 bytes, and its parts
      // start at 0, 4, 5 and 9, which makes four lines; an empty text gives one.
      for (std::size_t start = 0; start <= text.size();) {
        const std::size_t end = std::min(text.find('\n', start), text.size());
        const std::string_view part = text.substr(start, end - start);
        const std::vector<TextRun> part_runs = cut_runs(runs, start, end);
        std::vector<Line> lines;
        if (is_simple(part)) {
          Builder builder(*this, font, part_runs);
          lines = builder.wrap(part, width);
        } else {
          lines = shape_with_qt(part, font, part_runs, width);
        }
        for (const Line& line : lines) {
          // The first paragraph starts at 0, so its lines need no shift and are shared as they
          // are.
          if (start == 0) {
            out.push_back(line);
            continue;
          }
          // Lines may be shared with others, so the shift is made in a copy.
          auto moved = std::make_shared<ShapedLine>(*line);
          moved->start += start;
          out.push_back(std::move(moved));
        }
        start = end + 1;
      }
      return out;
    });
  }

 private:
  static std::vector<TextRun> cut_runs(std::span<const TextRun> runs, std::size_t start, std::size_t end) {
    std::vector<TextRun> out;
    std::size_t at = 0;
    for (TextRun run : runs) {
      // Clamping both ends leaves the overlap with the paragraph: runs of 3 and 5 bytes cut to [2,
      // 6) become 1 and 3.
      const std::size_t a = std::clamp(at, start, end), b = std::clamp(at + run.length, start, end);
      at += run.length;
      run.length = b - a;
      out.push_back(run);  // also empty ones: glyphs refer to runs by number
    }
    return out;
  }

  // Puts lines together from words that are shaped once.
  class Builder {
   public:
    // Font and runs are only referred to and have to outlive the builder.
    Builder(QtText& system, const Font& font, std::span<const TextRun> runs)
        : system_(system), font_(font), runs_(runs) {}

    // Adds [from, text.size()) as far as it fits; gives where it stopped.
    std::size_t add_text(std::string_view text, std::size_t from, float width) {
      std::size_t at = from;
      while (at < text.size()) {
        const std::size_t end = word_end(text, at);
        // A word may hold several runs.
        std::vector<std::pair<Line, std::uint32_t>> parts;
        // `total` counts the blanks at the word's end, `visible` doesn't. With 90 taken, a word of
        // 9 and a blank of 3 fit into 100, though the line is then 102 wide.
        float total = 0, visible = 0;
        for (std::size_t part = at; part < end;) {
          const auto [run, run_end] = run_at(part);
          const std::size_t part_end = std::min(end, run_end);
          const Line& shaped = system_.word(text.substr(part, part_end - part),
                                            run < runs_.size() && runs_[run].font ? *runs_[run].font : font_);
          // Copied, since the next call of word() may drop the cached entry that `shaped` refers
          // to.
          parts.emplace_back(shaped, run);
          visible = total + shaped->ink_width;
          total += shaped->width;
          part = part_end;
        }
        // The 0.01 allows for rounding in sums of floats, so that text fits into a width that was
        // measured from it.
        if (line_->width + visible > width + 0.01F) {
          // The line already has a word, so this one starts the next. Only a first word that is
          // too wide by itself is cut, and with a width of 0 or less it is put in whole.
          if (at > from) return at;
          if (!parts.empty() && visible > width && width > 0) return add_split(text, at, parts, width);
        }
        // `at` moves on after each part, so the next part's stops get the right offset in the
        // line.
        for (const auto& [shaped, run] : parts) add(*shaped, run, at - from), at += shaped->length;
      }
      return at;
    }

    std::vector<Line> wrap(std::string_view text, float width) {
      std::vector<Line> out;
      std::size_t at = 0;
      // Runs at least once, so an empty paragraph still gives a line. add_text() takes at least
      // one character each time, so the loop ends.
      do {
        const std::size_t end = add_text(text, at, width);
        // Has to come before finish(), which hands the line over and puts an empty one in its
        // place.
        line_->start = at;
        out.push_back(finish(end - at));
        at = end;
      } while (at < text.size());
      return out;
    }

    Line finish(std::size_t length) {
      line_->length = length;
      // add() leaves out the stop at each word's end, so the end of the line gets its own here.
      line_->stops.push_back({static_cast<std::uint32_t>(length), line_->width});
      // A line without words is as high as a blank in the base font.
      if (line_->ascent == 0) {
        const Line& blank = system_.word(" ", font_);
        line_->ascent = blank->ascent;
        line_->descent = blank->descent;
      }
      return std::exchange(line_, std::make_shared<ShapedLine>());
    }

   private:
    // A word takes the blanks after it along; a hyphen between letters ends one too. What is longer than any
    // line is shaped in parts: Qt takes four times as long for twice the letters.
    static std::size_t word_end(std::string_view text, std::size_t at) {
      std::size_t end = at;
      while (end < text.size() && text[end] != ' ' && text[end] != '\t' && text[end] != '\n') {
        end++;
        // Cuts only after an ASCII byte, so no UTF-8 sequence is torn; a word of other letters
        // runs on past the limit until one comes.
        if (end - at >= longest_word && (static_cast<unsigned char>(text[end - 1]) & 0x80) == 0) return end;
        // "well-known" is split into "well-" and "known"; "a-1" stays whole, as does "-x", where
        // the hyphen comes first.
        if (text[end - 1] == '-' && end - at > 1 && end < text.size() &&
            std::isalpha(static_cast<unsigned char>(text[end])))
          return end;
      }
      while (end < text.size() && (text[end] == ' ' || text[end] == '\t' || text[end] == '\n')) end++;
      return end;
    }

    // Gives the run that holds the byte and where that run ends. Empty runs are passed over: with
    // lengths 2, 0 and 3, byte 2 belongs to the third run, which ends at 5. Past all runs comes an
    // index one too high, which callers take as the base font.
    std::pair<std::uint32_t, std::size_t> run_at(std::size_t offset) const {
      std::size_t end = 0;
      for (std::uint32_t i = 0; i < runs_.size(); i++) {
        end += runs_[i].length;
        if (offset < end) return {i, end};
      }
      return {static_cast<std::uint32_t>(runs_.size()), std::string::npos};
    }

    void add(const ShapedLine& word, std::uint32_t run, std::size_t offset) {
      const float x = line_->width;
      for (GlyphSpan span : word.spans) {
        span.run = run;
        // Glyph numbers in the word count from 0, so they are moved behind the line's own. This
        // has to happen before the glyphs are appended below.
        span.first += static_cast<std::uint32_t>(line_->glyphs.size());
        // Glyphs of neighbouring words lie next to each other, so spans of the same face and run
        // can be joined.
        if (!line_->spans.empty() && line_->spans.back().face == span.face &&
            line_->spans.back().run == run) {
          line_->spans.back().count += span.count;
        } else {
          line_->spans.push_back(span);
        }
      }
      for (Glyph glyph : word.glyphs) {
        glyph.x += x;
        line_->glyphs.push_back(glyph);
      }
      // The last stop is left out: the next word's first one stands at the same place, or finish()
      // adds it.
      for (std::size_t i = 0; i + 1 < word.stops.size(); i++) {
        line_->stops.push_back(
            {word.stops[i].offset + static_cast<std::uint32_t>(offset), word.stops[i].x + x});
      }
      line_->width += word.width;
      line_->ascent = std::max(line_->ascent, word.ascent);
      line_->descent = std::max(line_->descent, word.descent);
    }

    // A word wider than the line is cut where the line ends.
    std::size_t add_split(std::string_view text, std::size_t at,
                          const std::vector<std::pair<Line, std::uint32_t>>& parts, float width) {
      const std::size_t from = at;
      for (const auto& [shaped, run] : parts) {
        if (line_->width + shaped->width <= width) {
          add(*shaped, run, at - from);
          at += shaped->length;
          continue;
        }
        std::size_t cut = 0;
        // Takes the last stop that still fits. With stops at 0, 7, 14 and 21 and 15 left, the cut
        // comes at 14, after two letters.
        for (const Stop& stop : shaped->stops) {
          if (line_->width + stop.x <= width) cut = stop.offset;
        }
        // Without this, a width below one character would take nothing and wrap() would never end.
        if (cut == 0 && at == from) {  // at least one character a line
          cut = shaped->stops.size() > 1 ? shaped->stops[1].offset : shaped->length;
        }
        if (cut > 0) {
          const Font& font = run < runs_.size() && runs_[run].font ? *runs_[run].font : font_;
          // The piece is shaped anew instead of taking glyphs out of the longer word.
          add(*system_.word(text.substr(at, cut), font), run, at - from);
        }
        return at + cut;
      }
      return at;
    }

    QtText& system_;
    const Font& font_;
    std::span<const TextRun> runs_;
    std::shared_ptr<ShapedLine> line_ = std::make_shared<ShapedLine>();
  };

  // Shapes a word alone, without runs or width in the key, so it serves each line and run with the
  // same font. The result is good only until the next call.
  const Line& word(std::string_view text, const Font& font) {
    std::string key;
    append_font(key, font);
    key += text;
    return words_.get(key, [&] {
      auto shaped = std::make_shared<ShapedLine>(*shape_with_qt(text, font, {}, -1).front());
      // Blanks at its end may hang over the end of a line.
      std::size_t ink = text.size();
      while (ink > 0 && (text[ink - 1] == ' ' || text[ink - 1] == '\n')) ink--;
      // The last stop counts the blanks at the end, which the next word has to stand behind;
      // ink_width ends before them.
      shaped->width = shaped->stops.back().x;
      shaped->ink_width = shaped->x_for_index(ink);
      return Line(std::move(shaped));
    });
  }

  Cache<std::vector<Line>> lines_;
  // Apart from lines_, because words are looked up while an entry of lines_ is being made.
  Cache<Line> words_;
};

}  // namespace

std::unique_ptr<TextSystem> make_qt_text() {
  return std::make_unique<QtText>();
}

}  // namespace tarv::ui
