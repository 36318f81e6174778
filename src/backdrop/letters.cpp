/*
 * Turns a scene into rows of characters. For each cell below the free strip at the top, wave() and
 * landscape() tell how dark and how covered the point is, and letter_at() picks a blank, a sparkle
 * or a letter of fitting weight. Chance comes from hashes of row and column, so the same scene
 * gives the same letters, and nothing is kept between calls.
 */
#include "src/backdrop/letters.h"

#include <cmath>

#include "src/backdrop/sky.h"

namespace tarv::backdrop {

namespace {

constexpr std::string_view ramp = " =+xX0S8#@";
constexpr int most_columns = 360, most_rows = 70;

float smooth(float t) {
  t = std::clamp(t, 0.0F, 1.0F);
  return t * t * (3 - 2 * t);
}

// From 0 to 1, always the same for a number.
float random(std::uint32_t v) {
  v = (v ^ (v >> 16)) * 0x7FEB352DU;
  v ^= v >> 16;
  // At most 0.999, so an index made from 9 * random() stays below 9.
  return static_cast<float>(v % 1000) / 1000;
}

bool sparkles(const Scene& scene, ui::Point at) {
  const auto distance = [&](const Touch& touch) {
    return std::hypot(at.x - touch.at.x, at.y - touch.at.y) / scene.frame.height;
  };
  // The spot shrinks from a tenth of the frame's height to nothing in 0.7 seconds. The ring below
  // grows by 0.75 heights a second: after one second it lies between 0.675 and 0.825.
  if (scene.pointer && distance(*scene.pointer) < 0.1F * (1 - scene.pointer->age / 0.7F)) return true;
  return scene.press && std::abs(distance(*scene.press) - 0.75F * scene.press->age) < 0.075F;
}

char letter_at(const Scene& scene, float x, float y, ui::Point at, std::uint32_t seed) {
  const float side = 2 * x - 1;
  const auto [shade, cover] = landscape(side, wave(side, y, scene.angle));
  // The limit falls with the cover and further down the frame: in the middle it drops from y = 0.3
  // and is zero at 0.53, at the sides at 0.63.
  if (random(seed) > 0.78F * std::sqrt(cover) * smooth((0.1F * side * side + 0.53F - y) / 0.23F)) return ' ';
  if (sparkles(scene, at))
    return ramp[1 + static_cast<std::size_t>(9 * random(scene.tick * 0xBD827375U + seed))];
  // Shade is at least 0.24, so the weight is at least 1.4 and blanks come from the test above.
  // Shade 0.62 with both draws at 0.5 gives 6.7, rounded to 7: '8'.
  const float weight =
      10 * shade + 2.4F * random(seed + 0x7B04E6EAU) + 0.65F * random(seed + 0x38875A5FU) - 1;
  return ramp[static_cast<std::size_t>(std::clamp(std::lround(weight), 0L, 9L))];
}

}  // namespace

Letters draw_letters(const Scene& scene) {
  const auto count = [](float length, float each, int most) {
    return std::clamp(static_cast<int>(std::ceil(length / each)), 1, most);
  };
  const int columns = count(scene.frame.width, column_width, most_columns);
  Letters out{{}, count(scene.frame.height, row_height, most_rows)};
  constexpr float top = 20;  // of the landscape, stays free
  // Rounds 0.64 of the rows up, just past where letter_at() runs out: 50 rows give 32.
  for (int k = 0; k < (16 * out.row_count + 24) / 25; k++) {
    const float y = (static_cast<float>(k) + 0.5F) / static_cast<float>(out.row_count);
    const float place = scene.origin.y + y * scene.frame.height;
    std::string text(static_cast<std::size_t>(columns), ' ');
    // Rows in the free strip are still added, as blanks, since a row's index tells where it
    // stands.
    for (int c = 0; c < columns && place >= top; c++) {
      const float x = (static_cast<float>(c) + 0.5F) / static_cast<float>(columns);
      const std::uint32_t seed =
          static_cast<std::uint32_t>(k) * 0x2E0CEE55U + static_cast<std::uint32_t>(c) * 0x77E8DA57U;
      text[static_cast<std::size_t>(c)] =
          letter_at(scene, x, y, {scene.origin.x + x * scene.frame.width, place}, seed);
    }
    // Rows near the top start at a quarter of their strength and reach it in full at y = 0.175;
    // below 0.21 they weaken again.
    const float alpha = smooth((1 - y) / 0.19F) * smooth((std::abs(1.2F - y) - 0.39F) / 0.6F) *
                        (0.25F + 0.75F * smooth((y - 0.065F) / 0.11F));
    out.rows.push_back({std::move(text), alpha});
  }
  return out;
}

}  // namespace tarv::backdrop
