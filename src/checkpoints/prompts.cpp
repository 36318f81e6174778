/*
 * Finds the prompt that began each turn by comparing texts without their white space. The marks
 * are placed in order from the front and once more from the back, and a pair counts when both
 * passes agree; a turn that could belong to several prompts gets none.
 */
#include "src/checkpoints/prompts.h"

#include "engine/base/text/utf8.h"
#include "src/ui/unicode.h"

namespace tarv::checkpoints {

namespace {

std::string without_white_space(std::string_view text) {
  std::string out;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t length = utf8::decodeAt(text, at).length;
    const std::string_view character = text.substr(at, length);
    if (!ui::trim_white_space(character).empty()) out += character;
    at += length;
  }
  return out;
}

// Both without white space. A few letters stand in many a message.
bool fits(std::string_view mark, std::string_view prompt) {
  constexpr std::size_t telling = 8;
  // The mark "goon" has to be the whole prompt and isn't found in "Isitgoodtogoon?", while
  // "Mendthelock", with its 11 bytes, may follow other text.
  return mark.size() < telling ? mark == prompt : prompt.contains(mark);
}

using Places = std::vector<std::optional<std::size_t>>;

// Gives each mark the first prompt after that of the mark before it.
Places place(const std::vector<std::string>& marks, const std::vector<std::string>& prompts) {
  Places places;
  std::size_t next = 0;
  for (const std::string& mark : marks) {
    std::size_t at = next;
    while (at < prompts.size() && !fits(mark, prompts[at])) at++;
    places.push_back(at < prompts.size() ? std::optional(at) : std::nullopt);
    // A mark without a prompt uses none up, so the next one searches from the same place.
    if (at < prompts.size()) next = at + 1;
  }
  return places;
}

}  // namespace

std::string prompt_mark(std::string_view prompt) {
  constexpr std::size_t length = 80;
  const std::string text = without_white_space(prompt);
  std::size_t end = 0;
  // Steps over whole characters, so that the cut doesn't fall inside one: 80 times ü are 160
  // bytes.
  for (std::size_t i = 0; i < length; i++) end += utf8::decodeAt(text, end).length;
  return text.substr(0, end);
}

std::map<std::size_t, std::uint64_t> find_prompts(const Turns& turns,
                                                  const std::vector<std::string>& prompts) {
  std::vector<std::string> shown, marks;
  for (const std::string& prompt : prompts) shown.push_back(without_white_space(prompt));
  std::vector<std::uint64_t> numbers;
  for (const auto& [ord, turn] : turns) {
    const auto is_its = [&](const std::string& prompt) { return fits(turn.prompt, prompt); };
    if (turn.prompt.empty() || std::ranges::none_of(shown, is_its)) continue;
    marks.push_back(turn.prompt);
    numbers.push_back(ord);
  }
  // Certain is what comes out the same from both ends.
  const Places first = place(marks, shown);
  std::ranges::reverse(marks);
  std::ranges::reverse(shown);
  const Places last = place(marks, shown);
  std::map<std::size_t, std::uint64_t> out;
  for (std::size_t i = 0; i < first.size(); i++) {
    const auto mirrored = last[last.size() - 1 - i];
    // Places from the back are turned round before comparing. One turn "go on" and two such
    // prompts: the front gives 0, the back 2 - 1 - 0 = 1, so it stays out.
    if (first[i] && mirrored && *first[i] == shown.size() - 1 - *mirrored) out[*first[i]] = numbers[i];
  }
  return out;
}

}  // namespace tarv::checkpoints
