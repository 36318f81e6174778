/*
 * Finds the last stop of the whole line that leaves room for the dots, then shapes that start of
 * the text anew with the dots added.
 */
#include "src/ui/cut_text.h"

namespace tarv::ui {

Line cut_text(const ShapedLine& full, std::string_view text, const Font& font, std::span<const TextRun> runs,
              float width, TextSystem& system) {
  constexpr std::string_view dots = "…";
  const float room = width - system.shape_line(dots, font)->width;
  // In leftward text x falls as offsets grow, so the used width counts from the right.
  const bool leftward = full.stops.size() > 1 && full.stops.front().x > full.stops.back().x;
  std::size_t end = 0;
  for (const Stop& stop : full.stops) {
    if ((leftward ? full.width - stop.x : stop.x) > room) break;
    end = stop.offset;
  }
  while (end > 0 && text[end - 1] == ' ') end--;

  // The dots look like what they stand behind.
  std::vector<TextRun> kept;
  for (std::size_t start = 0; const TextRun& run : runs) {
    kept.push_back(run);
    // Lengths are in bytes, so the last kept run also takes the dots' three.
    if (start + run.length >= end) {
      kept.back().length = end - start + dots.size();
      break;
    }
    start += run.length;
  }
  return system.shape_line(std::string(text.substr(0, end)).append(dots), font, kept);
}

}  // namespace tarv::ui
