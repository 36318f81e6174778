/*
 * Cuts text into words in a form that can be compared. eachWord goes through the text one
 * character at a time, kindOf sorts each into a kind, and a word is a run of one kind. plain then
 * brings the word to its compared form, so it may be shorter than what stands in the text; the
 * place handed out with it is a byte offset into the original.
 */
#include "engine/tools/search_words.h"

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::savedSearch {
namespace {

// A letter joins its neighbours; a wordLetter is a word by itself.
enum class Kind : std::uint8_t { separator, digit, letter, wordLetter };

bool isWithin(char32_t point, std::initializer_list<std::pair<char32_t, char32_t>> ranges) {
  return std::ranges::any_of(
      ranges, [&](const auto& range) { return point >= range.first && point <= range.second; });
}

Kind kindOf(char32_t point) {
  if (point < 0x80) {
    const char c = static_cast<char>(point);
    return text::isDigit(c) ? Kind::digit : text::isLetter(c) ? Kind::letter : Kind::separator;
  }
  // General, CJK and full-width punctuation. Other characters beyond ASCII count as letters, which
  // keeps "Größe" whole but would also make a word of "。".
  if (isWithin(point, {{0x2000, 0x206f}, {0x3000, 0x303f}, {0xff00, 0xff0f}})) return Kind::separator;
  // Thai, Lao, Burmese, Khmer, Kana, Han
  const bool unspaced = isWithin(point, {{0x0e00, 0x0eff},
                                         {0x1000, 0x109f},
                                         {0x1780, 0x17ff},
                                         {0x3040, 0x30ff},
                                         {0x3400, 0x4dbf},
                                         {0x4e00, 0x9fff},
                                         {0xf900, 0xfaff},
                                         {0x20000, 0x3ffff}});
  return unspaced ? Kind::wordLetter : Kind::letter;
}

std::string plain(std::string_view written) {
  std::string word = text::lowered(written);
  // "files" becomes "file", while "class" and the short "bus" stay. Lowering comes first, so a
  // capital S goes too.
  if (word.size() >= 4 && word.ends_with('s') && word[word.size() - 2] != 's') word.pop_back();
  return word;
}

}  // namespace

void eachWord(std::string_view text, const std::function<void(std::size_t at, std::string word)>& take) {
  std::size_t begin = 0;
  Kind open = Kind::separator;
  const auto close = [&](std::size_t end) {
    if (open != Kind::separator) take(begin, plain(text.substr(begin, end - begin)));
    open = Kind::separator;
  };
  for (std::size_t at = 0; at < text.size();) {
    // A line break written as an escape.
    if (text[at] == '\\' && at + 1 < text.size() && std::string_view("nrt").contains(text[at + 1])) {
      // Both bytes are skipped; otherwise the n would stick to the next word, and "\nThe" would
      // give "nthe".
      close(at);
      at += 2;
      continue;
    }
    const utf8::Decoded character = utf8::decodeAt(text, at);
    const Kind kind = kindOf(character.point);
    // Two Han characters in a row are of the same kind, so the change of kind alone wouldn't part
    // them.
    if (kind != open || kind == Kind::wordLetter) {
      close(at);
      begin = at;
      open = kind;
    }
    at += character.length;
  }
  // The last word has no character after it that would close it.
  close(text.size());
}

}  // namespace tarv::savedSearch
