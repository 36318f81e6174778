/*
 * Finds out which emphasis marks belong together. readDelimiters judges by the characters on both
 * sides whether a run can open or close; pairDelimiters then goes through the runs from left to
 * right with a stack of openers and joins each closer with the nearest one that fits. The outcome
 * is kept in the runs themselves.
 */
#include "engine/terminal/markdown/emphasis.h"

#include "engine/base/text/text_width.h"
#include "engine/base/text/utf8.h"

namespace tarv::terminal {
namespace {

bool isBlank(char32_t point) {
  return point == ' ' || point == '\t' || point == '\n' || point == '\f' || point == '\r' || point == 0xa0 ||
         point == 0x1680 || (point >= 0x2000 && point <= 0x200a) || point == 0x202f || point == 0x205f ||
         point == 0x3000;
}

char32_t pointBefore(std::string_view text, std::size_t position) {
  // The beginning of the text counts as a blank, so marks there can open.
  if (position == 0) return ' ';
  std::size_t begin = position - 1;
  while (begin > 0 && utf8::isContinuation(text[begin])) --begin;
  return utf8::decodeAt(text, begin).point;
}

// CommonMark's "rule of three" keeps "*a**b*" from falling apart.
bool mayPair(const DelimiterRun& opener, const DelimiterRun& closer) {
  if (opener.mark != closer.mark) return false;
  if (opener.mark == '~' || (!opener.canClose && !closer.canOpen)) return true;
  // In "*a**b*" the first two runs add up to 3 and do not pair; the last "*" then passes over "**"
  // and finds the first.
  return (opener.length + closer.length) % 3 != 0 || (opener.length % 3 == 0 && closer.length % 3 == 0);
}

void join(DelimiterRun& opener, DelimiterRun& closer) {
  const std::size_t marks = opener.left >= 2 && closer.left >= 2 ? 2 : 1;
  const Emphasis kind = opener.mark == '~' ? Emphasis::struck
                        : marks == 2       ? Emphasis::strong
                                           : Emphasis::italic;
  // Pairs form from the inside out. "***a***" is joined as strong, then as italic, so opens holds
  // italic, strong and closes holds strong, italic.
  opener.opens.insert(opener.opens.begin(), kind);
  closer.closes.push_back(kind);
  opener.left -= marks;
  closer.left -= marks;
}

}  // namespace

DelimiterRun readDelimiters(std::string_view text, std::size_t position) {
  const char mark = text[position];
  const std::size_t end = std::min(text.find_first_not_of(mark, position), text.size());
  const char32_t before = pointBefore(text, position);
  const char32_t after = end < text.size() ? utf8::decodeAt(text, end).point : ' ';
  const bool markBefore = text::isPunctuation(before), markAfter = text::isPunctuation(after);
  const bool left = !isBlank(after) && (!markAfter || isBlank(before) || markBefore);
  const bool right = !isBlank(before) && (!markBefore || isBlank(after) || markAfter);
  const bool inWord = mark == '_';  // snake_case is no emphasis
  return {.mark = mark,
          .length = end - position,
          .canOpen = left && (!inWord || !right || markBefore),
          .canClose = right && (!inWord || !left || markAfter)};
}

void pairDelimiters(std::vector<DelimiterRun>& runs) {
  std::vector<std::size_t> openers;
  // Where no opener was found for a closer, none is looked for again: a long line stays cheap.
  std::map<std::tuple<char, bool, std::size_t>, std::size_t> searched;
  for (std::size_t i = 0; i < runs.size(); ++i) {
    DelimiterRun& closer = runs[i];
    // The key holds what mayPair asks of a closer besides its position, so a later closer with the
    // same key may skip the openers before `bottom`.
    std::size_t& bottom = searched[{closer.mark, closer.canOpen, closer.length % 3}];
    while (closer.canClose && closer.left > 0) {
      std::size_t at = openers.size();
      while (at > 0 && openers[at - 1] >= bottom && !mayPair(runs[openers[at - 1]], closer)) --at;
      if (at == 0 || openers[at - 1] < bottom) {
        bottom = i;
        break;
      }
      join(runs[openers[at - 1]], closer);
      // Openers above the partner are dropped, as pairs may not cross. The partner stays while it
      // has marks left.
      openers.resize(runs[openers[at - 1]].left > 0 ? at : at - 1);
    }
    if (closer.canOpen && closer.left > 0) openers.push_back(i);
  }
}

}  // namespace tarv::terminal
