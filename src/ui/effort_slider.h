// Picks one of several levels of reasoning effort.
#pragma once

#include "src/ui/theme.h"
#include "src/ui/window.h"

namespace tarv::ui {

struct EffortLevel {
  std::string value, label;  // an empty label shows the value
};
namespace effort_slider {
std::vector<EffortLevel> default_levels();
}

struct EffortSlider : Element {
  struct Properties {
    std::vector<EffortLevel> levels;  // the lowest effort first; never empty
    std::string current;
    std::optional<std::string> default_level;  // its mark is taller
    std::string id;
    std::function<void(std::string, Window&)> on_change;  // after each press on the track
    float width = 236;
  };
  // Call it while a view renders.
  EffortSlider(Properties properties, Window& window);
};

}  // namespace tarv::ui
