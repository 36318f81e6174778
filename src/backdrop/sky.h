// The landscape of the backdrop: a sky over a hill, rolling in slow waves.
#pragma once

#include "src/ui/images.h"

namespace tarv::backdrop {

inline constexpr int sky_phases = 12;

struct Shade {
  float shade;  // 0.24 to 1.06
  float cover;  // 0 to 1
};
// `x` runs from -1 to 1, `y` from 0 at the top to 1.
Shade landscape(float x, float y);
// Where a point stands at an angle of the wave.
float wave(float x, float y, float angle);

// 560 by 280 pixels, painted once for each phase and mode; from any thread.
const ui::Picture& sky_image(int phase, bool dark);
// Paints those that come after the next one. Once for each mode; call it beside the main thread.
void prewarm_sky(int phase, bool dark);

}  // namespace tarv::backdrop
