/*
 * Writes inline tokens as terminal sequences, and tells how much of an unfinished line can be
 * shown. Both begin with the same scan, so they agree on where a token starts. Footnote numbers
 * and hyperlink ids live in the writer and go on from one call to the next, so the order of the
 * calls shows in the output.
 */
#include "engine/terminal/markdown/inline_text.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::terminal {
namespace {

constexpr std::size_t longestProse = 32'768;  // a longer line is data

constexpr std::string_view underline = "\x1b[4m", noUnderline = "\x1b[24m";

// Emphasis within emphasis of its kind ends with the outer one.
class EmphasisWriter {
 public:
  EmphasisWriter(std::string& out, bool heading) : out_(out), heading_(heading) {}

  void open(Emphasis kind) {
    // Counted even where nothing is shown, so that opening and closing stay in balance.
    ++depth(kind);
    if (isShown(kind)) out_ += sequences(kind).first;
  }
  void close(Emphasis kind) {
    --depth(kind);
    if (!isShown(kind)) return;
    out_ += sequences(kind).second;
    // One end sequence switches the attribute off at every depth. In "**a **b** c**" the inner
    // close therefore turns bold on again for " c".
    if (depth(kind) > 0) out_ += sequences(kind).first;
  }

 private:
  static std::pair<std::string_view, std::string_view> sequences(Emphasis kind) {
    switch (kind) {
      case Emphasis::strong:
        return {"\x1b[1m", "\x1b[22m"};
      case Emphasis::italic:
        return {"\x1b[3m", "\x1b[23m"};
      case Emphasis::struck:
        return {"\x1b[9m", "\x1b[29m"};
    }
    return {};
  }
  int& depth(Emphasis kind) { return depths_[static_cast<std::size_t>(kind)]; }
  bool isShown(Emphasis kind) const { return kind != Emphasis::strong || !heading_; }

  std::string& out_;
  const bool heading_;
  // Indexed by the value of Emphasis: another kind needs another place here.
  std::array<int, 3> depths_{};
};

std::string withoutEscapes(std::string_view text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // "a\_b" becomes "a_b"; a backslash before a letter or at the end stays.
    if (text[i] == '\\' && i + 1 < text.size() && isMark(text[i + 1])) ++i;
    out += text[i];
  }
  return out;
}

// Text without blanks between its words may be cut between any two of these.
bool isIdeographic(char32_t point) {
  return (point >= 0x3000 && point < 0xa000 && point != 0x3099 && point != 0x309a) ||
         (point >= 0xac00 && point < 0xd7a4) || (point >= 0xff00 && point < 0xffe0);
}

// The last position in the text where a word has ended; 0 when there is none.
std::size_t lastWordEnd(std::string_view text) {
  char32_t after = 0;
  for (std::size_t at = text.size(); at > 0;) {
    // Goes back by whole characters; `end` lies behind the one being read. "one two" gives 3, the
    // blank itself. Of three ideographs in a row the last is held back, since nothing follows it
    // yet.
    const std::size_t end = at--;
    while (at > 0 && utf8::isContinuation(text[at])) --at;
    const char32_t point = utf8::decodeAt(text, at).point;
    if (point == ' ' || point == '\t') return at;
    if (isIdeographic(point) && isIdeographic(after)) return end;
    after = point;
  }
  return 0;
}

}  // namespace

void writeDim(std::string& out, std::string_view text) {
  out.append("\x1b[2m").append(text).append("\x1b[22m");
}

void writeStyled(std::string& out, const Style& style, std::string_view text) {
  style ? style.write(out, text) : writeDim(out, text);
}

