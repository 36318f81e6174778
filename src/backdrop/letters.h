// The landscape as text art.
#pragma once

#include "src/ui/geometry.h"

namespace tarv::backdrop {

struct Letters {
  struct Row {
    std::string text;  // a letter for each column
    float alpha = 0;
  };
  std::vector<Row> rows;  // only the upper part of the frame has any
  int row_count = 0;      // of the whole frame
};

// Where the user touched the landscape, and how many seconds ago.
struct Touch {
  ui::Point at;
  float age = 0;
};

struct Scene {
  ui::Size frame;  // beyond the landscape on all sides, so that no letter ends at an edge
  ui::Point origin;
  float angle = 0;  // of the wave
  std::uint32_t tick = 0;
  std::optional<Touch> pointer, press;  // letters sparkle there
};
inline constexpr float column_width = 8.4F, row_height = 18;
Letters draw_letters(const Scene& scene);

}  // namespace tarv::backdrop