void InlineWriter::write(std::string& out, std::string_view text, const Surroundings& around) {
  using Kind = InlineToken::Kind;
  // Goes out as it is, without a scan, so its marks and links are shown as written.
  if (text.size() > longestProse) {
    out += text;
    return;
  }
  const InlineText found = scanInline(text);
  EmphasisWriter emphasis(out, around.heading);
  for (const InlineToken& token : found.tokens) {
    switch (token.kind) {
      case Kind::text:
        out += token.text;
        break;
      case Kind::character:
        utf8::append(out, token.character);
        break;
      case Kind::code:
        writeCode(out, token.text);
        out += around.style;
        break;
      case Kind::link:
        writeLink(out, token.link);
        // writeLink ends by switching underlining off, which would also end that of the block
        // around it.
        if (around.underlined) out += underline;
        out += around.style;
        break;
      case Kind::footnote:
        writeDim(out, fmt::format("[{}]", notes_.numberOf(token.text)));
        break;
      case Kind::delimiters: {
        const DelimiterRun& run = found.runs[token.run];
        // Partners of what a run closes lie to its left, of what it opens to its right, so marks
        // without a partner are written in between.
        for (const Emphasis kind : run.closes) emphasis.close(kind);
        out.append(run.left, run.mark);
        for (const Emphasis kind : run.opens) emphasis.open(kind);
        break;
      }
    }
  }
}

void InlineWriter::writeCode(std::string& out, std::string_view code) {
  const Style& style = this->style(ThemeSlot::inlineCode);
  if (!style) {
    out.append("`").append(code).append("`");
    return;
  }
  // A full stop at the end is kept out of the link but written in the code style.
  const std::string_view address = code.ends_with('.') ? code.substr(0, code.size() - 1) : code;
  if (!hyperlinks_ || !isWebAddress(address)) return style.write(out, code);
  out += style.open;
  openHyperlink(out, {}, address);
  out.append(address).append("\x1b]8;;\x1b\\").append(code.substr(address.size())).append(style.close);
}

void InlineWriter::writeLink(std::string& out, const Link& link) {
  const Style& style = this->style(ThemeSlot::link);
  std::string text = link.isWritten ? std::string(link.text) : withoutEscapes(link.text);
  if (text.empty()) text = "image";
  if (hyperlinks_) openHyperlink(out, link.isMail ? "mailto:" : "", link.target);
  out.append(style.open).append(underline).append(link.isImage ? "▧ " : "").append(text);
  out.append(noUnderline).append(style.close);
  if (hyperlinks_) {
    out += "\x1b]8;;\x1b\\";
  } else if (text != link.target) {
    writeDim(out, fmt::format(" ({})", link.target));
  }
}

void InlineWriter::openHyperlink(std::string& out, std::string_view scheme, std::string_view target) {
  // Each link gets a new id: terminals treat cells with the same id and target as one link, and
  // neighbours would otherwise merge.
  fmt::format_to(std::back_inserter(out), "\x1b]8;id=tarv-{};{}{}\x1b\\", nextLink_++, scheme, target);
}

std::size_t settledLength(std::string_view text) {
  using Kind = InlineToken::Kind;
  const InlineText found = scanInline(text);
  std::size_t limit = std::min(found.undecided, text.size()), settled = 0, depth = 0;
  for (const InlineToken& token : found.tokens) {
    if (token.begin >= limit) break;
    if (token.kind == Kind::delimiters) {
      const DelimiterRun& run = found.runs[token.run];
      // Text to come may close this run and change the look of all behind it.
      if (run.canOpen && run.left > 0) break;
      // With more closes than opens the unsigned difference wraps, and adding it lowers the depth
      // as intended.
      depth += run.opens.size() - run.closes.size();
    } else if (token.kind == Kind::text && depth == 0) {
      const std::size_t end = lastWordEnd(token.text.substr(0, limit - token.begin));
      // In "say *hi* now" the first token settles 3 bytes. The last has its only word end at 0,
      // but its leading blank ends "*hi*", so 8 are settled.
      if (end > 0 || text::isSpace(token.text[0])) settled = token.begin + end;
    }
  }
  return settled;
}

}  // namespace tarv::terminal
